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
class HistoryInput {
public:
    // Keeps only a view of the bytes, so the caller must keep them alive for as long as this
    // object and the views it returns are in use.
    explicit HistoryInput(std::string_view a_bytes) : m_rest(a_bytes) {}
    bool IsAtEnd() const { return m_rest.empty(); }
    bool HasReadPastEnd() const { return m_hasReadPastEnd; }
    // Looks at the next byte without consuming it, so the caller can still choose how to read that
    // byte.
    bool IsFlagInNextByte(uint8_t a_flag) const
    {
        return !IsAtEnd() && (m_rest.front() & a_flag) != 0;
    }

    std::string_view ReadBytes(size_t a_count)
    {
        // The flag stays set after the first read that asks for too much. From then on m_rest is
        // empty and reads return nothing, so callers can read a whole item and check
        // HasReadPastEnd once afterwards.
        m_hasReadPastEnd |= a_count > m_rest.size();
        const std::string_view bytes =
            m_hasReadPastEnd ? std::string_view() : m_rest.substr(0, a_count);
        m_rest = m_hasReadPastEnd ? std::string_view() : m_rest.substr(a_count);
        return bytes;
    }
    uint32_t ReadNumber(size_t a_byteCount)
    {
        // a_byteCount may be at most 4. Shorter numbers fill the low bytes and the rest stay 0:
        // the two bytes 2C 01 give 300. Past the end nothing is copied, which gives 0.
        uint8_t bytes[4] = {};
        std::ranges::copy(ReadBytes(a_byteCount), bytes);
        return OsReadLittleEndian<uint32_t>(bytes);
    }
    // Returns the next block. Its length is written before it, in a_lengthBytes bytes.
    std::string_view ReadBlock(size_t a_lengthBytes)
    {
        return ReadBytes(ReadNumber(a_lengthBytes));
    }
    std::string_view ReadText()
    {
        // Without a terminating zero, find returns npos. That is more than the remaining size, so
        // the text counts as cut off and comes back empty.
        const std::string_view text = ReadBytes(m_rest.find('\0'));
        // Skips the terminating zero, which isn't part of the text.
        ReadBytes(1);
        return text;
    }

private:
    std::string_view m_rest;
    bool m_hasReadPastEnd = false;
};

