// The functions of CPackage that open a package of scanner files, or the script from which a
// package is created, and return the properties of the package.

#include "os/file/package/pg_cpackageimpl.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <strings.h>
#include <vector>

#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strgive.h"

static std::string NormalizePath(std::string a_path)
{
    a_path.resize(static_cast<size_t>(COsFile::PathNormalize(a_path.data(), '/') - a_path.data()));
    return a_path;
}

// Returns the file name extension with its dot. Ignores dots in the names of folders.
static std::string GetExtension(const std::string& a_path)
{
    const size_t dot = a_path.rfind('.');
    const bool isThere = dot != std::string::npos && a_path.find('/', dot) == std::string::npos;
    return isThere ? a_path.substr(dot) : "";
}

static std::string ReplaceExtension(const std::string& a_path, std::string_view a_extension)
{
    return a_path.substr(0, a_path.size() - GetExtension(a_path).size()) + std::string(a_extension);
}

EPGSTS CPackageImpl::Fail(const char* a_operation, const std::string& a_what)
{
    m_error = a_what;
    OS_LOG_ERROR("CPackage::%s(): %s", a_operation, a_what.c_str());
    return PG_STS_FAILED;
}

void CPackageImpl::Cleanup()
{
    EndReadingFiles();
    m_path.clear();
    m_package = {};
    m_currentFile = 0;
}

EPGSTS CPackageImpl::Close()
{
    Cleanup();
    m_error.clear();
    return PG_STS_SUCCESS;
}

EPGSTS CPackageImpl::OpenFile(const char* a_path)
{
    constexpr const char* description = "Test file: INTERNAL USE ONLY";
    constexpr const char* version = "Pre-release";
    Cleanup();
    if (a_path == nullptr) {
        return Fail("OpenFile", "Invalid Parameter");
    }
    const std::string path = NormalizePath(a_path);
    if (strcasecmp(GetExtension(path).c_str(), ".script") == 0) {
        return OpenScript(a_path);
    }
    PgFile file;
    file.name = path.substr(path.rfind('/') + 1); // npos + 1 is 0
    if (file.name.empty() || file.name.size() > g_pgMaxNameLength) {
        return Fail("OpenFile", "Missing NAME for file 1");
    }
    m_path = ReplaceExtension(path, PgGetFileExtension(PG_TYPE_FIRMWARE));
    m_package.type = PG_TYPE_FIRMWARE;
    m_package.description = description;
    m_package.version = version;
    file.description = description;
    file.version = version;
    file.type = PG_TYPE_FIRMWARE;
    file.destination = PG_DESTINATION_SCANNER;
    m_package.files = {file};
    return PG_STS_SUCCESS;
}

// Sets the version, model and type of the package from the path of its script, which usually has
// the form drive\version\model\type\name.script. Values in the script itself will replace these
// values.
void CPackageImpl::SetPackagePropertiesFromPath(const std::string& a_scriptPath)
{
    std::vector<std::string> parts;
    for (size_t begin = 0; begin <= a_scriptPath.size(); begin += parts.back().size() + 1) {
        parts.push_back(a_scriptPath.substr(begin, a_scriptPath.find('\\', begin) - begin));
    }
    parts.resize(std::max<size_t>(parts.size(), 4));
    m_package.version = parts[1].substr(0, g_pgMaxVersionLength);
    m_package.model = static_cast<uint32_t>(std::strtoul(parts[2].c_str(), nullptr, 10));
    m_package.type = strcasecmp(parts[3].c_str(), "CT") == 0 ? PG_TYPE_COLORTABLE
                     : parts[3] == "FW"                      ? PG_TYPE_FIRMWARE
                     : parts[3] == "LG"                      ? PG_TYPE_LANGUAGE
                     : parts[3] == "CD"                      ? PG_TYPE_ECDO
                                                             : PG_TYPE_NONE;
}

EPGSTS CPackageImpl::OpenScript(const char* a_path)
{
    Cleanup();
    if (a_path == nullptr) {
        return Fail("OpenScript", "Invalid Parameter");
    }
    const std::string path = NormalizePath(a_path);
    std::string script;
    if (!PgReadFile(path, &script, &m_error)) {
        return Fail("OpenScript", m_error);
    }
    SetPackagePropertiesFromPath(a_path);
    if (!PgParseScript(script, &m_package, &m_error)) {
        Cleanup();
        return PG_STS_FAILED;
    }
    m_path = ReplaceExtension(path, PgGetFileExtension(m_package.type));
    return PG_STS_SUCCESS;
}

EPGSTS CPackageImpl::OpenPackage(const char* a_path)
{
    Cleanup();
    if (a_path == nullptr) {
        return Fail("OpenPackage", "Invalid Parameter");
    }
    const std::string path = NormalizePath(a_path);
    if (!PgReadPackageDescription(path, &m_package, &m_error)) {
        Cleanup();
        return Fail("OpenPackage", m_error);
    }
    m_path = path;
    return PG_STS_SUCCESS;
}

EPGSTS CPackageImpl::FileFirst()
{
    m_currentFile = 0;
    return PG_STS_SUCCESS;
}

EPGSTS CPackageImpl::FileNext()
{
    if (m_currentFile + 1 >= m_package.files.size()) {
        m_error = "No more Files";
        OS_LOG_DEBUG("CPackage::FileNext(): %s", m_error.c_str());
        return PG_STS_FAILED;
    }
    ++m_currentFile;
    return PG_STS_SUCCESS;
}

