// COsCfgInfo: what the configuration knows about the machine and its system.

#pragma once

#include <array>
#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

#include "os/config/os_coscfg.h"

// Reads the system once, when it is made, and the processors when somebody asks: that takes longer.
// Only the memory is looked at again at each question.
// Facts about processors have one entry for each of them, all others have the index 0.
class COsCfgInfo {
public:
    COsCfgInfo();

    // Never null. "(nodata)" and 0 answer for an item or index that does not exist.
    const char* GetString(EOSCFGINFO a_item, int a_index = 0) const;
    int64_t GetNumber(EOSCFGINFO a_item, int a_index = 0) const;

private:
    struct Fact {
        std::string text;
        int64_t number;
    };

    // The number of a text is the one that it starts with.
    void Add(EOSCFGINFO a_item, const std::string& a_text) const;
    void Add(EOSCFGINFO a_item, int64_t a_number) const;
    void AddSystem();
    void AddProcessors() const;
    const Fact* Find(EOSCFGINFO a_item, int a_index) const;

    mutable std::array<std::vector<Fact>, OS_CFGINFO_LAST> m_facts;
    mutable std::once_flag m_hasProcessors;
};
