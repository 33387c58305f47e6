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

EDEVSTS CDevDevice::SetupBegin(EDBID_FIRMWARE a_device, bool a_isForScan)
{
    return BeginOperation(
        a_device, {"setupbegin", CreateElementWriter("setupscan", a_isForScan ? "true" : "false")},
        {"setupend", CreateElementWriter("cancel", "true")});
}

EDEVSTS CDevDevice::SetupEnd(EDBID_FIRMWARE a_device, bool a_isCancelled)
{
    return SendCommand(a_device, "setupend", "cancel", a_isCancelled ? "true" : "false");
}

void CDevDevice::SetScanAnnounced(EDBID_FIRMWARE a_notifiedDevice)
{
    m_libraries[a_notifiedDevice].hasScanStopped = false;
    m_libraries[a_notifiedDevice].isScanAnnounced = true;
}

EDEVSTS CDevDevice::ScanBegin(EDBID_FIRMWARE a_device, int a_maxUnreleasedImages)
{
    const std::string messages = m_database.GetData(true);
    Library& library = m_libraries[a_device];
    library.isScanning = true; // even if <scanbegin> fails, so that ScanEnd sends <scanend>
    const EDEVSTS status = SendCommand(a_device, "scanbegin", [&](COsXmlTask& a_task) {
        a_task.AddArgument("imagebuffercount", a_maxUnreleasedImages);
        if (!messages.empty()) {
            a_task.AddPassThrough(messages.c_str(), messages.size(), 0);
        }
    });
    if (status == DEV_STS_SUCCESS || status == DEV_STS_LAMPSWARMINGUP) {
        SetScanAnnounced(a_device);
    }
    return status;
}

EDEVSTS CDevDevice::AnnounceScanOfOtherDevice(EDBID_FIRMWARE a_notifiedDevice)
{
    std::ignore = SendCommand(a_notifiedDevice, "scanbegin", [](COsXmlTask& a_task) {
        a_task.AddArgument("imagebuffercount", 1);
        a_task.AddArgument("notificationonly", "true");
    });
    SetScanAnnounced(a_notifiedDevice);
    return DEV_STS_SUCCESS;
}

// Returns the report of an image unchanged, and doesn't store it in the database.
EDEVSTS CDevDevice::GetOutput(EDBID_FIRMWARE a_device, std::string* a_report)
{
    COsXmlTask task(nullptr, 0);
    DevWriteTask(&task, "getoutput");
    const std::string text = ScannerEntry(a_device, &task);
    const OsXmlReply reply(text);
    a_report->assign(reply.body);
    const EDEVSTS status = text.empty() ? DEV_STS_FAIL : CDispatch::ParseStatus(reply.status);
    const bool isExpected = status == DEV_STS_SUCCESS || status == DEV_STS_BUSY ||
                            status == DEV_STS_LAMPSWARMINGUP ||
                            status == DEV_STS_NOIMAGEAVAILABLE || status == DEV_STS_NOTOWNER;
    Library& library = m_libraries[a_device];
    library.hasScanStopped = library.hasScanStopped || (library.isScanAnnounced && !isExpected);
    return status;
}

EDEVSTS CDevDevice::ImageEnd(EDBID_FIRMWARE a_device, const std::string& a_file)
{
    return a_file.empty() ? DEV_STS_SUCCESS
                          : SendCommand(a_device, "imageend", [&](COsXmlTask& a_task) {
                                a_task.AddArgumentSafe("imagefilename", a_file.c_str());
                            });
}

EDEVSTS CDevDevice::ScanEnd(EDBID_FIRMWARE a_device)
{
    Library& library = m_libraries[a_device];
    library.hasScanStopped = false;
    const bool wasWatching = library.isScanAnnounced.exchange(false);
    const bool wasScanning = library.isScanning.exchange(false);
    if (wasScanning) {
        m_database.SetData(nullptr, false);
    }
    if (!wasWatching && !wasScanning) {
        return DEV_STS_SUCCESS;
    }
    const DevUncertainResultDetector doubt;
    const EDEVSTS status = SendCommand(a_device, "scanend");
    // If <scanend> may have failed, isScanning stays true, so that ResourceEnd sends <scanend>
    // again before it unlocks the scanner. A device that is still scanning refuses other tasks.
    library.isScanning = wasScanning && (status == DEV_STS_BUSY || doubt.HasOccurred());
    return status;
}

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
    if (isAny(&Library::isScanAnnounced)) {
        const bool hasTrouble = isAny(&Library::hasScanStopped);
        OS_LOG_DEBUG("IsFeederLoaded (scanning): %d", !hasTrouble);
        return hasTrouble ? DB_ID_FEEDERLOADED_ENUM_FALSE : DB_ID_FEEDERLOADED_ENUM_TRUE;
    }
    const EDEVSTS status = GetConfig(DB_ID_FIRMWARE_ENUM_ADF, DB_ID_FEEDERLOADED);
    const DbSetting datum = DbGetSetting(DB_ID_FEEDERLOADED);
    if (status != DEV_STS_SUCCESS || !datum) {
        OS_LOG_ERROR("CDevDevice::GetConfig failed...%d", status);
        return DB_ID_FEEDERLOADED_ENUM_TRUE;
    }
    const int value = datum.GetNumber(DbValueKind::STORED);
    OS_LOG_DEBUG("IsFeederLoaded (fromscanner): %d", value);
    return value;
}

