// Writes PDF/raster files. If a page can't be encrypted or signed as requested, no file is created.

#include <cstdlib>
#include <cstring>
#include <memory>
#include <stdexcept>

#include "os/base/text/os_base64.h"
#include "os/base/text/os_strlower.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_xmlelement.h"
#include "os/image/os_cosimageimpl.h"
#include "os/image/os_imageoutput.h"
#include "os/image/os_pdfraslibrary.h"

namespace {

// The permissions in an encrypted PDF file: users may fill in forms and print.
constexpr uint32_t s_permissions = 260;

// Returns "false" if a_secret is empty, otherwise "true". Log messages contain this word instead of
// the secret.
const char* IsSetForLog(const std::string& a_secret) { return a_secret.empty() ? "false" : "true"; }

// Writes the output of the encoder to the file. a_cookie is the OsImageOutput.
size_t OutputWriterLaunchpad(const void* a_data, size_t a_offset, size_t a_length, void* a_cookie)
{
    if (a_data == nullptr || a_cookie == nullptr) {
        return 0;
    }
    auto* const output = static_cast<OsImageOutput*>(a_cookie);
    return output->WriteBytes({static_cast<const char*>(a_data) + a_offset, a_length}) ? a_length
                                                                                       : 0;
}

// Returns an XMP packet that contains a_metadata, the metadata of a page, encoded as Base64.
std::string CreateXmp(const std::string& a_metadata)
{
    return "<?xpacket begin=\"?\" id=\"W5M0MpCehiHzreSzNTczkc9d\"?>"
           "<x:xmpdata xmlns:x=\"adobe:ns:meta/\">"
           "<rdf:RDF xmlns:rdf=\"http://www.w3.org/1999/02/22-rdf-syntax-ns#\""
           " xmlns:twaindirect=\"" PDFRAS_TWAINDIRECT "\">"
           "<rdf:Description rdf:about=\"" PDFRAS_TWAINDIRECT "#metadata\">"
           "<twaindirect:metadata>" +
           OsEncodeBase64(a_metadata) +
           "</twaindirect:metadata></rdf:Description></rdf:RDF></x:xmpdata>"
           "<?xpacket end=\"w\"?>";
}

constexpr int ToPdfras(EOSIMAGEFORMAT a_format)
{
    return a_format == OS_IMAGEFORMAT_BW      ? PDFRAS_FORMAT_BW
           : a_format == OS_IMAGEFORMAT_GRAY8 ? PDFRAS_FORMAT_GRAY8
                                              : PDFRAS_FORMAT_RGB24;
}

constexpr int ToPdfras(EOSIMAGECOMPRESSION a_compression)
{
    return a_compression == OS_IMAGECOMPRESSION_NONE     ? PDFRAS_COMPRESSION_NONE
           : a_compression == OS_IMAGECOMPRESSION_GROUP4 ? PDFRAS_COMPRESSION_GROUP4
                                                         : PDFRAS_COMPRESSION_JPEG;
}

// If an error occurs, the encoder throws an exception, and so do the following functions.
using Encoder = std::unique_ptr<PdfrasEncoder, decltype(&pdfr_encoder_destroy)>;

// Creates an encoder, which signs the pages if there is a certificate. The certificate is taken
// from a_request, or from the configuration if a_request.signsAsConfigured is true.
Encoder CreateEncoder(const OsPdfrasLibrary& a_library, PdfrasOs* a_os,
                      const OsImageRequest& a_request)
{
    std::string file = a_request.certificateFile;
    std::string password = a_request.certificatePassword;
    if (file.empty() && a_request.signsAsConfigured) {
        file = COsCfg::GetText(OS_CFGTAG_PDFRASTER_PFX_FILE00);
        password = COsCfg::GetText(OS_CFGTAG_PDFRASTER_PFX_PASSWORD00);
        if (file.empty() || !COsFile::Exists(file.c_str())) {
            OS_LOG_ERROR("Can't find PdfrasterPfxFile...<%s>", file.c_str());
        }
    }
    if (file.empty()) {
        return {a_library.pdfr_encoder_create(1, a_os), a_library.pdfr_encoder_destroy};
    }
    OS_LOG_DEBUG("<td> digitalsignature: file=<%s> pass=%s", file.c_str(), IsSetForLog(password));
    Encoder encoder(a_library.pdfr_signed_encoder_create(1, a_os, file.c_str(), password.c_str()),
                    a_library.pdfr_encoder_destroy);
    PdfrasSignature* const signature = a_library.pdfr_encoder_get_digitalsignature(encoder.get());
    if (signature == nullptr) {
        throw std::runtime_error("no signature");
    }
    a_library.pdfr_digitalsignature_set_contactinfo(signature, "contact info");
    a_library.pdfr_digitalsignature_set_location(signature, "PC");
    a_library.pdfr_digitalsignature_set_name(signature, "TWAIN-Direct-on-TWAIN");
    a_library.pdfr_digitalsignature_set_reason(signature, "Scanning");
    return encoder;
}

void SetPasswordEncryption(const OsPdfrasLibrary& a_library, PdfrasEncoder* a_encoder,
                           const std::string& a_encryptionProfile, int a_encryptMetadata)
{
    const std::string user = OsXmlReadElement(a_encryptionProfile, "passwordUser");
    const std::string owner = OsXmlReadElement(a_encryptionProfile, "passwordOwner");
    OS_LOG_DEBUG("<td> encryption passwords: user=%s owner=%s", IsSetForLog(user),
                 IsSetForLog(owner));
    if (user.empty() || owner.empty()) {
        throw std::runtime_error("the encryption profile lacks a password");
    }
    a_library.pdfr_encoder_set_AES256_encrypter(a_encoder, user.c_str(), owner.c_str(),
                                                s_permissions, a_encryptMetadata);
}

void SetCertificateEncryption(const OsPdfrasLibrary& a_library, PdfrasEncoder* a_encoder,
                              const std::string& a_encryptionProfile, int a_encryptMetadata)
{
    const std::string type = OsXmlReadElement(a_encryptionProfile, "publicKeyType");
    const std::string file = OsXmlReadElement(a_encryptionProfile, "publicKey");
    OS_LOG_DEBUG("<td> encryption certificate: type=%s file=%s", type.c_str(), file.c_str());
    if (OsToLower(type) != "aes256") {
        OS_LOG_ERROR("Unrecognized encryption algorithm...<%s>", type.c_str());
        throw std::runtime_error("the encryption profile can't be used");
    }
    const PdfrasRecipient recipient = {file.c_str(), s_permissions};
    a_library.pdfr_encoder_set_pubsec_encrypter(a_encoder, &recipient, 1, PDFRAS_ALGORITHM_AES256,
                                                a_encryptMetadata);
}

void Encrypt(const OsPdfrasLibrary& a_library, PdfrasEncoder* a_encoder,
             const std::string& a_encryptionProfile)
{
    if (a_encryptionProfile.empty()) {
        return;
    }
    const std::string type = OsXmlReadElement(a_encryptionProfile, "type");
    const std::string word = OsXmlReadElement(a_encryptionProfile, "profile");
    // The element <profile> contains either a name, or XML with settings. Settings may contain
    // passwords, which must not be logged.
    const bool hasSettings = word.find('<') != std::string::npos;
    OS_LOG_DEBUG("<td> encryption: name=<%s> profile=<%s> type=<%s>",
                 OsXmlReadElement(a_encryptionProfile, "name").c_str(),
                 hasSettings ? "..." : word.c_str(), type.c_str());
    const int withMetadata = COsCfg::GetLong(OS_CFGTAG_FORCE_PDF_RASTER_ENCRYPT_METADATA, 1) != 0;
    if (type == "password") {
        SetPasswordEncryption(a_library, a_encoder, a_encryptionProfile, withMetadata);
    } else if (type == "publicKey") {
        SetCertificateEncryption(a_library, a_encoder, a_encryptionProfile, withMetadata);
    } else {
        OS_LOG_ERROR("Unrecognized encryption profile type...<%s>", type.c_str());
        throw std::runtime_error("the encryption profile can't be used");
    }
}

void WritePage(const OsPdfrasLibrary& a_library, PdfrasEncoder* a_encoder,
               const OsReportImage& a_image, const std::string& a_metadata, std::string_view a_data)
{
    a_library.pdfr_encoder_set_creator(a_encoder, "Morva Quenta Inc.");
    a_library.pdfr_encoder_set_resolution(a_encoder, a_image.resolution, a_image.resolution);
    a_library.pdfr_encoder_set_pixelformat(a_encoder, ToPdfras(a_image.format));
    a_library.pdfr_encoder_set_compression(a_encoder, ToPdfras(a_image.compression));
    a_library.pdfr_encoder_start_page(a_encoder, static_cast<int>(a_image.width));
    a_library.pdfr_encoder_write_strip(a_encoder, static_cast<int>(a_image.height), a_data.data(),
                                       a_data.size());
    if (!a_metadata.empty()) {
        a_library.pdfr_encoder_write_page_xmp(a_encoder, CreateXmp(a_metadata).c_str());
    }
    a_library.pdfr_encoder_end_page(a_encoder);
    a_library.pdfr_encoder_end_document(a_encoder);
}

} // namespace

