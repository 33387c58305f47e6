// The exported functions of the library. They write the PDF objects that describe the page and its
// image.

#include "pdfras/pdfras.h"

#include <charconv>
#include <iterator>

#include "pdfras/pdfras_file.h"
#include "pdfras/pdfras_text.h"

// The state of one file between the calls. The zeros also record the progress: width is 0 until
// the page is started, height is 0 until the image is written, and dpiX is 0 until a resolution is
// set. The functions below use this to reject calls in the wrong order.
struct PdfrasEncoder {
    PdfrasEncoder(const PdfrasOs& a_os, std::unique_ptr<PdfrasSignature> a_signature)
        : file(a_os, std::move(a_signature))
    {
    }

    PdfrasFile file;
    std::string creator;
    double dpiX = 0;
    double dpiY = 0;
    int format = PDFRAS_FORMAT_BW;
    int compression = PDFRAS_COMPRESSION_NONE;
    int width = 0; // in pixels
    int height = 0;
};

// Converts pixels to points (1/72 inch). Writes a decimal point in every locale.
static std::string ToPoints(int a_pixels, double a_dpi)
{
    char text[64];
    // 1700 pixels at 200 dpi give "612.0000".
    const double points = a_pixels * 72.0 / a_dpi;
    return {text, std::to_chars(text, std::end(text), points, std::chars_format::fixed, 4).ptr};
}

// Returns the metadata of the file. It describes the image for programs that read the file without
// a PDF library.
static std::string CreateImageMetadata(const PdfrasEncoder& a_encoder)
{
    // The PDFRAS_FORMAT_ and PDFRAS_COMPRESSION_ values are the indexes of these tables. No format
    // has the value 2, hence the empty text. The setters reject other values, which keeps the
    // indexes in range.
    constexpr const char* formats[] = {"bw1", "gray8", "", "rgb24"};
    constexpr const char* compressions[] = {"none", "jpeg", "group4"};
    // The prefixes s and n are not declared as namespaces. This is valid XML because CDATA makes
    // the elements plain text. The resolution is the horizontal one, rounded to a whole number.
    return PdfrasFormat("<?xpacket begin=\"\xEF\xBB\xBF\" id=\"W5M0MpCehiHzreSzNTczkc9d\"?>"
                        "<x:xmpmeta xmlns:x=\"adobe:ns:meta/\">"
                        "<rdf:RDF xmlns:rdf=\"http://www.w3.org/1999/02/22-rdf-syntax-ns#\">"
                        "<rdf:Description rdf:about=\"\" xmlns:twaindirect=\"" PDFRAS_TWAINDIRECT
                        "\">"
                        "<twaindirect:twaindirect><![CDATA["
                        "<s:compression>%s</s:compression><n:resolution>%.0f</n:resolution>"
                        "<n:pixelWidth>%d</n:pixelWidth><n:pixelHeight>%d</n:pixelHeight>"
                        "<s:pixelFormat>%s</s:pixelFormat>"
                        "]]></twaindirect:twaindirect></rdf:Description></rdf:RDF></x:xmpmeta>"
                        "<?xpacket end=\"w\"?>",
                        compressions[a_encoder.compression], a_encoder.dpiX, a_encoder.width,
                        a_encoder.height, formats[a_encoder.format]);
}

// Allocates nothing: the "pool" is the caller's own struct, so there is nothing to release.
void* pd_alloc_new_pool(PdfrasOs* a_os) { return a_os; }

PdfrasEncoder* pdfr_encoder_create(int, PdfrasOs* a_os)
{
    // Without a signature object, GetSignature returns null, and the page and the catalog get no
    // signature field.
    return new PdfrasEncoder(*a_os, nullptr);
}

PdfrasEncoder* pdfr_signed_encoder_create(int, PdfrasOs* a_os, const char* a_certificateFile,
                                          const char* a_password)
{
    return new PdfrasEncoder(*a_os,
                             std::make_unique<PdfrasSignature>(a_certificateFile, a_password));
}

void pdfr_encoder_set_creator(PdfrasEncoder* a_encoder, const char* a_text)
{
    // Copies the text, which must not be null. It is written by pdfr_encoder_end_document, so it
    // can be set until then.
    a_encoder->creator = a_text;
}

PdfrasSignature* pdfr_encoder_get_digitalsignature(PdfrasEncoder* a_encoder)
{
    // The signature belongs to the encoder. Don't delete it, and don't use it after
    // pdfr_encoder_destroy.
    return a_encoder->file.GetSignature();
}

void pdfr_digitalsignature_set_contactinfo(PdfrasSignature* a_signature, const char* a_text)
{
    // Like the three setters below, this needs a signature that isn't null, so don't call it for
    // an encoder that doesn't sign.
    a_signature->contact = a_text;
}

