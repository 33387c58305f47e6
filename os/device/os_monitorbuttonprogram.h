// Starts what the users of this computer want a button on a scanner's panel to start.

#pragma once

#include <string>
#include <sys/types.h>

// Of that number, as a model's .buttons file says. Several processes may hear of one press: a_event
// is a line that all of them know alike, and whoever comes first with it starts the program. False
// when it should run now and doesn't.
bool OsButtonStart(const std::string& a_file, int a_number, const std::string& a_event);

// The <program> of what stands in a <button>, with its <argument>s. Root's programs start it as the
// user who owns the file, others as they can. False when it runs already for that user.
bool OsButtonSpawn(const std::string& a_button, uid_t a_owner);
