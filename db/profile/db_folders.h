// Where the files of profiles are, and what their settings choose from: pictures, graphics of
// stamps, sounds.

#pragma once

#include <filesystem>
#include <string>
#include <string_view>

struct DbProfileFolders {
    std::string installed; // never written to
    std::string user;

    static DbProfileFolders Find(); // those of this installation
    std::string Graphics() const { return user + "/graphics"; }
    // Where a file of that name is, the user's first; "" when it is nowhere.
    std::string FindGraphic(const std::string& a_path) const;
    std::string FindStamp(const std::string& a_path) const;
    // Puts a picture beside the others; "" when there is none, or it can't be kept.
    std::string KeepGraphic(const std::string& a_path) const;
};

// Writes a file, under a name like this one if another file has it. Gives its path, or "".
std::string DbKeepFile(const std::string& a_path, std::string_view a_content);

// The files of one kind, "stamps" or "sounds": those that come with the model, the user's own, and
// those of all users. The latter two are made when they aren't there.
std::filesystem::path DbFactoryFolder(const char* a_kind);
std::filesystem::path DbUserFolder(const char* a_kind);
std::filesystem::path DbSharedFolder(const char* a_kind);
