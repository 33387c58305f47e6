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

// Detects tasks with an uncertain result: they seem to have failed, but the device may have carried
// them out, for example because the reply was lost. Create the object before sending a task.
class DevUncertainResultDetector {
public:
    // Returns true if it is unknown whether a task has succeeded. Checks the tasks that this thread
    // has sent since the object was created.
    bool HasOccurred() const { return m_shortage.HasOccurred() || m_countAtStart != ms_count; }
    // Records that a task of this thread has had an uncertain result, for example because the reply
    // was lost.
    static void RecordUncertainTaskResult() { ++ms_count; }

private:
    static inline thread_local unsigned ms_count = 0;
    const unsigned m_countAtStart = ms_count;
    const OsMemoryShortageDetector m_shortage = {};
};

// Says whether an operation has begun, such as locking the scanner for a scan. If UNSURE, end the
// operation before you begin it again.
enum class DevStartedState { NO, YES, UNSURE };
// Returns whether a task such as <resourcebegin> has begun its operation. a_status is the status in
// the reply. Create a_uncertainResult before you send the task.
inline DevStartedState
DevCheckIfOperationStarted(EDEVSTS a_status, const DevUncertainResultDetector& a_uncertainResult)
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
