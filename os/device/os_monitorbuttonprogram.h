// Starts the programs that users have assigned to the buttons on a scanner's panel.

#pragma once

#include <string>
#include <sys/types.h>

// Starts the program of the button a_buttonNumber in the file a_buttonFilePath (see
// OsButtonFilePath). Several processes may call this function for the same pressed button, with the
// same text in a_event. Only the first call starts the program. Returns false if this call should
// have started the program, but couldn't.
bool OsStartButtonProgramOnce(const std::string& a_buttonFilePath, int a_buttonNumber,
                              const std::string& a_event);

// Starts the <program> of a button with its <argument>s. a_buttonXml is the content of the <button>
// element. Returns false after a failure, or if the program is already running for this user.
//
// If this process runs as root, the program runs as the user a_user. Otherwise it runs as the user
// of this process.
bool OsStartButtonProgramAsUser(const std::string& a_buttonXml, uid_t a_user);
