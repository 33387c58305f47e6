// Sends the tasks for scans and for single settings to the device libraries.

#include <algorithm>

#include "db/core/db_cdatabase.h"
#include "db/values/db_cdbstring.h"
#include "dev/dev_cdevdevice.h"
#include "dev/dev_cdevevents.h"
#include "dev/dp_cdispatch.h"
#include "os/base/os_coslog.h"
#include "os/document/os_cosxmltask.h"
#include "os/document/os_xmlelement.h"

// ---- Scans

EDEVSTS CDevDevice::SetupBegin(EDBID_FIRMWARE a_part, bool a_isForScan)
{
    return Begin(a_part, {"setupbegin", With("setupscan", a_isForScan ? "true" : "false")},
                 {"setupend", With("cancel", "true")});
}

EDEVSTS CDevDevice::SetupEnd(EDBID_FIRMWARE a_part, bool a_isCancelled)
{
    return Do(a_part, "setupend", "cancel", a_isCancelled ? "true" : "false");
}

void CDevDevice::Watch(EDBID_FIRMWARE a_part)
{
    m_libraries[a_part].hasTrouble = false;
    m_libraries[a_part].isWatching = true;
}

EDEVSTS CDevDevice::ScanBegin(EDBID_FIRMWARE a_part, int a_images)
{
    const std::string messages = m_database.GetData(true);
    Library& library = m_libraries[a_part];
    library.isScanning = true; // even if <scanbegin> fails, so that ScanEnd sends <scanend>
    const EDEVSTS status = Do(a_part, "scanbegin", [&](COsXmlTask& a_task) {
        a_task.AddArgument("imagebuffercount", a_images);
        if (!messages.empty()) {
            a_task.AddPassThrough(messages.c_str(), messages.size(), 0);
        }
    });
    if (status == DEV_STS_SUCCESS || status == DEV_STS_LAMPSWARMINGUP) {
        Watch(a_part);
    }
    return status;
}

EDEVSTS CDevDevice::ScanBeginOfOther(EDBID_FIRMWARE a_part)
{
    std::ignore = Do(a_part, "scanbegin", [](COsXmlTask& a_task) {
        a_task.AddArgument("imagebuffercount", 1);
        a_task.AddArgument("notificationonly", "true");
    });
    Watch(a_part);
    return DEV_STS_SUCCESS;
}

// Returns the report of an image unchanged, and doesn't store it in the database.
EDEVSTS CDevDevice::GetOutput(EDBID_FIRMWARE a_part, std::string* a_report)
{
    COsXmlTask task(nullptr, 0);
    DevWriteTask(&task, "getoutput");
    const std::string text = ScannerEntry(a_part, &task);
    const OsXmlReply reply(text);
    a_report->assign(reply.body);
    const EDEVSTS status = text.empty() ? DEV_STS_FAIL : CDispatch::StatusOf(reply.status);
    const bool isExpected = status == DEV_STS_SUCCESS || status == DEV_STS_BUSY ||
                            status == DEV_STS_LAMPSWARMINGUP ||
                            status == DEV_STS_NOIMAGEAVAILABLE || status == DEV_STS_NOTOWNER;
    Library& library = m_libraries[a_part];
    library.hasTrouble = library.hasTrouble || (library.isWatching && !isExpected);
    return status;
}

EDEVSTS CDevDevice::ImageEnd(EDBID_FIRMWARE a_part, const std::string& a_file)
{
    return a_file.empty() ? DEV_STS_SUCCESS : Do(a_part, "imageend", [&](COsXmlTask& a_task) {
        a_task.AddArgumentSafe("imagefilename", a_file.c_str());
    });
}

EDEVSTS CDevDevice::ScanEnd(EDBID_FIRMWARE a_part)
{
    Library& library = m_libraries[a_part];
    library.hasTrouble = false;
    const bool wasWatching = library.isWatching.exchange(false);
    const bool wasScanning = library.isScanning.exchange(false);
    if (wasScanning) {
        m_database.SetData(nullptr, false);
    }
    if (!wasWatching && !wasScanning) {
        return DEV_STS_SUCCESS;
    }
    const DevDoubt doubt;
    const EDEVSTS status = Do(a_part, "scanend");
    // A device that is still scanning refuses all further tasks. ResourceEnd therefore sends
    // <scanend> again before it unlocks the scanner.
    library.isScanning = wasScanning && (status == DEV_STS_BUSY || doubt.HasBeen());
    return status;
}

// During a scan, the paper sensor isn't queried. Instead, the feeder is reported as loaded until
// the scan has reported an error or its end.
int CDevDevice::IsFeederLoaded()
{
    if (!m_database.Config().Exists("paperdetectable")) {
        OS_LOG_DEBUG("IsFeederLoaded (nosensor): 1");
        return DB_ID_FEEDERLOADED_ENUM_TRUE;
    }
    const auto isAny = [this](std::atomic<bool> Library::*a_mark) {
        return std::ranges::any_of(m_libraries,
                                   [=](Library& a_one) { return bool(a_one.*a_mark); });
    };
    if (isAny(&Library::isWatching)) {
        const bool hasTrouble = isAny(&Library::hasTrouble);
        OS_LOG_DEBUG("IsFeederLoaded (scanning): %d", !hasTrouble);
        return hasTrouble ? DB_ID_FEEDERLOADED_ENUM_FALSE : DB_ID_FEEDERLOADED_ENUM_TRUE;
    }
    const EDEVSTS status = GetConfig(DB_ID_FIRMWARE_ENUM_ADF, DB_ID_FEEDERLOADED);
    const DbSetting datum = DbAt(DB_ID_FEEDERLOADED);
    if (status != DEV_STS_SUCCESS || !datum) {
        OS_LOG_ERROR("CDevDevice::GetConfig failed...%d", status);
        return DB_ID_FEEDERLOADED_ENUM_TRUE;
    }
    const int value = datum.Number(DbOf::KEPT);
    OS_LOG_DEBUG("IsFeederLoaded (fromscanner): %d", value);
    return value;
}

