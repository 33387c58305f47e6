// Writes TIFF files with one or several pages.

#include <algorithm>
#include <optional>

#include "os/base/os_bytes.h"
#include "os/config/os_coscfg.h"
#include "os/image/os_cosimageimpl.h"
#include "os/image/os_imageoutput.h"
#include "os/image/os_jpegheader.h"
#include "os/image/os_tiffdirectory.h"

namespace {

EOSTIFFCOMPRESSION ToTiffCompression(EOSIMAGECOMPRESSION a_compression)
{
    if (a_compression == OS_IMAGECOMPRESSION_JPEG) {
        const long version = COsCfg::GetLong(OS_CFGTAG_FORCE_TIFF_VERSION, OS_TIFFCOMPRESSION_JPEG);
        return version == OS_TIFFCOMPRESSION_OLDJPEG ? OS_TIFFCOMPRESSION_OLDJPEG
                                                     : OS_TIFFCOMPRESSION_JPEG;
    }
    return a_compression == OS_IMAGECOMPRESSION_GROUP4 ? OS_TIFFCOMPRESSION_GROUP4
                                                       : OS_TIFFCOMPRESSION_NONE;
}

uint32_t GetPhotometric(const OsReportImage& a_image)
{
    enum : uint32_t { WHITE_IS_ZERO, BLACK_IS_ZERO, RGB, YCBCR = 6 };
    if (a_image.format == OS_IMAGEFORMAT_RGB24) {
        return a_image.compression == OS_IMAGECOMPRESSION_JPEG ? YCBCR : RGB;
    }
    return a_image.compression == OS_IMAGECOMPRESSION_GROUP4 ? WHITE_IS_ZERO : BLACK_IS_ZERO;
}

// Adds the fields that describe how the JPEG stream stores colors. Some programs refuse to read the
// file if these fields are wrong.
void AddJpegFields(const OsReportImage& a_image, std::string_view a_data,
                   OsTiffDirectory* a_directory)
{
    OsJpegHeader jpeg;
    const bool isColour = a_image.format == OS_IMAGEFORMAT_RGB24;
    if (!jpeg.ReadFrameHeader(a_data) && isColour) {
        jpeg.samplingX = jpeg.samplingY = 2; // the values of most JPEG streams
    }
    a_directory->Add(OS_TIFFTAG_YCBCRSUBSAMPLING, OS_TIFFTYPE_SHORT,
                     {jpeg.samplingX, jpeg.samplingY});
    if (isColour) {
        a_directory->Add(OS_TIFFTAG_REFERENCEBLACKWHITE, OS_TIFFTYPE_LONG,
                         {0, 255, 128, 255, 128, 255});
    }
}

OsTiffDirectory CreateTiffDirectory(const OsReportImage& a_image, std::string_view a_data,
                                    std::string_view a_iccProfile, bool a_isMultiPage)
{
    constexpr EOSTIFFTYPE SHORT = OS_TIFFTYPE_SHORT;
    constexpr EOSTIFFTYPE LONG = OS_TIFFTYPE_LONG;
    constexpr EOSTIFFTYPE RATIONAL = OS_TIFFTYPE_RATIONAL;
    const bool isBw = a_image.format == OS_IMAGEFORMAT_BW;
    const bool isColour = a_image.format == OS_IMAGEFORMAT_RGB24;
    const EOSTIFFCOMPRESSION compression = ToTiffCompression(a_image.compression);
    const uint32_t bytes = static_cast<uint32_t>(a_data.size());

    OsTiffDirectory directory;
    directory.Add(OS_TIFFTAG_NEWSUBFILETYPE, LONG, {a_isMultiPage ? 2U : 0U});
    directory.Add(OS_TIFFTAG_SUBFILETYPE, SHORT, {1});
    directory.Add(OS_TIFFTAG_WIDTH, LONG, {a_image.width});
    directory.Add(OS_TIFFTAG_HEIGHT, LONG, {a_image.height});
    directory.Add(OS_TIFFTAG_BITSPERSAMPLE, SHORT,
                  isColour ? std::vector<uint32_t>{8, 8, 8}
                           : std::vector<uint32_t>{isBw ? 1U : 8U});
    directory.Add(OS_TIFFTAG_COMPRESSION, SHORT, {compression});
    directory.Add(OS_TIFFTAG_PHOTOMETRIC, SHORT, {GetPhotometric(a_image)});
    if (isBw) {
        directory.Add(OS_TIFFTAG_FILLORDER, SHORT, {1});
    }
    directory.Add(OS_TIFFTAG_STRIPOFFSETS, LONG, {0}); // OsTiffDirectory::ToBytes sets the value
    directory.Add(OS_TIFFTAG_SAMPLESPERPIXEL, SHORT, {isColour ? 3U : 1U});
    directory.Add(OS_TIFFTAG_ROWSPERSTRIP, LONG, {a_image.height});
    directory.Add(OS_TIFFTAG_STRIPBYTECOUNTS, LONG, {bytes});
    directory.Add(OS_TIFFTAG_XRESOLUTION, RATIONAL, {a_image.resolution, 1});
    directory.Add(OS_TIFFTAG_YRESOLUTION, RATIONAL, {a_image.resolution, 1});
    if (isBw) {
        const bool isGroup4 = compression == OS_TIFFCOMPRESSION_GROUP4;
        directory.Add(isGroup4 ? OS_TIFFTAG_T6OPTIONS : OS_TIFFTAG_T4OPTIONS, LONG, {0});
    }
    directory.Add(OS_TIFFTAG_RESOLUTIONUNIT, SHORT, {2}); // the unit is inch
    if (compression == OS_TIFFCOMPRESSION_OLDJPEG) {
        directory.Add(OS_TIFFTAG_JPEGPROC, SHORT, {1}); // baseline JPEG
    }
    if (a_image.compression == OS_IMAGECOMPRESSION_JPEG) {
        AddJpegFields(a_image, a_data, &directory);
    }
    if (!a_iccProfile.empty() && !isBw && compression == OS_TIFFCOMPRESSION_NONE) {
        directory.AddBytes(OS_TIFFTAG_ICCPROFILE, a_iccProfile);
    }
    return directory;
}

template <std::unsigned_integral T>
bool ReadNumberAt(COsFile* a_file, uint64_t a_offset, T* a_number)
{
    char bytes[sizeof(T)];
    size_t got = 0;
    if (a_file->SetFilePointer64(OS_FILEPOINTER_START, a_offset) != OS_STS_SUCCESS ||
        a_file->Read(bytes, sizeof bytes, &got) != OS_STS_SUCCESS || got != sizeof bytes) {
        return false;
    }
    *a_number = OsReadLittleEndian<T>(bytes);
    return true;
}

// Returns the position at the end of the last directory in a TIFF file. To add a page to the file,
// write the offset of the new page there. Returns 0 if the file is invalid.
uint64_t FindOffsetOfNextPageLink(COsFile* a_file, uint64_t a_fileSize)
{
    uint32_t start = 0;
    uint64_t link = sizeof start; // position of the offset of the first directory
    if (!ReadNumberAt(a_file, 0, &start) ||
        start != OsReadLittleEndian<uint32_t>(g_osTiffFileHeader.data())) {
        return 0;
    }
    for (;;) {
        uint32_t next = 0;
        uint16_t fields = 0;
        if (!ReadNumberAt(a_file, link, &next)) {
            return 0;
        }
        // In the last directory, `next` is 0 or, in old files, an offset beyond the end of the
        // file.
        if (next == 0 || next >= a_fileSize) {
            return link;
        }
        if (next <= link || !ReadNumberAt(a_file, next, &fields)) {
            return 0;
        }
        link = next + OsTiffDirectory::GetNextPageLinkOffset(fields);
    }
}

} // namespace

