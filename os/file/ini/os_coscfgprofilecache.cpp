// Reads INI files, merges the changes of this process with those of other processes, and writes the
// files.

#include "os/file/ini/os_coscfgprofilecache.h"

#include <algorithm>
#include <chrono>
#include <climits>
#include <cstdlib>
#include <fcntl.h>
#include <strings.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <thread>
#include <utility>

#include "os/base/os_cfgsecret.h"
#include "os/base/os_coslog.h"
#include "os/base/os_openfile.h"
#include "os/file/os_cosfile.h"
#include "os/file/os_cosfilesuccessor.h"

static constexpr const char* s_tooLarge = "profile is too large to be changed...<%s>";

OsIniFolderLock::OsIniFolderLock(const std::string& a_iniPath)
{
    // If a_iniPath is a link, the folder of its target must be locked, because the target is the
    // file that will be replaced.
    char resolved[PATH_MAX];
    const std::string file =
        realpath(a_iniPath.c_str(), resolved) == nullptr ? a_iniPath : resolved;
    const size_t slash = file.rfind('/');
    const std::string folder = slash == std::string::npos ? "." : file.substr(0, slash + 1);
    m_folder = OsOpenFile(folder, O_RDONLY | O_DIRECTORY);
    if (!m_folder) {
        // A folder that can't be opened can't be locked, either. Report success, so that the caller
        // continues without the lock.
        m_isLocked = true;
        return;
    }
    // Don't wait forever, because the process that holds the lock may be suspended.
    constexpr int limit = 10'000; // milliseconds
    for (int waited = 0; waited < limit && !m_isLocked; ++waited) {
        m_isLocked = flock(m_folder.Get(), LOCK_EX | LOCK_NB) == 0;
        if (!m_isLocked) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    }
    if (!m_isLocked) {
        OS_LOG_ERROR("profile is locked...<%s>", a_iniPath.c_str());
    }
}

// Releases the lock explicitly. A child process that was forked while this object existed has a
// copy of the descriptor, which would keep the lock.
OsIniFolderLock::~OsIniFolderLock()
{
    if (m_folder && m_isLocked) {
        flock(m_folder.Get(), LOCK_UN);
    }
}

bool OsIniCache::ApplyEdits(const std::vector<Edit>& a_edits, OsIniText& a_text)
{
    bool isDone = true;
    for (const Edit& edit : a_edits) {
        isDone = (edit.value ? a_text.Set(edit.section, edit.key, *edit.value)
                             : a_text.Delete(edit.section, edit.key)) &&
                 isDone;
    }
    return isDone;
}

// Reads an INI file, and applies the changes of this process that haven't been written yet. Returns
// false if the file exists but can't be read, or if the text becomes too large. If the file can't
// be read, the previous text is kept.
bool OsIniCache::Load(IniFile& a_file)
{
    const OsFileState state(a_file.path);
    const std::optional<std::string> content =
        OsReadIniFile(a_file.path, OsIniText::ms_maxFileSize);
    if (!content) {
        OS_LOG_DEBUG("profile fopen failed...<%s>", a_file.path.c_str());
        a_file.state = {};
        return !state;
    }
    a_file.text = OsIniText(*content);
    a_file.state = state;
    // If another process has enlarged the INI file, the changes of this process may no longer fit,
    // because the size of INI files is limited.
    if (!ApplyEdits(a_file.edits, a_file.text)) {
        OS_LOG_SEVERE(s_tooLarge, a_file.path.c_str());
        return false;
    }
    return true;
}

// Reads an INI file again if another process has changed it, and applies the changes of this
// process to the new text. If the file was deleted, the previous text is kept.
void OsIniCache::ReloadIfChanged(IniFile& a_file)
{
    const OsFileState state(a_file.path);
    if (state && state != a_file.state) {
        if (!a_file.edits.empty()) {
            OS_LOG_DEBUG("we're reloading over a dirty profile...<%s>", a_file.path.c_str());
        }
        std::ignore = Load(a_file); // after an error, the previous text is used
    }
}

OsIniCache::IniFile* OsIniCache::Find(const std::string& a_path)
{
    const auto found = std::find_if(m_files.begin(), m_files.end(),
                                    [&](const IniFile& a_each) { return a_each.path == a_path; });
    return found == m_files.end() ? nullptr : &*found;
}

// Writes all INI files and removes them from the cache. A file that can't be written remains in the
// cache, because its folder may become available again.
void OsIniCache::FlushAndEvictAllFiles()
{
    std::erase_if(m_files, [](IniFile& a_file) {
        const bool isWritten = Flush(a_file) == OS_STS_SUCCESS;
        if (!isWritten) {
            OS_LOG_ERROR("profile can't be written yet...<%s>", a_file.path.c_str());
        }
        return isWritten;
    });
}

