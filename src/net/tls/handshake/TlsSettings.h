#pragma once

#include "core/base/ClsRef.h"
#include "core/strings/XString.h"
#include "net/tls/TlsVersionWindow.h"
#include "pki/cert/SharedCertChain.h"
#include "pki/store/SystemCerts.h"

class _clsTls;
class _zvPublicKey;

// What a handshake goes by. The connection keeps it for renegotiations, which may come when the options are gone.
struct TlsSettings {
    void copyFromTlsOptions(const _clsTls& options);
    // The name that a client sends: the host; where that is no name, the options' SniHostname.
    void chooseServerName(const StringBuffer& host, const _clsTls& options, const LogBase& log);
    bool verifyRsaKeySize(const _zvPublicKey& key, LogBase& log) const;  // true for other keys

    const TlsVersionWindow* versions = &TlsVersionWindow::ofProtocolCode(0);
    StringBuffer allowedCiphers;
    StringBuffer alpnProtocol;
    XString pinSet;
    unsigned int minRsaKeyBits = 1024;
    bool requiresSecureRenegotiation = false;
    bool quietServerHello = false;
    ClsRef<SystemCerts> repository;

    bool allowsTls13 = true;
    StringBuffer serverName;
    bool serverNameIsOfOptions = false;
    ClsRef<SharedCertChain> ownChain;
};
