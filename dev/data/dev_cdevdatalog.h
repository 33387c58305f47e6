// Logs that describe a scanner: its identity, its software and its use. They can be written in
// several layouts (EGLI_TYPE).

#pragma once

#include <functional>
#include <map>
#include <string>

#include "db/model/db_types.h"

class CDatabase;

enum EGLI_TYPE : int {
    GLI_TYPE_TEXT = 0,      // for users: each value below its label
    GLI_TYPE_COLUMNS = 1,   // for users: labels in one column, values in the other
    GLI_TYPE_XML = 2,       // XML for programs
    GLI_TYPE_LISTED = 3,    // like XML, but as a part of a list of scanners
    GLI_TYPE_DEVICEXML = 4, // for the file `device.xml`, which stores the description of a scanner
};

// Facts about a scanner, such as its serial number. The key is the name of the XML element that
// contains the fact in logs. Unknown facts are missing or empty.
using DevFacts = std::map<std::string, std::string, std::less<>>;

struct DevScannerFacts {
    DevFacts device = {};  // the device that the log is about
    DevFacts flatbed = {}; // the scanner's flatbed, if the log is about a feeder
};

// Returns a log that contains the facts about a scanner in a_facts. For GLI_TYPE_TEXT and
// GLI_TYPE_COLUMNS, a_database provides the labels. For the other layouts, a_database may be null.
std::string DevFormatScannerFacts(EGLI_TYPE a_layout, const DevScannerFacts& a_facts,
                                  CDatabase* a_database);

// Reads the facts about a scanner from a_fileContent, the content of a file `device.xml`
// (GLI_TYPE_DEVICEXML).
DevFacts DevParseDeviceXmlFile(const std::string& a_fileContent);

// Shifts an XML text to the left until its first line isn't indented, and deletes empty lines. In
// DevFacts, values that consist of several XML elements are stored in this form.
std::string DevRemoveIndentation(const std::string& a_block);
