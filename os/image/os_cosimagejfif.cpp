// Writes and reads JFIF files. Such a file contains the JPEG stream of the image and nothing else.

#include "os/image/os_cosimageimpl.h"
#include "os/image/os_imageoutput.h"
#include "os/image/os_jpegheader.h"

EOSSTS COsImageImpl::CreateJfif(const OsImageRequest& a_request, std::string_view a_imageData)
{
    m_pageOffset = 0;
    m_headerBytes = 0;
    // If skipsHeaderCheck is true, the image data are written without checking their header.
    if (!a_request.skipsHeaderCheck && ParseJfifHeader(a_imageData) != OS_STS_SUCCESS) {
        OS_LOG_SEVERE("ParseJfifHeader failed...");
        return OS_STS_FAILED;
    }
    OsImageOutput output;
    const bool isWritten = output.Create(m_fileName, m_image.file) &&
                           output.WriteBytes(a_imageData) && output.Finish();
    return isWritten ? OS_STS_SUCCESS : OS_STS_FAILED;
}

EOSSTS COsImageImpl::ParseJfifHeader(std::string_view a_fileContent)
{
    OsJpegHeader header;
    if (header.ReadJfif(a_fileContent) != OS_STS_SUCCESS) {
        return OS_STS_FAILED;
    }
    m_headerBytes = 0;
    m_image.compression = OS_IMAGECOMPRESSION_JPEG;
    m_image.format = header.components == 1 ? OS_IMAGEFORMAT_GRAY8 : OS_IMAGEFORMAT_RGB24;
    m_image.width = header.width;
    m_image.height = header.height;
    m_image.resolution = header.resolution;
    m_image.bytes = static_cast<uint32_t>(a_fileContent.size());
    return OS_STS_SUCCESS;
}
