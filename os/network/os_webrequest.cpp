#include "os/network/os_webrequest.h"

#include "os/base/memory/os_cosmem.h"
#include "os/config/os_coscfg.h"

OsWebReply OsSendWebRequest(COsSocket& a_socket, const char* a_method, const std::string& a_url,
                            int a_timeoutMs, const std::string& a_body)
{
    OsWebReply reply;
    void* block = nullptr;
    unsigned size = 0;
    reply.status = a_socket.HttpRequest(
        a_url.c_str(), a_method, a_body.data(), static_cast<unsigned>(a_body.size()), &block, &size,
        static_cast<unsigned>(a_timeoutMs), nullptr, nullptr, &reply.httpStatus);
    if (block != nullptr) {
        reply.text.assign(static_cast<const char*>(block), size);
        OsMemFree(block);
    }
    return reply;
}

bool OsMustUseHttps(EOSSOCKETTLS a_tls)
{
    const int level = COsCfg::TlsSecurityLevel();
    return level == 2 || (level != 0 && a_tls == OS_SOCKETTLS_ON);
}
