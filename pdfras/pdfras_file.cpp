// Writes the parts of a PDF file: objects, encrypted data, the cross-reference table and the
// signature.

#include "pdfras/pdfras_file.h"

#include <algorithm>
#include <ctime>
#include <stdexcept>

#include "pdfras/pdfras_text.h"

// The size of the random initialization vector before encrypted data.
static constexpr size_t s_vectorBytes = 16;

void PdfrasFile::WriteWithoutSigning(std::string_view a_bytes)
{
    if (a_bytes.empty()) {
        return;
    }
    if (m_os.write(a_bytes.data(), 0, a_bytes.size(), m_os.cookie) != a_bytes.size()) {
        throw std::runtime_error("the output takes no more");
    }
    m_length += a_bytes.size();
}

void PdfrasFile::Write(std::string_view a_bytes)
{
    WriteWithoutSigning(a_bytes);
    if (m_signature != nullptr) {
        m_signature->Add(a_bytes);
    }
}

// The second line contains bytes above 127, which show other programs that the file isn't text.
void PdfrasFile::Start() { Write("%PDF-1.7\n%\xE2\xE3\xCF\xD3\n"); }

void PdfrasFile::Begin(EPDFRASOBJECT a_object)
{
    m_offsets[a_object] = m_length;
    Write(PdfrasFormat("%d 0 obj\n", a_object));
}

void PdfrasFile::WriteObject(EPDFRASOBJECT a_object, const std::string& a_text)
{
    Begin(a_object);
    Write(a_text + "\nendobj\n");
}

void PdfrasFile::Encrypt(std::string_view a_bytes,
                         const std::function<void(std::string_view)>& a_write) const
{
    const std::string vector = PdfrasCreateRandomBytes(s_vectorBytes);
    a_write(vector);
    PdfrasCipher cipher(EVP_aes_256_cbc(), m_protection.key, vector, true);
    std::string piece;
    for (constexpr size_t maxPieceSize = 512 * 1024; !a_bytes.empty();
         a_bytes.remove_prefix(std::min(maxPieceSize, a_bytes.size()))) {
        cipher.Add(a_bytes.substr(0, maxPieceSize), &piece);
        a_write(piece);
    }
    cipher.Finish(&piece);
    a_write(piece);
}

void PdfrasFile::WriteStream(EPDFRASOBJECT a_object, const std::string& a_dictionary,
                             std::string_view a_bytes, const char* a_lineEndBeforeKeywords)
{
    WriteStream(a_object, a_dictionary, a_bytes, a_lineEndBeforeKeywords, m_protection.IsOn());
}

void PdfrasFile::WriteStream(EPDFRASOBJECT a_object, const std::string& a_dictionary,
                             std::string_view a_bytes, const char* a_lineEndBeforeKeywords,
                             bool a_mustEncrypt)
{
    // The cipher pads the last block. If the last block is full, the cipher adds another one.
    constexpr size_t block = 16;
    const size_t length =
        a_mustEncrypt ? s_vectorBytes + (a_bytes.size() / block + 1) * block : a_bytes.size();
    Begin(a_object);
    Write(PdfrasFormat("<< %s /Length %zu >>%sstream\r\n", a_dictionary.c_str(), length,
                       a_lineEndBeforeKeywords));
    if (a_mustEncrypt) {
        Encrypt(a_bytes, [this](std::string_view a_piece) { Write(a_piece); });
    } else {
        Write(a_bytes);
    }
    Write(PdfrasFormat("%sendstream%sendobj\n", a_lineEndBeforeKeywords, a_lineEndBeforeKeywords));
}

void PdfrasFile::WriteMetadata(EPDFRASOBJECT a_object, std::string_view a_xmp)
{
    const bool isReadable = m_protection.IsOn() && !m_protection.encryptsMetadata;
    std::string dictionary = "/Type /Metadata /Subtype /XML";
    if (isReadable) {
        dictionary += " /Filter [/Crypt] /DecodeParms [<< /Name /Identity >>]";
    }
    WriteStream(a_object, dictionary, a_xmp, "\n", m_protection.IsOn() && !isReadable);
}

