// Commands of the settings window for profiles, and for exporting profiles and logs.

#include "db/core/db_cdatabase.h"
#include "db/profile/db_cdbprofilelist.h"
#include "dev/dev_cdev.h"
#include "dev/dev_logpackage.h"
#include "drv/window/drv_uicommand.h"
#include "drv/window/drv_uireports.h"
#include "os/base/os_coslog.h"
#include "os/document/os_xmlelement.h"

class DrvUiProfileCommands : public CDrvUiCommands {
public:
    using CDrvUiCommands::CDrvUiCommands;

    void Create(const DrvUiRequest& a_request)
    {
        const Arguments arguments(a_request);
        if (CheckIdOrFail("profile", arguments, a_request)) {
            ReplyWithProfiles(a_request, m_database.GetProfiles().Create(arguments.text.c_str(),
                                                                         arguments.file.c_str()));
        }
    }
    void Rename(const DrvUiRequest& a_request)
    {
        const Arguments arguments(a_request);
        if (!CheckIdOrFail("profile", arguments, a_request)) {
            return;
        }
        // The command renames the current profile. It contains either the old name in <text> and
        // the new name in <filename>, or the new name in <text> and possibly a new picture.
        const std::string name = a_request.command["filename"].Text();
        const bool isOldFirst = !name.empty() && arguments.text == GetCurrentProfileName();
        ReplyWithProfiles(a_request, isOldFirst
                                         ? m_database.GetProfiles().Rename(name.c_str(), "")
                                         : m_database.GetProfiles().Rename(arguments.text.c_str(),
                                                                           arguments.file.c_str()));
    }
    void Destroy(const DrvUiRequest& a_request)
    {
        const Arguments arguments(a_request);
        if (CheckIdOrFail("profile", arguments, a_request)) {
            // Deletes the current profile. If the command contains the name of another profile,
            // this profile is selected afterwards.
            const bool hasNext = arguments.text != GetCurrentProfileName();
            ReplyWithAllSettings(
                a_request, m_database.GetProfiles().Delete(hasNext ? arguments.text.c_str() : ""));
        }
    }

    void Import(const DrvUiRequest& a_request)
    {
        const Arguments arguments(a_request);
        if (!CheckIdOrFail("profilelist", arguments, a_request)) {
            return;
        }
        const EDBSTS status =
            m_database.GetProfiles().Import(arguments.file.c_str(), false, nullptr);
        if (status != DB_STS_SUCCESS) {
            OS_LOG_ERROR("Fail to import profilelist %d <%s>...", status, arguments.file.c_str());
            // Don't return here. Some profiles may have been imported, so the settings window needs
            // the new settings.
            SendStatusReply(a_request, DRV_STS_FAIL);
        }
        ReplyWithAllSettings(a_request, DB_STS_SUCCESS);
    }
    void Export(const DrvUiRequest& a_request)
    {
        const Arguments arguments(a_request);
        if (arguments.id == "qnlog") {
            const EDEVSTS status =
                m_device.GetLogPackage().Save({.file = arguments.file,
                                               .text = arguments.text,
                                               .isWithImages = arguments.hasOption,
                                               .isFromDriver = true});
            SendStatusReply(a_request, status == DEV_STS_SUCCESS);
        } else if (CheckIdOrFail("profilelist", arguments, a_request)) {
            SendStatusReply(a_request, m_database.GetProfiles().Export(arguments.file.c_str(),
                                                                       nullptr) == DB_STS_SUCCESS);
        }
    }

