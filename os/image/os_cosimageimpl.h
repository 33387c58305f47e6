// COsImageImpl: the implementation of COsImage. Contains the current image and its file, and
// functions that write and read the file formats.

#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "os/base/memory/os_mappedfile.h"
#include "os/image/os_cosimage.h"
#include "os/image/os_pdfraslibrary.h"
#include "os/image/os_reportimage.h"

class OsImageOutput;
class OsTiffDirectory;

// The arguments of COsImage::Create, except for the image and the file format.
struct OsImageRequest {
    bool isTemporary = false;
    bool keepsMapped = false;
    bool skipsHeaderCheck = false;
    bool embedsIccProfile = false;
    EOSIMAGEMULTIPAGE multipage = OS_IMAGEMULTIPAGE_NONE;
    uint32_t dataOffset = 0;
    std::string certificateFile;
    std::string certificatePassword;
    std::string encryptionProfile;
    bool signsAsConfigured = false;
};

class COsImageImpl {
public:
    static constexpr const char* ms_noImplMessage = "m_posimageimpl is null...";

    ~COsImageImpl();

    EOSSTS Create(const char* a_fileName, const char* a_reportImage, EOSIMAGEFILEFORMAT a_format,
                  const OsImageRequest& a_request);
    EOSSTS Close(bool a_deleteInput, bool a_deleteOutput);
    EOSSTS Open(const char* a_fileName, char* a_reportImage, uint32_t a_size,
                EOSIMAGEFILEFORMAT* a_format);
    EOSSTS GetHeaderData(void* a_buffer, uint32_t a_size, uint32_t* a_transferred);
    EOSSTS GetImageData(void* a_buffer, uint32_t a_offset, uint32_t a_bytes,
                        uint32_t* a_transferred);
    EOSSTS Save(const char* a_fileName);

    EOSSTS RegisterDecompressionFunction(void* a_context, OsImageDecompress a_function)
    {
        m_decompressContext = a_context;
        m_decompress = a_function;
        return OS_STS_SUCCESS;
    }
    void SetMetadata(std::string a_text) { m_metadata = std::move(a_text); }

private:
    // A file format, and the functions that write and read it.
    struct Format {
        EOSIMAGEFILEFORMAT format;
        EOSSTS (COsImageImpl::*write)(const OsImageRequest& a_request, std::string_view a_data);
        // File name extensions. The first one is added to file names without a known extension.
        std::string_view extensions[2] = {};
        // The first bytes of a file in this format. The function `parse` reads files that start
        // with these bytes.
        std::string_view start = {};
        EOSSTS (COsImageImpl::*parse)(std::string_view a_file) = nullptr;
        const char* parser = nullptr; // name of the function `parse` for log messages
        // If true, Create fails if OsImageRequest::skipsHeaderCheck is combined with isTemporary or
        // keepsMapped. If false, this combination is allowed.
        bool rejectsConflictingFlags = false;
    };
    static std::span<const Format> Formats();

    // ---- Writing

    EOSIMAGEFILEFORMAT ChooseFileFormat(std::string_view a_imageData);
    // Writes the file in the format m_format. Afterwards, m_image describes the image data in this
    // file.
    EOSSTS Write(const OsImageRequest& a_request, std::string_view a_imageData);
    EOSSTS CreateTiff(const OsImageRequest& a_request, std::string_view a_imageData);
    EOSSTS CreateTiffMultiPage(const OsImageRequest& a_request, std::string_view a_imageData);
    bool WriteFirstTiffPage(OsImageOutput* a_output, const OsTiffDirectory& a_directory,
                            std::string_view a_imageData);
    bool AppendTiffPage(OsImageOutput* a_output, const OsTiffDirectory& a_directory,
                        std::string_view a_imageData);
    // Writes a page. a_fileOffset must be the current position of a_output.
    bool WriteTiffPage(OsImageOutput* a_output, uint64_t a_fileOffset,
                       const OsTiffDirectory& a_directory, std::string_view a_imageData);
    EOSSTS CreateJfif(const OsImageRequest& a_request, std::string_view a_imageData);
    EOSSTS CreatePdfraster(const OsImageRequest& a_request, std::string_view a_imageData);
    EOSSTS CreateBitmap(const OsImageRequest& a_request, std::string_view a_imageData);
    EOSSTS Decompress(const char* a_outputPath);
    EOSSTS WriteBitmap(std::string_view a_rows, bool a_swapRedAndBlue);
    static std::string CreateBitmapFileHeader(uint32_t a_headerBytes, uint32_t a_imageBytes);

    // ---- Reading

    // Recognizes the format of a file and reads the header. Sets m_format, m_image and
    // m_headerBytes.
    bool ParseFileHeader(std::string_view a_fileContent);
    EOSSTS ParseTiffHeader(std::string_view a_fileContent);
    EOSSTS ParseJfifHeader(std::string_view a_fileContent);
    EOSSTS ParseBmpHeader(std::string_view a_fileContent);
    EOSSTS ParsePdfrasterHeader(std::string_view a_fileContent);
    EOSSTS ParseTwainDirectMetadata(std::string_view a_text);
    // Checks the arguments of GetHeaderData, GetImageData and Save. Returns false and logs an error
    // if no file is open, or if an argument is null.
    bool AreReadArgumentsValid(const void* a_buffer, const uint32_t* a_transferred) const;

    void DeleteTemporaryFile();

    OsReportImage m_image;
    std::string m_fileName; // the file that was written or opened last
    EOSIMAGEFILEFORMAT m_format = OS_IMAGEFILEFORMAT_UNKNOWN;
    std::unique_ptr<OsMappedFile> m_mappedFile;
    // The offset of the current page in the file. The page begins with a header of m_headerBytes,
    // and the image data follow.
    uint64_t m_pageOffset = 0;
    uint64_t m_headerBytes = 0;
    // The file that Open has read, and the offset of the image data in this file. Create needs the
    // offset if it copies the image from the same file.
    std::string m_openedFile;
    uint64_t m_openedOffset = 0;
    std::string m_temporaryFile; // the temporary file, which Close deletes; empty: none
    std::string m_multipageFile; // the multipage file to which the last page was added
    std::string m_metadata;
    OsImageDecompress m_decompress = nullptr;
    void* m_decompressContext = nullptr;
    const OsPdfrasLibrary m_pdfras;
};
