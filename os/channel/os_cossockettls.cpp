/*
 * Runs a TLS client over an already connected socket, with libssl opened at run time and each of
 * its functions called through a pointer in s_ssl. Create first makes sure that the library and
 * the shared context exist, then ties one SSL object to the socket and to the name that the
 * certificate must match. Handshake must succeed before Read and Write carry data. Those calls
 * pass through Run, which takes the object's lock and turns OpenSSL's results into statuses, while
 * OpenSSL itself reaches the socket through the callbacks Send and Receive.
 */
#include "os/channel/os_cossockettls.h"

#include <arpa/inet.h>
#include <cerrno>
#include <dlfcn.h>
#include <openssl/err.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>
#include <poll.h>
#include <sys/socket.h>

#include "os/base/os_coslog.h"

namespace {

constexpr const char* s_library = "libssl.so.3";
constexpr long s_largestRecord = 16'000; // in bytes; scanners can't receive more

// The functions of OpenSSL that are used. They are found by their names.
// clang-format off
#define OS_SSL_FUNCTIONS(a_use) \
    a_use(BIO_clear_flags) \
    a_use(BIO_get_data) \
    a_use(BIO_meth_new) \
    a_use(BIO_meth_set_ctrl) \
    a_use(BIO_meth_set_read) \
    a_use(BIO_meth_set_write) \
    a_use(BIO_new) \
    a_use(BIO_set_data) \
    a_use(BIO_set_flags) \
    a_use(BIO_set_init) \
    a_use(ERR_clear_error) \
    a_use(ERR_error_string_n) \
    a_use(ERR_peek_last_error) \
    a_use(SSL_CTX_ctrl) \
    a_use(SSL_CTX_new) \
    a_use(SSL_CTX_set_default_verify_paths) \
    a_use(SSL_CTX_set_verify) \
    a_use(SSL_connect) \
    a_use(SSL_ctrl) \
    a_use(SSL_free) \
    a_use(SSL_get0_param) \
    a_use(SSL_get_error) \
    a_use(SSL_get_verify_result) \
    a_use(SSL_new) \
    a_use(SSL_pending) \
    a_use(SSL_read_ex) \
    a_use(SSL_set1_host) \
    a_use(SSL_set_bio) \
    a_use(SSL_shutdown) \
    a_use(SSL_version) \
    a_use(SSL_write_ex) \
    a_use(TLS_client_method) \
    a_use(X509_VERIFY_PARAM_set1_ip_asc) \
    a_use(X509_verify_cert_error_string)
// clang-format on

struct Functions {
// The pointer type comes from OpenSSL's header, so the compiler checks calls through s_ssl like
// direct calls.
#define OS_DECLARE(a_name) decltype(&::a_name) a_name = nullptr;
    OS_SSL_FUNCTIONS(OS_DECLARE)
#undef OS_DECLARE

