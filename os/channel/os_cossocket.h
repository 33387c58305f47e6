// COsSocket: a connection to another process through TCP, a message queue or shared memory. It can
// also send HTTP requests and ping a host.

#pragma once

#include <cstdint>

#include "os/base/os_export.h"
#include "os/base/os_object.h"
#include "os/base/os_status.h"

enum EOSSOCKETTYPE : int {
    OS_SOCKETTYPE_UNDEFINED = 0,
    OS_SOCKETTYPE_TCP = 1,
    OS_SOCKETTYPE_SHAREDMEMORY_READONLY = 3,
    OS_SOCKETTYPE_SHAREDMEMORY_WRITEONLY = 4,
    OS_SOCKETTYPE_SHAREDMEMORY = 5,
    OS_SOCKETTYPE_MESSAGEQUEUE_READONLY = 6,
    OS_SOCKETTYPE_MESSAGEQUEUE_WRITEONLY = 7,
    OS_SOCKETTYPE_MESSAGEQUEUE = 8,
    // Like the two types above for one direction, but no other user, except root, can open the
    // queue.
    OS_SOCKETTYPE_PRIVATEQUEUE_READONLY = 9,
    OS_SOCKETTYPE_PRIVATEQUEUE_WRITEONLY = 10,
    // Like OS_SOCKETTYPE_TCP, but only for servers. Accept rejects clients that don't run as the
    // same user on this computer, and continues to wait.
    OS_SOCKETTYPE_PRIVATETCP = 11,
};

enum EOSSOCKETTLS : int {
    OS_SOCKETTLS_UNDEFINED = 0, // not encrypted
    OS_SOCKETTLS_OFF = 1,
    // Encrypted. Connecting fails if the system doesn't trust the peer's certificate.
    OS_SOCKETTLS_ON = 2,
    OS_SOCKETTLS_TRY = 3, // encrypted if possible, otherwise not encrypted
};

class COsThread;
class COsSync;
class COsSocketImpl;

// One endpoint of a connection through TCP, a message queue or shared memory. Functions that need
// an open socket return OS_STS_BADARGUMENT if it isn't open.
class OS_EXPORT COsSocket {
public:
    static constexpr unsigned ms_forever = 0xFFFFFFFF;

    COsSocket();
    ~COsSocket();

    // Creates a server. Then call Listen and Accept. Pass "0" as a_port to use any free port.
    // GetAddress returns the address and the port that the client has to pass to Connect.
    //
    // a_address is only used for TCP. It is a host name or IP address of this computer, and null
    // stands for 127.0.0.1. a_name is only used for message queues and shared memory, and may be
    // null.
    EOSSTS Create(const char* a_address, const char* a_port, EOSSOCKETTYPE a_type,
                  const char* a_name);
    EOSSTS GetAddress(char* a_address, unsigned a_addressSize, char* a_port, unsigned a_portSize);
    EOSSTS Listen(int a_backlog);
    // Waits until the client has connected. For TCP, 0 milliseconds means no time limit.
    //
    // a_clientProcess is the object that has started the client's process, or null. If it isn't
    // null, the function returns OS_STS_PEERDIED when the client's process ends.
    EOSSTS Accept(unsigned a_timeoutMs, COsThread* a_clientProcess, COsSync* a_reserved);

    // Connects to a server.
    // - a_address: "@SHAREDMEMORY", "@MESSAGEQUEUE", or a host name or IP address for TCP
    // - a_name: only for the log
    // - a_serverPid: the id of the server's process, or 0. With an id, all waits fail when the
    //   server's process ends.
    // - a_timeoutMs: only for TCP; 0 means no time limit
    EOSSTS Connect(const char* a_address, const char* a_port, const char* a_name = nullptr,
                   uint64_t a_serverPid = 0, bool a_reserved1 = false, int a_timeoutMs = 0,
                   bool a_logError = true, bool a_reserved2 = false,
                   EOSSOCKETTLS a_tls = OS_SOCKETTLS_UNDEFINED);

