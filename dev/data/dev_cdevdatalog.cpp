// Writes logs about a scanner. A table specifies which facts each layout contains, and how they are
// written.

#include "dev/data/dev_cdevdatalog.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <optional>
#include <vector>

#include "db/core/db_cdatabase.h"
#include "db/model/db_cfgtags.h"
#include "os/base/text/os_coslocale.h"
#include "os/base/text/os_cosstring.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_xmlelement.h"

namespace {

// Sets of the layouts in which a log can be written. Each layout (GLI_TYPE_...) is a bit.
enum : unsigned {
    s_text = 1U << GLI_TYPE_TEXT,
    s_columns = 1U << GLI_TYPE_COLUMNS,
    s_xml = 1U << GLI_TYPE_XML,
    s_listed = 1U << GLI_TYPE_LISTED,
    s_deviceXml = 1U << GLI_TYPE_DEVICEXML,
    s_userLayouts = s_text | s_columns,      // logs for users, as plain text
    s_logs = s_xml | s_listed,               // XML logs for programs
    s_programLayouts = s_logs | s_deviceXml, // logs for programs, and `device.xml`
    s_allLayouts = s_userLayouts | s_programLayouts,
};

// How a fact about the scanner is written in a log with the layout GLI_TYPE_COLUMNS. The other
// layouts ignore most of these formats.
enum class FactFormat {
    SECTION,  // not a fact, but a blank line between groups of facts
    VALUE,    // the value without a label
    LABELLED, // the label, a space and the value
    COLUMN,   // the label in the first column, and the value in the second one
    VERSION,  // like COLUMN, for a version
    COUNT,    // a sentence that contains the value
    HOURS,    // like COUNT, for a time in tenths of an hour
    BLOCK,    // several XML elements
};

// A fact that logs contain, such as the scanner's serial number. Only logs with one of the layouts
// in `layouts` contain the fact.
struct FactRow {
    unsigned layouts;
    FactFormat valueFormat;
    const char* element = "";
    // `label` is the name of the label for CDatabase::LabelGet, and `fallback` is its default text.
    // If `fallback` is null, `label` contains the text itself instead of a name.
    const char* label = "";
    const char* fallback = nullptr;
    // `rear` is the element with the value for the rear side. If there is such a value, `label` is
    // replaced with `bothLabel`, which has placeholders for both sides.
    const char* rear = "";
    const char* bothLabel = "";
    const char* bothFallback = nullptr;
};

// clang-format off
constexpr FactRow s_rows[] = {
    {s_columns | s_logs,     FactFormat::VALUE,    "cdname"},
    {s_columns,              FactFormat::SECTION},
    {s_columns | s_logs,     FactFormat::LABELLED, "versioncd", "about_version", "version: "},
    {s_userLayouts,               FactFormat::SECTION},
    {s_allLayouts,                  FactFormat::COLUMN,   "model", "about_scanner", "scanner: "},
    {s_programLayouts,             FactFormat::VALUE,    "connection"},
    {s_allLayouts,                  FactFormat::COLUMN,   "serialnumber", "about_serialnumber", "serial number: "},

    {s_columns,              FactFormat::COLUMN,   "accessories", "about_accessories", "accessories: "},
    {s_programLayouts,             FactFormat::VALUE,    "simplex"},
    {s_programLayouts,             FactFormat::VALUE,    "flatbed"},
    {s_programLayouts,             FactFormat::VALUE,    "flatbedname"},
    {s_programLayouts,             FactFormat::VALUE,    "printer"},
    {s_programLayouts,             FactFormat::VALUE,    "background"},
    {s_programLayouts,             FactFormat::VALUE,    "backgroundrear"},

    {s_userLayouts,               FactFormat::SECTION},
    {s_userLayouts | s_logs,      FactFormat::VERSION,  "versiontwain", "Twain:"},
    {s_userLayouts | s_logs,      FactFormat::VERSION,  "versiondriver", "Driver.dll:"},
    {s_userLayouts | s_logs,      FactFormat::VERSION,  "versionui", "Pellogui:"},
    {s_allLayouts,                  FactFormat::VERSION,  "versionmirel", "Mirel.dll:"},
    {s_userLayouts | s_logs,      FactFormat::VERSION,  "versiondevice", "Device.dll:"},
    {s_userLayouts | s_logs,      FactFormat::VERSION,  "versiontesselin", "Tesselin.dll:"},
    {s_allLayouts,                  FactFormat::VERSION,  "versionfirmware", "about_firmware", "firmware: "},
    {s_allLayouts,                  FactFormat::VERSION,  "versionfirmwaretcm", "about_firmwaretcm", "tcm firmware: "},
    {s_userLayouts | s_logs,      FactFormat::VERSION,  "versiontollmerenui", "TollmerenUi.exe:"},
    {s_userLayouts | s_logs,      FactFormat::VERSION,  "versiondriverravexe", "DriverRavexe.exe:"},
    {s_logs,                 FactFormat::VALUE,    "versionravexe"},
    {s_logs,                 FactFormat::VALUE,    "versionpramux"},

    {s_columns,              FactFormat::SECTION},
    {s_columns,              FactFormat::COLUMN,   "timedate", "about_timedate", "date / time: "},
    {s_columns | s_programLayouts, FactFormat::HOURS,    "meterpower", "about_meterpower", "power-on: %d.%1.1d hours"},
    {s_columns | s_programLayouts, FactFormat::HOURS,    "metertransport", "about_metertransport", "transport: %d.%1.1d hours"},
    {s_columns | s_programLayouts, FactFormat::HOURS,    "meterlampfront", "about_meterlampfront", "lamp: %d.%1.1d front hours",
        "meterlamprear", "about_meterlamps", "lamp: %d.%1.1d front hours / %d.%1.1d rear hours"},
    {s_programLayouts,             FactFormat::HOURS,    "meterlamprear"},
    {s_columns | s_programLayouts, FactFormat::COUNT,    "meterfirstscan", "about_meterfirstscan", "first scan: %s"},
    {s_columns | s_programLayouts, FactFormat::COUNT,    "meterpagecount", "about_meterpagecount", "total pages: %d"},
    {s_columns | s_programLayouts, FactFormat::COUNT,    "meterrearexit", "about_meterrearexit", "rear exit motor: %d actuations"},
    {s_columns | s_programLayouts, FactFormat::COUNT,    "metertray", "about_metertray", "tray: %d actuations"},
    {s_columns | s_xml,      FactFormat::COUNT,    "multifeedcount", "about_multifeedcount", "multifeed count: %d"},
    {s_columns | s_xml,      FactFormat::COUNT,    "patchcountfront", "about_patchcountfront", "patch count: %d Front",
        "patchcountrear", "about_patchcount", "patch count: %d Front / %d Rear"},
    {s_xml,                  FactFormat::COUNT,    "patchcountrear"},
    {s_programLayouts,             FactFormat::BLOCK,    "reportconsumablemeters"},
    {s_logs,                 FactFormat::BLOCK,    "accumulators"},

    {s_columns,              FactFormat::SECTION},
    {s_columns,              FactFormat::VALUE,    "copyright"},
};
// clang-format on

const std::string& GetFact(const DevFacts& a_facts, const char* a_element)
{
    static const std::string s_unknown;
    const auto fact = a_facts.find(a_element);
    return fact == a_facts.end() ? s_unknown : fact->second;
}

// Converts a time in tenths of an hour. Returns the full hours and the remaining tenths.
std::array<std::string, 2> SplitTenthsOfHours(const std::string& a_tenths)
{
    const long tenths = std::strtol(a_tenths.c_str(), nullptr, 10);
    return {std::to_string(tenths / 10), std::to_string(tenths % 10)};
}

// ---- Logs for users

// Replaces the placeholders in a label with the values. The placeholders look like those of printf,
// but printf isn't safe here, because labels are read from files that may be damaged.
std::string ReplacePlaceholders(std::string a_label, const std::vector<std::string>& a_values)
{
    size_t at = 0;
    for (const std::string& value : a_values) {
        at = a_label.find('%', at);
        const size_t end = a_label.find_first_of("ds", at);
        if (end == a_label.npos) {
            break;
        }
        a_label.replace(at, end + 1 - at, value);
        at += value.size();
    }
    return a_label;
}

class UserLogWriter {
public:
    UserLogWriter(EGLI_TYPE a_layout, CDatabase& a_database)
        : m_isInColumns(a_layout == GLI_TYPE_COLUMNS), m_database(a_database)
    {
        if (g_poslocale->GetLanguageRtl(nullptr)) {
            m_separator = a_database.LabelGet("about_version", "version");
            m_versionColumn = s_column;
        }
    }
    void Add(const FactRow& a_row, const std::string& a_value, const std::string& a_rearValue,
             const std::string& a_flatbedValue)
    {
        if (a_row.valueFormat == FactFormat::SECTION) {
            m_text += m_text.empty() ? "" : m_isInColumns ? "\n" : "\n\n";
            return;
        }
        if (a_value.empty() && (m_isInColumns || a_flatbedValue.empty())) {
            return;
        }
        m_text += m_text.empty() ? "" : "\n";
        m_text += m_isInColumns ? FormatFactForColumns(a_row, a_value, a_rearValue)
                                : GetLabel(a_row.label, a_row.fallback) + "\n" + a_value +
                                      (a_flatbedValue.empty() ? "" : " / " + a_flatbedValue);
    }
    const std::string& Text() const { return m_text; }

private:
    static constexpr size_t s_column = 28;