EOSSTS COsImageImpl::CreateTiff(const OsImageRequest& a_request, std::string_view a_imageData)
{
    std::optional<OsMappedFile> profile;
    if (a_request.embedsIccProfile && !m_image.iccProfile.empty() &&
        !profile.emplace(m_image.iccProfile.c_str())) {
        OS_LOG_SEVERE("icc profile not found...<%s>", m_image.iccProfile.c_str());
        return OS_STS_FAILED;
    }
    const OsTiffDirectory directory = CreateTiffDirectory(
        m_image, a_imageData, profile ? profile->GetContent() : std::string_view(), false);
    OsImageOutput output;
    const bool isWritten = WriteFirstTiffPage(&output, directory, a_imageData) && output.Finish();
    return isWritten ? OS_STS_SUCCESS : OS_STS_FAILED;
}

EOSSTS COsImageImpl::CreateTiffMultiPage(const OsImageRequest& a_request,
                                         std::string_view a_imageData)
{
    const EOSIMAGEMULTIPAGE page = a_request.multipage;
    if (page < OS_IMAGEMULTIPAGE_FIRST || page > OS_IMAGEMULTIPAGE_LAST) {
        OS_LOG_SEVERE("Unrecognized a_eosimagemultipage...%d", page);
        return OS_STS_FAILED;
    }
    const bool isFurther = page == OS_IMAGEMULTIPAGE_NEXT ||
                           (page == OS_IMAGEMULTIPAGE_LAST && m_multipageFile == m_fileName);
    const OsTiffDirectory directory = CreateTiffDirectory(m_image, a_imageData, "", true);
    OsImageOutput output;
    const bool isWritten = isFurther ? AppendTiffPage(&output, directory, a_imageData)
                                     : WriteFirstTiffPage(&output, directory, a_imageData);
    if (!isWritten || !output.Finish()) {
        return OS_STS_FAILED;
    }
    m_multipageFile = m_fileName;
    return OS_STS_SUCCESS;
}

