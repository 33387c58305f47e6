// What the start of the services, the arguments and the folders know together.

#pragma once

#include <string>

// Written while the services start, on the starting thread.
struct OsServicesState {
    std::string uniqueName;
    std::string callersUniqueName;
    std::string openingCaller; // who opens the driver, for the start that follows
    std::string logFilter;     // of the start; the configuration may bring another
    std::string inheritedRoot; // RootPath of whoever started us
    std::string argumentsVariable = "TAV_OSSERVICESARGUMENTS"; // where the arguments were found
    bool isTopMost = false;         // nobody above has started the services
    bool isConstIniMissing = false; // of the program that opened the driver
};
OsServicesState& OsServices();

// The <arguments> text that this process inherited or made, for what it starts.
std::string OsServicesArguments();
void OsServicesKeepArguments(std::string a_text);
// True for a text that this process was started with: nobody in it has published it first.
bool OsServicesIsFromOutside(const std::string& a_text);

// An element whose value may be written as in source code: _T("text"), or 0 or NULL for none.
std::string OsServicesValue(const char* a_xml, const char* a_name);
