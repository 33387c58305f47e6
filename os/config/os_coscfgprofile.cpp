// INI files, read and edited through a cache of eight.

#include <algorithm>
#include <cctype>
#include <cstring>
#include <mutex>
#include <optional>
#include <string>
#include <strings.h>
#include <sys/stat.h>
#include <vector>

#include "os/base/os_coslog.h"
#include "os/base/os_fd.h"
#include "os/base/text/os_cosstring.h"
#include "os/config/os_coscfg.h"
#include "os/config/os_initext.h"
#include "os/file/os_cosfile.h"
#include "os/process/os_cossync.h"

namespace {

// Reads and edits INI files through one cache for the whole process. The profile functions of
// COsCfg check their arguments, take the lock and hand over to the cache, which finds or loads the
// profile and rereads it first if the file on disk has changed. An edit changes the text in memory
// and also joins a list, so that it can be applied again after a reread. It goes to the file with
// a flush, either on request or when a ninth file needs room. The functions for constants and the
// registry choose a file and then go the same way.
constexpr const char* s_tooLarge = "profile is too large to be changed...<%s>";

// Tells one state of a file from another.
struct FileState {
    // The inode number, which can show that another file has taken this path even if size and time
    // are equal.
    uint64_t file = 0;
    int64_t size = -1; // there is none
    int64_t seconds = 0;
    int64_t nanoseconds = 0;
    bool operator==(const FileState&) const = default;
};

struct Edit {
    std::string section;
    std::string key;
    std::optional<std::string> value; // none: the key goes
};

struct Profile {
    std::string path;
    FileState state;         // of the file when it was read
    OsIniText text;          // the file with the edits
    std::vector<Edit> edits; // not written yet
};

// Call it only under a CacheGuard. The pointers from Find and FindOrLoad point into m_profiles, so
// they are good only until the next FindOrLoad, which may move or clear the profiles.
class ProfileCache {
public:
    EOSSTS Get(const char* a_path, const char* a_section, const char* a_key, char* a_out,
               size_t a_size);
    EOSSTS Change(const char* a_path, Edit a_edit);
    EOSSTS Flush(const char* a_path);

private:
    static constexpr size_t ms_most = 8;

    Profile* Find(const char* a_path);
    Profile* FindOrLoad(const char* a_path);
    static EOSSTS Flush(Profile& a_profile);

