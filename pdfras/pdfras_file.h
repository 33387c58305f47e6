// PdfrasFile: writes a PDF file from start to end, with its objects, cross-reference table,
// encryption and signature.

#pragma once

#include <array>
#include <cstddef>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "pdfras/pdfras.h"
#include "pdfras/pdfras_protection.h"
#include "pdfras/pdfras_signature.h"

// The numbers of all objects in the file. Unused objects are marked as free.
enum EPDFRASOBJECT : int {
    PDFRAS_OBJECT_IMAGE = 1,
    PDFRAS_OBJECT_CONTENT,
    PDFRAS_OBJECT_PAGE,
    PDFRAS_OBJECT_PAGES,
    PDFRAS_OBJECT_CATALOG,
    PDFRAS_OBJECT_PAGEMETADATA,
    PDFRAS_OBJECT_INFO,
    PDFRAS_OBJECT_ENCRYPTION,
    PDFRAS_OBJECT_SIGNATUREFIELD,
    PDFRAS_OBJECT_METADATA,
    PDFRAS_OBJECT_SIGNATURE,
    PDFRAS_OBJECT_COUNT
};

// Writes a PDF file from start to end. Call Start first, then write the objects, and call Finish at
// the end.
class PdfrasFile {
public:
    PdfrasFile(const PdfrasOs& a_os, std::unique_ptr<PdfrasSignature> a_signature)
        : m_os(a_os), m_signature(std::move(a_signature))
    {
    }

    PdfrasSignature* GetSignature() const { return m_signature.get(); }
    bool IsEmpty() const { return m_length == 0; }
    bool HasObject(EPDFRASOBJECT a_object) const { return m_offsets[a_object] != 0; }
    // Sets how to encrypt the objects that are written from now on.
    void SetProtection(PdfrasProtection a_protection) { m_protection = std::move(a_protection); }

    void Start();
    void WriteObject(EPDFRASOBJECT a_object, const std::string& a_text);
    // Writes a stream object. a_lineEndBeforeKeywords is the line end before the keywords "stream",
    // "endstream" and "endobj".
    void WriteStream(EPDFRASOBJECT a_object, const std::string& a_dictionary,
                     std::string_view a_bytes, const char* a_lineEndBeforeKeywords = "\n");
    // Writes a metadata object. The object isn't encrypted if PdfrasProtection::encryptsMetadata is
    // false.
    void WriteMetadata(EPDFRASOBJECT a_object, std::string_view a_xmp);
    // Returns a_text as a PDF string for use in an object. Encrypts the text if the file is
    // encrypted.
    std::string EncryptAndFormatString(std::string_view a_text) const;
    void Finish();

private:
    void Write(std::string_view a_bytes);
    void WriteWithoutSigning(std::string_view a_bytes);
    void Begin(EPDFRASOBJECT a_object);
    void WriteStream(EPDFRASOBJECT a_object, const std::string& a_dictionary,
                     std::string_view a_bytes, const char* a_lineEndBeforeKeywords,
                     bool a_mustEncrypt);
    void Encrypt(std::string_view a_bytes,
                 const std::function<void(std::string_view)>& a_write) const;
    void WriteSignature();
    std::string CreateTrailer(size_t a_tableOffset) const;

    const PdfrasOs m_os;
    const std::unique_ptr<PdfrasSignature> m_signature; // null: the file isn't signed
    PdfrasProtection m_protection;
    size_t m_length = 0;
    // The offsets of the objects in the file. 0 means that the object hasn't been written.
    std::array<size_t, PDFRAS_OBJECT_COUNT> m_offsets{};
};
