#include "tests/os/monitor/fake_model.h"

#include <algorithm>
#include <cstdio>
#include <dlfcn.h>
#include <filesystem>
#include <sched.h>
#include <sys/mount.h>
#include <unistd.h>

#include "os/document/os_xmlelement.h"
#include "os/file/resource/os_cosresource.h"
#include "tests/support/emulator.h"

// The source code of the fake device library, which is compiled during the test. The library
// appends each task to the file "tasks" in its folder. The file "answer" can contain a command, a
// status and a count. The next tasks with this command then get this status, as often as the count
// says. All other tasks get the status "success".
static const char* const s_source = R"(
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>
#include <string>

using Callback = void (*)(void*, void*);
static std::map<std::string, std::pair<Callback, std::string>> s_callbacks;

static std::string Value(const std::string& a_xml, const std::string& a_name)
{
    const size_t at = a_xml.find("<" + a_name + ">");
    const size_t end = a_xml.find("</" + a_name + ">");
    return at == a_xml.npos ? "" : a_xml.substr(at + a_name.size() + 2, end - at - a_name.size() - 2);
}

// Returns the status for a task. The file "answer" contains a command, a status and a count.
static std::string Status(const std::string& a_task)
{
    char command[64] = "", status[64] = "";
    int count = 0;
    if (FILE* const file = fopen(FOLDER "/answer", "r+")) {
        fscanf(file, "%63s %63s %d", command, status, &count);
        const bool isMeant = count > 0 && a_task.find("<" + std::string(command) + ">") != a_task.npos;
        if (isMeant) {
            rewind(file);
            fprintf(file, "%s %s %d ", command, status, count - 1);
        }
        fclose(file);
        if (isMeant) {
            return status;
        }
    }
    return "success";
}

extern "C" const char* ScannerEntry(const char* a_task)
{
    static std::string s_reply;
    const std::string task = a_task;
    FILE* const file = fopen(FOLDER "/tasks", "a");
    fwrite(task.data(), 1, task.size(), file);
    fclose(file);
    const std::string status = Status(task);
    if (status == "crash") {
        throw 1;
    }
    if (task.find("<registercallback>") != task.npos) {
        const auto function = strtoull(Value(task, "functionptr").c_str(), nullptr, 16);
        s_callbacks[Value(task, "callbackname")] = {(Callback)(uintptr_t)function,
                                                   Value(task, "userargumentptr")};
    }
    s_reply = "<task><status>" + status + "</status><value>fr_fra</value></task>";
    return s_reply.c_str();
}
extern "C" const char* DeviceEventHttp(const char* a_task) { return ScannerEntry(a_task); }
extern "C" const char* DeviceEvent(const char* a_task) { return ScannerEntry(a_task); }

extern "C" bool Report(const char* a_name, const char* a_elements, void* a_record)
{
    const auto found = s_callbacks.find(a_name);
    if (found == s_callbacks.end()) {
        return false;
    }
    std::string text = "<callback><callbackname>" + std::string(a_name) + "</callbackname>" +
        "<userargumentptr>" + found->second.second + "</userargumentptr>" + a_elements + "</callback>";
    found->second.first(text.data(), a_record);
    return true;
}
)";

static void Compile(const std::string& a_library, const std::string& a_folder,
                    const std::string& a_config)
{
    // The compiler must run without the library that simulates USB devices, and without leak
    // detection.
    const std::string compiler =
        "LD_PRELOAD= ASAN_OPTIONS=detect_leaks=0 c++ -shared -fPIC -x c++ -DFOLDER='\"" + a_folder +
        "\"' - -o " + a_library + (sizeof(void*) == 4 ? " -m32" : "");
    FILE* const source = popen(compiler.c_str(), "w");
    fputs(s_source, source);
    pclose(source);
    std::string config = a_config;
    std::ignore = COsResource::Update(a_library.c_str(), "DEVICECONFIG", OS_RESOURCETYPE_TEXT,
                                      config.size(), config.data(), false, nullptr);
}

