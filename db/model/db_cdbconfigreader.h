// DbReadConfigDocument: reads the inquiry of a device, or the description of a model, into a
// CDbConfig.

#pragma once

#include <string_view>

class CDbConfig;

// The origin of a document that DbReadConfigDocument reads: the feeder or the flatbed, and its
// device library or its imaging component.
struct DbConfigSource {
    bool isFlatbed = false;
    bool isImaging = false;       // from the imaging component
    std::string_view prefix = {}; // of new ranges, lists and strings, without the '_' after it
};

// Stores the content of a_xml in a_config. a_xml is a <reportinquiry> element, which is the inquiry
// of a device or the description of a model. If a_xml is another element, nothing is stored.
//
// Returns false and logs an error if a_xml is invalid. What was read before the error remains
// stored.
bool DbReadConfigDocument(CDbConfig& a_config, std::string_view a_xml,
                          const DbConfigSource& a_source);
