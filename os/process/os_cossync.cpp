// Events and mutexes. An event without a name is in private memory; all others are in files that
// processes share.

#include "os/process/os_cossync.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <string>

#include "os/base/os_deadline.h"
#include "os/base/os_object.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/process/os_cosprocess.h"
#include "os/process/os_cossyncdump.h"
#include "os/process/os_cossyncfile.h"
#include "os/process/os_costhread.h"

class COsSyncImpl {
public:
    static constexpr const char* ms_noImplMessage = "sync>>> m_possyncimpl is null...";

    ~COsSyncImpl() { Close(); }

    EOSSTS Create(EOSSYNCTYPE a_type, const char* a_name, const char* a_group, bool a_deleteFirst);
    EOSSTS Open(EOSSYNCTYPE a_type, const char* a_name);
    void MakePrivate() { m_file.MakePrivate(); }
    EOSSTS WatchProcess(EOSSYNCTYPE a_type, uint64_t a_pid);
    EOSSTS Wait(EOSSYNCTYPE a_type, unsigned a_milliseconds, char* a_name, size_t a_nameSize);
    EOSSTS EventSet();
    EOSSTS EventReset();
    void MutexRelease(const char* a_name);
    void RemoveName();
    void CloseIfType(EOSSYNCTYPE a_type);

    EOSSYNCTYPE GetType() const { return m_type; }
    EOSSTS GetName(char* a_buffer, size_t a_size) const;
    EOSSTS GetGroup(char* a_buffer, size_t a_size) const;
    void DumpShare(const char* a_tag) { OsSyncWriteGroupReport(m_group, m_file.Path(), a_tag); }

private:
    EOSSTS CheckAndStoreArguments(EOSSYNCMODE a_mode, EOSSYNCTYPE a_type, const char* a_name,
                                  const char* a_group);
    EOSSTS CreateUnnamedEvent();
    EOSSTS CreateInSharedFile(bool a_deleteFirst);
    bool IsNameStale() const;
    EOSSTS OpenInSharedFile();
    EOSSTS Register();
    void Close();
    void Unregister();

    bool IsType(EOSSYNCTYPE a_type, unsigned a_logFlag = OS_LOGFLAG_SEVERE) const;
    std::string GetFilePath(const std::string& a_name) const;
    OsSyncFlag* TryAcquireAny(bool a_isNameReturned);
    bool TryAcquire(OsSyncFlag& a_flag);
    bool DoNamesFit(size_t a_bufferSize) const;
    bool HasWatchedProcessEnded() const;

    EOSSYNCTYPE m_type = OS_SYNCTYPE_UNDEFINED;
    EOSSYNCMODE m_mode = OS_SYNCMODE_UNDEFINED;
    std::string m_name;
    std::string m_groupName;
    std::string m_folder;
    OsProcessIdentity m_watchedProcess = 0;

    OsPtr<OsSyncGroup> m_privateGroup; // for an event without a name
    OsSyncFile m_file;                 // for all other events and mutexes
    OsSyncGroup* m_group = nullptr;
    bool m_isRegistered = false;
    unsigned m_objectIndex = 0;
    unsigned m_flagIndex = 0;
};

bool COsSyncImpl::IsType(EOSSYNCTYPE a_type, unsigned a_logFlag) const
{
    if (m_type != a_type) {
        OS_LOG(a_logFlag, "sync>>> sync type isn't %s...%d",
               a_type == OS_SYNCTYPE_EVENT ? "an event" : "a mutex", m_type);
    }
    return m_type == a_type;
}

std::string COsSyncImpl::GetFilePath(const std::string& a_name) const
{
    return m_folder + (m_type == OS_SYNCTYPE_EVENT ? "/event_" : "/mutex_") + a_name;
}

