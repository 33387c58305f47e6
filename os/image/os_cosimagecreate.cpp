// The way of every image into its file, whatever the format; and the end of the work on it.

#include "os/image/os_cosimageimpl.h"

#include <algorithm>
#include <tuple>

#include "os/base/text/os_strlower.h"
#include "os/file/os_cosfile.h"

namespace {

struct Extension {
    std::string_view text;
    EOSIMAGEFILEFORMAT format;
};
constexpr Extension s_extensions[] = {
    {".tif", OS_IMAGEFILEFORMAT_TIFF},       {".tiff", OS_IMAGEFILEFORMAT_TIFF},
    {".jpg", OS_IMAGEFILEFORMAT_JFIF},       {".jpeg", OS_IMAGEFILEFORMAT_JFIF},
    {".bmp", OS_IMAGEFILEFORMAT_BMP},        {".dib", OS_IMAGEFILEFORMAT_DIB},
    {".rawbmp", OS_IMAGEFILEFORMAT_RAWBMP2}, {".pdf", OS_IMAGEFILEFORMAT_PDFRASTER},
};

} // namespace

COsImageImpl::~COsImageImpl() { DeleteTemporary(); }

void COsImageImpl::DeleteTemporary()
{
    if (!m_temporary.empty()) {
        std::ignore = COsFile::Delete(m_temporary.c_str(), OS_FILETYPE_FILE);
        m_temporary.clear();
    }
}

// A name without a known extension gets the one that fits the image's bytes.
EOSIMAGEFILEFORMAT COsImageImpl::ChooseFormat(std::string_view a_data)
{
    const std::string name = m_fileName.substr(m_fileName.rfind('/') + 1); // npos + 1 is 0
    const std::string own = OsStrLower(name.substr(std::min(name.rfind('.'), name.size())));
    for (const Extension& extension : s_extensions) {
        if (extension.text == own) {
            return extension.format;
        }
    }
    if (a_data.starts_with("\xFF\xD8\xFF\xE0")) {
        m_fileName += ".jpg";
        return OS_IMAGEFILEFORMAT_JFIF;
    }
    if (a_data.starts_with("BM")) {
        m_fileName += ".bmp";
        return OS_IMAGEFILEFORMAT_BMP;
    }
    if (!a_data.starts_with("II")) {
        OS_LOG_DEBUG("unspecified image file format, assuming TIFF...");
    }
    m_fileName += ".tif";
    return OS_IMAGEFILEFORMAT_TIFF;
}

EOSSTS COsImageImpl::Create(const char* a_fileName, const char* a_reportImage,
                            EOSIMAGEFILEFORMAT a_format, const OsImageRequest& a_request)
{
    if (a_fileName == nullptr || a_reportImage == nullptr) {
        OS_LOG_SEVERE("%s is null...", a_fileName == nullptr ? "a_szFilename" : "a_szReportImage");
        return OS_STS_FAILED;
    }
    m_view.reset();
    m_fileName = a_fileName;
    m_format = OS_IMAGEFILEFORMAT_UNKNOWN;
    if (m_fileName != m_temporary) { // else another page of it
        DeleteTemporary();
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
    m_format = a_format == OS_IMAGEFILEFORMAT_EXTENSION ? ChooseFormat(data) : a_format;
    if (!m_image.CanBeWritten(data.size())) {
        return OS_STS_FAILED;
    }
    const EOSSTS status = Write(a_request, data.substr(0, m_image.bytes));
    if (status != OS_STS_SUCCESS) {
        return status;
    }
    m_temporary = a_request.isTemporary ? m_fileName : "";
    if (a_request.keepsMapped) {
        m_view = std::make_unique<OsMappedFile>(m_fileName.c_str());
    }
    return OS_STS_SUCCESS;
}

EOSSTS COsImageImpl::Write(const OsImageRequest& a_request, std::string_view a_data)
{
    const bool knowsThroughFile = m_format == OS_IMAGEFILEFORMAT_TIFF ||
                                  m_format == OS_IMAGEFILEFORMAT_JFIF ||
                                  m_format == OS_IMAGEFILEFORMAT_PDFRASTER;
    if (knowsThroughFile && a_request.goesThroughFile &&
        (a_request.isTemporary || a_request.keepsMapped)) {
        OS_LOG_SEVERE("Flag error...");
        return OS_STS_FAILED;
    }
    std::string packed;
    const bool hasRows = m_image.compression == OS_IMAGECOMPRESSION_NONE &&
                         m_format != OS_IMAGEFILEFORMAT_JFIF; // which is copied as it is
    if (hasRows && !m_image.Pack(&a_data, &packed)) {
        return OS_STS_FAILED;
    }
    switch (m_format) {
    case OS_IMAGEFILEFORMAT_TIFF:
        return CreateTiff(a_request, a_data);
    case OS_IMAGEFILEFORMAT_TIFFMULTIPAGE:
        return CreateTiffMultiPage(a_request.multipage, a_data);
    case OS_IMAGEFILEFORMAT_JFIF:
        return CreateJfif(a_request, a_data);
    case OS_IMAGEFILEFORMAT_BMP:
    case OS_IMAGEFILEFORMAT_BMPTOPDOWN:
    case OS_IMAGEFILEFORMAT_DIB:
    case OS_IMAGEFILEFORMAT_RAWBMP:
    case OS_IMAGEFILEFORMAT_RAWBMP2:
        return CreateBitmap(a_data);
    case OS_IMAGEFILEFORMAT_PDFRASTER:
        return CreatePdfraster(a_request, a_data);
    default:
        OS_LOG_SEVERE("unrecognized a_eosimagefileformat...%d", m_format);
        return OS_STS_FAILED;
    }
}

EOSSTS COsImageImpl::Close(bool a_deleteInput, bool a_deleteOutput)
{
    m_view.reset();
    DeleteTemporary();
    if (a_deleteInput) {
        std::ignore = COsFile::Delete(m_image.file.c_str(), OS_FILETYPE_FILE);
    }
    if (a_deleteOutput) {
        std::ignore = COsFile::Delete(m_fileName.c_str(), OS_FILETYPE_FILE);
    }
    m_image = {};
    m_fileName.clear();
    m_pagesFile.clear();
    m_pageOffset = 0;
    m_openedFile.clear(); // the next image may come under the same name
    m_openedOffset = 0;
    return OS_STS_SUCCESS;
}
