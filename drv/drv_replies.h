// ReplyStorage: stores the last reply that an exported function has returned to each thread. The
// reply is valid until the thread calls the function again, even if another thread closes the
// driver.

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
class ReplyStorage {
public:
    // Doesn't delete the replies of other running threads, because these threads may still be
    // reading them.
    ~ReplyStorage()
    {
        StoredReplies& kept = *ms_storedReplies;
        if (!kept.lock.try_lock()) {
            // Another thread holds the lock. Don't wait for this thread: if the process was forked,
            // the thread may not exist here, and the wait would never end.
            return;
        }
        for (Reply& reply : kept.replies) {
            if (reply.first != OsGetThreadId() && OsIsThreadRunning(reply.first)) {
                std::ignore = reply.second.release();
            }
        }
        std::vector<Reply>().swap(kept.replies);
        kept.lock.unlock();
    }

    // Returns a copy of a_reply, which is valid until the same thread calls this function again.
    // Returns a_fallback if a_reply is null, or if there is no memory for the copy.
    const char* StoreReplyCopy(const char* a_reply, const char* a_fallback)
    {
        if (a_reply == nullptr) {
            return a_fallback;
        }
        const auto keep = [&] {
            static thread_local std::string* s_own = nullptr;
            if (s_own == nullptr) {
                s_own = Add();
            }
            *s_own = a_reply;
            return s_own->c_str();
        };
        return OsCatchExceptions(keep, a_fallback);
    }

private:
    using Reply = std::pair<uint64_t, std::unique_ptr<std::string>>; // a thread's ID and its reply
    struct StoredReplies {
        OsMutex lock;
        std::vector<Reply> replies OS_GUARDED_BY(lock);
    };

    static std::string* Add()
    {
        StoredReplies& kept = *ms_storedReplies;
        const OsGuard guard(kept.lock);
        std::erase_if(kept.replies, [](const Reply& a_reply) {
            return a_reply.first == OsGetThreadId() || !OsIsThreadRunning(a_reply.first);
        });
        return kept.replies.emplace_back(OsGetThreadId(), std::make_unique<std::string>())
            .second.get();
    }

    static inline OsNeverDestroyed<StoredReplies> ms_storedReplies;
};
