// DrvSendToDeviceOrMirel: sends commands that device libraries or imaging components execute
// themselves.

#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "db/model/db_types.h"

class CDev;

// The reply of a device library or an imaging component.
struct DrvComponentReply {
    // a_reply is the XML text of the reply.
    explicit DrvComponentReply(const std::string& a_reply);
    bool IsSuccess() const { return status == "success"; }
    std::string_view GetElementsAfterStatus() const; // the elements after the status

    std::string elements; // all elements of the reply; empty if it isn't valid XML
    std::string status;   // empty if the reply doesn't begin with <reportstatus>
};

// Sends the command a_command with the XML content a_content to the device library of a_device, or
// to its imaging component if a_isToMirel is true. Returns the reply.
DrvComponentReply DrvSendToDeviceOrMirel(CDev& a_deviceSession, bool a_isToMirel,
                                         EDBID_FIRMWARE a_device, std::string_view a_command,
                                         std::string_view a_content);
// Calls a_send for the feeder, and then for the flatbed if the scanner has one. Returns the first
// reply that reports a failure, otherwise the last reply.
//
// After a failure, the flatbed is skipped. Set a_continuesAfterFailure for commands that end an
// operation, because they must reach both devices.
DrvComponentReply
DrvSendToAllDevices(CDev& a_deviceSession, bool a_continuesAfterFailure,
                    const std::function<DrvComponentReply(EDBID_FIRMWARE a_part)>& a_send);