    std::vector<Profile> m_profiles;
};

ProfileCache s_cache;
std::mutex s_mutex; // guards the cache; no spin lock, since files are written under it

// Nobody may cancel a thread that holds the cache.
class CacheGuard {
    // Must stay the first member: it is made before the lock is taken and goes after the lock is
    // released, so there is no moment at which a cancelled thread could leave the mutex locked.
    const OsNoCancel m_noCancel;
    const std::lock_guard<std::mutex> m_guard{s_mutex};
};

FileState StateOf(const std::string& a_path)
{
    struct stat state;
    // A failed stat gives the default state, whose size of -1 no real file has.
    if (stat(a_path.c_str(), &state) != 0) {
        return {};
    }
    return {state.st_ino, state.st_size, state.st_mtim.tv_sec, state.st_mtim.tv_nsec};
}

bool Apply(const std::vector<Edit>& a_edits, OsIniText& a_text)
{
    bool isDone = true;
    for (const Edit& edit : a_edits) {
        // The call stands to the left of &&, so the remaining edits are still applied after one
        // has failed.
        isDone = (edit.value ? a_text.Set(edit.section, edit.key, *edit.value)
                             : a_text.Delete(edit.section, edit.key)) &&
                 isDone;
    }
    return isDone;
}

// What the cache takes of a file, and one byte more when there is more; empty without a file.
std::string ReadFile(const char* a_path)
{
    // The extra room lets the result be longer than ms_most, which is how CreateOwn notices a file
    // that is too large to copy.
    std::string content(OsIniText::ms_most + 2, '\0');
    char* buffer = content.data();
    uint32_t length = 0;
    if (COsFile::ReadFile(a_path, &buffer, true, static_cast<uint32_t>(content.size()), &length) !=
        OS_STS_SUCCESS) {
        OS_LOG_DEBUG("profile fopen failed...<%s>", a_path);
    }
    content.resize(length);
    return content;
}

void Load(Profile& a_profile)
{
    // The state is taken before the text. If someone writes the file in between, the stored state
    // is the older one and the next Refresh reads again; in the other order that change would go
    // unnoticed.
    a_profile.state = StateOf(a_profile.path);
    a_profile.text = OsIniText(ReadFile(a_profile.path.c_str()));
    // An edit that doesn't fit any more isn't reported here. Flush applies the edits again and
    // fails then.
    Apply(a_profile.edits, a_profile.text);
}

// Another process may have written the file since: its changes and ours both count. Without a
// file the text that we know stays.
void Refresh(Profile& a_profile)
{
    const FileState state = StateOf(a_profile.path);
    if (state.size >= 0 && state != a_profile.state) {
        if (!a_profile.edits.empty()) {
            OS_LOG_DEBUG("we're reloading over a dirty profile...<%s>", a_profile.path.c_str());
        }
        Load(a_profile);
    }
}

Profile* ProfileCache::Find(const char* a_path)
{
    // Paths are compared as plain text, so two spellings of the same file get two profiles.
    const auto found = std::find_if(m_profiles.begin(), m_profiles.end(),
                                    [&](const Profile& a_each) { return a_each.path == a_path; });
    return found == m_profiles.end() ? nullptr : &*found;
}

// Returns null only for a path that is null, empty or too long. A file that doesn't exist gives an
// empty profile, so that a first edit can create it.
Profile* ProfileCache::FindOrLoad(const char* a_path)
{
    if (a_path == nullptr || *a_path == '\0' || std::strlen(a_path) >= g_osPathSize) {
        return nullptr;
    }
    if (Profile* const found = Find(a_path)) {
        Refresh(*found);
        return found;
    }
    // The ninth path empties the whole cache: all eight profiles are flushed and dropped, not just
    // one.
    if (m_profiles.size() == ms_most) {
        for (Profile& profile : m_profiles) {
            Flush(profile);
        }
        m_profiles.clear();
    }
    Profile& profile = m_profiles.emplace_back();
    // Load takes the path from the profile, so it must be set first.
    profile.path = a_path;
    Load(profile);
    return &profile;
}

EOSSTS ProfileCache::Get(const char* a_path, const char* a_section, const char* a_key, char* a_out,
                         size_t a_size)
{
    *a_out = '\0';
    const Profile* const profile = FindOrLoad(a_path);
    const std::optional<std::string_view> value =
        profile == nullptr ? std::nullopt : profile->text.Get(a_section, a_key);
    if (!value) {
        return OS_STS_FAILED;
    }
    // A string_view need not end with a zero byte; the temporary string gives SStrCpy one that
    // does.
    COsString::SStrCpy(a_out, a_size, std::string(*value).c_str());
    return OS_STS_SUCCESS;
}

EOSSTS ProfileCache::Change(const char* a_path, Edit a_edit)
{
    Profile* const profile = FindOrLoad(a_path);
    if (profile == nullptr) {
        OS_LOG_SEVERE("failed to create profile...<%s>", a_path == nullptr ? "" : a_path);
        return OS_STS_FAILED;
    }
    // Has to be asked before Apply, since a deleted key is gone afterwards. Setting a value counts
    // as a change even if the value is the same.
    const bool isChange = a_edit.value || profile->text.Has(a_edit.section, a_edit.key);
    // An edit that fails here doesn't join the list, so later flushes aren't held up by it.
    if (!Apply({a_edit}, profile->text)) {
        OS_LOG_SEVERE(s_tooLarge, a_path);
        return OS_STS_FAILED;
    }
    if (!isChange) {
        return OS_STS_SUCCESS; // there was nothing to delete: the file stays as it is
    }
    // The list keeps one edit for a key, the latest, whatever the case of the letters: setting
    // "Gain" and then deleting "gain" leaves only the deletion. The move of a_edit must come after
    // this, because the comparison reads it.
    std::erase_if(profile->edits, [&](const Edit& a_old) {
        return strcasecmp(a_old.section.c_str(), a_edit.section.c_str()) == 0 &&
               strcasecmp(a_old.key.c_str(), a_edit.key.c_str()) == 0;
    });
    profile->edits.push_back(std::move(a_edit));
    return OS_STS_SUCCESS;
}

EOSSTS ProfileCache::Flush(const char* a_path)
{
    // Find, not FindOrLoad: a flush doesn't load anything, and a path that isn't in the cache is a
    // failure.
    Profile* const profile = a_path == nullptr ? nullptr : Find(a_path);
    if (profile == nullptr) {
        OS_LOG_SEVERE("s_aoscfgprofile is full...sorry...<%s>", a_path == nullptr ? "" : a_path);
        return OS_STS_FAILED;
    }
    return Flush(*profile);
}

EOSSTS ProfileCache::Flush(Profile& a_profile)
{
    if (a_profile.edits.empty()) {
        return OS_STS_SUCCESS;
    }
    const char* const path = a_profile.path.c_str();
    OS_LOG_DEBUG("trying to write profile...<%s>", path);
    // Takes in what others have written up to now, so that replacing the file doesn't undo their
    // changes.
    Refresh(a_profile);
    // On this and the next failure the edits stay in the list, and a later flush tries them again.
    if (!Apply(a_profile.edits, a_profile.text)) { // the file has grown meanwhile
        OS_LOG_SEVERE(s_tooLarge, path);
        return OS_STS_FAILED;
    }
    const std::string content = a_profile.text.ToFile();
    if (COsFile::ReplaceFile(path, content.data(), content.size()) != OS_STS_SUCCESS) {
        OS_LOG_DEBUG("Could not truncate the file, it might be readonly...<%s>", path);
        return OS_STS_FAILED;
    }
    chmod(path, OsSharedFileMode()); // whoever uses the file next may have to write it too
    a_profile.edits.clear();
    // Without the new state, the next Refresh would take our own write for that of another process
    // and read the file again.
    a_profile.state = StateOf(a_profile.path);
    OS_LOG_DEBUG("profile successfully written...<%s>", path);
    return OS_STS_SUCCESS;
}

// What would not read back as it was written.
bool IsLine(const char* a_text) { return std::strpbrk(a_text, "\r\n") == nullptr; }

// A null a_value means deletion. The section may be empty, the key may not. The checks come first
// because a std::string can't be made from a null pointer.
EOSSTS Change(const char* a_file, const char* a_section, const char* a_key, const char* a_value)
{
    if (a_section == nullptr || a_key == nullptr || *a_key == '\0' || !IsLine(a_section) ||
        !IsLine(a_key)) {
        OS_LOG_SEVERE("bad key...<%s>", a_key == nullptr ? "" : a_key);
        return OS_STS_FAILED;
    }
    Edit edit = {a_section, a_key, std::nullopt};
    if (a_value != nullptr) {
        edit.value = a_value;
    }
    const CacheGuard guard;
    return s_cache.Change(a_file, std::move(edit));
}

} // namespace

