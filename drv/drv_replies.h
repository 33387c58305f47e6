// The last reply of each thread. The thread reads it until its next call, also when another one
// ends the driver meanwhile.

#pragma once

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "os/base/os_mutex.h"
#include "os/base/os_object.h"
#include "os/base/os_threadid.h"

class Replies {
public:
    // At the end of the process other threads may still read theirs.
    ~Replies()
    {
        for (Reply& reply : m_replies) {
            if (reply.first != OsThreadId() && OsIsThreadRunning(reply.first)) {
                std::ignore = reply.second.release();
            }
        }
    }

    // A copy; a_reply itself where there is no memory for one.
    const char* Keep(const char* a_reply)
    {
        if (a_reply == nullptr) {
            return nullptr;
        }
        const auto keep = [&] {
            static thread_local std::string* s_own = nullptr;
            if (s_own == nullptr) {
                s_own = Add();
            }
            *s_own = a_reply;
            return s_own->c_str();
        };
        return OsCatch(keep, a_reply);
    }

private:
    using Reply = std::pair<uint64_t, std::unique_ptr<std::string>>; // by the thread

    std::string* Add()
    {
        const OsGuard guard(m_lock);
        std::erase_if(m_replies, [](const Reply& a_reply) {
            return a_reply.first == OsThreadId() || !OsIsThreadRunning(a_reply.first);
        });
        return m_replies.emplace_back(OsThreadId(), std::make_unique<std::string>()).second.get();
    }

    OsMutex m_lock;
    std::vector<Reply> m_replies;
};
