/*
 * Keeps the table of known cipher suites and turns the text of the allowed ciphers into an offer
 * for a client or a choice for a server. Both go through forEachAllowed(), which calls a visitor
 * for the suites that the text permits, in the order of preference. That order is the table's own,
 * or that of the items when the text is a list. The visitors then filter by version, key and peer.
 * The text is split anew at each use, so no parsed state is kept between calls.
 */
#include "net/tls/TlsCipherSuites.h"

#include "core/containers/ExtPtrArraySb.h"
#include "core/log/LogContextExitor.h"
#include "core/strings/StringBuffer.h"
#include "crypto/cipher/_zvCrypt.h"
#include "crypto/hash/HashState.h"
#include "publickey/_zvPublicKey.h"

namespace {

using S = TlsCipherSuite;
// One constant covers both AES key sizes, so a cipher is only told apart together with its key
// length: AES-128 is kAes with 16, AES-256 is kAes with 32.
constexpr int kAes = _zvCrypt::kAes, kChaCha = _zvCrypt::kChaCha, kDes = _zvCrypt::kDes, k3Des = _zvCrypt::kTripleDes,
              kRc4 = _zvCrypt::kArc4;

// The order is a client's offer and a server's preference. Peers know our hello by it, with 0xC02B twice.
// clang-format off
const TlsCipherSuite kSuites[] = {
    {0x1301, "TLS_AES_128_GCM_SHA256", S::kTls13Only, kAes, 16, S::kGcm, nullptr, &kSha256},
    {0x1303, "TLS_CHACHA20_POLY1305_SHA256", S::kTls13Only, kChaCha, 32, S::kChaChaPoly, nullptr, &kSha256},
    {0x1302, "TLS_AES_256_GCM_SHA384", S::kTls13Only, kAes, 32, S::kGcm, nullptr, &kSha384},
    {0xC02B, "TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256", S::kEcdheEcdsa, kAes, 16, S::kGcm, nullptr, &kSha256},
    {0xCCA8, "TLS_ECDHE_RSA_WITH_CHACHA20_POLY1305_SHA256",
     S::kEcdheRsa, kChaCha, 32, S::kChaChaPoly, nullptr, &kSha256},
    {0xCCA9, "TLS_ECDHE_ECDSA_WITH_CHACHA20_POLY1305_SHA256",
     S::kEcdheEcdsa, kChaCha, 32, S::kChaChaPoly, nullptr, &kSha256},
    {0xCCAA, "TLS_DHE_RSA_WITH_CHACHA20_POLY1305_SHA256", S::kDheRsa, kChaCha, 32, S::kChaChaPoly, nullptr, &kSha256},
    {0xC013, "TLS_ECDHE_RSA_WITH_AES_128_CBC_SHA", S::kEcdheRsa, kAes, 16, S::kCbc, &kSha1, &kSha256},
    {0x0033, "TLS_DHE_RSA_WITH_AES_128_CBC_SHA", S::kDheRsa, kAes, 16, S::kCbc, &kSha1, &kSha256},
    {0x002F, "TLS_RSA_WITH_AES_128_CBC_SHA", S::kRsa, kAes, 16, S::kCbc, &kSha1, &kSha256},
    {0xC014, "TLS_ECDHE_RSA_WITH_AES_256_CBC_SHA", S::kEcdheRsa, kAes, 32, S::kCbc, &kSha1, &kSha256},
    {0x0039, "TLS_DHE_RSA_WITH_AES_256_CBC_SHA", S::kDheRsa, kAes, 32, S::kCbc, &kSha1, &kSha256},
    {0x0035, "TLS_RSA_WITH_AES_256_CBC_SHA", S::kRsa, kAes, 32, S::kCbc, &kSha1, &kSha256},
    {0xC027, "TLS_ECDHE_RSA_WITH_AES_128_CBC_SHA256", S::kEcdheRsa, kAes, 16, S::kCbc, &kSha256, &kSha256},
    {0x0067, "TLS_DHE_RSA_WITH_AES_128_CBC_SHA256", S::kDheRsa, kAes, 16, S::kCbc, &kSha256, &kSha256},
    {0x003C, "TLS_RSA_WITH_AES_128_CBC_SHA256", S::kRsa, kAes, 16, S::kCbc, &kSha256, &kSha256},
    {0x006B, "TLS_DHE_RSA_WITH_AES_256_CBC_SHA256", S::kDheRsa, kAes, 32, S::kCbc, &kSha256, &kSha256},
    {0x003D, "TLS_RSA_WITH_AES_256_CBC_SHA256", S::kRsa, kAes, 32, S::kCbc, &kSha256, &kSha256},
    {0xC028, "TLS_ECDHE_RSA_WITH_AES_256_CBC_SHA384", S::kEcdheRsa, kAes, 32, S::kCbc, &kSha384, &kSha384},
    {0xC02F, "TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256", S::kEcdheRsa, kAes, 16, S::kGcm, nullptr, &kSha256},
    {0x009E, "TLS_DHE_RSA_WITH_AES_128_GCM_SHA256", S::kDheRsa, kAes, 16, S::kGcm, nullptr, &kSha256},
    {0x009C, "TLS_RSA_WITH_AES_128_GCM_SHA256", S::kRsa, kAes, 16, S::kGcm, nullptr, &kSha256},
    {0xC030, "TLS_ECDHE_RSA_WITH_AES_256_GCM_SHA384", S::kEcdheRsa, kAes, 32, S::kGcm, nullptr, &kSha384},
    {0x009F, "TLS_DHE_RSA_WITH_AES_256_GCM_SHA384", S::kDheRsa, kAes, 32, S::kGcm, nullptr, &kSha384},
    {0x009D, "TLS_RSA_WITH_AES_256_GCM_SHA384", S::kRsa, kAes, 32, S::kGcm, nullptr, &kSha384},
    {0xC02B, "TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256", S::kEcdheEcdsa, kAes, 16, S::kGcm, nullptr, &kSha256},
    {0xC009, "TLS_ECDHE_ECDSA_WITH_AES_128_CBC_SHA", S::kEcdheEcdsa, kAes, 16, S::kCbc, &kSha1, &kSha256},
    {0xC023, "TLS_ECDHE_ECDSA_WITH_AES_128_CBC_SHA256", S::kEcdheEcdsa, kAes, 16, S::kCbc, &kSha256, &kSha256},
    {0xC00A, "TLS_ECDHE_ECDSA_WITH_AES_256_CBC_SHA", S::kEcdheEcdsa, kAes, 32, S::kCbc, &kSha1, &kSha256},
    {0xC024, "TLS_ECDHE_ECDSA_WITH_AES_256_CBC_SHA384", S::kEcdheEcdsa, kAes, 32, S::kCbc, &kSha384, &kSha384},
    {0xC02C, "TLS_ECDHE_ECDSA_WITH_AES_256_GCM_SHA384", S::kEcdheEcdsa, kAes, 32, S::kGcm, nullptr, &kSha384},
    {0xC012, "TLS_ECDHE_RSA_WITH_3DES_EDE_CBC_SHA", S::kEcdheRsa, k3Des, 24, S::kCbc, &kSha1, &kSha256},
    {0x0016, "TLS_DHE_RSA_WITH_3DES_EDE_CBC_SHA", S::kDheRsa, k3Des, 24, S::kCbc, &kSha1, &kSha256},
    {0x000A, "TLS_RSA_WITH_3DES_EDE_CBC_SHA", S::kRsa, k3Des, 24, S::kCbc, &kSha1, &kSha256},
    {0xC011, "TLS_ECDHE_RSA_WITH_RC4_128_SHA", S::kEcdheRsa, kRc4, 16, S::kStream, &kSha1, &kSha256},
    {0x0005, "TLS_RSA_WITH_RC4_128_SHA", S::kRsa, kRc4, 16, S::kStream, &kSha1, &kSha256},
    {0x0004, "TLS_RSA_WITH_RC4_128_MD5", S::kRsa, kRc4, 16, S::kStream, &kMd5, &kSha256},
    {0x0015, "TLS_DHE_RSA_WITH_DES_CBC_SHA", S::kDheRsa, kDes, 8, S::kCbc, &kSha1, &kSha256},
    {0x0009, "TLS_RSA_WITH_DES_CBC_SHA", S::kRsa, kDes, 8, S::kCbc, &kSha1, &kSha256},
};
// clang-format on

// A keyword of a list stands for the suites of one cipher, in the order of its lines here.
struct CipherKeyword {
    // Must be in upper case, since the items it is compared with have been converted and the
    // comparison is exact.
    const char* word;
    int cipher;
    // In bytes, and matched together with the cipher.
    unsigned int keyLength;
};
// A word may stand on several lines, and each adds its suites in turn. "AES" thus gives the suites
// with 32-byte keys first and then those with 16.
const CipherKeyword kKeywords[] = {{"RC4", kRc4, 16},       {"ARC4", kRc4, 16},       {"ARCFOUR", kRc4, 16},
                                   {"3DES-CBC", k3Des, 24}, {"3DES", k3Des, 24},      {"AES128-CBC", kAes, 16},
                                   {"AES128", kAes, 16},    {"AES256-CBC", kAes, 32}, {"AES256", kAes, 32},
                                   {"AES", kAes, 32},       {"AES", kAes, 16}};

// These demand something of the peer, and name no suite.
bool isRequirement(const StringBuffer& item) {
    // The items come from splitList() in upper case, so "rsa2048" in the setting matches here too.
    return item.equals("RSA512") || item.equals("RSA1024") || item.equals("RSA2048") ||
           item.equals("SECURE-RENEGOTIATION");
}

bool isWord(const char* text, const char* word) {
    StringBuffer trimmed(text);
    trimmed.trim2();
    return trimmed.equalsIgnoreCase(word);
}

// In upper case, without the requirements.
void splitList(const char* text, ExtPtrArraySb& items) {
    StringBuffer list(text);
    list.toUpperCase();
    // The array frees its items when it goes out of scope in the caller.
    items.m_ownsObjects = true;
    list.splitAndTrim(items, ',', false, false);
    // Runs from the back, so that a removal doesn't shift the items still to be looked at. A
    // removed item no longer belongs to the array and has to be deleted here.
    for (int i = items.getSize(); i-- > 0;) {
        if (!items.sbAt(i)->getSize() || isRequirement(*items.sbAt(i))) ZelvaneObject::deleteObject(items.removeAt(i));
    }
}

template <class Visitor>
void forEachOfItem(const StringBuffer& item, Visitor& visit, LogBase& log) {
    // An item can be the word GCM, the full name of a suite or a keyword. The visitor may get the
    // same suite more than once, from overlapping items or from the repeated table line, and has
    // to cope with that.
    const bool isGcm = item.equals("GCM");
    // Whatever begins with TLS_ passes as the name of a suite, so a name that the table lacks adds
    // nothing and isn't logged.
    bool isKnown = isGcm || item.beginsWith("TLS_");
    for (const S& suite : kSuites) {
        if (isGcm ? suite.mode == S::kGcm : item.equals(suite.name)) visit(suite);
    }
    for (const CipherKeyword& keyword : kKeywords) {
        if (!item.equals(keyword.word)) continue;
        isKnown = true;
        for (const S& suite : kSuites) {
            if (suite.cipher == keyword.cipher && suite.keyLength == keyword.keyLength) visit(suite);
        }
    }
    if (!isKnown) log.LogDataSb("unrecognizedAllowedCipher", item);
}

bool isSwitchedOff(const S& suite, const LogBase& log) {
    return (suite.mode == S::kGcm && log.hasOption("TLS_NO_GCM")) ||
           (suite.keyExchange == S::kDheRsa && log.hasOption("TLS_NO_DHE")) ||
           (suite.isEcdhe() && log.hasOption("TLS_NO_ECDHE"));
}

}  // namespace