EDEVSTS CDevDevice::MessageRelay(EDBID_FIRMWARE a_device, const std::string& a_messages)
{
    m_database.SetData(nullptr, false); // deletes old messages before the reply is stored
    return SendCommand(a_device, "messagerelay", [&](COsXmlTask& a_task) {
        if (!a_messages.empty()) {
            a_task.AddPassThrough(a_messages.c_str(), a_messages.size(), 0);
        }
    });
}

// ---- Settings

EDEVSTS CDevDevice::GetConfig(EDBID_FIRMWARE a_device, EDBID a_id)
{
    const DbLookup2* const lookup = m_database.LookupEdbid(a_id);
    if (lookup == nullptr) {
        OS_LOG_ERROR("Unrecognized a_edbid...%d", a_id);
        return DEV_STS_FAIL;
    }
    return SendCommand(a_device, "getconfig", "id", lookup->lexicon);
}

// Sends the value of a setting. The setting object writes the value to the XML task of this thread
// (CDatabase::GetDbMakeXml).
EDEVSTS CDevDevice::SendSettingValue(EDBID_FIRMWARE a_device, const char* a_command, EDBID a_id)
{
    const DbSetting datum = DbGetSetting(a_id);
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
    WriteSettingToCurrentTask(datum.GetSettingObject());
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
    return Dispatch(a_device, ScannerEntry(a_device, task));
}

void CDevDevice::WriteSettingToCurrentTask(CDbDatum* a_setting)
{
    constexpr EDBDEVICEDATA devices = DB_DEVICEDATA_FWADFFLATBED;
    const OsGuard guard(g_dbLock);
    if (a_setting->GetDataType() == DB_DATATYPE_STRING) {
        static_cast<CDbString&>(a_setting->GetBaseWindowObject())
            .MakeXml(a_setting->GetCurrentStringNoCallback(), devices);
    } else {
        a_setting->GetBaseWindowObject().MakeXml(a_setting->GetCurrentLongNoCallback(), devices);
    }
}

EDEVSTS CDevDevice::SetConfig(EDBID_FIRMWARE a_device, EDBID a_id)
{
    const bool isFlatbed = a_id == DB_ID_PAPERSOURCE ? m_database.NeedScanFromFlatbed(false)
                                                     : a_device == DB_ID_FIRMWARE_ENUM_FLATBED;
    return SendSettingValue(isFlatbed ? DB_ID_FIRMWARE_ENUM_FLATBED : DB_ID_FIRMWARE_ENUM_ADF,
                            "setconfig", a_id);
}

EDEVSTS CDevDevice::GetMeter(EDBID_FIRMWARE a_device, EDBID a_id)
{
    return IsDeviceTypeRequiredInTasks() ? SendQueryWithDeviceType(a_device, "getmeter")
                                         : GetConfig(a_device, a_id);
}

EDEVSTS CDevDevice::SetMeter(EDBID_FIRMWARE a_device, EDBID a_id)
{
    m_areMetersOutdated = true;
    return IsDeviceTypeRequiredInTasks() ? SendSettingValue(a_device, "setmeter", a_id)
                                         : SetConfig(a_device, a_id);
}

EDEVSTS CDevDevice::GetSerialNumber(EDBID_FIRMWARE a_device)
{
    return IsDeviceTypeRequiredInTasks() ? SendQueryWithDeviceType(a_device, "getserialnumber")
                                         : GetConfig(a_device, DB_ID_SERIALNUMBER);
}

EDEVSTS CDevDevice::SetSerialNumber(EDBID_FIRMWARE a_device)
{
    return IsDeviceTypeRequiredInTasks()
               ? SendSettingValue(a_device, "setserialnumber", DB_ID_SERIALNUMBER)
               : SetConfig(a_device, DB_ID_SERIALNUMBER);
}

EDEVSTS CDevDevice::SendQueryWithDeviceType(EDBID_FIRMWARE a_device, const char* a_command)
{
    return SendPassThroughCommand(a_device, a_command, [&](COsXmlTask& a_task) {
        a_task.AddArgument("devicetype", m_database.GetCurrentDeviceType().c_str());
    });
}

EDEVSTS CDevDevice::DiagnosticRun(EDBID_FIRMWARE a_device, EDBID a_id, int a_value)
{
    const DbSetting datum = DbGetSetting(a_id);
    const DbValueNames* const value = datum.FindValueNames(a_value);
    if (value == nullptr) {
        OS_LOG_ERROR("Unable to lookup for the lexicon enum a_edbid...%d", a_id);
        return DEV_STS_FAIL;
    }
    return SendCommand(a_device, "diagnosticrun", [&](COsXmlTask& a_task) {
        a_task.AddArgument("diagnostictype", datum->GetLookupRecord()->lexicon);
        a_task.AddArgument("diagnosticvalue", value->lexicon);
    });
}