EPGSTS CPackageImpl::Set(EPGFIELD a_field, const char* a_text)
{
    OS_LOG_DEBUG("CPackage::Set...%d %s", a_field, OsStrOrDefault(a_text));
    return PG_STS_FAILED;
}

// Returns a field as a string. Supports only the fields from PG_FIELD_FILEDESCRIPTION on.
std::string CPackageImpl::GetFieldText(EPGFIELD a_field, const PgFile& a_file) const
{
    const std::string texts[] = {
        a_file.description,
        std::to_string(a_file.destination),
        a_file.name,
        std::to_string(a_file.size),
        std::to_string(a_file.type),
        a_file.version,
        m_error,
        std::to_string(m_package.model),
        m_package.description,
        std::to_string(m_package.type),
        m_package.version,
    };
    static_assert(std::size(texts) == PG_FIELD_VERSION - PG_FIELD_FILEDESCRIPTION + 1);
    return texts[a_field - PG_FIELD_FILEDESCRIPTION];
}

EPGSTS CPackageImpl::Get(EPGFIELD a_field, char* a_buffer, int a_size)
{
    if (a_buffer == nullptr || a_size < 0) {
        return PG_STS_FAILED;
    }
    if (a_field < PG_FIELD_FILEDATA || a_field > PG_FIELD_VERSION) {
        return Fail("Get", "Unrecognized field: " + std::to_string(a_field));
    }
    const size_t room = static_cast<size_t>(a_size);
    const bool hasFile = m_currentFile < m_package.files.size();
    if (a_field <= PG_FIELD_FILEVERSION && !hasFile) {
        return Fail("Get", "No more Files");
    }
    const PgFile file = hasFile ? m_package.files[m_currentFile] : PgFile();
    if (a_field == PG_FIELD_FILEDATA) {
        const bool isRead = PgReadFilePart(m_path, file.offset, std::min<size_t>(room, file.size),
                                           a_buffer, &m_error);
        return isRead ? PG_STS_SUCCESS : Fail("Get", m_error);
    }
    const std::string value = a_field == PG_FIELD_FILETAG
                                  ? std::string(file.tag.begin(), file.tag.end())
                                  : GetFieldText(a_field, file) + '\0';
    value.copy(a_buffer, room);
    return PG_STS_SUCCESS;
}

void CPackage::BaseNameFromDir(char* a_path, char* a_out)
{
    std::string folder = a_path;
    if (folder.ends_with('\\')) {
        folder.pop_back();
        a_path[folder.size()] = '\0';
    }
    // If there is no backslash, the complete string is the name, because npos + 1 is 0.
    std::ignore = OsStrCopyToBuffer(a_out, g_osPathSize, folder.substr(folder.rfind('\\') + 1));
}

CPackage::CPackage() : m_impl(OS_NEW(CPackageImpl)) {}
CPackage::~CPackage() = default;

// Forwards a call, and returns PG_STS_FAILED if a_impl is null. OsCallImpl would return 0, which
// isn't a valid EPGSTS.
template <class Operation, class... Args>
static EPGSTS ForwardOrFail(const OsPtr<CPackageImpl>& a_impl, Operation a_operation,
                            Args... a_args)
{
    return OsCallImplOr(PG_STS_FAILED, a_impl, a_operation, a_args...);
}

EPGSTS CPackage::OpenFile(const char* a_path)
{
    return ForwardOrFail(m_impl, &CPackageImpl::OpenFile, a_path);
}
EPGSTS CPackage::OpenScript(const char* a_path)
{
    return ForwardOrFail(m_impl, &CPackageImpl::OpenScript, a_path);
}
EPGSTS CPackage::OpenPackage(const char* a_path)
{
    return ForwardOrFail(m_impl, &CPackageImpl::OpenPackage, a_path);
}
EPGSTS CPackage::Close() { return ForwardOrFail(m_impl, &CPackageImpl::Close); }
void CPackage::Cleanup() { OsCallImpl(m_impl, &CPackageImpl::Cleanup); }
EPGSTS CPackage::Pack() { return ForwardOrFail(m_impl, &CPackageImpl::Pack); }
EPGSTS CPackage::Unpack() { return ForwardOrFail(m_impl, &CPackageImpl::Unpack); }
EPGSTS CPackage::FileFirst() { return ForwardOrFail(m_impl, &CPackageImpl::FileFirst); }
EPGSTS CPackage::FileNext() { return ForwardOrFail(m_impl, &CPackageImpl::FileNext); }
EPGSTS CPackage::Get(EPGFIELD a_field, char* a_buffer, int a_size)
{
    return ForwardOrFail(m_impl, &CPackageImpl::Get, a_field, a_buffer, a_size);
}
EPGSTS CPackage::Set(EPGFIELD a_field, const char* a_text)
{
    return ForwardOrFail(m_impl, &CPackageImpl::Set, a_field, a_text);
}
EPGSTS CPackage::GetPacket(unsigned char* a_buffer, int a_size, int* a_read, int* a_percent,
                           unsigned char* a_fileDone, EPGDESTINATION a_destination)
{
    return ForwardOrFail(m_impl, &CPackageImpl::GetPacket, a_buffer, a_size, a_read, a_percent,
                         a_fileDone, a_destination);
}
