// Opens devices, and begins and ends their sessions.

#include "db/core/db_cdatabase.h"
#include "db/model/db_cdbversion.h"
#include "db/profile/db_cdbprofilelist.h"
#include "dev/dev_cdevdevice.h"
#include "dev/dev_cdevevents.h"
#include "os/base/os_coslog.h"
#include "os/base/os_costime.h"
#include "os/base/text/os_strgive.h"
#include "os/document/os_cosxmltask.h"

// Adds the element <simulate> to a task. It contains the front end's choices for the simulator.
static void WriteSimulation(COsXmlTask* a_task, const DbSimulatorOptions& a_choice,
                            bool a_isFlatbed)
{
    a_task->StartCommand("simulate", 2);
    a_task->AddArgumentCheck("simulation",
                             a_choice.simulation.empty() ? "false" : a_choice.simulation.c_str());
    a_task->AddArgumentCheck("simmodel", (a_isFlatbed ? a_choice.flatbed : a_choice.model).c_str());
    if (!a_isFlatbed) {
        a_task->AddArgumentCheck("simflatbed", a_choice.flatbed.c_str());
    }
    for (const DbSimulatorOptions::Inquiry& flag : a_choice.inquiries) {
        a_task->StartCommand("simflag", 3);
        a_task->AddArgumentCheck("id", flag.id.c_str());
        a_task->AddArgumentCheck("value", flag.value.c_str());
        a_task->AddArgumentCheck("text", flag.text.c_str());
        a_task->FinalizeCommand("simflag");
    }
    a_task->FinalizeCommand("simulate");
}

EDEVSTS CDevDevice::InterfaceOpen(EDBID_FIRMWARE a_device, bool a_isOnlyDevice)
{
    const bool isFlatbed = a_device == DB_ID_FIRMWARE_ENUM_FLATBED;
    const std::string& images = m_database.GetDebugSettings()->imagesFromScanner;
    // Makes Unload send <interfaceclose>, even if <interfaceopen> fails.
    m_libraries[a_device].isOpen = true;
    return SendCommand(a_device, "interfaceopen", [&](COsXmlTask& a_task) {
        DevAddElementIfNotEmpty(&a_task, "callername",
                                DevGetModelConfigString(m_database, "callername"));
        DevAddElementIfNotEmpty(&a_task, "versioncallername",
                                m_database.GetDbVersion()->GetVersionCaller());
        if (!isFlatbed || a_isOnlyDevice) {
            const std::string file = DevGetModelConfigString(m_database, "devicefilename");
            if (!file.empty()) {
                a_task.AddArgumentSafe("devicefilename", file.c_str());
            }
        }
        a_task.StartCommand("debug", 2);
        a_task.AddArgumentCheck("imagesfromscanner", images.empty() ? "off" : images.c_str());
        a_task.FinalizeCommand("debug");
        WriteSimulation(&a_task, *m_database.GetSimulatorOptions(), isFlatbed);
    });
}

// Adds the element <resource> to the task that begins the feeder's session. The element describes
// the flatbed that is connected to the scanner, if there is one.
static void WriteFlatbedElement(COsXmlTask* a_task, CDatabase& a_database)
{
    const std::string model = DevGetModelConfigString(a_database, "model", DB_CONFIGTARGET_FLATBED);
    if (model.empty() || !a_database.Config().Exists("devicetypeflatbed") ||
        !a_database.Config().Exists("devicefilenameflatbed")) {
        return;
    }
    a_task->StartCommand("resource", 2);
    a_task->AddArgumentCheck("model", model.c_str());
    a_task->AddArgumentCheck("devicetype",
                             DevGetModelConfigString(a_database, "devicetypeflatbed").c_str());
    a_task->AddArgumentSafe("devicefilename",
                            DevGetModelConfigString(a_database, "devicefilenameflatbed").c_str());
    a_task->FinalizeCommand("resource");
}

// Ends the library's previous session first. A library keeps its session when the driver's session
// ends.
EDEVSTS CDevDevice::SessionBegin(EDBID_FIRMWARE a_device)
{
    SessionEnd(a_device);
    DbGetSetting(DB_ID_FIRMWARE).SetIfSupported(a_device);
    const bool isMonitored = m_database.Config().Exists("monitorbuttonevents") &&
                             m_database.GetSimulatorOptions()->simulation != "true";
    const char* const mode = m_database.Config().EnumGetFirst("eolmode");
    const DevUncertainResultDetector doubt;
    // Set hasSession before calling SendCommand. If memory runs out there, hasSession stays true,
    // and SessionEnd ends the session, which may have begun.
    m_libraries[a_device].hasSession = true;
    const EDEVSTS status = SendCommand(a_device, "sessionbegin", [&](COsXmlTask& a_task) {
        a_task.AddArgument("monitorbuttonevents", isMonitored ? "true" : "false");
        a_task.AddArgument("eolmode", OsStrOrDefault(mode, "none"));
        a_task.AddArgument("language", m_database.UseLanguage(true, a_device));
        if (a_device == DB_ID_FIRMWARE_ENUM_ADF) {
            WriteFlatbedElement(&a_task, m_database);
        }
    });
    m_libraries[a_device].hasSession =
        status == DEV_STS_SUCCESS || status == DEV_STS_NOTCOMPLETE || doubt.HasOccurred();
    if (status == DEV_STS_SUCCESS) {
        return CompleteOpen(a_device);
    }
    if (status == DEV_STS_NOTCOMPLETE) {
        m_events.MarkOfflineWithoutEvent(a_device);
        const EDEVSTS result = RegisterCallback(a_device, "connectionchange",
                                                a_device == DB_ID_FIRMWARE_ENUM_FLATBED
                                                    ? CDevEvents::OnFlatbedConnectionChange
                                                    : CDevEvents::OnAdfConnectionChange,
                                                &m_events);
        return result == DEV_STS_SUCCESS ? status : result;
    }
    if (status != DEV_STS_BUSY && status != DEV_STS_NOTOWNER) {
        OS_LOG_ERROR("Report status failed from <sessionbegin>...%d", status);
    }
    return status;
}

