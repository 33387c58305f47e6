// Replies: stores the last reply that an exported function has returned to each thread. The reply
// is valid until the thread calls the function again, even if another thread closes the driver
// before that.

#pragma once

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "os/base/os_leavebehind.h"
#include "os/base/os_mutex.h"
#include "os/base/os_object.h"
#include "os/base/os_threadid.h"

// Stores the last reply that the exported function t_function has returned to each thread.
template <const char* (*t_function)(const char*)>
class Replies {
public:
    // Called when the process ends. Doesn't delete the replies of other running threads, because
    // they may still be reading them.
    ~Replies()
    {
        Kept& kept = *ms_kept;
        if (!kept.lock.try_lock()) {
            // Another thread holds the lock. If this process was forked, that thread may not exist
            // here.
            return;
        }
        for (Reply& reply : kept.replies) {
            if (reply.first != OsThreadId() && OsIsThreadRunning(reply.first)) {
                std::ignore = reply.second.release();
            }
        }
        std::vector<Reply>().swap(kept.replies);
        kept.lock.unlock();
    }

    // Returns a copy of a_reply for the calling thread. Returns a_otherwise if a_reply is null, or
    // if there is no memory for the copy.
    const char* Keep(const char* a_reply, const char* a_otherwise)
    {
        if (a_reply == nullptr) {
            return a_otherwise;
        }
        const auto keep = [&] {
            static thread_local std::string* s_own = nullptr;
            if (s_own == nullptr) {
                s_own = Add();
            }
            *s_own = a_reply;
            return s_own->c_str();
        };
        return OsCatch(keep, a_otherwise);
    }

private:
    using Reply = std::pair<uint64_t, std::unique_ptr<std::string>>; // a thread's ID and its reply
    struct Kept {
        OsMutex lock;
        std::vector<Reply> replies OS_GUARDED_BY(lock);
    };

    static std::string* Add()
    {
        Kept& kept = *ms_kept;
        const OsGuard guard(kept.lock);
        std::erase_if(kept.replies, [](const Reply& a_reply) {
            return a_reply.first == OsThreadId() || !OsIsThreadRunning(a_reply.first);
        });
        return kept.replies.emplace_back(OsThreadId(), std::make_unique<std::string>())
            .second.get();
    }

    static inline OsLasting<Kept> ms_kept;
};
