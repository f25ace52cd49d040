/*
 * Builds the ClientHello that we send as a client and takes apart the one that our server
 * receives. On the way out, hasExtension() decides from the fields of the offer which extensions
 * go in, writeExtensionData() fills each of them, and padding comes last. On the way in, parse()
 * checks the fixed fields in wire order, returns at the first malformed one, and then hands each
 * extension to parseExtension(). chooseCurve() and chooseDhGroup() work on what parse() stored, so
 * they mean nothing before it has succeeded.
 */
#include "net/tls/messages/TlsClientHello.h"

#include "core/log/LogContextExitor.h"
#include "net/tls/keys/TlsSignatureScheme.h"
#include "net/tls/TlsCipherSuites.h"

// ---- Ours ----

// In the order in which they are written.
static const TlsExtension kOurExtensions[] = {kExtSupportedVersions,
                                              kExtSignatureAlgorithms,
                                              kExtKeyShare,
                                              kExtSupportedGroups,
                                              kExtServerName,
                                              kExtExtendedMasterSecret,
                                              kExtRenegotiationInfo,
                                              kExtPointFormats,
                                              kExtAlpn,
                                              kExtStatusRequest,
                                              kExtPskModes,
                                              kExtRecordSizeLimit,
                                              kExtCookie};

bool TlsClientOffer::offersGroup(unsigned int group) {
    // Must name the same groups as the supported_groups extension below, or we would refuse a
    // group that we offered or accept one that we did not.
    return group == kX25519 || group == kSecp256r1 || group == kSecp384r1 || group == kSecp521r1;
}

// A new extension needs a case here and a place in kOurExtensions, or it is not sent. It also
// needs a case in writeExtensionData() unless its data is empty.
bool TlsClientOffer::hasExtension(unsigned int type) const {
    switch (type) {
        case kExtSupportedVersions:
        case kExtKeyShare:
        case kExtPskModes:
            return offersTls13();
        case kExtSignatureAlgorithms:
            return version >= kTls12;
        case kExtSupportedGroups:
            // TLS 1.3 needs the list even without elliptic-curve cipher suites, because the group
            // of the key share has to be in it.
            return withEcExtensions || offersTls13();
        case kExtPointFormats:
            return withEcExtensions;
        case kExtServerName:
            return !serverName.empty();
        case kExtAlpn:
            return !alpnProtocol.empty();
        case kExtStatusRequest:
            return !offersTls13();
        case kExtCookie:
            return !cookie.empty();
        case kExtExtendedMasterSecret:
        case kExtRenegotiationInfo:
        case kExtRecordSizeLimit:
            return true;
        default:
            return false;
    }
}

static void writeExtensionData(const TlsClientOffer& offer, TlsExtension type, TlsWriter& w) {
    constexpr unsigned int kHostName = 0, kUncompressed = 0, kOcsp = 1, kPskWithKeyAgreement = 1;
    switch (type) {
        case kExtSupportedVersions:
            return w.nested(1, [&] {
                // With TLS 1.2 as the lowest version this writes 0x0304, 0x0303. The second bound
                // ends the loop when lowestVersion is below TLS 1.0; with a lowestVersion of 0,
                // the first alone would stay true forever, as v is unsigned.
                for (unsigned int v = kTls13; v >= offer.lowestVersion && v >= kTls10; --v) w.number(2, v);
            });
        case kExtSignatureAlgorithms:
            return TlsSignatureScheme::writeOffer(w);
        case kExtKeyShare:
            // A list with a single share. The group must be the one that the share was made in,
            // since the server computes with both.
            return w.nested(2, [&] {
                w.number(2, offer.keyShareGroup);
                w.field(2, offer.keyShare);
            });
        case kExtSupportedGroups:
            return w.list(2, 2, {kX25519, kSecp256r1, kSecp384r1, kSecp521r1});
        case kExtServerName:
            return w.nested(2, [&] {
                w.number(1, kHostName);
                w.field(2, offer.serverName);
            });
        case kExtRenegotiationInfo:
            // Empty data becomes a single zero byte, which is what a first handshake has to send.
            return w.field(1, offer.renegotiationData);
        case kExtPointFormats:
            return w.list(1, 1, {kUncompressed});
        case kExtAlpn:
            // A list of one protocol: "h2" is written as 0, 3, 2, 'h', '2'.
            return w.nested(2, [&] { w.field(1, offer.alpnProtocol); });
        case kExtStatusRequest:
            w.number(1, kOcsp);
            return w.zeros(4);  // no responders, no extensions
        case kExtPskModes:
            return w.list(1, 1, {kPskWithKeyAgreement});
        case kExtRecordSizeLimit:
            // In TLS 1.3 the limit also counts the byte for the content type, hence one more than
            // the content.
            return w.number(2, kTlsMostContent + 1);
        case kExtCookie:
            return w.field(2, offer.cookie);
        // The extended_master_secret extension ends up here: its presence says everything, and it
        // has no data.
        default:
            return;
    }
}

