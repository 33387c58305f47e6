// COsRingBuffer: bytes from one process to another through a shared block: one writer, one
// reader, no waiting.

#pragma once

#include <cstddef>
#include <cstdint>

#include "os/base/os_object.h"
#include "os/base/os_status.h"

class COsRingBufferImpl;

class COsRingBuffer {
public:
    static constexpr size_t ms_userAreaSize = 16;

    COsRingBuffer();
    ~COsRingBuffer();

    // One side creates with a size, the other connects by the name.
    EOSSTS Create(const char* a_path, size_t a_size);
    EOSSTS Connect(const char* a_path);
    void Close();

    // OS_STS_NOTAVAILABLE: no data, no room. A write may take a part of the bytes.
    EOSSTS Read(void* a_buffer, size_t a_size, size_t* a_read);
    EOSSTS Write(const void* a_buffer, size_t a_size, size_t* a_written);

    EOSSTS UserAreaRead(void* a_area);
    EOSSTS UserAreaWrite(const void* a_area);

private:
    OsPtr<COsRingBufferImpl> m_impl;
};