std::string PdfrasFile::EncryptAndFormatString(std::string_view a_text) const
{
    std::string text;
    if (m_protection.IsOn()) {
        Encrypt(a_text, [&](std::string_view a_piece) { text += a_piece; });
        a_text = text;
    }
    return PdfrasFormatHexString(a_text);
}

void PdfrasFile::Finish()
{
    if (m_protection.IsOn()) {
        WriteObject(PDFRAS_OBJECT_ENCRYPTION, m_protection.dictionary);
    }
    if (m_signature != nullptr) {
        WriteSignature();
    } else {
        Write(CreateTrailer(m_length));
    }
}

// Returns the end of the file: the cross-reference table and the trailer. a_tableOffset is the
// offset of the table.
std::string PdfrasFile::CreateTrailer(size_t a_tableOffset) const
{
    std::string end =
        PdfrasFormat("xref\n0 %d\n0000000000 65535 f \n", static_cast<int>(m_offsets.size()));
    for (size_t i = 1; i < m_offsets.size(); ++i) {
        end += PdfrasFormat(m_offsets[i] == 0 ? "%010zu 65535 f \n" : "%010zu 00000 n \n",
                            m_offsets[i]);
    }
    const std::string id = PdfrasFormatHexString(PdfrasCreateRandomBytes(16));
    end += PdfrasFormat("trailer\n<< /Size %d /Root %d 0 R /Info %d 0 R /ID [%s %s]",
                        static_cast<int>(m_offsets.size()), PDFRAS_OBJECT_CATALOG,
                        PDFRAS_OBJECT_INFO, id.c_str(), id.c_str());
    if (m_protection.IsOn()) {
        end += PdfrasFormat(" /Encrypt %d 0 R", PDFRAS_OBJECT_ENCRYPTION);
    }
    return end + PdfrasFormat(" >>\nstartxref\n%zu\n%%%%EOF\n", a_tableOffset);
}

static std::string FormatCurrentTime()
{
    char text[32];
    const time_t seconds = time(nullptr);
    tm parts{};
    strftime(text, sizeof text, "D:%Y%m%d%H%M%SZ", gmtime_r(&seconds, &parts));
    return text;
}

// Writes the signature object and the end of the file. The signature covers everything except its
// own place in the file, so the end of the file is created before the signature.
void PdfrasFile::WriteSignature()
{
    // Usually enough for a signature with the signer's certificates.
    constexpr size_t signatureBytes = 16384;
    constexpr size_t holeBytes = 2 * signatureBytes + 2;
    constexpr size_t rangeBytes = 60; // padded to a fixed size, because later offsets depend on it
    constexpr std::string_view contents = " /Contents ";

    m_offsets[PDFRAS_OBJECT_SIGNATURE] = m_length;
    const PdfrasSignature& signature = *m_signature;
    const std::string head = PdfrasFormat(
        "%d 0 obj\n<< /Type /Sig /Filter /Adobe.PPKLite /SubFilter /adbe.pkcs7.detached /M %s "
        "/Name %s /Reason %s /Location %s /ContactInfo %s",
        PDFRAS_OBJECT_SIGNATURE, EncryptAndFormatString(FormatCurrentTime()).c_str(),
        EncryptAndFormatString(signature.name).c_str(),
        EncryptAndFormatString(signature.reason).c_str(),
        EncryptAndFormatString(signature.location).c_str(),
        EncryptAndFormatString(signature.contact).c_str());
    const size_t hole = m_length + head.size() + rangeBytes + contents.size();
    std::string behind = " >>\nendobj\n";
    behind += CreateTrailer(hole + holeBytes + behind.size());
    std::string range =
        PdfrasFormat(" /ByteRange [0 %zu %zu %zu]", hole, hole + holeBytes, behind.size());
    range.resize(rangeBytes, ' ');
    Write(head + range + std::string(contents));

    m_signature->Add(behind);
    std::string bytes = m_signature->Finish();
    PdfrasThrowUnless(bytes.size() <= signatureBytes,
                      "the signer's certificates need too much room");
    bytes.resize(signatureBytes);
    WriteWithoutSigning(PdfrasFormatHexString(bytes));
    WriteWithoutSigning(behind);
}
