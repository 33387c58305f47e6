// The commands that open and close the interface, lock the scanner, and report its properties.

#include <cstdlib>
#include <utility>

#include "simulator/handlers.h"
#include "simulator/script.h"
#include "simulator/xml.h"

// Returns the reply to a driver that only wants to know whether there is a scanner at a network
// address.
static Reply CreateDeviceListReply(const Device& a_device, std::string_view a_address)
{
    return {"success",
            CreateElement(
                "reportdevicelist",
                CreateElement(
                    "device",
                    CreateElement("wire", "staticip") + CreateElement("devicetype", "adf") +
                        CreateElement("model", a_device.model) +
                        CreateElement(
                            "staticip",
                            CreateCdataElement("ipdns", FindElementContent(a_address, "ipdns")))))};
}

Reply InterfaceOpen(Device* a_device, std::string_view a_content)
{
    if (HasElement(a_content, "staticip")) {
        return CreateDeviceListReply(*a_device, FindElementContent(a_content, "staticip"));
    }
    for (const Element& flag : ParseElements(FindElementContent(a_content, "simulate"))) {
        const std::string line = std::string(FindElementContent(flag.content, "id")) + " " +
                                 std::string(FindElementContent(flag.content, "value"));
        if (flag.name == "simflag" && !ExecuteScriptLines(a_device, line).empty()) {
            return {"fail", {}};
        }
    }
    if (!a_device->isOpen) {
        const char* temporary = getenv("TMPDIR");
        std::string folder = temporary == nullptr || *temporary == '\0' ? "/tmp" : temporary;
        folder += "/simulator-XXXXXX";
        if (mkdtemp(folder.data()) == nullptr) {
            return {"fail", {}};
        }
        a_device->folder = folder;
        a_device->isOpen = true;
    }
    if (!a_device->hasFlatbed) {
        return {};
    }
    return {"success",
            CreateElement(
                "reportresource",
                CreateElement("flatbed", a_device->model + "flatbed") +
                    CreateElement("resource", CreateElement("devicetype", "flatbedaccessory") +
                                                  CreateElement("devicefilename", "simulated")))};
}

Reply InterfaceClose(Device* a_device, std::string_view)
{
    a_device->scan.End();
    a_device->pendingCalls.clear();
    for (const std::string& name : std::exchange(a_device->callbacksAfterClose, {})) {
        a_device->QueueCallbackToDriver(name, {});
    }
    a_device->callbacks.clear();
    a_device->rules.clear(); // the next <interfaceopen> can define new rules
    a_device->isOpen = false;
    return {};
}

Reply ResourceLock(Device* a_device, std::string_view)
{
    if (std::chrono::steady_clock::now() < a_device->busyUntil) {
        return {"busy", {}};
    }
    ++a_device->locks;
    return {};
}

Reply ResourceUnlock(Device* a_device, std::string_view)
{
    a_device->locks -= a_device->locks > 0;
    return {};
}

Reply QuerySupport(Device* a_device, std::string_view)
{
    std::string config;
    for (const std::string_view element : {"model", "wire", "serialnumber"}) {
        config += CreateElement(element, a_device->config.find(element)->second);
    }
    return {"success", CreateElement("reportconfig", config) + a_device->inquiry};
}

Reply RegisterCallback(Device* a_device, std::string_view a_content)
{
    const std::string name(FindElementContent(a_content, "callbackname"));
    const std::string procedure(FindElementContent(a_content, "functionptr"));
    const auto address = static_cast<uintptr_t>(strtoull(procedure.c_str(), nullptr, 16));
    if (name.empty() || address == 0) {
        return {"fail", {}};
    }
    a_device->callbacks[name] = {reinterpret_cast<void (*)(void*, void*)>(address),
                                 std::string(FindElementContent(a_content, "userargumentptr"))};
    return {};
}
