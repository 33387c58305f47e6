#include "os/file/os_filewatch.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <fcntl.h>
#include <optional>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/inotify.h>
#include <sys/stat.h>

#include "os/base/memory/os_cosmem.h"
#include "os/base/os_openfile.h"
#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strlower.h"
#include "os/file/os_cosfileimpl.h"

// Returns the absolute path, because the program may change its current folder while it watches
// files. Returns an empty string if the path doesn't exist or is too long.
static std::string GetAbsolutePathOrEmpty(const std::string& a_path)
{
    char path[g_osPathSize] = "";
    const EOSSTS status = COsFile::PathAbsolute(path, sizeof(path), a_path.c_str());
    return status == OS_STS_SUCCESS ? path : "";
}

std::shared_ptr<OsFileWatch> OsFileWatch::WatchFolder(const std::string& a_folder,
                                                      std::string_view a_patterns)
{
    const auto watch = std::make_shared<OsFileWatch>();
    const std::string path = GetAbsolutePathOrEmpty(a_folder);
    if (path.empty()) {
        return nullptr;
    }
    watch->m_folder = path + '/';
    while (!a_patterns.empty()) {
        const std::string_view pattern = OsStrPopToken(&a_patterns, ';');
        if (!pattern.empty()) {
            watch->m_patterns.push_back(OsToLower(pattern));
        }
    }
    return watch->StartWatching() ? watch : nullptr;
}

std::shared_ptr<OsFileWatch> OsFileWatch::WatchFile(const std::string& a_file)
{
    const auto watch = std::make_shared<OsFileWatch>();
    const std::string path = GetAbsolutePathOrEmpty(a_file);
    const size_t slash = path.rfind('/');
    watch->m_folder = path.substr(0, slash + 1); // npos + 1 is 0
    watch->m_file = path.substr(slash + 1);
    return watch->StartWatching() ? watch : nullptr;
}

// Starts the inotify watches before it reads the files, so that no change in between is missed.
bool OsFileWatch::StartWatching()
{
    m_inotify.Reset(inotify_init1(IN_CLOEXEC | IN_NONBLOCK));
    m_stopEvent.Reset(eventfd(0, EFD_CLOEXEC));
    if (!m_stopEvent || !AddInotifyWatches()) {
        OS_LOG_ERROR("monitor>>> inotify failed...%d <%s>", errno, m_folder.c_str());
        return false;
    }
    if (m_isPolling) {
        OS_LOG_ERROR("monitor>>> no inotify left, so compare every second...<%s>",
                     m_folder.c_str());
    }
    Compare();
    return true;
}

// Makes inotify watch the folder or file. Must be called again after a change, because the folder
// or file may have been replaced. Returns false if the folder or file can't be watched.
//
// The system limits how many files the programs of a user can watch. If the limit is reached, sets
// m_isPolling, and only checks whether the folder or file exists.
bool OsFileWatch::AddInotifyWatches()
{
    constexpr uint32_t mask = IN_MODIFY | IN_CLOSE_WRITE | IN_DELETE_SELF | IN_MOVE_SELF;
    constexpr uint32_t folderMask =
        mask | IN_CREATE | IN_DELETE | IN_MOVED_FROM | IN_MOVED_TO | IN_ONLYDIR;
    const bool hasFolder = inotify_add_watch(m_inotify.Get(), m_folder.c_str(), folderMask) >= 0;
    // EBADF means that inotify_init1() has failed.
    m_isPolling = !hasFolder && (errno == EBADF || errno == ENOSPC || errno == ENOMEM);
    struct stat state;
    if (m_file.empty()) {
        return hasFolder || (m_isPolling && stat(m_folder.c_str(), &state) == 0);
    }
    // Watch the file itself, too. It can also be changed through a hard link in another folder.
    //
    // If the folder can't be watched, IN_ATTRIB reveals that the file was deleted or replaced.
    const std::string file = m_folder + m_file;
    inotify_add_watch(m_inotify.Get(), file.c_str(), hasFolder ? mask : mask | IN_ATTRIB);
    return stat(file.c_str(), &state) == 0;
}

