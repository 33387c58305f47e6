// OsUser: a user account, for processes of root that run programs or open files for other users.

#pragma once

#include <optional>
#include <string>
#include <sys/types.h>
#include <vector>

struct OsUser {
    uid_t id = 0;
    gid_t group = 0;
    std::vector<gid_t> groups; // the ids of all groups of the user, including `group`
    std::string name;
    std::string home;

    // Returns the user with this id, or nothing if the system has no such user.
    static std::optional<OsUser> Find(uid_t a_id);
    // Changes the rights of this process from root's to those of the user, including the access to
    // keys of the kernel. Returns false on failure. The change can't be undone, so call this
    // function only in a forked child, before exec().
    bool SwitchProcessToUser() const;
};

// As long as this object exists, the calling thread can open only those files that a_user may open.
// Keep the object only for single file operations, because the restriction applies even to the log.
// Has no effect if this process doesn't run as root.
class OsUserRightsScope {
public:
    explicit OsUserRightsScope(uid_t a_user);
    ~OsUserRightsScope();
    OsUserRightsScope(const OsUserRightsScope&) = delete;
    OsUserRightsScope& operator=(const OsUserRightsScope&) = delete;

private:
    const bool m_isChanged;
    std::vector<gid_t> m_groups; // the previous groups of the thread, which the destructor restores
    // The previous file system group of the thread, which the destructor restores.
    gid_t m_group = 0;
};