bool TlsCipherSuite::isWeak() const { return isBroken() || cipher == k3Des; }

// Leaves these out of the default set. A list can still bring them in, since forEachOfItem()
// doesn't ask for this.
bool TlsCipherSuite::isBroken() const { return cipher == kDes || cipher == kRc4; }

bool TlsCipherSuite::fitsVersion(unsigned int version) const {
    // A TLS 1.3 suite and version 1.3 go only with each other, so one without the other is refused
    // here.
    if (keyExchange == kTls13Only || version == kTls13) return keyExchange == kTls13Only && version == kTls13;
    // Below TLS 1.2 only suites with a SHA-1 or MD5 MAC remain. At TLS 1.1, 0xC013 fits, while
    // 0xC027 with its SHA-256 MAC and 0xC02F with none don't.
    return version == kTls12 || macHash == &kSha1 || macHash == &kMd5;
}

int TlsCipherSuite::certificateKeyType() const {
    // RSA key exchange and both kinds signed with RSA need an RSA certificate, and only ECDSA
    // needs an elliptic curve key.
    return keyExchange == kEcdheEcdsa ? _zvPublicKey::kEcc : _zvPublicKey::kRsa;
}

unsigned int TlsCipherSuite::macLength() const { return macHash ? macHash->digestSize : 0; }

