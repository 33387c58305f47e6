// Starts the programs that users have assigned to the buttons on a scanner's panel.

#pragma once

#include <string>
#include <sys/types.h>

// Starts the program of the button a_buttonNumber. a_buttonFilePath is the path of the file that
// defines the model's buttons (see OsButtonFilePath). If several processes are notified of the same
// pressed button, they all pass the same text in a_event, and only the first call starts the
// program. Returns false if this call should have started the program, but couldn't.
bool OsStartButtonProgramOnce(const std::string& a_buttonFilePath, int a_buttonNumber,
                              const std::string& a_event);

// Starts the <program> of a button with its <argument>s. a_buttonXml is the content of the <button>
// element. If this process runs as root, the program runs as the user a_user, who owns the file
// that defines the button. Otherwise it runs as the user of this process. Returns false if the
// program can't be started, or if it is running already for this user.
bool OsStartButtonProgramAsUser(const std::string& a_buttonXml, uid_t a_user);
