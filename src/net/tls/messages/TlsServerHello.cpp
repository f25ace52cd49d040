/*
 * Reads a server's first answer to our ClientHello, and the EncryptedExtensions of TLS 1.3, and
 * refuses what doesn't fit the offer. parse splits the body into fields and hands the extension
 * block to parseExtensions, which checks each extension against the offer before parseExtension
 * stores it. checkChoices judges the stored values, so it has to follow a parse that succeeded.
 * Errors travel back as a TlsAlert, with kNone for success; sending it is left to the caller. The
 * byte fields point into the message, which must outlive them.
 */
#include "net/tls/messages/TlsServerHello.h"

#include "core/log/LogContextExitor.h"
#include "net/tls/TlsCipherSuites.h"

// SHA-256 of "HelloRetryRequest".
static const unsigned char kRetryRandom[kTlsRandomSize] = {
    0xCF, 0x21, 0xAD, 0x74, 0xE5, 0x9A, 0x61, 0x11, 0xBE, 0x1D, 0x8C, 0x02, 0x1E, 0x65, 0xB8, 0x91,
    0xC2, 0xA2, 0x11, 0x16, 0x7A, 0xBB, 0x8C, 0x5E, 0x07, 0x9E, 0x09, 0xE2, 0xC8, 0xA8, 0x33, 0x9C};

static TlsAlert illegal(const char* error, LogBase& log) { return tlsRefusal(TlsAlert::kIllegalParameter, error, log); }

static TlsAlert malformed(const char* error, LogBase& log) { return tlsRefusal(TlsAlert::kDecodeError, error, log); }

static TlsAlert notOffered(unsigned int type, LogBase& log) {
    log.LogError("The server sent an extension that was not offered.");
    log.LogDataUint32("extensionType", type);
    return TlsAlert::kUnsupportedExtension;
}

// The data is exactly two bytes with a value of at least 64: 00 40 passes, 00 3F is an illegal
// parameter and a third byte is a decoding error. The limit is stored before it is checked, so it
// counts only when the result is kNone.
static TlsAlert parseRecordSizeLimit(TlsBytes data, unsigned int& limit, LogBase& log) {
    constexpr unsigned int kLeast = 64;
    TlsReader reader(data);
    limit = reader.number(2);
    const char* const error = "Invalid record_size_limit extension.";
    if (!reader.isComplete()) return malformed(error, log);
    return limit >= kLeast ? TlsAlert::kNone : illegal(error, log);
}

// A HelloRetryRequest names just a group, while a ServerHello also brings the key. After 00 1D the
// first is complete, but the second still needs a two-byte length and that many bytes. So
// isHelloRetryRequest must be set before the extensions are read.
static TlsAlert processKeyShareExtension(TlsServerHello& hello, TlsBytes data, LogBase& log) {
    TlsReader reader(data);
    hello.keyShareGroup = reader.number(2);
    if (!hello.isHelloRetryRequest) hello.keyShare = reader.field(2);
    if (!reader.isComplete()) return malformed("Invalid key_share extension", log);
    if (TlsClientOffer::offersGroup(hello.keyShareGroup)) return TlsAlert::kNone;
    log.LogHex("serverRequestedKeyShareGroup", hello.keyShareGroup);
    return illegal("Unexpected key_share group", log);
}

static TlsAlert parseExtension(TlsServerHello& hello, unsigned int type, TlsBytes data, LogBase& log) {
    TlsReader reader(data);
    switch (type) {
        case kExtKeyShare:
            return processKeyShareExtension(hello, data, log);
        case kExtRenegotiationInfo:
            return hello.renegotiationInfo.parse(data, log);
        case kExtRecordSizeLimit:
            return parseRecordSizeLimit(data, hello.recordSizeLimit, log);
        case kExtStatusRequest:
            hello.hasStatusRequest = true;
            break;
        case kExtExtendedMasterSecret:
            hello.hasExtendedMasterSecret = true;
            break;
        case kExtCookie:
            hello.cookie = reader.field(2);
            if (!reader.isComplete() || hello.cookie.empty()) return malformed("Invalid cookie extension.", log);
            break;
        case kExtSupportedVersions:
            hello.hasSupportedVersions = true;
            // TLS 1.3 keeps the number of TLS 1.2 in the fixed field and gives its own here, so
            // another number in either place is refused. Changing the version can't upset a second
            // pass, as forEachTlsExtension stops repeated extensions.
            if (hello.version != kTls12 || reader.number(2) != kTls13 || !reader.isComplete()) {
                return illegal("Invalid supported_versions extension.", log);
            }
            hello.version = kTls13;
            break;
        default:
            break;
    }
    return TlsAlert::kNone;
}

static TlsAlert parseExtensions(TlsServerHello& hello, TlsBytes block, const TlsClientOffer& offer, LogBase& log) {
    bool hasNew = false, hasOld = false;
    const TlsAlert alert = forEachTlsExtension(
        block, "Specific ServerHello extension length too long.", log, [&](unsigned int type, TlsBytes data) {
            if (log.m_verboseTls) logHelloExtension(type, data.size, log);
            // The server may bring a cookie unasked, but only in a HelloRetryRequest, so the kind
            // of message decides there and not the offer.
            const bool mayCome = type == kExtCookie ? hello.isHelloRetryRequest : offer.hasExtension(type);
            if (!mayCome) return notOffered(type, log);
            if (type == kExtSupportedVersions || type == kExtKeyShare || type == kExtCookie) {
                hasNew = true;
            } else {
                hasOld = true;
            }
            return parseExtension(hello, type, data, log);
        });
    // supported_versions may come after the others, so whether they fit the version is known only
    // at the end. With it, key_share and cookie are welcome and renegotiation_info is not; without
    // it the reverse holds.
    if (alert == TlsAlert::kNone && (hello.hasSupportedVersions ? hasOld : hasNew)) {
        return illegal("The ServerHello has an extension of another TLS version.", log);
    }
    return alert;
}

