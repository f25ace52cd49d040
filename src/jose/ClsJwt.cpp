/*
 * Makes, verifies and reads compact tokens, which are three base64url parts joined by dots. Making
 * goes through prepare, which has jsonToDb check and encode header and claims into a Draft; a MAC
 * or signature over the draft's input then completes the token. Verifying goes through receive,
 * which splits the token into a Received and reads its alg, and then through the check for a
 * secret or for a key. Header and claims are parsed into the same m_json, so whatever is needed
 * from the header must be copied out before the claims are loaded.
 */
#include "jose/ClsJwt.h"

#include <algorithm>
#include <cctype>

#include "core/base/MethodCall.h"
#include "core/log/LogNull.h"
#include "core/platform/Psdk.h"
#include "crypto/hash/_zvHash.h"
#include "jose/JoseText.h"
#include "jose/SigningInput.h"
#include "json/_zvJsonDoc.h"
#include "json/ClsJsonObject.h"
#include "json/JsonSyntax.h"
#include "pki/keys/ClsPrivateKey.h"
#include "pki/keys/ClsPublicKey.h"
#include "publickey/curve25519/_zvEd25519Key.h"
#include "publickey/curve25519/_zvSignEd25519.h"

using namespace jose;

// A token before it is signed.
struct ClsJwt::Draft {
    StringBuffer header, claims;  // encoded
    StringBuffer alg;             // in lower case

    // Takes views of the two buffers, so both must be complete before this is called, and prepare
    // must have succeeded.
    SigningInput input() const { return {viewOf(header), viewOf(claims)}; }

    // Encodes only the signature, since the other two parts are encoded already. The text grows in
    // a local buffer, so `out` is touched only after all the appends have succeeded.
    bool write(const DataBuffer& signature, XString& out) const {
        StringBuffer token;
        return token.append(header) && token.appendChar('.') && token.append(claims) && token.appendChar('.') &&
               appendEncoded(signature, token) && out.takeFromUtf8Sb(token);
    }
};

// A token taken apart by receive. `input` is built from slices of the caller's token, while
// signedText is a copy of the same stretch, header and claims with their dot, for the Ed25519
// check and the log.
struct ClsJwt::Received {
    SigningInput input;
    StringBuffer signedText;
    DataBuffer signature;
    StringBuffer alg;  // in lower case
};