void OsFileWatch::Stop() { eventfd_write(m_stopEvent.Get(), 1); }

// Programs usually truncate a file, write to it, and close it. To report this as a single change,
// the function waits until the file is closed, but not longer than 50 milliseconds.
OsFileWatch::Event OsFileWatch::WaitForChange()
{
    using Clock = std::chrono::steady_clock;
    constexpr int timeout = 50;        // milliseconds
    constexpr int pollInterval = 1000; // milliseconds
    constexpr Clock::time_point never = Clock::time_point::max();
    Clock::time_point due = never;
    for (;;) {
        pollfd ends[] = {{m_stopEvent.Get(), POLLIN, 0}, {m_inotify.Get(), POLLIN, 0}};
        const int wait = due != never ? timeout : m_isPolling ? pollInterval : -1;
        const int ready = OsPollCancellable(ends, std::size(ends), wait);
        if (ready < 0 && errno != EINTR) {
            OS_LOG_ERROR("monitor>>> poll failed...<%s>", m_folder.c_str());
            return Event::FAILED;
        }
        if (ends[0].revents != 0) {
            return Event::STOPPED;
        }
        const Activity activity = ends[1].revents == 0 ? Activity::NONE : ReadPendingEvents();
        if (activity == Activity::CONTINUING) {
            due = std::min(due, Clock::now() + std::chrono::milliseconds(timeout));
        }
        const bool isTimeToCompare = m_isPolling && ready == 0;
        if (activity != Activity::DONE && !isTimeToCompare && Clock::now() < due) {
            continue;
        }
        due = never;
        if (!AddInotifyWatches()) {
            OS_LOG_ERROR("monitor>>> _wstat failed...<%s>", (m_folder + m_file).c_str());
            return Event::FAILED;
        }
        if (Compare()) {
            return Event::CHANGED;
        }
    }
}

// Reads the pending events. The result depends on the last event about a watched file: CONTINUING
// if a program may still be writing to the file, otherwise DONE. Returns NONE if there is no such
// event.
OsFileWatch::Activity OsFileWatch::ReadPendingEvents()
{
    Activity activity = Activity::NONE;
    alignas(inotify_event) char buffer[16 * 1024];
    const ssize_t count = read(m_inotify.Get(), buffer, sizeof(buffer));
    for (ssize_t at = 0; at < count;) {
        const auto* event = reinterpret_cast<const inotify_event*>(buffer + at);
        // An event without a name concerns the watched folder or file itself, or reports that
        // events were lost.
        if (event->len == 0 || IsWatchedFile(event->name)) {
            const bool goesOn = (event->mask & (IN_CREATE | IN_MODIFY)) != 0;
            activity = goesOn ? Activity::CONTINUING : Activity::DONE;
        }
        at += static_cast<ssize_t>(sizeof(inotify_event) + event->len);
    }
    return activity;
}

// Returns true if the file a_name in the folder is watched.
bool OsFileWatch::IsWatchedFile(std::string_view a_name) const
{
    if (!m_file.empty()) {
        return a_name == m_file;
    }
    const std::string name = OsToLower(a_name);
    return m_patterns.empty() ||
           std::any_of(m_patterns.begin(), m_patterns.end(), [&name](const std::string& a_pattern) {
               return COsString::StrWildCmp(a_pattern.c_str(), name.c_str()) == 0;
           });
}

// Returns a checksum of the file's content, or std::nullopt if the file can't be read.
static std::optional<uint64_t> HashFileContent(const std::string& a_path)
{
    // Without O_NONBLOCK, opening a named pipe would wait until another process opens it for
    // writing.
    const OsFd file = OsOpenFile(a_path, O_RDONLY | O_NONBLOCK);
    struct stat state;
    if (!file || fstat(file.Get(), &state) != 0 || !S_ISREG(state.st_mode)) {
        return std::nullopt;
    }
    uint64_t hash = OsHashString("");
    char piece[16 * 1024];
    size_t count = 0;
    do {
        if (!OsReadAll(file.Get(), piece, sizeof(piece), &count)) {
            return std::nullopt;
        }
        hash = OsHashString({piece, count}, hash);
    } while (count == sizeof(piece));
    return hash;
}

