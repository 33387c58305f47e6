// Where the files are that settings choose from: graphics of stamps, sounds.

#pragma once

#include <filesystem>

// Those that come with the model, and the user's own; the latter folder is made when it isn't
// there.
std::filesystem::path DbFactoryFolder(const char* a_kind);
std::filesystem::path DbUserFolder(const char* a_kind);
// The same, but that of all users.
std::filesystem::path DbSharedFolder(const char* a_kind);
