// A PDF file that is written from front to end: objects, their places, encryption and signature.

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

// The objects of the one kind of file that there is, in the order of their numbers.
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

class PdfrasFile {
public:
    PdfrasFile(const PdfrasOs& a_os, std::unique_ptr<PdfrasSignature> a_signature)
        : m_os(a_os), m_signature(std::move(a_signature))
    {
    }

    PdfrasSignature* Signature() const { return m_signature.get(); }
    bool IsEmpty() const { return m_length == 0; }
    bool Has(EPDFRASOBJECT a_object) const { return m_places[a_object] != 0; }
    void Protect(PdfrasProtection a_protection) { m_protection = std::move(a_protection); }

    void Start();
    void PutObject(EPDFRASOBJECT a_object, const std::string& a_text);
    // a_lineEnd stands around the bytes.
    void PutStream(EPDFRASOBJECT a_object, const std::string& a_dictionary,
                   std::string_view a_bytes, const char* a_lineEnd = "\n");
    void PutMetadata(EPDFRASOBJECT a_object, std::string_view a_xmp);
    std::string ToText(std::string_view a_text) const; // as it stands in an object
    void Finish();

private:
    void Put(std::string_view a_bytes);
    void PutUnsigned(std::string_view a_bytes);
    void Begin(EPDFRASOBJECT a_object);
    void PutStream(EPDFRASOBJECT a_object, const std::string& a_dictionary,
                   std::string_view a_bytes, const char* a_lineEnd, bool a_isEncrypted);
    void Encrypt(std::string_view a_bytes,
                 const std::function<void(std::string_view)>& a_take) const;
    void PutSignature();
    std::string MakeEnd(size_t a_tablePlace) const;

    const PdfrasOs m_os;
    const std::unique_ptr<PdfrasSignature> m_signature; // null: unsigned
    PdfrasProtection m_protection;
    size_t m_length = 0;
    std::array<size_t, PDFRAS_OBJECT_COUNT> m_places{}; // 0: not written
};
