// COsSocketQueue: a connection through POSIX message queues, one for each direction.

#pragma once

#include <vector>

#include "os/channel/os_cossocketchannel.h"

class COsSocketQueue final : public COsSocketChannel {
public:
    explicit COsSocketQueue(EOSSOCKETTYPE a_type)
        : COsSocketChannel(a_type < OS_SOCKETTYPE_PRIVATEQUEUE_READONLY ? ms_connectionType
                                                                        : ms_privateConnectionType,
                           a_type)
    {
    }
    ~COsSocketQueue() override;

    EOSSTS Accept(unsigned a_timeoutMs) override;
    EOSSTS Select(int* a_read, int* a_write, int* a_except, unsigned a_timeoutMs,
                  bool a_logError) override;
    void Close(bool a_graceful) override;

    static constexpr const char* ms_address = "@MESSAGEQUEUE";

private:
    static constexpr ConnectionType ms_connectionType = {
        ms_address, "messagequeue", ".messagequeue", OS_SOCKETTYPE_MESSAGEQUEUE_READONLY};
    static constexpr ConnectionType ms_privateConnectionType = {
        ms_address, "messagequeue", ".messagequeue", OS_SOCKETTYPE_PRIVATEQUEUE_READONLY};

    EOSSTS OpenConnectionFiles(bool a_create) override;
    EOSSTS Receive(void* a_buffer, size_t a_size, size_t* a_read, unsigned a_timeoutMs) override;
    EOSSTS Send(const void* a_buffer, size_t a_size, unsigned a_timeoutMs) override;
    EOSSTS ReceiveAvailableMessages(char* a_buffer, size_t a_size, size_t* a_read);
    bool HasPeerEnded() const override;
    bool HasPeerEndedRateLimited();
    bool HasClient() const;
    void DeleteQueueNames();

    // The message queue from which this endpoint reads, or -1. On Linux it is also a file
    // descriptor: it can be polled, and fstat reports 0 links after the name of the queue was
    // removed. The queue stays open until this object is destroyed.
    int m_readQueue = -1;
    int m_writeQueue = -1; // the message queue to which this endpoint writes, or -1
    // The path of the note for m_readQueue. A note is an empty file that exists while the server
    // waits for its client. If the server is killed, other servers use the note to find and delete
    // the queue.
    //
    // The path is stored, because there may be no memory left when the note must be deleted.
    std::string m_readNotePath;
    std::string m_writeNotePath;          // the path of the note for m_writeQueue
    bool m_ownsQueueNames = false;        // true for a server until its client has connected
    std::atomic<bool> m_hasClient{false}; // true if a client has locked a queue
    size_t m_messageSize = 1024;          // in bytes; a client uses its server's value
    std::chrono::steady_clock::time_point m_lastPeerCheck; // last check of HasPeerEndedRateLimited
    // The part of a message that didn't fit into the reader's buffer.
    std::vector<char> m_unreadData;
};
