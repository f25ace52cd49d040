#pragma once

#include "core/containers/ExtPtrArraySb.h"

// The options and the results of removing the S/MIME layers of a tree.
//
// A signature counts as valid when it fits the content and the certificate that came with it. Nothing here says that
// the certificate is trusted, or the sender's.
class UnwrapInfo {
  public:
    UnwrapInfo() { m_signerCerts.m_ownsObjects = m_signingTimes.m_ownsObjects = m_recipientCerts.m_ownsObjects = true; }
    virtual ~UnwrapInfo() = default;

    void resetResults() {  // but for the lists
        m_anyLayer = m_rootSigned = false;
        m_allSigsValid = m_allDecrypted = true;
        m_numSigned = m_numEncrypted = 0;
    }
    void clearLists() {  // for another message
        m_signerCerts.removeAllObjects();
        m_signingTimes.removeAllObjects();
        m_recipientCerts.removeAllObjects();
        m_keyWork = 0;
    }

    // ---- Options ----
    bool m_stopAtMixed = true;     // the parts of multipart/mixed aren't searched for layers
    bool m_skipEnveloped = false;  // encrypted layers stay as they are
    bool m_skipSigned = false;     // so do opaque signed ones

    // ---- Results ----
    bool m_anyLayer = false;
    // The whole was signed, be it inside its envelope; not just a part, beside which anybody can put his own.
    bool m_rootSigned = false;
    bool m_allSigsValid = true;  // also when there was none
    bool m_allDecrypted = true;  // likewise
    int m_numSigned = 0;         // layers that were met, whatever came of them
    int m_numEncrypted = 0;
    ExtPtrArray m_signerCerts;     // CertificateHolders, in the order met
    ExtPtrArraySb m_signingTimes;  // one for each of them; empty when the signature has none
    ExtPtrArray m_recipientCerts;  // CertificateHolders, whose keys have decrypted
    uint64_t m_keyWork = 0;        // that the message's signatures have cost, in all calls: there is a limit
};