EOSSTS COsImageImpl::CreatePdfraster(const OsImageRequest& a_request, std::string_view a_imageData)
{
    OS_LOG_DEBUG("<td> CreatePdfraster: <%s> %d %d %d %u <%s> <%s> <%s> <%d>", m_fileName.c_str(),
                 a_request.isTemporary, a_request.keepsMapped, a_request.skipsHeaderCheck,
                 a_request.dataOffset, a_request.certificateFile.c_str(),
                 IsSetForLog(a_request.certificatePassword),
                 IsSetForLog(a_request.encryptionProfile), a_request.signsAsConfigured);
    if (!m_pdfras) {
        OS_LOG_ERROR("COsImageImpl::CreatePdfraster not supported...");
        return OS_STS_FAILED;
    }
    OsImageOutput output;
    PdfrasOs os = {std::malloc, std::free,   nullptr, OutputWriterLaunchpad,
                   &output,     std::memset, nullptr};
    try {
        os.pool = m_pdfras.pd_alloc_new_pool(&os);
        const Encoder encoder = CreateEncoder(m_pdfras, &os, a_request);
        Encrypt(m_pdfras, encoder.get(), a_request.encryptionProfile);
        if (!output.Create(m_fileName, m_image.file)) {
            return OS_STS_IOERROR;
        }
        WritePage(m_pdfras, encoder.get(), m_image, m_metadata, a_imageData);
    } catch (const std::exception& error) {
        OS_LOG_ERROR("unable to open <%s> for writing", m_fileName.c_str());
        OS_LOG_ERROR("PDF/raster: %s", error.what());
        return output.HasWriteFailed() ? OS_STS_IOERROR : OS_STS_FAILED;
    }
    // GetImageData returns the complete PDF/raster file. So the image data begin at the start of
    // the file, without a separate header.
    m_pageOffset = 0;
    m_headerBytes = 0;
    m_image.bytes = static_cast<uint32_t>(output.Size());
    return output.Finish() ? OS_STS_SUCCESS : OS_STS_IOERROR;
}
