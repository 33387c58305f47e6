// TLS for a TCP connection. libssl is looked for when the first one is secured: nothing links it.

#pragma once

#include <memory>
#include <string>

#include "os/base/os_mutex.h"
#include "os/base/os_status.h"

// Any thread may read while another writes. Nothing here waits: OS_STS_NOTAVAILABLE says that the
// socket isn't ready.
class OsTls {
public:
    // a_host is the name or the address that the certificate has to be for. Null, with a line in
    // the log, when TLS can't be used.
    static std::unique_ptr<OsTls> Create(int a_socket, const std::string& a_host);
    ~OsTls();
    OsTls(const OsTls&) = delete;
    OsTls& operator=(const OsTls&) = delete;

    // Again when the socket is ready for a_events.
    EOSSTS Handshake(short* a_events);
    EOSSTS Read(void* a_buffer, size_t a_size, size_t* a_read);
    EOSSTS Write(const void* a_data, size_t a_size, size_t* a_written);
    bool HasInput(); // already decoded: the socket may be silent
    void SayGoodbye();

    int Version() const { return m_version; }              // 303 is TLS 1.2
    const std::string& WhyNot() const { return m_whyNot; } // the handshake failed

private:
    explicit OsTls(void* a_ssl) : m_ssl(a_ssl) {}
    template <class Operation>
    EOSSTS Run(Operation a_operation, short* a_events = nullptr);

    OsMutex m_lock;
    void* const m_ssl;
    int m_version = 0;
    std::string m_whyNot;
};
