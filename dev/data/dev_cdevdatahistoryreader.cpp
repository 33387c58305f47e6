// Writes an XML report of a scanner's history.

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <map>

#include "db/model/db_cdblookup.h"
#include "db/sorting/db_cdbsorter.h"
#include "dev/data/dev_cdevdatahistory.h"
#include "os/base/memory/os_cosmem.h"
#include "os/base/os_bytes.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_strgive.h"
#include "os/base/text/os_strlower.h"
#include "os/document/os_cosxml.h"
#include "os/document/os_cosxmldocument.h"
#include "os/document/os_xmlelement.h"
#include "os/file/os_ownedfile.h"

namespace {

// Reads numbers and strings from the history. After the end of the data, numbers are 0 and strings
// are empty.
class Input {
public:
    explicit Input(std::string_view a_bytes) : m_rest(a_bytes) {}
    bool IsAtEnd() const { return m_rest.empty(); }
    bool IsCut() const { return m_isCut; } // true after an attempt to read beyond the end
    bool BeginsWith(uint8_t a_flag) const { return !IsAtEnd() && (m_rest.front() & a_flag) != 0; }

    std::string_view Take(size_t a_count)
    {
        m_isCut |= a_count > m_rest.size();
        const std::string_view bytes = m_isCut ? std::string_view() : m_rest.substr(0, a_count);
        m_rest = m_isCut ? std::string_view() : m_rest.substr(a_count);
        return bytes;
    }
    uint32_t Number(size_t a_width)
    {
        uint8_t bytes[4] = {};
        std::ranges::copy(Take(a_width), bytes);
        return OsReadNumber<uint32_t>(bytes);
    }
    // Returns the next block. Its length is written before it, in a_width bytes.
    std::string_view Block(size_t a_width) { return Take(Number(a_width)); }
    std::string_view Text()
    {
        const std::string_view text = Take(m_rest.find('\0'));
        Take(1);
        return text;
    }

private:
    std::string_view m_rest;
    bool m_isCut = false;
};

OsTimeRecord Unpacked(const DevHistoryTime& a_time)
{
    constexpr int first = 1900;
    return {.year = static_cast<uint16_t>(a_time[0] + first),
            .month = a_time[1],
            .dayOfWeek = 0,
            .day = a_time[2],
            .hour = a_time[3],
            .minute = a_time[4],
            .second = a_time[5],
            .milliseconds = 0};
}

std::string TimeText(const char* a_format, const OsTimeRecord& a_time)
{
    char text[64];
    std::snprintf(text, sizeof text, a_format, a_time.year, a_time.month, a_time.day, a_time.hour,
                  a_time.minute, a_time.second);
    return text;
}

class Reader {
public:
    // Reports the scans that began after a_after, or all scans if a_after is null.
    Reader(std::string a_path, COsFile* a_report, const OsTimeRecord* a_after)
        : m_path(std::move(a_path)), m_report(*a_report), m_after(a_after)
    {
    }
    EOSSTS Read(std::string_view a_history);

private:
    bool ReadItem(char a_item, Input* a_input); // returns false if the item is invalid
    bool ReadTable(std::string_view a_text, std::map<unsigned, std::string>* a_table) const;
    void BeginScan(size_t a_endBytes, Input* a_input);
    void ReadSheets(uint32_t a_count);
    void ReadStatus(uint32_t a_status);
    void EndScan(std::string_view a_settings);

    void ReadCapability(Input* a_input, bool a_isOneSide);
    std::string ReadValue(Input* a_input, DbLookup2* a_record, uint8_t a_attributes) const;
    static std::string ReadRules(std::string_view a_packed);

    void Add(std::string_view a_name, std::string_view a_value, bool a_isWrapped = false)
    {
        m_scan += "\t\t" + OsXmlMake(a_name, a_value, a_isWrapped) + "\n";
    }
    void Write(std::string_view a_text);
    void Flush();

    const std::string m_path;
    COsFile& m_report;
    const OsTimeRecord* const m_after;
    EOSSTS m_status = OS_STS_SUCCESS; // first error while writing the report
    std::string m_text;               // the part of the report that isn't in the file yet

    CDbLookup m_lookup;
    std::map<unsigned, std::string> m_attributes;
    std::map<unsigned, std::string> m_statuses;
    std::string m_serialNumber;
    std::string m_model;
    std::array<std::string, g_devHistoryApplications> m_applications;

