// Implements COsFile::Sound, which plays a sound file.

#include "os/file/os_cosfileimpl.h"

#include <string>
#include <vector>

#include "os/base/text/os_cosstring.h"
#include "os/config/os_coscfg.h"
#include "os/process/os_costhread.h"

// Replaces the extension of a_path with ".au", and plays the file with this path by writing it to
// /dev/audio. Returns false if there is no such file.
static bool PlayAuFile(const std::string& a_path)
{
    const size_t dot = a_path.rfind('.');
    if (dot == std::string::npos || a_path.find('/', dot) != std::string::npos) {
        return false;
    }
    const std::string raw = a_path.substr(0, dot) + ".au";
    if (!COsFile::Exists(raw.c_str())) {
        return false;
    }
    char* sound = nullptr;
    uint32_t length = 0;
    COsFileImpl device;
    if (COsFile::ReadFile(raw.c_str(), &sound, false, 0, &length) == OS_STS_SUCCESS &&
        device.Open("/dev/audio", OS_FILEOPEN_EXISTING, OS_FILEACCESS_WRITE,
                    OS_FILESHARE_READWRITE) == OS_STS_SUCCESS &&
        device.Write(sound, length, nullptr) != OS_STS_SUCCESS) {
        OS_LOG_DEBUG("fwrite sound failed...");
    }
    OsMemFree(sound);
    return true;
}

// Returns the command that plays a sound, such as "$/usr/bin/aplay$--quiet$%s". Its first character
// separates the program and the arguments. "%s" stands for the path of the sound. Returns an empty
// string if no suitable program is installed.
static const char* GetPlaySoundCommand()
{
    const char* player = COsCfg::GetText(OS_CFGTAG_FORCE_PLAY_SOUND);
    if (*player != '\0') {
        return player;
    }
    if (COsFile::Exists("/usr/bin/esdplay")) {
        player = "$/usr/bin/esdplay$%s";
    } else if (COsFile::Exists("/usr/bin/aplay")) {
        player = "$/usr/bin/aplay$--quiet$%s";
    }
    if (const OsGlobal<COsCfg>::Reference config(g_poscfg); config) {
        std::ignore = config->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCE_PLAY_SOUND, player);
    }
    return player;
}

// Splits the command into the program and its arguments. Inserts the path of the sound only
// afterwards, so that it remains a single argument even if it contains the separator.
static std::vector<std::string> SplitPlaySoundCommand(std::string_view a_command,
                                                      const std::string& a_soundPath)
{
    constexpr std::string_view mark = "%s";
    std::vector<std::string> parts;
    const char separator = a_command.empty() ? '\0' : a_command.front();
    while (!a_command.empty()) {
        std::string part(OsStrPopToken(&a_command, separator));
        if (const size_t at = part.find(mark); at != std::string::npos) {
            part.replace(at, mark.size(), a_soundPath);
        }
        if (!part.empty()) {
            parts.push_back(part);
        }
    }
    return parts;
}

EOSSTS COsFile::Sound(const char* a_path, int a_timeoutMs)
try {
    constexpr int defaultLimit = 60'000; // milliseconds
    constexpr int stopLimit = 5'000;     // milliseconds
    constexpr size_t mostParts = 6;      // the program and five arguments
    if (a_path == nullptr) {
        OS_LOG_ERROR("null argument...");
        return OS_STS_BADARGUMENT;
    }
    if (PlayAuFile(a_path)) {
        return OS_STS_SUCCESS;
    }
    if (!Exists(a_path)) {
        return OS_STS_FILENOTFOUND;
    }
    const char* player = GetPlaySoundCommand();
    OS_LOG_DEBUG("Sound: <%s> <%s>", player, a_path);
    std::vector<std::string> parts = SplitPlaySoundCommand(player, a_path);
    if (parts.empty()) {
        return OS_STS_SUCCESS; // no player is installed
    }
    if (parts.size() > mostParts) {
        OS_LOG_SEVERE("command overflow...");
        return OS_STS_FAILED;
    }
    parts.resize(mostParts); // an empty argument ends the list
    COsThread child;
    const EOSSTS status =
        child.Spawn(0, parts[0].c_str(), parts[0].c_str(), parts[1].c_str(), parts[2].c_str(),
                    parts[3].c_str(), parts[4].c_str(), parts[5].c_str(), nullptr);
    if (status != OS_STS_SUCCESS) {
        return status;
    }
    if (child.SpawnWait(a_timeoutMs == 0 ? defaultLimit : a_timeoutMs) == OS_STS_TIMEOUT) {
        child.SpawnStop(stopLimit);
    }
    return OS_STS_SUCCESS;
}
OS_CATCH(OS_STS_FAILED)
