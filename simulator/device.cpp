#include "simulator/device.h"

#include "simulator/xml.h"

void Device::Notify(std::string_view a_name, std::string_view a_elements)
{
    if (const auto lost = lostCalls.find(a_name); lost != lostCalls.end()) {
        lostCalls.erase(lost);
        return;
    }
    const auto callback = callbacks.find(a_name);
    if (callback != callbacks.end()) {
        calls.push_back({callback->second, Tag("callbackname", a_name) +
                                               Tag("userargumentptr", callback->second.argument) +
                                               std::string(a_elements)});
    }
}