    std::string GetLabel(const char* a_labelName, const char* a_fallback)
    {
        return a_fallback == nullptr ? a_labelName : m_database.LabelGet(a_labelName, a_fallback);
    }

    // Cuts the label or fills it with blanks, so that it has a_width characters. In UTF-8, a
    // character can have several bytes.
    static std::string PadLabel(std::string a_label, size_t a_width)
    {
        size_t count = 0;
        for (size_t at = 0; at < a_label.size(); ++at) {
            const bool isStart = (static_cast<unsigned char>(a_label[at]) & 0xC0) != 0x80;
            if (isStart && count == a_width) {
                a_label.resize(at);
            } else {
                count += isStart;
            }
        }
        return a_label.append(a_width - count, ' ');
    }

    std::string FormatSentence(const FactRow& a_row, const std::string& a_value,
                               const std::string& a_rearValue)
    {
        std::vector<std::string> values;
        for (const std::string& value : {a_value, a_rearValue}) {
            if (!value.empty() && a_row.valueFormat == FactFormat::HOURS) {
                std::ranges::copy(SplitTenthsOfHours(value), std::back_inserter(values));
            } else if (!value.empty()) {
                values.push_back(value);
            }
        }
        return ReplacePlaceholders(a_rearValue.empty()
                                       ? GetLabel(a_row.label, a_row.fallback)
                                       : GetLabel(a_row.bothLabel, a_row.bothFallback),
                                   values);
    }