// Besides AES, the CBC suites of the table use DES or triple DES, both with blocks of 8 bytes.
unsigned int TlsCipherSuite::blockSize() const { return mode != kCbc ? 0 : cipher == kAes ? 16 : 8; }

// GCM takes 4 bytes of its 12-byte nonce from the key block, and the rest comes with each record.
// CBC takes a whole block, 16 bytes for AES, and the stream mode gets 0 through blockSize().
unsigned int TlsCipherSuite::fixedIvLength() const { return mode == kGcm ? 4 : mode == kChaChaPoly ? 12 : blockSize(); }

const TlsCipherSuite* findCipherSuite(unsigned int id) {
    // The first match wins. The id that stands twice has equal lines, so it doesn't matter which
    // is found. The pointer leads into the static table, and nobody has to free it.
    for (const S& suite : kSuites) {
        if (suite.id == id) return &suite;
    }
    return nullptr;
}

// Requirements alone, such as "rsa2048", leave all suites allowed.
bool TlsSuitePolicy::isList() const {
    // These words choose a built-in set, which forEachAllowed() then takes from the table.
    if (isWord(m_text, "") || isWord(m_text, "all") || isWord(m_text, "best-practices")) return false;
    ExtPtrArraySb items;
    splitList(m_text, items);
    return items.getSize() > 0;
}

