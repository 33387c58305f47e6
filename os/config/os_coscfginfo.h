// COsCfgInfo, data about the machine and its operating system.

#pragma once

#include <array>
#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

#include "os/config/os_coscfg.h"

// Data about the machine. Most data is read only once. Data about the memory is read again for each
// call, and is available only as numbers.
//
// For data about a single processor, a_index is its number. For all other data, a_index is 0.
class COsCfgInfo {
public:
    COsCfgInfo();

    // Return the data a_item as text or as a number. If the data is unknown, GetString returns
    // "(nodata)" and GetNumber returns 0.
    const char* GetString(EOSCFGINFO a_item, int a_index = 0) const;
    int64_t GetNumber(EOSCFGINFO a_item, int a_index = 0) const;

private:
    struct Item {
        std::string text;
        int64_t number;
    };

    // Stores a_text or a_number as the data a_item. If a_text starts with a number, GetNumber
    // returns that number.
    void Add(EOSCFGINFO a_item, const std::string& a_text) const;
    void Add(EOSCFGINFO a_item, int64_t a_number) const;
    void AddOperatingSystemInfo();
    void AddProcessorInfo() const;
    const Item* Find(EOSCFGINFO a_item, int a_index) const;

    mutable std::array<std::vector<Item>, OS_CFGINFO_LAST> m_items;
    mutable std::once_flag m_processorsOnce;
};
