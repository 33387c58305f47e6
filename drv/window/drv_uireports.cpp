// CDrvUiReports: reports about settings. For the other reports, see drv_uireportsbeside.cpp.

#include "drv/window/drv_uireports.h"

#include <optional>

#include "db/core/db_cdatabase.h"
#include "drv/drv_cdrvreports.h"
#include "os/document/os_cosxmltask.h"
#include "os/document/os_xmlelement.h"

// The full reports and the reports of changes share these element names.
static constexpr const char* s_values = "reportvalues";
static constexpr const char* s_accesses = "reportaccesses";

// ---- XML elements

// Returns the XML elements that the function a_write adds to a task. Returns "" on errors.
template <class Function>
static std::string CreateElements(Function a_write)
{
    // COsXmlTask writes whole tasks, so the elements are wrapped in a temporary task whose own
    // tags are removed again below.
    COsXmlTask text(nullptr, 0, true);
    text.StartTask(0, 0, nullptr);
    a_write(text);
    text.FinalizeTask();
    // An error discards everything, so callers that join several reports never append a
    // half-written element.
    if (text.IsError(false)) {
        return {};
    }
    const OsXmlReply task(text.GetTaskBuffer());
    return std::string(task.body.substr(1)); // without the line break after the start tag
}

// Keeps the start and end tags paired. a_addContent runs between them and must write to the same
// document.
template <class Function>
static void AddElement(COsXmlTask& a_document, const char* a_name, Function a_addContent)
{
    a_document.StartCommand(a_name, 1);
    a_addContent();
    a_document.FinalizeCommand(a_name);
}

// Requires a lookup record. This is why ForEachSetting and IsSettingToReport filter out settings
// that have none.
static const char* GetSettingKeyword(const DbSetting& a_setting)
{
    return a_setting->GetLookupRecord()->lexicon;
}

// Calls a_function for each setting in a_ids that exists for the current camera or for the whole
// scanner.
template <class Ids, class Function>
static void ForEachSetting(const Ids& a_ids, Function a_function)
{
    // Starts after DB_ID_UNDEFINED, because RegisterSettingsToReport sets that bit for keywords it
    // doesn't know. The settings are visited in the order of their IDs, not in the order in which
    // they were registered.
    for (int id = DB_ID_UNDEFINED + 1; id < DB_ID_LAST; ++id) {
        // IDs that aren't selected get an empty DbSetting, which the check below skips, so only
        // requested settings are looked up.
        const DbSetting setting = a_ids[id] ? DbGetSetting(id) : DbSetting();
        if (setting && setting->GetLookupRecord() != nullptr) {
            a_function(setting);
        }
    }
}

// ---- Values

namespace {
struct ValueTexts {
    std::string word;
    std::string text; // the text for users
};
} // namespace

// Returns the keyword and the user text of the current value, depending on the container type.
// Only a value from a list can fail, namely when it has no names. Strings and numbers from a range
// always give a result.
static std::optional<ValueTexts> Read(CDatabase& a_database, const DbSetting& a_setting)
{
    const EDBCONTAINERTYPE container = a_setting->GetContainerType();
    if (container == DB_CONTAINERTYPE_STRING) {
        const std::string text = a_setting.GetString();
        return ValueTexts{text, text};
    }
    const int value = a_setting.GetNumber();
    // A number has no keyword, so its digits take that place. For the value 200, the label is
    // searched under the setting's name followed by "_RANGE_200", and "200" is passed along with
    // it.
    if (container == DB_CONTAINERTYPE_RANGE) {
        const std::string digits = std::to_string(value);
        const std::string label = a_setting->GetLookupRecord()->name + ("_RANGE_" + digits);
        return ValueTexts{digits, a_database.LabelGet(label.c_str(), digits.c_str())};
    }
    if (const DbValueNames* const word = a_setting.FindValueNames(value)) {
        return ValueTexts{word->lexicon, word->label};
    }
    OS_LOG_SEVERE("LookupDbEnum failed for %s", GetSettingKeyword(a_setting));
    // This is an empty optional, not a pair of empty texts. AddSettingWithValue can thus leave the
    // setting out.
    return {};
}

