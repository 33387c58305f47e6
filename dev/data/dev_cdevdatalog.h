// What identifies a scanner and tells of its use, as a log: for people, for programs, or for the
// file in which we remember it.

#pragma once

#include <functional>
#include <map>
#include <string>

#include "db/model/db_types.h"

class CDatabase;

enum EGLI_TYPE : int {
    GLI_TYPE_TEXT = 0,    // each value below its label; also the log's package texts
    GLI_TYPE_COLUMNS = 1, // labels in one column, values in the other
    GLI_TYPE_XML = 2,
    GLI_TYPE_LISTED = 3, // the same as part of a list of devices
    GLI_TYPE_DEVICEXML = 4,
};

// By the names of the elements that tell them in XML. What is unknown is missing, or empty.
using DevFacts = std::map<std::string, std::string, std::less<>>;

struct DevScannerFacts {
    DevFacts device = {};  // what the log is about
    DevFacts flatbed = {}; // beside it, in a log about the feeder
};

// Logs for people need a database, which has their labels.
std::string DevWriteLog(EGLI_TYPE a_layout, const DevScannerFacts& a_facts, CDatabase* a_database);

// What a text in GLI_TYPE_DEVICEXML says.
DevFacts DevReadDeviceXml(const std::string& a_text);

// The lines of a block of elements, as facts have them: without the indentation that the first of
// them had where they come from.
std::string DevLinesOf(const std::string& a_block);
