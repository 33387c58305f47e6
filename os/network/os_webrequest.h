// Requests to the web API of network scanners.

#pragma once

#include <string>

#include "os/channel/os_cossocket.h"

struct OsWebReply {
    EOSSTS status = OS_STS_FAILED;
    int httpStatus = 0; // 0 also for what came through the cable
    std::string text = {};
};
// a_client can end the request from another thread.
OsWebReply OsWebRequest(COsSocket& a_client, const char* a_method, const std::string& a_url,
                        int a_milliseconds, const std::string& a_body = {});

// Whether this computer asks for a secure connection to a scanner with this setting.
bool OsIsWebSecure(EOSSOCKETTLS a_tls);
