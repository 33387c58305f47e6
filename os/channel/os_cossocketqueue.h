// The end of a message-queue channel: one POSIX queue for each direction.

#pragma once

#include <vector>

#include "os/channel/os_cossocketchannel.h"

class COsSocketQueue final : public COsSocketChannel {
public:
    explicit COsSocketQueue(EOSSOCKETTYPE a_type) : COsSocketChannel(ms_kind, a_type) {}
    ~COsSocketQueue() override;

    EOSSTS Accept(unsigned a_milliseconds) override;
    EOSSTS Select(int* a_read, int* a_write, int* a_except, unsigned a_milliseconds,
                  bool a_logError) override;
    void Close(bool a_graceful) override;

    static constexpr const char* ms_address = "@MESSAGEQUEUE";

private:
    static constexpr Kind ms_kind = {ms_address, "messagequeue", ".messagequeue",
                                     OS_SOCKETTYPE_MESSAGEQUEUE_READONLY};

    EOSSTS OpenFiles(bool a_create) override;
    EOSSTS Receive(void* a_buffer, size_t a_size, size_t* a_read, unsigned a_milliseconds) override;
    EOSSTS Send(const void* a_buffer, size_t a_size, unsigned a_milliseconds) override;
    EOSSTS ReceiveWaiting(char* a_buffer, size_t a_size, size_t* a_read);
    bool PeerHasGone() const override;
    bool PeerHasGoneLately();
    bool HasClient() const;
    void RemoveNames();

    // On Linux a queue's descriptor is a file descriptor: it can be polled, and its name counts
    // as a link. Only the destructor closes them.
    int m_readQueue = -1;
    int m_writeQueue = -1;
    std::string m_readNote; // kept, since no memory may be left when the names have to go
    std::string m_writeNote;
    bool m_ownsNames = false;             // the server, until its client has come
    std::atomic<bool> m_hasClient{false}; // one that we see
    size_t m_messageSize = 1024;          // what a server's clients expect; the server decides
    std::chrono::steady_clock::time_point m_lookedForPeer;
    std::vector<char> m_rest; // of a message that the reader had no room for
};
