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

    void Create(const DrvUiCall& a_call)
    {
        const Request request(a_call);
        if (IsAbout("profile", request, a_call)) {
            AnswerProfiles(
                a_call, m_database.Profiles().Create(request.text.c_str(), request.file.c_str()));
        }
    }
    void Rename(const DrvUiCall& a_call)
    {
        const Request request(a_call);
        if (!IsAbout("profile", request, a_call)) {
            return;
        }
        // The command contains either the old name and the new one, or the new name and a picture.
        const std::string name = a_call.command["filename"].Text();
        const bool isOldFirst = !name.empty() && request.text == CurrentProfile();
        AnswerProfiles(a_call, isOldFirst ? m_database.Profiles().Rename(name.c_str(), "")
                                          : m_database.Profiles().Rename(request.text.c_str(),
                                                                         request.file.c_str()));
    }
    void Destroy(const DrvUiCall& a_call)
    {
        const Request request(a_call);
        if (IsAbout("profile", request, a_call)) {
            // Deletes the current profile. If the command contains the name of another profile,
            // that becomes the current one.
            const bool hasNext = request.text != CurrentProfile();
            AnswerSettings(a_call,
                           m_database.Profiles().Delete(hasNext ? request.text.c_str() : ""));
        }
    }

    void Import(const DrvUiCall& a_call)
    {
        const Request request(a_call);
        if (!IsAbout("profilelist", request, a_call)) {
            return;
        }
        const EDBSTS status = m_database.Profiles().Import(request.file.c_str(), false, nullptr);
        if (status != DB_STS_SUCCESS) {
            OS_LOG_ERROR("Fail to import profilelist %d <%s>...", status, request.file.c_str());
            Answer(a_call, DRV_STS_FAIL); // continue, because a part may have been imported
        }
        AnswerSettings(a_call, DB_STS_SUCCESS);
    }
    void Export(const DrvUiCall& a_call)
    {
        const Request request(a_call);
        if (request.id == "qnlog") {
            const EDEVSTS status = m_device.LogPackage().Save({.file = request.file,
                                                               .text = request.text,
                                                               .isWithImages = request.isChosen,
                                                               .isOfScanner = true});
            Answer(a_call, status == DEV_STS_SUCCESS);
        } else if (IsAbout("profilelist", request, a_call)) {
            Answer(a_call,
                   m_database.Profiles().Export(request.file.c_str(), nullptr) == DB_STS_SUCCESS);
        }
    }

    void Reset(const DrvUiCall& a_call)
    {
        const Request request(a_call);
        if (request.id == "snaptosize") {
            ResetList(a_call, DbAt(DB_ID_SNAPTOSIZE));
        } else if (IsAbout("profilelist", request, a_call)) {
            AnswerSettings(a_call,
                           m_database.Profiles().RestoreInstalledProfiles(request.isChosen));
        }
    }

private:
    struct Request {
        explicit Request(const DrvUiCall& a_call)
        {
            const OsXmlNode& command = a_call.command;
            const OsXmlNode item = command["profileitem"];
            id = command["id"].Text();
            text = (item["text"] ? item : command)["text"].Text();
            file = item["graphicfilename"] ? item["graphicfilename"].Text()
                                           : command["filename"].Text();
            isChosen = command["saveimages"].Content() == "true" ||
                       command["sharedsettings"].Content() == "true";
        }
        std::string id;
        std::string text; // the name of a profile, or the description of a log package
        std::string file; // the path of the profile's picture, or of the file to read or write
        bool isChosen;    // <saveimages> or <sharedsettings> is true
    };

    // Returns true if the <id> in the command is a_id. Otherwise replies with an error.
    bool IsAbout(std::string_view a_id, const Request& a_request, const DrvUiCall& a_call)
    {
        if (a_request.id == a_id) {
            return true;
        }
        OS_LOG_SEVERE("Unsupported Id for %s command (%s)...",
                      std::string(a_call.command.Name()).c_str(), a_request.id.c_str());
        Answer(a_call, DRV_STS_FAIL);
        return false;
    }

    std::string CurrentProfile() { return OsXmlElement(m_reports.ProfileItem(), "value"); }

    void AnswerProfiles(const DrvUiCall& a_call, EDBSTS a_status)
    {
        if (a_status != DB_STS_SUCCESS) { // DB_STS_BADVALUE: another profile has this name
            return Answer(a_call, a_status == DB_STS_BADVALUE ? DRV_STS_BADVALUE : DRV_STS_FAIL);
        }
        m_reports.SetProfilesChanged();
        Answer(a_call, DRV_STS_SUCCESS, m_reports.Profiles());
    }
    // Replies with all settings, because they have changed together with the profile.
    void AnswerSettings(const DrvUiCall& a_call, EDBSTS a_status)
    {
        if (a_status != DB_STS_SUCCESS) {
            return Answer(a_call, DRV_STS_FAIL);
        }
        m_reports.SetProfilesChanged();
        AnswerAll(a_call);
    }

    void ResetList(const DrvUiCall& a_call, const DbSetting& a_setting)
    {
        const auto list = [&] {
            const OsGuard guard(g_dbLock);
            const std::span<const int> values = a_setting.List();
            return std::vector(values.begin(), values.end());
        };
        m_database.NotifyResetAll();
        const std::vector<int> before = list();
        if (!a_setting || a_setting.Reset() != DB_STS_SUCCESS) {
            OS_LOG_ERROR("Failed to reset %s", a_setting->GetName());
            return Answer(a_call, DRV_STS_FAIL);
        }
        if (list() != before) {
            m_database.NotifySet(DB_NOTIFY_PROFILES, a_setting.Datum());
        }
        Answer(a_call, DRV_STS_SUCCESS, m_reports.Value(a_setting) + m_reports.ProfileItem());
    }
};

static constexpr DrvUiCommand s_commands[] = {
    {"create", DrvUiDo<&DrvUiProfileCommands::Create>},
    {"destroy", DrvUiDo<&DrvUiProfileCommands::Destroy>},
    {"export", DrvUiDo<&DrvUiProfileCommands::Export>},
    {"import", DrvUiDo<&DrvUiProfileCommands::Import>},
    {"rename", DrvUiDo<&DrvUiProfileCommands::Rename>},
    {"reset", DrvUiDo<&DrvUiProfileCommands::Reset>},
};
constexpr DrvUiGroup g_drvUiProfileCommands = DrvUiMakeGroup<DrvUiProfileCommands, s_commands>();