namespace {

constexpr char kEmptySecret[] = "The secret is empty, and with that anybody could sign.";

// Gives the algorithm only if its kind suits what the caller holds: "hs256" gives null for a
// caller with a key, and "rs256" gives null for one with a secret. So a token's header can't
// choose that a key is used as a secret.
const SignatureAlgorithm* algorithmOf(const StringBuffer& alg, bool isForSecret) {
    const SignatureAlgorithm* const found = SignatureAlgorithm::find(alg, SignatureAlgorithm::kJwt);
    return found && (found->scheme == Scheme::kHmac) == isForSecret ? found : nullptr;
}

// Some issuers write such names as the URIs of XML signatures.
int hashNamedIn(const StringBuffer& alg) {
    // readAlg has lowered the text, so a name ending in "rsa-sha256" matches here. "rs256" doesn't
    // contain "sha256" and ends as idNone.
    if (alg.containsSubstring("sha256")) return _zvHash::idSha256;
    if (alg.containsSubstring("sha384")) return _zvHash::idSha384;
    return alg.containsSubstring("sha512") ? _zvHash::idSha512 : _zvHash::idNone;
}

bool refuseSecretAlg(const StringBuffer& alg, LogBase& log) {
    failWithName(log, alg.getString(), "alg for a secret", "HS256, HS384 and HS512");
    log.LogDataSb("invalidAlg", alg);
    return false;
}

// Also called by CreateJwtPk itself, when prepare failed before it had an alg.
bool failWithoutKeyAlg(const StringBuffer& alg, LogBase& log) {
    log.LogError("The alg in the JOSE header must be for ECC or RSA");
    log.LogDataSb("invalidAlg", alg);
    return false;
}

bool refuseKeyAlg(const StringBuffer& alg, LogBase& log) {
    failWithName(log, alg.getString(), "alg for a key", "RS256 and ES256, and the same with 384 and 512");
    return failWithoutKeyAlg(alg, log);
}

// Normalises the name, so that later lookups and comparisons needn't care about case or blanks: "
// RS256 " becomes "rs256". A name of blanks alone comes out empty, which is why receive tests the
// size as well.
bool readAlg(ClsJsonObject* header, StringBuffer& alg) {
    if (!readParam(header, "alg", alg)) return false;
    alg.trim2();
    alg.toLowerCase();
    return true;
}

// Tells a misspelt algorithm from JSON: "HS257" is a word, but anything with a brace or quote
// isn't. Empty text isn't one either.
bool isWord(const StringBuffer& text) {
    // The parameter is unsigned because isalnum is undefined for negative values, which bytes of
    // UTF-8 can have as plain char.
    return text.getSize() > 0 && std::all_of(text.getString(), text.getString() + text.getSize(),
                                             [](unsigned char c) { return isalnum(c) || c == '-' || c == '_'; });
}

// Lowers a copy for the lookup, so prepare still puts the caller's own spelling into the header.
bool isShorthand(const StringBuffer& header) {
    StringBuffer name(header);
    name.toLowerCase();
    return SignatureAlgorithm::find(name, SignatureAlgorithm::kJwt);
}

// The verifying function gets bare pointers to signature and key, without their sizes, so both are
// tested before the call. Ed25519 takes the whole message and not a hash of it, hence the text
// itself is passed.
bool verifyEd25519(const _zvEd25519Key& key, const StringBuffer& text, const DataBuffer& signature, LogBase& log) {
    if (key.isEmpty()) return failWith(log, "No Ed25519 key available.");
    if (signature.getSize() != 64) return failWith(log, "Ed25519 signature should be 64 bytes.");
    const auto* message = reinterpret_cast<const unsigned char*>(text.getString());
    return _zvSignEd25519::ed25519_verify_signature(signature.getData2(), message, text.getSize(),
                                                    key.m_public.getData2()) ||
           failWith(log, "Ed25519 signature does not match.");
}

// Callers put texts of several lines into claims. In JSON, their line ends and tabs are escaped.
StringBuffer withEscapedLineEnds(const StringBuffer& json) {
    // Follows the quotes to know whether a character stands inside a string. Only there are raw
    // control characters escaped; between members a line end is lawful white space and stays as it
    // is.
    StringBuffer out;
    bool isInText = false, isEscaped = false;
    for (const char c : viewOf(json)) {
        // Without the cast, bytes of UTF-8 above 0x7F could be negative and would count as control
        // characters.
        if (isInText && !isEscaped && static_cast<unsigned char>(c) < ' ') {
            StringBuffer letter;
            letter.appendChar(c);
            letter.jsonEscape();
            out.append(letter);
            continue;
        }
        out.appendChar(c);
        if (c == '"' && !isEscaped) isInText = !isInText;
        // A backslash escapes just the next character. After two of them the flag is off again, so
        // a quote that follows ends the string, while a quote after a single one doesn't.
        isEscaped = c == '\\' && !isEscaped;
    }
    return out;
}

// The parser takes commas too many or too few, and passes over what it can't read, such as a name without quotes.
bool differInCommasOnly(const StringBuffer& a, const StringBuffer& b) {
    // Drops commas and blanks from both texts and compares what remains. {"a":1,} and {"a":1}
    // leave the same, so the extra comma is forgiven. If the parser lost the a of {a:1,"b":2}, the
    // remainders differ and jsonToDb refuses the text.
    const auto rest = [](const StringBuffer& json) {
        StringBuffer out;
        for (const char c : viewOf(json))
            if (!strchr(", \t\r\n", c)) out.appendChar(c);
        return out;
    };
    return rest(a).equals(rest(b).getString());
}

}  // namespace

ClsJwt::ClsJwt() = default;
ClsJwt::~ClsJwt() = default;
ClsJwt* ClsJwt::createNewCls() { return new (std::nothrow) ClsJwt; }

// The object is created at first use and then used again, so nothing that points into an earlier
// document may be kept across this call.
bool ClsJwt::loadJson(DataBuffer& text) {
    if (!m_json) m_json.reset(ClsJsonObject::createNewCls());
    return m_json && m_json->loadJson(text, m_log);
}

// ---- Making ----

