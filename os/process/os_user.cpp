// Finds users of the computer, and gives the rights of a user to processes or threads.

#include "os/process/os_user.h"

#include <algorithm>
#include <cerrno>
#include <grp.h>
#include <linux/keyctl.h>
#include <pwd.h>
#include <sys/fsuid.h>
#include <sys/syscall.h>
#include <unistd.h>

std::optional<OsUser> OsUser::Find(uid_t a_id)
{
    passwd entry{};
    passwd* found = nullptr;
    std::vector<char> texts(16 * 1024);
    if (getpwuid_r(a_id, &entry, texts.data(), texts.size(), &found) != 0 || found == nullptr) {
        return {};
    }
    int count = 64;
    std::vector<gid_t> groups(static_cast<size_t>(count));
    while (getgrouplist(found->pw_name, found->pw_gid, groups.data(), &count) < 0) {
        groups.resize(std::max(groups.size() * 2, static_cast<size_t>(count)));
        count = static_cast<int>(groups.size());
    }
    groups.resize(static_cast<size_t>(count));
    return OsUser{a_id, found->pw_gid, std::move(groups), found->pw_name, found->pw_dir};
}

// Gives this process a new session keyring with the keys of its user. The inherited session keyring
// contains keys of another user, which can be passwords. Returns false on failure.
static bool ReplaceSessionKeyring()
{
    if (syscall(SYS_keyctl, KEYCTL_JOIN_SESSION_KEYRING, nullptr) < 0) {
        return errno == ENOSYS || errno == EPERM; // this system has no keys, or forbids their use
    }
    syscall(SYS_keyctl, KEYCTL_LINK, KEY_SPEC_USER_SESSION_KEYRING, KEY_SPEC_SESSION_KEYRING);
    return true;
}

bool OsUser::SwitchProcessToUser() const
{
    return setgroups(groups.size(), groups.data()) == 0 && setresgid(group, group, group) == 0 &&
           setresuid(id, id, id) == 0 && ReplaceSessionKeyring();
}

// Changes only the groups of the calling thread. The C library's function setgroups would change
// the groups of all threads.
static void SetThreadGroups(const std::vector<gid_t>& a_groups)
{
#ifdef SYS_setgroups32
    constexpr long call = SYS_setgroups32;
#else
    constexpr long call = SYS_setgroups;
#endif
    syscall(call, a_groups.size(), a_groups.data());
}

OsUserRightsScope::OsUserRightsScope(uid_t a_user) : m_isChanged(geteuid() == 0 && a_user != 0)
{
    if (!m_isChanged) {
        return;
    }
    m_groups.resize(static_cast<size_t>(std::max(getgroups(0, nullptr), 0)));
    m_groups.resize(static_cast<size_t>(
        std::max(getgroups(static_cast<int>(m_groups.size()), m_groups.data()), 0)));
    constexpr gid_t nobodyGroup = 65'534;
    const std::optional<OsUser> user = OsUser::Find(a_user);
    SetThreadGroups(user ? user->groups : std::vector<gid_t>());
    m_group = static_cast<gid_t>(setfsgid(user ? user->group : nobodyGroup));
    setfsuid(a_user);
}

OsUserRightsScope::~OsUserRightsScope()
{
    if (m_isChanged) {
        setfsuid(0);
        setfsgid(m_group);
        SetThreadGroups(m_groups);
    }
}
