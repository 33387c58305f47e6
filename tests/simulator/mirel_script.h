// The script of the simulated imaging component, wherever it runs.

#pragma once

#include <cstdlib>
#include <string>

#include "tests/support/installed_tree.h"

// For components that are loaded from now on, with a log that they share with others.
inline void ScriptMirel(const InstalledTree& a_tree, const std::string& a_log,
                        const std::string& a_lines)
{
    const std::string path = a_tree.Path("mirel.txt");
    InstalledTree::Write(path, "log " + a_log + "\n" + a_lines);
    setenv("SIMULATOR_MIREL", path.c_str(), 1);
}