EOSSTS COsSyncImpl::Create(EOSSYNCTYPE a_type, const char* a_name, const char* a_group,
                           bool a_deleteFirst)
{
    OS_LOG_DEBUG("sync>>> Create(%s,%s,%s,%d)", OsSyncGetTypeName(a_type),
                 OsStrOrDefault(a_name, "null"), OsStrOrDefault(a_group, "null"), a_deleteFirst);
    if (a_name == nullptr && a_group != nullptr) {
        OS_LOG_SEVERE("sync>>> cannot specify a group for an unnamed event...");
        return OS_STS_FAILED;
    }
    if (a_name == nullptr && a_type == OS_SYNCTYPE_MUTEX) {
        OS_LOG_SEVERE("sync>>> a mutex must have a name...");
        return OS_STS_FAILED;
    }
    const EOSSTS begun = CheckAndStoreArguments(OS_SYNCMODE_CREATE, a_type, a_name, a_group);
    if (begun != OS_STS_SUCCESS) {
        return begun;
    }
    const auto create = [&] {
        return a_name == nullptr ? CreateUnnamedEvent() : CreateInSharedFile(a_deleteFirst);
    };
    const EOSSTS status = OsCatchExceptions(create, OS_STS_FAILED);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("sync>>> Create failed...");
        Close();
    }
    return status;
}

EOSSTS COsSyncImpl::Open(EOSSYNCTYPE a_type, const char* a_name)
{
    OS_LOG_DEBUG("sync>>> Open(%s,%s)", OsSyncGetTypeName(a_type), OsStrOrDefault(a_name, "null"));
    if (a_name == nullptr || *a_name == '\0') {
        OS_LOG_SEVERE("sync>>> a_szName is null or empty...");
        return OS_STS_FAILED;
    }
    const EOSSTS begun = CheckAndStoreArguments(OS_SYNCMODE_OPEN, a_type, a_name, nullptr);
    if (begun != OS_STS_SUCCESS) {
        return begun;
    }
    const EOSSTS status = OsCatchExceptions([this] { return OpenInSharedFile(); }, OS_STS_FAILED);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("sync>>> Open failed...");
        Close();
    }
    return status;
}

// Checks and stores the arguments of Create and Open.
EOSSTS COsSyncImpl::CheckAndStoreArguments(EOSSYNCMODE a_mode, EOSSYNCTYPE a_type,
                                           const char* a_name, const char* a_group)
{
    if (m_mode != OS_SYNCMODE_UNDEFINED) {
        OS_LOG_SEVERE("sync>>> this object is already in use...");
        return OS_STS_FAILED;
    }
    const std::string name = OsStrOrDefault(a_name);
    if (name.size() >= sizeof(OsSyncFlag::name)) {
        OS_LOG_ERROR("sync>>> the name is too long...<%s>", a_name);
        return OS_STS_FAILED;
    }
    m_name = name;
    m_groupName = OsStrOrDefault(a_group);
    m_folder = COsCfg::GetText(OS_CFGTAG_ROOT_COMMON_DIRECTORY);
    m_mode = a_mode;
    m_type = a_type;
    if (a_name != nullptr && m_folder.empty()) {
        OS_LOG_ERROR("sync>>> RootCommonDirectory isn't set...");
        Close();
        return OS_STS_FAILED;
    }
    if (m_file.IsPrivate()) {
        m_folder = OsGetPrivateSyncFolder(m_folder);
    }
    return OS_STS_SUCCESS;
}

EOSSTS COsSyncImpl::CreateUnnamedEvent()
{
    m_privateGroup = OS_NEW(OsSyncGroup);
    if (m_privateGroup == nullptr || !m_privateGroup->Initialise(OS_SYNCSTRUCT_UNNAMED)) {
        return OS_STS_FAILED;
    }
    m_group = m_privateGroup.get();
    m_group->flags[m_flagIndex].type = m_type;
    return OS_STS_SUCCESS;
}

