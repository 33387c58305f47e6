// SharedObjectFolder: a minimal environment for processes that share named objects.

#pragma once

#include <string>

#include "os/base/memory/os_cosmem.h"
#include "os/config/os_coscfg.h"

// Provides the memory manager and the configuration, but no other OS services. a_path is the folder
// through which processes find the named events and channels of other processes.
class SharedObjectFolder {
public:
    explicit SharedObjectFolder(const std::string& a_path) : m_path(a_path)
    {
        for (const EOSCFGTAG tag : {OS_CFGTAG_ROOT_COMMON_DIRECTORY, OS_CFGTAG_LOG_DIRECTORY}) {
            std::ignore = m_cfg.Set(OS_CFGSECTION_DSIDENTITY, tag, m_path.c_str());
        }
    }

    const std::string& Path() const { return m_path; }

private:
    const std::string m_path; // must outlive m_cfg, which stores only the pointer
    COsMem m_mem{OS_MEM_METHOD_MALLOC, 0};
    COsCfg m_cfg{"test", OS_CFGENTITY_UTILITY, nullptr, nullptr, false, nullptr};
};
