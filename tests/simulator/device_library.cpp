#include "tests/simulator/device_library.h"

#include <cstdlib>
#include <dlfcn.h>
#include <stdexcept>

std::string ReadElement(const std::string& a_xml, const std::string& a_name)
{
    const std::string start = "<" + a_name + ">";
    const size_t from = a_xml.find(start);
    const size_t to = a_xml.find("</" + a_name + ">", from);
    if (from == a_xml.npos || to == a_xml.npos) {
        return {};
    }
    const std::string content = a_xml.substr(from + start.size(), to - from - start.size());
    const std::string wrapper = "<![CDATA[";
    return content.starts_with(wrapper)
               ? content.substr(wrapper.size(), content.size() - wrapper.size() - 3)
               : content;
}

static std::string FormatPointer(const void* a_pointer)
{
    char text[32];
    snprintf(text, sizeof text, "0x%llx",
             static_cast<unsigned long long>(reinterpret_cast<uintptr_t>(a_pointer)));
    return text;
}

std::string DeviceLibrary::GetPath(const std::string& a_model)
{
    return STAGE_DIR "/opt/morva/" + a_model + "/lib/device.so";
}

DeviceLibrary::DeviceLibrary(const std::string& a_model,
                             const std::vector<std::string>& a_simulatorLines)
    : m_library(dlopen(GetPath(a_model).c_str(), RTLD_NOW | RTLD_LOCAL))
{
    if (m_library == nullptr) {
        throw std::runtime_error(dlerror());
    }
    m_entry = reinterpret_cast<decltype(m_entry)>(dlsym(m_library, "ScannerEntry"));
    m_control = reinterpret_cast<decltype(m_control)>(dlsym(m_library, "SimulatorControl"));
    std::string flags;
    for (const std::string& line : a_simulatorLines) {
        const size_t blank = line.find(' ');
        flags += "<simflag><id>" + line.substr(0, blank) + "</id><value>" +
                 (blank == line.npos ? "" : line.substr(blank + 1)) + "</value></simflag>";
    }
    const DeviceReply reply = SendTask("interfaceopen", "<simulate>" + flags + "</simulate>");
    if (reply.status != "success") {
        throw std::runtime_error("interfaceopen: " + reply.status);
    }
    RegisterCallback("imageavailable", OnImageAvailable, this);
    SendTask("sessionbegin");
    SendTask("resourcebegin");
}

DeviceLibrary::~DeviceLibrary()
{
    SendTask("interfaceclose");
    dlclose(m_library);
}

DeviceReply DeviceLibrary::SendTask(const std::string& a_command, const std::string& a_arguments)
{
    const std::string text = "<task bytes='00000000000000000000' id='00000000000000000007' "
                             "reply='00000000000000000000'>\n\t<" +
                             a_command + ">" + a_arguments + "</" + a_command + ">\n</task>";
    const std::lock_guard guard(m_lock);
    const std::string reply = m_entry(text.c_str());
    return {ReadElement(reply, "status"), reply};
}

void DeviceLibrary::RegisterCallback(const std::string& a_name, void (*a_procedure)(void*, void*),
                                     void* a_argument)
{
    SendTask("registercallback", "<callbackname>" + a_name + "</callbackname><functionptr>" +
                                     FormatPointer(reinterpret_cast<void*>(a_procedure)) +
                                     "</functionptr><userargumentptr>" + FormatPointer(a_argument) +
                                     "</userargumentptr>");
}

void DeviceLibrary::OnImageAvailable(void* a_text, void*)
{
    const std::string argument = ReadElement(static_cast<char*>(a_text), "userargumentptr");
    auto* self = reinterpret_cast<DeviceLibrary*>(
        static_cast<uintptr_t>(strtoull(argument.c_str(), nullptr, 16)));
    const std::lock_guard guard(self->m_callLock);
    ++self->m_callbackCount;
    self->m_callbackEvent.notify_all();
}

DeviceReply DeviceLibrary::BeginScan(const std::vector<std::string>& a_windows, int a_maxImages)
{
    SendTask("scanend"); // ends the previous scan if it is still running
    SendTask("setupbegin", "<setupscan>true</setupscan>");
    std::string order;
    for (size_t index = 0; index < a_windows.size(); ++index) {
        const std::string id = "<windowid>window_00" + std::to_string(index) + "</windowid>";
        SendTask("windowadd", id + a_windows[index]);
        order += id;
    }
    SendTask("setwindoworder", order);
    SendTask("setupend", "<cancel>false</cancel>");
    return SendTask("scanbegin",
                    "<imagebuffercount>" + std::to_string(a_maxImages) + "</imagebuffercount>");
}

DeviceReply DeviceLibrary::Next()
{
    while (true) {
        DeviceReply reply = SendTask("getoutput");
        if (reply.status != "noimageready") {
            return reply;
        }
        std::unique_lock lock(m_callLock);
        if (!m_callbackEvent.wait_for(lock, std::chrono::seconds(10),
                                      [this] { return m_callbackCount > 0; })) {
            return {"nobody called", {}};
        }
        m_callbackCount = 0;
    }
}

std::vector<DeviceReply> DeviceLibrary::ReleaseRemainingImages()
{
    std::vector<DeviceReply> replies;
    do {
        replies.push_back(Next());
        if (replies.back().status == "success") {
            ReleaseImage(replies.back());
        }
    } while (replies.back().status == "success" || replies.back().status == "endofsheet");
    return replies;
}

DeviceReply DeviceLibrary::ReleaseImage(const DeviceReply& a_image)
{
    return SendTask("imageend",
                    "<imagefilename><![CDATA[" + a_image["imagefilename"] + "]]></imagefilename>");
}
