// OsSlotFile: a file in which each process can store a text for other processes. The text is
// removed when its process has ended.

#pragma once

#include <string>
#include <vector>

#include "os/file/os_cosfile.h"

// A file in which processes store texts for each other. It consists of records. Each record has a
// lock area of 8 bytes, which never contains data, and a slot of 4096 bytes. The first record
// contains a header with these sizes. A text ends at its first NUL, and may continue in the
// following slots.
//
// A process that owns a slot keeps the first byte of its record locked, which shows that the
// process is running. A process that reads or writes the file locks the first byte of the file.
class OsSlotFile {
public:
    ~OsSlotFile();

    EOSSTS Open(const std::string& a_path);
    const std::string& Path() const { return m_path; }
    uint64_t GetModificationTime(); // returns the time of the last change, or 0 on failure

    // Locks the file as long as this object exists. The caller must hold this lock during Read,
    // WriteToFreeSlots and ReplaceText. If Status returns an error, the file isn't locked.
    class Lock {
    public:
        explicit Lock(OsSlotFile& a_file) : m_file(a_file.m_file), m_status(Acquire(a_file)) {}
        ~Lock();
        Lock(const Lock&) = delete;
        Lock& operator=(const Lock&) = delete;
        EOSSTS Status() const { return m_status; }

    private:
        static EOSSTS Acquire(OsSlotFile& a_file);
        COsFile& m_file;
        const EOSSTS m_status;
    };
    // Reads all slots, and clears those of processes that have ended. *a_slots receives one string
    // for each slot. The first string is the file's header.
    //
    // Example: a long text occupies slots 3 and 4. The string for slot 3 is the complete text. The
    // string for slot 4 is only the part of the text that is in slot 4.
    EOSSTS Read(std::vector<std::string>* a_slots);
    // Writes a_text to free slots, which then belong to this object. Frees the slots that belonged
    // to this object before. a_fileSlotCount is the number of slots that Read has returned.
    EOSSTS WriteToFreeSlots(const std::string& a_text, unsigned a_fileSlotCount);
    // Replaces the text a_oldText, which begins in the slot a_firstSlot, even if another process
    // owns this slot. Returns OS_STS_NOROOM if the new text needs more slots.
    EOSSTS ReplaceText(unsigned a_firstSlot, const std::string& a_oldText,
                       const std::string& a_newText);

    void FreeOwnSlots(); // frees the slots of this object; locks the file itself

    // Returns true if an object of this process owns the slot, not necessarily this object.
    bool IsOwnedByThisProcess(unsigned a_slot) const;

private:
    uint64_t GetSlotOffset(unsigned a_slot) const
    {
        return uint64_t{a_slot} * (m_lockSize + m_slotSize);
    }
    unsigned CountNeededSlots(const std::string& a_text) const
    {
        return static_cast<unsigned>(a_text.size() / m_slotSize) + 1;
    }
    bool IsOwnedByThisObject(unsigned a_slot) const
    {
        return a_slot >= m_firstOwnSlot && a_slot < m_firstOwnSlot + m_ownSlotCount;
    }
    EOSSTS WriteHeader();
    EOSSTS ReadHeader(uint64_t a_fileSize);
    EOSSTS WriteAt(uint64_t a_fileOffset, const std::string& a_text);
    EOSSTS Write(unsigned a_firstSlot, unsigned a_slotCount, const std::string& a_text);
    // Locks a_slotCount slots, starting with a_firstSlot. If one of them can't be locked, locks
    // none and returns false.
    bool TryLockSlots(unsigned a_firstSlot, unsigned a_slotCount);
    void Unlock(unsigned a_firstSlot, unsigned a_slotCount);
    EOSSTS ClearAndUnlockSlots(unsigned a_firstSlot, unsigned a_slotCount);
    void RememberOwnSlots(unsigned a_firstSlot, unsigned a_slotCount);

    std::string m_path;
    COsFile m_file;
    unsigned m_slotSize = 0; // 0 until the header was read
    unsigned m_lockSize = 0;
    unsigned m_firstOwnSlot = 0; // the first slot that this object owns
    unsigned m_ownSlotCount = 0; // the number of slots that it owns
};