void CDevDevice::SessionEnd(EDBID_FIRMWARE a_device)
{
    m_libraries[a_device].isSessionComplete = false;
    if (m_libraries[a_device].hasSession.exchange(false)) {
        std::ignore = SendCommand(a_device, "sessionend"); // the session is over in any case
    }
}

void CDevDevice::NotifyDeviceOfComputerSleep(EDBID_FIRMWARE a_device, bool a_isComputerAwake)
{
    const std::string file = DevGetModelConfigString(m_database, "devicefilename");
    // The result is ignored, because the library reports the new state with a callback.
    std::ignore = SendCommand(a_device, "notifydevicestatus", [&](COsXmlTask& a_task) {
        a_task.AddArgument("deviceonline", a_isComputerAwake ? "true" : "false");
        if (a_device == DB_ID_FIRMWARE_ENUM_ADF && !file.empty()) {
            a_task.AddArgumentSafe("devicefilename", file.c_str());
        }
    });
}

EDEVSTS CDevDevice::RegisterCallback(EDBID_FIRMWARE a_device, const char* a_name,
                                     CallbackProcedure a_procedure, void* a_argument)
{
    return SendCommand(a_device, "registercallback", [&](COsXmlTask& a_task) {
        a_task.AddArgument("callbackname", a_name);
        a_task.AddArgumentHexPtr("functionptr", reinterpret_cast<const void*>(a_procedure));
        a_task.AddArgumentHexPtr("userargumentptr", a_argument);
    });
}

// Waits up to 10 seconds until the flatbed is connected, because the feeder's inquiry depends on
// the flatbed.
static void WaitForFlatbedConnection(CDevEvents& a_events)
{
    constexpr int step = 20;
    constexpr int timeout = 10'000;
    OS_LOG_DEBUG("CompleteOpen: adf is waiting for the flatbed...");
    int waited = 0;
    while (!a_events.IsDeviceConnected(DB_ID_FIRMWARE_ENUM_FLATBED) && waited < timeout) {
        COsTime::Sleep(step);
        waited += step;
    }
    OS_LOG_DEBUG("CompleteOpen: adf is done waiting for the flatbed...%d", waited);
}

// Queries what the device supports, and registers the callbacks for its connection. The database
// only uses the reply to this query in the first session after the driver was opened.
EDEVSTS CDevDevice::CompleteOpen(EDBID_FIRMWARE a_device)
{
    const bool isFlatbed = a_device == DB_ID_FIRMWARE_ENUM_FLATBED;
    if (m_libraries[a_device].isSessionComplete) {
        return DEV_STS_SUCCESS;
    }
    if (!isFlatbed && HasFlatbed()) {
        WaitForFlatbedConnection(m_events);
    }
    DbGetSetting(DB_ID_FIRMWARE).SetIfSupported(a_device);
    m_events.SetDeviceConnected(a_device, true);

    struct Step {
        const char* name;
        std::function<EDEVSTS()> run;
    };
    const Step steps[] = {
        {"getversionuser", [&] { return SendCommand(a_device, "getversionuser"); }},
        {"querysupport", [&] { return SendCommand(a_device, "querysupport"); }},
        {"registercallback",
         [&] {
             return RegisterCallback(a_device, "connectionchange",
                                     isFlatbed ? CDevEvents::OnFlatbedConnectionChange
                                               : CDevEvents::OnAdfConnectionChange,
                                     &m_events);
         }},
        {"registercallback",
         [&] {
             return isFlatbed ? DEV_STS_SUCCESS
                              : RegisterCallback(a_device, "pnpchange", CDevEvents::OnPnpChange,
                                                 &m_events);
         }},
    };
    for (const Step& step : steps) {
        if (const EDEVSTS status = step.run(); status != DEV_STS_SUCCESS) {
            OS_LOG_ERROR("CompleteOpen: exiting, Report status failed from <%s>...%d", step.name,
                         status);
            return status;
        }
    }
    // Merge the inquiries as soon as all devices whose libraries are loaded have sent theirs.
    const Library& other =
        m_libraries[isFlatbed ? DB_ID_FIRMWARE_ENUM_ADF : DB_ID_FIRMWARE_ENUM_FLATBED];
    if ((!other.isLoaded || other.isSessionComplete) &&
        !m_database.ProcessReportInquiry(nullptr, m_events.IsOnline())) {
        OS_LOG_SEVERE("CompleteOpen: exiting, ConfigProcessReportInquiry failed...");
        return DEV_STS_FAIL;
    }
    if (!m_database.Config().EnumExists("flatbedtype", "velbrook") &&
        !(HasFlatbed() &&
          DevGetModelConfigString(m_database, "model", DB_CONFIGTARGET_FLATBED) == "Velbrook")) {
        OS_LOG_DEBUG("Velbrook Flatbed Not Detected");
        m_database.GetProfiles().FilterProfilesByType("velbrook");
    }
    m_libraries[a_device].isSessionComplete = true;
    return DEV_STS_SUCCESS;
}
