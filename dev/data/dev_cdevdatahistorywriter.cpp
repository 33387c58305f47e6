// Adds the record of a scan to a scanner's history.

#include <algorithm>
#include <cstdlib>
#include <optional>

#include "dev/data/dev_cdevdatahistory.h"
#include "os/base/os_bytes.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_xmlelement.h"
#include "os/file/os_ownedfile.h"
#include "os/file/resource/os_cosresource.h"

namespace {

// The items at the start of the history file, such as the serial number. Later scans change some of
// them.
class Start {
public:
    // All items at the start of the file fit into this many bytes.
    static constexpr size_t ms_maxBytes = 4096;

    static Start CreateHeader(const std::string& a_serialNumber, const std::string& a_model,
                              uint32_t a_driverVersion);
    // Reads the start of the file from a_bytes, which may contain more data. Returns nothing if the
    // start is damaged.
    static std::optional<Start> Read(const std::string& a_bytes);

    const std::string& Bytes() const { return m_bytes; }
    uint32_t GetLastSettingsOffset() const
    {
        return OsReadLittleEndian<uint32_t>(&m_bytes[m_lastSettingsOffset]);
    }
    uint32_t GetLastSettingsLength() const
    {
        return OsReadLittleEndian<uint32_t>(&m_bytes[m_lastSettingsOffset + 4]);
    }
    void SetLastSettings(size_t a_offset, size_t a_length);
    uint32_t GetLastDriverVersion() const
    {
        return OsReadLittleEndian<uint32_t>(&m_bytes[m_driverOffset]);
    }
    void SetLastDriverVersion(uint32_t a_version)
    {
        OsWriteLittleEndian<uint32_t>(&m_bytes[m_driverOffset], a_version);
    }
    // Returns the index of an application in the file's table of applications. If the application
    // is missing, adds it. Returns nothing if the table is full.
    std::optional<size_t> FindOrAddApplication(const std::string& a_application);

private:
    std::string m_bytes;
    // The positions in m_bytes of the items that later scans change.
    size_t m_lastSettingsOffset = 0;
    size_t m_applicationsOffset = 0;
    size_t m_driverOffset = 0;
};

std::string CreateNameField(const std::string& a_name)
{
    std::string field = a_name.substr(0, g_devHistoryNameBytes);
    field.resize(g_devHistoryNameBytes);
    return field;
}

Start Start::CreateHeader(const std::string& a_serialNumber, const std::string& a_model,
                          uint32_t a_driverVersion)
{
    std::string bytes;
    const auto add = [&bytes](DevHistoryItem a_item, const std::string& a_content) {
        bytes += a_item;
        bytes += a_content;
    };
    add(DEV_HISTORY_SERIALNUMBER, CreateNameField(a_serialNumber));
    add(DEV_HISTORY_MODEL, CreateNameField(a_model));
    add(DEV_HISTORY_LASTSETTINGS, std::string(8, '\0'));
    add(DEV_HISTORY_APPLICATIONS,
        std::string(g_devHistoryApplicationCount * g_devHistoryNameBytes, '\0'));
    add(DEV_HISTORY_LASTDRIVER, std::string(4, '\0'));
    Start start = *Read(bytes);
    start.SetLastDriverVersion(a_driverVersion);
    return start;
}

std::optional<Start> Start::Read(const std::string& a_bytes)
{
    Start start;
    for (size_t at = 0; at < a_bytes.size();) {
        const char item = a_bytes[at++];
        size_t length = 0;
        switch (item) {
        case DEV_HISTORY_SERIALNUMBER:
        case DEV_HISTORY_MODEL:
            length = g_devHistoryNameBytes;
            break;
        case DEV_HISTORY_LASTSETTINGS:
            start.m_lastSettingsOffset = at;
            length = 8;
            break;
        case DEV_HISTORY_APPLICATIONS:
            start.m_applicationsOffset = at;
            length = g_devHistoryApplicationCount * g_devHistoryNameBytes;
            break;
        case DEV_HISTORY_LASTDRIVER:
            start.m_driverOffset = at;
            length = 4;
            break;
        default:
            if (a_bytes.size() - at < 4) {
                return {};
            }
            length = 4 + size_t{OsReadLittleEndian<uint32_t>(&a_bytes[at])};
        }
        if (a_bytes.size() - at < length) {
            return {};
        }
        at += length;
        if (item == DEV_HISTORY_LASTDRIVER) {
            start.m_bytes = a_bytes.substr(0, at);
            return start.m_lastSettingsOffset != 0 && start.m_applicationsOffset != 0
                       ? std::optional(start)
                       : std::nullopt;
        }
    }
    return {};
}

void Start::SetLastSettings(size_t a_offset, size_t a_length)
{
    OsWriteLittleEndian<uint32_t>(&m_bytes[m_lastSettingsOffset], static_cast<uint32_t>(a_offset));
    OsWriteLittleEndian<uint32_t>(&m_bytes[m_lastSettingsOffset + 4],
                                  static_cast<uint32_t>(a_length));
}

std::optional<size_t> Start::FindOrAddApplication(const std::string& a_application)
{
    const std::string cut = CreateNameField(a_application.substr(0, g_devHistoryNameBytes - 1));
    for (size_t place = 0; place < g_devHistoryApplicationCount; ++place) {
        const size_t at = m_applicationsOffset + place * g_devHistoryNameBytes;
        if (m_bytes[at] == '\0') {
            m_bytes.replace(at, g_devHistoryNameBytes, cut);
        }
        if (m_bytes.compare(at, g_devHistoryNameBytes, cut) == 0) {
            return place;
        }
    }
    return {};
}

// ---- Tables

uint32_t GetDriverVersionNumber()
{
    COsResource number;
    return number.Open(g_osResourceLocal, "VERSIONSIMPLE") == OS_STS_SUCCESS
               ? static_cast<uint32_t>(
                     std::strtoul(std::string(number.GetText()).c_str(), nullptr, 10))
               : 0;
}

void AppendTextItem(std::string* a_bytes, DevHistoryItem a_item, std::string_view a_text)
{
    *a_bytes += a_item;
    OsAppendLittleEndian<uint32_t>(a_bytes, static_cast<uint32_t>(a_text.size()));
    *a_bytes += a_text;
}

std::string CreateAttributesXml(const DevSettingAttributes& a_attributes)
{
    std::string text = "<db>";
    for (size_t id = 0; id < a_attributes.size(); ++id) {
        if (a_attributes[id] != 0) {
            text += "<i><i>" + std::to_string(id) + "</i><m>" + std::to_string(a_attributes[id]) +
                    "</m></i>";
        }
    }
    return text + "</db>";
}

std::string CreateStatusNamesXml()
{
    // The names of the statuses, indexed by EDEVSTS.
    static constexpr const char* names[] = {
        "SUCCESS",
        "FAIL",
        "BADARG",
        "BUSY",
        "CALIBRATIONREQUIRED",
        "CANCEL",
        "CLEANGUIDES",
        "COVEROPEN",
        "CRITICALERROR",
        "DISCONNECTED",
        "DOUBLEDOCUMENT",
        "ECDOCUSTOMLEARNFAIL",
        "ENDOFJOB",
        "ENDOFOUTPUT",
        "LAMPSWARMINGUP",
        "LOWMEMORY",
        "NOFEEDERFOUND",
        "NOIMAGEAVAILABLE",
        "NOPRINTHEADFOUND",
        "NOTCOMPLETE",
        "NOTENOUGHCOLOR",
        "NOTENOUGHPAGES",
        "NOWHITEPATCHFOUND",
        "PAPERJAM",
        "PROCESSERROR",
        "NOMEDIA",
        "ENDOFSHEET",
        "ENDOFMESSAGES",
        "BLANKIMAGE",
        "USERACTION",
        "USERINPUT",
        "NOTOWNER",
        "LAST",
    };
    static_assert(std::size(names) == DEV_STS_LAST + 1);
    std::string text = "<edevsts>";
    for (size_t status = 0; status < std::size(names); ++status) {
        text += "<i><i>" + std::to_string(status) + "</i><t>" + names[status] + "</t></i>";
    }
    return text + "</edevsts>";
}

std::string CreateHistoryTables(uint32_t a_driverVersion, const std::string& a_attributesXml)
{
    constexpr uint16_t format = 1;
    std::string bytes(1, DEV_HISTORY_FORMAT);
    OsAppendLittleEndian<uint16_t>(&bytes, format);
    bytes += DEV_HISTORY_DRIVER;
    OsAppendLittleEndian<uint32_t>(&bytes, a_driverVersion);
    COsResource lookup;
    if (lookup.Open(g_osResourceLocal, "LOOKUP") == OS_STS_SUCCESS) {
        AppendTextItem(&bytes, DEV_HISTORY_LOOKUP, {lookup.GetPointer(), lookup.GetSize()});
    }
    AppendTextItem(&bytes, DEV_HISTORY_ATTRIBUTES, a_attributesXml);
    AppendTextItem(&bytes, DEV_HISTORY_STATUSES, CreateStatusNamesXml());
    return bytes;
}

// ---- Record

DevHistoryTime PackTime(const OsTimeRecord& a_time)
{
    constexpr int first = 1900;
    const auto byte = [](int a_value) { return static_cast<uint8_t>(a_value); };
    return {byte(a_time.year - first), byte(a_time.month),  byte(a_time.day),
            byte(a_time.hour),         byte(a_time.minute), byte(a_time.second)};
}

// Returns the item DEV_HISTORY_TIMES: the start time of a scan, and the last bytes of its end time.
// The bytes before them are the same in both times.
std::string CreateTimesItem(const OsTimeRecord& a_start, const OsTimeRecord& a_end)
{
    const DevHistoryTime start = PackTime(a_start);
    const DevHistoryTime end = PackTime(a_end);
    const auto last = end.end() - 1;
    const auto differing = std::mismatch(end.begin(), last, start.begin()).first;
    std::string bytes(1, static_cast<char>(DEV_HISTORY_TIMES + (last - differing)));
    bytes.append(start.begin(), start.end());
    return bytes.append(differing, end.end());
}

// Appends a letter and a count. The letter shows the size of the count: a_oneByteItem for 1 byte,
// and the next two letters of the alphabet for 2 and 4 bytes.
void AppendCountItem(std::string* a_bytes, DevHistoryItem a_oneByteItem, size_t a_count)
{
    const size_t width = a_count <= UINT8_MAX ? 0 : a_count <= UINT16_MAX ? 1 : 2;
    *a_bytes += static_cast<char>(a_oneByteItem + width);
    std::string number;
    OsAppendLittleEndian<uint32_t>(&number, static_cast<uint32_t>(a_count));
    a_bytes->append(number, 0, g_devHistoryCountBytes[width]);
}

std::string Application()
{
    std::string name = COsCfg::GetText(OS_CFGTAG_APPLICATION);
    if (name.find(".exe") != name.npos || name.find(".EXE") != name.npos) {
        name.resize(name.rfind('.'));
    }
    return name.substr(name.rfind('/') + 1);
}

std::string CreateScanRecord(Start* a_header, const DevScanResult& a_result)
{
    std::string bytes = CreateTimesItem(a_result.start, OsSystemTime());
    const std::string application = Application();
    if (!application.empty()) {
        const std::optional<size_t> place = a_header->FindOrAddApplication(application);
        if (place) {
            bytes += static_cast<char>(DEV_HISTORY_KNOWNAPPLICATION + *place);
        } else {
            bytes += DEV_HISTORY_APPLICATION;
            bytes += application + '\0';
        }
    }
    const std::pair<DevHistoryItem, unsigned> counts[] = {
        {DEV_HISTORY_IMAGES, a_result.images},
        {DEV_HISTORY_SHEETS, a_result.sheets},
        {DEV_HISTORY_MULTIFEEDS, a_result.multifeeds}};
    for (const auto& [item, count] : counts) {
        if (count != 0) {
            AppendCountItem(&bytes, item, count);
        }
    }
    constexpr size_t maxLength = 255;
    const std::string user = OsStrOrDefault(g_poscfg->InfoGetString(OS_CFGINFO_OS_USERNAME));
    if (!user.empty()) {
        AppendTextItem(&bytes, DEV_HISTORY_USER, std::string_view(user).substr(0, maxLength));
    }
    bytes += DEV_HISTORY_STATUS;
    return bytes += static_cast<char>(a_result.status);
}

// ---- File

// The history file. While a record is being written, a second file contains the previous size of
// the history file and its previous first bytes. If the writer is killed, the next writer restores
// the history with this second file.
class HistoryFile {
public:
    explicit HistoryFile(std::string a_path) : m_path(std::move(a_path)) {}

