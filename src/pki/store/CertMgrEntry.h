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
    // The next one with the same serial number and the same common name of the issuer, or without such a name. Not
    // owned.
    Entry* nextWithVaultKey = nullptr;
    bool inDocument = true;  // false once a load has replaced the document that it is in
};

// What the hash map of the vault has for a key: it owns its values, but not the entries.
struct CertMgr::Link : NonRefCountedObj {
    Entry* entry = nullptr;
};
