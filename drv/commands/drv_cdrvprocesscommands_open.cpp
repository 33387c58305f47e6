// The first command of a driver's life, and the last: <interfaceopen> and <interfaceclose>.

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

// Set by front ends that look for the driver's event in the global name space.
extern "C" {
OS_EXPORT bool g_blIsISIS = false;
}

class DrvOpenCommands : public CDrvProcessCommands {
public:
    using CDrvProcessCommands::CDrvProcessCommands;

    EOSSTS EnterInterfaceopen(const DrvCall& a_call)
    {
        const std::string caller = OsXmlElement(a_call.content, "callername");
        const bool isFeederOpened =
            caller != "wia" && caller != "sti" && OsXmlElement(a_call.content, "ipdns").empty();
        if (isFeederOpened) {
            m_device.BeginInterfaceOpen();
        }
        m_database.Config().SetNumber("usenomedia", 0);
        return m_database.Load() == DB_STS_SUCCESS ? OS_STS_SUCCESS : OS_STS_FAILED;
    }

    // Under the element's own name.
    OS_XML_HANDLER(DrvOpenCommands, TakeConfig)
    {
        m_database.Config().SetString(a_callback->name, a_callback->content);
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(DrvOpenCommands, TakeVersion)
    {
        m_database.GetDbVersion()->SetVersionCaller(a_callback->content);
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(DrvOpenCommands, TakeUsenomedia)
    {
        const bool isWanted = std::string_view(a_callback->content) == "true";
        m_database.Config().SetNumber("usenomedia", isWanted);
        return OS_STS_SUCCESS;
    }

    OS_XML_HANDLER(DrvOpenCommands, TakeLogging)
    {
        m_debug.logging = a_callback->content;
        if (m_debug.logging == "on") {
            g_poslog->SetDebugLevel(1);
        }
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(DrvOpenCommands, TakeLogginglevel)
    {
        m_debug.level = atoi(a_callback->content);
        if (m_debug.logging == "custom") {
            g_poslog->SetDebugLevel(m_debug.level);
        }
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(DrvOpenCommands, TakeText)
    {
        const std::pair<std::string_view, std::string&> texts[] = {
            {"imagesfromscanner", m_debug.imagesFromScanner},
            {"imagestoapp", m_debug.imagesToApplication},
            {"simulation", m_simulation.simulation},
            {"simmodel", m_simulation.model},
            {"simflatbed", m_simulation.flatbed},
        };
        for (const auto& [name, text] : texts) {
            if (name == a_callback->name) {
                text = a_callback->content;
            }
        }
        return OS_STS_SUCCESS;
    }

    OS_XML_HANDLER(DrvOpenCommands, EnterSimflag)
    {
        m_simulation.inquiries.emplace_back();
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(DrvOpenCommands, TakeFlag)
    {
        DbSimulation::Inquiry& flag = m_simulation.inquiries.back();
        const std::string_view name = a_callback->name;
        (name == "id" ? flag.id : name == "value" ? flag.value : flag.text) = a_callback->content;
        return OS_STS_SUCCESS;
    }

    EOSSTS ExitInterfaceopen()
    {
        if (!m_database.Config().Exists("callername")) {
            m_database.Config().SetString("callername", "isis");
        }
        if (m_database.Config().Exists("ipdns")) {
            return AskStaticAddress();
        }
        KeepImages(m_debug.imagesFromScanner, DB_CFGTAG_DEVSAVE);
        KeepImages(m_debug.imagesToApplication, DB_CFGTAG_APPSAVE);

        const std::string caller = Config("callername");
        const EDEVSTS status = m_device.InterfaceOpen(caller == "wia"   ? DEV_DRIVER_WIA
                                                      : caller == "sti" ? DEV_DRIVER_STI
                                                                        : DEV_DRIVER_CALLER);
        if (status != DEV_STS_SUCCESS) {
            return Answer(status);
        }
        AnswerOpened(caller);
        return OS_STS_SUCCESS;
    }

    EOSSTS ExitInterfaceclose()
    {
        m_driver.Close();
        return Answer("success");
    }

private:
    std::string Config(const char* a_key) { return OsStrOr(m_database.Config().GetString(a_key)); }

    // An installation can have images saved that the caller didn't ask for.
    static void KeepImages(std::string& a_setting, EDBCFGTAG a_tag)
    {
        if (a_setting == "off" &&
            strcasecmp(COsCfg::GetText(DB_CFGSECTION_IMAGES, a_tag), "true") == 0) {
            a_setting = "on";
        }
    }

    void AnswerOpened(const std::string& a_caller)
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
        if (const std::string folder = MakeProfileFolder(a_caller); !folder.empty()) {
            reply.AddArgumentCheck("profiledirectory", folder.c_str());
        }
        reply.FinalizeCommand("reportinterface");
        reply.FinalizeTask();
    }

    // Each caller has a folder of its own. What it calls itself must not lead elsewhere.
    std::string MakeProfileFolder(const std::string& a_caller)
    {
        const std::string profiles = m_database.Profiles().Folders().user;
        if (profiles.empty()) {
            return {};
        }
        std::array<char, g_osPathSize> name;
        COsFile::GetSafeFileName(name.data(), name.size(), a_caller.c_str());
        const std::string folder = profiles + "/" + name.data();
        if (!OsIsThere(folder) && COsFile::Create(folder.c_str()) != OS_STS_SUCCESS) {
            OS_LOG_ERROR("can't create <%s>...", folder.c_str());
        }
        return folder;
    }

    // Which scanner is at an address? Its library is asked, and nothing is opened.
    EOSSTS AskStaticAddress()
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
            return Answer("fail");
        }
        if (!library.Bind("ScannerEntry")) {
            OS_LOG_ERROR("SharedLibraryGetProc failed...<%s>", path.data());
            return Answer("fail");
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
        std::ignore = library.Ask(task.GetTaskBuffer(), &reply); // then there is no device
        const std::string devices = OsXmlElement(reply, "reportdevicelist");

        task.StartTask(1, 0, nullptr);
        task.StartCommand("interfaceclose", 1);
        task.FinalizeCommand("interfaceclose");
        task.FinalizeTask();
        std::ignore = library.Ask(task.GetTaskBuffer(), &reply); // it goes in any case

        return Answer("reportdevicelist", [&](COsXmlTask& a_reply) {
            a_reply.AddPassThrough(devices.data(), devices.size(), 0);
        });
    }

    DbDebugSettings& m_debug = *m_database.GetDebugSettings();
    DbSimulation& m_simulation = *m_database.GetSimulation();
};

static constexpr DrvCommand s_commands[] = {
    {.name = "interfaceopen",
     .states = DRV_IN_CLOSED,
     .leadsTo = DRV_STATE_OPENED,
     .scanner = DrvScanner::OWN,
     .driverEnd = DrvEnd::AFTER_FAILURE,
     .logState = 3,
     .enter = DrvDo<&DrvOpenCommands::EnterInterfaceopen>,
     .exit = DrvDo<&DrvOpenCommands::ExitInterfaceopen>,
     .elements = {R"(
    <callername enter='open.TakeConfig'/>
    <versioncallername enter='open.TakeVersion'/>
    <debug>
        <logging enter='open.TakeLogging'/>
        <logginglevel enter='open.TakeLogginglevel'/>
        <imagesfromscanner enter='open.TakeText'/>
        <imagestoapp enter='open.TakeText'/>
    </debug>
    <simulate>
        <simulation enter='open.TakeText'/>
        <simmodel enter='open.TakeText'/>
        <simflatbed enter='open.TakeText'/>
        <simflag enter='open.EnterSimflag'>
            <id enter='open.TakeFlag'/>
            <value enter='open.TakeFlag'/>
            <text enter='open.TakeFlag'/>
        </simflag>
    </simulate>
    <usenomedia enter='open.TakeUsenomedia'/>
    <devicefilename enter='open.TakeConfig'/>
    <resource>
        <devicefilename enter='open.TakeConfig'/>
        <devicefriendlyname enter='open.TakeConfig'/>
        <serialnumber enter='open.TakeConfig'/>
    </resource>
    <staticip>
        <ipdns enter='open.TakeConfig'/>
        <lockportout enter='open.TakeConfig'/>
        <lockportin enter='open.TakeConfig'/>
    </staticip>
)"},
     .about = "Loads the driver and the scanner's device library: the first task",
     .example = "<callername>myprogram</callername>"},
    {.name = "interfaceclose",
     .states = DRV_IN_ALL,
     .leadsAlwaysTo = DRV_STATE_CLOSED,
     .scanner = DrvScanner::OWN,
     .driverEnd = DrvEnd::ALWAYS,
     .isOnce = true,
     .isInterrupting = true,
     .logState = 1,
     .exit = DrvDo<&DrvOpenCommands::ExitInterfaceclose>,
     .about = "Ends whatever is still open: the last task"},
};
constexpr DrvCommandGroup g_drvOpenCommands = DrvMakeGroup<DrvOpenCommands, s_commands>("open");
