// The interface of the web API client for other programs. It converts the arguments and catches all
// exceptions.

#include "os/network/os_cosusbhttp.h"

#include "os/base/memory/os_cosmem.h"
#include "os/base/text/os_strgive.h"
#include "os/network/os_cosusbhttpimpl.h"

// If the caller only requests the identifier of this computer, no implementation object is created.
COsUsbHttp::COsUsbHttp(unsigned a_maxButtons, const char* a_testFolder, EOSSTS (*a_trace)(void*),
                       bool a_isMonitoring, char* a_pcid, unsigned a_size)
    : m_impl(a_isMonitoring
                 ? OS_NEW(COsUsbHttpImpl, a_maxButtons, OsStrOrDefault(a_testFolder), a_trace)
                 : nullptr)
{
    if (a_pcid != nullptr && a_size > 0) {
        *a_pcid = '\0';
        const auto give = [&] {
            return OsStrCopyToBuffer(a_pcid, a_size,
                                     COsUsbHttpImpl::ReadComputerId(OsStrOrDefault(a_testFolder)));
        };
        std::ignore = OsCatchExceptions(give, OS_STS_FAILED); // after a failure, a_pcid is empty
    }
}

COsUsbHttp::~COsUsbHttp() = default;

bool COsUsbHttp::MonitorStart(const char*)
{
    return OsCallImpl(m_impl, &COsUsbHttpImpl::MonitorStart);
}

void COsUsbHttp::MonitorStop(bool a_unregisters)
{
    OsCallImpl(m_impl, &COsUsbHttpImpl::MonitorStop, a_unregisters);
}

void COsUsbHttp::MonitorUserChanged(const char* a_isLoggedIn, const char* a_sessionId,
                                    const char* a_user)
{
    OsCallImpl(m_impl, &COsUsbHttpImpl::MonitorUserChanged, OsStrOrDefault(a_isLoggedIn),
               OsStrOrDefault(a_sessionId), OsStrOrDefault(a_user));
}

bool COsUsbHttp::UpdateOcp(bool a_isNow)
{
    return OsCallImpl(m_impl, &COsUsbHttpImpl::UpdateOcp, a_isNow);
}

EOSSTS COsUsbHttp::WriteRead(const char* a_method, const char* a_path, const char* a_body,
                             unsigned a_size, char** a_reply, unsigned* a_replySize,
                             int a_milliseconds, bool, int* a_httpStatus)
{
    const auto request = [&](COsUsbHttpImpl& a_client) {
        const std::string body(OsStrOrDefault(a_body), a_body == nullptr ? 0 : a_size);
        const auto reply = a_client.SendRequest(OsStrOrDefault(a_method), OsStrOrDefault(a_path),
                                                body, a_milliseconds);
        if (a_httpStatus != nullptr) {
            *a_httpStatus = reply.httpStatus;
        }
        if (reply.status == OS_STS_SUCCESS && a_reply != nullptr && !reply.text.empty()) {
            OsBuffer<char> block;
            if (!block.Alloc(reply.text.size() + 1, OS_SOURCE, __LINE__)) {
                return OS_STS_NOROOM;
            }
            reply.text.copy(block.Get(), reply.text.size());
            *a_reply = block.Release();
        }
        if (a_replySize != nullptr) {
            *a_replySize = static_cast<unsigned>(reply.text.size());
        }
        return reply.status;
    };
    if (a_reply != nullptr) {
        *a_reply = nullptr;
    }
    if (a_replySize != nullptr) {
        *a_replySize = 0;
    }
    return OsCallImpl(m_impl, request);
}

EOSSTS COsUsbHttp::GetApiConfigSettings(bool a_isUsb)
{
    return OsCallImpl(m_impl, &COsUsbHttpImpl::GetSettings, a_isUsb);
}

EOSSTS COsUsbHttp::PostApiScannerEvent(bool a_sendsButtons, bool a_evenIfUnchanged)
{
    return OsCallImpl(m_impl, &COsUsbHttpImpl::RegisterComputerAtScanner, a_sendsButtons,
                      a_evenIfUnchanged);
}

EOSSTS COsUsbHttp::DeleteApiScannerEvent(bool, bool a_retriesWhileBusy,
                                         bool a_takesRegistrationLock)
{
    return OsCallImpl(m_impl, &COsUsbHttpImpl::UnregisterComputerAtScanner, a_retriesWhileBusy,
                      a_takesRegistrationLock);
}

EOSSTS COsUsbHttp::UsbOpen() { return OsCallImpl(m_impl, &COsUsbHttpImpl::UsbOpen); }

EOSSTS COsUsbHttp::ReadUsb(COsThread*, char** a_reply, unsigned* a_size, int, bool, bool,
                           unsigned char)
{
    if (a_reply != nullptr) {
        *a_reply = nullptr;
    }
    if (a_size != nullptr) {
        *a_size = 0;
    }
    return OS_STS_SUCCESS;
}

EOSSTS COsUsbHttp::UsbHttpTest() { return OsCallImpl(m_impl, &COsUsbHttpImpl::UsbHttpTest); }
