// The functions of COsImage that open an image file, and return its description and its content.

#include <algorithm>

#include "os/base/text/os_strgive.h"
#include "os/document/os_xmlelement.h"
#include "os/image/os_cosimageimpl.h"
#include "os/image/os_imageoutput.h"
#include "os/image/os_tiffdirectory.h"

EOSSTS COsImageImpl::Open(const char* a_fileName, char* a_reportImage, uint32_t a_size,
                          EOSIMAGEFILEFORMAT* a_format)
{
    if (a_fileName == nullptr || a_reportImage == nullptr || a_size == 0) {
        OS_LOG_SEVERE("%s...", a_fileName == nullptr      ? "a_szFilename is null"
                               : a_reportImage == nullptr ? "a_szReportImage is null"
                                                          : "a_sizetReportImage is zero");
        return OS_STS_FAILED;
    }
    m_format = OS_IMAGEFILEFORMAT_UNKNOWN;
    m_fileName = a_fileName;
    m_pageOffset = 0;
    m_headerBytes = 0;
    m_image = {};
    m_image.file = a_fileName;
    m_mappedFile = std::make_unique<OsMappedFile>(a_fileName);
    if (!*m_mappedFile) {
        OS_LOG_ERROR("Unable to open file...<%s>", a_fileName);
        m_mappedFile.reset();
        return OS_STS_FAILED;
    }
    if (a_format != nullptr && *a_format == OS_IMAGEFILEFORMAT_BYTES) {
        m_image.bytes = static_cast<uint32_t>(m_mappedFile->GetContent().size());
        return OS_STS_SUCCESS;
    }
    const bool isRead = ParseFileHeader(m_mappedFile->GetContent());
    if (a_format != nullptr) {
        *a_format = m_format;
    }
    if (!isRead) {
        m_mappedFile.reset();
        return OS_STS_FAILED;
    }
    m_openedFile = m_fileName;
    m_openedOffset = m_headerBytes;
    const EOSSTS status = OsStrCopyToBuffer(a_reportImage, a_size, m_image.ToXml());
    if (status != OS_STS_SUCCESS) {
        OS_LOG_SEVERE("a_sizetReportImage is too small...%u", a_size);
    }
    return status;
}

bool COsImageImpl::ParseFileHeader(std::string_view a_fileContent)
{
    const auto found = std::ranges::find_if(Formats(), [&](const Format& a_format) {
        return a_format.parse != nullptr && a_fileContent.starts_with(a_format.start);
    });
    if (found == Formats().end()) {
        OS_LOG_ERROR("We can't auto-identify this image...");
        return false;
    }
    m_format = found->format;
    const bool isParsed = (this->*found->parse)(a_fileContent) == OS_STS_SUCCESS;
    m_image.resolution = std::max(m_image.resolution, 1U); // 0: the file contains no resolution
    const uint64_t pixels = m_image.compression == OS_IMAGECOMPRESSION_NONE
                                ? m_image.GetUnpaddedRowBytes() * m_image.height
                                : 1;
    if (!isParsed || m_headerBytes + m_image.bytes > a_fileContent.size() ||
        m_image.bytes < pixels) {
        OS_LOG_SEVERE("%s failed...", found->parser);
        return false;
    }
    return true;
}

EOSSTS COsImageImpl::ParseTiffHeader(std::string_view a_fileContent)
{
    const auto read = [a_fileContent](EOSTIFFTAG a_tag) {
        return OsReadTiffNumber(a_fileContent, a_tag);
    };
    const uint32_t bits = read(OS_TIFFTAG_BITSPERSAMPLE);
    const uint32_t samples = read(OS_TIFFTAG_SAMPLESPERPIXEL);
    if ((bits != 1 && bits != 8) || (samples != 1 && (samples != 3 || bits != 8))) {
        OS_LOG_SEVERE("unrecognized tiff header bitdepth...%u", bits);
        return OS_STS_FAILED;
    }
    m_image.format = bits == 1      ? OS_IMAGEFORMAT_BW
                     : samples == 1 ? OS_IMAGEFORMAT_GRAY8
                                    : OS_IMAGEFORMAT_RGB24;
    const uint32_t compression = read(OS_TIFFTAG_COMPRESSION);
    switch (compression) {
    case OS_TIFFCOMPRESSION_NONE:
        m_image.compression = OS_IMAGECOMPRESSION_NONE;
        break;
    case OS_TIFFCOMPRESSION_GROUP4:
        m_image.compression = OS_IMAGECOMPRESSION_GROUP4;
        break;
    case OS_TIFFCOMPRESSION_OLDJPEG:
    case OS_TIFFCOMPRESSION_JPEG:
        m_image.compression = OS_IMAGECOMPRESSION_JPEG;
        break;
    default:
        OS_LOG_SEVERE("Unrecognized pod.m_eosimagecompression...%u", compression);
        return OS_STS_FAILED;
    }
    m_image.width = read(OS_TIFFTAG_WIDTH);
    m_image.height = read(OS_TIFFTAG_HEIGHT);
    m_image.resolution = read(OS_TIFFTAG_XRESOLUTION);
    m_image.bytes = read(OS_TIFFTAG_STRIPBYTECOUNTS);
    m_headerBytes = read(OS_TIFFTAG_STRIPOFFSETS);
    if (read(OS_TIFFTAG_ROWSPERSTRIP) < m_image.height) {
        OS_LOG_ERROR("the image is in pieces...<%s>", m_fileName.c_str());
        return OS_STS_FAILED;
    }
    return OS_STS_SUCCESS;
}