TlsAlert TlsServerHello::parse(TlsBytes body, const TlsClientOffer& offer, LogBase& log) {
    LogContextExitor context(log, "processServerHello");
    if (body.empty()) return malformed("Zero-length ServerHello", log);
    TlsReader reader(body);
    version = reader.number(2);
    random = reader.bytes(kTlsRandomSize);
    if (!reader.ok()) return malformed("ServerHello too short (1).", log);
    if (reader.atEnd()) return malformed("ServerHello too short (2).", log);
    // A HelloRetryRequest has the form of a ServerHello and is told apart by its fixed random. To
    // an offer without TLS 1.3 that random means nothing special.
    isHelloRetryRequest = offer.offersTls13() && random.equals({kRetryRandom, sizeof kRetryRandom});
    sessionId = reader.field(1);
    if (!reader.ok()) return malformed("ServerHello too short (3).", log);
    if (sessionId.size > kTlsMostOfASessionId) return malformed("Invalid session id in the ServerHello.", log);
    cipherSuiteId = reader.number(2);
    compressionMethod = reader.number(1);
    if (!reader.ok()) return malformed("ServerHello too short (4).", log);
    // Hellos of older versions may end here, without even the length of an extension block. A
    // HelloRetryRequest that does so is refused in checkChoices, as it lacks supported_versions.
    if (reader.atEnd()) return TlsAlert::kNone;

    const TlsBytes extensions = reader.field(2);
    if (!reader.ok()) return malformed("ServerHello extensions length too long.", log);
    if (!reader.atEnd()) return malformed("ServerHello too long.", log);
    return parseExtensions(*this, extensions, offer, log);
}

// A server that could do better than the hello that reached it ends its random so, which its signature covers.
static bool showsDowngrade(const TlsServerHello& hello, const TlsClientOffer& offer) {
    // These are the last 8 of the 32 bytes that parse has made sure of. After DOWNGRD comes 1 if
    // the server settled for TLS 1.2 though it knows 1.3, and 0 if it settled for less than 1.2.
    // An offer of 1.3 refuses both; an offer that ends at 1.2 refuses just 0, as 1 speaks of a
    // version that it didn't ask for.
    const unsigned char* marker = hello.random.data + kTlsRandomSize - 8;
    if (hello.version == kTls13 || memcmp(marker, "DOWNGRD", 7) != 0) return false;
    if (offer.offersTls13()) return marker[7] <= 1;
    return offer.version == kTls12 && marker[7] == 0;
}

TlsAlert TlsServerHello::checkChoices(const TlsClientOffer& offer, LogBase& log) const {
    if ((version == kTls13 || isHelloRetryRequest) && !hasSupportedVersions) {
        return illegal("The server chose TLS 1.3 without supported_versions.", log);
    }
    if (showsDowngrade(*this, offer)) return illegal("The server supports a higher TLS version than it chose.", log);
    const TlsCipherSuite* suite = findCipherSuite(cipherSuiteId);
    // The offered list can cover several versions, so a suite from it must also fit the version
    // that the server chose.
    if (!suite || !tlsListHas(offer.cipherSuites, cipherSuiteId) || !suite->fitsVersion(version)) {
        log.LogError(suite ? "The server chose a cipher suite that was not offered for this TLS version."
                           : "Did not find cipher suite!");
        log.LogHex("cipherSuiteId", cipherSuiteId);
        return TlsAlert::kIllegalParameter;
    }
    if (compressionMethod != 0) return illegal("The server chose a compression method that was not offered.", log);
    // Under TLS 1.3 the server echoes our session id, so a different one can't be an answer to our
    // hello. In older versions it may choose its own.
    if (version != kTls13 || sessionId.equals(offer.sessionId)) return TlsAlert::kNone;
    return illegal("Invalid session id in the ServerHello.", log);
}

TlsAlert processEncryptedExtensions(TlsBytes body, const TlsClientOffer& offer, unsigned int& recordSizeLimit,
                                    LogBase& log) {
    LogContextExitor context(log, "processEncryptedExtensions");
    const char* const incomplete = "Incomplete EncrytpedExtensions handshake message.";
    if (body.size < 2) return tlsRefusal(TlsAlert::kDecodeError, "Invalid EncrytpedExtensions handshake message.", log);
    TlsReader reader(body);
    const TlsBytes block = reader.field(2);
    if (!reader.isComplete()) return tlsRefusal(TlsAlert::kDecodeError, incomplete, log);
    // The offer is asked first, which decides the alert: a type that we didn't send is an
    // unsupported extension, while key_share, when we offered it, is an illegal parameter because
    // it belongs in the ServerHello.
    return forEachTlsExtension(block, incomplete, log, [&](unsigned int type, TlsBytes data) {
        if (!offer.hasExtension(type)) return notOffered(type, log);
        if (type == kExtRecordSizeLimit) return parseRecordSizeLimit(data, recordSizeLimit, log);
        if (type == kExtServerName || type == kExtSupportedGroups || type == kExtAlpn) return TlsAlert::kNone;
        return illegal("An extension is out of place in EncryptedExtensions.", log);
    });
}