// Always takes the lock: nobody outside could hold it already.
EOSSTS COsCfg::ProfileGet(const char* a_file, const char* a_section, const char* a_key, char* a_out,
                          size_t a_size, [[maybe_unused]] bool a_lock)
{
    // With a size of 0 there is no room even for the closing zero byte, so this is checked before
    // anything is written to a_out.
    if (a_out == nullptr || a_size == 0) {
        return OS_STS_FAILED;
    }
    if (a_section == nullptr || a_key == nullptr) {
        *a_out = '\0';
        return OS_STS_FAILED;
    }
    const CacheGuard guard;
    return s_cache.Get(a_file, a_section, a_key, a_out, a_size);
}

EOSSTS COsCfg::ProfileSet(const char* a_file, const char* a_section, const char* a_key,
                          const char* a_value)
{
    // Null must be refused here, since Change would take it as an order to delete the key.
    if (a_value == nullptr || !IsLine(a_value)) {
        OS_LOG_SEVERE("bad value...<%s>", a_key == nullptr ? "" : a_key);
        return OS_STS_FAILED;
    }
    return Change(a_file, a_section, a_key, a_value);
}

EOSSTS COsCfg::ProfileDelete(const char* a_file, const char* a_section, const char* a_key)
{
    return Change(a_file, a_section, a_key, nullptr);
}