// Strings and user texts are free text and go through AddArgumentSafe. The words of other
// container types are keywords or digits and go through AddArgumentCheck.
static void AddValue(COsXmlTask& a_document, const DbSetting& a_setting, const ValueTexts& a_value)
{
    if (a_setting->GetContainerType() == DB_CONTAINERTYPE_STRING) {
        a_document.AddArgumentSafe("value", a_value.word.c_str());
    } else {
        a_document.AddArgumentCheck("value", a_value.word.c_str());
    }
    a_document.AddArgumentSafe("text", a_value.text.c_str());
}

// Adds the selected values of a setting for which users can select several values.
static void AddSelectedValues(COsXmlTask& a_document, const DbSetting& a_setting)
{
    a_document.StartCommand("enum", 2);
    // Held for the whole loop, so that the list can't change under g_dbLock while its values are
    // being read.
    const OsGuard guard(g_dbLock);
    for (const int value : a_setting.GetValueList()) {
        // Values without names are left out silently. The caller still reports success, even if
        // the enum element stays empty.
        if (const DbValueNames* const word = a_setting.FindValueNames(value)) {
            a_document.AddArgumentCheck("value", word->lexicon);
        }
    }
    a_document.FinalizeCommand("enum");
}

// Adds a setting with its value. Returns false and adds nothing if there is no keyword for the
// value.
static bool AddSettingWithValue(CDatabase& a_database, COsXmlTask& a_document,
                                const DbSetting& a_setting)
{
    if (a_setting.IsSelectionList()) {
        a_document.AddArgument("id", GetSettingKeyword(a_setting));
        AddSelectedValues(a_document, a_setting);
        return true;
    }
    // The value is read before the ID is written. Otherwise a failure would leave an ID without a
    // value in the document.
    const std::optional<ValueTexts> value = Read(a_database, a_setting);
    if (value) {
        a_document.AddArgument("id", GetSettingKeyword(a_setting));
        AddValue(a_document, a_setting, *value);
    }
    return value.has_value();
}

std::string CDrvUiReports::ReportValues(const Ids& a_ids)
{
    // The scope object has to live until the return, because the settings are read inside the
    // callbacks, which CreateElements runs before it returns.
    const CDbStateScope report(DB_STATE_UIREPORT);
    return CreateElements([&](COsXmlTask& a_document) {
        AddElement(a_document, s_values, [&] {
            ForEachSetting(a_ids, [&](const DbSetting& a_setting) {
                AddSettingWithValue(m_database, a_document, a_setting);
            });
        });
    });
}

std::string CDrvUiReports::ReportValueChanges()
{
    const CDbStateScope report(DB_STATE_UIREPORT);
    return ReportChangedSettings(
        DB_NOTIFY_VALUE, [this](COsXmlTask& a_document, const DbSetting& a_setting) {
            // Each changed setting gets its own element, while ReportValues puts all settings into
            // one. If the value has no keyword, the element stays empty.
            AddElement(a_document, s_values,
                       [&] { AddSettingWithValue(m_database, a_document, a_setting); });
        });
}

std::string CDrvUiReports::ReportValue(const DbSetting& a_setting)
{
    const CDbStateScope report(DB_STATE_UIREPORT);
    return CreateElements([&](COsXmlTask& a_document) {
        AddElement(a_document, s_values,
                   [&] { AddSettingWithValue(m_database, a_document, a_setting); });
    });
}

