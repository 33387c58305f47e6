// The inside of COsImage: the image at hand, the file that shows it, and a writer for each format.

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

// What Create is asked for, beside the image.
struct OsImageRequest {
    bool isTemporary = false;
    bool keepsMapped = false;
    bool goesThroughFile = false;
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
    static constexpr const char* ms_missing = "m_posimageimpl is null...";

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
    // All that is known of a kind of file.
    struct Format {
        EOSIMAGEFILEFORMAT format;
        EOSSTS (COsImageImpl::*write)(const OsImageRequest& a_request, std::string_view a_data);
        std::string_view extensions[2] = {}; // a name that has none gets the first one
        // Of those that can be read, too.
        std::string_view start = {};
        EOSSTS (COsImageImpl::*parse)(std::string_view a_file) = nullptr;
        const char* parser = nullptr; // as the log calls it
        bool knowsThroughFile = false;
    };
    static std::span<const Format> Formats();

    EOSIMAGEFILEFORMAT ChooseFormat(std::string_view a_data);
    // The writers get the image's bytes, and leave in m_image what the file holds of them.
    EOSSTS Write(const OsImageRequest& a_request, std::string_view a_data);
    EOSSTS CreateTiff(const OsImageRequest& a_request, std::string_view a_data);
    EOSSTS CreateTiffMultiPage(const OsImageRequest& a_request, std::string_view a_data);
    bool PutFirstTiffPage(OsImageOutput* a_output, const OsTiffDirectory& a_directory,
                          std::string_view a_data);
    bool PutFurtherTiffPage(OsImageOutput* a_output, const OsTiffDirectory& a_directory,
                            std::string_view a_data);
    // a_place: where the directory begins; the output stands there.
    bool PutTiffPage(OsImageOutput* a_output, uint64_t a_place, const OsTiffDirectory& a_directory,
                     std::string_view a_data);
    EOSSTS CreateJfif(const OsImageRequest& a_request, std::string_view a_data);
    EOSSTS CreatePdfraster(const OsImageRequest& a_request, std::string_view a_data);
    EOSSTS CreateBitmap(const OsImageRequest& a_request, std::string_view a_data);
    EOSSTS Decompress(const char* a_output);
    EOSSTS WriteBitmap(std::string_view a_rows, bool a_swapsColours);
    static std::string BitmapFileHeader(uint32_t a_headerBytes, uint32_t a_imageBytes);

    // The readers fill m_image and m_headerBytes.
    bool ReadHeader(std::string_view a_file);
    EOSSTS ParseTiffHeader(std::string_view a_file);
    EOSSTS ParseJfifHeader(std::string_view a_file);
    EOSSTS ParseBmpHeader(std::string_view a_file);
    EOSSTS ParsePdfrasterHeader(std::string_view a_file);
    EOSSTS ParseTwainDirect(std::string_view a_text);
    bool CanGive(const void* a_buffer, const uint32_t* a_transferred) const;

    void DeleteTemporary();

    OsReportImage m_image;
    std::string m_fileName; // written or opened
    EOSIMAGEFILEFORMAT m_format = OS_IMAGEFILEFORMAT_UNKNOWN;
    std::unique_ptr<OsMappedFile> m_view;
    // Where the page stands in the file: its header, and behind that its image.
    uint64_t m_pageOffset = 0;
    uint64_t m_headerBytes = 0;
    // Where Create finds the image in a file that was opened before.
    std::string m_openedFile;
    uint64_t m_openedOffset = 0;
    std::string m_temporary; // goes with Close
    std::string m_pagesFile; // the multipage file at which the object works
    std::string m_metadata;
    OsImageDecompress m_decompress = nullptr;
    void* m_decompressContext = nullptr;
    const OsPdfrasLibrary m_pdfras;
};