    // Waits up to a_timeoutMs for data, and returns as much as fits into the buffer. Exceptions:
    // - With a message queue, the time limit is at least 10 seconds.
    // - For a TCP client, 0 means no time limit.
    // - A TCP server returns OS_STS_DISCONNECTED if a_timeoutMs is 0 and no data is available,
    //   although the connection still exists.
    //
    // a_tag is only written to the log. If a_quiet is true, failures of TCP connections are only
    // logged as debug messages. a_thread and a_event are ignored.
    EOSSTS Read(unsigned char* a_buffer, unsigned a_size, unsigned* a_read, unsigned a_timeoutMs,
                unsigned a_tag = 0, COsThread* a_thread = nullptr, COsSync* a_event = nullptr,
                bool a_quiet = false);
    // Like Read, but fills the rest of the buffer with zeros. If the data fills the buffer, there
    // is no NUL at the end.
    //
    // If this object uses a message queue or shared memory, returns OS_STS_NOTOPEN after a timeout.
    EOSSTS ReadString(char* a_buffer, unsigned a_size, unsigned* a_read, unsigned a_timeoutMs,
                      unsigned a_reserved = 0);
    // Writes all bytes, or fails. For TCP, 0 milliseconds means no time limit. For the other types,
    // the time limit is at least 10 seconds.
    EOSSTS Write(const unsigned char* a_buffer, unsigned a_size, unsigned* a_written,
                 unsigned a_timeoutMs = 0, unsigned a_reserved = 0, bool a_logError = true);
    EOSSTS WriteString(const char* a_text, unsigned* a_written, bool a_logError = true);

    // Waits until a TCP socket can be read or written, or has received urgent data. Only conditions
    // whose pointer isn't null are checked.
    //
    // On success, each of these pointers receives 1 if its condition is met, otherwise 0. After a
    // timeout or an error, the values don't change. a_thread and a_event are ignored.
    EOSSTS Select(int* a_read, int* a_write, int* a_except, unsigned a_timeoutMs,
                  unsigned a_reserved = 0, COsThread* a_thread = nullptr,
                  COsSync* a_event = nullptr, bool a_logError = true);
    // Makes other threads stop waiting for input from this socket. If no thread is waiting, the
    // next wait ends immediately.
    void CancelSelect();
    // Closes the connection and ends the operations of other threads. If a_graceful is true, a TCP
    // connection first waits up to a few seconds for the peer to close its end, so that the peer
    // receives all data.
    void Close(bool a_graceful);

    // Makes all waiting operations of this socket fail when the process a_pid ends. Pass 0 to turn
    // this off.
    void MonitorChildProcess(uint64_t a_pid);
    EOSSTS SetBufferSizes(unsigned a_send, unsigned a_receive);
    EOSSTS GetBufferSizes(unsigned* a_send, unsigned* a_receive);
    // Returns the number of retries that SetRetry has stored. COsSocket itself doesn't use this
    // number.
    int GetRetry();
    void SetRetry(int a_retry);
    // Returns the time that SetSleepTime has stored. COsSocket itself doesn't use this time.
    int GetSleepTime();
    void SetSleepTime(int a_milliseconds);
    int IsSecure(); // 303: TLS 1.2; 304: TLS 1.3; 0: not encrypted
    // For a TCP connection within this computer, returns the ID of the user who runs the peer's
    // process. Otherwise returns -1.
    long GetPeerUser();
    EOSSTS FirewallAddApplication(const char*, const char*) { return OS_STS_SUCCESS; }

    // Sends an HTTP request and waits for the reply. *a_reply receives a buffer with the reply and
    // a NUL after it, which the caller frees with OsMemFree. Several threads may send requests
    // through the same object at the same time.
    EOSSTS HttpRequest(const char* a_url, const char* a_method, const void* a_body,
                       unsigned a_bodySize, void** a_reply, unsigned* a_replySize,
                       unsigned a_timeoutMs, EOSSTS (*a_reserved)(void*), void* a_reserved2,
                       int* a_httpStatus);
    void HttpCancel(bool a_reserved); // ends the requests that are running
    // Sends up to a_count ICMP echo requests, and returns OS_STS_SUCCESS after the first response.
    // Waits up to a_timeoutMs for each response. The process needs the right to use raw sockets.
    static EOSSTS Ping(const char* a_host, int a_count, int a_timeoutMs);
    static EOSSTS GetDnsName(const char* a_ip, char* a_host, unsigned a_size);
    // Returns the configured type for connections to the settings window and the assistant.
    static EOSSOCKETTYPE GetPreferredSocketType();

private:
    OsPtr<COsSocketImpl> m_impl;
};