OsTimeRecord UnpackTime(const DevHistoryTime& a_time)
{
    // The year is stored in one byte as the distance from 1900, so 124 means 2024.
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

// a_format must take six integers in the order year, month, day, hour, minute, second. Results
// longer than 63 characters are cut.
std::string FormatTime(const char* a_format, const OsTimeRecord& a_time)
{
    char text[64];
    std::snprintf(text, sizeof text, a_format, a_time.year, a_time.month, a_time.day, a_time.hour,
                  a_time.minute, a_time.second);
    return text;
}

class HistoryReporter {
public:
    // If a_after isn't null, the report starts with the first scan that began later.
    HistoryReporter(std::string a_path, COsFile* a_report, const OsTimeRecord* a_after)
        : m_path(std::move(a_path)), m_report(*a_report), m_after(a_after)
    {
    }
    EOSSTS Read(std::string_view a_history);

private:
    bool ReadItem(char a_letter, HistoryInput* a_input); // returns false if the item is invalid
    bool ReadTable(std::string_view a_tableXml, std::map<unsigned, std::string>* a_table) const;
    void BeginScanReport(size_t a_endTimeBytes, HistoryInput* a_input);
    void AddSheetCount(uint32_t a_count);
    void AddScanStatus(uint32_t a_status);
    void WriteScanReport(std::string_view a_packedSettings);

    void AddNextSetting(HistoryInput* a_input, bool a_areSidesEqual);
    std::string ReadSettingValue(HistoryInput* a_input, DbLookup2* a_lookup,
                                 uint8_t a_attributes) const;
    static std::string UnpackSortingRules(std::string_view a_packedRules);

    // Collects the element in m_scan instead of writing it, because only the settings item at the
    // end of a record shows that the record is complete.
    void Add(std::string_view a_name, std::string_view a_value, bool a_isWrapped = false)
    {
        m_scan += "\t\t" + OsXmlCreateElement(a_name, a_value, a_isWrapped) + "\n";
    }
    void Write(std::string_view a_text);
    void Flush();

    const std::string m_path;
    // The caller owns the file, opens it before Read and closes it afterwards.
    COsFile& m_report;
    const OsTimeRecord* const m_after;
    EOSSTS m_writeStatus = OS_STS_SUCCESS; // first error while writing the report
    std::string m_unwrittenText;           // the part of the report that isn't in the file yet

    CDbLookup m_lookup;
    std::map<unsigned, std::string> m_attributes;
    std::map<unsigned, std::string> m_statuses;
    std::string m_serialNumber;
    std::string m_model;
    std::array<std::string, g_devHistoryApplicationCount> m_applications;

    std::string m_scan;          // the part of the report about the current scan
    // At least 1, because AddSheetCount divides by it.
    int64_t m_scanSeconds = 1;   // duration of the current scan
    bool m_isReported = false;   // if true, the current scan and all later ones are reported
    // A view into the bytes passed to Read, so it is valid only while the caller keeps them.
    std::string_view m_settings; // the last settings that were read; later scans can refer to them
};

// Reports the scans. The history may be cut off anywhere, because a disk was full or a program was
// killed. Fails if the history has content, but no complete record.
EOSSTS HistoryReporter::Read(std::string_view a_history)
{
    Write("<history>\n");
    // An empty history isn't an error: it gives a report without scans and the result
    // OS_STS_NOTAVAILABLE.
    bool isRead = a_history.empty();
    bool hasScan = false;
    HistoryInput input(a_history);
    while (!input.IsAtEnd() && !input.HasReadPastEnd()) {
        const char item = input.ReadBytes(1).front();
        // A record has no end marker of its own. Its last item is either new settings, with a
        // length of 1, 2 or 4 bytes, or the note that the previous settings still apply.
        const bool isEnd = item == DEV_HISTORY_SAMESETTINGS ||
                           (item >= DEV_HISTORY_SETTINGS && item <= DEV_HISTORY_SETTINGS + 2);
        if (!ReadItem(item, &input)) {
            return OS_STS_FAILED;
        }
        // If the data ended inside the settings, the record is incomplete and its scan is left
        // out.
        if (isEnd && !input.HasReadPastEnd()) {
            // Must come before WriteScanReport, which clears m_scan. Scans that are too old for
            // the report count here too, because they show that the history is readable.
            isRead |= !m_scan.empty();
            WriteScanReport(m_settings);
            hasScan |= m_isReported;
        }
    }
    // A history that is cut off after at least one complete record is logged, but its complete
    // scans are still reported.
    if (input.HasReadPastEnd() || !isRead) {
        OS_LOG_ERROR("Overflow...<%s>", m_path.c_str());
    }
    if (!isRead) {
        return OS_STS_FAILED;
    }
    Write("</history>");
    Flush();
    // A write error takes precedence. OS_STS_NOTAVAILABLE means that the history was readable but
    // no scan was new enough.
    return m_writeStatus != OS_STS_SUCCESS ? m_writeStatus
           : hasScan                       ? OS_STS_SUCCESS
                                           : OS_STS_NOTAVAILABLE;
}

void HistoryReporter::Write(std::string_view a_text)
{
    // Text is collected up to about 1 MiB, so that a long history doesn't cause a file access for
    // each scan.
    constexpr size_t room = 1 << 20;
    m_unwrittenText += a_text;
    if (m_unwrittenText.size() >= room) {
        Flush();
    }
}

void HistoryReporter::Flush()
{
    size_t count = 0;
    // After the first error nothing more is written, so the file gets no text after a gap. The
    // buffer is still cleared below, which keeps it from growing, and Read returns the error at
    // the end.
    if (m_writeStatus == OS_STS_SUCCESS) {
        m_writeStatus = m_report.Write(m_unwrittenText.data(), m_unwrittenText.size(), &count);
    }
    m_unwrittenText.clear();
}

// ---- Items

bool HistoryReporter::ReadItem(char a_letter, HistoryInput* a_input)
{
    // Names have a fixed width and are padded with zeros. The inner string adds a terminator for
    // names that fill the whole field, and c_str() then cuts the name at its first zero.
    const auto field = [a_input] {
        return std::string(std::string(a_input->ReadBytes(g_devHistoryNameBytes)).c_str());
    };
    // Returns true if a_letter is a_first or one of the next two letters. All three have the same
    // meaning, but the number that follows has 1, 2 or 4 bytes.
    const auto isCount = [a_letter](DevHistoryItem a_first) {
        return a_letter >= a_first &&
               a_letter < a_first + static_cast<int>(g_devHistoryCountBytes.size());
    };
    const auto count = [&](DevHistoryItem a_first) {
        return a_input->ReadNumber(g_devHistoryCountBytes[a_letter - a_first]);
    };
    if (isCount(DEV_HISTORY_IMAGES)) {
        Add("totalimagecount", std::to_string(count(DEV_HISTORY_IMAGES)));
    } else if (isCount(DEV_HISTORY_SHEETS)) {
        AddSheetCount(count(DEV_HISTORY_SHEETS));
    } else if (isCount(DEV_HISTORY_MULTIFEEDS)) {
        Add("totalmultifeed", std::to_string(count(DEV_HISTORY_MULTIFEEDS)));
    } else if (isCount(DEV_HISTORY_SETTINGS)) {
        // Only remembers the settings. Read passes them to WriteScanReport once it knows that they
        // are complete.
        m_settings = a_input->ReadBytes(count(DEV_HISTORY_SETTINGS));
    } else if (a_letter >= DEV_HISTORY_TIMES && a_letter < DEV_HISTORY_APPLICATION) {
        // The letter tells how many bytes of the end time are stored: DEV_HISTORY_TIMES means 1,
        // the next letter 2, and so on.
        BeginScanReport(a_letter - DEV_HISTORY_TIMES + 1, a_input);
    } else if (a_letter >= DEV_HISTORY_KNOWNAPPLICATION && a_letter < DEV_HISTORY_IMAGES) {
        // The letter itself holds the index into the table of applications, so no further bytes
        // follow.
        Add("application", m_applications[a_letter - DEV_HISTORY_KNOWNAPPLICATION]);
    } else {
        switch (a_letter) {
        case DEV_HISTORY_SERIALNUMBER:
            m_serialNumber = field();
            break;
        case DEV_HISTORY_MODEL:
            m_model = field();
            break;
        case DEV_HISTORY_LASTSETTINGS:
            // Skips the offset and length of the last settings. They help when a record is
            // appended; here m_settings already holds the last settings, since the items are read
            // in order.
            a_input->ReadBytes(8);
            break;
        case DEV_HISTORY_APPLICATIONS:
            // Calls field once for each place in the table, in file order. Unused places become
            // empty strings but must still be read to reach the next item.
            std::ranges::generate(m_applications, field);
            break;
        case DEV_HISTORY_LASTDRIVER:
        case DEV_HISTORY_DRIVER:
            a_input->ReadBytes(4);
            break;
        case DEV_HISTORY_FORMAT:
            a_input->ReadBytes(2);
            break;
        case DEV_HISTORY_LOOKUP: {
            const std::string_view lookup = a_input->ReadBlock(4);
            // A lookup table that is cut off isn't an error, since Read stops after this item
            // anyway. Only a complete table that can't be opened makes the history invalid.
            if (!a_input->HasReadPastEnd() && m_lookup.Open(lookup) != DB_STS_SUCCESS) {
                OS_LOG_ERROR("Open failed...<%s>", m_path.c_str());
                return false;
            }
            break;
        }
        case DEV_HISTORY_ATTRIBUTES:
            return ReadTable(a_input->ReadBlock(4), &m_attributes);
        case DEV_HISTORY_STATUSES:
            return ReadTable(a_input->ReadBlock(4), &m_statuses);
        case DEV_HISTORY_APPLICATION:
            Add("application", a_input->ReadText());
            break;
        case DEV_HISTORY_USER:
            Add("username", a_input->ReadBlock(4));
            break;
        case DEV_HISTORY_STATUS:
            AddScanStatus(a_input->ReadNumber(1));
            break;
        // Has no data. m_settings keeps the settings of an earlier record, and Read reports the
        // scan with them.
        case DEV_HISTORY_SAMESETTINGS:
            break;
        default: // skip items of later versions
            // This works only if a new kind of item starts with a 4-byte length after its letter.
            // An item with another layout needs its own case, or the items after it are misread.
            a_input->ReadBlock(4);
        }
    }
    return true;
}

// Reads a table, whose rows contain a number and a value each. a_tableXml is empty if the history
// ends in the middle of the table. This isn't an error.
bool HistoryReporter::ReadTable(std::string_view a_tableXml,
                                std::map<unsigned, std::string>* a_table) const
{
    OsXmlDocument document;
    // A later table replaces the earlier one completely; rows aren't merged.
    a_table->clear();
    if (a_tableXml.empty()) {
        return true;
    }
    if (document.Load(a_tableXml.data(), a_tableXml.size()) != OS_STS_SUCCESS ||
        document.Root() == nullptr) {
        OS_LOG_ERROR("DocumentLoad failed...<%s>", m_path.c_str());
        return false;
    }
    // The row <i><i>12</i><m>3</m></i> sets entry 12 to "3". Only the order of the two children
    // matters, not their names. Rows with fewer than two children are skipped, and a repeated
    // number overwrites the earlier value.
    for (const OsXmlAtom* row = document.Root()->FirstChild(); row != nullptr;
         row = row->NextSibling()) {
        const OsXmlAtom* const number = row->FirstChild();
        const OsXmlAtom* const value = number == nullptr ? nullptr : number->NextSibling();
        if (value != nullptr) {
            const std::string digits(document.Data(*number));
            (*a_table)[std::strtoul(digits.c_str(), nullptr, 10)] = document.Data(*value);
        }
    }
    return true;
}

void HistoryReporter::BeginScanReport(size_t a_endTimeBytes, HistoryInput* a_input)
{
    DevHistoryTime time = {};
    std::ranges::copy(a_input->ReadBytes(time.size()), time.begin());
    const OsTimeRecord start = UnpackTime(time);
    // The end time starts as a copy of the start time, and only its last bytes are replaced. With
    // a start of 10:20:30 and the two bytes 21 and 4, the scan ended at 10:21:04 on the same day.
    std::ranges::copy(a_input->ReadBytes(a_endTimeBytes), time.end() - a_endTimeBytes);
    const OsTimeRecord end = UnpackTime(time);
    // Once set, this stays set, so later scans are reported even if the clock was turned back in
    // between. A scan that began exactly at a_after isn't reported.
    m_isReported |= m_after == nullptr || COsTime::GetDifference(&start, m_after) > 0;
    // The difference is in milliseconds. Scans shorter than a second, or with an end before the
    // start after a clock change, count as 1 second.
    m_scanSeconds = std::max<int64_t>(COsTime::GetDifference(&end, &start) / 1000, 1);

    constexpr const char* format = "%04d/%02d/%02d %02d:%02d:%02d";
    // Assigns instead of appending, which drops the text of an earlier scan that wasn't reported
    // or had no settings item.
    m_scan = "\t<scan>\n";
    Add("key",
        m_model + "_" + m_serialNumber + "_" + FormatTime("%04d%02d%02d%02d%02d%02d", start));
    Add("model", m_model);
    Add("serialnumber", m_serialNumber);
    Add("hstfile", m_path, true);
    Add("scanstart", FormatTime(format, start));
    Add("scanend", FormatTime(format, end));
    Add("scantime", std::to_string(m_scanSeconds));
}

// Needs the duration from BeginScanReport, so the times must come before the sheet count in a
// record. 50 sheets in 40 seconds give 50 / (40 / 60) = 75 sheets per minute.
void HistoryReporter::AddSheetCount(uint32_t a_count)
{
    Add("totalsheetcount", std::to_string(a_count));
    if (a_count != 0) {
        char text[32];
        constexpr double minute = 60;
        std::snprintf(text, sizeof text, "%g",
                      a_count / (static_cast<double>(m_scanSeconds) / minute));
        Add("ppm", text);
    }
}

void HistoryReporter::AddScanStatus(uint32_t a_status)
{
    // A number that isn't in the table gives an empty status. With the usual table, 12 is ENDOFJOB
    // and is reported as "success", while 23 is reported as "paperjam".
    const std::string name = OsToLower(m_statuses[a_status]);
    Add("status", name == "endofjob" ? "success" : name);
}

// ---- Settings

void HistoryReporter::WriteScanReport(std::string_view a_packedSettings)
{
    // m_scan is empty if settings appear without a scan before them, for example two settings
    // items in a row.
    if (!m_isReported || m_scan.empty()) {
        return;
    }
    // The settings get their own input, so damage inside them can't move the position in the
    // history.
    HistoryInput input(a_packedSettings);
    const uint32_t flags = input.ReadNumber(1);
    // The rules stand between the flags and the first setting, so they must be read here although
    // they are written after the settings.
    const std::string rules =
        (flags & g_devSettingsRules) != 0 ? UnpackSortingRules(input.ReadBlock(2)) : std::string();
    // Ends even with damaged settings: each call consumes at least the byte of an id, and reading
    // past the end empties the input.
    while (!input.IsAtEnd()) {
        AddNextSetting(&input, (flags & g_devSettingsSidesEqual) != 0);
    }
    Write(m_scan);
    Write(rules + "\t</scan>\n");
    m_scan.clear();
}

std::string HistoryReporter::UnpackSortingRules(std::string_view a_packedRules)
{
    char* text = nullptr;
    std::string rules;
    if (COsXml::Unpack(&text, reinterpret_cast<const unsigned char*>(a_packedRules.data()),
                       static_cast<unsigned>(a_packedRules.size()), CDbSorter::GetStringList(),
                       0)) {
        // Copies the text, because the buffer from Unpack is freed below. If unpacking fails, the
        // scan is reported without rules.
        rules = std::string(OsStrOrDefault(text)) + "\n";
    }
    OsMemFree(text);
    return rules;
}

std::string GetSettingName(const DbLookup2* a_lookup, unsigned a_id)
{
    constexpr std::string_view prefix = "DB_ID_";
    if (a_lookup == nullptr) {
        char text[32];
        std::snprintf(text, sizeof text, "edbid%03u", a_id);
        return text;
    }
    const std::string_view name = a_lookup->name;
    // The driver's own name is used unchanged if there is one. Otherwise DB_ID_ is removed and the
    // rest is put in lower case, so DB_ID_ABC becomes "abc". An id without a lookup record, such
    // as 7, becomes "edbid007".
    return *a_lookup->driverLexicon != '\0'
               ? a_lookup->driverLexicon
               : OsToLower(name.starts_with(prefix) ? name.substr(prefix.size()) : name);
}

std::string GetValueName(DbLookup2* a_lookup, int a_value)
{
    const DbValueNames* const word =
        a_lookup == nullptr ? nullptr : CDbLookup::FindDbEnum(a_lookup, a_value);
    const char* const text = word == nullptr          ? ""
                             : *word->lexicon != '\0' ? word->lexicon
                                                      : word->name;
    // Keeps the number visible if the value has no name or the setting is unknown: 3 becomes
    // "ENUM_3".
    return *text != '\0' ? text : "ENUM_" + std::to_string(a_value);
}

std::string HistoryReporter::ReadSettingValue(HistoryInput* a_input, DbLookup2* a_lookup,
                                              uint8_t a_attributes) const
{
    // The value doesn't contain its own type or length. Wrong attributes would therefore also
    // shift the position of the settings that follow.
    switch (a_attributes & g_devAttributeContainer) {
    case DB_CONTAINERTYPE_ENUM:
        return GetValueName(a_lookup, static_cast<int>(a_input->ReadNumber(1)));
    case DB_CONTAINERTYPE_STRING:
        return std::string(a_input->ReadText());
    default:
        // One-byte numbers are unsigned, from 0 to 255. Four-byte numbers are signed, so FF FF FF
        // FF gives -1.
        return (a_attributes & g_devAttributeByte) != 0
                   ? std::to_string(a_input->ReadNumber(1))
                   : std::to_string(static_cast<int32_t>(a_input->ReadNumber(4)));
    }
}

void HistoryReporter::AddNextSetting(HistoryInput* a_input, bool a_areSidesEqual)
{
    unsigned id = a_input->ReadNumber(1);
    // Larger ids take a second byte, which is added to the first: g_devSettingsLongId followed by
    // 4 means g_devSettingsLongId + 4.
    id += id == g_devSettingsLongId ? a_input->ReadNumber(1) : 0;
    DbLookup2* const record = m_lookup.FindEdbid(static_cast<int>(id));
    const std::string name = GetSettingName(record, id);
    const auto found = m_attributes.find(id);
    // The table holds the attributes as decimal text. A setting that isn't in the table gets 0,
    // which has no camera bits, so a single value is read for it.
    const auto attributes = static_cast<uint8_t>(
        found == m_attributes.end() ? 0 : std::strtoul(found->second.c_str(), nullptr, 10));
    const unsigned container = attributes & g_devAttributeContainer;
    const bool isText = container == DB_CONTAINERTYPE_STRING;
    // Without camera bits the setting applies to the scanner as a whole and has one value and no
    // suffix.
    if ((attributes & g_devAttributeCameras) == 0) {
        return Add(name, ReadSettingValue(a_input, record, attributes), isText);
    }
    // If a named value is the same for all four cameras, it is stored once, with a flag in its
    // byte. The flag may be looked for only in this case, because in other values the same bit can
    // be part of the data.
    const bool isCommon = (attributes & g_devAttributeCameras) == g_devAttributeCameras &&
                          container == DB_CONTAINERTYPE_ENUM &&
                          a_input->IsFlagInNextByte(g_devSettingsAllBins);
    std::string value =
        isCommon
            ? GetValueName(record, static_cast<int>(a_input->ReadNumber(1) & ~g_devSettingsAllBins))
            : "";
    // Must have the same order as g_devHistoryBins, because i selects both the camera and its
    // suffix.
    static constexpr std::array<const char*, 4> suffixes = {".fb00", ".rb00", ".fc00", ".rc00"};
    for (size_t i = 0; i < suffixes.size(); ++i) {
        const int bin = g_devHistoryBins[i];
        if ((attributes & DevGetHistoryBitOfCamera(bin)) != 0) {
            // If both sides are equal, a rear camera has no stored value and repeats the one in
            // value. This needs each rear camera to come directly after its front camera. Reading
            // here anyway would consume the bytes of the next camera or setting.
            if (!isCommon && !(a_areSidesEqual && DbIsRearBin(bin))) {
                value = ReadSettingValue(a_input, record, attributes);
            }
            Add(name + suffixes[i], value, isText);
        }
    }
}

} // namespace

