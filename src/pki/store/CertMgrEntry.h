#pragma once

#include "core/strings/StringBuffer.h"
#include "pki/store/CertMgr.h"

// One certificate of a vault. It is inflated and parsed when it is first needed.
struct CertMgr::Entry : NonRefCountedObj {
    ~Entry() override;
    ZelvaneX509* x509(LogBase& log);  // null when the element doesn't hold a certificate
    bool hasPrivateKey() const { return encryptedKey.getSize() != 0; }

    ClsXml* element = nullptr;      // one reference, which keeps its document alive
    ZelvaneX509* parsed = nullptr;  // one reference
    StringBuffer encryptedKey;
    Entry* nextWithVaultKey = nullptr;  // issuers without a common name all have the same
    bool inDocument = true;             // not only in one that a load has replaced
};

struct CertMgr::Link : NonRefCountedObj {
    Entry* entry = nullptr;
};
