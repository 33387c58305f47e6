// Commands of the settings window that register and query settings.

#include "db/core/db_cdatabase.h"
#include "drv/window/drv_uicommand.h"
#include "drv/window/drv_uireports.h"
#include "os/base/os_coslog.h"

class DrvUiGetCommands : public CDrvUiCommands {
public:
    using CDrvUiCommands::CDrvUiCommands;

    void Register(const DrvUiCall& a_call)
    {
        m_reports.Register(Words(a_call));
        Answer(a_call, DRV_STS_SUCCESS);
    }
    void GetRegistered(const DrvUiCall& a_call) { AnswerAll(a_call); }
    void GetValuesRegistered(const DrvUiCall& a_call)
    {
        Answer(a_call, DRV_STS_SUCCESS,
               m_reports.Undefined() + m_reports.Values() + m_reports.Accesses());
    }

    void Get(const DrvUiCall& a_call)
    {
        Answer(a_call, DRV_STS_SUCCESS, m_reports.AllOf(Words(a_call)));
    }
    void GetValues(const DrvUiCall& a_call)
    {
        std::string values;
        const bool isWhole = m_reports.ValuesOf(Words(a_call), &values);
        Answer(a_call, isWhole, isWhole ? values : std::string());
    }
    void GetOfAllCameras(const DrvUiCall& a_call)
    {
        const std::string word = a_call.command.First().Text();
        const DbLookup2* const record = m_database.LookupLexicon(word.c_str());
        if (record == nullptr) {
            OS_LOG_ERROR("Unrecognized id...<%s>", word.c_str());
            return Answer(a_call, DRV_STS_FAIL);
        }
        Answer(a_call, DRV_STS_SUCCESS, m_reports.AllCameras(record->id));
    }

private:
    static std::vector<std::string> Words(const DrvUiCall& a_call)
    {
        std::vector<std::string> words;
        for (OsXmlNode word = a_call.command.First(); word; word = word.Next()) {
            if (word.Content().empty()) {
                OS_LOG_ERROR("We have an empty id in the register list...");
            } else {
                words.push_back(word.Text());
            }
        }
        return words;
    }
};

static constexpr DrvUiCommand s_commands[] = {
    {"get", DrvUiDo<&DrvUiGetCommands::Get>},
    {"getallcamerawindowvalues", DrvUiDo<&DrvUiGetCommands::GetOfAllCameras>},
    {"getregistered", DrvUiDo<&DrvUiGetCommands::GetRegistered>},
    {"getvalues", DrvUiDo<&DrvUiGetCommands::GetValues>},
    {"getvaluesregistered", DrvUiDo<&DrvUiGetCommands::GetValuesRegistered>},
    {"register", DrvUiDo<&DrvUiGetCommands::Register>},
};
constexpr DrvUiGroup g_drvUiGetCommands = DrvUiMakeGroup<DrvUiGetCommands, s_commands>();