// Returns OS_STS_SUCCESS if scans were reported, OS_STS_NOTAVAILABLE if the report was written but
// contains no scans, and otherwise OS_STS_FAILED. An empty a_historyPath counts as an empty
// history.
EOSSTS DevWriteHistoryReport(const std::string& a_historyPath, const std::string& a_reportPath,
                             const OsTimeRecord* a_after)
{
    std::string history;
    uid_t owner = 0;
    const EOSSTS found = a_historyPath.empty()
                             ? OS_STS_SUCCESS
                             : OsReadFileAndOwner(a_historyPath, -1, &history, &owner);
    // Checked before the report is opened, so an existing report stays untouched if the history
    // can't be read.
    if (found != OS_STS_SUCCESS) {
        OS_LOG_ERROR("OsMemSharedAllocReadonly failed...<%s>", a_historyPath.c_str());
        return OS_STS_FAILED;
    }
    COsFile report;
    if (report.Open(a_reportPath.c_str(), OS_FILEOPEN_CREATE, OS_FILEACCESS_READWRITE,
                    OS_FILESHARE_NONE) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Open failed...<%s>", a_reportPath.c_str());
        return OS_STS_FAILED;
    }
    // history must outlive this call, since the reporter keeps views into it.
    const EOSSTS status = HistoryReporter(a_historyPath, &report, a_after).Read(history);
    // Closes the file before the status is checked, so that an error on closing also counts as a
    // failure and the file is no longer open when it is deleted.
    const EOSSTS closed = report.Close();
    if ((status == OS_STS_SUCCESS || status == OS_STS_NOTAVAILABLE) && closed == OS_STS_SUCCESS) {
        return status;
    }
    std::ignore =
        COsFile::Delete(a_reportPath.c_str(), OS_FILETYPE_FILE); // the report is incomplete
    return OS_STS_FAILED;
}
