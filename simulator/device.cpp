/*
 * Queues calls of the driver's callbacks instead of making them directly; a suppression is used up
 * even if the callback isn't registered.
 */
#include "simulator/device.h"

#include "simulator/xml.h"

void Device::QueueCallbackToDriver(std::string_view a_name, std::string_view a_contentXml)
{
    if (const auto lost = suppressedCallbacks.find(a_name); lost != suppressedCallbacks.end()) {
        // Erases a single entry, so a name that was added twice suppresses two calls.
        suppressedCallbacks.erase(lost);
        return;
    }
    const auto callback = callbacks.find(a_name);
    if (callback != callbacks.end()) {
        pendingCalls.push_back(
            {callback->second, CreateElement("callbackname", a_name) +
                                   CreateElement("userargumentptr", callback->second.argument) +
                                   std::string(a_contentXml)});
    }
}
