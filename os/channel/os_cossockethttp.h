// HTTP requests through libcurl, which is looked for when the first one is made.

#pragma once

#include <atomic>
#include <functional>

#include "os/base/os_mutex.h"
#include "os/base/os_status.h"

struct OsHttpRequest {
    const char* url = nullptr;
    const char* method = nullptr; // "DELETE" or "POST"; all else is sent as "GET"
    const void* body = nullptr;
    unsigned bodySize = 0;
    unsigned milliseconds = 0;
    void** reply = nullptr; // a tracked block that the caller frees, with a NUL behind its bytes
    unsigned* replySize = nullptr;
    int* httpStatus = nullptr; // set whatever the outcome
};

// Any number of threads may have a request running. Its end waits for them.
class COsSocketHttp {
public:
    COsSocketHttp() = default;
    ~COsSocketHttp();

    // OS_STS_DISCONNECTED when Cancel ended it, OS_STS_CANCELLED when the client goes.
    EOSSTS Request(const OsHttpRequest& a_request);
    void Cancel() { ++m_cancels; }

private:
    EOSSTS Perform(const OsHttpRequest& a_request, std::function<bool()>* a_isOver);

    std::atomic<unsigned> m_cancels{0};
    std::atomic<bool> m_isClosing{false};
    OsMutex m_lock;
    OsCondition m_idle;
    unsigned m_running OS_GUARDED_BY(m_lock) = 0;
};
