// COsImage: makes an image file of a scanned image, and reads image files back.

#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

#include "os/base/os_export.h"
#include "os/base/os_object.h"
#include "os/base/os_status.h"

enum EOSIMAGEFORMAT : int {
    OS_IMAGEFORMAT_UNKNOWN = 0,
    OS_IMAGEFORMAT_BW = 1,    // a set bit is white
    OS_IMAGEFORMAT_GRAY8 = 2, // one byte
    OS_IMAGEFORMAT_RGB24 = 3, // three bytes
};
enum EOSIMAGECOMPRESSION : int {
    OS_IMAGECOMPRESSION_UNKNOWN = 0,
    OS_IMAGECOMPRESSION_NONE = 1,
    OS_IMAGECOMPRESSION_GROUP4 = 2,
    OS_IMAGECOMPRESSION_JPEG = 3,
};
enum EOSIMAGEFILEFORMAT : int {
    OS_IMAGEFILEFORMAT_UNKNOWN = 0,
    OS_IMAGEFILEFORMAT_EXTENSION = 1, // as the file's name says, else as the image's bytes do
    OS_IMAGEFILEFORMAT_TIFF = 2,
    OS_IMAGEFILEFORMAT_TIFFMULTIPAGE = 3,
    OS_IMAGEFILEFORMAT_JFIF = 4,
    OS_IMAGEFILEFORMAT_BMP = 5,
    OS_IMAGEFILEFORMAT_BMPTOPDOWN = 6, // its first row is the image's first
    OS_IMAGEFILEFORMAT_DIB = 7,        // BMP without the file's header
    OS_IMAGEFILEFORMAT_RAWBMP = 8,     // BMPTOPDOWN without it
    OS_IMAGEFILEFORMAT_RAWBMP2 = 9,    // the same
    OS_IMAGEFILEFORMAT_PDFRASTER = 10,
    OS_IMAGEFILEFORMAT_BYTES = 11, // for Open: whatever the file holds
};
// How a page joins a multipage file.
enum EOSIMAGEMULTIPAGE : int {
    OS_IMAGEMULTIPAGE_NONE = 1,
    OS_IMAGEMULTIPAGE_FIRST = 2, // a new file
    OS_IMAGEMULTIPAGE_NEXT = 3,
    OS_IMAGEMULTIPAGE_LAST = 4, // a new file, too, when the object has written no page before
};

// Decodes a compressed image into rows of pixels, blue first, in a file of its own, and says how
// many bytes that has.
using OsImageDecompress = EOSSTS (*)(void* a_context, const char* a_input, uint32_t a_bytes,
                                     EOSIMAGECOMPRESSION a_compression, EOSIMAGEFORMAT a_format,
                                     uint32_t a_width, uint32_t a_height, const char* a_output,
                                     uint32_t* a_outputBytes);

class COsImageImpl;

class OS_EXPORT COsImage {
public:
    COsImage();
    ~COsImage();

    // Writes what a <reportimage> describes. After a failure there is no file; of a multipage file
    // the earlier pages are left.
    //
    // A temporary file lives until Close. A mapped one can be read and saved as after Open. Writing
    // "through a file" goes with neither. The image's bytes begin a_dataOffset bytes into their
    // file. The rest is for PDF/raster: a page that can't be encrypted or signed as asked fails.
    EOSSTS Create(const char* a_fileName, const char* a_reportImage, bool a_isTemporary = false,
                  bool a_keepMapped = false,
                  EOSIMAGEFILEFORMAT a_format = OS_IMAGEFILEFORMAT_EXTENSION,
                  EOSIMAGEMULTIPAGE a_multipage = OS_IMAGEMULTIPAGE_NONE,
                  bool a_throughFile = false, bool a_embedIccProfile = true,
                  uint32_t a_dataOffset = 0, const char* a_certificateFile = nullptr,
                  const char* a_certificatePassword = nullptr,
                  const char* a_encryptionProfile = nullptr, bool a_signAsConfigured = false);
    // Ends work on the file. No PDF output stays open behind Create, so the third flag, which once
    // closed only that, changes nothing.
    EOSSTS Close(bool a_deleteInput = false, bool a_deleteOutput = false, bool = false);

    void SetMetadata(std::string a_text); // of the next PDF/raster files
    EOSSTS RegisterDecompressionFunction(void* a_context, OsImageDecompress a_function);

    // Describes a file as a <reportimage>, from which Create can make another one, and tells its
    // format. With the format BYTES nothing is described.
    EOSSTS Open(const char* a_fileName, char* a_reportImage, uint32_t a_size,
                EOSIMAGEFILEFORMAT* a_format = nullptr);
    // The bytes of the file at hand: in front of its image, and from there on. What doesn't fit
    // gives "no room", with the bytes that there are.
    EOSSTS GetHeaderData(void* a_buffer, uint32_t a_size, uint32_t* a_transferred);
    EOSSTS GetImageData(void* a_buffer, uint32_t a_offset, uint32_t a_bytes,
                        uint32_t* a_transferred);
    EOSSTS Save(const char* a_fileName); // a copy; a bitmap gets the header of a file

private:
    OsPtr<COsImageImpl> m_impl;
};
