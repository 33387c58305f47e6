// COsRingBuffer: transfers bytes from one process to another through shared memory. It has one
// writer and one reader, and its functions never wait.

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

    // Creates a file for the shared memory, with space for at least a_size bytes of data. The other
    // process calls Connect with the same path. Either process may be the reader.
    EOSSTS Create(const char* a_path, size_t a_size);
    // Opens the ring buffer that the other process has created with the same path.
    EOSSTS Connect(const char* a_path);
    void Close();

    // Reads up to a_size bytes. Returns OS_STS_NOTAVAILABLE if there is nothing to read.
    EOSSTS Read(void* a_buffer, size_t a_size, size_t* a_read);
    // Writes up to a_size bytes. Returns OS_STS_NOTAVAILABLE if there is no space to write.
    EOSSTS Write(const void* a_buffer, size_t a_size, size_t* a_written);

    // Returns true if a_side can transfer bytes now.
    bool CanTransfer(OsRingSide a_side) const
    {
        return GetTransferableBytes(a_side, GetPositionOfOtherSide(a_side)) != 0;
    }
    // Call this function before the process on a_side waits until it can transfer bytes. If the
    // function returns false, bytes can be transferred now, and the process must not wait.
    bool AnnounceWaitAndCheckNeed(OsRingSide a_side);
    // Returns true if the process on a_waitingSide may be waiting and must be woken. Call this
    // function after transferring bytes, with the side of the other process.
    bool MustWake(OsRingSide a_waitingSide);

    // Returns true if the other process has connected, even if it has ended since then.
    bool HasPeerConnected() const { return GetPeerProcessIdentity() != 0; }
    // Returns true if the other process has closed the ring buffer or ended.
    bool HasPeerEnded() const;

private:
    uint64_t GetPeerProcessIdentity() const;
    uint32_t GetTransferableBytes(OsRingSide a_side, uint32_t a_otherPosition) const;
    uint32_t GetPositionOfOtherSide(OsRingSide a_side) const;
    template <class Copy>
    EOSSTS Move(OsRingSide a_side, size_t a_size, size_t* a_transferred, Copy a_copy);

    OsRingHeader* m_header = nullptr;
    bool m_isCreator = false;
    uint32_t m_size = 0;          // capacity in bytes; a copy that the peer can't change
    uint32_t m_otherPosition = 0; // the last known position of the other side
};
