// COsSocket: one stream to another process: TCP, a message queue, or shared memory. Also the
// HTTP client and the echo probe.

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
};

enum EOSSOCKETTLS : int {
    OS_SOCKETTLS_UNDEFINED = 0, // in clear
    OS_SOCKETTLS_OFF = 1,
    OS_SOCKETTLS_ON = 2,  // secured, with a certificate that the system trusts, or not at all
    OS_SOCKETTLS_TRY = 3, // the same where the peer can, else in clear
};

class COsThread;
class COsSync;
class COsSocketImpl;

class OS_EXPORT COsSocket {
public:
    static constexpr unsigned ms_forever = 0xFFFFFFFF;

    COsSocket();
    ~COsSocket();

    // The server: Create, then GetAddress for the client, Listen, Accept.
    EOSSTS Create(const char* a_address, const char* a_port, EOSSOCKETTYPE a_type,
                  const char* a_name);
    EOSSTS GetAddress(char* a_address, unsigned a_addressSize, char* a_port, unsigned a_portSize);
    EOSSTS Listen(int a_backlog);
    // Also ends when the child process of a_child does. 0 sets no limit.
    EOSSTS Accept(unsigned a_milliseconds, COsThread* a_child, COsSync* a_reserved);

    // The client. The address tells the kind: "@SHAREDMEMORY", "@MESSAGEQUEUE", or a host.
    EOSSTS Connect(const char* a_address, const char* a_port, const char* a_name = nullptr,
                   uint64_t a_pid = 0, bool a_reserved1 = false, int a_milliseconds = 0,
                   bool a_logError = true, bool a_reserved2 = false,
                   EOSSOCKETTLS a_tls = OS_SOCKETTLS_UNDEFINED);

    // One read gives what there is. A time-out of 0 sets no limit on a client's TCP socket; an
    // accepted one and shared memory answer at once. Message queues wait 10 seconds at least.
    EOSSTS Read(unsigned char* a_buffer, unsigned a_size, unsigned* a_read, unsigned a_milliseconds,
                unsigned a_tag = 0, COsThread* a_thread = nullptr, COsSync* a_event = nullptr,
                bool a_quiet = false);
    EOSSTS ReadString(char* a_buffer, unsigned a_size, unsigned* a_read, unsigned a_milliseconds,
                      unsigned a_reserved = 0);
    // Everything, or a failure. A time-out of 0 sets no limit.
    EOSSTS Write(const unsigned char* a_buffer, unsigned a_size, unsigned* a_written,
                 unsigned a_milliseconds = 0, unsigned a_reserved = 0, bool a_logError = true);
    EOSSTS WriteString(const char* a_text, unsigned* a_written, bool a_logError = true);

    EOSSTS Select(int* a_read, int* a_write, int* a_except, unsigned a_milliseconds,
                  unsigned a_reserved = 0, COsThread* a_thread = nullptr,
                  COsSync* a_event = nullptr, bool a_logError = true);
    // Ends the waits of other threads on this object; when none waits for input, the next such
    // wait.
    void CancelSelect();
    void Close(bool a_graceful);

    void MonitorChildProcess(uint64_t a_pid); // 0: no watch
    EOSSTS SetBufferSizes(unsigned a_send, unsigned a_receive);
    EOSSTS GetBufferSizes(unsigned* a_send, unsigned* a_receive);
    int GetRetry();
    void SetRetry(int a_retry);
    int GetSleepTime();
    void SetSleepTime(int a_milliseconds);
    int IsSecure();     // 303: TLS 1.2; 304: TLS 1.3; 0: in clear
    long GetPeerUser(); // whose process on this computer is at the other end; -1: nobody's
    EOSSTS FirewallAddApplication(const char*, const char*) { return OS_STS_SUCCESS; }

    // The reply is a tracked block that the caller frees; a NUL stands behind its bytes.
    // Any thread may have a request running on the same object.
    EOSSTS HttpRequest(const char* a_url, const char* a_method, const void* a_body,
                       unsigned a_bodySize, void** a_reply, unsigned* a_replySize,
                       unsigned a_milliseconds, EOSSTS (*a_reserved)(void*), void* a_reserved2,
                       int* a_httpStatus);
    void HttpCancel(bool a_reserved); // ends the requests that are running
    static EOSSTS Ping(const char* a_host, int a_count, int a_milliseconds);
    static EOSSTS GetDnsName(const char* a_ip, char* a_host, unsigned a_size);
    static EOSSOCKETTYPE GetPreferredSocketType();

private:
    OsPtr<COsSocketImpl> m_impl;
};