EOSSTS COsSyncImpl::CreateInSharedFile(bool a_deleteFirst)
{
    const OsSyncFolderLock folder(m_folder);
    if (!folder) {
        return OS_STS_FAILED;
    }
    const bool isInGroup = !m_groupName.empty();
    const std::string path = GetFilePath(m_name);
    EOSSTS status =
        isInGroup ? m_file.Create(m_folder + "/group_" + m_groupName, OS_SYNCSTRUCT_GROUP, false)
                  : m_file.Create(path, OS_SYNCSTRUCT_NAMED, a_deleteFirst);
    if (status == OS_STS_SUCCESS && !isInGroup && IsNameStale()) {
        m_file.Close();
        status = m_file.Create(path, OS_SYNCSTRUCT_NAMED, true);
    }
    if (status == OS_STS_SUCCESS) {
        status = Register();
    }
    if (status == OS_STS_SUCCESS && a_deleteFirst) {
        m_file.DeleteAbandonedFiles();
    }
    return status == OS_STS_SUCCESS && isInGroup ? m_file.CreateHardLink(path) : status;
}

// Returns true if the file name of this event or mutex is a link that a killed process has left
// behind. Such a link leads to the common file of a group of events and mutexes, but this file no
// longer contains the event or mutex.
bool COsSyncImpl::IsNameStale() const
{
    OsSyncGroup& group = *m_file.Group();
    const OsSyncGroupLock lock(group);
    if (!lock || group.structure != OS_SYNCSTRUCT_GROUP) {
        return false;
    }
    group.RemoveEndedProcesses();
    return group.FindEventOrMutex(m_type, m_name.c_str()) == nullptr;
}

EOSSTS COsSyncImpl::OpenInSharedFile()
{
    const OsSyncFolderLock folder(m_folder);
    if (!folder) {
        return OS_STS_FAILED;
    }
    const EOSSTS status = m_file.Open(GetFilePath(m_name));
    return status == OS_STS_SUCCESS ? Register() : status;
}

EOSSTS COsSyncImpl::Register()
{
    m_group = m_file.Group();
    const OsSyncGroupLock lock(*m_group);
    if (!lock) {
        return OS_STS_FAILED;
    }
    const EOSSTS status = m_group->Register(m_mode, m_type, m_name.c_str(), &m_objectIndex);
    m_isRegistered = status == OS_STS_SUCCESS;
    if (m_isRegistered) {
        m_flagIndex = static_cast<unsigned>(m_group->objects[m_objectIndex].flagIndex);
    } else {
        OS_LOG_ERROR("sync>>> RegisterObject failed...");
    }
    return status;
}

void COsSyncImpl::RemoveName()
{
    if (m_isRegistered) {
        const OsSyncFolderLock folder(m_folder);
        m_file.DeleteFile();
    }
}

void COsSyncImpl::CloseIfType(EOSSYNCTYPE a_type)
{
    if (m_type != OS_SYNCTYPE_UNDEFINED && IsType(a_type)) {
        Close();
    }
}

void COsSyncImpl::Close()
{
    if (m_isRegistered) {
        // Ignore a failure: when this process has ended, other processes remove this object from
        // the shared file.
        OsCatchExceptions([this] { Unregister(); }, 0);
    }
    m_file.Close();
    m_privateGroup.reset();
    m_group = nullptr;
    m_flagIndex = 0;
    m_watchedProcess = 0;
    m_name.clear();
    m_groupName.clear();
    m_type = OS_SYNCTYPE_UNDEFINED;
    m_mode = OS_SYNCMODE_UNDEFINED;
}

// Removes this object from the file in which processes share its event or mutex.
void COsSyncImpl::Unregister()
{
    m_isRegistered = false;
    std::optional<OsSyncFolderLock> folder;
    const auto lockFolder = [&] {
        OS_LOG(OS_LOGFLAG_TRACE, "sync>>> Close...%p (%s) (%s)", static_cast<void*>(this),
               m_file.Path().c_str(), m_groupName.empty() ? "" : GetFilePath(m_name).c_str());
        folder.emplace(m_folder);
    };
    OsCatchExceptions(lockFolder, 0);
    bool isLast = false;
    {
        OsSyncGroupLock lock(*m_group);
        if (!lock || m_group->objects[m_objectIndex].pid != COsThread::GetProcessId()) {
            return; // in a forked child, the entry belongs to the parent process
        }
        m_group->Unregister(m_objectIndex);
        m_group->RemoveEndedProcesses(); // so that HasCreator ignores processes that were killed
        isLast = !m_group->HasCreator();
        lock.UnlockAndWakeWaiters(); // another thread may be waiting for a mutex of this object
    }
    if (folder && *folder && m_mode == OS_SYNCMODE_CREATE) {
        m_file.DeleteHardLink();
        if (isLast) {
            m_file.DeleteFile();
        }
    }
}