FakeModel::FakeModel(const TemporaryRoot& a_tree, const std::string& a_name, bool a_hasEvents)
    : m_name(a_name), m_folder(a_tree.Path("opt/morva/" + a_name + "/lib"))
{
    std::filesystem::create_directories(m_folder);
    const std::string config = "<devdevicelist><devicelist><device>" +
                               CreateDeviceElements("usb", "") +
                               "</device></devicelist></devdevicelist>";
    Compile(GetLibraryPath(), m_folder, config);
    if (a_hasEvents) {
        Compile(GetLibraryPath("deviceevent.so"), m_folder,
                config + "<wire>BULKOUTINTERRUPT</wire>");
    }
}

std::string FakeModel::CreateDeviceElements(const std::string& a_wire,
                                            const std::string& a_serialNumber) const
{
    return "<group>models</group><folder>" + m_name +
           "</folder><devicetype>adf</devicetype><devicefilename>" + m_name +
           "</devicefilename><vuscannerservice>true</vuscannerservice><serialnumber>" +
           a_serialNumber + "</serialnumber><" + a_wire + "><vid>0x1209</vid><pid>0x00A0</pid></" +
           a_wire + ">";
}

void FakeModel::SetStatus(const std::string& a_command, const std::string& a_status,
                          int a_count) const
{
    TemporaryRoot::Write(m_folder + "/answer",
                         a_command + " " + a_status + " " + std::to_string(a_count));
}

std::string FakeModel::ReadTasks() const { return TemporaryRoot::Read(m_folder + "/tasks"); }

std::vector<std::string> FakeModel::ReadCommands() const
{
    const std::string tasks = ReadTasks();
    std::vector<std::string> commands;
    for (size_t at = 0; (at = tasks.find("<task ", at)) != tasks.npos; ++at) {
        const size_t command = tasks.find('<', tasks.find('>', at)) + 1;
        commands.push_back(tasks.substr(command, tasks.find('>', command) - command));
    }
    return commands;
}

size_t FakeModel::CountCommands(const std::string& a_command) const
{
    const std::vector<std::string> commands = ReadCommands();
    return static_cast<size_t>(std::count(commands.begin(), commands.end(), a_command));
}

bool FakeModel::IsLoaded() const
{
    void* const library = dlopen(GetLibraryPath().c_str(), RTLD_NOW | RTLD_NOLOAD);
    if (library != nullptr) {
        dlclose(library);
    }
    return library != nullptr;
}

bool FakeModel::CallCallback(const std::string& a_callbackName, const std::string& a_elements,
                             OsUsbFind* a_record) const
{
    void* const library = dlopen(GetLibraryPath().c_str(), RTLD_NOW | RTLD_NOLOAD);
    if (library == nullptr) {
        return false;
    }
    using Function = bool (*)(const char*, const char*, void*);
    const bool isReported = reinterpret_cast<Function>(dlsym(library, "Report"))(
        a_callbackName.c_str(), a_elements.c_str(), a_record);
    dlclose(library);
    return isReported;
}

DisguisedProcess::DisguisedProcess(const TemporaryRoot& a_tree, const std::string& a_program,
                                   pid_t a_process)
    : m_commandLine("/proc/" + std::to_string(a_process) + "/cmdline")
{
    const std::string name = a_tree.Path("disguise");
    TemporaryRoot::Write(name, a_program);
    // When the current process reads its own command line from /proc, an emulator replaces the
    // text, so mounting another file has no effect there.
    m_isSeen = !(IsEmulated() && a_process == getpid()) && unshare(CLONE_NEWNS) == 0 &&
               mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
               mount(name.c_str(), m_commandLine.c_str(), nullptr, MS_BIND, nullptr) == 0;
}

DisguisedProcess::~DisguisedProcess() { umount(m_commandLine.c_str()); }
