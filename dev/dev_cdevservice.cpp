// Sends single tasks to device libraries and imaging components.

#include "db/core/db_cdatabase.h"
#include "dev/dev_cdev.h"
#include "dev/dev_cdevdevice.h"
#include "dev/dev_cdevevents.h"
#include "dev/dev_cdevmirel.h"
#include "dev/dev_messages.h"
#include "dev/dp_cdispatch.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_strgive.h"
#include "os/document/os_cosxmltask.h"
#include "os/document/os_xmlelement.h"
#include "os/process/os_processend.h"

static constexpr EDBID_FIRMWARE s_feeder = DB_ID_FIRMWARE_ENUM_ADF;
static constexpr EDBID_FIRMWARE s_flatbed = DB_ID_FIRMWARE_ENUM_FLATBED;

std::string CDev::ScannerEntry(EDBID_FIRMWARE a_device, COsXmlTask* a_task)
{
    return m_device->ScannerEntry(a_device, a_task);
}

std::string CDev::MirEntry(EDBID_FIRMWARE a_device, COsXmlTask* a_task)
{
    return m_mirel->MirEntry(a_device, a_task, CDevMirel::ms_longTimeout);
}

std::string CDev::PassThroughMirel(const char* a_xml)
{
    return m_mirel->MirPassThrough(m_database.GetFirmware(), OsStrOrDefault(a_xml));
}

EDEVSTS CDev::GetConfig(EDBID_FIRMWARE a_device, EDBID a_id)
{
    return m_device->GetConfig(a_device, a_id);
}

EDEVSTS CDev::GetCartridgeDetected()
{
    return m_device->SendCommand(m_database.GetFirmware(), "getcartridgedetected");
}

// ---- Setup by the front end

EDEVSTS CDev::SetupBegin(bool a_isForScan)
{
    EDEVSTS status = m_device->SetupBegin(s_feeder, a_isForScan);
    if (status == DEV_STS_SUCCESS && m_device->HasFlatbed()) {
        status = m_device->SetupBegin(s_flatbed, a_isForScan);
        if (status != DEV_STS_SUCCESS) {
            // The result is ignored, because the earlier error is returned.
            std::ignore = m_device->SetupEnd(s_feeder, true);
        }
    }
    return status;
}

void CDev::SetupEnd(bool a_isCancelled)
{
    for (const EDBID_FIRMWARE part : {s_feeder, s_flatbed}) {
        if (m_device->IsLibraryLoaded(part)) {
            std::ignore = m_device->SetupEnd(part, a_isCancelled); // the setup is over in any case
        }
    }
}

EDEVSTS CDev::Sortappconfig(const char* a_xml)
{
    return m_device->SendPassThroughCommand(s_feeder, "sortappconfig",
                                            CDevDevice::CreateXmlWriter(a_xml));
}

EDEVSTS CDev::Appinput(const char* a_xml)
{
    return m_device->SendPassThroughCommand(s_feeder, "appinput",
                                            CDevDevice::CreateXmlWriter(a_xml));
}

// ---- Operator panel

EDEVSTS CDev::SetOcpButtons(const char* a_xml)
{
    const EDBID_FIRMWARE part = m_database.GetFirmware();
    return m_device->SendCommand(part, "setocpbuttons", [&](COsXmlTask& a_task) {
        a_task.AddArgument("language", m_database.UseLanguage(true, part));
        CDevDevice::CreateXmlWriter(a_xml)(a_task);
    });
}

int CDev::GetOcpButton()
{
    if (!m_database.Config().EnumExists("papersource", "adf")) {
        return 0;
    }
    if (const EDEVSTS status = ResourceLock(); status != DEV_STS_SUCCESS) {
        OS_LOG_ERROR("CDevImpl::Failed to lock resource %d", status);
        return 0;
    }
    // Delete the number of the last button, because the reply may not contain a new one.
    m_database.Config().SetNumber("ocpbutton", 0);
    const EDEVSTS status = m_device->SendCommand(s_feeder, "getocpbutton");
    ResourceUnlock();
    return status == DEV_STS_SUCCESS ? static_cast<int>(m_database.Config().GetNumber("ocpbutton"))
                                     : 0;
}

// ---- Meters

