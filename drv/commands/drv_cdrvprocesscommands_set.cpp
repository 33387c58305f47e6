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

    // ---- <set>: changes a setting and reports the settings that have changed as a result

    EOSSTS ExitSet(const DrvRequest& a_command)
    {
        if (const EOSSTS status = ReadSetElement(a_command.element); status != OS_STS_SUCCESS) {
            return status;
        }
        const CDbStateScope command(DB_STATE_COMMAND);
        const CDbStateScope setup(DB_STATE_SETUP);
        if (m_set.type == (DRV_SET_ID | DRV_SET_PROFILEITEM)) {
            return SetProfileItem();
        }
        m_database.NotifyResetAll();
        m_database.SetLastPrinterError(nullptr);
        m_database.SetLastImageAddressError(nullptr);
        const std::string_view status = ApplySet();
        if (status == "success" && m_set.type != (DRV_SET_ID | DRV_SET_DATAFILE)) {
            return WriteReportsReply("success", [this](CDrvReports& a_reports) {
                return (m_set.type & DRV_SET_REGION) != 0
                           ? a_reports.AddRegion(DrvGetImageOrBarcodeRegion(m_set.id))
                           : a_reports.AddSettingsMarkedAsChanged();
            });
        }
        if (status == "badvalue" && (m_set.type & DRV_SET_VALUE) != 0) {
            return WriteReportsReply("badvalue", [this](CDrvReports& a_reports) {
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
                return !datum || a_reports.AddSetting(datum);
            });
        }
        return WriteReply(status.data());
    }

    // ---- <setmany>: applies several <set> elements, or none if one of them fails

    EOSSTS EnterSetmany()
    {
        m_database.RememberAll(DbSnapshotKind::TASK);
        m_database.NotifyResetAll();
        m_setmanyState.emplace(DB_STATE_COMMAND);
        return OS_STS_SUCCESS;
    }
    EOSSTS ExitSetmany(const DrvRequest& a_command)
    {
        for (OsXmlNode one = a_command.element.GetFirstChild(); one; one = one.Next()) {
            const bool isSet = one.Name() != "set" || (ReadSetElement(one) == OS_STS_SUCCESS &&
                                                       std::string_view(ApplySet()) == "success");
            if (!isSet) {
                return OS_STS_FAILED;
            }
        }
        const EOSSTS result = WriteReportsReply("success", [this](CDrvReports& a_reports) {
            const DrvRegion& region = DrvGetImageOrBarcodeRegion(m_set.id);
            return a_reports.AddSettingsMarkedAsChanged() &&
                   (!DbGetSetting(region.ids.front()) || a_reports.AddRegion(region));
        });
        if (result == OS_STS_SUCCESS) {
            m_setmanyState.reset();
        }
        return result;
    }
    void UndoSetmany()
    {
        if (m_setmanyState) {
            // This ends DB_STATE_COMMAND, so that RestoreAll doesn't mark all settings as changed.
            m_setmanyState.reset();
            OsCatchExceptions([this] { m_database.RestoreAll(DbSnapshotKind::TASK); }, 0);
            std::ignore = WriteReply("badvalue");
        }
    }