    std::string FormatFactForColumns(const FactRow& a_row, const std::string& a_value,
                                     const std::string& a_rearValue)
    {
        const std::string label = GetLabel(a_row.label, a_row.fallback);
        switch (a_row.valueFormat) {
        case FactFormat::LABELLED:
            return label + " " + a_value;
        case FactFormat::COLUMN:
            return PadLabel(label, s_column) + a_value;
        case FactFormat::VERSION:
            return PadLabel(label, m_versionColumn) + m_separator + " " + a_value;
        case FactFormat::COUNT:
        case FactFormat::HOURS:
            return FormatSentence(a_row, a_value, a_rearValue);
        default:
            return a_value;
        }
    }

    const bool m_isInColumns;
    CDatabase& m_database;
    // The text between the label and the value of a version (FactFormat::VERSION): the word
    // "version" in languages that are written from right to left, otherwise empty.
    std::string m_separator;
    size_t m_versionColumn = s_column - 1;
    std::string m_text;
};

// Returns a list of the scanner's accessories, separated by commas.
std::string ListAccessories(const DevFacts& a_facts, CDatabase& a_database)
{
    std::string list;
    const auto add = [&](const std::string& a_name) {
        list += (list.empty() ? "" : ", ") + a_name;
    };
    const auto label = [&](const char* a_name, const char* a_fallback) {
        return a_database.LabelGet(a_name, a_fallback);
    };
    if (!GetFact(a_facts, "flatbed").empty()) {
        const std::string& name = GetFact(a_facts, "flatbedname");
        add(name.empty() ? label("enum_accessorylist_platen", "platen") : name);
    }
    if (!GetFact(a_facts, "printer").empty()) {
        add(label("enum_accessorylist_printer", "printer"));
    }
    const bool hasFeeder =
        !GetFact(a_facts, "backgroundrear").empty() || !GetFact(a_facts, "simplex").empty();
    if (GetFact(a_facts, "background") == "white" ||
        GetFact(a_facts, "backgroundrear") == "white") {
        add(label("enum_accessorylist_whitebackground", "white background"));
    } else if (!hasFeeder && !GetFact(a_facts, "background").empty()) {
        add(label("enum_accessorylist_blackbackground", "black background"));
    }
    return list;
}

std::string Copyright(CDatabase& a_database)
{
    std::array<char, 512> text = {};
    return COsCfg::BrandGetCopyright(text.data(), text.size())
               ? text.data()
               : ReplacePlaceholders(a_database.LabelGet("about_copyright", ""), {"2020"});
}

std::string FormatUserLog(EGLI_TYPE a_layout, const DevScannerFacts& a_facts, CDatabase& a_database)
{
    DevFacts facts = a_facts.device;
    if (a_layout == GLI_TYPE_COLUMNS) {
        facts["accessories"] = ListAccessories(facts, a_database);
        facts["copyright"] = Copyright(a_database);
        if (const std::string& connection = GetFact(facts, "connection"); !connection.empty()) {
            facts["model"] += " (" + connection + ")";
        }
    }
    UserLogWriter log(a_layout, a_database);
    for (const FactRow& row : s_rows) {
        if ((row.layouts >> a_layout & 1U) != 0) {
            log.Add(row, GetFact(facts, row.element), GetFact(facts, row.rear),
                    GetFact(a_facts.flatbed, row.element));
        }
    }
    return log.Text();
}

// ---- Logs for programs

std::string CreateMultilineElement(const char* a_element, const std::string& a_content,
                                   const std::string& a_lineStart)
{
    std::string text = a_lineStart + "<" + a_element + ">" + a_lineStart + "\t";
    for (const char character : a_content) {
        character == '\n' ? text.append(a_lineStart + "\t") : text.append(1, character);
    }
    return text + a_lineStart + "</" + a_element + ">";
}

std::string FormatProgramLog(EGLI_TYPE a_layout, const DevFacts& a_facts)
{
    const std::string indentation = a_layout == GLI_TYPE_LISTED ? "\t\t" : "";
    const std::string line = "\n" + indentation + "\t";
    const std::string root = a_layout == GLI_TYPE_DEVICEXML ? "device>" : "tw_log>";
    const bool hasPoints =
        a_layout == GLI_TYPE_XML &&
        COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_METERS_REAL, 0) != 0;
    std::string log = indentation + "<" + root;
    for (const FactRow& row : s_rows) {
        const std::string& value = GetFact(a_facts, row.element);
        if ((row.layouts >> a_layout & 1U) == 0 || value.empty()) {
            continue;
        }
        if (row.valueFormat == FactFormat::BLOCK) {
            log += CreateMultilineElement(row.element, value, line);
        } else if (row.valueFormat == FactFormat::HOURS && hasPoints) {
            const auto [hours, tenth] = SplitTenthsOfHours(value);
            log += line + OsXmlCreateElement(row.element, hours + "." + tenth);
        } else {
            const bool isWrapped = std::string_view(row.element) == "flatbedname";
            log += line + OsXmlCreateElement(row.element, value, isWrapped);
        }
    }
    return log + "\n" + indentation + "</" + root;
}

} // namespace

