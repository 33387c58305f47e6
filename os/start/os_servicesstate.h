// Values that the code in os/start shares for starting the OS services.

#pragma once

#include <string>

// The data that determines how the OS services start. It describes this program, its parent
// process, and the front end that opens the driver. No lock protects the data.
struct OsServicesState {
    std::string uniqueName;
    std::string callersUniqueName;
    std::string openingFrontEnd; // front end that opens the driver, for the next start
    std::string logFilter;       // from g_szOsXml; const.ini may contain another filter
    std::string inheritedRoot;   // RootPath of the parent process
    // The name of the environment variable from which this process has read an <arguments> text.
    std::string argumentsVariable = "TAV_OSSERVICESARGUMENTS";
    bool hasNoParentArguments = false; // no <arguments> text of a parent process is used
    bool isConstIniMissing = false;    // the front end has no const.ini yet
};
// Returns the only OsServicesState object.
OsServicesState& OsGetServicesState();

// Returns the <arguments> text for the programs that this process starts and the libraries that it
// loads (see OsServicesSetArguments).
std::string OsServicesGetArguments();
// Replaces the text that OsServicesGetArguments returns.
void OsServicesStoreArguments(std::string a_argumentsXml);
// Returns true if this process was started with a_argumentsXml in its environment. Returns false if
// a library in this process has published the text in the environment later.
bool OsServicesAreArgumentsFromParent(const std::string& a_argumentsXml);

// Returns the value of an element. The value may be written as in source code: _T("text") stands
// for text, and 0 or NULL for an empty string.
std::string OsServicesReadArgument(const char* a_argumentsXml, const char* a_element);
