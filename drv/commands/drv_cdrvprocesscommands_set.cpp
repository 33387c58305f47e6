// <set> and <setmany>: change settings. Each <set> is first read completely and then applied.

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

    // ---- <set>: changes a setting and reports all settings that have changed as a result

    EOSSTS ExitSet(const DrvCall& a_call)
    {
        if (const EOSSTS status = Take(a_call.element); status != OS_STS_SUCCESS) {
            return status;
        }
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

    // ---- <setmany>: applies several <set> elements, or none if one of them fails

    EOSSTS EnterSetmany()
    {
        m_database.RememberAll(DbMemory::TASK);
        m_database.NotifyResetAll();
        m_many.emplace(DB_STATE_COMMAND);
        return OS_STS_SUCCESS;
    }
    EOSSTS ExitSetmany(const DrvCall& a_call)
    {
        for (OsXmlNode one = a_call.element.First(); one; one = one.Next()) {
            const bool isSet = one.Name() != "set" || (Take(one) == OS_STS_SUCCESS &&
                                                       std::string_view(Apply()) == "success");
            if (!isSet) {
                return OS_STS_FAILED;
            }
        }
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
            // End DB_STATE_COMMAND first, because RestoreAll would also set unchanged settings in
            // this state.
            m_many.reset();
            OsCatch([this] { m_database.RestoreAll(DbMemory::TASK); }, 0);
            std::ignore = Answer("badvalue");
        }
    }

