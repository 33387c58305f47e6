// The tasks that the session writes for device libraries and imaging components.

#pragma once

#include <functional>
#include <string>

#include "db/model/db_cdbconfig.h"
#include "dev/dev_types.h"
#include "os/base/os_object.h"

class CDatabase;
class COsXmlTask;

using DevElements = std::function<void(COsXmlTask& a_task)>; // writes what stands in a command

// Whether a task of this thread may have been done although it seems to have failed: memory got
// short on the way, or the reply was lost, or nobody can read it.
class DevDoubt {
public:
    bool HasBeen() const { return m_shortage.HasBeen() || m_before != ms_count; }
    static void Note() { ++ms_count; }

private:
    static inline thread_local unsigned ms_count = 0;
    const unsigned m_before = ms_count;
    const OsShortage m_shortage = {};
};

// Whether somebody else has begun something for us. In doubt it is ended before it begins again:
// some answers also say that it goes on.
enum class DevHeld { NO, YES, UNSURE };
inline DevHeld DevIsHeld(EDEVSTS a_status, const DevDoubt& a_doubt)
{
    const bool isOnItsWay = a_status == DEV_STS_LAMPSWARMINGUP || a_status == DEV_STS_NOTCOMPLETE;
    return a_status == DEV_STS_SUCCESS       ? DevHeld::YES
           : isOnItsWay || a_doubt.HasBeen() ? DevHeld::UNSURE
                                             : DevHeld::NO;
}

// A whole task with one command.
void DevWriteTask(COsXmlTask* a_task, const char* a_command, const DevElements& a_elements = {});
// An element, unless it would be empty.
void DevAddKnown(COsXmlTask* a_task, const char* a_element, const std::string& a_value);

// A text of what the model supports; empty when there is none.
std::string DevTextOf(CDatabase& a_database, const char* a_key,
                      EDBCONFIGTARGET a_target = DB_CONFIGTARGET_COMMON);
