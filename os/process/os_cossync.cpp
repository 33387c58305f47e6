// Events and mutexes: private ones in memory, named ones in files that processes share.

#include "os/process/os_cossync.h"

#include <algorithm>
#include <chrono>

#include "os/base/os_cosstring.h"
#include "os/process/os_cossyncgroup.h"

using Clock = std::chrono::steady_clock;

class COsSyncImpl {
public:
    static constexpr const char* ms_missing = "sync>>> m_possyncimpl is null...";

    EOSSTS CreateUnnamedEvent();
    EOSSTS EventSet();
    EOSSTS EventReset();
    EOSSTS Wait(EOSSYNCTYPE a_type, unsigned a_milliseconds, char* a_name, size_t a_nameSize);
    void Close();

private:
    bool IsType(EOSSYNCTYPE a_type) const;
    OsSyncFlag* TakeSignalled();

    EOSSYNCTYPE m_type = OS_SYNCTYPE_UNDEFINED;
    OsPtr<OsSyncGroup> m_private;
    OsSyncGroup* m_group = nullptr;
    unsigned m_flag = 0;
};

EOSSTS COsSyncImpl::CreateUnnamedEvent()
{
    if (m_group != nullptr) {
        OS_LOG_SEVERE("sync>>> this object is already in use...");
        return OS_STS_FAILED;
    }
    m_private = OS_NEW(OsSyncGroup);
    if (m_private == nullptr || !m_private->Initialise(OS_SYNCSTRUCT_UNNAMED)) {
        m_private.reset();
        return OS_STS_FAILED;
    }
    m_group = m_private.get();
    m_type = OS_SYNCTYPE_EVENT;
    m_group->flags[m_flag].type = m_type;
    return OS_STS_SUCCESS;
}

bool COsSyncImpl::IsType(EOSSYNCTYPE a_type) const
{
    if (m_type != a_type) {
        OS_LOG_SEVERE("sync>>> sync type isn't %s...%d",
                      a_type == OS_SYNCTYPE_EVENT ? "an event" : "a mutex", m_type);
    }
    return m_type == a_type;
}

EOSSTS COsSyncImpl::EventSet()
{
    if (!IsType(OS_SYNCTYPE_EVENT)) {
        return OS_STS_FAILED;
    }
    {
        OsSyncGroupLock lock(*m_group);
        if (!lock) {
            return OS_STS_FAILED;
        }
        m_group->flags[m_flag].condition = 1;
        ++m_group->changes;
    }
    m_group->WakeWaiters();
    return OS_STS_SUCCESS;
}

EOSSTS COsSyncImpl::EventReset()
{
    if (!IsType(OS_SYNCTYPE_EVENT)) {
        return OS_STS_FAILED;
    }
    OsSyncGroupLock lock(*m_group);
    if (!lock) {
        return OS_STS_FAILED;
    }
    m_group->flags[m_flag].condition = 0;
    return OS_STS_SUCCESS;
}

OsSyncFlag* COsSyncImpl::TakeSignalled()
{
    OsSyncFlag& own = m_group->flags[m_flag];
    return std::exchange(own.condition, 0) != 0 ? &own : nullptr;
}

EOSSTS COsSyncImpl::Wait(EOSSYNCTYPE a_type, unsigned a_milliseconds, char* a_name,
                         size_t a_nameSize)
{
    if (m_type != a_type) {
        return OS_STS_FAILED;
    }
    using namespace std::chrono;
    constexpr nanoseconds slice = 1s;
    const auto end = Clock::now() + (a_milliseconds == COsSync::ms_forever
                                         ? duration_cast<milliseconds>(hours(24 * 365))
                                         : milliseconds(a_milliseconds));
    for (OsSyncGroupLock lock(*m_group); lock;) {
        if (const OsSyncFlag* flag = TakeSignalled(); flag != nullptr) {
            if (a_name != nullptr) {
                COsString::SStrCpy(a_name, a_nameSize, flag->name);
            }
            return OS_STS_SUCCESS;
        }
        const nanoseconds left = end - Clock::now();
        if (left <= nanoseconds::zero()) {
            return OS_STS_TIMEOUT;
        }
        lock.WaitForChange(std::min(left, slice).count());
    }
    return OS_STS_FAILED;
}

void COsSyncImpl::Close()
{
    m_group = nullptr;
    m_private.reset();
    m_type = OS_SYNCTYPE_UNDEFINED;
}

COsSync::COsSync() : m_impl(OS_NEW(COsSyncImpl)) {}
COsSync::~COsSync() = default;

EOSSTS COsSync::EventCreate(const char*, const char*, bool)
{
    return Forward(m_impl, &COsSyncImpl::CreateUnnamedEvent);
}
EOSSTS COsSync::EventSet() { return Forward(m_impl, &COsSyncImpl::EventSet); }
EOSSTS COsSync::EventReset() { return Forward(m_impl, &COsSyncImpl::EventReset); }
EOSSTS COsSync::EventWait(unsigned a_milliseconds, char* a_name, size_t a_nameSize)
{
    return Forward(m_impl, &COsSyncImpl::Wait, OS_SYNCTYPE_EVENT, a_milliseconds, a_name,
                   a_nameSize);
}
void COsSync::EventClose() { Forward(m_impl, &COsSyncImpl::Close); }