bool CDrvUiReports::ReportValuesForSettings(const std::vector<std::string>& a_keywords,
                                            std::string* a_report)
{
    const CDbStateScope report(DB_STATE_UIREPORT);
    // Keywords are searched in the current window only, so the values belong to the camera window
    // that is selected now.
    const EDBBIN bin = DbGetBin(m_database.GetWindowBin());
    bool isWhole = true;
    *a_report = CreateElements([&](COsXmlTask& a_document) {
        AddElement(a_document, s_values, [&] {
            for (const std::string& word : a_keywords) {
                const DbSetting setting = m_database.FindFromName(bin, word.c_str());
                // An unknown keyword is only logged. It doesn't make the result false; only a
                // value without a keyword does.
                if (!setting) {
                    OS_LOG_ERROR("GetValues unable to find %s", word.c_str());
                } else {
                    // AddSettingWithValue must stay on the left of &&. On the right, it would no
                    // longer be called after the first failure, and the remaining settings would
                    // be missing from the report.
                    isWhole = AddSettingWithValue(m_database, a_document, setting) && isWhole;
                }
            }
        });
    });
    return isWhole;
}

// Uses neither the registered settings nor other changeable members of this object, and doesn't
// enter DB_STATE_UIREPORT as the other value reports do. Keep it that way, since it may be called
// from other threads.
std::string CDrvUiReports::ReportCalibratedMagnification()
{
    return CreateElements([&](COsXmlTask& a_document) {
        AddElement(a_document, s_values, [&] {
            for (const EDBID id : {DB_ID_MAGNIFICATIONFRONTX, DB_ID_MAGNIFICATIONFRONTY,
                                   DB_ID_MAGNIFICATIONREARX, DB_ID_MAGNIFICATIONREARY}) {
                if (const DbSetting setting = DbGetSetting(id)) {
                    AddSettingWithValue(m_database, a_document, setting);
                }
            }
        });
    });
}

std::string CDrvUiReports::ReportValuesForAllCameras(EDBID a_settingId)
{
    const CDbStateScope report(DB_STATE_UIREPORT);
    const DbLookup2* const record = m_database.LookupEdbid(a_settingId);
    if (record == nullptr || !m_database.IsIdSupported(a_settingId)) {
        return {};
    }
    return CreateElements([&](COsXmlTask& a_document) {
        AddElement(a_document, "reportallcamerawindowvalues", [&] {
            a_document.AddArgument("id", record->lexicon);
            for (const EDBBIN bin : {DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR, DB_BIN_COLOR_FRONT,
                                     DB_BIN_COLOR_REAR}) {
                // The ID is written once, followed by a group of camera type, window type, value
                // and text for each camera that has the setting. DB_BIN_COLOR_REAR, for example,
                // gives "rear" and "color".
                if (const DbSetting setting = DbGetSetting(a_settingId, bin)) {
                    a_document.AddArgument("cameratype", DbIsRearBin(bin) ? "rear" : "front");
                    a_document.AddArgument("windowtype", DbIsColorBin(bin) ? "color" : "bitonal");
                    // A value without a keyword is written as empty texts, so that each group
                    // keeps its four arguments.
                    AddValue(a_document, setting, Read(m_database, setting).value_or(ValueTexts()));
                }
            }
        });
    });
}

// ---- Possible values, and access

static void AddConstraint(CDatabase& a_database, COsXmlTask& a_document, const DbSetting& a_setting,
                          DbLimits a_limits)
{
    // Indexed by the container type, so the order must match the numeric values of
    // EDBCONTAINERTYPE.
    static constexpr const char* s_reports[] = {"", "reportrange", "reportenum", "reportstring"};
    const EDBCONTAINERTYPE container = a_setting->GetContainerType();
    AddElement(a_document, s_reports[container], [&] {
        a_document.AddArgument("id", GetSettingKeyword(a_setting));
        CDrvReports reports(a_database, a_document);
        if (container == DB_CONTAINERTYPE_ENUM) {
            // In a selection list, the current values are those that the user has selected (see
            // AddSelectedValues). The choices therefore come from the default values.
            reports.AddValueList(a_setting, a_setting.IsSelectionList() ? DbValueKind::DEFAULT
                                                                        : DbValueKind::CURRENT);
        } else if (container == DB_CONTAINERTYPE_RANGE) {
            // The limits come from the caller, because ReportConstraints may replace the maximum.
            reports.AddLimits(a_limits);
        } else {
            a_document.AddArgument("stringmaxlength", a_setting->GetSizetMaxString());
        }
    });
}