private:
    // ---- Reading a <set>

    EOSSTS ReadSetElement(const OsXmlNode& a_set)
    {
        using Group = std::pair<std::string_view, EOSSTS (DrvSetCommands::*)(const OsXmlNode&)>;
        static constexpr Group groups[] = {
            {"enum", &DrvSetCommands::ReadEnumElement},
            {"range", &DrvSetCommands::ReadRangeElement},
            {"datafile", &DrvSetCommands::ReadDatafileElement},
            {"region", &DrvSetCommands::ReadRegionElement},
            {"list", &DrvSetCommands::ReadWindowListElement},
            {"profileitem", &DrvSetCommands::ReadProfileitemElement},
        };
        m_set = {};
        if (const OsXmlNode id = a_set.GetLastChild("id")) {
            m_set.type |= DRV_SET_ID;
            m_set.id = ReplaceObsoleteSettingName(id.Content());
        }
        if (const OsXmlNode value = a_set.GetLastChild("valuecurrent")) {
            m_set.type |= DRV_SET_VALUE;
            m_set.value = value.Text();
        }
        m_set.cameraType = a_set.GetLastChild("cameratype").Text();
        m_set.windowType = a_set.GetLastChild("windowtype").Text();
        for (OsXmlNode one = a_set.GetFirstChild(); one; one = one.Next()) {
            const Group* const group = std::ranges::find(groups, one.Name(), &Group::first);
            const EOSSTS status =
                group == std::end(groups) ? OS_STS_SUCCESS : (this->*group->second)(one);
            if (status != OS_STS_SUCCESS) {
                return status;
            }
        }
        return OS_STS_SUCCESS;
    }

    EOSSTS ReadEnumElement(const OsXmlNode& a_enum)
    {
        static constexpr size_t s_maxValues = 1024;
        for (const std::string& word : GetValueTexts(a_enum)) {
            const DbValueNames* const value = CDbLookup::FindLexiconEnum(
                m_database.LookupDriverLexicon(m_set.id.c_str()), word.c_str());
            if (value == nullptr || m_set.values.size() == s_maxValues) {
                return FailWithReason("badvalue", word.c_str());
            }
            m_set.values.push_back(value->value);
        }
        return AddTypeIfComplete(DRV_SET_ENUM, !m_set.values.empty(), "badvalue",
                                 "The <value> argument is required for <enum> subcommand");
    }
    EOSSTS ReadRangeElement(const OsXmlNode& a_range)
    {
        return ReadLimits(a_range, "", DRV_SET_RANGE);
    }
    EOSSTS ReadDatafileElement(const OsXmlNode& a_file)
    {
        m_set.fileName = a_file.GetLastChild("filename").Text();
        const EOSSTS status = ReadNumberElements(a_file, "", {"datasize", "dataoffset"});
        return status != OS_STS_SUCCESS
                   ? status
                   : AddTypeIfComplete(
                         DRV_SET_DATAFILE,
                         !m_set.fileName.empty() && HasNumber("datasize") &&
                             HasNumber("dataoffset"),
                         "badvalue",
                         "Missing argument(s) <filename>, <datasize>, or <dataoffset> for "
                         "<datafile> subcommand");
    }

    // Reads a <region> element: the position, size and angle of an area on the sheet. Each <range>
    // contains the limits of the element before it.
    EOSSTS ReadRegionElement(const OsXmlNode& a_region)
    {
        std::string last;
        for (OsXmlNode one = a_region.GetFirstChild(); one; one = one.Next()) {
            const bool isNumber = std::ranges::count(g_drvRegionElements, one.Name()) != 0;
            last = isNumber ? one.Name() : last;
            const EOSSTS status =
                isNumber                ? ReadNumberElement(one, last)
                : one.Name() != "range" ? OS_STS_SUCCESS
                : last.empty()          ? FailWithReason("badvalue",
                                                         "Must set the region values first before the range")
                                        : ReadLimits(one, std::exchange(last, "") + ".", 0);
            if (status != OS_STS_SUCCESS) {
                return status;
            }
        }
        const auto count = [this](const char* a_suffix) {
            return std::ranges::count_if(g_drvRegionElements, [&](const std::string& a_name) {
                return HasNumber(a_name + a_suffix);
            });
        };
        const size_t all = g_drvRegionElements.size();
        const size_t ranges = count(".rangemin");
        m_set.type |= ranges == all ? DRV_SET_REGIONRANGES : 0U;
        return AddTypeIfComplete(
            DRV_SET_ID | DRV_SET_REGION,
            count("") == static_cast<long>(all) && (ranges == all || ranges == 0), "badvalue",
            "Missing argument(s) <imageoffsetx>, <imageoffsety>, <imagewidth>, "
            "<imageheight>, <imageskewangle> or <range> subcommands for <region> "
            "subcommand");
    }

    EOSSTS ReadWindowListElement(const OsXmlNode& a_list)
    {
        for (const std::string& window : GetValueTexts(a_list)) {
            if (DbGetSetting(DB_ID_WINDOWBIN).FindValueNames(window) == nullptr) {
                return FailWithReason("badvalue", window.c_str());
            }
            m_set.list.push_back(window);
        }
        return AddTypeIfComplete(DRV_SET_LIST, !m_set.list.empty(), "fail",
                                 "The <value> argument is required for <list> subcommand");
    }
    EOSSTS ReadProfileitemElement(const OsXmlNode& a_item)
    {
        if (const OsXmlNode value = a_item.GetLastChild("value")) {
            m_set.type |= DRV_SET_ID;
            m_set.value = value.Text();
        }
        return AddTypeIfComplete(DRV_SET_PROFILEITEM, m_set.type == DRV_SET_ID, "fail",
                                 "The <value> argument is required for <profileitem> subcommand");
    }

    static std::vector<std::string> GetValueTexts(const OsXmlNode& a_list)
    {
        std::vector<std::string> values;
        for (OsXmlNode one = a_list.GetFirstChild(); one; one = one.Next()) {
            if (one.Name() == "value") {
                values.push_back(one.Text());
            }
        }
        return values;
    }

    bool HasNumber(std::string_view a_name) const { return m_set.numbers.contains(a_name); }
    EOSSTS ReadNumberElement(const OsXmlNode& a_number, const std::string& a_name)
    {
        const std::string text = a_number.Text();
        const std::optional<int> number = OsStrToNumber<int>(text);
        m_set.numbers[a_name] = number.value_or(0);
        return number ? OS_STS_SUCCESS : FailWithReason("badvalue", text.c_str());
    }
    // Copies the numbers from the child elements a_names of a_parent to m_set.numbers. The keys
    // there are the names of the elements, preceded by a_namePrefix.
    EOSSTS ReadNumberElements(const OsXmlNode& a_parent, const std::string& a_namePrefix,
                              std::initializer_list<std::string_view> a_names)
    {
        for (OsXmlNode one = a_parent.GetFirstChild(); one; one = one.Next()) {
            const bool isNumber = std::ranges::count(a_names, one.Name()) != 0;
            if (isNumber &&
                ReadNumberElement(one, a_namePrefix + std::string(one.Name())) != OS_STS_SUCCESS) {
                return OS_STS_FAILED;
            }
        }
        return OS_STS_SUCCESS;
    }
    EOSSTS ReadLimits(const OsXmlNode& a_range, const std::string& a_namePrefix,
                      unsigned a_typeFlags)
    {
        const EOSSTS status =
            ReadNumberElements(a_range, a_namePrefix, {"rangemin", "rangemax", "rangestep"});
        return status != OS_STS_SUCCESS
                   ? status
                   : AddTypeIfComplete(
                         a_typeFlags,
                         HasNumber(a_namePrefix + "rangemin") &&
                             HasNumber(a_namePrefix + "rangemax") &&
                             HasNumber(a_namePrefix + "rangestep"),
                         "badvalue",
                         "Missing argument(s) <rangemin>, <rangemax> or <rangestep> for "
                         "<range> subcommand");
    }

    EOSSTS FailWithReason(const char* a_status, const char* a_reason)
    {
        OS_LOG_SEVERE("%s...<%s>", a_reason, m_set.id.c_str());
        return WriteReply(a_status);
    }
    EOSSTS AddTypeIfComplete(unsigned a_typeFlags, bool a_isComplete, const char* a_failStatus,
                             const char* a_reason)
    {
        if (!a_isComplete) {
            return FailWithReason(a_failStatus, a_reason);
        }
        m_set.type |= a_typeFlags;
        return OS_STS_SUCCESS;
    }

    // ---- Applying a <set>

    // Applies the <set> command whose content is in m_set. Returns the status for the reply.
    const char* ApplySet()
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
        const int size = m_set.GetNumberOrZero("datasize");
        if (size == 0) {
            OS_LOG_ERROR("Must specify file size...");
            return "badvalue";
        }
        return m_database.GetProfiles().SetCurrent(m_set.id.c_str(), m_set.fileName.c_str(),
                                                   size) == DB_STS_SUCCESS
                   ? "success"
                   : "fail";
    }

    // Reads a file with values that override settings (COverride), and deletes the file.
    const char* SetOverride()
    {
        const int size = m_set.GetNumberOrZero("datasize");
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
            m_database.GetProfiles().SetCurrent(m_set.value.c_str()) != DB_STS_SUCCESS) {
            OS_LOG_ERROR("can't set <%s> to <%s>...", m_set.id.c_str(), m_set.value.c_str());
            return WriteReply("fail");
        }
        const std::string profiles = m_database.GetProfiles().ReportProfileList();
        return WriteReportsReply("success", [&](CDrvReports& a_reports) {
            if (profiles.empty()) {
                return true;
            }
            m_database.GetXmlTask()->AddPassThrough(profiles.data(), profiles.size(), 0);
            return a_reports.AddSettingsMarkedAsChanged({.isOnlyCurrentCamera = true});
        });
    }

    DrvSetRecord m_set;
    std::optional<CDbStateScope> m_setmanyState; // set while a <setmany> is executed
};

static constexpr DrvCommand s_commands[] = {
    {.name = "set",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvCallHandler<&DrvSetCommands::ExitSet>,
     .about = "Changes a setting.",
     .example = "<id>contrast</id><valuecurrent>20</valuecurrent>"},
    {.name = "setmany",
     .states = DRV_IN_INITIALIZED,
     .enter = DrvCallHandler<&DrvSetCommands::EnterSetmany>,
     .exit = DrvCallHandler<&DrvSetCommands::ExitSetmany>,
     .undo = DrvCallHandler<&DrvSetCommands::UndoSetmany>,
     .about = "Changes several settings. If one of them can't be changed, the status is "
              "`badvalue`, and none of them changes.",
     .example = "<set><id>contrast</id><valuecurrent>20</valuecurrent></set>"
                "<set><id>documenttype</id><valuecurrent>photo</valuecurrent></set>"},
};
constexpr DrvCommandGroup g_drvSetCommands = DrvCreateCommandGroup<DrvSetCommands, s_commands>();
