// The implementation of COsResource, except for the functions that return versions.

#include "os/file/resource/os_cosresource.h"

#include <cstring>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "os/base/memory/os_mappedfile.h"
#include "os/base/os_mutex.h"
#include "os/base/text/os_strgive.h"
#include "os/base/text/os_utf8.h"
#include "os/config/os_coscfg.h"
#include "os/file/os_cosfile.h"
#include "os/file/resource/os_resourcedirectory.h"

std::string COsResource::GetPath(const char* a_file)
{
    char path[g_osPathSize] = "";
    if (strcmp(a_file, g_osResourceLocal) == 0) {
        const char* configured = COsCfg::GetText(OS_CFGTAG_DRIVER_PATH);
        COsCfg::GetCurrentBinaryPath(path, sizeof path);
        return *configured == '\0' ? path : configured;
    }
    return COsFile::PathAbsolute(path, sizeof(path), a_file) == OS_STS_SUCCESS ? path : "";
}

class COsResourceImpl {
public:
    static constexpr const char* ms_noImplMessage = "m_posresourceimpl is null...";

    EOSSTS Open(const char* a_file, const char* a_name, EOSRESOURCETYPE a_type);
    std::string_view GetData() const { return m_data; }
    void Close()
    {
        m_file.reset();
        m_data = {};
    }

    EOSSTS FindFirst(const char* a_file, char* a_name, size_t a_size);
    EOSSTS FindNext(char* a_name, size_t a_size);
    void FindClose() { m_remainingResources.reset(); }

private:
    std::shared_ptr<const OsMappedFile> m_file; // null if no resource is open
    std::string_view m_data;
    std::optional<std::vector<OsResource>> m_remainingResources; // what FindNext will return
};

// Returns a mapping of this library in memory, and keeps it for later calls. If an update of the
// driver replaces the library file, the running code still needs the resources of the old file.
static std::shared_ptr<const OsMappedFile> MapThisLibrary(const std::string& a_path)
{
    static OsMutex s_lock;
    static std::string s_path;
    static std::shared_ptr<const OsMappedFile> s_file;
    const OsGuard guard(s_lock);
    if (s_file != nullptr && a_path == s_path) {
        return s_file;
    }
    auto file = std::make_shared<const OsMappedFile>(a_path.c_str());
    if (s_file == nullptr && OsResourceDirectory().Read(file->GetContent()) == OS_STS_SUCCESS) {
        s_path = a_path;
        s_file = file;
    }
    return file;
}

static EOSSTS ReadResourceDirectory(const char* a_resourceName, const std::string& a_path,
                                    const OsMappedFile& a_mappedFile,
                                    OsResourceDirectory* a_directory)
{
    if (!a_mappedFile) {
        OS_LOG_DEBUG("open failed...<%s> <%s>", a_resourceName, a_path.c_str());
        return OS_STS_FAILED;
    }
    const EOSSTS status = a_directory->Read(a_mappedFile.GetContent());
    if (status == OS_STS_FAILED) {
        OS_LOG_ERROR("resource directory is damaged...<%s>", a_path.c_str());
    }
    return status;
}

EOSSTS COsResourceImpl::Open(const char* a_file, const char* a_name, EOSRESOURCETYPE)
{
    if (m_file) {
        OS_LOG_ERROR("this osresource is already in use...");
        return OS_STS_FAILED;
    }
    if (a_file == nullptr || a_name == nullptr) {
        OS_LOG_ERROR("null argument...");
        return OS_STS_FAILED;
    }
    const std::string path = COsResource::GetPath(a_file);
    m_file = std::strcmp(a_file, g_osResourceLocal) == 0
                 ? MapThisLibrary(path)
                 : std::make_shared<const OsMappedFile>(path.c_str());
    OsResourceDirectory directory;
    EOSSTS status = ReadResourceDirectory(a_name, path, *m_file, &directory);
    if (status == OS_STS_SUCCESS) {
        OS_LOG_DEBUG("opened...<%s> <%s>", a_name, path.c_str());
        if (const OsResource* resource = directory.Find(a_name)) {
            m_data = resource->data;
            OsMappedFile::ReadAhead(m_data);
            return OS_STS_SUCCESS;
        }
        OS_LOG_DEBUG("FindResource failed...<%s>", a_name);
        status = OS_STS_NOTAVAILABLE;
    } else if (status == OS_STS_NOTAVAILABLE) {
        OS_LOG_DEBUG("resource footer not found...<%s> <%s>", a_name, path.c_str());
    }
    Close();
    return status;
}

EOSSTS COsResourceImpl::FindFirst(const char* a_file, char* a_name, size_t a_size)
{
    m_remainingResources.reset();
    const std::string path = a_file == nullptr ? "" : COsResource::GetPath(a_file);
    const OsMappedFile file(path.c_str());
    OsResourceDirectory directory;
    const EOSSTS status = ReadResourceDirectory("", path, file, &directory);
    if (status == OS_STS_NOTAVAILABLE) {
        OS_LOG_DEBUG("footer is invalid...<%s> <%s>", a_file, path.c_str());
    }
    if (status != OS_STS_SUCCESS || directory.resources.empty()) {
        return OS_STS_NOTHING;
    }
    m_remainingResources = std::move(directory.resources);
    return FindNext(a_name, a_size);
}