std::string CDrvUiReports::ReportConstraints(const Ids& a_ids)
{
    return CreateElements([&](COsXmlTask& a_document) {
        ForEachSetting(a_ids, [&](const DbSetting& a_setting) {
            DbLimits limits = a_setting.GetLimits();
            if (a_setting->GetId() == DB_ID_FRAMEHEIGHT) { // the sheet limits the height
                // Replaces the maximum in the local variable without comparing the two. If the
                // setting allows 14000 and the sheet height is 11000, the report says 11000.
                limits.max = DbGetSetting(DB_ID_PHYSICALHEIGHTADJUST).GetNumber();
            }
            AddConstraint(m_database, a_document, a_setting, limits);
        });
    });
}

std::string CDrvUiReports::ReportConstraintChanges()
{
    return ReportChangedSettings(
        DB_NOTIFY_CONSTRAINT, [this](COsXmlTask& a_document, const DbSetting& a_setting) {
            AddConstraint(m_database, a_document, a_setting, a_setting.GetLimits());
        });
}

static void AddAccess(COsXmlTask& a_document, const DbSetting& a_setting)
{
    a_document.AddArgument("id", GetSettingKeyword(a_setting));
    a_document.AddArgument("access", CDatabase::GetAccessTag(a_setting.GetAccess()));
}

std::string CDrvUiReports::ReportAccesses(const Ids& a_ids)
{
    return CreateElements([&](COsXmlTask& a_document) {
        AddElement(a_document, s_accesses, [&] {
            ForEachSetting(a_ids,
                           [&](const DbSetting& a_setting) { AddAccess(a_document, a_setting); });
        });
    });
}

std::string CDrvUiReports::ReportAccessChanges()
{
    return ReportChangedSettings(
        DB_NOTIFY_ACCESS, [](COsXmlTask& a_document, const DbSetting& a_setting) {
            AddElement(a_document, s_accesses, [&] { AddAccess(a_document, a_setting); });
        });
}

// ---- Selection of settings

void CDrvUiReports::RegisterSettingsToReport(const std::vector<std::string>& a_keywords)
{
    // A new registration replaces the previous one completely. The unknown keywords must be
    // cleared too, because ReportUnknownSettingKeywords would otherwise prefer the old ones to
    // those registered here.
    m_registeredKeywords.clear();
    m_registeredIds.reset();
    m_unknownKeywords.clear();
    m_areProfilesChanged = true;
    for (const std::string& word : a_keywords) {
        const DbLookup2* const record = m_database.LookupLexicon(word.c_str());
        // Unknown keywords are kept with DB_ID_UNDEFINED, so that ReportUnknownSettingKeywords can
        // name them later.
        m_registeredKeywords.emplace_back(word, record == nullptr ? DB_ID_UNDEFINED : record->id);
        m_registeredIds.set(m_registeredKeywords.back().second);
    }
}

bool CDrvUiReports::IsSettingToReport(const DbSetting& a_setting)
{
    const EDBBIN bin = a_setting->GetBin();
    // A setting must be registered, have a lookup record, which the functions that write it need
    // for the keyword, and belong to the whole scanner or to the current window.
    return a_setting && m_registeredIds[a_setting->GetId()] &&
           a_setting->GetLookupRecord() != nullptr &&
           (bin == DB_BIN_MACHINE || bin == DbGetBin(m_database.GetWindowBin()));
}

