// The last reply of an exported function to each thread. The thread reads it until its next call,
// also when another one ends meanwhile what has answered.

#pragma once

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "os/base/os_leavebehind.h"
#include "os/base/os_mutex.h"
#include "os/base/os_object.h"
#include "os/base/os_threadid.h"

template <const char* (*t_function)(const char*)>
class Replies {
public:
    // At the end of the process other threads may still read theirs.
    ~Replies()
    {
        Kept& kept = *ms_kept;
        if (!kept.lock.try_lock()) {
            return; // a thread has it, perhaps of the process from which this one was forked
        }
        for (Reply& reply : kept.replies) {
            if (reply.first != OsThreadId() && OsIsThreadRunning(reply.first)) {
                std::ignore = reply.second.release();
            }
        }
        std::vector<Reply>().swap(kept.replies);
        kept.lock.unlock();
    }

    // A copy; a_otherwise where there is no reply, or no memory for one.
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
    using Reply = std::pair<uint64_t, std::unique_ptr<std::string>>; // by the thread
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