bool COsImageImpl::WriteFirstTiffPage(OsImageOutput* a_output, const OsTiffDirectory& a_directory,
                                      std::string_view a_imageData)
{
    return a_output->Create(m_fileName, m_image.file) && a_output->WriteBytes(g_osTiffFileHeader) &&
           WriteTiffPage(a_output, g_osTiffFileHeader.size(), a_directory, a_imageData);
}

// Writes the page at the end of the file. Then changes the previous page, so that it refers to the
// new page. Until then, the file is valid without the new page.
bool COsImageImpl::AppendTiffPage(OsImageOutput* a_output, const OsTiffDirectory& a_directory,
                                  std::string_view a_imageData)
{
    if (!a_output->Append(m_fileName, m_image.file)) {
        return false;
    }
    const uint64_t size = a_output->GetOriginalSize();
    const uint64_t link = FindOffsetOfNextPageLink(&a_output->File(), size);
    if (link == 0) {
        OS_LOG_ERROR("this file takes no further page...<%s>", m_fileName.c_str());
        return false;
    }
    const uint64_t place = size + size % 2; // directories must begin at an even offset
    char bytes[sizeof(uint32_t)];
    OsWriteLittleEndian<uint32_t>(bytes, static_cast<uint32_t>(place));
    return a_output->SetPosition(place) &&
           WriteTiffPage(a_output, place, a_directory, a_imageData) &&
           a_output->SetPosition(link) && a_output->WriteBytes({bytes, sizeof bytes});
}

bool COsImageImpl::WriteTiffPage(OsImageOutput* a_output, uint64_t a_fileOffset,
                                 const OsTiffDirectory& a_directory, std::string_view a_imageData)
{
    const std::string header = a_directory.ToBytes(static_cast<uint32_t>(a_fileOffset));
    if (a_fileOffset + header.size() + a_imageData.size() > UINT32_MAX) {
        OS_LOG_SEVERE("a TIFF file can't have more than 4 GB...<%s>", m_fileName.c_str());
        return false;
    }
    // The first page includes the header of the file.
    m_pageOffset = a_fileOffset == g_osTiffFileHeader.size() ? 0 : a_fileOffset;
    m_headerBytes = a_fileOffset + header.size() - m_pageOffset;
    return a_output->WriteBytes(header) && a_output->WriteBytes(a_imageData);
}