// In a PDF/raster file, the image is the first object. The description of the image comes after
// this object, as uncompressed XML.
EOSSTS COsImageImpl::ParsePdfrasterHeader(std::string_view a_fileContent)
{
    // The image begins in the first 4096 bytes of the file. If its length is missing or wrong, as
    // in old files, the end of the image is searched for in the last 4096 bytes.
    constexpr size_t window = 4096;
    constexpr std::string_view streamStart = "\r\nstream\r\n";
    constexpr std::string_view streamEnd = "\r\nendstream\r\n";
    constexpr std::string_view lengthName = "/Length ";
    const std::string_view front = a_fileContent.substr(0, window);
    const size_t stream = front.find(streamStart, front.find("/ColorSpace"));
    if (stream == std::string_view::npos) {
        OS_LOG_ERROR("Couldn't find the stream...");
        return OS_STS_FAILED;
    }
    const size_t begin = stream + streamStart.size();
    const size_t length = front.rfind(lengthName, stream);
    size_t end = length == std::string_view::npos
                     ? length
                     : begin + OsParseLeadingNumber(front.substr(length + lengthName.size()));
    if (end > a_fileContent.size() || !a_fileContent.substr(end).starts_with(streamEnd)) {
        end = a_fileContent.find(
            streamEnd,
            std::max(begin, a_fileContent.size() - std::min(window, a_fileContent.size())));
    }
    if (end == std::string_view::npos) {
        OS_LOG_ERROR("Couldn't find the stream...");
        return OS_STS_FAILED;
    }
    const std::string_view rest = a_fileContent.substr(end);
    if (rest.find("/Encrypt") != std::string_view::npos) {
        OS_LOG_ERROR("an encrypted image can't be read...<%s>", m_fileName.c_str());
        return OS_STS_FAILED;
    }
    m_headerBytes = begin;
    m_image.bytes = static_cast<uint32_t>(end - begin);
    return ParseTwainDirectMetadata(rest);
}

EOSSTS COsImageImpl::ParseTwainDirectMetadata(std::string_view a_text)
{
    if (a_text.find("<twaindirect:") == std::string_view::npos) {
        OS_LOG_ERROR("Couldn't find the metadata...");
        return OS_STS_FAILED;
    }
    const std::string metadata = OsXmlReadElement(a_text, "twaindirect:twaindirect");
    if (metadata.empty()) {
        OS_LOG_ERROR("Grabbing the metadata failed...");
        return OS_STS_FAILED;
    }
    const std::string compression = OsXmlReadElement(metadata, "s:compression");
    m_image.compression = compression == "none"     ? OS_IMAGECOMPRESSION_NONE
                          : compression == "group4" ? OS_IMAGECOMPRESSION_GROUP4
                                                    : OS_IMAGECOMPRESSION_JPEG;
    const std::string format = OsXmlReadElement(metadata, "s:pixelFormat");
    m_image.format = format == "bw1"     ? OS_IMAGEFORMAT_BW
                     : format == "gray8" ? OS_IMAGEFORMAT_GRAY8
                     : format == "rgb24" ? OS_IMAGEFORMAT_RGB24
                                         : OS_IMAGEFORMAT_UNKNOWN;
    if (m_image.format == OS_IMAGEFORMAT_UNKNOWN) {
        OS_LOG_ERROR("unrecognized pixelFormat: <%s>", format.c_str());
        return OS_STS_FAILED;
    }
    m_image.resolution = OsParseLeadingNumber(OsXmlReadElement(metadata, "n:resolution"));
    m_image.width = OsParseLeadingNumber(OsXmlReadElement(metadata, "n:pixelWidth"));
    m_image.height = OsParseLeadingNumber(OsXmlReadElement(metadata, "n:pixelHeight"));
    return OS_STS_SUCCESS;
}

