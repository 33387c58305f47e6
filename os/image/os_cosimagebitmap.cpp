// Writes and reads bitmap files. They contain uncompressed pixels, so a compressed image is first
// decompressed by a registered function.

#include <algorithm>
#include <tuple>

#include "os/base/os_bytes.h"
#include "os/base/os_fileactions.h"
#include "os/base/text/os_cosstring.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_xmlelement.h"
#include "os/file/os_tidy.h"
#include "os/image/os_cosimageimpl.h"
#include "os/image/os_imageoutput.h"

namespace {

constexpr double s_inchesPerMetre = 39.3701;

struct BitmapLayout {
    uint16_t bitsPerPixel;
    uint32_t colours; // number of colors in the palette
    // The bit of OS_CFGTAG_FORCE_BITMAP_WIDTH for this format. If the bit is set, the width in the
    // header includes the padding of the rows.
    long widthBit;
};
// The properties of each image format, in the order of EOSIMAGEFORMAT.
constexpr BitmapLayout s_layouts[] = {{}, {1, 2, 1}, {8, 256, 2}, {24, 0, 4}};

std::string CreateBitmapHeader(const OsReportImage& a_image, uint32_t a_paddedRowBytes)
{
    const BitmapLayout& kind = s_layouts[a_image.format];
    const bool isWide = (COsCfg::GetLong(OS_CFGTAG_FORCE_BITMAP_WIDTH, 0) & kind.widthBit) != 0;
    const uint32_t dotsPerMetre =
        static_cast<uint32_t>(a_image.resolution * s_inchesPerMetre + 0.5);
    std::string header;
    OsAppendLittleEndian<uint32_t>(&header,
                                   40); // size of this header in bytes, without the palette
    OsAppendLittleEndian<uint32_t>(&header, isWide ? a_paddedRowBytes * 8 / kind.bitsPerPixel
                                                   : a_image.width);
    OsAppendLittleEndian<uint32_t>(&header, a_image.height);
    OsAppendLittleEndian<uint16_t>(&header, 1); // number of planes
    OsAppendLittleEndian<uint16_t>(&header, kind.bitsPerPixel);
    OsAppendLittleEndian<uint32_t>(&header, 0); // compression; 0: none
    OsAppendLittleEndian<uint32_t>(&header, a_paddedRowBytes * a_image.height);
    OsAppendLittleEndian<uint32_t>(&header, dotsPerMetre);
    OsAppendLittleEndian<uint32_t>(&header, dotsPerMetre);
    OsAppendLittleEndian<uint32_t>(&header, kind.colours);
    OsAppendLittleEndian<uint32_t>(&header, 0);   // number of important colors; 0: all
    for (uint32_t i = 0; i < kind.colours; ++i) { // palette from black to white
        const uint32_t shade = i * 255 / (kind.colours - 1);
        OsAppendLittleEndian<uint32_t>(&header, shade * 0x01010101);
    }
    return header;
}

} // namespace

std::string COsImageImpl::CreateBitmapFileHeader(uint32_t a_headerBytes, uint32_t a_imageBytes)
{
    constexpr uint32_t ownBytes = 14;
    std::string header = "BM";
    OsAppendLittleEndian<uint32_t>(&header, ownBytes + a_headerBytes + a_imageBytes);
    OsAppendLittleEndian<uint32_t>(&header, 0);
    OsAppendLittleEndian<uint32_t>(&header, ownBytes + a_headerBytes);
    return header;
}

EOSSTS COsImageImpl::CreateBitmap(const OsImageRequest&, std::string_view a_imageData)
{
    if (m_image.compression == OS_IMAGECOMPRESSION_NONE) {
        return WriteBitmap(a_imageData, m_image.format == OS_IMAGEFORMAT_RGB24);
    }
    char folder[g_osPathSize];
    // The decoder creates the file, and all users may be able to read it. So the file is in a
    // folder that only this user can access. Other users can't replace a folder in
    // /var/tmp, which usually has more space than /tmp.
    if (COsFile::GetTempName("/var/tmp", folder, "osi", sizeof folder) != OS_STS_SUCCESS ||
        !OsCreateFolderWithMode(folder, 0700)) {
        return OS_STS_FAILED;
    }
    const std::string file = std::string(folder) + "/pixels";
    EOSSTS status = Decompress(file.c_str());
    if (status == OS_STS_SUCCESS) {
        const OsMappedFile decoded(file.c_str());
        std::string_view rows = decoded.GetContent().substr(0, m_image.bytes);
        std::string packed;
        m_image.compression = OS_IMAGECOMPRESSION_NONE;
        status = m_image.Pack(&rows, &packed) ? WriteBitmap(rows, false) : OS_STS_FAILED;
    }
    OsDeleteFolder(folder);
    return status;
}

