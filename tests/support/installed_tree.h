// An installed tree in a temporary folder, and the environment that leads the library there.

#pragma once

#include <string>

// Everything that the library writes lies below Root() while the object lives; the folder goes
// with it. Make it before the services start. TERM is set, so the process counts as a user's.
class InstalledTree {
public:
    InstalledTree();
    ~InstalledTree();
    InstalledTree(const InstalledTree&) = delete;
    InstalledTree& operator=(const InstalledTree&) = delete;

    const std::string& Root() const { return m_root; }
    std::string Path(const std::string& a_relative) const { return m_root + "/" + a_relative; }

    // Plain helpers that don't use the library.
    static std::string Read(const std::string& a_path); // empty when missing
    static void Write(const std::string& a_path, const std::string& a_content);
    static unsigned Mode(const std::string& a_path); // who may do what: 0640; 0 when missing

private:
    std::string m_root;
};