EOSSTS COsSyncImpl::EventSet()
{
    // If the event has been closed, log an ordinary error and not a severe one: when a program
    // ends, its threads may still set closed events.
    if (!IsType(OS_SYNCTYPE_EVENT, OS_LOGFLAG_ERROR)) {
        return OS_STS_FAILED;
    }
    OsSyncGroupLock lock(*m_group);
    if (!lock) {
        return OS_STS_FAILED;
    }
    m_group->flags[m_flagIndex].condition = 1;
    lock.UnlockAndWakeWaiters();
    return OS_STS_SUCCESS;
}

EOSSTS COsSyncImpl::EventReset()
{
    if (!IsType(OS_SYNCTYPE_EVENT)) {
        return OS_STS_FAILED;
    }
    const OsSyncGroupLock lock(*m_group);
    if (!lock) {
        return OS_STS_FAILED;
    }
    m_group->flags[m_flagIndex].condition = 0;
    return OS_STS_SUCCESS;
}

// Tries to acquire a_flag, which is an event or a mutex. An event can be acquired if it is set, and
// is then reset.
bool COsSyncImpl::TryAcquire(OsSyncFlag& a_flag)
{
    if (a_flag.type != static_cast<uint64_t>(m_type)) {
        return false;
    }
    return m_type == OS_SYNCTYPE_MUTEX ? m_group->ClaimMutex(a_flag, m_objectIndex)
                                       : std::exchange(a_flag.condition, 0) != 0;
}

// Tries to acquire the event or mutex of this object. If that fails, may also try the others in its
// group (see COsSync::EventWait and COsSync::MutexClaim). Returns the acquired event or mutex, or
// null.
OsSyncFlag* COsSyncImpl::TryAcquireAny(bool a_isNameReturned)
{
    OsSyncFlag& own = m_group->flags[m_flagIndex];
    if (TryAcquire(own)) {
        return &own;
    }
    // Don't claim a different mutex if the caller doesn't get its name. The caller couldn't release
    // this mutex.
    if (m_mode == OS_SYNCMODE_CREATE && (m_type == OS_SYNCTYPE_EVENT || a_isNameReturned)) {
        for (unsigned i = OsSyncGroup::ms_maxFlags; i-- > 0;) {
            if (TryAcquire(m_group->flags[i])) {
                return &m_group->flags[i];
            }
        }
    }
    return nullptr;
}

// Returns true if a_bufferSize bytes are enough for the name of each event or mutex that
// TryAcquireAny may return.
bool COsSyncImpl::DoNamesFit(size_t a_bufferSize) const
{
    const OsSyncFlag* const own = m_group->flags + m_flagIndex;
    return std::all_of(m_group->flags, m_group->flags + OsSyncGroup::ms_maxFlags,
                       [this, own, a_bufferSize](const OsSyncFlag& a_flag) {
                           const bool isTold = m_mode == OS_SYNCMODE_CREATE || &a_flag == own;
                           return !isTold ||
                                  strnlen(a_flag.name, sizeof(a_flag.name)) < a_bufferSize;
                       });
}

bool COsSyncImpl::HasWatchedProcessEnded() const
{
    return m_watchedProcess != 0 && !OsProcessIsRunning(m_watchedProcess);
}

