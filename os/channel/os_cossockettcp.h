// COsSocketTcp: one endpoint of a TCP connection.

#pragma once

#include <memory>
#include <netinet/in.h>
#include <vector>

#include "os/base/os_fd.h"
#include "os/channel/os_cossocketend.h"
#include "os/channel/os_cossockettls.h"

class COsSocketTcp final : public COsSocketEndpoint {
public:
    explicit COsSocketTcp(EOSSOCKETTYPE a_type = OS_SOCKETTYPE_TCP)
        : m_isPrivate(a_type == OS_SOCKETTYPE_PRIVATETCP)
    {
    }
    ~COsSocketTcp() override;

    EOSSTS Create(const char* a_address, const char* a_port, const char* a_name) override;
    EOSSTS Listen(int a_backlog) override;
    EOSSTS Accept(unsigned a_timeoutMs) override;
    EOSSTS Connect(const char* a_address, const char* a_port, unsigned a_timeoutMs,
                   bool a_logError) override;
    EOSSTS GetAddress(std::string* a_address, std::string* a_port) override;
    void SetTlsMode(EOSSOCKETTLS a_tlsMode) override { m_tlsMode = a_tlsMode; }
    int GetTlsVersion() override { return m_peer >= 0 && m_tls != nullptr ? m_tls->Version() : 0; }
    long GetPeerUserId() override;
    EOSSTS Read(void* a_buffer, size_t a_size, size_t* a_read,
                const OsReadOptions& a_options) override;
    EOSSTS Write(const void* a_buffer, size_t a_size, unsigned a_timeoutMs,
                 bool a_logError) override;
    EOSSTS Select(int* a_read, int* a_write, int* a_except, unsigned a_timeoutMs,
                  bool a_logError) override;
    EOSSTS SetBufferSizes(unsigned a_send, unsigned a_receive) override;
    EOSSTS GetBufferSizes(unsigned* a_send, unsigned* a_receive) override;
    void Close(bool a_graceful) override;

    // Returns the IPv4 addresses of a host. If a_host is null or empty, returns the address
    // 127.0.0.1.
    static std::vector<sockaddr_in> ResolveHost(const char* a_host, int a_port);
    int GetListener() const { return m_listener; } // the server's file descriptor, or -1
    // Returns the status for an operation that was called although the socket isn't open. Logs an
    // error if a_logError is true.
    static EOSSTS ReportNotOpen(const char* a_operation, bool a_logError = true);

private:
    EOSSTS ConnectToAddress(const sockaddr_in& a_address, EOSSOCKETTLS a_tlsMode,
                            const OsDeadline& a_deadline);
    EOSSTS StartTls(int a_socket, EOSSOCKETTLS a_tlsMode, const OsDeadline& a_deadline);
    EOSSTS Receive(int a_socket, void* a_buffer, size_t a_size, size_t* a_read);
    EOSSTS Send(int a_socket, const char* a_data, size_t a_size, size_t* a_sent);
    void WaitForPeerToClose(int a_socket) const;

    const bool m_isPrivate; // true for OS_SOCKETTYPE_PRIVATETCP
    // The file descriptor with which a server waits for its client, or -1. Close leaves this
    // descriptor and m_peer open. Otherwise the system could reuse their numbers while operations
    // of other threads still use them.
    std::atomic<int> m_listener{-1};
    std::atomic<int> m_peer{-1}; // the file descriptor of the connection, or -1
    bool m_isAccepted = false;
    EOSSOCKETTLS m_tlsMode = OS_SOCKETTLS_UNDEFINED;
    std::unique_ptr<OsTls> m_tls; // set before m_peer
    std::string m_address;
    int m_port = 0;
};
