// Commands that a component does, the device library or the imaging component: it gets them as they
// came, and whoever has sent them gets its reply.

#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "db/model/db_types.h"

class CDev;

struct DrvRelayed {
    explicit DrvRelayed(const std::string& a_reply);
    bool IsSuccess() const { return status == "success"; }
    std::string_view Reports() const; // behind the status

    std::string elements; // all of its reply; empty when it can't be read
    std::string status;   // empty when it doesn't begin with one
};

DrvRelayed DrvRelay(CDev& a_device, bool a_isToMirel, EDBID_FIRMWARE a_part,
                    std::string_view a_command, std::string_view a_content);
// Does it for the feeder, and for a flatbed beside it. After a failure only an end goes on.
DrvRelayed DrvRelayToAll(CDev& a_device, bool a_isEnd,
                         const std::function<DrvRelayed(EDBID_FIRMWARE a_part)>& a_relay);
