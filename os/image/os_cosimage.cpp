// The functions of COsImage. Each of them calls the function of COsImageImpl that does the work.

#include "os/image/os_cosimage.h"

#include "os/base/text/os_strgive.h"
#include "os/image/os_cosimageimpl.h"

COsImage::COsImage() : m_impl(OS_NEW(COsImageImpl)) {}
COsImage::~COsImage() = default;

EOSSTS COsImage::Create(const char* a_fileName, const char* a_reportImage, bool a_isTemporary,
                        bool a_keepMapped, EOSIMAGEFILEFORMAT a_format,
                        EOSIMAGEMULTIPAGE a_multipage, bool a_skipHeaderCheck,
                        bool a_embedIccProfile, uint32_t a_dataOffset,
                        const char* a_certificateFile, const char* a_certificatePassword,
                        const char* a_encryptionProfile, bool a_signAsConfigured)
{
    const OsImageRequest request = {
        .isTemporary = a_isTemporary,
        .keepsMapped = a_keepMapped,
        .skipsHeaderCheck = a_skipHeaderCheck,
        .embedsIccProfile = a_embedIccProfile,
        .multipage = a_multipage,
        .dataOffset = a_dataOffset,
        .certificateFile = OsStrOrDefault(a_certificateFile),
        .certificatePassword = OsStrOrDefault(a_certificatePassword),
        .encryptionProfile = OsStrOrDefault(a_encryptionProfile),
        .signsAsConfigured = a_signAsConfigured,
    };
    return OsCallImpl(m_impl, &COsImageImpl::Create, a_fileName, a_reportImage, a_format, request);
}

EOSSTS COsImage::Close(bool a_deleteInput, bool a_deleteOutput, bool)
{
    return OsCallImpl(m_impl, &COsImageImpl::Close, a_deleteInput, a_deleteOutput);
}

void COsImage::SetMetadata(std::string a_text)
{
    OsCallImpl(m_impl, &COsImageImpl::SetMetadata, std::move(a_text));
}

EOSSTS COsImage::RegisterDecompressionFunction(void* a_context, OsImageDecompress a_function)
{
    return OsCallImpl(m_impl, &COsImageImpl::RegisterDecompressionFunction, a_context, a_function);
}

EOSSTS COsImage::Open(const char* a_fileName, char* a_reportImage, uint32_t a_size,
                      EOSIMAGEFILEFORMAT* a_format)
{
    return OsCallImpl(m_impl, &COsImageImpl::Open, a_fileName, a_reportImage, a_size, a_format);
}

EOSSTS COsImage::GetHeaderData(void* a_buffer, uint32_t a_size, uint32_t* a_transferred)
{
    return OsCallImpl(m_impl, &COsImageImpl::GetHeaderData, a_buffer, a_size, a_transferred);
}

EOSSTS COsImage::GetImageData(void* a_buffer, uint32_t a_offset, uint32_t a_bytes,
                              uint32_t* a_transferred)
{
    return OsCallImpl(m_impl, &COsImageImpl::GetImageData, a_buffer, a_offset, a_bytes,
                      a_transferred);
}

EOSSTS COsImage::Save(const char* a_fileName)
{
    return OsCallImpl(m_impl, &COsImageImpl::Save, a_fileName);
}