    void Reset(const DrvUiRequest& a_request)
    {
        const Arguments arguments(a_request);
        if (arguments.id == "snaptosize") {
            ResetListSetting(a_request, DbGetSetting(DB_ID_SNAPTOSIZE));
        } else if (CheckIdOrFail("profilelist", arguments, a_request)) {
            ReplyWithAllSettings(
                a_request, m_database.GetProfiles().RestoreInstalledProfiles(arguments.hasOption));
        }
    }

private:
    struct Arguments {
        explicit Arguments(const DrvUiRequest& a_request)
        {
            const OsXmlNode& command = a_request.command;
            const OsXmlNode item = command["profileitem"];
            id = command["id"].Text();
            text = (item["text"] ? item : command)["text"].Text();
            file = item["graphicfilename"] ? item["graphicfilename"].Text()
                                           : command["filename"].Text();
            hasOption = command["saveimages"].Content() == "true" ||
                        command["sharedsettings"].Content() == "true";
        }
        std::string id;
        std::string text; // the name of a profile, or the description of a log package
        std::string file; // the path of the profile's picture, or of the file to read or write
        bool hasOption;   // <saveimages> or <sharedsettings> is true
    };

    // Returns true if the <id> in the command is a_expectedId. Otherwise replies with an error.
    bool CheckIdOrFail(std::string_view a_expectedId, const Arguments& a_arguments,
                       const DrvUiRequest& a_request)
    {
        if (a_arguments.id == a_expectedId) {
            return true;
        }
        OS_LOG_SEVERE("Unsupported Id for %s command (%s)...",
                      std::string(a_request.command.Name()).c_str(), a_arguments.id.c_str());
        SendStatusReply(a_request, DRV_STS_FAIL);
        return false;
    }

    std::string GetCurrentProfileName()
    {
        return OsXmlReadElement(m_reports.ProfileItem(), "value");
    }

    void ReplyWithProfiles(const DrvUiRequest& a_request, EDBSTS a_status)
    {
        if (a_status != DB_STS_SUCCESS) { // DB_STS_BADVALUE: another profile has this name
            return SendStatusReply(a_request,
                                   a_status == DB_STS_BADVALUE ? DRV_STS_BADVALUE : DRV_STS_FAIL);
        }
        m_reports.MarkProfilesAsChanged();
        SendStatusReply(a_request, DRV_STS_SUCCESS, m_reports.ReportProfiles());
    }
    // Replies with all settings, because they have changed together with the profile.
    void ReplyWithAllSettings(const DrvUiRequest& a_request, EDBSTS a_status)
    {
        if (a_status != DB_STS_SUCCESS) {
            return SendStatusReply(a_request, DRV_STS_FAIL);
        }
        m_reports.MarkProfilesAsChanged();
        SendAllSettings(a_request);
    }

    void ResetListSetting(const DrvUiRequest& a_request, const DbSetting& a_setting)
    {
        const auto list = [&] {
            const OsGuard guard(g_dbLock);
            const std::span<const int> values = a_setting.GetValueList();
            return std::vector(values.begin(), values.end());
        };
        m_database.NotifyResetAll();
        const std::vector<int> before = list();
        if (!a_setting || a_setting.Reset() != DB_STS_SUCCESS) {
            OS_LOG_ERROR("Failed to reset %s", a_setting->GetName());
            return SendStatusReply(a_request, DRV_STS_FAIL);
        }
        if (list() != before) {
            m_database.NotifySet(DB_NOTIFY_PROFILES, a_setting.GetSettingObject());
        }
        SendStatusReply(a_request, DRV_STS_SUCCESS,
                        m_reports.ReportValue(a_setting) + m_reports.ProfileItem());
    }
};

static constexpr DrvUiCommand s_commands[] = {
    {"create", DrvUiCallHandler<&DrvUiProfileCommands::Create>},
    {"destroy", DrvUiCallHandler<&DrvUiProfileCommands::Destroy>},
    {"export", DrvUiCallHandler<&DrvUiProfileCommands::Export>},
    {"import", DrvUiCallHandler<&DrvUiProfileCommands::Import>},
    {"rename", DrvUiCallHandler<&DrvUiProfileCommands::Rename>},
    {"reset", DrvUiCallHandler<&DrvUiProfileCommands::Reset>},
};
constexpr DrvUiCommandGroup g_drvUiProfileCommands =
    DrvUiCreateCommandGroup<DrvUiProfileCommands, s_commands>();