bool TlsClientOffer::buildClientHelloMessage(DataBuffer& out) const {
    // Some load balancers hang on a hello of 256 to 511 bytes.
    constexpr unsigned int kPaddedSize = 512, kExtensionHeader = 4;
    TlsWriter w(out);
    // `out` may hold other bytes already, and the padding must count only this message.
    const unsigned int start = w.size();
    w.message(TlsMessage::kClientHello, [&] {
        w.number(2, version);
        w.bytes(random);
        w.field(1, sessionId);
        w.field(2, cipherSuites);
        // Only the null compression method, the one that TLS 1.3 allows.
        w.list(1, 1, {0});
        w.nested(2, [&] {
            for (TlsExtension type : kOurExtensions) {
                if (hasExtension(type)) w.extension(type, [&] { writeExtensionData(*this, type, w); });
            }
            // Padding has to be the last extension, as its size depends on all that stands before
            // it. With 300 bytes so far, size is 304 and 208 zeros follow: 300 + 4 + 208 = 512.
            const unsigned int size = w.size() - start + kExtensionHeader;
            if (size <= kPaddedSize) w.extension(kExtPadding, [&] { w.zeros(kPaddedSize - size); });
        });
    });
    return w.ok();
}

// ---- The peer's ----

// What TLS 1.2 has for a client that names none: SHA-1 with RSA and with ECDSA.
TlsBytes TlsClientHello::schemesWithoutExtension() {
    // The codes 0x0201 and 0x0203 in wire form, so that TlsSignatureScheme::choose() can read them
    // like a list from a client.
    static const unsigned char kCodes[] = {2, 1, 2, 3};
    return {kCodes, sizeof kCodes};
}

// A list of two-byte codes that is all of the extension.
static TlsAlert parseCodes(TlsBytes data, TlsBytes& codes, const char* error, LogBase& log) {
    TlsReader reader(data);
    codes = reader.field(2);
    // The bytes 0, 4, 4, 1, 2, 1 are sound and give two codes. An odd or zero length is refused,
    // and so are bytes after the list. `codes` is set even then, so only the alert tells whether
    // to use it.
    const bool isSound = reader.isComplete() && !codes.empty() && codes.size % 2 == 0;
    return isSound ? TlsAlert::kNone : tlsRefusal(TlsAlert::kDecodeError, error, log);
}

// Only looked at: there is one certificate, whatever the name.
static TlsAlert checkServerNames(TlsBytes data, LogBase& log) {
    constexpr unsigned int kHostName = 0;
    TlsReader reader(data);
    TlsReader names(reader.field(2));
    // An empty list is malformed too: there must be at least one name.
    bool isSound = reader.isComplete() && !names.atEnd(), hasHostName = false;
    while (isSound && !names.atEnd()) {
        const bool isHostName = names.number(1) == kHostName;
        // Two host names are well formed but forbidden, hence a different alert. Names of other
        // types may repeat.
        if (isHostName && hasHostName)
            return tlsRefusal(TlsAlert::kIllegalParameter, "The server_name extension has two host names.", log);
        hasHostName |= isHostName;
        isSound = !names.field(2).empty() && names.ok();
    }
    return isSound ? TlsAlert::kNone : tlsRefusal(TlsAlert::kDecodeError, "Invalid server_name extension.", log);
}

