// Writes a copy of a library to OUTPUT, and appends the files to it as resources:
//     append_resources OUTPUT LIBRARY NAME=FILE...
// Omits a line feed at the end of a file.

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <list>
#include <string>

#include "os/file/resource/os_resourcedirectory.h"

static bool Read(const std::string& a_path, std::string* a_content)
{
    std::error_code error;
    const auto size = std::filesystem::file_size(a_path, error);
    std::ifstream file(a_path, std::ios::binary);
    a_content->resize(error ? 0 : size);
    return !error && file.read(a_content->data(), static_cast<std::streamsize>(size));
}

// Writes a_content to a_path, with the permissions of the file a_permissionsFrom. Running programs
// may have loaded the old file, so it is replaced by a new file and not overwritten.
static bool ReplaceFile(const std::string& a_path, const std::string& a_permissionsFrom,
                        const std::string& a_content)
{
    namespace fs = std::filesystem;
    const std::string temporary = a_path + ".new";
    std::ofstream file(temporary, std::ios::binary);
    file << a_content;
    file.close();
    std::error_code error;
    fs::permissions(temporary, fs::status(a_permissionsFrom, error).permissions(), error);
    fs::rename(temporary, a_path, error);
    return file && !error;
}

int main(int a_argc, char** a_argv)
{
    if (a_argc < 3) {
        fprintf(stderr, "usage: append_resources OUTPUT LIBRARY NAME=FILE...\n");
        return 2;
    }
    std::string library;
    OsResourceDirectory directory;
    if (!Read(a_argv[2], &library) || directory.Read(library) == OS_STS_FAILED) {
        fprintf(stderr, "append_resources: cannot read %s\n", a_argv[2]);
        return 1;
    }
    std::list<std::string> contents; // the resource directory refers to these strings
    for (int index = 3; index < a_argc; ++index) {
        const std::string argument = a_argv[index];
        const size_t equals = argument.find('=');
        std::string& content = contents.emplace_back();
        if (equals == argument.npos || !Read(argument.substr(equals + 1), &content)) {
            fprintf(stderr, "append_resources: cannot read %s\n", a_argv[index]);
            return 1;
        }
        if (content.ends_with('\n')) {
            content.pop_back();
        }
        if (!directory.Set(argument.substr(0, equals), content)) {
            fprintf(stderr, "append_resources: no room for %s\n", a_argv[index]);
            return 1;
        }
    }
    if (!ReplaceFile(a_argv[1], a_argv[2], directory.Write())) {
        fprintf(stderr, "append_resources: cannot write %s\n", a_argv[1]);
        return 1;
    }
    return 0;
}
