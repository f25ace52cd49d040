/*
 * Holds an RSA key with its padding, hash and text settings, moves the key in and out, and
 * converts what members read and return. Loads parse into a local _zvPublicKey first and then go
 * through takeKey, which replaces m_key and drops a token certificate that belonged to the former
 * key. Exports go the other way, as XML straight from m_key or as key objects by way of copyKeyTo.
 * The Call functions gather a member's input and, after the work, move its result to the caller's
 * output.
 */
#include "pki/algorithms/ClsRsa.h"

#include <new>

#include "core/platform/Psdk.h"
#include "crypto/CryptDefs.h"
#include "crypto/hash/_zvHash.h"
#include "pki/algorithms/ClsRsaCall.h"
#include "pki/keys/ClsPrivateKey.h"
#include "pki/keys/ClsPublicKey.h"
#include "publickey/rsa/Rsa2.h"

// SHA-1 is the usual OAEP default. Both sides must use the same two hashes, so with other
// defaults, callers who never set them couldn't read their older ciphertext.
ClsRsa::ClsRsa() : m_oaepHash(_zvHash::idSha1), m_oaepMgfHash(_zvHash::idSha1) {
    m_charset.setByCodePage(Psdk::getAnsiCodePage());
}

ClsRsa::~ClsRsa() { releaseSigningCert(); }

ClsRsa* ClsRsa::createNewCls() { return new (std::nothrow) ClsRsa; }

// ---- Input and output of the members ----

bool ClsRsa::Call::readText(const XString& text) {
    return prepInputString(m_rsa.m_charset, text, input, false, true, false, m_rsa.m_log);
}

bool ClsRsa::Call::readSignedText(const XString& text) {
    _zvCharset charset;
    // The change is made on a copy, since takeAsKnown on m_charset itself would alter the setting
    // for later calls.
    charset.copy(m_rsa.m_charset);
    charset.takeAsKnown();
    return prepInputString(charset, text, input, false, true, false, m_rsa.m_log);
}

bool ClsRsa::Call::decode(const XString& encoded, DataBuffer& out) {
    const bool decoded = m_rsa.decodeData(encoded, out, m_rsa.m_log);
    // Blank text counts as empty input even if the decoder refuses it, so three spaces give true.
    // Other text fails when no bytes come out, though the decoder may have reported success.
    if ((decoded && out.getSize()) || encoded.isEmpty() || encoded.getUtf8Sb().allWhitespace()) return true;
    m_rsa.m_log.LogError("The text isn't in the EncodingMode.");
    m_rsa.logEncodingMode(m_rsa.m_log);
    return false;
}

bool ClsRsa::Call::endsWithBytes(bool ok, DataBuffer& out) {
    out.m_secure = true;
    out.secureClear();
    if (ok) out.takeData(result);
    return ends(ok);
}

bool ClsRsa::Call::endsWithEncoded(bool ok, XString& out, const char* logName) {
    out.clear();
    ok = ok && m_rsa.encodeBinary(result, out, false, m_rsa.m_log);
    if (ok && logName) m_rsa.m_log.LogData(logName, out.getUtf8());
    return ends(ok);
}

bool ClsRsa::Call::endsWithText(bool ok, XString& out) {
    StringBuffer& text = emptiedSecret(out);
    XBurnAfterUsing whole;
    // The append takes a C string and so stops at the first zero: in UTF-8, the bytes 61 62 00 63
    // come out as "ab".
    return ends(ok && dbToXStringLossy_cp(m_rsa.m_charset.getCodePage(), result, whole, m_rsa.m_log) &&
                text.append(whole.getUtf8()));
}

// ---- Properties ----

int ClsRsa::get_NumBits() const {
    CritSecExitor lock(this);
    return static_cast<int>(m_key.get_ModulusBitLen());
}

void ClsRsa::get_OaepHash(XString& out) const {
    CritSecExitor lock(this);
    CryptDefs::hashAlg_intToStr(m_oaepHash, emptiedText(out));
}

void ClsRsa::put_OaepHash(const XString& name) {
    CritSecExitor lock(this);
    // Stored as an id, so the getter returns the library's spelling of the name and not the
    // caller's.
    m_oaepHash = CryptDefs::hashAlg_strToInt(name.getUtf8());
}

void ClsRsa::get_OaepMgfHash(XString& out) const {
    CritSecExitor lock(this);
    CryptDefs::hashAlg_intToStr(m_oaepMgfHash, emptiedText(out));
}

void ClsRsa::put_OaepMgfHash(const XString& name) {
    CritSecExitor lock(this);
    m_oaepMgfHash = CryptDefs::hashAlg_strToInt(name.getUtf8());
}

void ClsRsa::get_Charset(XString& out) const {
    CritSecExitor lock(this);
    out.setFromUtf8(m_charset.getName());
}

void ClsRsa::put_Charset(const XString& name) {
    CritSecExitor lock(this);
    StringBuffer plain(name.getUtf8());
    plain.removeFws();
    plain.toLowerCase();
    m_charset.setByName(plain.getString());
}

void ClsRsa::get_EncodingMode(XString& out) const {
    CritSecExitor lock(this);
    // The qualifier is needed: without it the member would call itself.
    _clsEncode::get_EncodingMode(out);
}

void ClsRsa::put_EncodingMode(const XString& name) {
    CritSecExitor lock(this);
    _clsEncode::put_EncodingMode(name);
}

// ---- Taking a key ----

void ClsRsa::releaseSigningCert() {
    // SetX509Cert comes here directly and again through takeKey, so the pointer is nulled to make
    // the second call do nothing.
    if (m_signingCert) m_signingCert->deleteSelf();
    m_signingCert = nullptr;
}

