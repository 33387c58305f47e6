// CDrvUiReports: reports about settings. For the other reports, see drv_uireportsbeside.cpp.

#include "drv/window/drv_uireports.h"

#include <optional>

#include "db/core/db_cdatabase.h"
#include "drv/drv_cdrvreports.h"
#include "os/document/os_cosxmltask.h"
#include "os/document/os_xmlelement.h"

static constexpr const char* s_values = "reportvalues";
static constexpr const char* s_accesses = "reportaccesses";

// ---- XML elements

// Returns the XML elements that the function a_write adds to a task. Returns "" on errors.
template <class Function>
static std::string Written(Function a_write)
{
    COsXmlTask text(nullptr, 0, true);
    text.StartTask(0, 0, nullptr);
    a_write(text);
    text.FinalizeTask();
    if (text.IsError(false)) {
        return {};
    }
    const OsXmlReply task(text.GetTaskBuffer());
    return std::string(task.body.substr(1)); // without the line break after the start tag
}

template <class Function>
static void AddElement(COsXmlTask& a_text, const char* a_name, Function a_fill)
{
    a_text.StartCommand(a_name, 1);
    a_fill();
    a_text.FinalizeCommand(a_name);
}

static const char* WordOf(const DbSetting& a_setting) { return a_setting->GetLookup()->lexicon; }

// Calls a_function for each setting in a_ids that exists for the current camera or for the whole
// scanner.
template <class Ids, class Function>
static void Visit(const Ids& a_ids, Function a_function)
{
    for (int id = DB_ID_UNDEFINED + 1; id < DB_ID_LAST; ++id) {
        const DbSetting setting = a_ids[id] ? DbAt(id) : DbSetting();
        if (setting && setting->GetLookup() != nullptr) {
            a_function(setting);
        }
    }
}

// ---- Values

namespace {
struct Texts {
    std::string word;
    std::string text; // the text for users
};
} // namespace

static std::optional<Texts> Read(CDatabase& a_database, const DbSetting& a_setting)
{
    const EDBCONTAINERTYPE container = a_setting->GetContainerType();
    if (container == DB_CONTAINERTYPE_STRING) {
        const std::string text = a_setting.Text();
        return Texts{text, text};
    }
    const int value = a_setting.Number();
    if (container == DB_CONTAINERTYPE_RANGE) {
        const std::string digits = std::to_string(value);
        const std::string label = a_setting->GetLookup()->name + ("_RANGE_" + digits);
        return Texts{digits, a_database.LabelGet(label.c_str(), digits.c_str())};
    }
    if (const DbLookupEnum* const word = a_setting.Word(value)) {
        return Texts{word->lexicon, word->label};
    }
    OS_LOG_SEVERE("LookupDbEnum failed for %s", WordOf(a_setting));
    return {};
}

static void AddValue(COsXmlTask& a_text, const DbSetting& a_setting, const Texts& a_value)
{
    if (a_setting->GetContainerType() == DB_CONTAINERTYPE_STRING) {
        a_text.AddArgumentSafe("value", a_value.word.c_str());
    } else {
        a_text.AddArgumentCheck("value", a_value.word.c_str());
    }
    a_text.AddArgumentSafe("text", a_value.text.c_str());
}

// Adds the selected values of a setting with which users can select several values.
static void AddSelection(COsXmlTask& a_text, const DbSetting& a_setting)
{
    a_text.StartCommand("enum", 2);
    const OsGuard guard(g_dbLock);
    for (const int value : a_setting.List()) {
        if (const DbLookupEnum* const word = a_setting.Word(value)) {
            a_text.AddArgumentCheck("value", word->lexicon);
        }
    }
    a_text.FinalizeCommand("enum");
}

// Adds a setting with its value. Returns false and adds nothing if there is no keyword for the
// value.
static bool AddNamedValue(CDatabase& a_database, COsXmlTask& a_text, const DbSetting& a_setting)
{
    if (a_setting.IsSelection()) {
        a_text.AddArgument("id", WordOf(a_setting));
        AddSelection(a_text, a_setting);
        return true;
    }
    const std::optional<Texts> value = Read(a_database, a_setting);
    if (value) {
        a_text.AddArgument("id", WordOf(a_setting));
        AddValue(a_text, a_setting, *value);
    }
    return value.has_value();
}

std::string CDrvUiReports::Values(const Ids& a_ids)
{
    const CDbDoing report(DB_STATE_UIREPORT);
    return Written([&](COsXmlTask& a_text) {
        AddElement(a_text, s_values, [&] {
            Visit(a_ids, [&](const DbSetting& a_setting) {
                AddNamedValue(m_database, a_text, a_setting);
            });
        });
    });
}

