// The folders of the profiles, and of the files that their settings refer to: pictures, image files
// for stamps, and sounds.

#pragma once

#include <filesystem>
#include <string>
#include <string_view>

struct DbProfileFolders {
    std::string installed; // of the profiles that were installed with the driver; read-only
    std::string user;      // of the user's profiles

    static DbProfileFolders Find(); // the folders of this installation and user
    std::string GetGraphicsPath() const { return user + "/graphics"; }
    // Returns the path of the profile picture with the same file name as a_path, or an empty string
    // if there is none. Searches GetGraphicsPath() first, and then `installed`.
    std::string FindGraphic(const std::string& a_path) const;
    // Like FindGraphic, but for the image files of stamps.
    std::string FindStamp(const std::string& a_path) const;
    // Copies a picture to the user's folder of pictures and returns the path of the copy. Returns
    // an empty string if the picture doesn't exist or can't be copied.
    std::string CopyGraphic(const std::string& a_path) const;
};

// Writes a file and returns its path, or an empty string if writing fails. If a file with this name
// exists and has different content, the new file gets a similar name.
std::string DbWriteToFreePath(const std::string& a_wantedPath, std::string_view a_content);

// Returns the folder with the stamps or sounds that were installed with the driver. a_subfolder is
// "stamps" or "sounds".
std::filesystem::path DbInstalledFolderPath(const char* a_subfolder);
// Returns the folder with the stamps or sounds of the current user. Creates the folder if it
// doesn't exist. a_subfolder is "stamps" or "sounds".
std::filesystem::path DbUserFolderPath(const char* a_subfolder);
// Returns the folder for stamps or sounds that all users share. Creates the folder if it doesn't
// exist. a_subfolder is "stamps" or "sounds".
std::filesystem::path DbSharedFolderPath(const char* a_subfolder);