private:
    // ---- Reading a <set>

    EOSSTS Take(const OsXmlNode& a_set)
    {
        using Group = std::pair<std::string_view, EOSSTS (DrvSetCommands::*)(const OsXmlNode&)>;
        static constexpr Group groups[] = {
            {"enum", &DrvSetCommands::TakeEnum},
            {"range", &DrvSetCommands::TakeRange},
            {"datafile", &DrvSetCommands::TakeDatafile},
            {"region", &DrvSetCommands::TakeRegion},
            {"list", &DrvSetCommands::TakeList},
            {"profileitem", &DrvSetCommands::TakeProfileitem},
        };
        m_set = {};
        if (const OsXmlNode id = a_set.Last("id")) {
            m_set.type |= DRV_SET_ID;
            m_set.id = WordOf(id.Content());
        }
        if (const OsXmlNode value = a_set.Last("valuecurrent")) {
            m_set.type |= DRV_SET_VALUE;
            m_set.value = value.Text();
        }
        m_set.cameraType = a_set.Last("cameratype").Text();
        m_set.windowType = a_set.Last("windowtype").Text();
        for (OsXmlNode one = a_set.First(); one; one = one.Next()) {
            const Group* const group = std::ranges::find(groups, one.Name(), &Group::first);
            const EOSSTS status =
                group == std::end(groups) ? OS_STS_SUCCESS : (this->*group->second)(one);
            if (status != OS_STS_SUCCESS) {
                return status;
            }
        }
        return OS_STS_SUCCESS;
    }

    EOSSTS TakeEnum(const OsXmlNode& a_enum)
    {
        static constexpr size_t s_most = 1024;
        for (const std::string& word : ValuesIn(a_enum)) {
            const DbLookupEnum* const value = CDbLookup::FindLexiconEnum(
                m_database.LookupDriverLexicon(m_set.id.c_str()), word.c_str());
            if (value == nullptr || m_set.values.size() == s_most) {
                return Refuse("badvalue", word.c_str());
            }
            m_set.values.push_back(value->value);
        }
        return Complete(DRV_SET_ENUM, !m_set.values.empty(), "badvalue",
                        "The <value> argument is required for <enum> subcommand");
    }
    EOSSTS TakeRange(const OsXmlNode& a_range) { return TakeLimits(a_range, "", DRV_SET_RANGE); }
    EOSSTS TakeDatafile(const OsXmlNode& a_file)
    {
        m_set.fileName = a_file.Last("filename").Text();
        const EOSSTS status = TakeNumbers(a_file, "", {"datasize", "dataoffset"});
        return status != OS_STS_SUCCESS
                   ? status
                   : Complete(DRV_SET_DATAFILE,
                              !m_set.fileName.empty() && Has("datasize") && Has("dataoffset"),
                              "badvalue",
                              "Missing argument(s) <filename>, <datasize>, or <dataoffset> for "
                              "<datafile> subcommand");
    }

    // Reads a region. Each <range> contains the limits of the element before it.
    EOSSTS TakeRegion(const OsXmlNode& a_region)
    {
        std::string last;
        for (OsXmlNode one = a_region.First(); one; one = one.Next()) {
            const bool isNumber = std::ranges::count(g_drvRegionElements, one.Name()) != 0;
            last = isNumber ? one.Name() : last;
            const EOSSTS status =
                isNumber                ? TakeNumber(one, last)
                : one.Name() != "range" ? OS_STS_SUCCESS
                : last.empty()
                    ? Refuse("badvalue", "Must set the region values first before the range")
                    : TakeLimits(one, std::exchange(last, "") + ".", 0);
            if (status != OS_STS_SUCCESS) {
                return status;
            }
        }
        const auto count = [this](const char* a_suffix) {
            return std::ranges::count_if(g_drvRegionElements, [&](const std::string& a_name) {
                return Has(a_name + a_suffix);
            });
        };
        const size_t all = g_drvRegionElements.size();
        const size_t ranges = count(".rangemin");
        m_set.type |= ranges == all ? DRV_SET_REGIONRANGES : 0U;
        return Complete(DRV_SET_ID | DRV_SET_REGION,
                        count("") == static_cast<long>(all) && (ranges == all || ranges == 0),
                        "badvalue",
                        "Missing argument(s) <imageoffsetx>, <imageoffsety>, <imagewidth>, "
                        "<imageheight>, <imageskewangle> or <range> subcommands for <region> "
                        "subcommand");
    }

    EOSSTS TakeList(const OsXmlNode& a_list)
    {
        for (const std::string& window : ValuesIn(a_list)) {
            if (DbAt(DB_ID_WINDOWBIN).Word(window) == nullptr) {
                return Refuse("badvalue", window.c_str());
            }
            m_set.list.push_back(window);
        }
        return Complete(DRV_SET_LIST, !m_set.list.empty(), "fail",
                        "The <value> argument is required for <list> subcommand");
    }
    EOSSTS TakeProfileitem(const OsXmlNode& a_item)
    {
        if (const OsXmlNode value = a_item.Last("value")) {
            m_set.type |= DRV_SET_ID;
            m_set.value = value.Text();
        }
        return Complete(DRV_SET_PROFILEITEM, m_set.type == DRV_SET_ID, "fail",
                        "The <value> argument is required for <profileitem> subcommand");
    }

    static std::vector<std::string> ValuesIn(const OsXmlNode& a_list)
    {
        std::vector<std::string> values;
        for (OsXmlNode one = a_list.First(); one; one = one.Next()) {
            if (one.Name() == "value") {
                values.push_back(one.Text());
            }
        }
        return values;
    }

    bool Has(std::string_view a_number) const { return m_set.numbers.contains(a_number); }
    EOSSTS TakeNumber(const OsXmlNode& a_number, const std::string& a_name)
    {
        const std::string text = a_number.Text();
        const std::optional<int> number = OsStrNumber<int>(text);
        m_set.numbers[a_name] = number.value_or(0);
        return number ? OS_STS_SUCCESS : Refuse("badvalue", text.c_str());
    }
    // Stores the numbers in the child elements of a_group whose names are in a_names. The keys in
    // m_set.numbers are these names, preceded by a_front.
    EOSSTS TakeNumbers(const OsXmlNode& a_group, const std::string& a_front,
                       std::initializer_list<std::string_view> a_names)
    {
        for (OsXmlNode one = a_group.First(); one; one = one.Next()) {
            const bool isNumber = std::ranges::count(a_names, one.Name()) != 0;
            if (isNumber && TakeNumber(one, a_front + std::string(one.Name())) != OS_STS_SUCCESS) {
                return OS_STS_FAILED;
            }
        }
        return OS_STS_SUCCESS;
    }
    EOSSTS TakeLimits(const OsXmlNode& a_range, const std::string& a_front, unsigned a_type)
    {
        const EOSSTS status = TakeNumbers(a_range, a_front, {"rangemin", "rangemax", "rangestep"});
        return status != OS_STS_SUCCESS
                   ? status
                   : Complete(a_type,
                              Has(a_front + "rangemin") && Has(a_front + "rangemax") &&
                                  Has(a_front + "rangestep"),
                              "badvalue",
                              "Missing argument(s) <rangemin>, <rangemax> or <rangestep> for "
                              "<range> subcommand");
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

    // ---- Applying a <set>

    // Applies m_set and returns the status for the reply.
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

    // Reads a file with values that override settings (COverride), and deletes the file.
    const char* SetOverride()
    {
        const int size = m_set.Number("datasize");
        COsFile file;
        uint64_t there = 0; // the size of the file, because <datasize> may be wrong
        bool isRead = size > 0 &&
                      file.Open(m_set.fileName.c_str(), OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ,
                                OS_FILESHARE_NONE) == OS_STS_SUCCESS &&
                      file.Size64(&there) == OS_STS_SUCCESS;
        std::string text(std::min<uint64_t>(std::max(size, 0), there), '\0');
        size_t length = 0;
        isRead = isRead && file.Read(text.data(), text.size(), &length) == OS_STS_SUCCESS;
        std::ignore = file.Close(); // fails if the file couldn't be opened
        if (!isRead) {
            OS_LOG_ERROR("Failed to read override file...<%s> %d", m_set.fileName.c_str(), size);
            return "fail";
        }
        std::ignore = COsFile::Delete(m_set.fileName.c_str(), OS_FILETYPE_FILE); // logs errors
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
    std::optional<CDbDoing> m_many; // set while a <setmany> is executed
};

static constexpr DrvCommand s_commands[] = {
    {.name = "set",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvDo<&DrvSetCommands::ExitSet>,
     .about = "Changes a setting.",
     .example = "<id>contrast</id><valuecurrent>20</valuecurrent>"},
    {.name = "setmany",
     .states = DRV_IN_INITIALIZED,
     .enter = DrvDo<&DrvSetCommands::EnterSetmany>,
     .exit = DrvDo<&DrvSetCommands::ExitSetmany>,
     .undo = DrvDo<&DrvSetCommands::UndoSetmany>,
     .about = "Changes several settings. If one of them can't be changed, the status is "
              "`badvalue`, and none of them changes.",
     .example = "<set><id>contrast</id><valuecurrent>20</valuecurrent></set>"
                "<set><id>documenttype</id><valuecurrent>photo</valuecurrent></set>"},
};
constexpr DrvCommandGroup g_drvSetCommands = DrvMakeGroup<DrvSetCommands, s_commands>();
