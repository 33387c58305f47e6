// <interfaceopen> and <interfaceclose>, the first and the last command that a driver executes.

#include <array>
#include <strings.h>
#include <utility>

#include "db/core/db_cdatabase.h"
#include "db/model/db_cdbversion.h"
#include "db/model/db_cfgtags.h"
#include "db/profile/db_cdbprofilelist.h"
#include "dev/dev_cdevevents.h"
#include "drv/drv_cdriver.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_tasklibrary.h"
#include "os/document/os_xmlelement.h"

// Front ends set this variable to true if they expect the name of the driver's named event to begin
// with "Global\".
extern "C" {
OS_EXPORT bool g_blIsISIS = false;
}

class DrvOpenCommands : public CDrvProcessCommands {
public:
    using CDrvProcessCommands::CDrvProcessCommands;

    EOSSTS EnterInterfaceopen(const DrvRequest& a_command)
    {
        const std::string caller = OsXmlReadElement(a_command.content, "callername");
        const bool isFeederOpened = caller != "wia" && caller != "sti" &&
                                    OsXmlReadElement(a_command.content, "ipdns").empty();
        if (isFeederOpened) {
            m_device.StartLoadingMirel();
        }
        return m_database.Load() == DB_STS_SUCCESS ? OS_STS_SUCCESS : OS_STS_FAILED;
    }

    EOSSTS ExitInterfaceopen(const DrvRequest& a_command)
    {
        StoreElementsInConfig(a_command.element, {"callername", "devicefilename"});
        StoreElementsInConfig(a_command["resource"],
                              {"devicefilename", "devicefriendlyname", "serialnumber"});
        StoreElementsInConfig(a_command["staticip"], {"ipdns", "lockportout", "lockportin"});
        m_database.Config().SetNumber("usenomedia", a_command.IsElementTrue("usenomedia"));
        if (const OsXmlNode version = a_command["versioncallername"]) {
            m_database.GetDbVersion()->SetVersionCaller(version.Text().c_str());
        }
        for (OsXmlNode one = a_command.element.GetFirstChild(); one; one = one.Next()) {
            if (one.Name() == "debug") {
                ReadDebugSettings(one);
            } else if (one.Name() == "simulate") {
                ReadSimulationSettings(one);
            }
        }
        if (!m_database.Config().Exists("callername")) {
            m_database.Config().SetString("callername", "isis");
        }
        if (m_database.Config().Exists("ipdns")) {
            return ReplyWithScannerAtAddress();
        }
        TurnOnImageSavingIfConfigured(m_debug.imagesFromScanner, DB_CFGTAG_DEVSAVE);
        TurnOnImageSavingIfConfigured(m_debug.imagesToApplication, DB_CFGTAG_APPSAVE);

        const std::string caller = Config("callername");
        const EDEVSTS status = m_device.InterfaceOpen(caller == "wia"   ? DEV_DRIVER_WIA
                                                      : caller == "sti" ? DEV_DRIVER_STI
                                                                        : DEV_DRIVER_CALLER);
        if (status != DEV_STS_SUCCESS) {
            return WriteReply(status);
        }
        ReplyToInterfaceopen(caller);
        return OS_STS_SUCCESS;
    }

    EOSSTS ExitInterfaceclose()
    {
        m_driver.Close();
        return WriteReply("success");
    }

private:
    // ---- The elements of <interfaceopen>

    // Stores the listed elements of a_parent in the configuration, each under its own name.
    void StoreElementsInConfig(const OsXmlNode& a_parent,
                               std::initializer_list<const char*> a_elementNames)
    {
        for (const char* const name : a_elementNames) {
            if (const OsXmlNode element = a_parent.GetLastChild(name)) {
                m_database.Config().SetString(name, element.Content());
            }
        }
    }

    static void ReadTextIfPresent(const OsXmlNode& a_element, std::string* a_text)
    {
        *a_text = a_element ? a_element.Text() : *a_text;
    }
    void ReadDebugSettings(const OsXmlNode& a_debugElement)
    {
        ReadTextIfPresent(a_debugElement["imagesfromscanner"], &m_debug.imagesFromScanner);
        ReadTextIfPresent(a_debugElement["imagestoapp"], &m_debug.imagesToApplication);
        ReadTextIfPresent(a_debugElement["logging"], &m_debug.logging);
        if (a_debugElement["logging"] && m_debug.logging == "on") {
            g_poslog->SetDebugLevel(1);
        }
        if (const OsXmlNode level = a_debugElement["logginglevel"]) {
            m_debug.level = atoi(level.Text().c_str());
            if (m_debug.logging == "custom") {
                g_poslog->SetDebugLevel(m_debug.level);
            }
        }
    }
    void ReadSimulationSettings(const OsXmlNode& a_simulateElement)
    {
        ReadTextIfPresent(a_simulateElement["simulation"], &m_simulation.simulation);
        ReadTextIfPresent(a_simulateElement["simmodel"], &m_simulation.model);
        ReadTextIfPresent(a_simulateElement["simflatbed"], &m_simulation.flatbed);
        for (OsXmlNode one = a_simulateElement.GetFirstChild(); one; one = one.Next()) {
            if (one.Name() == "simflag") {
                m_simulation.inquiries.push_back(
                    {one["id"].Text(), one["value"].Text(), one["text"].Text()});
            }
        }
    }

    // ---- Opening the driver

    std::string Config(const char* a_key)
    {
        return OsStrOrDefault(m_database.Config().GetString(a_key));
    }

    // a_imageSaving specifies whether images are saved for debugging. Changes it from "off" to "on"
    // if the configuration value a_configKey is true.
    static void TurnOnImageSavingIfConfigured(std::string& a_imageSaving, EDBCFGTAG a_configKey)
    {
        if (a_imageSaving == "off" &&
            strcasecmp(COsCfg::GetText(DB_CFGSECTION_IMAGES, a_configKey), "true") == 0) {
            a_imageSaving = "on";
        }
    }

