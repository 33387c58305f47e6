// A file of slots that processes share: what somebody writes there stays as long as he lives.

#pragma once

#include <string>
#include <vector>

#include "os/file/os_cosfile.h"

// The file is a row of records: a lock area of 8 bytes, in which nothing is ever written, then a
// slot of 4096 bytes. Its first record tells these sizes. The lock on the first byte of a record
// says that the slot's owner lives; that on the first byte of the file is held by whoever reads or
// writes. A text ends at its first NUL, and may go on in the following slots.
class OsSlotFile {
public:
    ~OsSlotFile();

    EOSSTS Open(const std::string& a_path);
    const std::string& Path() const { return m_path; }
    uint64_t Modified(); // a time that changes with the file; 0 when it can't be read

    // Holds the file for what follows.
    class Lock {
    public:
        explicit Lock(OsSlotFile& a_file) : m_file(a_file.m_file), m_status(Take(a_file)) {}
        ~Lock();
        Lock(const Lock&) = delete;
        Lock& operator=(const Lock&) = delete;
        EOSSTS Status() const { return m_status; }

    private:
        static EOSSTS Take(OsSlotFile& a_file);
        COsFile& m_file;
        const EOSSTS m_status;
    };
    // The text that begins in each slot; the first is the header. What dead owners left is wiped.
    EOSSTS Read(std::vector<std::string>* a_slots);
    // Takes slots for a text, which is then ours in place of what was. a_total: so many were read.
    EOSSTS Place(const std::string& a_text, unsigned a_total);
    // Changes a text, whoever owns it. It can't take more slots than before.
    EOSSTS Change(unsigned a_slot, const std::string& a_before, const std::string& a_text);

    void Release(); // takes the lock itself

    // True as well when another object of this process owns the slot.
    bool IsOfThisProcess(unsigned a_slot) const;

private:
    uint64_t Position(unsigned a_slot) const
    {
        return uint64_t{a_slot} * (m_lockSize + m_slotSize);
    }
    unsigned SlotsFor(const std::string& a_text) const
    {
        return static_cast<unsigned>(a_text.size() / m_slotSize) + 1;
    }
    bool IsOwn(unsigned a_slot) const { return a_slot >= m_first && a_slot < m_first + m_count; }
    EOSSTS WriteHeader();
    EOSSTS ReadHeader(uint64_t a_size);
    EOSSTS WriteAt(uint64_t a_position, const std::string& a_text);
    EOSSTS Write(unsigned a_slot, unsigned a_count, const std::string& a_text);
    bool TakeSlots(unsigned a_first, unsigned a_count); // all of them, or none
    void Unlock(unsigned a_first, unsigned a_count);
    EOSSTS FreeSlots(unsigned a_first, unsigned a_count);
    void Own(unsigned a_first, unsigned a_count);

    std::string m_path;
    COsFile m_file;
    unsigned m_slotSize = 0; // 0: the header wasn't read yet
    unsigned m_lockSize = 0;
    unsigned m_first = 0; // of our own slots
    unsigned m_count = 0;
};