// `alg` is given for the header.
bool ClsJwt::jsonToDb(const StringBuffer& text, StringBuffer* alg, StringBuffer& encoded) {
    LogContextExitor context(m_log, "jsonToDb");
    DataBuffer bytes;
    // Claims without AutoCompact aren't parsed at all; they are encoded byte for byte, once the
    // syntax test below has passed them.
    if ((alg || m_autoCompact) && !(bytes.append(text) && loadJson(bytes))) return false;
    bool isCorrected = false;
    if (alg) {
        if (m_log.m_verboseLogging) m_log.LogDataSb("joseHeader", text);
        if (!readAlg(m_json.get(), *alg))
            return failWith(m_log, "Did not find alg.",
                            "The header names no alg. It is JSON such as {\"alg\":\"HS256\"}, or HS256 for short.");
        m_log.LogDataSb("jwtSignatureAlg", *alg);
        // A true result makes the line below write from m_json and not from the text, so the
        // corrected name reaches the token even without AutoCompact.
        isCorrected = SignatureAlgorithm::correctName(*m_json);
    }
    StringBuffer written;
    if (!(m_autoCompact || isCorrected ? m_json->emitToSb(written, m_log) : written.append(text))) return false;
    // What gets encoded must be strict JSON, and the caller's text must be so too, or differ from
    // it by commas and blanks alone. If nothing was parsed, both texts are the same and the first
    // test decides.
    if (!isStrictJson(written.getString()) || !(isStrictJson(text.getString()) || differInCommasOnly(text, written)))
        return failWith(m_log, "This is no valid JSON, and some of it would be missing in the token.");
    bytes.borrowData(written.getString(), written.getSize());
    return appendEncoded(bytes, encoded);
}

// Header first, then claims, as both may pass through m_json; the alg is kept in the draft by
// then. The shorthand HS256 grows into a header with alg and typ, and another single word is
// refused here with a list of names rather than as broken JSON.
bool ClsJwt::prepare(const XString& header, const XString& claims, Draft& draft) {
    StringBuffer expanded;
    if (isShorthand(header.getUtf8Sb())) {
        expanded.append3("{\"alg\":\"", header.getUtf8(), "\",\"typ\":\"JWT\"}");
    } else if (isWord(header.getUtf8Sb())) {
        return failWithName(m_log, header.getUtf8(), "algorithm for tokens",
                            "HS256, RS256 and ES256, and the same with 384 and 512");
    }
    if (!jsonToDb(expanded.getSize() ? expanded : header.getUtf8Sb(), &draft.alg, draft.header)) return false;
    const std::string_view text = trimmed(claims.getUtf8Sb());
    // With AutoCompact the claims must be JSON. Without it, text that begins with something other
    // than a brace is encoded as it stands, and empty claims still go to jsonToDb to be judged
    // there.
    if (m_autoCompact || text.empty() || text.front() == '{')
        return jsonToDb(withEscapedLineEnds(claims.getUtf8Sb()), nullptr, draft.claims);
    // Another token, as nested ones have it.
    DataBuffer bytes;
    bytes.borrowData(claims.getUtf8(), claims.getSizeUtf8());
    return appendEncoded(bytes, draft.claims);
}

// The secret's UTF-8 bytes are the HMAC key. No hexadecimal reading is tried here as in verifyMac,
// so a secret written in hexadecimal signs with its letters.
bool ClsJwt::CreateJwt(const XString& header, const XString& claims, const XString& password, XString& out) {
    MethodCall call(*this, "CreateJwt");
    // Cleared first, so that each failure below leaves it empty. For that reason it must not be
    // the same object as an input.
    out.clear();
    DataBuffer key, mac;
    key.borrowData(secret(password).getUtf8(), password.getSizeUtf8());
    if (key.empty()) return failWith(m_log, kEmptySecret);
    Draft draft;
    if (!prepare(header, claims, draft)) return false;
    const SignatureAlgorithm* const algorithm = algorithmOf(draft.alg, true);
    if (!algorithm) return refuseSecretAlg(draft.alg, m_log);
    return draft.input().mac(key, algorithm->hashId, mac) && draft.write(mac, out);
}

bool ClsJwt::CreateJwtPk(const XString& header, const XString& claims, const ClsPrivateKey& privateKey, XString& out) {
    MethodCall call(*this, "CreateJwtPk");
    out.clear();
    m_log.LogDataX("joseHeader", header);
    m_log.LogDataSize("claims", claims.getSizeUtf8());
    Draft draft;
    // False in both cases, since failWithoutKeyAlg returns false. The expression only adds its
    // message when no alg was read.
    if (!prepare(header, claims, draft)) return draft.alg.getSize() == 0 && failWithoutKeyAlg(draft.alg, m_log);
    const SignatureAlgorithm* const algorithm = algorithmOf(draft.alg, false);
    if (!algorithm) return refuseKeyAlg(draft.alg, m_log);

    _zvPublicKey key;
    if (!privateKey.toPrivateKey(key)) return false;
    if (!key.isRsa() && !key.isEcc()) return failWith(m_log, "Private key is not RSA or ECC.");
    DataBuffer signature;
    return draft.input().sign(key, *algorithm, signature, m_log) && draft.write(signature, out);
}

// ---- Verifying ----