    std::string m_scan;          // the part of the report about the current scan
    int64_t m_seconds = 1;       // duration of the current scan
    bool m_isTold = false;       // if true, the current scan and all later ones are reported
    std::string_view m_settings; // the last settings that were read; later scans can refer to them
};

// Reports the scans. The history may be cut off anywhere, because a disk was full or a program was
// killed. All complete records are reported. If a history has content, but no complete record, the
// function fails, because it is unknown whether there were scans.
EOSSTS Reader::Read(std::string_view a_history)
{
    Write("<history>\n");
    bool isRead = a_history.empty();
    bool hasScan = false;
    Input input(a_history);
    while (!input.IsAtEnd() && !input.IsCut()) {
        const char item = input.Take(1).front();
        const bool isEnd = item == DEV_HISTORY_SAMESETTINGS ||
                           (item >= DEV_HISTORY_SETTINGS && item <= DEV_HISTORY_SETTINGS + 2);
        if (!ReadItem(item, &input)) {
            return OS_STS_FAILED;
        }
        if (isEnd && !input.IsCut()) {
            isRead |= !m_scan.empty();
            EndScan(m_settings);
            hasScan |= m_isTold;
        }
    }
    if (input.IsCut() || !isRead) {
        OS_LOG_ERROR("Overflow...<%s>", m_path.c_str());
    }
    if (!isRead) {
        return OS_STS_FAILED;
    }
    Write("</history>");
    Flush();
    return m_status != OS_STS_SUCCESS ? m_status : hasScan ? OS_STS_SUCCESS : OS_STS_NOTAVAILABLE;
}

void Reader::Write(std::string_view a_text)
{
    constexpr size_t room = 1 << 20;
    m_text += a_text;
    if (m_text.size() >= room) {
        Flush();
    }
}

void Reader::Flush()
{
    size_t count = 0;
    if (m_status == OS_STS_SUCCESS) {
        m_status = m_report.Write(m_text.data(), m_text.size(), &count);
    }
    m_text.clear();
}

// ---- Items

bool Reader::ReadItem(char a_item, Input* a_input)
{
    const auto field = [a_input] {
        return std::string(std::string(a_input->Take(g_devHistoryName)).c_str());
    };
    // The letter of a count shows whether the count is written in 1, 2 or 4 bytes.
    const auto isCount = [a_item](DevHistoryItem a_first) {
        return a_item >= a_first && a_item < a_first + static_cast<int>(g_devHistoryWidths.size());
    };
    const auto count = [&](DevHistoryItem a_first) {
        return a_input->Number(g_devHistoryWidths[a_item - a_first]);
    };
    if (isCount(DEV_HISTORY_IMAGES)) {
        Add("totalimagecount", std::to_string(count(DEV_HISTORY_IMAGES)));
    } else if (isCount(DEV_HISTORY_SHEETS)) {
        ReadSheets(count(DEV_HISTORY_SHEETS));
    } else if (isCount(DEV_HISTORY_MULTIFEEDS)) {
        Add("totalmultifeed", std::to_string(count(DEV_HISTORY_MULTIFEEDS)));
    } else if (isCount(DEV_HISTORY_SETTINGS)) {
        m_settings = a_input->Take(count(DEV_HISTORY_SETTINGS));
    } else if (a_item >= DEV_HISTORY_TIMES && a_item < DEV_HISTORY_APPLICATION) {
        BeginScan(a_item - DEV_HISTORY_TIMES + 1, a_input);
    } else if (a_item >= DEV_HISTORY_KNOWNAPPLICATION && a_item < DEV_HISTORY_IMAGES) {
        Add("application", m_applications[a_item - DEV_HISTORY_KNOWNAPPLICATION]);
    } else {
        switch (a_item) {
        case DEV_HISTORY_SERIALNUMBER:
            m_serialNumber = field();
            break;
        case DEV_HISTORY_MODEL:
            m_model = field();
            break;
        case DEV_HISTORY_LASTSETTINGS:
            a_input->Take(8);
            break;
        case DEV_HISTORY_APPLICATIONS:
            std::ranges::generate(m_applications, field);
            break;
        case DEV_HISTORY_LASTDRIVER:
        case DEV_HISTORY_DRIVER:
            a_input->Take(4);
            break;
        case DEV_HISTORY_FORMAT:
            a_input->Take(2);
            break;
        case DEV_HISTORY_LOOKUP: {
            const std::string_view lookup = a_input->Block(4);
            if (!a_input->IsCut() && m_lookup.Open(lookup) != DB_STS_SUCCESS) {
                OS_LOG_ERROR("Open failed...<%s>", m_path.c_str());
                return false;
            }
            break;
        }
        case DEV_HISTORY_ATTRIBUTES:
            return ReadTable(a_input->Block(4), &m_attributes);
        case DEV_HISTORY_STATUSES:
            return ReadTable(a_input->Block(4), &m_statuses);
        case DEV_HISTORY_APPLICATION:
            Add("application", a_input->Text());
            break;
        case DEV_HISTORY_USER:
            Add("username", a_input->Block(4));
            break;
        case DEV_HISTORY_STATUS:
            ReadStatus(a_input->Number(1));
            break;
        case DEV_HISTORY_SAMESETTINGS:
            break;
        default: // skip items of later versions
            a_input->Block(4);
        }
    }
    return true;
}

// Reads a table, whose rows contain a number and a value each. If the history was cut off in the
// table, a_text is empty, which isn't an error.
bool Reader::ReadTable(std::string_view a_text, std::map<unsigned, std::string>* a_table) const
{
    OsXmlDocument document;
    a_table->clear();
    if (a_text.empty()) {
        return true;
    }
    if (document.Load(a_text.data(), a_text.size()) != OS_STS_SUCCESS ||
        document.Root() == nullptr) {
        OS_LOG_ERROR("DocumentLoad failed...<%s>", m_path.c_str());
        return false;
    }
    for (const OsXmlAtom* row = document.Root()->FirstChild(); row != nullptr;
         row = row->Sibling()) {
        const OsXmlAtom* const number = row->FirstChild();
        const OsXmlAtom* const value = number == nullptr ? nullptr : number->Sibling();
        if (value != nullptr) {
            const std::string digits(document.Data(*number));
            (*a_table)[std::strtoul(digits.c_str(), nullptr, 10)] = document.Data(*value);
        }
    }
    return true;
}

void Reader::BeginScan(size_t a_endBytes, Input* a_input)
{
    DevHistoryTime time = {};
    std::ranges::copy(a_input->Take(time.size()), time.begin());
    const OsTimeRecord start = Unpacked(time);
    std::ranges::copy(a_input->Take(a_endBytes), time.end() - a_endBytes);
    const OsTimeRecord end = Unpacked(time);
    m_isTold |= m_after == nullptr || COsTime::GetDifference(&start, m_after) > 0;
    m_seconds = std::max<int64_t>(COsTime::GetDifference(&end, &start) / 1000, 1);

    constexpr const char* format = "%04d/%02d/%02d %02d:%02d:%02d";
    m_scan = "\t<scan>\n";
    Add("key", m_model + "_" + m_serialNumber + "_" + TimeText("%04d%02d%02d%02d%02d%02d", start));
    Add("model", m_model);
    Add("serialnumber", m_serialNumber);
    Add("hstfile", m_path, true);
    Add("scanstart", TimeText(format, start));
    Add("scanend", TimeText(format, end));
    Add("scantime", std::to_string(m_seconds));
}

void Reader::ReadSheets(uint32_t a_count)
{
    Add("totalsheetcount", std::to_string(a_count));
    if (a_count != 0) {
        char text[32];
        constexpr double minute = 60;
        std::snprintf(text, sizeof text, "%g", a_count / (static_cast<double>(m_seconds) / minute));
        Add("ppm", text);
    }
}

void Reader::ReadStatus(uint32_t a_status)
{
    const std::string name = OsStrLower(m_statuses[a_status]);
    Add("status", name == "endofjob" ? "success" : name);
}

// ---- Settings

void Reader::EndScan(std::string_view a_settings)
{
    if (!m_isTold || m_scan.empty()) {
        return;
    }
    Input input(a_settings);
    const uint32_t flags = input.Number(1);
    const std::string rules =
        (flags & g_devSettingsRules) != 0 ? ReadRules(input.Block(2)) : std::string();
    while (!input.IsAtEnd()) {
        ReadCapability(&input, (flags & g_devSettingsOneSide) != 0);
    }
    Write(m_scan);
    Write(rules + "\t</scan>\n");
    m_scan.clear();
}

std::string Reader::ReadRules(std::string_view a_packed)
{
    char* text = nullptr;
    std::string rules;
    if (COsXml::Unpack(&text, reinterpret_cast<const unsigned char*>(a_packed.data()),
                       static_cast<unsigned>(a_packed.size()), CDbSorter::GetStringList(), 0)) {
        rules = std::string(OsStrOr(text)) + "\n";
    }
    OsMemFree(text);
    return rules;
}

std::string NameOf(const DbLookup2* a_record, unsigned a_id)
{
    constexpr std::string_view prefix = "DB_ID_";
    if (a_record == nullptr) {
        char text[32];
        std::snprintf(text, sizeof text, "edbid%03u", a_id);
        return text;
    }
    const std::string_view name = a_record->name;
    return *a_record->driverLexicon != '\0'
               ? a_record->driverLexicon
               : OsStrLower(name.starts_with(prefix) ? name.substr(prefix.size()) : name);
}

std::string WordOf(DbLookup2* a_record, int a_value)
{
    const DbLookupEnum* const word =
        a_record == nullptr ? nullptr : CDbLookup::FindDbEnum(a_record, a_value);
    const char* const text = word == nullptr          ? ""
                             : *word->lexicon != '\0' ? word->lexicon
                                                      : word->name;
    return *text != '\0' ? text : "ENUM_" + std::to_string(a_value);
}

std::string Reader::ReadValue(Input* a_input, DbLookup2* a_record, uint8_t a_attributes) const
{
    switch (a_attributes & g_devAttributeContainer) {
    case DB_CONTAINERTYPE_ENUM:
        return WordOf(a_record, static_cast<int>(a_input->Number(1)));
    case DB_CONTAINERTYPE_STRING:
        return std::string(a_input->Text());
    default:
        return (a_attributes & g_devAttributeByte) != 0
                   ? std::to_string(a_input->Number(1))
                   : std::to_string(static_cast<int32_t>(a_input->Number(4)));
    }
}

void Reader::ReadCapability(Input* a_input, bool a_isOneSide)
{
    unsigned id = a_input->Number(1);
    id += id == g_devSettingsLongId ? a_input->Number(1) : 0;
    DbLookup2* const record = m_lookup.FindEdbid(static_cast<int>(id));
    const std::string name = NameOf(record, id);
    const auto found = m_attributes.find(id);
    const auto attributes = static_cast<uint8_t>(
        found == m_attributes.end() ? 0 : std::strtoul(found->second.c_str(), nullptr, 10));
    const unsigned container = attributes & g_devAttributeContainer;
    const bool isText = container == DB_CONTAINERTYPE_STRING;
    if ((attributes & g_devAttributeCameras) == 0) {
        return Add(name, ReadValue(a_input, record, attributes), isText);
    }
    const bool isCommon = (attributes & g_devAttributeCameras) == g_devAttributeCameras &&
                          container == DB_CONTAINERTYPE_ENUM &&
                          a_input->BeginsWith(g_devSettingsAllBins);
    std::string value =
        isCommon ? WordOf(record, static_cast<int>(a_input->Number(1) & ~g_devSettingsAllBins))
                 : "";
    static constexpr std::array<const char*, 4> suffixes = {".fb00", ".rb00", ".fc00", ".rc00"};
    for (size_t i = 0; i < suffixes.size(); ++i) {
        const int bin = g_devHistoryBins[i];
        if ((attributes & DevAttributeOf(bin)) != 0) {
            if (!isCommon && !(a_isOneSide && DbIsRearBin(bin))) {
                value = ReadValue(a_input, record, attributes);
            }
            Add(name + suffixes[i], value, isText);
        }
    }
}

} // namespace

EOSSTS DevReadHistory(const std::string& a_history, const std::string& a_report,
                      const OsTimeRecord* a_after)
{
    std::string history;
    uid_t owner = 0;
    const EOSSTS found =
        a_history.empty() ? OS_STS_SUCCESS : OsReadOwnedFile(a_history, -1, &history, &owner);
    if (found != OS_STS_SUCCESS) {
        OS_LOG_ERROR("OsMemSharedAllocReadonly failed...<%s>", a_history.c_str());
        return OS_STS_FAILED;
    }
    COsFile report;
    if (report.Open(a_report.c_str(), OS_FILEOPEN_CREATE, OS_FILEACCESS_READWRITE,
                    OS_FILESHARE_NONE) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Open failed...<%s>", a_report.c_str());
        return OS_STS_FAILED;
    }
    const EOSSTS status = Reader(a_history, &report, a_after).Read(history);
    const EOSSTS closed = report.Close();
    if ((status == OS_STS_SUCCESS || status == OS_STS_NOTAVAILABLE) && closed == OS_STS_SUCCESS) {
        return status;
    }
    std::ignore = COsFile::Delete(a_report.c_str(), OS_FILETYPE_FILE); // the report is incomplete
    return OS_STS_FAILED;
}