EOSSTS COsSyncImpl::Wait(EOSSYNCTYPE a_type, unsigned a_milliseconds, char* a_name,
                         size_t a_nameSize)
{
    if (a_type == OS_SYNCTYPE_EVENT ? m_type != a_type : !IsType(a_type)) {
        return OS_STS_FAILED;
    }
    if (a_name != nullptr && a_nameSize == 0) {
        OS_LOG_SEVERE("sync>>> a_sizetName is 0 with a non-null a_szName...");
        return OS_STS_FAILED;
    }
    const OsDeadline deadline(a_milliseconds);
    // WaitUntilWoken returns after a second at the latest. If nothing has changed by then, the next
    // pass of the loop checks whether m_watchedProcess has ended.
    bool mustCheckProcess = false;
    for (OsSyncGroupLock lock(*m_group); lock;) {
        // Check the size of a_name before an event is reset. Otherwise, if the name of the event
        // doesn't fit, the caller would never learn that the event was set.
        if (a_name != nullptr && !DoNamesFit(a_nameSize)) {
            *a_name = '\0';
            return OS_STS_NOROOM;
        }
        if (const OsSyncFlag* flag = TryAcquireAny(a_name != nullptr); flag != nullptr) {
            return a_name == nullptr ? OS_STS_SUCCESS
                                     : OsStrCopyToBuffer(a_name, a_nameSize, flag->name);
        }
        const int slice = deadline.GetWaitMs();
        if ((slice == 0 || mustCheckProcess) && HasWatchedProcessEnded()) {
            OS_LOG_DEBUG(
                "sync>>> our process died...%llu",
                static_cast<unsigned long long>(OsProcessIdFromIdentity(m_watchedProcess)));
            return OS_STS_PEERDIED;
        }
        if (slice == 0) {
            return OS_STS_TIMEOUT;
        }
        mustCheckProcess = !lock.WaitUntilWoken(slice);
    }
    return OS_STS_FAILED;
}

void COsSyncImpl::MutexRelease(const char* a_name)
{
    if (a_name == nullptr || *a_name == '\0') {
        OS_LOG_SEVERE("sync>>> a_szName is null...");
        return;
    }
    if (!IsType(OS_SYNCTYPE_MUTEX)) {
        return;
    }
    OsSyncGroupLock lock(*m_group);
    if (!lock) {
        return;
    }
    OsSyncFlag* const last = m_group->flags + OsSyncGroup::ms_maxFlags;
    OsSyncFlag* flag = std::find_if(m_group->flags, last, [this, a_name](const OsSyncFlag& a_flag) {
        return a_flag.mutex == m_objectIndex + 1 && std::strcmp(a_flag.name, a_name) == 0;
    });
    m_group->ReleaseMutex(flag == last ? m_group->flags[m_flagIndex] : *flag, m_objectIndex);
    lock.UnlockAndWakeWaiters();
}

EOSSTS COsSyncImpl::WatchProcess(EOSSYNCTYPE a_type, uint64_t a_pid)
{
    if (!IsType(a_type)) {
        return OS_STS_FAILED;
    }
    m_watchedProcess = 0;
    if (a_pid == 0) {
        return OS_STS_SUCCESS;
    }
    const OsProcessIdentity process = OsProcessGetIdentity(a_pid);
    if (!OsProcessIsRunning(process)) {
        OS_LOG_ERROR("sync>>> there is no process with that pid...%llu",
                     static_cast<unsigned long long>(a_pid));
        return OS_STS_FAILED;
    }
    OS_LOG_DEBUG("sync>>> watching pid %llu", static_cast<unsigned long long>(a_pid));
    m_watchedProcess = process;
    return OS_STS_SUCCESS;
}

EOSSTS COsSyncImpl::GetName(char* a_buffer, size_t a_size) const
{
    return OsStrCopyToBuffer(a_buffer, a_size, m_name);
}

EOSSTS COsSyncImpl::GetGroup(char* a_buffer, size_t a_size) const
{
    return OsStrCopyToBuffer(a_buffer, a_size, m_groupName);
}

COsSync::COsSync() : m_impl(OS_NEW(COsSyncImpl)) {}
COsSync::~COsSync() = default;