bool ClsJwt::receive(const XString& token, Received& received) {
    // Blanks around the token are dropped, as a line end often comes along when one is pasted or
    // read from a file.
    const std::string_view text = trimmed(token.getUtf8Sb());
    std::string_view parts[3];
    if (!splitAtDots(text, parts, 3)) {
        m_log.LogDataSize("invalidJwt", token.getSizeUtf8());  // some other token, perhaps
        return failWith(m_log, "Failed to parse JWT: it has three parts, with dots between them.");
    }
    // Whoever has the signature has the credential, so that stays out of the log.
    if (!appendText(text.substr(0, text.rfind('.')), received.signedText)) return false;
    // This text runs up to the last dot: "aa.bb.cc" gives "aa.bb". splitAtDots has made sure that
    // the dot is there.
    m_log.LogDataSb("jwt", received.signedText);
    if (!decode(parts[2], received.signature))
        return failWith(m_log, "Failed to base64url decode.",
                        "Failed to parse JWT: the signature isn't in base64url, so it has been changed.");
    // The parts are kept as they arrived and not encoded anew, because the signature covers those
    // very characters.
    received.input = {parts[0], parts[1]};

    DataBuffer header;
    if (!decode(parts[0], header))
        return failWith(m_log, "Failed to parse JWT for JOSE header",
                        "The header isn't in base64url: the text is no JWT, or has more in front, as \"Bearer\".");
    // The alg is copied out of m_json here, so later steps don't depend on that object. A header
    // with "crit" fails even if its signature would hold.
    if (loadJson(header) && readAlg(m_json.get(), received.alg) && received.alg.getSize())
        return demandsNothing(m_json.get(), m_log);
    return failWith(m_log, "Failed to get alg from JOSE header: the text is no JWT.");
}

// Tries the secret as written, then the bytes it stands for if it reads as hexadecimal: "0x6b6579"
// is first a key of eight characters, then one of the three bytes 6b 65 79. The alg must be an
// HMAC before either is tried.
bool ClsJwt::verifyMac(const Received& token, const XString& password) {
    const SignatureAlgorithm* const algorithm = algorithmOf(token.alg, true);
    if (!algorithm) return refuseSecretAlg(token.alg, m_log);
    const int hashId = algorithm->hashId;
    if (password.isEmpty()) return failWith(m_log, kEmptySecret);
    DataBuffer key;
    key.borrowData(password.getUtf8(), password.getSizeUtf8());
    if (token.input.hasMac(key, hashId, token.signature)) return true;

    // Some issuers sign with the bytes that a secret in hexadecimal stands for.
    StringBuffer hex;
    // Set before the secret is copied in, so that the buffer holds it under this setting from the
    // start.
    hex.setSecureBuf(true);
    hex.append(password.getUtf8Sb());
    hex.trim2();
    if (hex.beginsWith("0x")) hex.removeChunk(0, 2);
    SecretBytes decoded;
    if (hex.isHexidecimal() && hex.hexStringToBinary(decoded) && token.input.hasMac(decoded, hashId, token.signature))
        return true;
    m_log.LogDataSb("signedString", token.signedText);
    return failWith(m_log, "JWT signature verification failed.");
}

bool ClsJwt::verifySignature(const Received& token, const ClsPublicKey& publicKey) {
    const bool isEdDsa = token.alg.equals("eddsa");
    // For names that the table lacks: one with "sha256" in it is taken as RSA with SHA-256.
    // "eddsa" gets no hash, since Ed25519 needs none chosen, and so the test below has to let it
    // pass.
    const SignatureAlgorithm other{"", isEdDsa ? Scheme::kEcdsa : Scheme::kRsa, hashNamedIn(token.alg), nullptr, 0};
    const SignatureAlgorithm* const known = algorithmOf(token.alg, false);
    const SignatureAlgorithm& algorithm = known ? *known : other;
    // A token with HS256 ends here: algorithmOf gives null for a key, and the name contains no
    // hash that hashNamedIn knows.
    if (!algorithm.hashId && !isEdDsa) return refuseKeyAlg(token.alg, m_log);

    _zvPublicKey key;
    if (!publicKey.copyTo(key, m_log) || key.isEmpty()) return failWith(m_log, "Public key is empty.");
    if (key.isDsa()) return failWith(m_log, "Public key is not RSA, ECDSA, or EdDSA.");
    if (!algorithm.fits(key, m_log)) return false;
    // From here the key's kind decides: an Ed25519 key leaves by this line. An "eddsa" token with
    // another key must stop at the next one, since its entry has no hash for the general check.
    if (key.isEd25519()) return verifyEd25519(*key.getEd25519Key_careful(), token.signedText, token.signature, m_log);
    if (isEdDsa) return failWith(m_log, "No Ed25519 key available.");
    // The result is a status and not a bool, so it is compared with kValid; each other outcome is
    // a refusal.
    return token.input.verify(key, algorithm, token.signature, m_log) == kValid;
}

