// <set> and <setmany>: new values for capabilities. The elements only say what is wanted; it is
// applied at the end of each <set>.

#include <algorithm>
#include <optional>

#include "db/core/db_cdatabase.h"
#include "db/profile/db_cdbprofilelist.h"
#include "drv/drv_cdriver.h"
#include "drv/drv_cdriveroverride.h"
#include "drv/drv_cdrvreports.h"
#include "drv/drv_cdrvsetter.h"
#include "os/base/text/os_strnumber.h"
#include "os/file/os_cosfile.h"

class DrvSetCommands : public CDrvProcessCommands {
public:
    using CDrvProcessCommands::CDrvProcessCommands;

    // ---- What is wanted

    EOSSTS EnterSet()
    {
        m_set = {};
        m_regionPart.clear();
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(DrvSetCommands, TakeId)
    {
        m_set.type |= DRV_SET_ID;
        m_set.id = WordOf(a_callback->content);
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(DrvSetCommands, TakeCameratype)
    {
        m_set.cameraType = a_callback->content;
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(DrvSetCommands, TakeWindowtype)
    {
        m_set.windowType = a_callback->content;
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(DrvSetCommands, TakeValuecurrent)
    {
        m_set.type |= DRV_SET_VALUE;
        m_set.value = a_callback->content;
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(DrvSetCommands, TakeFilename)
    {
        m_set.fileName = a_callback->content;
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(DrvSetCommands, TakeNumber)
    {
        return Take(m_regionPart + a_callback->name, a_callback->content);
    }

    OS_XML_HANDLER(DrvSetCommands, TakeEnumValue)
    {
        static constexpr size_t s_most = 1024;
        const DbLookupEnum* const value = CDbLookup::FindLexiconEnum(
            m_database.LookupDriverLexicon(m_set.id.c_str()), a_callback->content);
        if (value == nullptr || m_set.values.size() == s_most) {
            return Refuse("badvalue", a_callback->content);
        }
        m_set.values.push_back(value->value);
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(DrvSetCommands, ExitEnum)
    {
        return Complete(DRV_SET_ENUM, !m_set.values.empty(), "badvalue",
                        "The <value> argument is required for <enum> subcommand");
    }
    OS_XML_HANDLER(DrvSetCommands, ExitRange)
    {
        return Complete(DRV_SET_RANGE, HasLimits(), "badvalue", ms_noLimits);
    }
    OS_XML_HANDLER(DrvSetCommands, ExitDatafile)
    {
        return Complete(DRV_SET_DATAFILE,
                        !m_set.fileName.empty() && Has("datasize") && Has("dataoffset"), "badvalue",
                        "Missing argument(s) <filename>, <datasize>, or <dataoffset> for "
                        "<datafile> subcommand");
    }

    // Limits in a region are those of the element before them.
    OS_XML_HANDLER(DrvSetCommands, TakeRegionNumber)
    {
        m_regionPart = std::string(a_callback->name) + ".";
        return Take(a_callback->name, a_callback->content);
    }
    OS_XML_HANDLER(DrvSetCommands, EnterRegionRange)
    {
        return m_regionPart.empty()
                   ? Refuse("badvalue", "Must set the region values first before the range")
                   : OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(DrvSetCommands, ExitRegionRange)
    {
        const EOSSTS status = Complete(0, HasLimits(), "badvalue", ms_noLimits);
        m_regionPart.clear();
        return status;
    }
    OS_XML_HANDLER(DrvSetCommands, ExitRegion)
    {
        const auto count = [this](const char* a_suffix) {
            return std::ranges::count_if(g_drvRegionElements, [&](const std::string& a_name) {
                return Has(a_name + a_suffix);
            });
        };
        const size_t all = g_drvRegionElements.size();
        const size_t ranges = count(".rangemin");
        m_regionPart.clear();
        m_set.type |= ranges == all ? DRV_SET_REGIONRANGES : 0U;
        return Complete(DRV_SET_ID | DRV_SET_REGION,
                        count("") == static_cast<long>(all) && (ranges == all || ranges == 0),
                        "badvalue",
                        "Missing argument(s) <imageoffsetx>, <imageoffsety>, <imagewidth>, "
                        "<imageheight>, <imageskewangle> or <range> subcommands for <region> "
                        "subcommand");
    }

    OS_XML_HANDLER(DrvSetCommands, TakeListValue)
    {
        if (DbAt(DB_ID_WINDOWBIN).Word(a_callback->content) == nullptr) {
            return Refuse("badvalue", a_callback->content);
        }
        m_set.list.emplace_back(a_callback->content);
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(DrvSetCommands, ExitList)
    {
        return Complete(DRV_SET_LIST, !m_set.list.empty(), "fail",
                        "The <value> argument is required for <list> subcommand");
    }
    OS_XML_HANDLER(DrvSetCommands, TakeProfile)
    {
        m_set.type |= DRV_SET_ID;
        m_set.value = a_callback->content;
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(DrvSetCommands, ExitProfileitem)
    {
        return Complete(DRV_SET_PROFILEITEM, m_set.type == DRV_SET_ID, "fail",
                        "The <value> argument is required for <profileitem> subcommand");
    }

    // ---- One setting, and what else it has changed

    EOSSTS ExitSet()
    {
        const CDbDoing command(DB_STATE_COMMAND);
        const CDbDoing setup(DB_STATE_SETUP);
        if (m_set.type == (DRV_SET_ID | DRV_SET_PROFILEITEM)) {
            return SetProfileItem();
        }
        m_database.NotifyResetAll();
        m_database.SetLastPrinterError(nullptr);
        m_database.SetLastImageAddressError(nullptr);
        const std::string_view status = Apply();
        if (status == "success" && m_set.type != (DRV_SET_ID | DRV_SET_DATAFILE)) {
            return AnswerReports("success", [this](CDrvReports& a_reports) {
                return (m_set.type & DRV_SET_REGION) != 0
                           ? a_reports.AddRegion(DrvRegionOf(m_set.id))
                           : a_reports.AddChanges();
            });
        }
        if (status == "badvalue" && (m_set.type & DRV_SET_VALUE) != 0) {
            return AnswerReports("badvalue", [this](CDrvReports& a_reports) {
                for (const std::string& reason :
                     {m_database.GetLastPrinterError(), m_database.GetLastImageAddressError()}) {
                    if (!reason.empty()) {
                        COsXmlTask& reply = *m_database.GetXmlTask();
                        reply.StartCommand("reportrefusal", 1);
                        reply.AddArgumentCheck("reason", reason.c_str());
                        reply.FinalizeCommand("reportrefusal");
                    }
                }
                DbSetting datum;
                a_reports.Find(m_set.id.c_str(), &datum);
                return !datum || a_reports.AddCapability(datum);
            });
        }
        return Answer(status.data());
    }

    // ---- All of them, or none

    EOSSTS EnterSetmany()
    {
        m_database.RememberAll(DbMemory::TASK);
        m_database.NotifyResetAll();
        m_many.emplace(DB_STATE_COMMAND);
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(DrvSetCommands, EnterSetmanySet) { return EnterSet(); }
    OS_XML_HANDLER(DrvSetCommands, ExitSetmanySet)
    {
        return std::string_view(Apply()) == "success" ? OS_STS_SUCCESS : OS_STS_FAILED;
    }
    EOSSTS ExitSetmany()
    {
        const EOSSTS result = AnswerReports("success", [this](CDrvReports& a_reports) {
            const DrvRegion& region = DrvRegionOf(m_set.id);
            return a_reports.AddChanges() &&
                   (!DbAt(region.ids.front()) || a_reports.AddRegion(region));
        });
        if (result == OS_STS_SUCCESS) {
            m_many.reset();
        }
        return result;
    }
    void UndoSetmany()
    {
        if (m_many) {
            m_many.reset(); // only what has changed is stored again
            OsCatch([this] { m_database.RestoreAll(DbMemory::TASK); }, 0);
            std::ignore = Answer("badvalue");
        }
    }

private:
    static constexpr const char* ms_noLimits =
        "Missing argument(s) <rangemin>, <rangemax> or <rangestep> for <range> subcommand";

    bool Has(std::string_view a_number) const { return m_set.numbers.contains(a_number); }
    bool HasLimits() const
    {
        return Has(m_regionPart + "rangemin") && Has(m_regionPart + "rangemax") &&
               Has(m_regionPart + "rangestep");
    }

    EOSSTS Take(const std::string& a_name, const char* a_number)
    {
        const std::optional<int> number = OsStrNumber<int>(a_number);
        m_set.numbers[a_name] = number.value_or(0);
        return number ? OS_STS_SUCCESS : Refuse("badvalue", a_number);
    }

    EOSSTS Refuse(const char* a_status, const char* a_reason)
    {
        OS_LOG_SEVERE("%s...<%s>", a_reason, m_set.id.c_str());
        return Answer(a_status);
    }
    EOSSTS Complete(unsigned a_type, bool a_isComplete, const char* a_otherwise,
                    const char* a_reason)
    {
        if (!a_isComplete) {
            return Refuse(a_otherwise, a_reason);
        }
        m_set.type |= a_type;
        return OS_STS_SUCCESS;
    }

    // Gives the status word.
    const char* Apply()
    {
        CDrvSetter setter(m_database, m_set);
        switch (m_set.type) {
        case DRV_SET_ID | DRV_SET_VALUE:
        case DRV_SET_ID | DRV_SET_VALUE | DRV_SET_ENUM:
        case DRV_SET_ID | DRV_SET_VALUE | DRV_SET_RANGE:
            return setter.SetCurrentLexicon();
        case DRV_SET_ID | DRV_SET_REGION:
        case DRV_SET_ID | DRV_SET_REGION | DRV_SET_REGIONRANGES:
            return setter.SetRegion();
        case DRV_SET_ID | DRV_SET_LIST:
            if (m_set.id != "windowenabledlist") {
                OS_LOG_SEVERE("Unrecognized id %s...", m_set.id.c_str());
                return "fail";
            }
            return setter.SetWindowEnabledList();
        case DRV_SET_ID | DRV_SET_DATAFILE:
            return SetDataFile();
        default:
            OS_LOG_SEVERE("Unrecognized edriversettype %d...", m_set.type);
            return "fail";
        }
    }

    const char* SetDataFile()
    {
        static constexpr std::string_view s_groups[] = {"profileall", "profileiaprinter",
                                                        "profilenoiaprinter", "profilesortbarcode"};
        if (m_set.id == "customoverride") {
            return SetOverride();
        }
        if (std::ranges::count(s_groups, m_set.id) == 0) {
            OS_LOG_SEVERE("<set> takes no file for <%s>...", m_set.id.c_str());
            return "fail";
        }
        const int size = m_set.Number("datasize");
        if (size == 0) {
            OS_LOG_ERROR("Must specify file size...");
            return "badvalue";
        }
        return m_database.Profiles().SetCurrent(m_set.id.c_str(), m_set.fileName.c_str(), size) ==
                       DB_STS_SUCCESS
                   ? "success"
                   : "fail";
    }

    // The file goes once it has been read.
    const char* SetOverride()
    {
        const int size = m_set.Number("datasize");
        COsFile file;
        uint64_t there = 0; // callers may say any size
        bool isRead = size > 0 &&
                      file.Open(m_set.fileName.c_str(), OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ,
                                OS_FILESHARE_NONE) == OS_STS_SUCCESS &&
                      file.Size64(&there) == OS_STS_SUCCESS;
        std::string text(std::min<uint64_t>(std::max(size, 0), there), '\0');
        size_t length = 0;
        isRead = isRead && file.Read(text.data(), text.size(), &length) == OS_STS_SUCCESS;
        std::ignore = file.Close(); // it may not be open
        if (!isRead) {
            OS_LOG_ERROR("Failed to read override file...<%s> %d", m_set.fileName.c_str(), size);
            return "fail";
        }
        std::ignore = COsFile::Delete(m_set.fileName.c_str(), OS_FILETYPE_FILE); // it has said so
        text.resize(length);
        return COverride::Process(text, &m_database) == OS_STS_SUCCESS ? "success" : "fail";
    }

    EOSSTS SetProfileItem()
    {
        if (m_set.id != "profile" ||
            m_database.Profiles().SetCurrent(m_set.value.c_str()) != DB_STS_SUCCESS) {
            OS_LOG_ERROR("can't set <%s> to <%s>...", m_set.id.c_str(), m_set.value.c_str());
            return Answer("fail");
        }
        const std::string profiles = m_database.Profiles().ReportProfileList();
        return AnswerReports("success", [&](CDrvReports& a_reports) {
            if (profiles.empty()) {
                return true;
            }
            m_database.GetXmlTask()->AddPassThrough(profiles.data(), profiles.size(), 0);
            return a_reports.AddChanges({.isOfCurrentBin = true});
        });
    }

    DrvSetRecord m_set;
    std::string m_regionPart;       // "imagewidth.", while its limits come
    std::optional<CDbDoing> m_many; // a <setmany> goes on
};

static constexpr const char* s_setting = R"(
    <id enter='set.TakeId'/>
    <cameratype enter='set.TakeCameratype'/>
    <windowtype enter='set.TakeWindowtype'/>
    <valuecurrent enter='set.TakeValuecurrent'/>
    <enum exit='set.ExitEnum'>
        <value enter='set.TakeEnumValue'/>
    </enum>
    <range exit='set.ExitRange'>
        <rangemin enter='set.TakeNumber'/>
        <rangemax enter='set.TakeNumber'/>
        <rangestep enter='set.TakeNumber'/>
    </range>
    <datafile exit='set.ExitDatafile'>
        <filename enter='set.TakeFilename'/>
        <datasize enter='set.TakeNumber'/>
        <dataoffset enter='set.TakeNumber'/>
    </datafile>
    <region exit='set.ExitRegion'>
        <imageoffsetx enter='set.TakeRegionNumber'/>
        <imageoffsety enter='set.TakeRegionNumber'/>
        <imagewidth enter='set.TakeRegionNumber'/>
        <imageheight enter='set.TakeRegionNumber'/>
        <imageskewangle enter='set.TakeRegionNumber'/>
        <range enter='set.EnterRegionRange' exit='set.ExitRegionRange'>
            <rangemin enter='set.TakeNumber'/>
            <rangemax enter='set.TakeNumber'/>
            <rangestep enter='set.TakeNumber'/>
        </range>
    </region>
    <list exit='set.ExitList'>
        <value enter='set.TakeListValue'/>
    </list>
)";
static constexpr DrvCommand s_commands[] = {
    {.name = "set",
     .states = DRV_IN_INITIALIZED,
     .enter = DrvDo<&DrvSetCommands::EnterSet>,
     .exit = DrvDo<&DrvSetCommands::ExitSet>,
     .elements = {s_setting, "<profileitem exit='set.ExitProfileitem'>"
                             "<value enter='set.TakeProfile'/></profileitem>"},
     .about = "Changes a setting",
     .example = "<id>contrast</id><valuecurrent>20</valuecurrent>"},
    {.name = "setmany",
     .states = DRV_IN_INITIALIZED,
     .enter = DrvDo<&DrvSetCommands::EnterSetmany>,
     .exit = DrvDo<&DrvSetCommands::ExitSetmany>,
     .undo = DrvDo<&DrvSetCommands::UndoSetmany>,
     .elements = {"<set enter='set.EnterSetmanySet' exit='set.ExitSetmanySet'>", s_setting,
                  "</set>"},
     .about = "Changes several settings, or none (`badvalue`) when one can't be changed",
     .example = "<set><id>contrast</id><valuecurrent>20</valuecurrent></set>"
                "<set><id>documenttype</id><valuecurrent>photo</valuecurrent></set>"},
};
constexpr DrvCommandGroup g_drvSetCommands = DrvMakeGroup<DrvSetCommands, s_commands>("set");