std::string DevFormatScannerFacts(EGLI_TYPE a_layout, const DevScannerFacts& a_facts,
                                  CDatabase* a_database)
{
    return (s_userLayouts >> a_layout & 1U) != 0 ? FormatUserLog(a_layout, a_facts, *a_database)
                                                 : FormatProgramLog(a_layout, a_facts.device);
}

DevFacts DevParseDeviceXmlFile(const std::string& a_fileContent)
{
    DevFacts facts;
    for (const FactRow& row : s_rows) {
        if ((row.layouts & s_deviceXml) != 0) {
            const std::string value = OsXmlReadElement(a_fileContent, row.element);
            facts[row.element] =
                row.valueFormat == FactFormat::BLOCK ? DevRemoveIndentation(value) : value;
        }
    }
    return facts;
}

std::string DevRemoveIndentation(const std::string& a_block)
{
    std::string lines;
    std::string block = a_block;
    std::optional<size_t> indentation; // number of tabs at the start of the first line
    char* rest = nullptr;
    for (const char* line = COsString::SStrTok(block.data(), "\r\n", &rest); line != nullptr;
         line = COsString::SStrTok(nullptr, "\r\n", &rest)) {
        const size_t tabs = std::strspn(line, "\t");
        if (line[tabs] != '\0') {
            indentation = indentation.value_or(tabs);
            lines.append(lines.empty() ? "" : "\n").append(line + std::min(tabs, *indentation));
        }
    }
    return lines;
}
