// OsTls: TLS for a TCP connection. Uses libssl, which isn't linked, but loaded for the first
// connection.

#pragma once

#include <memory>
#include <string>

#include "os/base/os_mutex.h"
#include "os/base/os_status.h"

// Encrypts the data of a connected TCP socket. One thread may read while another one writes. The
// functions never wait: they return OS_STS_NOTAVAILABLE if the socket isn't ready.
class OsTls {
public:
    // a_host is the host name or IP address that the peer's certificate must be valid for. If TLS
    // can't be used, logs the reason and returns null. The caller keeps a_socket open as long as
    // this object exists.
    static std::unique_ptr<OsTls> Create(int a_socket, const std::string& a_host);
    ~OsTls();
    OsTls(const OsTls&) = delete;
    OsTls& operator=(const OsTls&) = delete;

    // Performs the TLS handshake. If this returns OS_STS_NOTAVAILABLE, wait until the socket is
    // ready for *a_pollEvents (POLLIN or POLLOUT), then call it again.
    EOSSTS Handshake(short* a_pollEvents);
    EOSSTS Read(void* a_buffer, size_t a_size, size_t* a_read);
    EOSSTS Write(const void* a_data, size_t a_size, size_t* a_written);
    // Returns true if this object has received data that Read hasn't returned yet. If so, call Read
    // without first waiting for the socket.
    bool HasUnreadData();
    void SendCloseNotify(); // tells the peer that the connection will be closed

    int Version() const { return m_version; } // 303: TLS 1.2; 304: TLS 1.3
    // Returns why the handshake has failed.
    const std::string& GetHandshakeError() const { return m_handshakeError; }

private:
    explicit OsTls(void* a_ssl) : m_ssl(a_ssl) {}
    template <class Operation>
    EOSSTS Run(Operation a_operation, short* a_pollEvents = nullptr);

    OsMutex m_lock;
    void* const m_ssl;
    int m_version = 0;
    std::string m_handshakeError;
};