static const rsa_key* rsaKeyOf(const _zvPublicKey& key, LogBase& log) {
    if (!key.isRsa()) log.LogError("Was not an RSA key.");
    return key.getRsaKey_careful();
}

// Returns before touching anything when the key isn't RSA, so the former key and its token
// certificate stay. `key` must not share its numbers with m_key, which is cleared before the copy.
bool ClsRsa::takeKey(const _zvPublicKey& key, Part part, LogBase& log) {
    const rsa_key* rsa = rsaKeyOf(key, log);
    if (!rsa) return false;
    releaseSigningCert();
    // kPublicPart writes just n and e, so without this the private numbers of the former key would
    // remain beside the new modulus.
    m_key.clearRsaKey();
    const bool isTaken =
        part == kWholeKey ? m_key.copyFromRsaKey(*rsa) : m_key.n.copyFrom(rsa->n) && m_key.e.copyFrom(rsa->e);
    if (!isTaken) m_key.clearRsaKey();
    return isTaken;
}

bool ClsRsa::GenerateKey(int numBits) {
    constexpr int kFewestBits = 512, kMostBits = 8192, kExponent = 65537;
    MethodCall call(*this, "GenerateKey");
    m_log.LogDataLong("numBits", numBits);
    if (numBits < kFewestBits || numBits > kMostBits) {
        m_log.LogError("RSA key size out of range");
        m_log.LogDataLong("minKeySize", kFewestBits);
        m_log.LogDataLong("maxKeySize", kMostBits);
        return call.ends(false);
    }
    // The size is rounded up to whole bytes: 1024 bits give 128 bytes, but 1025 give 129, which is
    // 1032 bits. m_key is replaced only once the new key is complete.
    _zvPublicKey key;
    return call.ends(
        key.initNewKey(_zvPublicKey::kRsa) &&
        Rsa2::make_key(static_cast<unsigned int>(numBits + 7) / 8, kExponent, *key.getRsaKey_careful(), m_log) &&
        takeKey(key, kWholeKey, m_log));
}

// A private key that comes in this way stays one.
bool ClsRsa::importPublicKey(const XString& text, LogBase& log) {
    CritSecExitor lock(this);
    _zvPublicKey key;
    return key.loadAnyString(false, secret(text), log) && takeKey(key, kWholeKey, log);
}

bool ClsRsa::importPrivateKey(const XString& text, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "importPrivateKey");
    _zvPublicKey key;
    return key.loadAnyString(true, secret(text), log) && takeKey(key, kWholeKey, log);
}

bool ClsRsa::ImportPublicKey(const XString& text) {
    MethodCall call(*this, "ImportPublicKey");
    return call.ends(importPublicKey(text, m_log));
}

bool ClsRsa::ImportPrivateKey(const XString& text) {
    MethodCall call(*this, "ImportPrivateKey");
    return call.ends(importPrivateKey(text, m_log));
}

bool ClsRsa::ImportPublicKeyObj(ClsPublicKey& source) {
    MethodCall call(*this, "ImportPublicKeyObj");
    _zvPublicKey key;
    // Only the public numbers are taken here, even if the source holds more, unlike
    // ImportPublicKey with its text.
    return call.ends(source.copyTo(key, m_log) && takeKey(key, kPublicPart, m_log));
}

bool ClsRsa::ImportPrivateKeyObj(ClsPrivateKey& source) {
    MethodCall call(*this, "ImportPrivateKeyObj");
    _zvPublicKey key;
    if (!source.toPrivateKey(key)) return call.ends(false);
    // A key with only its public half is refused before takeKey, so the present key stays.
    if (!key.isPrivateKey()) m_log.LogError("No private key.");
    return call.ends(key.isPrivateKey() && takeKey(key, kWholeKey, m_log));
}

// ---- Handing it out ----

bool ClsRsa::copyKeyTo(_zvPublicKey& out) const {
    // With no key held this succeeds and leaves `out` as it came, so the exports then build their
    // object from an empty key.
    return m_key.isEmpty() || (out.initNewKey(_zvPublicKey::kRsa) && out.getRsaKey_careful()->copyFromRsaKey(m_key));
}

bool ClsRsa::ExportPublicKey(XString& out) {
    MethodCall call(*this, "ExportPublicKey");
    return call.ends(m_key.toRsaPublicKeyXml(emptiedText(out)));
}

bool ClsRsa::ExportPrivateKey(XString& out) {
    MethodCall call(*this, "ExportPrivateKey");
    return call.ends(m_key.toRsaPrivateKeyXml(emptiedSecret(out), m_log));
}

ClsPublicKey* ClsRsa::ExportPublicKeyObj() {
    MethodCall call(*this, "ExportPublicKeyObj");
    _zvPublicKey key;
    return call.ends(copyKeyTo(key) ? ClsPublicKey::createFromKey(key, m_log) : nullptr);
}

ClsPrivateKey* ClsRsa::ExportPrivateKeyObj() {
    MethodCall call(*this, "ExportPrivateKeyObj");
    _zvPublicKey key;
    return call.ends(copyKeyTo(key) ? ClsPrivateKey::createFromKey(key, m_log) : nullptr);
}

// ---- Other keys ----

bool ClsRsa::VerifyPrivateKey(const XString& text) {
    MethodCall call(*this, "VerifyPrivateKey");
    _zvPublicKey key;
    const rsa_key* rsa = key.loadAnyString(true, secret(text), m_log) ? rsaKeyOf(key, m_log) : nullptr;
    return call.ends(rsa && Rsa2::verify_key(*rsa, m_log));
}

bool ClsRsa::SnkToXml(const XString& path, XString& out) {
    MethodCall call(*this, "SnkToXml");
    return Rsa2::snkToXml(path, emptiedSecret(out), m_log);
}
