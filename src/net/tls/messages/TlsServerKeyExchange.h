#pragma once

#include "net/tls/keys/TlsSignatureScheme.h"

// The server's half of a key agreement, signed. It points into the message.
struct TlsServerKeyExchange {
    static constexpr unsigned int kNamedCurve = 3;  // the only way to give a curve

    TlsAlert parse(TlsBytes body, bool isEcdhe, unsigned int version, LogBase& log);

    unsigned int curve = kNoTlsGroup;  // ECDHE
    TlsBytes p, g;                     // DHE
    TlsBytes publicValue;
    TlsBytes signedParameters;  // all of these, as they were sent
    TlsSignature signature;
};
