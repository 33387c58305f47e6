// Manages the COsSync objects that use an OsSyncGroup, and the owners of its mutexes.

#include <algorithm>
#include <cstring>

#include "os/base/text/os_cosstring.h"
#include "os/process/os_cosprocess.h"
#include "os/process/os_cossyncgroup.h"
#include "os/process/os_costhread.h"

static bool IsProcessRunning(const OsSyncObject& a_object)
{
    return a_object.pid != 0 && a_object.tid != 0 && OsProcessIsRunning(a_object.object);
}

bool OsSyncGroup::IsUsedByRunningProcess() const
{
    return std::any_of(objects, objects + ms_maxObjects, IsProcessRunning);
}

bool OsSyncGroup::HasCreator() const
{
    return std::any_of(objects, objects + ms_maxObjects, [](const OsSyncObject& a_object) {
        return a_object.mode == OS_SYNCMODE_CREATE;
    });
}

void OsSyncGroup::RemoveEndedProcesses()
{
    for (unsigned i = 0; i < ms_maxObjects; ++i) {
        if (objects[i].mode != 0 && !IsProcessRunning(objects[i])) {
            Unregister(i);
        }
    }
    UpdateFlagReferenceCounts();
}

void OsSyncGroup::Unregister(unsigned a_objectIndex)
{
    for (OsSyncFlag& flag : flags) {
        ReleaseMutex(flag, a_objectIndex);
    }
    objects[a_objectIndex] = {};
    UpdateFlagReferenceCounts();
}

void OsSyncGroup::UpdateFlagReferenceCounts()
{
    for (unsigned i = 0; i < ms_maxFlags; ++i) {
        flags[i].referenceCount = static_cast<uint64_t>(
            std::count_if(objects, objects + ms_maxObjects, [i](const OsSyncObject& a_object) {
                return a_object.mode != 0 && a_object.flagIndex == i;
            }));
        if (flags[i].referenceCount == 0) {
            flags[i] = {};
        }
    }
}

OsSyncFlag* OsSyncGroup::FindEventOrMutex(EOSSYNCTYPE a_type, const char* a_name)
{
    OsSyncFlag* const last = flags + ms_maxFlags;
    OsSyncFlag* const flag = std::find_if(flags, last, [a_type, a_name](const OsSyncFlag& a_flag) {
        return a_flag.type == static_cast<uint64_t>(a_type) && strcmp(a_flag.name, a_name) == 0;
    });
    return flag == last ? nullptr : flag;
}

EOSSTS OsSyncGroup::Register(EOSSYNCMODE a_mode, EOSSYNCTYPE a_type, const char* a_name,
                             unsigned* a_objectIndex)
{
    RemoveEndedProcesses();
    OsSyncFlag* flag = FindEventOrMutex(a_type, a_name);
    if (flag == nullptr && a_mode == OS_SYNCMODE_OPEN) {
        OS_LOG_ERROR("sync>>> <%s> not found...", a_name);
        return OS_STS_FILENOTFOUND;
    }
    // In a group, each event or mutex can be created only once. Outside of groups, several COsSync
    // objects may create the same event or mutex, and share it.
    if (flag != nullptr && a_mode == OS_SYNCMODE_CREATE && structure == OS_SYNCSTRUCT_GROUP) {
        OS_LOG_ERROR("sync>>> <%s> already exists...", a_name);
        return OS_STS_ALREADYEXISTS;
    }
    OsSyncObject* const lastObject = objects + ms_maxObjects;
    OsSyncObject* object = std::find_if(
        objects, lastObject, [](const OsSyncObject& a_user) { return a_user.mode == 0; });
    if (object == lastObject) {
        OS_LOG_ERROR("sync>>> no room for a new object...<%s>", a_name);
        return OS_STS_NOROOM;
    }
    if (flag == nullptr) {
        OsSyncFlag* const lastFlag = flags + ms_maxFlags;
        flag = std::find_if(flags, lastFlag,
                            [](const OsSyncFlag& a_flag) { return a_flag.referenceCount == 0; });
        if (flag == lastFlag) {
            OS_LOG_ERROR("sync>>> no room for a new flag...<%s>", a_name);
            return OS_STS_NOROOM;
        }
        flag->type = a_type;
        OsStrCopyOrTruncate(flag->name, sizeof(flag->name), a_name);
    }

    const uint64_t pid = COsThread::GetProcessId();
    *object = {static_cast<uint64_t>(a_mode), pid, pid, OsProcessGetIdentity(pid),
               static_cast<uint64_t>(flag - flags)};
    UpdateFlagReferenceCounts();
    *a_objectIndex = static_cast<unsigned>(object - objects);
    OS_LOG_DEBUG("sync>>> RegisterObject(%d,%d,%s)", a_mode, a_type, a_name);
    OS_LOG_DEBUG("sync>>> iObject=%u", *a_objectIndex);
    OS_LOG_DEBUG("sync>>> iFlagIndex=%u", static_cast<unsigned>(object->flagIndex));
    return OS_STS_SUCCESS;
}

bool OsSyncGroup::ClaimMutex(OsSyncFlag& a_flag, unsigned a_ownerIndex)
{
    if (a_flag.mutex != a_ownerIndex + 1 && a_flag.mutex != 0 && a_flag.mutex <= ms_maxObjects) {
        const OsSyncObject& owner = objects[a_flag.mutex - 1];
        if (IsProcessRunning(owner) && OsProcessGetThreadState(owner.pid, owner.tid).isAlive) {
            return false;
        }
    }
    a_flag.mutex = a_ownerIndex + 1;
    a_flag.condition = 0;
    objects[a_ownerIndex].tid = COsThread::GetThreadId();
    return true;
}

void OsSyncGroup::ReleaseMutex(OsSyncFlag& a_flag, unsigned a_ownerIndex)
{
    if (a_flag.mutex == a_ownerIndex + 1) {
        a_flag.mutex = 0;
        a_flag.condition = 1;
    }
}