// Decompresses the image into the file a_outputPath. Calls the function that
// RegisterDecompressionFunction has set. If it hasn't set any, searches for the function of a
// plug-in (see COsCfg::PramuxGetReportFunctions).
EOSSTS COsImageImpl::Decompress(const char* a_outputPath)
{
    if (m_decompress == nullptr) {
        const std::string_view functions = COsCfg::PramuxGetReportFunctions();
        const size_t found = functions.find("<functionname>OsImageDecompress</functionname>");
        m_decompress = reinterpret_cast<OsImageDecompress>(COsString::StrToFastHexIntPtr(
            OsXmlReadElement(functions.substr(std::min(found, functions.size())), "functionptr")
                .c_str()));
    }
    if (m_decompress == nullptr) {
        OS_LOG_SEVERE("no compression function registered...");
        return OS_STS_FAILED;
    }
    const EOSSTS status =
        m_decompress(m_decompressContext, m_image.file.c_str(), m_image.bytes, m_image.compression,
                     m_image.format, m_image.width, m_image.height, a_outputPath, &m_image.bytes);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_SEVERE("decompression function failed...");
    }
    return status;
}

EOSSTS COsImageImpl::WriteBitmap(std::string_view a_rows, bool a_swapRedAndBlue)
{
    constexpr size_t pieceBytes = 1024 * 1024; // approximate size of the pieces that are written
    const uint64_t row = m_image.GetUnpaddedRowBytes();
    const uint64_t paddedRow = (row + 3) / 4 * 4;
    const uint64_t area = paddedRow * m_image.height;
    const bool hasFileHeader =
        m_format == OS_IMAGEFILEFORMAT_BMP || m_format == OS_IMAGEFILEFORMAT_BMPTOPDOWN;
    const bool isBottomUp =
        m_format == OS_IMAGEFILEFORMAT_BMP || m_format == OS_IMAGEFILEFORMAT_DIB;
    if (area > UINT32_MAX - pieceBytes) {
        OS_LOG_SEVERE("a bitmap can't have more than 4 GB...<%s>", m_fileName.c_str());
        return OS_STS_FAILED;
    }
    std::string bytes = CreateBitmapHeader(m_image, static_cast<uint32_t>(paddedRow));
    if (hasFileHeader) {
        bytes.insert(0, CreateBitmapFileHeader(static_cast<uint32_t>(bytes.size()),
                                               static_cast<uint32_t>(area)));
    }
    m_pageOffset = 0;
    m_headerBytes = bytes.size();
    OsImageOutput output;
    if (!output.Create(m_fileName, m_image.file)) {
        return OS_STS_FAILED;
    }
    for (uint32_t i = 0; i < m_image.height; ++i) {
        const size_t begin = bytes.size();
        bytes += a_rows.substr((isBottomUp ? m_image.height - 1 - i : i) * row, row);
        for (size_t pixel = begin; a_swapRedAndBlue && pixel < bytes.size(); pixel += 3) {
            std::swap(bytes[pixel], bytes[pixel + 2]);
        }
        bytes.append(paddedRow - row, '\0');
        if (bytes.size() >= pieceBytes || i + 1 == m_image.height) {
            if (!output.WriteBytes(bytes)) {
                return OS_STS_FAILED;
            }
            bytes.clear();
        }
    }
    m_image.bytes = static_cast<uint32_t>(area);
    return output.Finish() ? OS_STS_SUCCESS : OS_STS_FAILED;
}

EOSSTS COsImageImpl::ParseBmpHeader(std::string_view a_fileContent)
{
    constexpr size_t fileHeaderBytes = 14;
    constexpr size_t headerBytes = 40;
    if (a_fileContent.size() < fileHeaderBytes + headerBytes) {
        OS_LOG_ERROR("the file is too short...<%s>", m_fileName.c_str());
        return OS_STS_FAILED;
    }
    const char* const header = a_fileContent.data() + fileHeaderBytes;
    const uint32_t colours = OsReadLittleEndian<uint32_t>(header + 32);
    const BitmapLayout* const kind =
        std::ranges::find(s_layouts + 1, std::end(s_layouts), colours, &BitmapLayout::colours);
    if (kind == std::end(s_layouts)) {
        OS_LOG_ERROR("unrecognized colors-used...%u", colours);
        return OS_STS_FAILED;
    }
    m_image.compression = OS_IMAGECOMPRESSION_NONE;
    m_image.format = static_cast<EOSIMAGEFORMAT>(kind - s_layouts);
    m_image.width = OsReadLittleEndian<uint32_t>(header + 4);
    m_image.height = OsReadLittleEndian<uint32_t>(header + 8);
    m_image.bytes = OsReadLittleEndian<uint32_t>(header + 20);
    m_image.resolution =
        static_cast<uint32_t>(OsReadLittleEndian<uint32_t>(header + 24) / s_inchesPerMetre + 0.5);
    m_headerBytes = OsReadLittleEndian<uint32_t>(a_fileContent.data() + 10);
    return OS_STS_SUCCESS;
}
