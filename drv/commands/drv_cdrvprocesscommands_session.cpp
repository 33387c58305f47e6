// Commands for sessions, for locking the scanner, and for the computer's sleep mode.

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

    // ---- Sessions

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
            m_gui.Start(); // no effect if there is no settings window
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

    // ---- Locking the scanner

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

    // ---- Sleep mode of the computer

    EOSSTS ExitNotifydevicestatus(const DrvCall& a_call)
    {
        m_database.Config().SetString("devicefilename", a_call.Text("devicefilename"));
        m_device.NotifyDeviceStatusDeviceOnline(a_call.IsTrue("deviceonline"));
        return Answer("success");
    }

private:
    // Stores an element of <sessionbegin>, in which the front end specifies what it supports or
    // prefers. Most elements are stored in the configuration under their own names, and are deleted
    // when the next session begins.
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
    // Reads an element of <setsupport>, which lists values of a setting. The <action> is
    // "constrain" if the front end supports only these values, and "remove" if it supports all
    // others. The setting then offers only the supported values.
    void TakeSupport(const OsXmlNode& a_enum)
    {
        OsXmlNode id = a_enum["id"]; // each <id> applies to the elements after it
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

    // Returns true if the configuration requires that the settings window's program is started when
    // the session begins. On slow computers, the user then doesn't have to wait for the program
    // later.
    static bool IsGuiWanted()
    {
        static constexpr long s_onSlowMachines = 2;
        const long delay = COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_GUI_DELAY, 0);
        return delay == s_onSlowMachines ? g_poscfg->InfoGetLong(OS_CFGINFO_CPU_TOTAL) < 2 &&
                                               COsCfg::GetLong(OS_CFGTAG_SANE_TWAIN_VERSION, 0) == 0
                                         : delay != 0;
    }

    std::vector<std::string> m_wishes; // configuration keys to delete when the next session begins
    // Lists in the configuration, and the values that this session has added to them.
    std::vector<std::pair<std::string, std::string>> m_members;
};

static constexpr DrvCommand s_commands[] = {
    {.name = "sessionbegin",
     .states = DRV_IN_OPENED,
     .leadsTo = DRV_STATE_INITIALIZED,
     .scanner = DrvScanner::OWN,
     .logState = 4,
     .enter = DrvDo<&DrvSessionCommands::EnterSessionbegin>,
     .exit = DrvDo<&DrvSessionCommands::ExitSessionbegin>,
     .about = "Connects to the scanner. The reply describes what the scanner supports.",
     .example = "<language>en_usa</language>"},
    {.name = "sessionbounce",
     .states = DRV_IN_OPENED | DRV_IN_SESSION,
     .leadsAlwaysTo = DRV_STATE_OPENED,
     .isInterrupting = true,
     .exit = DrvDo<&DrvSessionCommands::ExitSessionbounce>,
     .about =
         "Like `<sessionend>`, but also sends `sessionbounce` to the scanner. What the scanner "
         "does then depends on the model."},
    {.name = "sessionend",
     .states = DRV_IN_ALL,
     .leadsAlwaysTo = DRV_STATE_OPENED,
     .scanner = DrvScanner::OWN,
     .isInterrupting = true,
     .logState = 3,
     .exit = DrvDo<&DrvSessionCommands::ExitSessionend>,
     .about = "Disconnects from the scanner."},
    {.name = "resourcebegin",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvDo<&DrvSessionCommands::ExitResourcebegin>,
     .about = "Reserves the scanner for your program until the next `<scanend>` or "
              "`<resourceend>`."},
    {.name = "resourceend",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvDo<&DrvSessionCommands::ExitResourceend>,
     .about = "Releases the scanner after `<resourcebegin>`. Not needed after a scan."},
    {.name = "resourcelock",
     .states = DRV_IN_ALL,
     .scanner = DrvScanner::OWN,
     .isOnce = true,
     .exit = DrvDo<&DrvSessionCommands::ExitResourcelock>,
     .about =
         "Reserves the scanner for your program until `<resourceunlock>`, even for several scans."},
    {.name = "resourceunlock",
     .states = DRV_IN_ALL,
     .scanner = DrvScanner::OWN,
     .isOnce = true,
     .exit = DrvDo<&DrvSessionCommands::ExitResourceunlock>,
     .about =
         "Releases the scanner after `<resourcelock>`. For the rest of the session, the driver "
         "then reserves the scanner only for scans: send `<resourcelock>` before all other "
         "commands, and `<resourceunlock>` after them."},
    {.name = "notifydevicestatus",
     .states = DRV_IN_INITIALIZED,
     .scanner = DrvScanner::OWN, // must also work while the scanner is offline
     .exit = DrvDo<&DrvSessionCommands::ExitNotifydevicestatus>,
     .about = "Tells the driver that the computer is going to sleep (`false`), or has woken up "
              "(`true`).",
     .example = "<deviceonline>false</deviceonline>"},
};
constexpr DrvCommandGroup g_drvSessionCommands = DrvMakeGroup<DrvSessionCommands, s_commands>();
