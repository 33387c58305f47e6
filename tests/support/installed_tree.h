// TemporaryRoot: a temporary root folder, in which the library finds and writes its files.

#pragma once

#include <string>

// Creates a temporary folder, and makes the library use it as the root of its paths. Create the
// object before the OS services start. The destructor deletes the folder with its content.
class TemporaryRoot {
public:
    TemporaryRoot();
    ~TemporaryRoot();
    TemporaryRoot(const TemporaryRoot&) = delete;
    TemporaryRoot& operator=(const TemporaryRoot&) = delete;

    const std::string& RootPath() const { return m_root; }
    std::string Path(const std::string& a_relativePath) const
    {
        return m_root + "/" + a_relativePath;
    }

    // Sets the permissions of all folders that lead to a_file, including the root folder.
    void SetFolderPermissions(const std::string& a_file, unsigned a_permissions) const;

    // Helpers for files. They don't use the library.
    static std::string Read(const std::string& a_path); // empty string if the file is missing
    static void Write(const std::string& a_path, const std::string& a_content);
    static unsigned
    GetPermissions(const std::string& a_path); // permissions, such as 0640; 0 if missing

private:
    std::string m_root;
};
