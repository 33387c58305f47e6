// Sends requests to the web API of network scanners.

#pragma once

#include <string>

#include "os/channel/os_cossocket.h"

struct OsWebReply {
    EOSSTS status = OS_STS_FAILED;
    int httpStatus = 0; // 0 if there was no reply, and always over USB
    std::string text = {};
};
// Sends a request and waits for the reply. Another thread can end the request with
// a_socket.HttpCancel.
OsWebReply OsSendWebRequest(COsSocket& a_socket, const char* a_method, const std::string& a_url,
                            int a_timeoutMs, const std::string& a_body = {});

// Returns true if requests to a scanner with the setting a_tls must use https. The configuration of
// this computer can override the setting.
bool OsMustUseHttps(EOSSOCKETTLS a_tls);
