#include "os/device/os_ssidscan.h"

#include <charconv>
#include <optional>

#include "os/device/os_ssidname.h"
#include "os/document/os_cosxmltask.h"
#include "os/process/os_costhread.h"

static constexpr unsigned s_spawnFlags = 0x601;

// Decodes the name of a network. The tools iwgetid and iwlist print bytes that aren't ASCII as
// hexadecimal numbers, such as \xC3.
static std::string Unescape(std::string_view a_name)
{
    constexpr size_t escaped = 4;
    std::string plain;
    while (!a_name.empty()) {
        unsigned octet = 0;
        const bool isEscaped =
            a_name.starts_with("\\x") && a_name.size() >= escaped &&
            std::from_chars(&a_name[2], &a_name[2] + 2, octet, 16).ptr == &a_name[2] + 2;
        plain += isEscaped ? static_cast<char>(octet) : a_name.front();
        a_name.remove_prefix(isEscaped ? escaped : 1);
    }
    return plain;
}

// Finds the network's name in a line that iwgetid or iwlist has printed, such as ESSID:"office".
// Returns nothing if the line contains no name.
static std::optional<std::string> ParseEssid(std::string_view a_line)
{
    constexpr std::string_view start = "ESSID:\"";
    const size_t at = a_line.find(start);
    if (at == a_line.npos) {
        return {};
    }
    constexpr size_t maxLength = 255;
    const std::string_view name = a_line.substr(at + start.size());
    return Unescape(name.substr(0, name.rfind('"'))).substr(0, maxLength);
}

static bool ReadLine(COsThread& a_tool, int a_timeoutMs, std::string* a_line)
{
    unsigned char line[524];
    unsigned length = 0;
    const EOSSTS status = a_tool.SpawnReadLine(line, sizeof line, &length, a_timeoutMs);
    a_line->assign(reinterpret_cast<const char*>(line), length);
    return status == OS_STS_SUCCESS || status == OS_STS_NOROOM;
}

// Finds the name of the network that the interface is connected to. If there is none, *a_name is
// empty. Returns false if the program iwgetid can't be started.
static bool FindConnectedNetwork(const char* a_interface, const std::string& a_toolFolder,
                                 std::string* a_name)
{
    constexpr int timeout = 1000; // milliseconds
    COsThread tool;
    if (tool.Spawn(s_spawnFlags, "/usr/bin/stdbuf", "/usr/bin/stdbuf", "-oL", "-eL",
                   (a_toolFolder + "/iwgetid").c_str(), a_interface, nullptr) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Spawn failed...");
        return false;
    }
    std::string line;
    if (ReadLine(tool, timeout, &line)) {
        *a_name = ParseEssid(line).value_or("");
    }
    tool.SpawnStop(timeout);
    return true;
}

void LinuxIwlistSsidScan(const char* a_interface, COsXmlTask* a_task, int a_depth,
                         const std::string& a_toolFolder)
{
    constexpr int timeout = 1000; // milliseconds for each line
    std::string connected;
    if (!FindConnectedNetwork(a_interface, a_toolFolder, &connected)) {
        return;
    }
    COsThread tool;
    if (tool.Spawn(s_spawnFlags, "/usr/bin/stdbuf", "/usr/bin/stdbuf", "-oL", "-eL",
                   (a_toolFolder + "/iwlist").c_str(), a_interface, "scanning", "last",
                   nullptr) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Spawn failed...");
        return;
    }
    for (std::string line; ReadLine(tool, timeout, &line);) {
        const std::optional<std::string> name = ParseEssid(line);
        if (!name) {
            continue;
        }
        a_task->StartCommand("ssid", a_depth + 1);
        a_task->AddArgumentSafe("ssidname", name->c_str());
        a_task->AddArgumentSafe("ssidnamehex", OsSsidToHex(*name).c_str());
        a_task->AddArgumentSafe("ssidprofile", name->c_str());
        a_task->AddArgument("connected", *name == connected ? "true" : "false");
        a_task->FinalizeCommand("ssid");
    }
    tool.SpawnStop(timeout);
}
