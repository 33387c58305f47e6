// COsRingBuffer: bytes from one process to another through a shared block: one writer, one
// reader, no waiting.

#pragma once

#include <cstddef>
#include <cstdint>

#include "os/base/os_status.h"

struct OsRingHeader;

enum OsRingSide { OS_RING_READER, OS_RING_WRITER };

class COsRingBuffer {
public:
    COsRingBuffer() = default;
    ~COsRingBuffer() { Close(); }
    COsRingBuffer(const COsRingBuffer&) = delete;
    COsRingBuffer& operator=(const COsRingBuffer&) = delete;

    // One side creates with a size, the other connects by the name.
    EOSSTS Create(const char* a_path, size_t a_size);
    EOSSTS Connect(const char* a_path);
    void Close();

    // OS_STS_NOTAVAILABLE: no data, no room. Both may move a part of the bytes.
    EOSSTS Read(void* a_buffer, size_t a_size, size_t* a_read);
    EOSSTS Write(const void* a_buffer, size_t a_size, size_t* a_written);

    // For sides that wait for each other on something else: the one that finds nothing to do asks
    // whether it may sleep, the one that moved bytes whether it must wake the other.
    bool IsReady(OsRingSide a_side) const { return Available(a_side, OtherPosition(a_side)) != 0; }
    bool MaySleep(OsRingSide a_side);
    bool MustWake(OsRingSide a_side);

    // The process at the other end. One that has come and gone counts as both: what it wrote is
    // still there.
    bool HasPeerCome() const { return GetPeer() != 0; }
    bool HasPeerGone() const;

private:
    uint64_t GetPeer() const;
    uint32_t Available(OsRingSide a_side, uint32_t a_other) const;
    uint32_t OtherPosition(OsRingSide a_side) const;
    template <class Copy>
    EOSSTS Move(OsRingSide a_side, size_t a_size, size_t* a_moved, Copy a_copy);

    OsRingHeader* m_header = nullptr;
    bool m_isCreator = false;
    uint32_t m_size = 0;  // of the data, as it was when the block was checked
    uint32_t m_other = 0; // where the other side was, when we last had to look
};
