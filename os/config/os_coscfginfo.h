// COsCfgInfo, data about the computer and its operating system.

#pragma once

#include <array>
#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

#include "os/config/os_coscfg.h"

// Data about the computer. Most data is read only once. Data about the memory is read again for
// each call of GetNumber, and GetString doesn't return it.
class COsCfgInfo {
public:
    COsCfgInfo();

    // Returns the value of a_item as text, or "(nodata)" if the value is unknown. Some items, such
    // as OS_CFGINFO_CPU_SPEED, have a value for each processor. For these items, a_index is the
    // index of the processor. For all other items, a_index is 0.
    const char* GetString(EOSCFGINFO a_item, int a_index = 0) const;
    // Returns the value of a_item as a number, or 0 if the value is unknown. For a_index, see
    // GetString.
    int64_t GetNumber(EOSCFGINFO a_item, int a_index = 0) const;

private:
    struct Item {
        std::string text;
        int64_t number;
    };

    // Appends a_text to the list of values of a_item. If a_text starts with a number, GetNumber
    // returns that number.
    void Add(EOSCFGINFO a_item, const std::string& a_text) const;
    // Appends a_number to the list of values of a_item.
    void Add(EOSCFGINFO a_item, int64_t a_number) const;
    void AddOperatingSystemInfo();
    void AddProcessorInfo() const;
    const Item* Find(EOSCFGINFO a_item, int a_index) const;

    mutable std::array<std::vector<Item>, OS_CFGINFO_LAST> m_items;
    mutable std::once_flag m_processorsOnce;
};
