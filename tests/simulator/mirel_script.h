// SetMirelScript: sets the lines that the simulated imaging component executes.

#pragma once

#include <cstdlib>
#include <string>

#include "tests/support/installed_tree.h"

// Sets the lines (simulator/README.md) for imaging components that are loaded from now on, in this
// process or in others that it starts. They append their tasks to the file a_logPath, to which
// other parts of the simulator can write, too.
inline void SetMirelScript(const TemporaryRoot& a_tree, const std::string& a_logPath,
                           const std::string& a_script)
{
    const std::string path = a_tree.Path("mirel.txt");
    TemporaryRoot::Write(path, "log " + a_logPath + "\n" + a_script);
    setenv("SIMULATOR_MIREL", path.c_str(), 1);
}