    bool Find(void* a_library)
    {
        bool areAllThere = true;
#define OS_FIND(a_name)                                                                            \
    a_name = reinterpret_cast<decltype(a_name)>(dlsym(a_library, #a_name));                        \
    areAllThere = areAllThere && a_name != nullptr;
        OS_SSL_FUNCTIONS(OS_FIND)
#undef OS_FIND
        return areAllThere;
    }
};

// The data that all connections share. It is never released, because libssl has exit handlers that
// may still use it.
struct OpenSsl : Functions {
    BIO_METHOD* transport = nullptr;
    SSL_CTX* context = nullptr;
};
OpenSsl s_ssl; // initialized before the first connection

int GetBioSocket(BIO* a_bio)
{
    // The BIO's data pointer holds the descriptor number itself, not an address, so it must never
    // be dereferenced.
    return static_cast<int>(reinterpret_cast<intptr_t>(s_ssl.BIO_get_data(a_bio)));
}

// Call this function after each operation on the socket. If the socket wasn't ready, the function
// tells OpenSSL to try again later.
int SetBioRetryFlags(BIO* a_bio, ssize_t a_socketResult, int a_retryFlag)
{
    // Clear the old flags first: a retry flag left from an earlier call would make a real failure
    // or a disconnection look like a socket that isn't ready.
    s_ssl.BIO_clear_flags(a_bio, BIO_FLAGS_RWS | BIO_FLAGS_SHOULD_RETRY);
    if (a_socketResult < 0 && (errno == EAGAIN || errno == EINTR)) {
        s_ssl.BIO_set_flags(a_bio, a_retryFlag | BIO_FLAGS_SHOULD_RETRY);
    }
    return static_cast<int>(a_socketResult);
}

// Sends data for OpenSSL. OpenSSL's own function isn't used, because it causes the signal SIGPIPE
// if the peer has disconnected. This signal could end the host process.
int Send(BIO* a_bio, const char* a_data, int a_size)
{
    const auto size = static_cast<size_t>(a_size);
    return SetBioRetryFlags(a_bio, send(GetBioSocket(a_bio), a_data, size, MSG_NOSIGNAL),
                            BIO_FLAGS_WRITE);
}
int Receive(BIO* a_bio, char* a_buffer, int a_size)
{
    const auto size = static_cast<size_t>(a_size);
    // A result of 0 means that the peer has closed the connection; it sets no retry flag. The
    // socket must be non-blocking, because otherwise recv would wait here while Run holds the
    // lock.
    return SetBioRetryFlags(a_bio, recv(GetBioSocket(a_bio), a_buffer, size, 0), BIO_FLAGS_READ);
}
long HandleBioCommand(BIO*, int a_command, long, void*)
{
    // OpenSSL flushes the BIO during the handshake and takes 0 for a failure. Nothing is buffered
    // here, so a flush has always succeeded.
    return a_command == BIO_CTRL_FLUSH ? 1 : 0;
}

bool CreateSharedSslContext()
{
    s_ssl.transport = s_ssl.BIO_meth_new(BIO_TYPE_SOURCE_SINK, "scancore");
    s_ssl.context = s_ssl.SSL_CTX_new(s_ssl.TLS_client_method());
    if (s_ssl.transport == nullptr || s_ssl.context == nullptr) {
        return false;
    }
    s_ssl.BIO_meth_set_write(s_ssl.transport, Send);
    s_ssl.BIO_meth_set_read(s_ssl.transport, Receive);
    s_ssl.BIO_meth_set_ctrl(s_ssl.transport, HandleBioCommand);
    // With partial writes, a write of 40,000 bytes may succeed after its first record and report
    // 16,000; the caller then sends the rest. The second mode lets a repeated write pass the same
    // data at another address.
    constexpr long modes = SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER;
    // SSL_CTX_set_mode and similar setters are macros that call SSL_CTX_ctrl by name, which would
    // need a linked libssl. Hence the commands are given directly.
    s_ssl.SSL_CTX_ctrl(s_ssl.context, SSL_CTRL_MODE, modes, nullptr);
    s_ssl.SSL_CTX_ctrl(s_ssl.context, SSL_CTRL_SET_MIN_PROTO_VERSION, TLS1_2_VERSION, nullptr);
    s_ssl.SSL_CTX_ctrl(s_ssl.context, SSL_CTRL_SET_MAX_SEND_FRAGMENT, s_largestRecord, nullptr);
    // Without this, a client would complete the handshake even if the certificate check failed.
    s_ssl.SSL_CTX_set_verify(s_ssl.context, SSL_VERIFY_PEER, nullptr);
    return s_ssl.SSL_CTX_set_default_verify_paths(s_ssl.context) == 1;
}

// Loads libssl. Returns false if that fails; the next connection tries again.
bool Load()
{
    // Two threads may open their first connections at the same time; the lock makes one of them
    // wait until s_ssl is complete.
    static OsMutex s_lock;
    static bool s_isLoaded OS_GUARDED_BY(s_lock) = false;
    const OsGuard guard(s_lock);
    if (s_isLoaded) {
        return true;
    }
    // RTLD_NOW makes unresolved symbols fail here instead of at a later call. RTLD_LOCAL keeps the
    // library's symbols from being used to resolve those of libraries loaded later.
    void* library = dlopen(s_library, RTLD_NOW | RTLD_LOCAL);
    if (library == nullptr) {
        OS_LOG_ERROR("sock>>> tls: %s is not installed...", s_library);
        return false;
    }
    s_isLoaded = s_ssl.Find(library) && CreateSharedSslContext();
    if (!s_isLoaded) {
        OS_LOG_ERROR("sock>>> tls: %s can't be used...", s_library);
        dlclose(library);
    }
    return s_isLoaded;
}

bool IsIpv4Address(const std::string& a_host)
{
    in_addr ignored;
    return inet_pton(AF_INET, a_host.c_str(), &ignored) == 1;
}

SSL* CastToSsl(void* a_ssl) { return static_cast<SSL*>(a_ssl); }

} // namespace

std::unique_ptr<OsTls> OsTls::Create(int a_socket, const std::string& a_host)
{
    if (!Load()) {
        return nullptr;
    }
    SSL* ssl = s_ssl.SSL_new(s_ssl.context);
    BIO* bio = s_ssl.BIO_new(s_ssl.transport);
    if (ssl == nullptr || bio == nullptr) {
        OS_LOG_ERROR("sock>>> tls: out of memory...");
        s_ssl.SSL_free(ssl);
        return nullptr;
    }
    // The BIO merely borrows the descriptor: no destroy callback is set, so freeing the BIO leaves
    // the socket open.
    s_ssl.BIO_set_data(bio, reinterpret_cast<void*>(static_cast<intptr_t>(a_socket)));
    s_ssl.BIO_set_init(bio, 1);
    // From here on, the SSL object owns the BIO. Passing the same BIO for both directions uses up
    // a single reference.
    s_ssl.SSL_set_bio(ssl, bio, bio);
    // Taking ownership now lets the error return below release the SSL object.
    std::unique_ptr<OsTls> tls(new OsTls(ssl));
    // SSL_ctrl takes a non-const pointer, so it gets a copy of the name.
    std::string name = a_host;
    // An address is compared with the certificate's IP entries. A host name is compared with its
    // DNS names and also sent to the server, which may choose its certificate by it; TLS doesn't
    // allow addresses in that extension.
    const bool isSet =
        IsIpv4Address(a_host)
            ? s_ssl.X509_VERIFY_PARAM_set1_ip_asc(s_ssl.SSL_get0_param(ssl), name.c_str()) == 1
            : s_ssl.SSL_set1_host(ssl, name.c_str()) == 1 &&
                  s_ssl.SSL_ctrl(ssl, SSL_CTRL_SET_TLSEXT_HOSTNAME, TLSEXT_NAMETYPE_host_name,
                                 name.data()) == 1;
    if (!isSet) {
        OS_LOG_ERROR("sock>>> tls: no certificate can be for <%s>...", a_host.c_str());
        return nullptr;
    }
    return tls;
}

OsTls::~OsTls() { s_ssl.SSL_free(CastToSsl(m_ssl)); }

// Calls a_operation, which returns 1 for success like OpenSSL's functions. If the socket isn't
// ready, returns OS_STS_NOTAVAILABLE, and *a_pollEvents receives the event to wait for: POLLIN or
// POLLOUT. a_pollEvents may be null.
template <class Operation>
EOSSTS OsTls::Run(Operation a_operation, short* a_pollEvents)
{
    // An SSL object can't be used by two threads at once. The lock also covers SSL_get_error,
    // which must see the state left by this very operation.
    const OsGuard guard(m_lock);
    s_ssl.ERR_clear_error(); // other code may have left errors on this thread
    const int result = a_operation();
    if (result == 1) {
        return OS_STS_SUCCESS;
    }
    switch (s_ssl.SSL_get_error(CastToSsl(m_ssl), result)) {
    case SSL_ERROR_WANT_READ:
    case SSL_ERROR_WANT_WRITE:
        if (a_pollEvents != nullptr) {
            // The direction can differ from the operation: a handshake, for example, alternates
            // between sending and receiving.
            const bool isWrite =
                s_ssl.SSL_get_error(CastToSsl(m_ssl), result) == SSL_ERROR_WANT_WRITE;
            *a_pollEvents = isWrite ? POLLOUT : POLLIN;
        }
        return OS_STS_NOTAVAILABLE;
    // The peer has ended the TLS session properly with a close notification; other endings are
    // reported as disconnected.
    case SSL_ERROR_ZERO_RETURN:
        return OS_STS_PEERDIED;
    default:
        return OS_STS_DISCONNECTED;
    }
}

EOSSTS OsTls::Handshake(short* a_pollEvents)
{
    const EOSSTS status = Run([&] { return s_ssl.SSL_connect(CastToSsl(m_ssl)); }, a_pollEvents);
    if (status == OS_STS_SUCCESS) {
        // The low byte holds the minor version: 0x0303 gives 300 + 3 = 303, and 0x0304 gives 304.
        m_version = 300 + (s_ssl.SSL_version(CastToSsl(m_ssl)) & 0xFF);
    } else if (status != OS_STS_NOTAVAILABLE) {
        const long verified = s_ssl.SSL_get_verify_result(CastToSsl(m_ssl));
        char text[256] = "the peer has gone";
        // The error queue belongs to the thread, and Run clears it before each operation, so an
        // entry found here stems from this handshake.
        if (const unsigned long error = s_ssl.ERR_peek_last_error(); error != 0) {
            s_ssl.ERR_error_string_n(error, text, sizeof text);
        }
        // A failed certificate check is the more precise reason, so it takes precedence over the
        // general error text.
        m_handshakeError =
            verified == X509_V_OK ? text : s_ssl.X509_verify_cert_error_string(verified);
    }
    return status;
}

EOSSTS OsTls::Read(void* a_buffer, size_t a_size, size_t* a_read)
{
    return Run([&] { return s_ssl.SSL_read_ex(CastToSsl(m_ssl), a_buffer, a_size, a_read); });
}

EOSSTS OsTls::Write(const void* a_data, size_t a_size, size_t* a_written)
{
    return Run([&] { return s_ssl.SSL_write_ex(CastToSsl(m_ssl), a_data, a_size, a_written); });
}

bool OsTls::HasUnreadData()
{
    const OsGuard guard(m_lock);
    // Decrypted bytes no longer show up when polling the socket. If a record of 16,000 bytes is
    // read into a buffer of 4,000, the other 12,000 wait here.
    return s_ssl.SSL_pending(CastToSsl(m_ssl)) > 0;
}

// Call this before the object is destroyed, because SSL_free sends no notification. It doesn't
// wait for the peer's answer.
void OsTls::SendCloseNotify()
{
    // Ignore a failure: the peer may already have disconnected.
    std::ignore = Run([&] { return s_ssl.SSL_shutdown(CastToSsl(m_ssl)); });
}
