// Helpers that read and write strings through a COsSocket.

#pragma once

#include <gtest/gtest.h>
#include <string>
#include <vector>

#include "os/channel/os_cossocket.h"

// Reads once, up to 100,000 bytes, and returns the status of the read.
inline EOSSTS ReadText(COsSocket& a_socket, unsigned a_timeoutMs, std::string* a_text)
{
    // Not a local variable, because clearing it takes longer than most reads.
    thread_local std::vector<char> buffer(100'000);
    unsigned got = 0;
    const EOSSTS status = a_socket.ReadString(buffer.data(), buffer.size(), &got, a_timeoutMs);
    a_text->assign(buffer.data(), got);
    return status;
}

// Writes the string. The test fails if a successful write hasn't written all of it, or if a failed
// write has written a part of it.
inline EOSSTS WriteText(COsSocket& a_socket, const std::string& a_text, unsigned a_timeoutMs = 0)
{
    unsigned written = 0;
    const auto* data = reinterpret_cast<const unsigned char*>(a_text.data());
    const EOSSTS status = a_socket.Write(data, a_text.size(), &written, a_timeoutMs);
    EXPECT_EQ(status == OS_STS_SUCCESS ? a_text.size() : 0, written);
    return status;
}
