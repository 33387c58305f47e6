#include "tests/simulator/device_library.h"

#include <cstdlib>
#include <dlfcn.h>
#include <stdexcept>

std::string Content(const std::string& a_text, const std::string& a_name)
{
    const std::string start = "<" + a_name + ">";
    const size_t from = a_text.find(start);
    const size_t to = a_text.find("</" + a_name + ">", from);
    if (from == a_text.npos || to == a_text.npos) {
        return {};
    }
    const std::string content = a_text.substr(from + start.size(), to - from - start.size());
    const std::string wrapper = "<![CDATA[";
    return content.starts_with(wrapper)
               ? content.substr(wrapper.size(), content.size() - wrapper.size() - 3)
               : content;
}

static std::string Hex(const void* a_pointer)
{
    char text[32];
    snprintf(text, sizeof text, "0x%llx",
             static_cast<unsigned long long>(reinterpret_cast<uintptr_t>(a_pointer)));
    return text;
}

std::string DeviceLibrary::Path(const std::string& a_model)
{
    return STAGE_DIR "/opt/morva/" + a_model + "/lib/device.so";
}

DeviceLibrary::DeviceLibrary(const std::string& a_model, const std::vector<std::string>& a_lines)
    : m_library(dlopen(Path(a_model).c_str(), RTLD_NOW | RTLD_LOCAL))
{
    if (m_library == nullptr) {
        throw std::runtime_error(dlerror());
    }
    m_entry = reinterpret_cast<decltype(m_entry)>(dlsym(m_library, "ScannerEntry"));
    m_control = reinterpret_cast<decltype(m_control)>(dlsym(m_library, "SimulatorControl"));
    std::string flags;
    for (const std::string& line : a_lines) {
        const size_t blank = line.find(' ');
        flags += "<simflag><id>" + line.substr(0, blank) + "</id><value>" +
                 (blank == line.npos ? "" : line.substr(blank + 1)) + "</value></simflag>";
    }
    const DeviceReply reply = Do("interfaceopen", "<simulate>" + flags + "</simulate>");
    if (reply.status != "success") {
        throw std::runtime_error("interfaceopen: " + reply.status);
    }
    Register("imageavailable", ImageAvailable, this);
    Do("sessionbegin");
    Do("resourcebegin");
}

DeviceLibrary::~DeviceLibrary()
{
    Do("interfaceclose");
    dlclose(m_library);
}

DeviceReply DeviceLibrary::Do(const std::string& a_task, const std::string& a_elements)
{
    const std::string text = "<task bytes='00000000000000000000' id='00000000000000000007' "
                             "reply='00000000000000000000'>\n\t<" +
                             a_task + ">" + a_elements + "</" + a_task + ">\n</task>";
    const std::lock_guard guard(m_lock);
    const std::string reply = m_entry(text.c_str());
    return {Content(reply, "status"), reply};
}

void DeviceLibrary::Register(const std::string& a_name, void (*a_procedure)(void*, void*),
                             void* a_argument)
{
    Do("registercallback", "<callbackname>" + a_name + "</callbackname><functionptr>" +
                               Hex(reinterpret_cast<void*>(a_procedure)) +
                               "</functionptr><userargumentptr>" + Hex(a_argument) +
                               "</userargumentptr>");
}

void DeviceLibrary::ImageAvailable(void* a_text, void*)
{
    const std::string argument = Content(static_cast<char*>(a_text), "userargumentptr");
    auto* self = reinterpret_cast<DeviceLibrary*>(
        static_cast<uintptr_t>(strtoull(argument.c_str(), nullptr, 16)));
    const std::lock_guard guard(self->m_callLock);
    ++self->m_calls;
    self->m_called.notify_all();
}

DeviceReply DeviceLibrary::Begin(const std::vector<std::string>& a_windows, int a_buffer)
{
    Do("scanend"); // ends the previous scan if it is still running
    Do("setupbegin", "<setupscan>true</setupscan>");
    std::string order;
    for (size_t index = 0; index < a_windows.size(); ++index) {
        const std::string id = "<windowid>window_00" + std::to_string(index) + "</windowid>";
        Do("windowadd", id + a_windows[index]);
        order += id;
    }
    Do("setwindoworder", order);
    Do("setupend", "<cancel>false</cancel>");
    return Do("scanbegin", "<imagebuffercount>" + std::to_string(a_buffer) + "</imagebuffercount>");
}

DeviceReply DeviceLibrary::Next()
{
    while (true) {
        DeviceReply reply = Do("getoutput");
        if (reply.status != "noimageready") {
            return reply;
        }
        std::unique_lock lock(m_callLock);
        if (!m_called.wait_for(lock, std::chrono::seconds(10), [this] { return m_calls > 0; })) {
            return {"nobody called", {}};
        }
        m_calls = 0;
    }
}

std::vector<DeviceReply> DeviceLibrary::Finish()
{
    std::vector<DeviceReply> replies;
    do {
        replies.push_back(Next());
        if (replies.back().status == "success") {
            Release(replies.back());
        }
    } while (replies.back().status == "success" || replies.back().status == "endofsheet");
    return replies;
}

DeviceReply DeviceLibrary::Release(const DeviceReply& a_image)
{
    return Do("imageend",
              "<imagefilename><![CDATA[" + a_image["imagefilename"] + "]]></imagefilename>");
}