EDEVSTS CDev::GetConsumableMeters(std::string* a_xml)
{
    a_xml->clear();
    if (!m_events->IsOnline()) {
        return DEV_STS_FAIL;
    }
    COsXmlTask task(nullptr, 0);
    DevWriteTask(&task, "getconsumablemeters");
    const std::string reply = ScannerEntry(s_feeder, &task);
    *a_xml = OsXmlReadElement(reply, "reportconsumablemeters");
    return m_device->Dispatch(s_feeder, reply);
}

EDEVSTS CDev::SetConsumableMeter(const char* a_xml)
{
    return m_events->IsOnline() ? m_device->SendCommand(s_feeder, "setconsumablemeter",
                                                        CDevDevice::CreateXmlWriter(a_xml))
                                : DEV_STS_FAIL;
}

EDEVSTS CDev::ResetConsumableMeter(const char* a_xml)
{
    return m_events->IsOnline() ? m_device->SendCommand(s_feeder, "resetconsumablemeter",
                                                        CDevDevice::CreateXmlWriter(a_xml))
                                : DEV_STS_FAIL;
}

EDEVSTS CDev::GetMeter(EDBID_FIRMWARE a_device, EDBID a_id)
{
    return m_device->GetMeter(a_device, a_id);
}

EDEVSTS CDev::SetMeter(EDBID_FIRMWARE a_device, EDBID a_id)
{
    return m_device->SetMeter(a_device, a_id);
}

bool CDev::SetUpdateMeters(bool a_isUpdateNeeded)
{
    return m_device->SetUpdateMeters(a_isUpdateNeeded);
}

// Clears each meter with a separate task, so that every failure is detected.
EDEVSTS CDev::ClearMeters()
{
    const EDBID_FIRMWARE part = m_database.GetFirmware();
    EDEVSTS result = DEV_STS_SUCCESS;
    const auto send = [&](EDBID a_meter) {
        const EDEVSTS status = SetMeter(part, a_meter);
        result = result == DEV_STS_SUCCESS ? status : result;
    };
    const DpFromScannerScope exchange;
    if (const DbSetting first = DbGetSetting(DB_ID_METERFIRSTSCAN)) {
        std::ignore = first.SetFromScanner("");
        send(DB_ID_METERFIRSTSCAN);
    }
    for (const EDBID meter :
         {DB_ID_METERPAGECOUNT, DB_ID_METERLAMPFRONT, DB_ID_METERLAMPREAR, DB_ID_METERPOWER,
          DB_ID_METERTRANSPORT, DB_ID_METERREAREXIT, DB_ID_METERTRAY}) {
        if (const DbSetting setting = DbGetSetting(meter);
            setting && m_database.IsIdSupported(meter)) {
            setting.SetFromScanner(0);
            send(meter);
        }
    }
    return result;
}

// ---- Firmware

EDEVSTS CDev::DownloadBegin(const char* a_file, unsigned a_size, unsigned a_offset)
{
    const auto addFile = [&](COsXmlTask& a_task) {
        a_task.StartCommand("datafile", 2);
        a_task.AddArgumentCheck("filename", a_file);
        a_task.AddArgument("datasize", a_size);
        a_task.AddArgument("dataoffset", a_offset);
        a_task.FinalizeCommand("datafile");
    };
    g_osMustFinishBeforeExit = true;
    const EDEVSTS status = m_device->BeginOperation(m_database.GetFirmware(),
                                                    {"downloadbegin", addFile}, {"downloadend"});
    g_osMustFinishBeforeExit = status == DEV_STS_SUCCESS;
    return status;
}

EDEVSTS CDev::DownloadRun()
{
    m_messages->Show(DEV_DLG_FIRMWAREDOWNLOAD, DEV_MSG_DOWNLOADING);
    const EDEVSTS status = m_device->SendCommand(m_database.GetFirmware(), "downloadrun");
    m_messages->Show(DEV_DLG_FIRMWAREDOWNLOAD,
                     status == DEV_STS_SUCCESS ? DEV_MSG_SUCCESS : DEV_MSG_FAIL);
    return status;
}

EDEVSTS CDev::DownloadEnd()
{
    const EDEVSTS status = m_device->SendCommand(m_database.GetFirmware(), "downloadend");
    g_osMustFinishBeforeExit = false;
    return status;
}