OsIniCache::IniFile* OsIniCache::FindOrLoadFile(const std::string& a_path)
{
    if (a_path.empty() || a_path.size() >= g_osPathSize) {
        return nullptr;
    }
    if (IniFile* const found = Find(a_path)) {
        ReloadIfChanged(*found);
        return found;
    }
    if (m_files.size() >= ms_maxFiles) {
        FlushAndEvictAllFiles();
    }
    IniFile& iniFile = m_files.emplace_back();
    iniFile.path = a_path;
    std::ignore = Load(iniFile); // after an error, the text is empty
    return &iniFile;
}

std::optional<std::string> OsIniCache::Get(const std::string& a_path, const char* a_section,
                                           const char* a_key)
{
    const OsGuard guard(m_lock);
    const IniFile* const iniFile = FindOrLoadFile(a_path);
    const std::optional<std::string_view> value =
        iniFile == nullptr ? std::nullopt : iniFile->text.Get(a_section, a_key);
    return value ? std::optional(std::string(*value)) : std::nullopt;
}

EOSSTS OsIniCache::Change(const std::string& a_path, Edit a_edit)
{
    const OsGuard guard(m_lock);
    IniFile* const iniFile = FindOrLoadFile(a_path);
    if (iniFile == nullptr) {
        OS_LOG_SEVERE("failed to create profile...<%s>", a_path.c_str());
        return OS_STS_FAILED;
    }
    const bool isChange = a_edit.value || iniFile->text.HasKey(a_edit.section, a_edit.key);
    if (!ApplyEdits({a_edit}, iniFile->text)) {
        OS_LOG_SEVERE(s_tooLarge, a_path.c_str());
        return OS_STS_FAILED;
    }
    if (!isChange) {
        return OS_STS_SUCCESS; // there was nothing to delete, so the file needn't be written
    }
    std::erase_if(iniFile->edits, [&](const Edit& a_old) {
        return strcasecmp(a_old.section.c_str(), a_edit.section.c_str()) == 0 &&
               strcasecmp(a_old.key.c_str(), a_edit.key.c_str()) == 0;
    });
    iniFile->edits.push_back(std::move(a_edit));
    return OS_STS_SUCCESS;
}

bool OsIniCache::HasUnwrittenChanges(const std::string& a_path)
{
    const OsGuard guard(m_lock);
    const IniFile* const iniFile = Find(a_path);
    return iniFile != nullptr && !iniFile->edits.empty();
}

EOSSTS OsIniCache::Flush(const std::string& a_path)
{
    const OsGuard guard(m_lock);
    IniFile* const iniFile = Find(a_path);
    if (iniFile == nullptr) {
        OS_LOG_SEVERE("s_aoscfgprofile is full...sorry...<%s>", a_path.c_str());
        return OS_STS_FAILED;
    }
    return Flush(*iniFile);
}

EOSSTS OsIniCache::Flush(IniFile& a_file)
{
    if (a_file.edits.empty()) {
        return OS_STS_SUCCESS;
    }
    const char* const path = a_file.path.c_str();
    OS_LOG_DEBUG("trying to write profile...<%s>", path);
    const OsIniFolderLock lock(a_file.path);
    if (!lock || !Load(a_file)) {
        return OS_STS_FAILED;
    }
    const std::string content = a_file.text.ToFileContent();
    // A file that not all users can read must stay like this if it contains passwords, or if an
    // administrator has protected it. A file with a NUL is no INI file, but a private file that
    // another user has moved here.
    const OsFd opened = OsOpenFile(a_file.path, O_RDONLY);
    struct stat old = {};
    const bool isConfidential = opened && fstat(opened.Get(), &old) == 0 &&
                                (old.st_mode & S_IROTH) == 0 &&
                                (OsHasSecretValue(content) || content.find('\0') != content.npos ||
                                 OsIsProtectedFile(a_file.path, opened));
    OsFileReplacer file;
    if (!isConfidential) {
        file.SetPermissions(OsGetSharedFileMode()); // other users must be able to change it, too
    }
    if (file.CreateTemporary(a_file.path, OS_FILETYPE_FILE) != OS_STS_SUCCESS ||
        !OsWriteAll(file.GetFd(), content.data(), content.size()) ||
        file.Commit() != OS_STS_SUCCESS) {
        OS_LOG_DEBUG("Could not truncate the file, it might be readonly...<%s>", path);
        return OS_STS_FAILED;
    }
    a_file.edits.clear();
    a_file.state = OsFileState(a_file.path);
    OS_LOG_DEBUG("profile successfully written...<%s>", path);
    return OS_STS_SUCCESS;
}