EOSSTS COsSync::EventCreate(const char* a_name, const char* a_group, bool a_deleteFirst)
{
    return OsCallImpl(m_impl, &COsSyncImpl::Create, OS_SYNCTYPE_EVENT, a_name, a_group,
                      a_deleteFirst);
}
EOSSTS COsSync::EventOpen(const char* a_name)
{
    return OsCallImpl(m_impl, &COsSyncImpl::Open, OS_SYNCTYPE_EVENT, a_name);
}
EOSSTS COsSync::EventSet() { return OsCallImpl(m_impl, &COsSyncImpl::EventSet); }
EOSSTS COsSync::EventReset() { return OsCallImpl(m_impl, &COsSyncImpl::EventReset); }
EOSSTS COsSync::EventWait(unsigned a_milliseconds, char* a_name, size_t a_nameSize)
{
    return OsCallImpl(m_impl, &COsSyncImpl::Wait, OS_SYNCTYPE_EVENT, a_milliseconds, a_name,
                      a_nameSize);
}
EOSSTS COsSync::EventIncludeProcessId(uint64_t a_pid, int /*a_reserved*/)
{
    return OsCallImpl(m_impl, &COsSyncImpl::WatchProcess, OS_SYNCTYPE_EVENT, a_pid);
}
void COsSync::EventRemoveName() { OsCallImpl(m_impl, &COsSyncImpl::RemoveName); }
void COsSync::EventClose() { OsCallImpl(m_impl, &COsSyncImpl::CloseIfType, OS_SYNCTYPE_EVENT); }

EOSSTS COsSync::MutexCreate(const char* a_name, const char* a_group)
{
    return OsCallImpl(m_impl, &COsSyncImpl::Create, OS_SYNCTYPE_MUTEX, a_name, a_group, false);
}
EOSSTS COsSync::MutexOpen(const char* a_name)
{
    return OsCallImpl(m_impl, &COsSyncImpl::Open, OS_SYNCTYPE_MUTEX, a_name);
}
EOSSTS COsSync::MutexClaim(unsigned a_milliseconds, char* a_name, size_t a_nameSize)
{
    return OsCallImpl(m_impl, &COsSyncImpl::Wait, OS_SYNCTYPE_MUTEX, a_milliseconds, a_name,
                      a_nameSize);
}
void COsSync::MutexRelease(const char* a_name)
{
    OsCallImpl(m_impl, &COsSyncImpl::MutexRelease, a_name);
}
EOSSTS COsSync::MutexIncludeProcessId(uint64_t a_pid, int /*a_reserved*/)
{
    return OsCallImpl(m_impl, &COsSyncImpl::WatchProcess, OS_SYNCTYPE_MUTEX, a_pid);
}
void COsSync::MutexClose() { OsCallImpl(m_impl, &COsSyncImpl::CloseIfType, OS_SYNCTYPE_MUTEX); }

EOSSTS COsSync::SimpleEventOpen(const char* a_name, bool a_create)
{
    const bool hasName = a_name != nullptr && *a_name != '\0';
    if (!hasName && (a_name != nullptr || !a_create)) {
        OS_LOG_SEVERE("bad argument...");
        return OS_STS_FAILED;
    }
    OsCallImpl(m_impl, &COsSyncImpl::MakePrivate);
    return a_create ? EventCreate(a_name, nullptr, true) : EventOpen(a_name);
}
EOSSTS COsSync::SimpleEventSet() { return EventSet(); }
EOSSTS COsSync::SimpleEventReset() { return EventReset(); }
EOSSTS COsSync::SimpleEventWait(unsigned a_milliseconds) { return EventWait(a_milliseconds); }
void COsSync::SimpleEventClose() { EventClose(); }

EOSSYNCTYPE COsSync::GetType() const { return OsCallImpl(m_impl, &COsSyncImpl::GetType); }
EOSSTS COsSync::GetName(char* a_buffer, size_t a_size) const
{
    return OsCallImpl(m_impl, &COsSyncImpl::GetName, a_buffer, a_size);
}
EOSSTS COsSync::GetGroup(char* a_buffer, size_t a_size) const
{
    return OsCallImpl(m_impl, &COsSyncImpl::GetGroup, a_buffer, a_size);
}
void COsSync::Dump() { OsSyncWriteLayoutFile(); }
void COsSync::DumpShare(const char* a_tag) { OsCallImpl(m_impl, &COsSyncImpl::DumpShare, a_tag); }
