// The commands around scanning: a session with the scanner, the scanner for one caller alone, and
// the computer's sleep.

#include "db/core/db_cdatabase.h"
#include "db/model/db_cfgtags.h"
#include "drv/drv_cdriver.h"
#include "os/base/memory/os_cosmem.h"
#include "os/base/text/os_coslocale.h"
#include "os/config/os_coscfg.h"

static constexpr const char* s_elements = R"(
<sessionbegin exit='session.ExitSessionbegin'>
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
</sessionbegin>
<sessionbounce exit='session.ExitSessionbounce'/>
<sessionend exit='session.ExitSessionend'/>
<resourcebegin exit='session.ExitResourcebegin'/>
<resourceend exit='session.ExitResourceend'/>
<notifydevicestatus enter='session.EnterNotifydevicestatus' exit='session.ExitNotifydevicestatus'>
    <deviceonline enter='session.TakeDeviceonline'/>
    <devicefilename enter='session.TakeConfig'/>
</notifydevicestatus>
)";

class DrvSessionCommands : public CDrvProcessCommands {
public:
    using CDrvProcessCommands::CDrvProcessCommands;

    // ---- What the caller can do, and what it wants. The configuration has it under the element's
    // own name.

    OS_XML_HANDLER(DrvSessionCommands, TakeConfig)
    {
        m_database.ConfigSetString(a_callback->name, a_callback->content, DB_CONFIGTARGET_COMMON);
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(DrvSessionCommands, TakeFlag)
    {
        if (IsTrue(*a_callback)) {
            m_database.ConfigAdd(a_callback->name, DB_CONFIGTARGET_COMMON);
        }
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(DrvSessionCommands, TakeMember)
    {
        return AddMember(a_callback->name, *a_callback);
    }
    OS_XML_HANDLER(DrvSessionCommands, TakeProfile)
    {
        m_database.ConfigSetString("profileitem", a_callback->content, DB_CONFIGTARGET_COMMON);
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(DrvSessionCommands, TakeLanguage)
    {
        const int language = g_poslocale->GetLanguageId(a_callback->content);
        std::ignore =
            DbAt(DB_ID_LANGUAGE).Set(language == 0 ? DB_ID_LANGUAGE_ENUM_EN_USA : language);
        return OS_STS_SUCCESS;
    }

    // Values that the caller supports, or doesn't, as the action says. They cut the capability's
    // list.
    OS_XML_HANDLER(DrvSessionCommands, TakeEnumId)
    {
        m_enum = std::string("app_") + a_callback->content;
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(DrvSessionCommands, TakeEnumAction)
    {
        return AddMember(m_enum + "_action", *a_callback);
    }
    OS_XML_HANDLER(DrvSessionCommands, TakeEnumValue) { return AddMember(m_enum, *a_callback); }

    // ---- A session

    OS_XML_HANDLER(DrvSessionCommands, ExitSessionbegin)
    {
        if (IsGuiWanted() && m_gui.Action(DRV_GUIACTION_START) != 0) {
            OS_LOG_ERROR("Failed to launch the GUI...");
        }
        const EDEVSTS status = m_device.SessionBegin(CDrvGui::MessageManagerStatic);
        if (status != DEV_STS_SUCCESS && status != DEV_STS_NOTCOMPLETE) {
            OS_LOG_ERROR("Unable to open device...%d", status);
            m_driver.Close();
            Answer(CDev::GetLexiconStatus(status));
            return OS_STS_FAILED;
        }
        m_device.RegisterFirstImageCallback(
            [this] { m_device.SetDriverEvent(DEV_EVENT_IMAGEAVAILABLE); });

        const std::string inquiry = m_device.GetReportInquiry();
        m_database.CreateTaskReportStatus("success", nullptr, false);
        m_database.GetXmlTask()->AddPassThrough(inquiry.data(), inquiry.size(), 0);
        m_database.GetXmlTask()->FinalizeTask();
        if (g_poslog->GetDebugLevel() > 0) {
            g_posmem->DumpSystem("TavMemOpen.txt");
        }
        return OS_STS_SUCCESS;
    }

    OS_XML_HANDLER(DrvSessionCommands, ExitSessionend)
    {
        if (m_device.ScanIsScanning()) {
            m_driver.FinishScan();
        }
        m_gui.Action(DRV_GUIACTION_STOP);
        m_device.SessionEnd();
        Answer("reportsessionend", [this](COsXmlTask& a_reply) {
            const std::string profile = m_database.ProfileItem(2);
            a_reply.AddPassThrough(profile.data(), profile.size(), 0);
        });
        return OS_STS_SUCCESS;
    }

    OS_XML_HANDLER(DrvSessionCommands, ExitSessionbounce)
    {
        m_device.SessionBounce();
        Answer("success");
        return OS_STS_SUCCESS;
    }

    // ---- The scanner for this caller alone

    OS_XML_HANDLER(DrvSessionCommands, ExitResourcebegin)
    {
        const EDEVSTS status = m_device.ResourceBegin(false);
        const bool isSaid =
            status == DEV_STS_SUCCESS || status == DEV_STS_BUSY || status == DEV_STS_NOTOWNER;
        Answer(isSaid ? CDev::GetLexiconStatus(status) : "fail");
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(DrvSessionCommands, ExitResourceend)
    {
        m_device.ResourceEnd();
        Answer("success");
        return OS_STS_SUCCESS;
    }

    // ---- The computer falls asleep, or wakes

    OS_XML_HANDLER(DrvSessionCommands, EnterNotifydevicestatus)
    {
        m_isOnline = false;
        m_database.ConfigSetString("devicefilename", "", DB_CONFIGTARGET_COMMON);
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(DrvSessionCommands, TakeDeviceonline)
    {
        m_isOnline = IsTrue(*a_callback);
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(DrvSessionCommands, ExitNotifydevicestatus)
    {
        m_device.NotifyDeviceStatusDeviceOnline(m_isOnline);
        Answer("success");
        return OS_STS_SUCCESS;
    }

private:
    static bool IsTrue(const OsXmlCallback& a_element)
    {
        return std::string_view(a_element.content) == "true";
    }

    EOSSTS AddMember(const std::string& a_list, const OsXmlCallback& a_element)
    {
        m_database.ConfigEnumAdd(a_list.c_str(), a_element.content, DB_CONFIGTARGET_COMMON);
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
    bool m_isOnline = false;
};

DrvCommandGroup DrvSessionCommandGroup(const DrvParts& a_parts)
{
    return DrvMakeGroup<DrvSessionCommands>("session", s_elements, a_parts);
}