void pdfr_digitalsignature_set_location(PdfrasSignature* a_signature, const char* a_text)
{
    a_signature->location = a_text;
}

void pdfr_digitalsignature_set_name(PdfrasSignature* a_signature, const char* a_text)
{
    a_signature->name = a_text;
}

void pdfr_digitalsignature_set_reason(PdfrasSignature* a_signature, const char* a_text)
{
    a_signature->reason = a_text;
}

void pdfr_encoder_set_AES256_encrypter(PdfrasEncoder* a_encoder, const char* a_userPassword,
                                       const char* a_ownerPassword, uint32_t a_permissions,
                                       int a_encryptMetadata)
{
    a_encoder->file.SetProtection(PdfrasProtection::ForPasswords(
        a_userPassword, a_ownerPassword, a_permissions, a_encryptMetadata != 0));
}

void pdfr_encoder_set_pubsec_encrypter(PdfrasEncoder* a_encoder,
                                       const PdfrasRecipient* a_recipients, int a_count,
                                       int a_algorithm, int a_encryptMetadata)
{
    // Throws before any protection is set, rather than encrypting in a way that the caller didn't
    // request.
    PdfrasThrowUnless(a_algorithm == PDFRAS_ALGORITHM_AES256, "unknown algorithm");
    a_encoder->file.SetProtection(
        PdfrasProtection::ForRecipients(a_recipients, a_count, a_encryptMetadata != 0));
}

void pdfr_encoder_set_resolution(PdfrasEncoder* a_encoder, double a_dpiX, double a_dpiY)
{
    // Also rejects NaN, for which both comparisons are false. ToPoints divides by these values.
    PdfrasThrowUnless(a_dpiX > 0 && a_dpiY > 0, "no resolution");
    a_encoder->dpiX = a_dpiX;
    a_encoder->dpiY = a_dpiY;
}

void pdfr_encoder_set_pixelformat(PdfrasEncoder* a_encoder, int a_format)
{
    // A range check would not be enough here, because 2 lies between the valid values.
    PdfrasThrowUnless(a_format == PDFRAS_FORMAT_BW || a_format == PDFRAS_FORMAT_GRAY8 ||
                          a_format == PDFRAS_FORMAT_RGB24,
                      "unknown pixel format");
    a_encoder->format = a_format;
}

void pdfr_encoder_set_compression(PdfrasEncoder* a_encoder, int a_compression)
{
    PdfrasThrowUnless(a_compression >= PDFRAS_COMPRESSION_NONE &&
                          a_compression <= PDFRAS_COMPRESSION_GROUP4,
                      "unknown compression");
    a_encoder->compression = a_compression;
}

void pdfr_encoder_start_page(PdfrasEncoder* a_encoder, int a_width)
{
    // The file must still be empty, so a second page throws.
    PdfrasThrowUnless(a_encoder->file.IsEmpty() && a_width > 0, "one page, of some width");
    a_encoder->width = a_width;
    a_encoder->file.Start();
}

// Only the stream of the image has CR LF before the keywords "stream" and "endstream". Programs can
// use this to find the image without a PDF library.
void pdfr_encoder_write_strip(PdfrasEncoder* a_encoder, int a_rows, const void* a_data,
                              size_t a_bytes)
{
    // A width shows that the page was started, and a height of 0 that it has no image yet. A
    // second strip therefore throws.
    PdfrasThrowUnless(a_encoder->width > 0 && a_encoder->height == 0 && a_rows > 0,
                      "one strip, of some height");
    a_encoder->height = a_rows;
    // BitsPerComponent counts the bits of one color component: an RGB pixel has three components
    // of 8 bits, so 24 bits in all.
    std::string dictionary = PdfrasFormat(
        "/Type /XObject /Subtype /Image /Width %d /Height %d /BitsPerComponent %d /ColorSpace /%s",
        a_encoder->width, a_rows, a_encoder->format == PDFRAS_FORMAT_BW ? 1 : 8,
        a_encoder->format == PDFRAS_FORMAT_RGB24 ? "DeviceRGB" : "DeviceGray");
    // The filter only tells readers how to decode the data. Nothing is compressed here, so a_data
    // must already have the format that was set. Uncompressed data gets no filter.
    if (a_encoder->compression == PDFRAS_COMPRESSION_JPEG) {
        dictionary += " /Filter /DCTDecode";
    } else if (a_encoder->compression == PDFRAS_COMPRESSION_GROUP4) {
        // K -1 means Group 4 coding. The decoder can't derive the line width from the data, so
        // Columns must match the image.
        dictionary +=
            PdfrasFormat(" /Filter /CCITTFaxDecode /DecodeParms << /K -1 /Columns %d /Rows %d >>",
                         a_encoder->width, a_rows);
    }
    a_encoder->file.WriteStream(PDFRAS_OBJECT_IMAGE, dictionary,
                                {static_cast<const char*>(a_data), a_bytes}, "\r\n");
}

