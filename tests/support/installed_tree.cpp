#include "tests/support/installed_tree.h"

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <sys/stat.h>

namespace fs = std::filesystem;

// Creates a folder with a random name that doesn't contain "dsp" in upper or lower case. The
// library may compress log files in another way if their path contains these letters.
static std::string CreateRandomFolder()
{
    for (;;) {
        char folder[] = "/tmp/scancore-XXXXXX";
        const std::string path = mkdtemp(folder);
        if (strcasestr(path.c_str(), "dsp") == nullptr) {
            return path;
        }
        fs::remove(path);
    }
}

TemporaryRoot::TemporaryRoot() : m_root(CreateRandomFolder())
{
    Write(Path("override.ini"), "[main]\nroot=" + m_root + "\n");
    setenv("TAV_OVERRIDEINI", Path("override.ini").c_str(), 1);
    setenv("HOME", m_root.c_str(), 1);
    setenv("TERM", "dumb", 1); // the library treats a process without TERM as a service
}

TemporaryRoot::~TemporaryRoot()
{
    std::error_code ignored;
    fs::remove_all(m_root, ignored);
}

void TemporaryRoot::SetFolderPermissions(const std::string& a_file, unsigned a_permissions) const
{
    for (size_t end = m_root.size(); end != std::string::npos; end = a_file.find('/', end + 1)) {
        chmod(a_file.substr(0, end).c_str(), a_permissions);
    }
}

std::string TemporaryRoot::Read(const std::string& a_path)
{
    std::ifstream file(a_path, std::ios::binary);
    std::ostringstream text;
    text << file.rdbuf();
    return text.str();
}

void TemporaryRoot::Write(const std::string& a_path, const std::string& a_content)
{
    fs::create_directories(fs::path(a_path).parent_path());
    std::ofstream(a_path, std::ios::binary) << a_content;
}

unsigned TemporaryRoot::GetPermissions(const std::string& a_path)
{
    struct stat state = {};
    lstat(a_path.c_str(), &state);
    return state.st_mode & 07777;
}