template <class Visitor>
void TlsSuitePolicy::forEachAllowed(Visitor visit) const {
    // Here the order of the items decides: "AES256,AES128" visits the suites with 32-byte keys
    // before those with 16, wherever they stand in the table.
    if (isList()) {
        if (m_log.m_verboseLogging) m_log.LogData("allowedTlsCiphers", m_text);
        ExtPtrArraySb items;
        splitList(m_text, items);
        for (int i = 0; i < items.getSize(); ++i) forEachOfItem(*items.sbAt(i), visit, m_log);
        return;
    }
    const bool strongOnly = isWord(m_text, "best-practices");
    if (m_log.m_verboseTls) {
        m_log.LogInfo(strongOnly ? "Using best-practices for TLS cipher suites."
                                 : "Allowing all default SSL/TLS cipher suites.");
    }
    for (const S& suite : kSuites) {
        // The default set keeps triple DES, and best-practices drops it along with DES and RC4.
        if (!(strongOnly ? suite.isWeak() : suite.isBroken())) visit(suite);
    }
}

void TlsSuitePolicy::buildOffer(unsigned int helloVersion, DataBuffer& ids) const {
    const bool listed = isList();
    forEachAllowed([&](const S& suite) {
        // The switches and the check for repeats apply to a list only. Without one the table goes
        // out as it stands, so 0xC02B is offered twice.
        if (listed && (isSwitchedOff(suite, m_log) || tlsListHas(ids, suite.id))) return;
        // From TLS 1.2 on nothing is held back for its version, so one hello can carry suites of
        // both 1.2 and 1.3, which fitsVersion() alone would never allow together. An older hello
        // gets only what fits it.
        const bool fits = helloVersion >= kTls12 || suite.fitsVersion(helloVersion);
        if (m_log.m_verboseTls) m_log.LogData(fits ? "cipherSuite" : "skip_requiresTls12", suite.name);
        if (fits) ids.appendUint16_be(suite.id);
    });
}

// Follows buildOffer(), where the option has no effect without a list.
bool TlsSuitePolicy::offersEcdhe() const { return !m_log.hasOption("TLS_NO_ECDHE") || !isList(); }

const TlsCipherSuite* TlsSuitePolicy::pickCipherSuite(TlsBytes offered, const ServerMeans& means) const {
    const S* chosen = nullptr;
    forEachAllowed([&](const S& suite) {
        // The visitor can't stop the walk, so once a suite is chosen the remaining ones are passed
        // over. This keeps the first match, which is our favourite and not the client's.
        if (chosen || !suite.fitsVersion(means.version) || suite.certificateKeyType() != means.keyType) return;
        const bool works =
            suite.keyExchange == S::kRsa || (means.canSign && (suite.isEcdhe() ? means.hasCurve : means.hasDhGroup));
        if (works && tlsListHas(offered, suite.id)) chosen = &suite;
    });
    if (chosen && m_log.m_verboseTls) m_log.LogData("chosenCipherSuite", chosen->name);
    return chosen;
}

void logCipherSuites(TlsBytes offered, LogBase& log) {
    LogContextExitor context(log, "clientHelloCipherSuites");
    for (TlsReader reader(offered); !reader.atEnd();) {
        const unsigned int id = reader.number(2);
        // This id isn't in the table, so the lookup below finds nothing for it and it is logged
        // once. Other unknown ids leave no trace in the log.
        if (id == kEmptyRenegotiationInfoScsv) log.LogData("cipherSuite", "TLS_EMPTY_RENEGOTIATION_INFO_SCSV");
        if (const S* suite = findCipherSuite(id)) log.LogData("cipherSuite", suite->name);
    }
}