    EOSSTS Open();
    bool IsNew() const { return m_size == 0; }
    size_t Size() const { return m_size; }
    // Returns a_length bytes from a_offset on, or fewer at the end of the file or after an error.
    std::string Read(size_t a_offset, size_t a_length);
    // Renames a history that is damaged or too long. The next scan then begins a new history.
    void RenameDamagedFile();
    EOSSTS Append(const std::string& a_header, const std::string& a_bytes);

    // The attributes of the last record, which describe how the values of its settings are written
    // (DevSettingAttributes). They are stored in a separate file.
    std::string Attributes() const { return ReadCompanionFile(".attributes"); }
    void DeleteAttributes() const { DeleteCompanionFile(".attributes"); }
    void SetAttributes(const std::string& a_text) const;

private:
    std::string ReadCompanionFile(const char* a_extension) const;
    void DeleteCompanionFile(const char* a_extension) const;
    EOSSTS Write(size_t a_offset, const std::string& a_bytes);
    EOSSTS RestorePreviousState(size_t a_previousSize, const std::string& a_previousHeader);

    const std::string m_path;
    COsFile m_file;
    size_t m_size = 0;
};

std::string HistoryFile::ReadCompanionFile(const char* a_extension) const
{
    std::string text;
    uid_t owner = 0;
    std::ignore =
        OsReadFileAndOwner(m_path + a_extension, -1, &text, &owner); // the file may not exist
    return text;
}

void HistoryFile::DeleteCompanionFile(const char* a_extension) const
{
    // The file may not exist.
    std::ignore = COsFile::Delete((m_path + a_extension).c_str(), OS_FILETYPE_FILE);
}

void HistoryFile::SetAttributes(const std::string& a_text) const
{
    const std::string path = m_path + ".attributes";
    // Ignore errors: if this file is missing, the next scan writes the attributes to the history
    // again.
    std::ignore = COsFile::ReplaceFile(path.c_str(), a_text.data(), a_text.size());
}

EOSSTS HistoryFile::Open()
{
    EOSSTS status =
        m_file.Open(m_path.c_str(), OS_FILEOPEN_ALWAYS, OS_FILEACCESS_READWRITE, OS_FILESHARE_NONE);
    uint32_t size = 0;
    status = status == OS_STS_SUCCESS ? m_file.Size(&size) : status;
    m_size = size;
    const std::string before = ReadCompanionFile(".before");
    if (status == OS_STS_SUCCESS && before.size() >= 4) {
        const uint32_t complete = OsReadLittleEndian<uint32_t>(before.data());
        const std::string header = before.substr(4);
        // Another user could have moved a private file here, so write only a real header to the
        // history.
        const std::optional<Start> start = Start::Read(header);
        const bool isValid = complete == 0 || (start && start->Bytes() == header);
        status = isValid && complete <= m_size ? RestorePreviousState(complete, header) : status;
    }
    if (status != OS_STS_SUCCESS) {
        OS_LOG_SEVERE("Open failed...<%s>", m_path.c_str());
    }
    return status;
}

std::string HistoryFile::Read(size_t a_offset, size_t a_length)
{
    if (a_offset >= m_size) {
        return {};
    }
    std::string bytes(std::min(a_length, m_size - a_offset), '\0');
    size_t count = 0;
    EOSSTS status = m_file.SetFilePointer(OS_FILEPOINTER_START, static_cast<uint32_t>(a_offset));
    status = status == OS_STS_SUCCESS ? m_file.Read(bytes.data(), bytes.size(), &count) : status;
    bytes.resize(status == OS_STS_SUCCESS ? count : 0);
    return bytes;
}

void HistoryFile::RenameDamagedFile()
{
    OS_LOG_ERROR("Bad history file...<%s>", m_path.c_str());
    // The result doesn't matter, because no data is waiting to be written.
    std::ignore = m_file.Close();
    const std::string aside = m_path + "." + OsTimeDigits(OsSystemTime()).text;
    if (COsFile::Move(m_path.c_str(), aside.c_str()) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Move failed...<%s>", aside.c_str());
    }
}

EOSSTS HistoryFile::Write(size_t a_offset, const std::string& a_bytes)
{
    size_t count = 0;
    const EOSSTS status =
        m_file.SetFilePointer(OS_FILEPOINTER_START, static_cast<uint32_t>(a_offset));
    if (status != OS_STS_SUCCESS) {
        return status;
    }
    const EOSSTS written = m_file.Write(a_bytes.data(), a_bytes.size(), &count);
    return written == OS_STS_SUCCESS && count != a_bytes.size() ? OS_STS_IOERROR : written;
}

EOSSTS HistoryFile::RestorePreviousState(size_t a_previousSize, const std::string& a_previousHeader)
{
    EOSSTS status = a_previousSize == 0 ? OS_STS_SUCCESS : Write(0, a_previousHeader);
    status = status == OS_STS_SUCCESS ? m_file.SetFilePointer(OS_FILEPOINTER_START,
                                                              static_cast<uint32_t>(a_previousSize))
                                      : status;
    status = status == OS_STS_SUCCESS ? m_file.SetEndOfFile() : status;
    status = status == OS_STS_SUCCESS ? m_file.Flush() : status;
    if (status == OS_STS_SUCCESS) {
        m_size = a_previousSize;
        DeleteCompanionFile(".before");
    }
    return status;
}

EOSSTS HistoryFile::Append(const std::string& a_header, const std::string& a_bytes)
{
    if (a_bytes.size() > UINT32_MAX - m_size) {
        RenameDamagedFile(); // the file would become too long for 32-bit positions
        return OS_STS_FAILED;
    }
    const std::string path = m_path + ".before";
    const std::string start = Read(0, a_header.size());
    std::string before;
    OsAppendLittleEndian<uint32_t>(&before, static_cast<uint32_t>(m_size));
    before += start;
    EOSSTS status = COsFile::ReplaceFile(path.c_str(), before.data(), before.size());
    if (status != OS_STS_SUCCESS) {
        return status;
    }
    status = Write(m_size, a_bytes);
    if (status == OS_STS_SUCCESS && m_size != 0 && start != a_header) {
        status = Write(0, a_header);
    }
    status = status == OS_STS_SUCCESS ? m_file.Flush() : status;
    if (status != OS_STS_SUCCESS) {
        OS_LOG_SEVERE("Write failed...<%s>", m_path.c_str());
        std::ignore = RestorePreviousState(
            m_size, start); // if this fails, the next writer restores the history
        return status;
    }
    DeleteCompanionFile(".before");
    return status;
}

std::string GetHistoryFileName(const DevScannerNames& a_scanner)
{
    std::string model(a_scanner.model.size() + 1, '\0');
    COsFile::GetSafeFileName(model.data(), model.size(), a_scanner.model.c_str());
    model.pop_back();
    return model + "_" + a_scanner.serialNumber + ".hst";
}

} // namespace

