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
        for (const std::string& key : m_sessionKeys) {
            m_database.Config().Delete(key.c_str());
        }
        for (const auto& [list, member] : m_sessionListValues) {
            m_database.Config().EnumDelete(list.c_str(), member.c_str());
        }
        m_sessionKeys.clear();
        m_sessionListValues.clear();
        m_database.ResetForNewSession();
        return OS_STS_SUCCESS;
    }
    EOSSTS ExitSessionbegin(const DrvRequest& a_command)
    {
        for (OsXmlNode one = a_command.element.GetFirstChild(); one; one = one.Next()) {
            StoreSessionOption(one);
        }
        m_gui.AllowProgramStart();
        if (IsSettingsWindowStartedEarly()) {
            m_gui.Start(); // no effect if there is no settings window
        }
        const EDEVSTS status = m_device.SessionBegin();
        if (status != DEV_STS_SUCCESS && status != DEV_STS_NOTCOMPLETE) {
            OS_LOG_ERROR("Unable to open device...%d", status);
            m_driver.Close();
            return WriteReply(status);
        }
        m_device.Scan().RegisterFirstImageCallback(
            [this] { m_device.Events().Set(DEV_EVENT_IMAGEAVAILABLE); });

        if (g_poslog->GetDebugLevel() > 0) {
            g_posmem->DumpSystem("TavMemOpen.txt");
        }
        return WriteXmlReply("success", m_device.Events().GetInquiry());
    }

    EOSSTS ExitSessionend()
    {
        m_gui.Stop();
        m_driver.EndSession();
        return WriteReply("reportsessionend", [this](COsXmlTask& a_reply) {
            const std::string profile = m_database.GetProfiles().ProfileItem(2);
            a_reply.AddPassThrough(profile.data(), profile.size(), 0);
        });
    }

    EOSSTS ExitSessionbounce()
    {
        m_device.SessionBounce();
        m_driver.EndSession();
        return WriteReply("success");
    }

    // ---- Locking the scanner

    EOSSTS ExitResourcebegin()
    {
        const EDEVSTS status = m_device.ResourceBegin(false);
        const bool isSaid =
            status == DEV_STS_SUCCESS || status == DEV_STS_BUSY || status == DEV_STS_NOTOWNER;
        return WriteReply(isSaid ? status : DEV_STS_FAIL);
    }
    EOSSTS ExitResourceend()
    {
        m_device.ResourceEnd();
        return WriteReply("success");
    }

    EOSSTS ExitResourcelock() { return WriteReply(m_driver.LockScannerForFrontEnd()); }
    EOSSTS ExitResourceunlock()
    {
        m_device.ResourceUnlock();
        return WriteReply("success");
    }

    // ---- Sleep mode of the computer

    EOSSTS ExitNotifydevicestatus(const DrvRequest& a_command)
    {
        m_database.Config().SetString("devicefilename", a_command.GetElementText("devicefilename"));
        m_device.NotifyDeviceStatusDeviceOnline(a_command.IsElementTrue("deviceonline"));
        return WriteReply("success");
    }

private:
    // Stores an element of <sessionbegin>, in which the front end specifies what it supports or
    // prefers. Most elements are stored in the configuration until the next session begins.
    void StoreSessionOption(const OsXmlNode& a_option)
    {
        const std::string name(a_option.Name());
        const std::string text = a_option.Text();
        if (name == "ui") {
            StoreSessionValue(name, text);
        } else if (name == "profileitem" && a_option["value"]) {
            StoreSessionValue(name, a_option["value"].Text());
        } else if (name == "language") {
            const int language = g_poslocale->GetLanguageId(text.c_str());
            DbGetSetting(DB_ID_LANGUAGE)
                .SetIfSupported(language == 0 ? DB_ID_LANGUAGE_ENUM_EN_USA : language);
        } else if (name == "monitorbuttonevents" || name == "skipresourceunlock" ||
                   name == "usesheetheight") {
            if (text == "true") {
                m_sessionKeys.push_back(name);
                m_database.Config().Add(name);
            }
        } else if (name == "compressionallowed") {
            AddSessionListValue(name, text);
        } else if (name == "setsupport") {
            for (OsXmlNode one = a_option.GetFirstChild(); one; one = one.Next()) {
                StoreSupportedValues(one);
            }
        }
    }
    void StoreSessionValue(const std::string& a_key, const std::string& a_value)
    {
        m_sessionKeys.push_back(a_key);
        m_database.Config().SetString(a_key, a_value);
    }
    // Reads an element of <setsupport>, which lists values of a setting. The <action> is
    // "constrain" if the front end supports only these values, and "remove" if it supports all
    // others.
    void StoreSupportedValues(const OsXmlNode& a_enum)
    {
        OsXmlNode id = a_enum["id"]; // each <id> applies to the elements after it
        for (OsXmlNode one = a_enum.GetFirstChild(); one; one = one.Next()) {
            if (one.Name() == "id") {
                id = one;
            } else if (one.Name() == "value" || one.Name() == "action") {
                const std::string list = "app_" + id.Text() + "_caller";
                AddSessionListValue(one.Name() == "value" ? list : list + "_action", one.Text());
            }
        }
    }
    void AddSessionListValue(const std::string& a_listName, const std::string& a_value)
    {
        m_sessionListValues.emplace_back(a_listName, a_value);
        m_database.Config().EnumAdd(a_listName, a_value);
    }

    // Returns true if the settings window's program must be started when the session begins, so
    // that the user doesn't have to wait for the program later.
    static bool IsSettingsWindowStartedEarly()
    {
        static constexpr long s_onSlowMachines = 2;
        const long delay = COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_GUI_DELAY, 0);
        return delay == s_onSlowMachines ? g_poscfg->InfoGetLong(OS_CFGINFO_CPU_TOTAL) < 2 &&
                                               COsCfg::GetLong(OS_CFGTAG_SANE_TWAIN_VERSION, 0) == 0
                                         : delay != 0;
    }

    // Configuration keys to delete when the next session begins.
    std::vector<std::string> m_sessionKeys;
    // Values that this session has added to lists in the configuration. Each pair contains the name
    // of a list and an added value.
    std::vector<std::pair<std::string, std::string>> m_sessionListValues;
};

