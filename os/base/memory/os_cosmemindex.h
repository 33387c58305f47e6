// OsMemIndex, a hash table that finds the row of a memory block by its address. It uses open
// addressing and is at most half full.

#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <vector>

class OsMemIndex {
public:
    static constexpr uint32_t ms_notFound = UINT32_MAX; // the address isn't in the table

    // Makes room for one more entry. Call this before Add, unless you have just removed an entry.
    // Add itself never allocates memory.
    void ReserveEntry()
    {
        if (2 * (m_count + 1) > m_entries.size()) {
            GrowTable();
        }
    }
    void Add(const void* a_address, uint32_t a_row)
    {
        size_t i = GetHashPosition(a_address);
        while (m_entries[i].address != nullptr) {
            i = Next(i);
        }
        m_entries[i] = {a_address, a_row};
        m_count++;
    }

    uint32_t Find(const void* a_address) const
    {
        const size_t i = FindPosition(a_address);
        return i == m_entries.size() ? ms_notFound : m_entries[i].row;
    }

    // Removes an address and returns its row, or ms_notFound.
    uint32_t Remove(const void* a_address)
    {
        size_t hole = FindPosition(a_address);
        if (hole == m_entries.size()) {
            return ms_notFound;
        }
        const uint32_t row = m_entries[hole].row;
        // FindPosition stops searching at a free entry, such as this hole. Fill the hole with the
        // next entry that would no longer be found. This leaves a new hole, which is filled in the
        // same way.
        for (size_t i = Next(hole); m_entries[i].address != nullptr; i = Next(i)) {
            if (GetDistance(GetHashPosition(m_entries[i].address), i) >= GetDistance(hole, i)) {
                m_entries[hole] = m_entries[i];
                hole = i;
            }
        }
        m_entries[hole] = {};
        m_count--;
        return row;
    }

    size_t GetCount() const { return m_count; }

private:
    struct Entry {
        const void* address = nullptr;
        uint32_t row = 0;
    };

    size_t GetHashPosition(const void* a_address) const
    {
        // The low bits of most addresses are equal. The multiplication spreads all bits into the
        // high bits, which become the position.
        const uint64_t mixed = reinterpret_cast<uintptr_t>(a_address) * 0x9E3779B97F4A7C15ULL;
        return static_cast<size_t>(mixed >> m_shift);
    }
    size_t Next(size_t a_index) const { return (a_index + 1) & (m_entries.size() - 1); }
    size_t GetDistance(size_t a_from, size_t a_to) const
    {
        return (a_to - a_from) & (m_entries.size() - 1);
    }
    size_t FindPosition(const void* a_address) const
    {
        if (m_entries.empty() || a_address == nullptr) {
            return m_entries.size();
        }
        size_t i = GetHashPosition(a_address);
        while (m_entries[i].address != a_address) {
            if (m_entries[i].address == nullptr) {
                return m_entries.size();
            }
            i = Next(i);
        }
        return i;
    }
    void GrowTable()
    {
        std::vector<Entry> old(m_entries.empty() ? 1024 : m_entries.size() * 2);
        old.swap(m_entries);
        m_shift = 64 - std::countr_zero(m_entries.size());
        m_count = 0;
        for (const Entry& entry : old) {
            if (entry.address != nullptr) {
                Add(entry.address, entry.row);
            }
        }
    }

    std::vector<Entry> m_entries;
    size_t m_count = 0;
    int m_shift = 0;
};
