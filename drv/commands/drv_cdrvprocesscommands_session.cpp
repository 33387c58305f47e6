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

    // ---- A session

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
    EOSSTS ExitSessionbegin(const DrvCall& a_call)
    {
        for (OsXmlNode one = a_call.element.First(); one; one = one.Next()) {
            TakeWish(one);
        }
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
    // What the caller can do, and what it wants. The configuration has it under the element's own
    // name, for this session.
    void TakeWish(const OsXmlNode& a_wish)
    {
        const std::string name(a_wish.Name());
        const std::string text = a_wish.Text();
        if (name == "ui") {
            Keep(name, text);
        } else if (name == "profileitem" && a_wish["value"]) {
            Keep(name, a_wish["value"].Text());
        } else if (name == "language") {
            const int language = g_poslocale->GetLanguageId(text.c_str());
            DbAt(DB_ID_LANGUAGE).Try(language == 0 ? DB_ID_LANGUAGE_ENUM_EN_USA : language);
        } else if (name == "monitorbuttonevents" || name == "skipresourceunlock" ||
                   name == "usesheetheight") {
            if (text == "true") {
                m_wishes.push_back(name);
                m_database.Config().Add(name);
            }
        } else if (name == "compressionallowed") {
            AddMember(name, text);
        } else if (name == "setsupport") {
            for (OsXmlNode one = a_wish.First(); one; one = one.Next()) {
                TakeSupport(one);
            }
        }
    }
    void Keep(const std::string& a_name, const std::string& a_text)
    {
        m_wishes.push_back(a_name);
        m_database.Config().SetString(a_name, a_text);
    }
    // Values that the caller supports, or doesn't, as the action says. They cut what the model has
    // left of the capability's list.
    void TakeSupport(const OsXmlNode& a_enum)
    {
        OsXmlNode id = a_enum["id"]; // of several, each has what follows it
        for (OsXmlNode one = a_enum.First(); one; one = one.Next()) {
            if (one.Name() == "id") {
                id = one;
            } else if (one.Name() == "value" || one.Name() == "action") {
                const std::string list = "app_" + id.Text() + "_caller";
                AddMember(one.Name() == "value" ? list : list + "_action", one.Text());
            }
        }
    }
    void AddMember(const std::string& a_list, const std::string& a_member)
    {
        m_members.emplace_back(a_list, a_member);
        m_database.Config().EnumAdd(a_list, a_member);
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
constexpr DrvCommandGroup g_drvSessionCommands = DrvMakeGroup<DrvSessionCommands, s_commands>();