EOSSTS COsResourceImpl::FindNext(char* a_name, size_t a_size)
{
    if (!m_remainingResources) {
        OS_LOG_ERROR("must call FindFirst first...");
        return OS_STS_FAILED;
    }
    if (m_remainingResources->empty()) {
        return OS_STS_NOTHING;
    }
    const EOSSTS status = OsStrCopyToBuffer(a_name, a_size, m_remainingResources->front().name);
    if (status == OS_STS_SUCCESS) { // after an error, the next call returns the same name
        m_remainingResources->erase(m_remainingResources->begin());
    }
    return status;
}

COsResource::COsResource() : m_impl(OS_NEW(COsResourceImpl)) {}
COsResource::~COsResource() = default;

EOSSTS COsResource::Open(const char* a_file, const char* a_name, EOSRESOURCETYPE a_type)
{
    return OsCallImpl(m_impl, &COsResourceImpl::Open, a_file, a_name, a_type);
}
const char* COsResource::GetPointer() const
{
    return OsCallImpl(m_impl, &COsResourceImpl::GetData).data();
}
size_t COsResource::GetSize() const { return OsCallImpl(m_impl, &COsResourceImpl::GetData).size(); }
std::string_view COsResource::GetText() const
{
    return OsUtf8SkipByteOrderMark(OsCallImpl(m_impl, &COsResourceImpl::GetData));
}
void COsResource::Close() { OsCallImpl(m_impl, &COsResourceImpl::Close); }

EOSSTS COsResource::FindFirst(const char* a_file, char* a_name, size_t a_size)
{
    return OsCallImpl(m_impl, &COsResourceImpl::FindFirst, a_file, a_name, a_size);
}
EOSSTS COsResource::FindNext(char* a_name, size_t a_size)
{
    return OsCallImpl(m_impl, &COsResourceImpl::FindNext, a_name, a_size);
}
void COsResource::FindClose() { OsCallImpl(m_impl, &COsResourceImpl::FindClose); }

EOSSTS COsResource::Update(const char* a_file, const char* a_name, EOSRESOURCETYPE a_type,
                           size_t a_size, void* a_data, bool a_read, size_t* a_outSize)
try {
    if (a_type != OS_RESOURCETYPE_TEXT) {
        OS_LOG_ERROR("Unrecognized resource type: %d", a_type);
        return OS_STS_FAILED;
    }
    if (a_file == nullptr || a_name == nullptr || (a_data == nullptr && a_size != 0) ||
        (a_read && a_outSize == nullptr)) {
        OS_LOG_ERROR("null argument...");
        return OS_STS_FAILED;
    }
    const std::string path = COsResource::GetPath(a_file);
    const OsMappedFile file(path.c_str());
    if (!file) {
        OS_LOG_ERROR("osfileBinary.Open...<%s>", path.c_str());
        return OS_STS_FAILED;
    }
    OsResourceDirectory directory;
    if (ReadResourceDirectory(a_name, path, file, &directory) == OS_STS_FAILED) {
        return OS_STS_FAILED;
    }

    const OsResource* resource = directory.Find(a_name);
    if (resource == nullptr && (a_read || a_size == 0)) {
        OS_LOG_ERROR("Resource <%s> not found in <%s>", a_name, path.c_str());
        return OS_STS_NOTAVAILABLE;
    }
    if (a_read) {
        *a_outSize = resource->data.size();
        if (resource->data.size() > a_size) {
            return OS_STS_NOROOM;
        }
        resource->data.copy(static_cast<char*>(a_data), a_size);
        return OS_STS_SUCCESS;
    }
    if (a_size == 0) {
        directory.resources.erase(directory.resources.begin() +
                                  (resource - directory.resources.data()));
    } else if (!directory.Set(a_name, {static_cast<char*>(a_data), a_size})) {
        OS_LOG_ERROR("no free slots...<%s> <%s>", a_name, path.c_str());
        return OS_STS_FAILED;
    }
    const std::string changed = directory.Write();
    const EOSSTS written = COsFile::ReplaceFile(path.c_str(), changed.data(), changed.size());
    return written == OS_STS_SUCCESS ? OS_STS_SUCCESS : OS_STS_FAILED;
}
OS_CATCH(OS_STS_FAILED)

EOSSTS COsResource::Dump(const char* a_file, const char* a_name, const char* a_output, bool)
{
    COsResource resource;
    const EOSSTS status = resource.Open(a_file, a_name);
    return status == OS_STS_SUCCESS
               ? COsFile::ReplaceFile(a_output, resource.GetPointer(), resource.GetSize())
               : status;
}