EOSSTS DevAddHistoryRecord(const DevDataFolderLock& a_folder, const DevScannerNames& a_scanner,
                           const DevScanResult& a_result, const DevScanSettings& a_settings)
{
    HistoryFile file(a_folder.GetPath(GetHistoryFileName(a_scanner)));
    const EOSSTS status = file.Open();
    if (status != OS_STS_SUCCESS) {
        return status;
    }
    const uint32_t driver = GetDriverVersionNumber();
    std::optional<Start> start =
        file.IsNew() ? Start::CreateHeader(a_scanner.serialNumber, a_scanner.model, driver)
                     : Start::Read(file.Read(0, Start::ms_maxBytes));
    if (!start ||
        start->GetLastSettingsOffset() + uint64_t{start->GetLastSettingsLength()} > file.Size()) {
        file.RenameDamagedFile();
        return OS_STS_FAILED;
    }

    // The bytes to append to the history: new tables if necessary (CreateHistoryTables), then the
    // record of the scan.
    std::string bytes;
    const std::string attributes = CreateAttributesXml(a_settings.attributes);
    const bool hasTables = !file.IsNew() && start->GetLastDriverVersion() == driver;
    const bool hasSameAttributes = hasTables && file.Attributes() == attributes;
    if (!hasTables) {
        bytes = CreateHistoryTables(driver, attributes);
        start->SetLastDriverVersion(driver);
    } else if (!hasSameAttributes) {
        AppendTextItem(&bytes, DEV_HISTORY_ATTRIBUTES, attributes);
    }
    if (!hasSameAttributes) {
        // Delete the old attributes now, because the process may be killed before it stores the new
        // attributes.
        file.DeleteAttributes();
    }
    bytes += CreateScanRecord(&*start, a_result);
    const std::string& block = a_settings.block;
    if (start->GetLastSettingsLength() == block.size() &&
        file.Read(start->GetLastSettingsOffset(), block.size()) == block) {
        bytes += DEV_HISTORY_SAMESETTINGS;
    } else {
        AppendCountItem(&bytes, DEV_HISTORY_SETTINGS, block.size());
        const size_t before = file.IsNew() ? start->Bytes().size() : file.Size();
        start->SetLastSettings(before + bytes.size(), block.size());
        bytes += block;
    }
    // In an existing file, Append replaces the header. A new file has no header yet, so pass the
    // header as the beginning of the new bytes.
    const EOSSTS written =
        file.Append(start->Bytes(), file.IsNew() ? start->Bytes() + bytes : bytes);
    if (written == OS_STS_SUCCESS && !hasSameAttributes) {
        file.SetAttributes(attributes);
    }
    return written;
}
