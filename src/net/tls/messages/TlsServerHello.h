#pragma once

#include "net/tls/messages/TlsClientHello.h"

struct TlsCipherSuite;

// A ServerHello or a HelloRetryRequest that we received. It points into the message.
struct TlsServerHello {
    // Refuses extensions that the offer didn't have, or that don't belong to the version.
    TlsAlert parse(TlsBytes body, const TlsClientOffer& offer, LogBase& log);
    // For a version that is acceptable: whether the rest was offered and fits it, and no better version was taken from
    // us on the way.
    TlsAlert checkChoices(const TlsClientOffer& offer, LogBase& log) const;

    unsigned int version = 0;  // that of supported_versions, if any
    TlsBytes random;
    TlsBytes sessionId;
    unsigned int cipherSuiteId = 0;
    unsigned int compressionMethod = 0;
    bool isHelloRetryRequest = false;
    bool hasExtendedMasterSecret = false;
    bool hasStatusRequest = false;
    TlsRenegotiationInfo renegotiationInfo;
    unsigned int recordSizeLimit = 0;  // 0: none
    bool hasSupportedVersions = false;
    unsigned int keyShareGroup = kNoTlsGroup;
    TlsBytes keyShare;
    TlsBytes cookie;
};

// Of what a TLS 1.3 server says there, only its limit is of use; 0 is none.
TlsAlert processEncryptedExtensions(TlsBytes body, const TlsClientOffer& offer, unsigned int& recordSizeLimit,
                                    LogBase& log);