EOSSTS COsCfg::ProfileFlush(const char* a_file)
{
    const CacheGuard guard;
    return s_cache.Flush(a_file);
}

// The constants files: the user's own once there is one, else the shared one.
EOSSTS COsCfg::ConstIniGet(const char* a_section, const char* a_key, char* a_out, size_t a_size)
{
    const char* const own = Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_CONST_INI);
    if (own == nullptr) {
        return OS_STS_FAILED;
    }
    // Asked anew for each call, so reading moves to the user's own file as soon as ConstIniSet has
    // created it.
    const bool hasOwn = COsFile::Exists(own);
    return ProfileGet(hasOwn ? own : GetText(OS_CFGTAG_CONST_INI_SHARED), a_section, a_key, a_out,
                      a_size);
}

// The user's own file begins as a copy of the shared one.
static EOSSTS CreateOwn(const char* a_own, const char* a_shared)
{
    const std::string content = ReadFile(a_shared);
    // ReadFile cuts off what is too long; without this check the user's own file could begin as an
    // incomplete copy. A missing shared file gives an empty one.
    if (content.size() > OsIniText::ms_most) {
        OS_LOG_SEVERE(s_tooLarge, a_shared);
        return OS_STS_FAILED;
    }
    const EOSSTS status = COsFile::ReplaceFile(a_own, content.data(), content.size());
    return status == OS_STS_SUCCESS ? status : OS_STS_FAILED;
}

EOSSTS COsCfg::ConstIniSet(const char* a_section, const char* a_key, const char* a_value)
{
    const char* const own = Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_CONST_INI);
    if (own == nullptr) {
        return OS_STS_FAILED;
    }
    // The copy is written to disk at once and before ProfileSet, so that the profile is loaded
    // with the shared values. The edit itself waits for a flush.
    if (!COsFile::Exists(own) &&
        CreateOwn(own, GetText(OS_CFGTAG_CONST_INI_SHARED)) != OS_STS_SUCCESS) {
        return OS_STS_FAILED;
    }
    return ProfileSet(own, a_section, a_key, a_value);
}

EOSSTS COsCfg::ConstIniFlush()
{
    const char* const own = Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_CONST_INI);
    if (own == nullptr) {
        return OS_STS_FAILED;
    }
    // ConstIniSet creates the file before it edits, so without a file there is nothing to write.
    return COsFile::Exists(own) ? ProfileFlush(own) : OS_STS_SUCCESS;
}

EOSSTS COsCfg::GetRegistry(int a_kind, const char* a_key, char* a_out, size_t a_size,
                           [[maybe_unused]] int a_reserved)
{
    static constexpr const char* sections[] = {"machine", "user"};
    const char* const folder = Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_SYSTEM_DIRECTORY);
    if (folder == nullptr) {
        return OS_STS_FAILED;
    }
    const std::string file =
        std::string(folder) + '/' + GetText(OS_CFGTAG_MODEL_DIRECTORY) + "/registry.ini";
    if (!COsFile::Exists(file.c_str())) {
        return OS_STS_FAILED;
    }
    // Kind 1 is the section "machine" and kind 2 is "user"; the check keeps a_kind - 1 inside the
    // array. A missing file is reported before a bad kind.
    if (a_kind < 1 || a_kind > 2) {
        OS_LOG_SEVERE("bad a_eoscfgregistry...%d", a_kind);
        return OS_STS_BADARGUMENT;
    }
    std::string key = a_key == nullptr ? "" : a_key;
    // Everything but letters and digits becomes an underscore: "Scan-1\Mode" is looked up as
    // "Scan_1_Mode". The parameter is an unsigned char because isalnum isn't defined for negative
    // values.
    std::replace_if(
        key.begin(), key.end(), [](unsigned char a_each) { return !std::isalnum(a_each); }, '_');
    return ProfileGet(file.c_str(), sections[a_kind - 1], key.c_str(), a_out, a_size);
}