    void ReplyToInterfaceopen(const std::string& a_frontEndName)
    {
        static constexpr std::string_view s_global = "Global\\";
        std::string event = m_device.Events().GetName();
        if (g_blIsISIS && strncasecmp(event.c_str(), s_global.data(), s_global.size()) != 0) {
            event.insert(0, s_global);
        }
        m_database.CreateTaskReportStatus("success", nullptr, false);
        COsXmlTask& reply = *m_database.GetXmlTask();
        reply.StartCommand("reporteventname", 1);
        reply.AddArgument("eventname", event.c_str());
        reply.FinalizeCommand("reporteventname");
        reply.StartCommand("reportinterface", 1);
        if (const std::string folder = CreateProfileFolder(a_frontEndName); !folder.empty()) {
            reply.AddArgumentCheck("profiledirectory", folder.c_str());
        }
        reply.FinalizeCommand("reportinterface");
        reply.FinalizeTask();
    }

    // Creates the folder for the front end's profiles and returns its path. a_frontEndName comes
    // from the front end, so it is converted to a safe file name.
    std::string CreateProfileFolder(const std::string& a_frontEndName)
    {
        const std::string profiles = m_database.GetProfiles().Folders().user;
        if (profiles.empty()) {
            return {};
        }
        std::array<char, g_osPathSize> name;
        COsFile::GetSafeFileName(name.data(), name.size(), a_frontEndName.c_str());
        const std::string folder = profiles + "/" + name.data();
        if (!OsPathExists(folder) && COsFile::Create(folder.c_str()) != OS_STS_SUCCESS) {
            OS_LOG_ERROR("can't create <%s>...", folder.c_str());
        }
        return folder;
    }

    // Handles the element <staticip>. Asks the device library which scanner has this IP address,
    // and returns the library's device list to the front end. Doesn't open the scanner.
    EOSSTS ReplyWithScannerAtAddress()
    {
        std::array<char, g_osPathSize> path;
        COsFile::PathSet(path.data(), path.size(), COsCfg::GetText(OS_CFGTAG_SYSTEM_DIRECTORY));
        for (const char* part :
             {COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL), "lib", "device"}) {
            COsFile::PathAppend(path.data(), path.size(), part);
        }
        COsFile::PathAppendDll(path.data(), path.size());
        OsTaskLibrary library;
        if (library.Load(path.data()) != OS_STS_SUCCESS) {
            OS_LOG_ERROR("SharedLibraryLoad failed...<%s>", path.data());
            return WriteReply("fail");
        }
        if (!library.FindTaskFunction("ScannerEntry")) {
            OS_LOG_ERROR("SharedLibraryGetProc failed...<%s>", path.data());
            return WriteReply("fail");
        }

        COsXmlTask task(nullptr, 0);
        task.StartTask(1, 0, nullptr);
        task.StartCommand("interfaceopen", 1);
        task.AddArgumentCheck("callername", Config("callername").c_str());
        task.StartCommand("staticip", 2);
        task.AddArgumentSafe("ipdns", Config("ipdns").c_str());
        task.AddArgumentCheck("lockportout", Config("lockportout").c_str());
        task.AddArgumentCheck("lockportin", Config("lockportin").c_str());
        task.FinalizeCommand("staticip");
        task.FinalizeCommand("interfaceopen");
        task.FinalizeTask();
        std::string reply;
        // If this fails, the device list is empty.
        std::ignore = library.SendTask(task.GetTaskBuffer(), &reply);
        const std::string devices = OsXmlReadElement(reply, "reportdevicelist");

        task.StartTask(1, 0, nullptr);
        task.StartCommand("interfaceclose", 1);
        task.FinalizeCommand("interfaceclose");
        task.FinalizeTask();
        // Errors don't matter, because the library is unloaded next.
        std::ignore = library.SendTask(task.GetTaskBuffer(), &reply);

        return WriteReply("reportdevicelist", [&](COsXmlTask& a_reply) {
            a_reply.AddPassThrough(devices.data(), devices.size(), 0);
        });
    }

    DbDebugSettings& m_debug = *m_database.GetDebugSettings();
    DbSimulatorOptions& m_simulation = *m_database.GetSimulatorOptions();
};

static constexpr DrvCommand s_commands[] = {
    {.name = "interfaceopen",
     .states = DRV_IN_CLOSED,
     .stateAfterSuccess = DRV_STATE_OPENED,
     .scanner = DrvScannerLocking::BY_COMMAND,
     .closesDriver = DrvCloseDriver::AFTER_FAILURE,
     .logState = 3,
     .enter = DrvCallHandler<&DrvOpenCommands::EnterInterfaceopen>,
     .exit = DrvCallHandler<&DrvOpenCommands::ExitInterfaceopen>,
     .about = "Opens the driver, which loads the device library of the scanner. This must be the "
              "first command.",
     .example = "<callername>myprogram</callername>"},
    {.name = "interfaceclose",
     .states = DRV_IN_ALL,
     .stateInAnyCase = DRV_STATE_CLOSED,
     .scanner = DrvScannerLocking::BY_COMMAND,
     .closesDriver = DrvCloseDriver::ALWAYS,
     .isUnrepeatable = true,
     .interruptsSettingsWindow = true,
     .logState = 1,
     .exit = DrvCallHandler<&DrvOpenCommands::ExitInterfaceclose>,
     .about = "Closes the driver, and ends everything that is still running. This must be the last "
              "command."},
};
constexpr DrvCommandGroup g_drvOpenCommands = DrvCreateCommandGroup<DrvOpenCommands, s_commands>();
