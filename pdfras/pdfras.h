// libpdfras_writer.so: writes a PDF file of one page that is one image, if wanted encrypted and
// signed.
//
// A program loads the library by its name and makes the calls in the order in which they stand
// here. What can't be done as asked is thrown, a std::exception: no page comes out less protected.
// The encoder is then still to be destroyed.

#pragma once

#include <cstddef>
#include <cstdint>

// What the encoder needs of its caller.
struct PdfrasOs {
    void* (*allocate)(size_t a_size);
    void (*release)(void* a_block);
    void* reportError; // unused
    // Takes the bytes from a_offset on; gives how many it took.
    size_t (*write)(const void* a_data, size_t a_offset, size_t a_length, void* a_cookie);
    void* cookie;
    void* (*fill)(void* a_block, int a_byte, size_t a_size);
    void* pool; // from pd_alloc_new_pool
};

// Who may open a page with his private key.
struct PdfrasRecipient {
    const char* certificateFile;
    uint32_t permissions;
};

enum : int { PDFRAS_FORMAT_BW = 0, PDFRAS_FORMAT_GRAY8 = 1, PDFRAS_FORMAT_RGB24 = 3 };
enum : int {
    PDFRAS_COMPRESSION_NONE = 0,
    PDFRAS_COMPRESSION_JPEG = 1,
    PDFRAS_COMPRESSION_GROUP4 = 2
};
enum : int { PDFRAS_ALGORITHM_AES256 = 3 };

// The XML name space of what a page's metadata says for TWAIN Direct.
#define PDFRAS_TWAINDIRECT "urn:morva:twaindirect"

struct PdfrasEncoder;
struct PdfrasSignature;

#pragma GCC visibility push(default) // nothing else leaves the library
extern "C" {
void* pd_alloc_new_pool(PdfrasOs* a_os);

// The version is 1. A signing encoder takes certificate and key from a PKCS #12 file.
PdfrasEncoder* pdfr_encoder_create(int a_version, PdfrasOs* a_os);
PdfrasEncoder* pdfr_signed_encoder_create(int a_version, PdfrasOs* a_os,
                                          const char* a_certificateFile, const char* a_password);
void pdfr_encoder_set_creator(PdfrasEncoder* a_encoder, const char* a_text);

PdfrasSignature* pdfr_encoder_get_digitalsignature(PdfrasEncoder* a_encoder); // null: unsigned
void pdfr_digitalsignature_set_contactinfo(PdfrasSignature* a_signature, const char* a_text);
void pdfr_digitalsignature_set_location(PdfrasSignature* a_signature, const char* a_text);
void pdfr_digitalsignature_set_name(PdfrasSignature* a_signature, const char* a_text);
void pdfr_digitalsignature_set_reason(PdfrasSignature* a_signature, const char* a_text);

// Permissions are those of PDF's own permission word. Metadata may stay readable.
void pdfr_encoder_set_AES256_encrypter(PdfrasEncoder* a_encoder, const char* a_userPassword,
                                       const char* a_ownerPassword, uint32_t a_permissions,
                                       int a_encryptMetadata);
void pdfr_encoder_set_pubsec_encrypter(PdfrasEncoder* a_encoder,
                                       const PdfrasRecipient* a_recipients, int a_count,
                                       int a_algorithm, int a_encryptMetadata);

void pdfr_encoder_set_resolution(PdfrasEncoder* a_encoder, double a_dpiX, double a_dpiY);
void pdfr_encoder_set_pixelformat(PdfrasEncoder* a_encoder, int a_format);
void pdfr_encoder_set_compression(PdfrasEncoder* a_encoder, int a_compression);
void pdfr_encoder_start_page(PdfrasEncoder* a_encoder, int a_width);
void pdfr_encoder_write_strip(PdfrasEncoder* a_encoder, int a_rows, const void* a_data,
                              size_t a_bytes); // the whole image
void pdfr_encoder_write_page_xmp(PdfrasEncoder* a_encoder, const char* a_xmp);
void pdfr_encoder_end_page(PdfrasEncoder* a_encoder);
void pdfr_encoder_end_document(PdfrasEncoder* a_encoder); // the whole file is written then
void pdfr_encoder_destroy(PdfrasEncoder* a_encoder);
}
#pragma GCC visibility pop