EOSSTS COsImageImpl::GetHeaderData(void* a_buffer, uint32_t a_size, uint32_t* a_transferred)
{
    if (a_buffer == nullptr && a_size == 0 && a_transferred != nullptr && m_mappedFile != nullptr) {
        *a_transferred = static_cast<uint32_t>(m_headerBytes);
        return OS_STS_SUCCESS;
    }
    if (!AreReadArgumentsValid(a_buffer, a_transferred)) {
        return OS_STS_FAILED;
    }
    *a_transferred = static_cast<uint32_t>(m_headerBytes);
    if (a_size < m_headerBytes) {
        OS_LOG_SEVERE("a_sizetHeader is too small...");
        return OS_STS_NOROOM;
    }
    m_mappedFile->GetContent().copy(static_cast<char*>(a_buffer), m_headerBytes, m_pageOffset);
    return OS_STS_SUCCESS;
}

EOSSTS COsImageImpl::GetImageData(void* a_buffer, uint32_t a_offset, uint32_t a_bytes,
                                  uint32_t* a_transferred)
{
    if (a_buffer == nullptr && a_offset == 0 && a_bytes == 0 && a_transferred != nullptr &&
        m_mappedFile != nullptr) {
        *a_transferred = m_image.bytes;
        return OS_STS_SUCCESS;
    }
    if (!AreReadArgumentsValid(a_buffer, a_transferred)) {
        return OS_STS_FAILED;
    }
    *a_transferred = m_image.bytes;
    if (a_bytes == 0 || a_offset > m_image.bytes) {
        OS_LOG_SEVERE("%s...", a_bytes == 0 ? "a_sizetBytes is zero"
                                            : "a_sizetOffset goes beyond end of image");
        return OS_STS_NOROOM;
    }
    *a_transferred = static_cast<uint32_t>(m_mappedFile->GetContent().copy(
        static_cast<char*>(a_buffer), std::min(a_bytes, m_image.bytes - a_offset),
        m_pageOffset + m_headerBytes + a_offset));
    return OS_STS_SUCCESS;
}

bool COsImageImpl::AreReadArgumentsValid(const void* a_buffer, const uint32_t* a_transferred) const
{
    if (m_mappedFile == nullptr || a_buffer == nullptr || a_transferred == nullptr) {
        OS_LOG_SEVERE("%s...", m_mappedFile == nullptr ? "must Create/Open before GetHeaderData"
                               : a_buffer == nullptr   ? "a_pvHeader is NULL"
                                                       : "a_pvTransferred is NULL");
        return false;
    }
    return true;
}

EOSSTS COsImageImpl::Save(const char* a_fileName)
{
    std::string fileHeader;
    switch (m_format) {
    case OS_IMAGEFILEFORMAT_DIB:
    case OS_IMAGEFILEFORMAT_RAWBMP:
        fileHeader = CreateBitmapFileHeader(static_cast<uint32_t>(m_headerBytes), m_image.bytes);
        break;
    case OS_IMAGEFILEFORMAT_UNKNOWN:
    case OS_IMAGEFILEFORMAT_EXTENSION:
    case OS_IMAGEFILEFORMAT_TIFFMULTIPAGE:
    case OS_IMAGEFILEFORMAT_RAWBMP2:
    case OS_IMAGEFILEFORMAT_BYTES:
        OS_LOG_SEVERE("Unsupported a_eosimagefileformat...%d", m_format);
        return OS_STS_FAILED;
    default:
        break;
    }
    if (!AreReadArgumentsValid(a_fileName, &m_image.bytes)) {
        return OS_STS_FAILED;
    }
    OsImageOutput output;
    const bool isWritten = output.Create(a_fileName, m_fileName) && output.WriteBytes(fileHeader) &&
                           output.WriteBytes(m_mappedFile->GetContent()) && output.Finish();
    return isWritten ? OS_STS_SUCCESS : OS_STS_FAILED;
}