std::string CDrvUiReports::ValueChanges()
{
    const CDbDoing report(DB_STATE_UIREPORT);
    return Changed(DB_NOTIFY_VALUE, [this](COsXmlTask& a_text, const DbSetting& a_setting) {
        AddElement(a_text, s_values, [&] { AddNamedValue(m_database, a_text, a_setting); });
    });
}

std::string CDrvUiReports::Value(const DbSetting& a_setting)
{
    const CDbDoing report(DB_STATE_UIREPORT);
    return Written([&](COsXmlTask& a_text) {
        AddElement(a_text, s_values, [&] { AddNamedValue(m_database, a_text, a_setting); });
    });
}

bool CDrvUiReports::ValuesOf(const std::vector<std::string>& a_words, std::string* a_report)
{
    const CDbDoing report(DB_STATE_UIREPORT);
    const EDBBIN bin = DbBinOf(m_database.GetWindowBin());
    bool isWhole = true;
    *a_report = Written([&](COsXmlTask& a_text) {
        AddElement(a_text, s_values, [&] {
            for (const std::string& word : a_words) {
                const DbSetting setting = m_database.FindFromName(bin, word.c_str());
                if (!setting) {
                    OS_LOG_ERROR("GetValues unable to find %s", word.c_str());
                } else {
                    isWhole = AddNamedValue(m_database, a_text, setting) && isWhole;
                }
            }
        });
    });
    return isWhole;
}

std::string CDrvUiReports::Magnification()
{
    return Written([&](COsXmlTask& a_text) {
        AddElement(a_text, s_values, [&] {
            for (const EDBID id : {DB_ID_MAGNIFICATIONFRONTX, DB_ID_MAGNIFICATIONFRONTY,
                                   DB_ID_MAGNIFICATIONREARX, DB_ID_MAGNIFICATIONREARY}) {
                if (const DbSetting setting = DbAt(id)) {
                    AddNamedValue(m_database, a_text, setting);
                }
            }
        });
    });
}

std::string CDrvUiReports::AllCameras(EDBID a_id)
{
    const CDbDoing report(DB_STATE_UIREPORT);
    const DbLookup2* const record = m_database.LookupEdbid(a_id);
    if (record == nullptr || !m_database.IsIdSupported(a_id)) {
        return {};
    }
    return Written([&](COsXmlTask& a_text) {
        AddElement(a_text, "reportallcamerawindowvalues", [&] {
            a_text.AddArgument("id", record->lexicon);
            for (const EDBBIN bin : {DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR, DB_BIN_COLOR_FRONT,
                                     DB_BIN_COLOR_REAR}) {
                if (const DbSetting setting = DbAt(a_id, bin)) {
                    a_text.AddArgument("cameratype", DbIsRearBin(bin) ? "rear" : "front");
                    a_text.AddArgument("windowtype", DbIsColorBin(bin) ? "color" : "bitonal");
                    AddValue(a_text, setting, Read(m_database, setting).value_or(Texts()));
                }
            }
        });
    });
}

// ---- Possible values, and access

static void AddConstraint(CDatabase& a_database, COsXmlTask& a_text, const DbSetting& a_setting,
                          DbLimits a_limits)
{
    static constexpr const char* s_reports[] = {"", "reportrange", "reportenum", "reportstring"};
    const EDBCONTAINERTYPE container = a_setting->GetContainerType();
    AddElement(a_text, s_reports[container], [&] {
        a_text.AddArgument("id", WordOf(a_setting));
        CDrvReports reports(a_database, a_text);
        if (container == DB_CONTAINERTYPE_ENUM) {
            reports.AddList(a_setting, a_setting.IsSelection() ? DbOf::DEFAULT : DbOf::NOW);
        } else if (container == DB_CONTAINERTYPE_RANGE) {
            reports.AddLimits(a_limits);
        } else {
            a_text.AddArgument("stringmaxlength", a_setting->GetSizetMaxString());
        }
    });
}

std::string CDrvUiReports::Constraints(const Ids& a_ids)
{
    return Written([&](COsXmlTask& a_text) {
        Visit(a_ids, [&](const DbSetting& a_setting) {
            DbLimits limits = a_setting.Limits();
            if (a_setting->GetId() == DB_ID_FRAMEHEIGHT) { // the sheet limits the height
                limits.max = DbAt(DB_ID_PHYSICALHEIGHTADJUST).Number();
            }
            AddConstraint(m_database, a_text, a_setting, limits);
        });
    });
}