EDEVSTS CDevDevice::MessageRelay(EDBID_FIRMWARE a_part, const std::string& a_messages)
{
    m_database.SetData(nullptr, false); // deletes old messages before the reply is stored
    return Do(a_part, "messagerelay", [&](COsXmlTask& a_task) {
        if (!a_messages.empty()) {
            a_task.AddPassThrough(a_messages.c_str(), a_messages.size(), 0);
        }
    });
}

// ---- Settings

EDEVSTS CDevDevice::GetConfig(EDBID_FIRMWARE a_part, EDBID a_id)
{
    const DbLookup2* const lookup = m_database.LookupEdbid(a_id);
    if (lookup == nullptr) {
        OS_LOG_ERROR("Unrecognized a_edbid...%d", a_id);
        return DEV_STS_FAIL;
    }
    return Do(a_part, "getconfig", "id", lookup->lexicon);
}

// Sends the value of a setting. The setting object writes the value to the XML task of this thread
// (CDatabase::GetDbMakeXml).
EDEVSTS CDevDevice::SendValue(EDBID_FIRMWARE a_part, const char* a_command, EDBID a_id)
{
    const DbSetting datum = DbAt(a_id);
    if (!datum) {
        OS_LOG_SEVERE("Unrecognized a_edbid...%d", a_id);
        return DEV_STS_FAIL;
    }
    COsXmlTask* const task = m_database.GetDbMakeXml();
    const bool isByType = std::string_view(a_command) != "setconfig";
    task->StartTask(0, 0, nullptr);
    if (isByType) {
        task->StartCommand("passthroughtesselin", 1);
    }
    task->StartCommand(a_command, isByType ? 2 : 1);
    if (isByType) {
        task->AddArgument("devicetype", m_database.GetCurrentDeviceType().c_str());
    }
    const size_t size = task->Size();
    WriteValue(datum.Datum());
    const bool isWritten = task->Size() != size;
    task->FinalizeCommand(a_command);
    if (isByType) {
        task->FinalizeCommand("passthroughtesselin");
    }
    task->FinalizeTask();
    if (!isWritten || task->IsError(true)) {
        OS_LOG_SEVERE("Failed to add lexicon id and value to XML task");
        return DEV_STS_FAIL;
    }
    return Dispatch(a_part, ScannerEntry(a_part, task));
}

void CDevDevice::WriteValue(CDbDatum* a_datum)
{
    constexpr EDBDEVICEDATA devices = DB_DEVICEDATA_FWADFFLATBED;
    const OsGuard guard(g_dbLock);
    if (a_datum->GetDataType() == DB_DATATYPE_STRING) {
        static_cast<CDbString&>(a_datum->Twin())
            .MakeXml(a_datum->GetCurrentStringNoCallback(), devices);
    } else {
        a_datum->Twin().MakeXml(a_datum->GetCurrentLongNoCallback(), devices);
    }
}

EDEVSTS CDevDevice::SetConfig(EDBID_FIRMWARE a_part, EDBID a_id)
{
    const bool isFlatbed = a_id == DB_ID_PAPERSOURCE ? m_database.NeedScanFromFlatbed(false)
                                                     : a_part == DB_ID_FIRMWARE_ENUM_FLATBED;
    return SendValue(isFlatbed ? DB_ID_FIRMWARE_ENUM_FLATBED : DB_ID_FIRMWARE_ENUM_ADF, "setconfig",
                     a_id);
}

EDEVSTS CDevDevice::GetMeter(EDBID_FIRMWARE a_part, EDBID a_id)
{
    return IsAskedByType() ? AskByType(a_part, "getmeter") : GetConfig(a_part, a_id);
}

EDEVSTS CDevDevice::SetMeter(EDBID_FIRMWARE a_part, EDBID a_id)
{
    m_isUpdatingMeters = true;
    return IsAskedByType() ? SendValue(a_part, "setmeter", a_id) : SetConfig(a_part, a_id);
}

EDEVSTS CDevDevice::GetSerialNumber(EDBID_FIRMWARE a_part)
{
    return IsAskedByType() ? AskByType(a_part, "getserialnumber")
                           : GetConfig(a_part, DB_ID_SERIALNUMBER);
}

EDEVSTS CDevDevice::SetSerialNumber(EDBID_FIRMWARE a_part)
{
    return IsAskedByType() ? SendValue(a_part, "setserialnumber", DB_ID_SERIALNUMBER)
                           : SetConfig(a_part, DB_ID_SERIALNUMBER);
}

EDEVSTS CDevDevice::AskByType(EDBID_FIRMWARE a_part, const char* a_command)
{
    return PassThrough(a_part, a_command, [&](COsXmlTask& a_task) {
        a_task.AddArgument("devicetype", m_database.GetCurrentDeviceType().c_str());
    });
}

EDEVSTS CDevDevice::DiagnosticRun(EDBID_FIRMWARE a_part, EDBID a_id, int a_value)
{
    const DbSetting datum = DbAt(a_id);
    const DbLookupEnum* const value = datum.Word(a_value);
    if (value == nullptr) {
        OS_LOG_ERROR("Unable to lookup for the lexicon enum a_edbid...%d", a_id);
        return DEV_STS_FAIL;
    }
    return Do(a_part, "diagnosticrun", [&](COsXmlTask& a_task) {
        a_task.AddArgument("diagnostictype", datum->GetLookup()->lexicon);
        a_task.AddArgument("diagnosticvalue", value->lexicon);
    });
}