static TlsAlert parseExtension(TlsClientHello& hello, unsigned int type, TlsBytes data, LogBase& log) {
    if (log.m_verboseLogging) logHelloExtension(type, data.size, log);
    switch (type) {
        case kExtServerName:
            return checkServerNames(data, log);
        case kExtRenegotiationInfo:
            return hello.renegotiationInfo.parse(data, log);
        case kExtSignatureAlgorithms:
            return parseCodes(data, hello.signatureSchemes, "Invalid signature_algorithms extension.", log);
        case kExtSupportedGroups:
            // Tells a client without the extension from one that sent it, which an empty `groups`
            // alone could not.
            hello.hasGroups = true;
            return parseCodes(data, hello.groups, "Invalid supported_groups extension.", log);
        case kExtPointFormats:
            hello.hasPointFormats = true;
            return TlsAlert::kNone;
        default:
            // Unknown extensions must be passed over and not refused, or newer clients could not
            // connect.
            return TlsAlert::kNone;
    }
}

TlsAlert TlsClientHello::parse(TlsBytes body, LogBase& log) {
    LogContextExitor context(log, "processClientHello");
    auto malformed = [&log](const char* error) { return tlsRefusal(TlsAlert::kDecodeError, error, log); };
    if (body.empty()) return malformed("Zero-length ClientHello");
    TlsReader reader(body);
    version = reader.number(2);
    random = reader.bytes(kTlsRandomSize);
    if (!reader.ok()) return malformed("ClientHello too short (1).");
    // At least the length of the session id has to follow the random bytes.
    if (reader.atEnd()) return malformed("ClientHello too short (2).");
    const TlsBytes session = reader.field(1);  // which we never resume
    if (!reader.ok()) return malformed("ClientHello too short (3).");
    if (session.size > kTlsMostOfASessionId) return malformed("The session id in the ClientHello is too long.");
    if (reader.rest().size < 2) return malformed("ClientHello too short (4).");
    cipherSuites = reader.field(2);
    if (!reader.ok()) return malformed("ClientHello too short (5).");
    if (cipherSuites.empty()) return malformed("The ClientHello has no cipher suites.");
    if (cipherSuites.size % 2) return malformed("ClientHello cipher suites have an odd length.");
    if (log.m_verboseTls) logCipherSuites(cipherSuites, log);
    // Not a real cipher suite but a signal: a client can show this way that it supports secure
    // renegotiation without sending the extension.
    hasScsv = tlsListHas(cipherSuites, kEmptyRenegotiationInfoScsv);
    if (hasScsv) log.LogInfo("Client sent TLS_EMPTY_RENEGOTIATION_INFO_SCSV");
    compressionMethods = reader.field(1);
    if (!reader.ok()) return malformed("ClientHello too short (6).");
    if (compressionMethods.empty()) return malformed("The ClientHello has no compression methods.");
    // A hello may end here, since extensions are optional before TLS 1.3. The schemes and groups
    // are then not set by this call.
    if (reader.atEnd()) return TlsAlert::kNone;

    const TlsBytes extensions = reader.field(2);
    if (!reader.ok()) return malformed("ClientHello extensions length too long.");
    if (!reader.atEnd()) return malformed("ClientHello too long.");
    return forEachTlsExtension(
        extensions, "Specific ClientHello extension length too long.", log,
        [&](unsigned int type, TlsBytes data) { return parseExtension(*this, type, data, log); });
}

unsigned int TlsClientHello::chooseCurve() const {
    // Our order decides, not the client's: one that takes both P-384 and P-256 gets P-256.
    for (unsigned int curve : {kSecp256r1, kSecp384r1, kSecp521r1, kSecp256k1}) {
        if (takesGroup(curve)) return curve;
    }
    return kNoTlsGroup;
}

// A client that lists no such group at all takes any (RFC 7919).
unsigned int TlsClientHello::chooseDhGroup() const {
    // Must come before the loop, which would count kFfdhe2048 itself as a reason to refuse.
    if (hasGroups && tlsListHas(groups, kFfdhe2048)) return kFfdhe2048;
    for (TlsReader reader(groups); !reader.atEnd();) {
        // The finite-field groups share the high byte 1. A client that lists only 0x0101 knows
        // such groups but not ours, so there is no DH with it. X25519, 0x001D, has the high byte 0
        // and doesn't count.
        if (reader.number(2) >> 8 == kFfdhe2048 >> 8) return kNoTlsGroup;
    }
    return kModp2048;
}