static constexpr DrvCommand s_commands[] = {
    {.name = "sessionbegin",
     .states = DRV_IN_OPENED,
     .stateAfterSuccess = DRV_STATE_INITIALIZED,
     .scanner = DrvScannerLocking::BY_COMMAND,
     .logState = 4,
     .enter = DrvCallHandler<&DrvSessionCommands::EnterSessionbegin>,
     .exit = DrvCallHandler<&DrvSessionCommands::ExitSessionbegin>,
     .about = "Connects to the scanner. The reply describes what the scanner supports.",
     .example = "<language>en_usa</language>"},
    {.name = "sessionbounce",
     .states = DRV_IN_OPENED | DRV_IN_SESSION,
     .stateInAnyCase = DRV_STATE_OPENED,
     .interruptsSettingsWindow = true,
     .exit = DrvCallHandler<&DrvSessionCommands::ExitSessionbounce>,
     .about =
         "Like `<sessionend>`, but also sends `sessionbounce` to the scanner. What the scanner "
         "does then depends on the model."},
    {.name = "sessionend",
     .states = DRV_IN_ALL,
     .stateInAnyCase = DRV_STATE_OPENED,
     .scanner = DrvScannerLocking::BY_COMMAND,
     .interruptsSettingsWindow = true,
     .logState = 3,
     .exit = DrvCallHandler<&DrvSessionCommands::ExitSessionend>,
     .about = "Disconnects from the scanner."},
    {.name = "resourcebegin",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvCallHandler<&DrvSessionCommands::ExitResourcebegin>,
     .about = "Reserves the scanner for your program until the next `<scanend>` or "
              "`<resourceend>`."},
    {.name = "resourceend",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvCallHandler<&DrvSessionCommands::ExitResourceend>,
     .about = "Releases the scanner after `<resourcebegin>`. Not needed after a scan."},
    {.name = "resourcelock",
     .states = DRV_IN_ALL,
     .scanner = DrvScannerLocking::BY_COMMAND,
     .isUnrepeatable = true,
     .exit = DrvCallHandler<&DrvSessionCommands::ExitResourcelock>,
     .about = "Reserves the scanner for your program until `<resourceunlock>`, even for several "
              "scans. Send this command after `<sessionbegin>`."},
    {.name = "resourceunlock",
     .states = DRV_IN_ALL,
     .scanner = DrvScannerLocking::BY_COMMAND,
     .isUnrepeatable = true,
     .exit = DrvCallHandler<&DrvSessionCommands::ExitResourceunlock>,
     .about =
         "Releases the scanner after `<resourcelock>`. From then until the session ends, the "
         "driver reserves the scanner only during scans, and not during other commands. So send "
         "this command only at the end of the session."},
    {.name = "notifydevicestatus",
     .states = DRV_IN_INITIALIZED,
     .scanner = DrvScannerLocking::BY_COMMAND, // must also work while the scanner is offline
     .exit = DrvCallHandler<&DrvSessionCommands::ExitNotifydevicestatus>,
     .about = "Tells the driver that the computer is going to sleep (`false`), or has woken up "
              "(`true`).",
     .example = "<deviceonline>false</deviceonline>"},
};
constexpr DrvCommandGroup g_drvSessionCommands =
    DrvCreateCommandGroup<DrvSessionCommands, s_commands>();
