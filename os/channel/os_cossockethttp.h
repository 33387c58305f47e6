// COsSocketHttp: sends HTTP requests with libcurl, which is loaded for the first request.

#pragma once

#include <atomic>
#include <functional>

#include "os/base/os_mutex.h"
#include "os/base/os_status.h"

struct OsHttpRequest {
    const char* url = nullptr;
    const char* method = nullptr; // "DELETE" or "POST"; anything else is sent as "GET"
    const void* body = nullptr;
    unsigned bodySize = 0;
    unsigned milliseconds = 0; // at least 5 seconds are used
    // Receives a buffer that the caller frees with OsMemFree. A NUL follows the reply.
    void** reply = nullptr;
    unsigned* replySize = nullptr;
    int* httpStatus = nullptr; // also set if the reply is an error
};

// Sends HTTP requests. Several threads may send requests at the same time. The destructor cancels
// the running requests and waits until they have ended.
class COsSocketHttp {
public:
    COsSocketHttp() = default;
    ~COsSocketHttp();

    // Returns OS_STS_DISCONNECTED if Cancel has ended the request, and OS_STS_CANCELLED if the
    // destructor has.
    EOSSTS SendRequest(const OsHttpRequest& a_request);
    void Cancel() { ++m_cancelCount; }

private:
    EOSSTS SendRequestWithCurl(const OsHttpRequest& a_request,
                               std::function<bool()>* a_isCancelled);

    std::atomic<unsigned> m_cancelCount{0};
    std::atomic<bool> m_isClosing{false};
    OsMutex m_lock;
    OsCondition m_requestEnded;
    unsigned m_runningRequests OS_GUARDED_BY(m_lock) = 0;
};
