// Reads what devices and the library's list of models say of a scanner into a CDbConfig.

#pragma once

#include <string_view>

class CDbConfig;

// Who says it.
struct DbConfigSource {
    bool isFlatbed = false;
    bool isImaging = false;       // the component that works on the images
    std::string_view prefix = {}; // of the keys, without its '_'
};

// False, with a line in the log, where the document ends to make sense; what it said until there
// is kept.
bool DbConfigRead(CDbConfig& a_config, std::string_view a_document, const DbConfigSource& a_source);
