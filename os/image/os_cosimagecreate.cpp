// The functions of COsImage that create and close an image file, for all file formats.

#include "os/image/os_cosimageimpl.h"

#include <algorithm>
#include <tuple>

#include "os/base/text/os_strlower.h"
#include "os/file/os_cosfile.h"
#include "os/file/os_tidy.h"

// Returns the supported file formats, one row for each.
std::span<const COsImageImpl::Format> COsImageImpl::Formats()
{
    // clang-format off
    static constexpr Format formats[] = {
        {OS_IMAGEFILEFORMAT_TIFF, &COsImageImpl::CreateTiff, {".tif", ".tiff"},
         "II", &COsImageImpl::ParseTiffHeader, "ParseTiffHeader", true},
        {OS_IMAGEFILEFORMAT_TIFFMULTIPAGE, &COsImageImpl::CreateTiffMultiPage},
        {OS_IMAGEFILEFORMAT_JFIF, &COsImageImpl::CreateJfif, {".jpg", ".jpeg"},
         "\xFF\xD8\xFF\xE0", &COsImageImpl::ParseJfifHeader, "ParseJfifHeader", true},
        {OS_IMAGEFILEFORMAT_PDFRASTER, &COsImageImpl::CreatePdfraster, {".pdf"},
         "%PDF", &COsImageImpl::ParsePdfrasterHeader, "ParsePdfrasterHeader", true},
        {OS_IMAGEFILEFORMAT_BMP, &COsImageImpl::CreateBitmap, {".bmp"},
         "BM", &COsImageImpl::ParseBmpHeader, "ParseBmpHeader"},
        {OS_IMAGEFILEFORMAT_BMPTOPDOWN, &COsImageImpl::CreateBitmap},
        {OS_IMAGEFILEFORMAT_DIB, &COsImageImpl::CreateBitmap, {".dib"}},
        {OS_IMAGEFILEFORMAT_RAWBMP, &COsImageImpl::CreateBitmap},
        {OS_IMAGEFILEFORMAT_RAWBMP2, &COsImageImpl::CreateBitmap, {".rawbmp"}},
    };
    // clang-format on
    return formats;
}

COsImageImpl::~COsImageImpl() { DeleteTemporaryFile(); }

void COsImageImpl::DeleteTemporaryFile()
{
    if (!m_temporaryFile.empty()) {
        OsDeleteFile(m_temporaryFile);
        m_temporaryFile.clear();
    }
}

// Returns the file format that belongs to the extension of the file name. If the extension is
// unknown, chooses the format by the image data, and appends its extension to the file name.
EOSIMAGEFILEFORMAT COsImageImpl::ChooseFileFormat(std::string_view a_imageData)
{
    // If the path has no '/', rfind returns npos, and npos + 1 is 0.
    const std::string name = m_fileName.substr(m_fileName.rfind('/') + 1);
    const std::string own = OsToLower(name.substr(std::min(name.rfind('.'), name.size())));
    for (const Format& format : Formats()) {
        if (!own.empty() &&
            std::ranges::find(format.extensions, own) != std::end(format.extensions)) {
            return format.format;
        }
    }
    auto found = std::ranges::find_if(Formats(), [&](const Format& a_format) {
        return !a_format.start.empty() && a_imageData.starts_with(a_format.start);
    });
    if (found == Formats().end()) {
        OS_LOG_DEBUG("unspecified image file format, assuming TIFF...");
        found = std::ranges::find(Formats(), OS_IMAGEFILEFORMAT_TIFF, &Format::format);
    }
    m_fileName += found->extensions[0];
    return found->format;
}

EOSSTS COsImageImpl::Create(const char* a_fileName, const char* a_reportImage,
                            EOSIMAGEFILEFORMAT a_format, const OsImageRequest& a_request)
{
    if (a_fileName == nullptr || a_reportImage == nullptr) {
        OS_LOG_SEVERE("%s is null...", a_fileName == nullptr ? "a_szFilename" : "a_szReportImage");
        return OS_STS_FAILED;
    }
    m_mappedFile.reset();
    m_fileName = a_fileName;
    m_format = OS_IMAGEFILEFORMAT_UNKNOWN;
    if (m_fileName != m_temporaryFile) { // otherwise, a page is added to the temporary file
        DeleteTemporaryFile();
    }
    if (m_image.Parse(a_reportImage) != OS_STS_SUCCESS) {
        return OS_STS_FAILED;
    }
    const OsMappedFile input(m_image.file.c_str(), true);
    if (!input) {
        OS_LOG_SEVERE("failed to open input image file...<%s>", m_image.file.c_str());
        return OS_STS_FAILED;
    }
    std::string_view data = input.GetContent();
    const bool isOpened = a_request.dataOffset == 0 && m_image.file == m_openedFile;
    data.remove_prefix(
        std::min<uint64_t>(isOpened ? m_openedOffset : a_request.dataOffset, data.size()));
    m_format = a_format == OS_IMAGEFILEFORMAT_EXTENSION ? ChooseFileFormat(data) : a_format;
    if (!m_image.IsDescriptionValid(data.size())) {
        return OS_STS_FAILED;
    }
    const EOSSTS status = Write(a_request, data.substr(0, m_image.bytes));
    if (status != OS_STS_SUCCESS) {
        return status;
    }
    m_temporaryFile = a_request.isTemporary ? m_fileName : "";
    if (a_request.keepsMapped) {
        m_mappedFile = std::make_unique<OsMappedFile>(m_fileName.c_str());
    }
    return OS_STS_SUCCESS;
}

EOSSTS COsImageImpl::Write(const OsImageRequest& a_request, std::string_view a_imageData)
{
    const auto format = std::ranges::find(Formats(), m_format, &Format::format);
    if (format == Formats().end()) {
        OS_LOG_SEVERE("unrecognized a_eosimagefileformat...%d", m_format);
        return OS_STS_FAILED;
    }
    if (format->rejectsConflictingFlags && a_request.skipsHeaderCheck &&
        (a_request.isTemporary || a_request.keepsMapped)) {
        OS_LOG_SEVERE("Flag error...");
        return OS_STS_FAILED;
    }
    std::string packed;
    // Remove the padding of uncompressed rows. The data for a JFIF file are always compressed,
    // whatever m_image.compression says.
    const bool hasRows =
        m_image.compression == OS_IMAGECOMPRESSION_NONE && m_format != OS_IMAGEFILEFORMAT_JFIF;
    if (hasRows && !m_image.Pack(&a_imageData, &packed)) {
        return OS_STS_FAILED;
    }
    return (this->*format->write)(a_request, a_imageData);
}

EOSSTS COsImageImpl::Close(bool a_deleteInput, bool a_deleteOutput)
{
    m_mappedFile.reset();
    DeleteTemporaryFile();
    if (a_deleteInput) {
        OsDeleteFile(m_image.file);
    }
    if (a_deleteOutput) {
        OsDeleteFile(m_fileName);
    }
    m_image = {};
    m_fileName.clear();
    m_multipageFile.clear();
    m_pageOffset = 0;
    m_openedFile.clear(); // the next image may have the same file name
    m_openedOffset = 0;
    return OS_STS_SUCCESS;
}
