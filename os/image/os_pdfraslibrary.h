// OsPdfrasLibrary: the shared library that writes PDF/raster files.

#pragma once

#include "os/file/os_cosfile.h"
#include "pdfras/pdfras.h"

// Calls the macro X for each function of the library.
#define OS_PDFRAS_FUNCTIONS(X)                                                                     \
    X(pdfr_encoder_get_digitalsignature)                                                           \
    X(pdfr_digitalsignature_set_contactinfo)                                                       \
    X(pdfr_digitalsignature_set_location)                                                          \
    X(pdfr_digitalsignature_set_name)                                                              \
    X(pdfr_digitalsignature_set_reason)                                                            \
    X(pdfr_encoder_create)                                                                         \
    X(pdfr_signed_encoder_create)                                                                  \
    X(pdfr_encoder_set_creator)                                                                    \
    X(pdfr_encoder_set_resolution)                                                                 \
    X(pdfr_encoder_set_pixelformat)                                                                \
    X(pdfr_encoder_set_compression)                                                                \
    X(pdfr_encoder_start_page)                                                                     \
    X(pdfr_encoder_write_strip)                                                                    \
    X(pdfr_encoder_write_page_xmp)                                                                 \
    X(pdfr_encoder_end_page)                                                                       \
    X(pdfr_encoder_end_document)                                                                   \
    X(pdfr_encoder_destroy)                                                                        \
    X(pdfr_encoder_set_AES256_encrypter)                                                           \
    X(pdfr_encoder_set_pubsec_encrypter)                                                           \
    X(pd_alloc_new_pool)

class OsPdfrasLibrary {
public:
    OsPdfrasLibrary(); // loads the library if the configuration requests it

    // Returns true if the library is loaded and has all functions.
    explicit operator bool() const { return m_hasAllFunctions; }

    // Pointers to the functions of the library. Each pointer has the name of its function.
#define OS_PDFRAS_DECLARE(a_name) decltype(&::a_name) a_name = nullptr;
    OS_PDFRAS_FUNCTIONS(OS_PDFRAS_DECLARE)
#undef OS_PDFRAS_DECLARE

private:
    COsFile m_file;
    bool m_hasAllFunctions = false;
};