// Reports changed settings, each in a separate element. If a setting has changed in several
// windows, only its value in the current window is reported.
template <class Function>
std::string CDrvUiReports::ReportChangedSettings(EDBNOTIFY a_changeKind, Function a_addSetting)
{
    return CreateElements([&](COsXmlTask& a_document) {
        Ids told;
        for (DbSetting setting = m_database.NotifyGetFirst(a_changeKind); setting;
             setting = m_database.NotifyGetNext(a_changeKind, setting)) {
            // An ID is marked only once it is reported. A change in another window therefore
            // doesn't hide a later entry for the current window.
            if (!told[setting->GetId()] && IsSettingToReport(setting)) {
                told.set(setting->GetId());
                a_addSetting(a_document, DbGetSetting(setting->GetId()));
            }
        }
    });
}

std::string CDrvUiReports::ReportUnknownSettingKeywords(const std::vector<std::string>& a_keywords)
{
    // Without keywords the result is "", not an empty element.
    return a_keywords.empty() ? std::string() : CreateElements([&](COsXmlTask& a_document) {
        AddElement(a_document, "reportundefines", [&] {
            for (const std::string& word : a_keywords) {
                a_document.AddArgumentCheck("id", word.c_str());
            }
        });
    });
}

std::string CDrvUiReports::ReportUnknownSettingKeywords()
{
    if (!m_unknownKeywords.empty()) {
        return ReportUnknownSettingKeywords(m_unknownKeywords);
    }
    std::vector<std::string> unknown;
    for (const auto& [word, id] : m_registeredKeywords) {
        // A keyword can be unknown in two ways: it has no lookup record, or the record exists but
        // DbGetSetting finds no setting. The second is checked anew in each call, so the result
        // can change without a new registration.
        if (id == DB_ID_UNDEFINED || !DbGetSetting(id)) {
            unknown.push_back(word);
        }
    }
    return ReportUnknownSettingKeywords(unknown);
}

// ---- Complete reports

std::string CDrvUiReports::CreateFullReportForSettings(const std::vector<std::string>& a_keywords)
{
    const EDBBIN bin = DbGetBin(m_database.GetWindowBin());
    Ids ids;
    // The list must be complete before CreateFullReport runs, because that calls
    // ReportUnknownSettingKeywords. If all keywords are found, the list stays empty and the
    // unknown registered keywords are reported instead.
    m_unknownKeywords.clear();
    for (const std::string& word : a_keywords) {
        if (const DbSetting setting = m_database.FindFromName(bin, word.c_str())) {
            ids.set(setting->GetId());
        } else {
            m_unknownKeywords.push_back(word);
        }
    }
    return CreateFullReport(ids);
}

std::string CDrvUiReports::CreateFullReport(const Ids& a_ids)
{
    // The order of the operands fixes the order of the text, but C++ doesn't fix the order in
    // which the functions are called. None of them may rely on another having run before.
    std::string all = ReportImageAreasOfCamera(a_ids) + ReportUnknownSettingKeywords() +
                      ReportConstraints(a_ids) + ReportProfiles() + ReportValues(a_ids) +
                      ReportAccesses(a_ids);
    if (a_ids[DB_ID_LOG]) {
        all += ReportSelectedLog();
    }
    all += ReportDebugSettings();
    // Depends on whether anything has been registered, not on a_ids. A report for a few keywords
    // therefore contains these values too.
    if (!m_registeredKeywords.empty()) {
        for (const EDBID id : ms_reportedForAllCameras) {
            all += ReportValuesForAllCameras(id);
        }
    }
    return all + ReportCameraWindowList();
}

std::string CDrvUiReports::ReportCameraWindowList()
{
    bool isWhole = false;
    const std::string list = CreateElements([&](COsXmlTask& a_document) {
        // CreateElements returns only the text, so the success of the list is passed out through
        // isWhole. An incomplete list is dropped below.
        isWhole = CDrvReports(m_database, a_document).AddCameraWindowList();
    });
    return isWhole ? list : std::string();
}
