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

// Whether somebody else has begun something for us. He may have when memory got short on the way;
// then it is ended before it begins again.
enum class DevHeld { NO, YES, UNSURE };
inline DevHeld DevIsHeld(EDEVSTS a_status, const OsShortage& a_shortage)
{
    return a_status == DEV_STS_SUCCESS ? DevHeld::YES
           : a_shortage.HasBeen()      ? DevHeld::UNSURE
                                       : DevHeld::NO;
}

// A whole task with one command.
void DevWriteTask(COsXmlTask* a_task, const char* a_command, const DevElements& a_elements = {});
// An element, unless it would be empty.
void DevAddKnown(COsXmlTask* a_task, const char* a_element, const std::string& a_value);

// A text of what the model supports; empty when there is none.
std::string DevTextOf(CDatabase& a_database, const char* a_key,
                      EDBCONFIGTARGET a_target = DB_CONFIGTARGET_COMMON);
