#pragma once

#include "net/tls/messages/TlsExtensions.h"

// The ClientHello that we send. The second one, after a HelloRetryRequest, is built from the same object.
struct TlsClientOffer {
    bool buildClientHelloMessage(DataBuffer& out) const;  // appends it with its header
    bool offersTls13() const { return keyShareGroup != kNoTlsGroup; }
    bool hasExtension(unsigned int type) const;
    static bool offersGroup(unsigned int group);

    unsigned int version = kTls12;
    unsigned int lowestVersion = kSsl30;
    DataBuffer random;
    DataBuffer sessionId;
    DataBuffer cipherSuites;
    bool withEcExtensions = true;
    TlsBytes serverName;
    TlsBytes alpnProtocol;
    TlsBytes renegotiationData;  // our Finished of the handshake before
    unsigned int keyShareGroup = kNoTlsGroup;
    TlsBytes keyShare;
    DataBuffer cookie;
};

// A ClientHello that we received. It points into the message.
struct TlsClientHello {
    TlsAlert parse(TlsBytes body, LogBase& log);
    // Our favourites among the client's groups; kNoTlsGroup when there is none.
    unsigned int chooseCurve() const;
    unsigned int chooseDhGroup() const;
    bool takesGroup(unsigned int group) const { return !hasGroups || tlsListHas(groups, group); }

    unsigned int version = 0;
    TlsBytes random;
    TlsBytes cipherSuites;
    TlsBytes compressionMethods;
    bool hasScsv = false;
    TlsRenegotiationInfo renegotiationInfo;
    bool hasPointFormats = false;
    bool hasGroups = false;
    TlsBytes groups;
    TlsBytes signatureSchemes = schemesWithoutExtension();

  private:
    static TlsBytes schemesWithoutExtension();
};
