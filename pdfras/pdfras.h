// libpdfras_writer.so: writes PDF files with one page, which consists of one image. The file can be
// encrypted and signed.
//
// Programs load the library at run time. They create an encoder, set its properties, and then write
// the page. The functions throw an std::exception if they fail, so that no page is written with
// less protection than requested. Call pdfr_encoder_destroy even after an exception.

#pragma once

#include <cstddef>
#include <cstdint>

// Functions that the caller provides. The library uses only write and cookie.
struct PdfrasOs {
    void* (*allocate)(size_t a_size);
    void (*release)(void* a_block);
    void* reportError; // unused
    // Writes a_length bytes, which start at a_data + a_offset, to the file. Returns the number of
    // written bytes. a_cookie is the field cookie below.
    size_t (*write)(const void* a_data, size_t a_offset, size_t a_length, void* a_cookie);
    void* cookie;
    void* (*fill)(void* a_block, int a_byte, size_t a_size);
    void* pool; // from pd_alloc_new_pool
};

// A person who may open the PDF file. To do this, the person needs the private key for the
// certificate.
struct PdfrasRecipient {
    const char* certificateFile;
    uint32_t permissions; // the permission bits of PDF files (/P)
};

enum : int { PDFRAS_FORMAT_BW = 0, PDFRAS_FORMAT_GRAY8 = 1, PDFRAS_FORMAT_RGB24 = 3 };
enum : int {
    PDFRAS_COMPRESSION_NONE = 0,
    PDFRAS_COMPRESSION_JPEG = 1,
    PDFRAS_COMPRESSION_GROUP4 = 2
};
enum : int { PDFRAS_ALGORITHM_AES256 = 3 };

// The XML namespace of the metadata for TWAIN Direct.
#define PDFRAS_TWAINDIRECT "urn:morva:twaindirect"

struct PdfrasEncoder;
struct PdfrasSignature;

#pragma GCC visibility push(default) // only the following functions are exported
extern "C" {
void* pd_alloc_new_pool(PdfrasOs* a_os);

// Creates an encoder, which writes one PDF file. Pass 1 as a_version.
PdfrasEncoder* pdfr_encoder_create(int a_version, PdfrasOs* a_os);
// Like pdfr_encoder_create, but also signs the file. a_certificateFile is a PKCS #12 file that
// contains the certificate and the key.
PdfrasEncoder* pdfr_signed_encoder_create(int a_version, PdfrasOs* a_os,
                                          const char* a_certificateFile, const char* a_password);
void pdfr_encoder_set_creator(PdfrasEncoder* a_encoder, const char* a_text);

// Returns the digital signature, or null if the file isn't signed. Pass the signature to the
// functions below to set its texts.
PdfrasSignature* pdfr_encoder_get_digitalsignature(PdfrasEncoder* a_encoder);
void pdfr_digitalsignature_set_contactinfo(PdfrasSignature* a_signature, const char* a_text);
void pdfr_digitalsignature_set_location(PdfrasSignature* a_signature, const char* a_text);
void pdfr_digitalsignature_set_name(PdfrasSignature* a_signature, const char* a_text);
void pdfr_digitalsignature_set_reason(PdfrasSignature* a_signature, const char* a_text);

// Encrypts the file with passwords. a_permissions are the permission bits of PDF files (/P). If
// a_encryptMetadata is 0, everybody can read the metadata.
void pdfr_encoder_set_AES256_encrypter(PdfrasEncoder* a_encoder, const char* a_userPassword,
                                       const char* a_ownerPassword, uint32_t a_permissions,
                                       int a_encryptMetadata);
// Encrypts the file for the owners of certificates. Pass PDFRAS_ALGORITHM_AES256 as a_algorithm. If
// a_encryptMetadata is 0, everybody can read the metadata.
void pdfr_encoder_set_pubsec_encrypter(PdfrasEncoder* a_encoder,
                                       const PdfrasRecipient* a_recipients, int a_count,
                                       int a_algorithm, int a_encryptMetadata);

void pdfr_encoder_set_resolution(PdfrasEncoder* a_encoder, double a_dpiX, double a_dpiY);
void pdfr_encoder_set_pixelformat(PdfrasEncoder* a_encoder, int a_format);
void pdfr_encoder_set_compression(PdfrasEncoder* a_encoder, int a_compression);
// Starts the page. Each file has only one. a_width is the width of the image in pixels.
void pdfr_encoder_start_page(PdfrasEncoder* a_encoder, int a_width);
// Writes the complete image. a_rows is its height in pixels.
void pdfr_encoder_write_strip(PdfrasEncoder* a_encoder, int a_rows, const void* a_data,
                              size_t a_bytes);
void pdfr_encoder_write_page_xmp(PdfrasEncoder* a_encoder, const char* a_xmp);
void pdfr_encoder_end_page(PdfrasEncoder* a_encoder);
// Writes the end of the file. If the file is signed, also adds the digital signature.
void pdfr_encoder_end_document(PdfrasEncoder* a_encoder);
void pdfr_encoder_destroy(PdfrasEncoder* a_encoder);
}
#pragma GCC visibility pop
