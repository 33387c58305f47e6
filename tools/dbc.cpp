// Makes a library compile the sources of its own resources:
//     dbc LIBRARY SOURCES DESTINATION
// The library recognizes this program by its name (configuration value ApplicationDbc).

#include <cstdio>
#include <cstdlib>
#include <dlfcn.h>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <string>

namespace fs = std::filesystem;

// Prints the log files of scancore.so, which contain the reason for a failure.
static void PrintLogFiles(const fs::path& a_folder)
{
    for (const fs::directory_entry& entry : fs::recursive_directory_iterator(a_folder)) {
        if (entry.path().extension() == ".log") {
            std::cerr << std::ifstream(entry.path()).rdbuf();
        }
    }
}

int main(int a_argc, char** a_argv)
{
    if (a_argc != 4) {
        fprintf(stderr, "usage: dbc LIBRARY SOURCES DESTINATION\n");
        return 2;
    }
    // Make the library write its logs to this folder, not to the folders of the system.
    const fs::path root = fs::path(a_argv[3]) / "dbc";
    fs::remove_all(root);
    fs::create_directories(root);
    setenv("TAV_OVERRIDEINI", root.c_str(), 1);

    void* library = dlopen(a_argv[1], RTLD_LAZY);
    void* entry = library == nullptr ? nullptr : dlsym(library, "DbcEntry");
    if (entry == nullptr) {
        fprintf(stderr, "dbc: %s\n", dlerror());
        return 1;
    }
    const std::string task = std::string("<task><source>") + a_argv[2] + "</source><destination>" +
                             a_argv[3] + "</destination><target>product</target></task>";
    const std::string reply = reinterpret_cast<const char* (*)(const char*)>(entry)(task.c_str());
    if (reply != "<status>success</status>") {
        PrintLogFiles(root);
        return 1;
    }
    return 0;
}
