// The exported functions and the commands of the simulated imaging component.

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <dlfcn.h>
#include <filesystem>
#include <unistd.h>
#include <utility>

#include "simulator/colors.h"
#include "simulator/library.h"
#include "simulator/mirel/component.h"
#include "simulator/mirel/images.h"
#include "simulator/script.h"
#include "simulator/xml.h"

#define SIMULATOR_EXPORT extern "C" __attribute__((visibility("default")))

namespace fs = std::filesystem;

static Reply InterfaceOpen(Component* a_component, std::string_view)
{
    std::error_code fault;
    std::string folder = fs::temp_directory_path(fault) / "mirel-XXXXXX";
    if (a_component->folder.empty()) {
        a_component->folder = mkdtemp(folder.data()) == nullptr ? "" : folder;
    }
    return {a_component->folder.empty() ? "fail" : "success",
            "<reportinquiry><enum><id>language</id><value>en_usa</value><value>de_deu</value>"
            "</enum></reportinquiry>"};
}

static Reply InterfaceClose(Component* a_component, std::string_view)
{
    a_component->DeleteImages();
    std::error_code ignored; // the folder may have been deleted already
    fs::remove_all(std::exchange(a_component->folder, {}), ignored);
    return {};
}

static Reply SetInput(Component* a_component, std::string_view a_content)
{
    return {ProcessImage(a_component, a_content) ? "success" : "fail", {}};
}

static Reply GetOutput(Component* a_component, std::string_view)
{
    if (a_component->outputs.empty()) {
        return {"endofoutput", {}};
    }
    Reply reply = {"success", std::move(a_component->outputs.front())};
    a_component->outputs.pop_front();
    return reply;
}

static Reply ImageEnd(Component* a_component, std::string_view a_content)
{
    const std::string file(FindElementContent(a_content, "imagefilename"));
    unlink(file.c_str()); // fails if the driver has moved the file
    return {a_component->files.erase(file) == 0 ? "fail" : "success", {}};
}

static Reply ScanEnd(Component* a_component, std::string_view)
{
    a_component->DeleteImages();
    return {};
}

// Executes a command that contains script lines for the simulator. Unlike the function
// SimulatorControl, a command also reaches an imaging component in a separate process.
static Reply ExecuteControlCommand(Component* a_component, std::string_view a_content)
{
    const std::string fault = ExecuteScriptLines(a_component, a_content);
    return {fault.empty() ? "success" : "fail", {}};
}

struct Row {
    std::string_view task;
    Reply (*handler)(Component* a_component, std::string_view a_content) = nullptr;
    std::string_view reports = {}; // for commands that always have the same reply
    std::string_view status = "success";
};

static constexpr Row s_rows[] = {
    {"interfaceopen", InterfaceOpen},
    {"interfaceclose", InterfaceClose},
    {"setinput", SetInput},
    {"getoutput", GetOutput},
    {"imageend", ImageEnd},
    {"scanbegin", ScanEnd}, // deletes the images of the last scan
    {"scanend", ScanEnd},
    {"simulatorcontrol", ExecuteControlCommand},
    {"querysupport", nullptr,
     "<reportinquiry><enum><id>language</id><value>en_usa</value><value>de_deu</value></enum>"
     "</reportinquiry>"},
    {"getversion", nullptr,
     "<reportversion><versionnumber>6100000</versionnumber></reportversion>"},
    {"getversionuser", nullptr,
     "<reportversionuser><versionmirel>6.10</versionmirel></reportversionuser>"},
    {"messagerelay", nullptr, {}, "endofmessages"},
    {"passthroughravexe", nullptr,
     "<reportfreememory><freememory>1800000000</freememory></reportfreememory>"},
};

class Mirel : public Library {
public:
    Mirel()
    {
        Dl_info info = {};
        dladdr(reinterpret_cast<void*>(&InterfaceOpen), &info);
        const fs::path model = fs::absolute(info.dli_fname).parent_path().parent_path().filename();
        const OsGuard guard(m_lock);
        m_component.name = model.string() + "-mirel";
        std::string lines;
        const char* const script = getenv("SIMULATOR_MIREL");
        if (script != nullptr && ReadFile(script, &lines)) {
            ExecuteScriptLines(&m_component, lines);
        }
    }
    ~Mirel() override
    {
        if (getpid() != m_process) {
            return; // this is a forked child, and the images belong to its parent
        }
        const OsGuard guard(m_lock);
        InterfaceClose(&m_component, {});
        if (m_component.log >= 0) {
            close(m_component.log);
        }
    }

private:
    ComponentState& GetComponentState() OS_REQUIRES(m_lock) override { return m_component; }
    Reply ExecuteCommand(std::string_view a_command, std::string_view a_content)
        OS_REQUIRES(m_lock) override
    {
        m_process = getpid();
        if (Reply colors; m_component.colors.ExecuteIfColorCommand(a_command, a_content, &colors)) {
            return colors;
        }
        const auto* const row = std::ranges::find(s_rows, a_command, &Row::task);
        if (row == std::end(s_rows)) {
            return {};
        }
        return row->handler != nullptr ? row->handler(&m_component, a_content)
                                       : Reply{std::string(row->status), std::string(row->reports)};
    }

    Component m_component OS_GUARDED_BY(m_lock);
    std::atomic<pid_t> m_process = getpid(); // the process that has sent the last task
};

static Mirel& GetMirel()
{
    static Mirel mirel;
    return mirel;
}

// Creates the component when the library is loaded, and not when the first task arrives.
[[maybe_unused]] static const Mirel& s_mirel = GetMirel();

SIMULATOR_EXPORT const char* MirEntry(const char* a_task) { return GetMirel().ProcessTask(a_task); }

// Executes script lines for the simulator. Returns an error message for the first line that fails,
// or an empty string. May be called at any time.
SIMULATOR_EXPORT const char* SimulatorControl(const char* a_lines)
{
    return GetMirel().ExecuteScript(a_lines);
}
