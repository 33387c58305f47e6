// Helpers for writing tasks to device libraries and imaging components.

#pragma once

#include <functional>
#include <string>

#include "db/model/db_cdbconfig.h"
#include "dev/dev_types.h"
#include "os/base/os_object.h"

class CDatabase;
class COsXmlTask;

// A function that writes the elements inside a command to a_task.
using DevElementWriter = std::function<void(COsXmlTask& a_task)>;

// Detects tasks that seem to have failed, but that the device may have carried out: memory was
// insufficient, the reply was lost or unreadable, or the device was in an unexpected state. Create
// the object before sending a task.
class DevUncertainResult {
public:
    // Returns true if there was such a task in this thread since the object was created.
    bool HasOccurred() const { return m_shortage.HasOccurred() || m_countAtStart != ms_count; }
    // Records such a task in this thread.
    static void RecordOccurrence() { ++ms_count; }

private:
    static inline thread_local unsigned ms_count = 0;
    const unsigned m_countAtStart = ms_count;
    const OsMemoryShortageDetector m_shortage = {};
};

// Whether a device has started something for the driver that must be ended later, such as a lock.
// If UNSURE, end it before starting it again.
enum class DevStartedState { NO, YES, UNSURE };
// Returns the state after a task that starts something. a_status is the status in the device's
// reply. a_uncertainResult must have been created before the task was sent.
inline DevStartedState DevGetStartedState(EDEVSTS a_status,
                                          const DevUncertainResult& a_uncertainResult)
{
    const bool isOnItsWay = a_status == DEV_STS_LAMPSWARMINGUP || a_status == DEV_STS_NOTCOMPLETE;
    return a_status == DEV_STS_SUCCESS                     ? DevStartedState::YES
           : isOnItsWay || a_uncertainResult.HasOccurred() ? DevStartedState::UNSURE
                                                           : DevStartedState::NO;
}

// Writes a complete task with one command.
void DevWriteTask(COsXmlTask* a_task, const char* a_command,
                  const DevElementWriter& a_writeElements = {});
// Adds an element to the task, unless a_value is empty.
void DevAddElementIfNotEmpty(COsXmlTask* a_task, const char* a_element, const std::string& a_value);

// Returns a string from the configuration of the scanner's model, or an empty string if a_key is
// missing.
std::string DevGetModelConfigString(CDatabase& a_database, const char* a_key,
                                    EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON);