bool ClsJwt::VerifyJwt(const XString& token, const XString& password) {
    MethodCall call(*this, "VerifyJwt");
    secret(password);
    Received received;
    // receive fills the fields that verifyMac reads, so the order matters, and && keeps a
    // half-filled Received away from it.
    return call.ends(receive(token, received) && verifyMac(received, password));
}

bool ClsJwt::VerifyJwtPk(const XString& token, const ClsPublicKey& key) {
    MethodCall call(*this, "VerifyJwtPk");
    Received received;
    return call.ends(receive(token, received) && verifySignature(received, key));
}

// ---- Reading ----

bool ClsJwt::decodePart(const XString& token, int part, DataBuffer& out) {
    // `part` is 0 for the header and 1 for the claims; it is used as an index untested and must
    // stay below 3. The decoding is the lenient one, so text that can be read here may still fail
    // in the Verify members.
    std::string_view parts[3];
    if (!splitAtDots(viewOf(token.getUtf8Sb()), parts, 3))
        return failWith(m_log, "Failed to split JWT.  The number of parts was incorrect.  (Expected 3 parts)");
    return decodeAny(parts[part], out) || failWith(m_log, "Failed to base64url decode.");
}

// Parses nothing, so it also returns claims that are no JSON, such as a nested token.
bool ClsJwt::getPart(const char* method, const XString& token, int part, XString& out) {
    MethodCall call(*this, method);
    out.clear();
    DataBuffer text;
    return decodePart(token, part, text) && out.takeFromUtf8Db(text);
}

// False for a claim that is no number. Leaves the default when the claims haven't this one.
bool ClsJwt::readDate(const char* claim, int64_t& seconds) {
    LogNull quiet;  // none of them must be there
    if (!m_json->hasMember(claim, quiet)) return true;
    StringBuffer text;
    readParam(m_json.get(), claim, text);
    if (!_zvJsonDoc::isNumber(text)) {
        m_log.LogDataSb(claim, text);
        return failWith(m_log, "This time is no number.");
    }
    // Clamped before the cast, because converting a double outside the range of int64_t is
    // undefined. 1e30 becomes 1e18, well below the limit of about 9.2e18. A fraction is cut off.
    constexpr double kFar = 1e18;
    seconds = static_cast<int64_t>(std::clamp(text.doubleValue(), -kFar, kFar));
    if (m_log.m_verboseLogging) m_log.LogDataInt64(claim, seconds);
    return true;
}

bool ClsJwt::IsTimeValid(const XString& token, int leeway) {
    MethodCall call(*this, "IsTimeValid");
    const bool verbose = m_log.m_verboseLogging;
    const int64_t now = Psdk::getCurrentUnixTime();
    if (verbose) {
        m_log.LogDataInt64("currentTime", now);
        m_log.LogDataLong("leeway", leeway);
    }
    DataBuffer claims;
    if (!decodePart(token, 1, claims)) return failWith(m_log, "Failed to decode/parse claims JSON from JWT");
    if (!loadJson(claims)) return false;
    // These defaults stand for claims that are absent: no exp never expires, and no nbf is valid
    // from the beginning.
    int64_t end = INT64_MAX, begin = INT64_MIN;
    StringBuffer given;
    readParam(m_json.get(), "nbf", given);
    given.trim2();
    // An nbf that is blank or null counts as absent. exp has no such exception: if it is there, it
    // must be a number.
    const bool hasBegin = given.getSize() > 0 && !given.equals("null");
    if (!readDate("exp", end) || (hasBegin && !readDate("nbf", begin))) return false;
    // Both limits are inclusive. With now at 1000 and a leeway of 60, an exp of 940 passes and 939
    // fails; an nbf of 1060 passes and 1061 fails.
    if (end < now - leeway) return failWith(m_log, "JWT is expired.");
    if (now + leeway < begin) return failWith(m_log, "Current system time (with leeway) is before the nbf time.");
    return call.ends(true);
}

int ClsJwt::GenNumericDate(int secondsFromNow) {
    MethodCall call(*this, "GenNumericDate");
    // Capped before the narrowing: a sum of 2,147,486,600 is returned as 2,147,483,647 instead of
    // turning negative. A negative argument gives a time in the past.
    return static_cast<int>(std::min<int64_t>(Psdk::getCurrentUnixTime() + secondsFromNow, INT32_MAX));
}
