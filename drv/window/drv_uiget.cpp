// Commands with which the settings window queries settings, and registers the settings that it
// shows. Reports to the window contain the registered settings.

#include "db/core/db_cdatabase.h"
#include "drv/window/drv_uicommand.h"
#include "drv/window/drv_uireports.h"
#include "os/base/os_coslog.h"

// Answers the window's queries by handing setting keywords to m_reports and sending back the text
// that it builds. ReadKeywords takes the keywords from the child elements of a command. The
// "register" command gives its keywords to m_reports, and the commands for registered settings
// read no keywords of their own, so registration has to come first. The "get" and "getvalues"
// commands name their settings in the request itself and need no registration.
class DrvUiGetCommands : public CDrvUiCommands {
public:
    using CDrvUiCommands::CDrvUiCommands;

    void RegisterSettingsToReport(const DrvUiRequest& a_request)
    {
        m_reports.RegisterSettingsToReport(ReadKeywords(a_request));
        SendStatusReply(a_request, DRV_STS_SUCCESS);
    }
    void GetRegisteredSettings(const DrvUiRequest& a_request) { SendAllSettings(a_request); }
    void GetRegisteredValues(const DrvUiRequest& a_request)
    {
        SendStatusReply(a_request, DRV_STS_SUCCESS,
                        m_reports.ReportUnknownSettingKeywords() + m_reports.ReportValues() +
                            m_reports.ReportAccesses());
    }

    void Get(const DrvUiRequest& a_request)
    {
        SendStatusReply(a_request, DRV_STS_SUCCESS,
                        m_reports.CreateFullReportForSettings(ReadKeywords(a_request)));
    }
    void GetValues(const DrvUiRequest& a_request)
    {
        std::string values;
        // The text is sent only if the report function returns true. Otherwise whatever it has
        // stored in values is dropped and the reply contains an empty string.
        const bool isWhole = m_reports.ReportValuesForSettings(ReadKeywords(a_request), &values);
        SendStatusReply(a_request, isWhole, isWhole ? values : std::string());
    }
    void GetValuesOfAllCameras(const DrvUiRequest& a_request)
    {
        const std::string word = a_request.command.GetFirstChild().Text();
        const DbLookup2* const record = m_database.LookupLexicon(word.c_str());
        // This check has to stay before record->id is used below. An unknown word is logged and
        // answered with a failure that carries no report.
        if (record == nullptr) {
            OS_LOG_ERROR("Unrecognized id...<%s>", word.c_str());
            return SendStatusReply(a_request, DRV_STS_FAIL);
        }
        SendStatusReply(a_request, DRV_STS_SUCCESS,
                        m_reports.ReportValuesForAllCameras(record->id));
    }

private:
    static std::vector<std::string> ReadKeywords(const DrvUiRequest& a_request)
    {
        std::vector<std::string> words;
        for (OsXmlNode word = a_request.command.GetFirstChild(); word; word = word.Next()) {
            // An empty element doesn't end the reading. A command with three elements of which the
            // second is empty gives two keywords, in the order of the command; duplicates are
            // kept.
            if (word.Content().empty()) {
                OS_LOG_ERROR("We have an empty id in the register list...");
            } else {
                words.push_back(word.Text());
            }
        }
        return words;
    }
};

// The array is a template argument below, so it needs static storage duration.
static constexpr DrvUiCommand s_commands[] = {
    {"get", DrvUiCallHandler<&DrvUiGetCommands::Get>},
    {"getallcamerawindowvalues", DrvUiCallHandler<&DrvUiGetCommands::GetValuesOfAllCameras>},
    {"getregistered", DrvUiCallHandler<&DrvUiGetCommands::GetRegisteredSettings>},
    {"getvalues", DrvUiCallHandler<&DrvUiGetCommands::GetValues>},
    {"getvaluesregistered", DrvUiCallHandler<&DrvUiGetCommands::GetRegisteredValues>},
    {"register", DrvUiCallHandler<&DrvUiGetCommands::RegisterSettingsToReport>},
};
constexpr DrvUiCommandGroup g_drvUiGetCommands =
    DrvUiCreateCommandGroup<DrvUiGetCommands, s_commands>();
