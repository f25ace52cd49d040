#pragma once

#include "core/base/RefCountedObject.h"
#include "core/buffers/DataBuffer.h"
#include "core/containers/ExtPtrArray.h"
#include "core/strings/XString.h"
#include "core/text/_zvCharset.h"
#include "mime/entity/EntitySource.h"

class Certificate;

// What is true of a whole e-mail. Every node of its tree has a reference, so that a node may outlive the tree.
//
// A new one has a count of 0; a RefCountedObjectOwner keeps it until the first node does. Threads: as the tree.
class _zvEmailCommon : public RefCountedObject {
  public:
    _zvEmailCommon() {
        m_signerCerts.m_ownsObjects = m_encryptedByCerts.m_ownsObjects = m_encryptCerts.m_ownsObjects = true;
    }
    ~_zvEmailCommon() override { setSigningCert(nullptr); }
    static _zvEmailCommon* createNewObject();  // null when memory is short

    bool copyFrom(const _zvEmailCommon& other);  // false when memory is short
    void setSigningCert(Certificate* cert);      // shares it
    Certificate* getSigningCert() const { return m_signingCert; }

    _zvCharset m_charset;  // in which texts are written; none until a text or the application decides
    XString m_preferredCharset;
    int m_idOnServer = -1;
    bool m_overwriteExisting = true;  // of saved attachments
    // A plain text without related items, or beside a style sheet, was to give way. HTML takes its own along when it is
    // removed, as if it still stood beside that text.
    bool m_hadPlainText = false;

    // ---- What loading has found ----
    bool m_allSignaturesValid = false;  // and one of them covers the whole message
    bool m_allDataDecrypted = false;    // and there was something to decrypt
    int m_numSigned = 0;                // layers
    int m_numEncrypted = 0;
    ExtPtrArray m_signerCerts;  // CertificateHolders, as in the other lists
    ExtPtrArray m_encryptedByCerts;
    EntitySource::Ptr m_received;  // of a message with signed or encrypted parts, until its content is changed

    // ---- What sending is to do ----
    bool m_sendSigned = false;
    bool m_sendEncrypted = false;
    ExtPtrArray m_encryptCerts;

    uint64_t m_numChanges = 0;  // to headers and to the tree's shape: tells whether a list of parts is still good

  private:
    Certificate* m_signingCert = nullptr;
};
