// What the start of the services, the arguments and the folders know together.

#pragma once

#include <string>

// Written while the services start, on the starting thread.
struct OsServicesState {
    std::string uniqueName;
    std::string callersUniqueName;
    std::string writeableRoot; // RootPath of the program that started this one
    std::string argumentsVariable = "TAV_OSSERVICESARGUMENTS"; // where the arguments were found
    bool isTopMost = false;         // nobody above has started the services
    bool isConstIniMissing = false; // of the program that opened the driver
};
OsServicesState& OsServices();

// The <arguments> text that this process inherited or made, for what it starts.
std::string OsServicesArguments();
void OsServicesKeepArguments(std::string a_text);
