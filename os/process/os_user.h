// OsUser: somebody on whose behalf a process with root's rights does something.

#pragma once

#include <optional>
#include <string>
#include <sys/types.h>
#include <vector>

struct OsUser {
    uid_t id = 0;
    gid_t group = 0;
    std::vector<gid_t> groups; // all of them
    std::string name;
    std::string home;

    static std::optional<OsUser> Find(uid_t a_id); // nothing when the system doesn't know him
    // For good: only for a process that was just forked, and runs a program next.
    bool TakeRights() const;
};

// While it lives, a thread of root's opens only files that this user may open. Others have no more
// rights than their own in any case. For single calls of the system: what else is opened meanwhile,
// such as a log, is opened with these rights, too.
class OsRightsOf {
public:
    explicit OsRightsOf(uid_t a_user);
    ~OsRightsOf();
    OsRightsOf(const OsRightsOf&) = delete;
    OsRightsOf& operator=(const OsRightsOf&) = delete;

private:
    const bool m_isChanged;
    std::vector<gid_t> m_groups; // of the thread, before
    gid_t m_group = 0;
};
