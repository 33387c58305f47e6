// The inside of COsImage: the image at hand, the file that shows it, and a writer for each format.

#pragma once

#include <memory>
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
    void SetMetadata(std::string a_text) { m_metadata = std::move(a_text); }

private:
    EOSIMAGEFILEFORMAT ChooseFormat(std::string_view a_data);
    // The writers get the image's bytes, and leave in m_image what the file holds of them.
    EOSSTS Write(const OsImageRequest& a_request, std::string_view a_data);
    EOSSTS CreateTiff(const OsImageRequest& a_request, std::string_view a_data);
    // a_place: where the directory begins; the output stands there.
    bool PutTiffPage(OsImageOutput* a_output, uint64_t a_place, const OsTiffDirectory& a_directory,
                     std::string_view a_data);
    EOSSTS CreateJfif(const OsImageRequest& a_request, std::string_view a_data);
    EOSSTS CreatePdfraster(const OsImageRequest& a_request, std::string_view a_data);
    EOSSTS ParseJfifHeader(std::string_view a_file);
    void DeleteTemporary();

    OsReportImage m_image;
    std::string m_fileName; // written or opened
    EOSIMAGEFILEFORMAT m_format = OS_IMAGEFILEFORMAT_UNKNOWN;
    std::unique_ptr<OsMappedFile> m_view;
    // Where the page stands in the file: its header, and behind that its image.
    uint64_t m_pageOffset = 0;
    uint64_t m_headerBytes = 0;
    std::string m_temporary; // goes with Close
    std::string m_metadata;
    const OsPdfrasLibrary m_pdfras;
};
