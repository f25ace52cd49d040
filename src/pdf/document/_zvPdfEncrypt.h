#pragma once

#include "core/strings/StringBuffer.h"
#include "pdf/syntax/_zvPdfDict.h"

// The standard security handler (ISO 32000, 7.6): it finds a document's key from a password, decrypts what is read and
// encrypts what is added. It has revisions 2 to 4 (RC4, AES-128) and 6 (AES-256). Permissions aren't enforced.
class _zvPdfEncrypt : public NonRefCountedObj {
  public:
    enum Use { kStrings, kStreams };

    _zvPdfEncrypt();
    void clear();  // all but the passwords

    // False only for a dictionary without a filter. With a wrong password it stays inactive, and passes all bytes on.
    bool load(_zvPdf& doc, const _zvPdfDict& dict, LogBase& log);
    // Not when only attachments are encrypted.
    bool isLocked() const {
        return m_isEncrypted && !m_active && (m_methods[kStrings] != kIdentity || m_methods[kStreams] != kIdentity);
    }
    bool coversStream(const _zvPdfDict& stream) const;

    // ---- With the key of one object. They append. ----
    bool pdfDecrypt(PdfId id, Use use, PdfText in, DataBuffer& out, LogBase& log) const;
    bool pdfEncrypt(PdfId id, Use use, PdfText in, DataBuffer& out, LogBase& log) const;
    // A token with each of its strings treated so, but for the /Contents of a signature.
    bool decryptStrings(PdfId id, PdfText token, DataBuffer& out, LogBase& log) const;
    bool encryptStrings(PdfId id, PdfText token, DataBuffer& out, LogBase& log) const;

    StringBuffer m_userPassword, m_ownerPassword;  // UTF-8; they count from the next load on
    bool m_active = false;                         // the key is proven

  private:
    class KeyFinder;
    enum Method { kIdentity, kRc4, kAes };

    void makeObjectKey(PdfId id, Method method, DataBuffer& key) const;
    template <class Treat>
    bool treatStrings(PdfText token, DataBuffer& out, Treat treat, LogBase& log) const;

    bool m_isEncrypted = false;
    bool m_encryptMetadata = true;
    uint32_t m_r = 0;                              // the revision
    Method m_methods[2] = {kIdentity, kIdentity};  // by use
    DataBuffer m_fileKey;
};