void pdfr_encoder_write_page_xmp(PdfrasEncoder* a_encoder, const char* a_xmp)
{
    // Call this before pdfr_encoder_end_page, which refers to the metadata only if the object
    // already exists.
    a_encoder->file.WriteMetadata(PDFRAS_OBJECT_PAGEMETADATA, a_xmp);
}

void pdfr_encoder_end_page(PdfrasEncoder* a_encoder)
{
    PdfrasFile& file = a_encoder->file;
    // Checking dpiX is enough, because pdfr_encoder_set_resolution sets both values or throws.
    PdfrasThrowUnless(a_encoder->height > 0 && a_encoder->dpiX > 0, "a page without an image");
    const std::string width = ToPoints(a_encoder->width, a_encoder->dpiX);
    const std::string height = ToPoints(a_encoder->height, a_encoder->dpiY);
    // PDF draws an image into a square of 1 by 1 units, so the matrix scales it to the page. 1700
    // by 2200 pixels at 200 dpi fill 612 by 792 points.
    file.WriteStream(
        PDFRAS_OBJECT_CONTENT, "",
        PdfrasFormat("q %s 0 0 %s 0 0 cm /strip0 Do Q", width.c_str(), height.c_str()));
    // The dictionary of the page stays open, so that the optional entries can be appended. The
    // last line of the function closes it.
    std::string page =
        PdfrasFormat("<< /Type /Page /Parent %d 0 R /MediaBox [0 0 %s %s] "
                     "/Contents %d 0 R /Resources << /XObject << /strip0 %d 0 R >> >>",
                     PDFRAS_OBJECT_PAGES, width.c_str(), height.c_str(), PDFRAS_OBJECT_CONTENT,
                     PDFRAS_OBJECT_IMAGE);
    if (file.HasObject(PDFRAS_OBJECT_PAGEMETADATA)) {
        page += PdfrasFormat(" /Metadata %d 0 R", PDFRAS_OBJECT_PAGEMETADATA);
    }
    if (file.GetSignature() != nullptr) {
        // The field is written later, by pdfr_encoder_end_document. The reference works already
        // because the object numbers are fixed.
        page += PdfrasFormat(" /Annots [%d 0 R]", PDFRAS_OBJECT_SIGNATUREFIELD);
    }
    file.WriteObject(PDFRAS_OBJECT_PAGE, page + " >>");
}

void pdfr_encoder_end_document(PdfrasEncoder* a_encoder)
{
    PdfrasFile& file = a_encoder->file;
    // The page object exists only after pdfr_encoder_end_page, so this enforces the order of the
    // calls.
    PdfrasThrowUnless(file.HasObject(PDFRAS_OBJECT_PAGE), "a document without a page");
    file.WriteObject(PDFRAS_OBJECT_PAGES, PdfrasFormat("<< /Type /Pages /Count 1 /Kids [%d 0 R] >>",
                                                       PDFRAS_OBJECT_PAGE));
    std::string catalog = PdfrasFormat("<< /Type /Catalog /Pages %d 0 R /Metadata %d 0 R",
                                       PDFRAS_OBJECT_PAGES, PDFRAS_OBJECT_METADATA);
    if (file.GetSignature() != nullptr) {
        // One object serves as both the form field and its annotation on the page, which is why
        // /Annots and /Fields refer to the same number. The empty rectangle makes it invisible.
        file.WriteObject(PDFRAS_OBJECT_SIGNATUREFIELD,
                         PdfrasFormat("<< /Type /Annot /Subtype /Widget /FT /Sig /T %s /F 132 "
                                      "/Rect [0 0 0 0] /P %d 0 R /V %d 0 R >>",
                                      file.EncryptAndFormatString("Signature1").c_str(),
                                      PDFRAS_OBJECT_PAGE, PDFRAS_OBJECT_SIGNATURE));
        catalog += PdfrasFormat(" /AcroForm << /SigFlags 3 /Fields [%d 0 R] >>",
                                PDFRAS_OBJECT_SIGNATUREFIELD);
    }
    file.WriteObject(PDFRAS_OBJECT_CATALOG, catalog + " >>");
    // Strings in objects must go through EncryptAndFormatString, or they would not match the
    // protection of the file.
    file.WriteObject(PDFRAS_OBJECT_INFO,
                     "<< /Creator " + file.EncryptAndFormatString(a_encoder->creator) + " >>");
    file.WriteMetadata(PDFRAS_OBJECT_METADATA, CreateImageMetadata(*a_encoder));
    // Must come last, after all the objects above have been written.
    file.Finish();
}

// Also accepts null. It doesn't complete the file; that takes pdfr_encoder_end_document.
void pdfr_encoder_destroy(PdfrasEncoder* a_encoder) { delete a_encoder; }