static std::string GetModificationTimeText(const std::string& a_path)
{
    struct stat state = {};
    stat(a_path.c_str(), &state);
    return std::to_string(state.st_mtim.tv_sec) + '.' + std::to_string(state.st_mtim.tv_nsec);
}

bool OsFileWatch::HasFileChanged(const std::string& a_path)
{
    std::optional<uint64_t> checksum = HashFileContent(a_path);
    if (!m_file.empty()) {
        // For a single file, a new modification time also counts as a change. The time is combined
        // with the checksum of the content, because two changes can get the same time.
        checksum = OsHashString(GetModificationTimeText(a_path), checksum.value_or(0));
    }
    if (!checksum) {
        return false; // treat the file as missing until it can be read
    }
    const auto [found, isNew] = m_files.try_emplace(a_path);
    File& file = found->second;
    const bool isAdded = isNew || file.state == OS_FILESNAPSHOT_REMOVED;
    const bool isChanged = file.checksum != *checksum;
    file = {*checksum,
            isAdded     ? OS_FILESNAPSHOT_ADDED
            : isChanged ? OS_FILESNAPSHOT_CHANGED
                        : OS_FILESNAPSHOT_UNCHANGED,
            true};
    return isAdded || isChanged;
}

bool OsFileWatch::HaveFilesChanged()
{
    if (!m_file.empty()) {
        return HasFileChanged(m_folder + m_file);
    }
    for (auto& [path, file] : m_files) {
        file.isSeen = false;
    }
    bool hasChanged = false;
    std::vector<OsFolderEntry> entries;
    std::ignore = OsListFolder(m_folder, &entries); // AddInotifyWatches reports a missing folder
    for (const OsFolderEntry& entry : entries) {
        hasChanged =
            (IsWatchedFile(entry.name) && HasFileChanged(m_folder + entry.name)) || hasChanged;
    }
    for (auto& [path, file] : m_files) {
        if (!file.isSeen && file.state != OS_FILESNAPSHOT_REMOVED) {
            file.state = OS_FILESNAPSHOT_REMOVED;
            hasChanged = true;
        }
    }
    return hasChanged;
}

void OsFileWatch::Free(OsFileSnapshot** a_list)
{
    while (*a_list != nullptr) {
        OsMemFree(std::exchange(*a_list, (*a_list)->next));
    }
}

bool OsFileWatch::CreateSnapshotList(OsFileSnapshot** a_list) const
{
    Free(a_list);
    OsFileSnapshot** end = a_list;
    for (const auto& [path, file] : m_files) {
        if (path.size() >= g_osPathSize) {
            OS_LOG_ERROR("the path is too long for its record...<%s>", path.c_str());
            continue;
        }
        *end = static_cast<OsFileSnapshot*>(OsMemAlloc(sizeof(OsFileSnapshot)));
        if (*end == nullptr) {
            OS_LOG_ERROR("OsMemNew failed...");
            return false;
        }
        std::strcpy((*end)->path, path.c_str());
        (*end)->state = file.state;
        (*end)->checksum = file.checksum;
        end = &(*end)->next;
    }
    return true;
}

bool OsFileWatch::Compare(OsFileSnapshot** a_list)
{
    const OsGuard guard(m_filesLock);
    const bool hasChanged = HaveFilesChanged();
    return (a_list == nullptr || CreateSnapshotList(a_list)) && hasChanged;
}

void OsFileWatch::ForgetDeletedFiles()
{
    const OsGuard guard(m_filesLock);
    std::erase_if(
        m_files, [](const auto& a_item) { return a_item.second.state == OS_FILESNAPSHOT_REMOVED; });
}