std::string CDrvUiReports::ConstraintChanges()
{
    return Changed(DB_NOTIFY_CONSTRAINT, [this](COsXmlTask& a_text, const DbSetting& a_setting) {
        AddConstraint(m_database, a_text, a_setting, a_setting.Limits());
    });
}

static void AddAccess(COsXmlTask& a_text, const DbSetting& a_setting)
{
    a_text.AddArgument("id", WordOf(a_setting));
    a_text.AddArgument("access", CDatabase::GetAccessTag(a_setting.Access()));
}

std::string CDrvUiReports::Accesses(const Ids& a_ids)
{
    return Written([&](COsXmlTask& a_text) {
        AddElement(a_text, s_accesses, [&] {
            Visit(a_ids, [&](const DbSetting& a_setting) { AddAccess(a_text, a_setting); });
        });
    });
}

std::string CDrvUiReports::AccessChanges()
{
    return Changed(DB_NOTIFY_ACCESS, [](COsXmlTask& a_text, const DbSetting& a_setting) {
        AddElement(a_text, s_accesses, [&] { AddAccess(a_text, a_setting); });
    });
}

// ---- Selection of settings

void CDrvUiReports::Register(const std::vector<std::string>& a_words)
{
    m_words.clear();
    m_ids.reset();
    m_unknown.clear();
    m_areProfilesChanged = true;
    for (const std::string& word : a_words) {
        const DbLookup2* const record = m_database.LookupLexicon(word.c_str());
        m_words.emplace_back(word, record == nullptr ? DB_ID_UNDEFINED : record->id);
        m_ids.set(m_words.back().second);
    }
}

bool CDrvUiReports::IsShown(const DbSetting& a_setting)
{
    const EDBBIN bin = a_setting->GetBin();
    return a_setting && m_ids[a_setting->GetId()] && a_setting->GetLookup() != nullptr &&
           (bin == DB_BIN_MACHINE || bin == DbBinOf(m_database.GetWindowBin()));
}

// Reports changed settings, each in a separate element. If a setting has changed in several
// windows, only its value in the current window is reported.
template <class Function>
std::string CDrvUiReports::Changed(EDBNOTIFY a_kind, Function a_add)
{
    return Written([&](COsXmlTask& a_text) {
        Ids told;
        for (DbSetting setting = m_database.NotifyGetFirst(a_kind); setting;
             setting = m_database.NotifyGetNext(a_kind, setting)) {
            if (!told[setting->GetId()] && IsShown(setting)) {
                told.set(setting->GetId());
                a_add(a_text, DbAt(setting->GetId()));
            }
        }
    });
}

std::string CDrvUiReports::Undefined(const std::vector<std::string>& a_words)
{
    return a_words.empty() ? std::string() : Written([&](COsXmlTask& a_text) {
        AddElement(a_text, "reportundefines", [&] {
            for (const std::string& word : a_words) {
                a_text.AddArgumentCheck("id", word.c_str());
            }
        });
    });
}

std::string CDrvUiReports::Undefined()
{
    if (!m_unknown.empty()) {
        return Undefined(m_unknown);
    }
    std::vector<std::string> unknown;
    for (const auto& [word, id] : m_words) {
        if (id == DB_ID_UNDEFINED || !DbAt(id)) {
            unknown.push_back(word);
        }
    }
    return Undefined(unknown);
}

// ---- Complete reports

std::string CDrvUiReports::AllOf(const std::vector<std::string>& a_words)
{
    const EDBBIN bin = DbBinOf(m_database.GetWindowBin());
    Ids ids;
    m_unknown.clear();
    for (const std::string& word : a_words) {
        if (const DbSetting setting = m_database.FindFromName(bin, word.c_str())) {
            ids.set(setting->GetId());
        } else {
            m_unknown.push_back(word);
        }
    }
    return All(ids);
}

std::string CDrvUiReports::All(const Ids& a_ids)
{
    std::string all = Windows(a_ids) + Undefined() + Constraints(a_ids) + Profiles() +
                      Values(a_ids) + Accesses(a_ids);
    if (a_ids[DB_ID_LOG]) {
        all += Log();
    }
    all += Debug();
    if (!m_words.empty()) {
        for (const EDBID id : ms_ofAllCameras) {
            all += AllCameras(id);
        }
    }
    return all + WindowList();
}

std::string CDrvUiReports::WindowList()
{
    bool isWhole = false;
    const std::string list = Written(
        [&](COsXmlTask& a_text) { isWhole = CDrvReports(m_database, a_text).AddWindowList(); });
    return isWhole ? list : std::string();
}
