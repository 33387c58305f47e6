// The commands around scanning: a session with the scanner, the scanner for one caller alone, and
// the computer's sleep.

#include <string>
#include <utility>
#include <vector>

#include "db/core/db_cdatabase.h"
#include "db/model/db_cfgtags.h"
#include "db/profile/db_cdbprofilelist.h"
#include "dev/dev_cdevevents.h"
#include "dev/dev_cdevscan.h"
#include "drv/drv_cdriver.h"
#include "os/base/memory/os_cosmem.h"
#include "os/base/text/os_coslocale.h"
#include "os/config/os_coscfg.h"

class DrvSessionCommands : public CDrvProcessCommands {
public:
    using CDrvProcessCommands::CDrvProcessCommands;

    // ---- What the caller can do, and what it wants. The configuration has it under the element's
    // own name, for this session.

    EOSSTS EnterSessionbegin()
    {
        for (const std::string& key : m_wishes) {
            m_database.Config().Delete(key.c_str());
        }
        for (const auto& [list, member] : m_members) {
            m_database.Config().EnumDelete(list.c_str(), member.c_str());
        }
        m_wishes.clear();
        m_members.clear();
        m_database.StartOver();
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(DrvSessionCommands, TakeConfig)
    {
        m_wishes.emplace_back(a_callback->name);
        m_database.Config().SetString(a_callback->name, a_callback->content);
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(DrvSessionCommands, TakeFlag)
    {
        if (IsTrue(*a_callback)) {
            m_wishes.emplace_back(a_callback->name);
            m_database.Config().Add(a_callback->name);
        }
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(DrvSessionCommands, TakeMember)
    {
        return AddMember(a_callback->name, *a_callback);
    }
    OS_XML_HANDLER(DrvSessionCommands, TakeProfile)
    {
        m_wishes.emplace_back("profileitem");
        m_database.Config().SetString("profileitem", a_callback->content);
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(DrvSessionCommands, TakeLanguage)
    {
        const int language = g_poslocale->GetLanguageId(a_callback->content);
        DbAt(DB_ID_LANGUAGE).Try(language == 0 ? DB_ID_LANGUAGE_ENUM_EN_USA : language);
        return OS_STS_SUCCESS;
    }

    // Values that the caller supports, or doesn't, as the action says. They cut what the model has
    // left of the capability's list.
    OS_XML_HANDLER(DrvSessionCommands, TakeEnumId)
    {
        m_enum = std::string("app_") + a_callback->content + "_caller";
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(DrvSessionCommands, TakeEnumAction)
    {
        return AddMember(m_enum + "_action", *a_callback);
    }
    OS_XML_HANDLER(DrvSessionCommands, TakeEnumValue) { return AddMember(m_enum, *a_callback); }

    // ---- A session

    EOSSTS ExitSessionbegin()
    {
        m_gui.Allow();
        if (IsGuiWanted()) {
            m_gui.Start(); // if there is one
        }
        const EDEVSTS status = m_device.SessionBegin();
        if (status != DEV_STS_SUCCESS && status != DEV_STS_NOTCOMPLETE) {
            OS_LOG_ERROR("Unable to open device...%d", status);
            m_driver.Close();
            return Answer(status);
        }
        m_device.Scan().RegisterFirstImageCallback(
            [this] { m_device.Events().Set(DEV_EVENT_IMAGEAVAILABLE); });

        if (g_poslog->GetDebugLevel() > 0) {
            g_posmem->DumpSystem("TavMemOpen.txt");
        }
        return AnswerXml("success", m_device.Events().GetInquiry());
    }

    EOSSTS ExitSessionend()
    {
        m_gui.Stop();
        m_driver.EndSession();
        return Answer("reportsessionend", [this](COsXmlTask& a_reply) {
            const std::string profile = m_database.Profiles().ProfileItem(2);
            a_reply.AddPassThrough(profile.data(), profile.size(), 0);
        });
    }

    EOSSTS ExitSessionbounce()
    {
        m_device.SessionBounce();
        m_driver.EndSession();
        return Answer("success");
    }

    // ---- The scanner for this caller alone

    EOSSTS ExitResourcebegin()
    {
        const EDEVSTS status = m_device.ResourceBegin(false);
        const bool isSaid =
            status == DEV_STS_SUCCESS || status == DEV_STS_BUSY || status == DEV_STS_NOTOWNER;
        return Answer(isSaid ? status : DEV_STS_FAIL);
    }
    EOSSTS ExitResourceend()
    {
        m_device.ResourceEnd();
        return Answer("success");
    }

    EOSSTS ExitResourcelock() { return Answer(m_driver.LockForCaller()); }
    EOSSTS ExitResourceunlock()
    {
        m_device.ResourceUnlock();
        return Answer("success");
    }

    // ---- The computer falls asleep, or wakes

    EOSSTS ExitNotifydevicestatus(const DrvCall& a_call)
    {
        m_database.Config().SetString("devicefilename", a_call.Text("devicefilename"));
        m_device.NotifyDeviceStatusDeviceOnline(a_call.IsTrue("deviceonline"));
        return Answer("success");
    }

private:
    static bool IsTrue(const OsXmlCallback& a_element)
    {
        return std::string_view(a_element.content) == "true";
    }

    EOSSTS AddMember(const std::string& a_list, const OsXmlCallback& a_element)
    {
        m_members.emplace_back(a_list, a_element.content);
        m_database.Config().EnumAdd(a_list.c_str(), a_element.content);
        return OS_STS_SUCCESS;
    }

    // On machines that take long to start it, the settings window can be started in advance.
    static bool IsGuiWanted()
    {
        static constexpr long s_onSlowMachines = 2;
        const long delay = COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_GUI_DELAY, 0);
        return delay == s_onSlowMachines ? g_poscfg->InfoGetLong(OS_CFGINFO_CPU_TOTAL) < 2 &&
                                               COsCfg::GetLong(OS_CFGTAG_SANE_TWAIN_VERSION, 0) == 0
                                         : delay != 0;
    }

    std::string m_enum;
    std::vector<std::string> m_wishes; // keys of the configuration that go with the session
    std::vector<std::pair<std::string, std::string>> m_members; // lists, and what is in them
};

static constexpr DrvCommand s_commands[] = {
    {.name = "sessionbegin",
     .states = DRV_IN_OPENED,
     .leadsTo = DRV_STATE_INITIALIZED,
     .scanner = DrvScanner::OWN,
     .logState = 4,
     .enter = DrvDo<&DrvSessionCommands::EnterSessionbegin>,
     .exit = DrvDo<&DrvSessionCommands::ExitSessionbegin>,
     .elements = {R"(
    <monitorbuttonevents enter='session.TakeFlag'/>
    <language enter='session.TakeLanguage'/>
    <ui enter='session.TakeConfig'/>
    <skipresourceunlock enter='session.TakeFlag'/>
    <profileitem>
        <value enter='session.TakeProfile'/>
    </profileitem>
    <compressionallowed enter='session.TakeMember'/>
    <usesheetheight enter='session.TakeFlag'/>
    <setsupport>
        <enum>
            <id enter='session.TakeEnumId'/>
            <action enter='session.TakeEnumAction'/>
            <value enter='session.TakeEnumValue'/>
        </enum>
    </setsupport>
)"},
     .about = "Opens the scanner, and tells what it can do",
     .example = "<language>en_usa</language>"},
    {.name = "sessionbounce",
     .states = DRV_IN_OPENED | DRV_IN_SESSION,
     .leadsAlwaysTo = DRV_STATE_OPENED,
     .isInterrupting = true,
     .exit = DrvDo<&DrvSessionCommands::ExitSessionbounce>,
     .about = "Has the scanner forget its session, whoever has it"},
    {.name = "sessionend",
     .states = DRV_IN_ALL,
     .leadsAlwaysTo = DRV_STATE_OPENED,
     .scanner = DrvScanner::OWN,
     .isInterrupting = true,
     .logState = 3,
     .exit = DrvDo<&DrvSessionCommands::ExitSessionend>,
     .about = "Closes the scanner"},
    {.name = "resourcebegin",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvDo<&DrvSessionCommands::ExitResourcebegin>,
     .about = "Takes the scanner for this program alone, until the next `<scanend>`"},
    {.name = "resourceend",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvDo<&DrvSessionCommands::ExitResourceend>,
     .about = "Gives it back to the others earlier"},
    {.name = "resourcelock",
     .states = DRV_IN_ALL,
     .scanner = DrvScanner::OWN,
     .isOnce = true,
     .exit = DrvDo<&DrvSessionCommands::ExitResourcelock>,
     .about = "Takes the scanner for this program alone, over several scans"},
    {.name = "resourceunlock",
     .states = DRV_IN_ALL,
     .scanner = DrvScanner::OWN,
     .isOnce = true,
     .exit = DrvDo<&DrvSessionCommands::ExitResourceunlock>,
     .about = "Gives it back to the others. Until the session ends the driver itself then takes "
              "the scanner for no task any more: lock it around each of yours"},
    {.name = "notifydevicestatus",
     .states = DRV_IN_INITIALIZED,
     .scanner = DrvScanner::OWN, // it tells whether there is one
     .exit = DrvDo<&DrvSessionCommands::ExitNotifydevicestatus>,
     .about = "Tells that the computer falls asleep, or wakes",
     .example = "<deviceonline>false</deviceonline>"},
};
constexpr DrvCommandGroup g_drvSessionCommands =
    DrvMakeGroup<DrvSessionCommands, s_commands>("session");
