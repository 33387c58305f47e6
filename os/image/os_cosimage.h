// COsImage: writes scanned images to image files, and reads image files.

#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

#include "os/base/os_export.h"
#include "os/base/os_object.h"
#include "os/base/os_status.h"

// The format of the pixels.
enum EOSIMAGEFORMAT : int {
    OS_IMAGEFORMAT_UNKNOWN = 0,
    OS_IMAGEFORMAT_BW = 1,    // one bit for each pixel; 1 is white
    OS_IMAGEFORMAT_GRAY8 = 2, // one byte for each pixel
    OS_IMAGEFORMAT_RGB24 = 3, // three bytes for each pixel
};
enum EOSIMAGECOMPRESSION : int {
    OS_IMAGECOMPRESSION_UNKNOWN = 0,
    OS_IMAGECOMPRESSION_NONE = 1,
    OS_IMAGECOMPRESSION_GROUP4 = 2,
    OS_IMAGECOMPRESSION_JPEG = 3,
};
// The format of an image file.
enum EOSIMAGEFILEFORMAT : int {
    OS_IMAGEFILEFORMAT_UNKNOWN = 0,
    // The extension of the file name determines the format. If the extension is unknown, Create
    // recognizes the format from the image data, or uses TIFF, and appends the extension of this
    // format to the file name.
    OS_IMAGEFILEFORMAT_EXTENSION = 1,
    OS_IMAGEFILEFORMAT_TIFF = 2,
    OS_IMAGEFILEFORMAT_TIFFMULTIPAGE = 3,
    OS_IMAGEFILEFORMAT_JFIF = 4,
    OS_IMAGEFILEFORMAT_BMP = 5,
    OS_IMAGEFILEFORMAT_BMPTOPDOWN = 6, // BMP, but with the top row first
    OS_IMAGEFILEFORMAT_DIB = 7,        // BMP without the file header
    OS_IMAGEFILEFORMAT_RAWBMP = 8,     // BMPTOPDOWN without the file header
    OS_IMAGEFILEFORMAT_RAWBMP2 = 9,    // same as RAWBMP, but not supported by Save
    OS_IMAGEFILEFORMAT_PDFRASTER = 10,
    OS_IMAGEFILEFORMAT_BYTES = 11, // only for Open: a file with any content
};
// How COsImage::Create adds a page to a multipage file.
enum EOSIMAGEMULTIPAGE : int {
    OS_IMAGEMULTIPAGE_NONE = 1,
    OS_IMAGEMULTIPAGE_FIRST = 2, // creates a new file
    OS_IMAGEMULTIPAGE_NEXT = 3,  // adds the page to an existing file
    // Adds the page to the file if this COsImage has written the previous page to the file, and
    // Close hasn't been called since then. Otherwise creates a new file.
    OS_IMAGEMULTIPAGE_LAST = 4,
};

// A function that decompresses an image. The compressed image has a_bytes bytes and is at the start
// of the file a_input. The function writes the pixels to the file a_output, without a header and
// with the colors in the order blue, green, red. *a_outputBytes receives the number of bytes
// written. a_context is the argument of RegisterDecompressionFunction.
using OsImageDecompress = EOSSTS (*)(void* a_context, const char* a_input, uint32_t a_bytes,
                                     EOSIMAGECOMPRESSION a_compression, EOSIMAGEFORMAT a_format,
                                     uint32_t a_width, uint32_t a_height, const char* a_output,
                                     uint32_t* a_outputBytes);

class COsImageImpl;

// An image file that is being written or read.
class OS_EXPORT COsImage {
public:
    COsImage();
    ~COsImage();

    // Creates an image file. a_reportImage is a <reportimage> element, which describes the image
    // and names the file that contains the image data. The image data begin at a_dataOffset in this
    // file. If the function fails, it leaves no new file, and a multipage file keeps its previous
    // pages.
    //
    // If a_isTemporary is true, Close deletes the new file. If a_keepMapped is true, the new file
    // can be read with GetHeaderData and GetImageData, and copied with Save. a_embedIccProfile
    // applies only to TIFF files with a single page.
    //
    // a_skipHeaderCheck applies only to JFIF files: if it is true, the header of the image data
    // isn't checked. Don't combine it with a_isTemporary or a_keepMapped.
    //
    // The last four arguments apply only to PDF/raster files. If a page can't be signed or
    // encrypted as requested, the function fails. If a_signAsConfigured is true and
    // a_certificateFile is null, the certificate in the configuration is used, if there is one.
    EOSSTS Create(const char* a_fileName, const char* a_reportImage, bool a_isTemporary = false,
                  bool a_keepMapped = false,
                  EOSIMAGEFILEFORMAT a_format = OS_IMAGEFILEFORMAT_EXTENSION,
                  EOSIMAGEMULTIPAGE a_multipage = OS_IMAGEMULTIPAGE_NONE,
                  bool a_skipHeaderCheck = false, bool a_embedIccProfile = true,
                  uint32_t a_dataOffset = 0, const char* a_certificateFile = nullptr,
                  const char* a_certificatePassword = nullptr,
                  const char* a_encryptionProfile = nullptr, bool a_signAsConfigured = false);
    // Closes the image file, and deletes it if it is temporary or if a_deleteOutput is true. If
    // a_deleteInput is true, also deletes the file from which the image data was read. The third
    // argument is ignored.
    EOSSTS Close(bool a_deleteInput = false, bool a_deleteOutput = false, bool = false);

    // Sets the metadata for all PDF/raster files that are created from now on. a_text may have any
    // format: the files contain it as Base64 inside their XMP metadata.
    void SetMetadata(std::string a_text);
    // Sets the function that decompresses images when they are written to bitmap files. a_context
    // is passed to the function.
    EOSSTS RegisterDecompressionFunction(void* a_context, OsImageDecompress a_function);

    // Opens an image file. a_reportImage receives the description of the image as a <reportimage>
    // element, which can be passed to Create. *a_format receives the format of the file.
    //
    // If *a_format is OS_IMAGEFILEFORMAT_BYTES before the call, the file may have any content, and
    // a_reportImage doesn't change.
    EOSSTS Open(const char* a_fileName, char* a_reportImage, uint32_t a_size,
                EOSIMAGEFILEFORMAT* a_format = nullptr);
    // Copies the part of the image file before the image data to a_buffer. Returns OS_STS_NOROOM if
    // this part is larger than a_size. *a_transferred receives the size of this part. To get only
    // this size, pass null as a_buffer and 0 as a_size.
    //
    // Call GetHeaderData, GetImageData and Save only after Open, or after Create with a_keepMapped.
    EOSSTS GetHeaderData(void* a_buffer, uint32_t a_size, uint32_t* a_transferred);
    // Copies up to a_bytes bytes of the image data to a_buffer, starting at a_offset.
    // *a_transferred receives the number of copied bytes. To get the size of the image data
    // instead, pass null as a_buffer, and 0 as a_offset and a_bytes.
    EOSSTS GetImageData(void* a_buffer, uint32_t a_offset, uint32_t a_bytes,
                        uint32_t* a_transferred);
    // Copies the image file to a_fileName. Adds the file header if the image file is a bitmap
    // without one. Returns OS_STS_FAILED for files with the format
    // OS_IMAGEFILEFORMAT_TIFFMULTIPAGE, OS_IMAGEFILEFORMAT_RAWBMP2 or OS_IMAGEFILEFORMAT_BYTES.
    EOSSTS Save(const char* a_fileName);

private:
    OsPtr<COsImageImpl> m_impl;
};
