/*
 * Makes, loads and writes a key, and signs or verifies a hash with it. Key, hash and signature are
 * members, so the work goes in steps: fill m_key, set the hash, then sign, or set a signature and
 * verify. Calls that make a key start it with beginKey and pass their result through keepKeyIf,
 * which clears m_key on failure. Signing, verifying and writing XML ask keyOrLog for a DSA key
 * first, while the PEM and DER writers take m_key as it is.
 */
#include "pki/algorithms/ClsDsa.h"

#include <initializer_list>
#include <new>

#include "core/base/MethodCall.h"
#include "core/codings/_clsEncode.h"
#include "core/files/FileSys.h"
#include "core/text/AnsiText.h"
#include "crypto/bigint/ZelvaneMp.h"
#include "crypto/cipher/_zvCrypt.h"
#include "pki/keys/PemCoder.h"
#include "publickey/dsa/_zvDsa.h"
#include "publickey/SignaturePair.h"

ClsDsa* ClsDsa::createNewCls() { return new (std::nothrow) ClsDsa; }

bool ClsDsa::fail(const char* message) { return failWith(m_log, message); }

// The message is logged here, so callers need only test the result for null.
const dsa_key* ClsDsa::keyOrLog() {
    if (!m_key.isDsa()) m_log.LogError("No DSA key has been loaded yet.");
    return m_key.getDsaKey_careful();
}

// The pointer to member picks the number, so one body serves all five getters; only x, the private
// value, goes through emptiedSecret. The output is emptied before the key is looked up, so without
// a DSA key it ends up empty.
void ClsDsa::getHex(mp_int dsa_key::*number, XString& out) const {
    CritSecExitor lock(this);
    StringBuffer& hex = number == &dsa_key::x ? emptiedSecret(out) : emptiedText(out);
    SecretBytes bytes;
    const dsa_key* key = m_key.getDsaKey_careful();
    if (key && ZelvaneMp::mpint_to_db(key->*number, bytes)) bytes.encodeDB("hex", hex);
}

// ---- Making keys ----

static unsigned int notNegative(int n) { return n > 0 ? static_cast<unsigned int>(n) : 0; }

// Rounds up to whole bytes: 160 bits give 20 and 161 give 21. Zero or a negative number gives 0.
static unsigned int bytesFor(int bits) { return (notNegative(bits) + 7) / 8; }

// Rounds down, so the default of 160 bits gives 20 bytes. A negative size counts as 0.
unsigned int ClsDsa::groupBytes() const { return notNegative(m_groupSize) / 8; }

// Gives up the key held so far, so a caller can't go back to it when a later step fails.
dsa_key* ClsDsa::beginKey() {
    m_key.initNewKey(_zvPublicKey::kDsa);
    return m_key.getDsaKey_careful();
}

// Hands its argument back, so a whole chain of steps can be wrapped in one return, and a half-made
// key doesn't stay in m_key for later calls.
bool ClsDsa::keepKeyIf(bool made) {
    if (!made) m_key.clearPublicKey();
    return made;
}

// Uses the key without a null check, so it may only run after beginKey has returned one. The `key
// &&` at the front of the callers' chains ensures that.
bool ClsDsa::verifyNewKey() {
    m_log.LogInfo("Verifying DSA key...");
    if (!_zvDsa::verify_key(*m_key.getDsaKey_careful(), m_log)) return false;
    m_log.LogInfo("Key verified.");
    return true;
}

bool ClsDsa::generate(int numBits, unsigned int qBytes) {
    m_log.LogDataLong("groupSize", m_groupSize);
    dsa_key* key = beginKey();
    return keepKeyIf(key && _zvDsa::make_dsa_key(notNegative(numBits), qBytes, groupBytes(), *key, m_log) &&
                     verifyNewKey());
}

bool ClsDsa::GenKey(int numBits) {
    MethodCall call(*this, "GenKey");
    m_log.LogDataLong("numbits", numBits);
    m_log.LogDataUint32("numBytes", bytesFor(numBits));
    // Without the option, q has 20 bytes (160 bits) for a 1024-bit key and 32 bytes (256 bits)
    // from 2048 bits on. With "legacyDsa" its length follows the group size instead.
    const unsigned int usualQBytes = numBits < 2048 ? 20 : 32;
    return call.ends(generate(numBits, m_log.hasOption("legacyDsa") ? groupBytes() : usualQBytes));
}

bool ClsDsa::GenKey2(int numBits, int numBitsQ) {
    MethodCall call(*this, "GenKey2");
    m_log.LogDataLong("keySizeNumBits", numBits);
    m_log.LogDataLong("modulusLenBits", numBitsQ);
    // The length of q is the caller's choice here, rounded up to bytes: 224 bits give 28.
    return call.ends(generate(numBits, bytesFor(numBitsQ)));
}

bool ClsDsa::GenKeyFromPQG(const XString& p, const XString& q, const XString& g) {
    MethodCall call(*this, "GenKeyFromPQG");
    dsa_key* key = beginKey();
    return call.ends(
        keepKeyIf(key && _zvDsa::make_key_from_pqg(groupBytes(), p.getUtf8(), q.getUtf8(), g.getUtf8(), *key, m_log) &&
                  verifyNewKey()));
}

// Shared by the four calls that take parameters. It neither verifies the key nor clears a failed
// one; the callers do the clearing through keepKeyIf.
bool ClsDsa::generateFromParams(const DataBuffer& der) {
    dsa_key* key = beginKey();
    return key && _zvDsa::make_key_from_params(der, groupBytes(), *key, m_log);
}

bool ClsDsa::GenKeyFromParamsDer(const DataBuffer& der) {
    MethodCall call(*this, "GenKeyFromParamsDer");
    return call.ends(keepKeyIf(generateFromParams(der)));
}

bool ClsDsa::GenKeyFromParamsDerFile(const XString& path) {
    MethodCall call(*this, "GenKeyFromParamsDerFile");
    DataBuffer der;
    // A file that can't be read stops the chain before beginKey, but keepKeyIf still sees false
    // and clears the former key.
    return call.ends(keepKeyIf(der.loadFileUtf8(path.getUtf8(), &m_log) && generateFromParams(der)));
}

bool ClsDsa::GenKeyFromParamsPem(const XString& pem) {
    MethodCall call(*this, "GenKeyFromParamsPem");
    PemCoder block;
    DataBuffer der;
    return call.ends(keepKeyIf(block.loadPemString(pem, m_log) && block.getPemBody(der) && generateFromParams(der)));
}

bool ClsDsa::GenKeyFromParamsPemFile(const XString& path) {
    MethodCall call(*this, "GenKeyFromParamsPemFile");
    PemCoder block;
    DataBuffer der;
    return call.ends(keepKeyIf(block.loadPemFile(path, m_log) && block.getPemBody(der) && generateFromParams(der)));
}

// The parameter hides the member function of the same name, so m_groupSize plays no part here. It
// counts bytes, not bits: 20 stands for 160 bits.
bool ClsDsa::SetKeyExplicit(int groupBytes, const XString& p, const XString& q, const XString& g, const XString& x) {
    MethodCall call(*this, "SetKeyExplicit");
    secret(x);
    dsa_key* key = beginKey();
    return call.ends(keepKeyIf(key && _zvDsa::set_key_hex(notNegative(groupBytes), p.getUtf8(), q.getUtf8(),
                                                          g.getUtf8(), x.getUtf8(), *key, m_log)));
}

bool ClsDsa::SetPubKeyExplicit(int groupBytes, const XString& p, const XString& q, const XString& g, const XString& y) {
    MethodCall call(*this, "SetPubKeyExplicit");
    dsa_key* key = beginKey();
    return call.ends(keepKeyIf(key && _zvDsa::set_pubkey_hex(notNegative(groupBytes), p.getUtf8(), q.getUtf8(),
                                                             g.getUtf8(), y.getUtf8(), *key, m_log)));
}

bool ClsDsa::VerifyKey() {
    MethodCall call(*this, "VerifyKey");
    const dsa_key* key = keyOrLog();
    return call.ends(key && _zvDsa::verify_key(*key, m_log));
}

// ---- Loading ----

bool ClsDsa::fromPem(const char* method, const XString& password, const XString& pem) {
    MethodCall call(*this, method);
    // The text may hold a private key, so it is marked as secret like the password, whichever
    // public method was called.
    return call.ends(m_key.loadPem2(false, secret(password), secret(pem), m_log));
}

bool ClsDsa::fromDer(const char* method, const DataBuffer& der) {
    MethodCall call(*this, method);
    return call.ends(m_key.loadAnyDer(secret(der), m_log));
}

bool ClsDsa::fromDerFile(const char* method, const XString& path) {
    MethodCall call(*this, method);
    m_log.LogDataX("path", path);
    SecretBytes der;
    // When the file can't be read, loadAnyDer isn't reached and the former key stays, unlike in
    // GenKeyFromParamsDerFile.
    return call.endsFile(path, der.loadFileUtf8(path.getUtf8(), &m_log) && m_key.loadAnyDer(der, m_log));
}

bool ClsDsa::FromXml(const XString& xml) {
    MethodCall call(*this, "FromXml");
    return call.ends(m_key.loadAnyXml(secret(xml).getUtf8Sb(), m_log));
}

// ---- Writing ----

bool ClsDsa::ToPem(XString& out) {
    MethodCall call(*this, "ToPem");
    return call.ends(m_key.toPem(true, emptiedSecret(out), m_log));
}

bool ClsDsa::ToPublicPem(XString& out) {
    MethodCall call(*this, "ToPublicPem");
    return call.ends(m_key.toPublicKeyPem(true, emptiedText(out), m_log));
}

bool ClsDsa::ToEncryptedPem(const XString& password, XString& out) {
    MethodCall call(*this, "ToEncryptedPem");
    return call.ends(
        m_key.toPrivateKeyEncryptedPem(true, secret(password), _zvCrypt::kDes, 192, emptiedSecret(out), m_log));
}

bool ClsDsa::ToDer(DataBuffer& out) {
    MethodCall call(*this, "ToDer");
    // The caller's buffer may still hold an earlier private key, so it is wiped before the new one
    // is written.
    out.secureClear();
    return call.ends(m_key.toDer(true, out, m_log));
}

bool ClsDsa::ToPublicDer(DataBuffer& out) {
    MethodCall call(*this, "ToPublicDer");
    return call.ends(m_key.toPubKeyDer(true, out, m_log));
}

bool ClsDsa::ToDerFile(const XString& path) {
    MethodCall call(*this, "ToDerFile");
    DataBuffer der;
    if (!m_key.toDer(true, der, m_log)) return call.ends(false);
    // Only a file that will hold a private key goes through writePrivateFile; a public key is
    // saved as an ordinary file.
    return call.ends(m_key.isPrivateKey() ? FileSys::writePrivateFile(path, der.getData2(), der.getSize(), &m_log)
                                          : der.saveToFileUtf8(path.getUtf8(), &m_log));
}

bool ClsDsa::ToPublicDerFile(const XString& path) {
    MethodCall call(*this, "ToPublicDerFile");
    DataBuffer der;
    return call.ends(m_key.toPubKeyDer(true, der, m_log) && der.saveToFileUtf8(path.getUtf8(), &m_log));
}

bool ClsDsa::ToXml(bool publicOnly, XString& out) {
    MethodCall call(*this, "ToXml");
    // Handled as secret even when publicOnly is set, and emptied before the key is looked up, so
    // that a missing key leaves no old text behind.
    StringBuffer& xml = emptiedSecret(out);
    const dsa_key* key = keyOrLog();
    return call.ends(key && _zvDsa::keyToXml(*key, publicOnly, xml));
}

// ---- Hash and signature ----

void ClsDsa::copyBytes(const DataBuffer& from, DataBuffer& to) const {
    CritSecExitor lock(this);
    to.copy(from);
}

// Whatever was decoded before an error is dropped, so a bad text has the same effect as an empty
// one.
static void decode(const XString& encoding, const XString& text, DataBuffer& out, LogBase& log) {
    if (!_clsEncode(encoding).decodeData(text, out, log)) out.clear();
}

bool ClsDsa::setEncoded(const char* method, const XString& encoding, const XString& text, DataBuffer& bytes) {
    MethodCall call(*this, method);
    bytes.clear();
    decode(encoding, text, bytes, m_log);
    // Succeeds even if the text didn't decode. The member is then empty, and the mistake only
    // shows when SignHash or Verify reports that no hash or signature has been set.
    return call.ends(true);
}

bool ClsDsa::getEncoded(const char* method, const XString& encoding, const DataBuffer& bytes, XString& out) {
    MethodCall call(*this, method);
    out.clear();
    return call.ends(_clsEncode(encoding).encodeBinary(bytes, out, false, m_log));
}

bool ClsDsa::SetEncodedSignatureRS(const XString& encoding, const XString& r, const XString& s) {
    MethodCall call(*this, "SetEncodedSignatureRS");
    DataBuffer rBytes, sBytes, signature;
    decode(encoding, r, rBytes, m_log);
    decode(encoding, s, sBytes, m_log);
    const SignaturePair pair{{rBytes.getData2(), rBytes.getSize()}, {sBytes.getData2(), sBytes.getSize()}};
    // m_signature holds DER, so r and s are first joined in a local buffer. If that fails, the
    // former signature stays, whereas SetEncodedSignature empties it.
    if (!pair.appendDer(signature)) return call.ends(fail("R or S is no number in this encoding."));
    m_signature.takeData(signature);
    return call.ends(true);
}

bool ClsDsa::SignHash() {
    MethodCall call(*this, "SignHash");
    const dsa_key* key = keyOrLog();
    if (!key) return call.ends(false);
    if (m_hash.empty()) return call.ends(fail("No hash has been set."));
    // Cleared only once key and hash are known to be there: a call refused earlier keeps the old
    // signature, but one that fails in signing can't leave it to be taken for this hash's.
    m_signature.clear();
    return call.ends(_zvDsa::sign_hash(m_hash.getData2(), m_hash.getSize(), *key, m_signature, m_log));
}

bool ClsDsa::Verify() {
    MethodCall call(*this, "Verify");
    const dsa_key* key = keyOrLog();
    if (!key) return call.ends(false);
    if (m_hash.empty()) return call.ends(fail("No hash has been set."));
    if (m_signature.empty()) return call.ends(fail("No signature has been set."));
    // Two answers come back from verify_hash: its return value tells whether the check could be
    // made, `valid` how it turned out. The caller gets false in both bad cases, and only the log
    // tells them apart.
    bool valid = false;
    if (!_zvDsa::verify_hash(m_signature.getData2(), m_signature.getSize(), m_hash.getData2(), m_hash.getSize(), *key,
                             valid, m_log))
        return call.ends(fail("Failed to verify DSA signature."));
    return call.ends(valid || failWith(m_log, "DSA signature is invalid.",
                                       "The signature was made with another key, or of another hash."));
}

// ---- Text files ----

bool ClsDsa::LoadText(const XString& path, XString& out) {
    MethodCall call(*this, "LoadText");
    emptiedSecret(out);
    SecretBytes bytes;
    // An empty file is a success and leaves `out` empty; setUnnamed is called only when there are
    // bytes to convert.
    return call.ends(bytes.loadFileUtf8(path.getUtf8(), &m_log) && (bytes.empty() || setUnnamed(bytes, out)));
}

bool ClsDsa::SaveText(const XString& text, const XString& path) {
    MethodCall call(*this, "SaveText");
    SecretBytes bytes;
    StringBuffer ansi;
    // Set before anything is appended, since the text may be a private key.
    ansi.setSecureBuf(true);
    if (!toAnsi(secret(text).getUtf8Sb(), bytes) || !ansi.append(bytes)) return call.ends(false);
    // The text itself decides, not m_key: a "BEGIN DSA PRIVATE KEY" block or XML with an <X>
    // element goes to writePrivateFile, a "PUBLIC KEY" block is saved as an ordinary file.
    const bool hasPrivateKey = ansi.containsSubstring("PRIVATE KEY") || ansi.containsSubstring("<X>");
    return call.ends(hasPrivateKey ? FileSys::writePrivateFile(path, ansi.getString(), ansi.getSize(), &m_log)
                                   : ansi.saveToFileUtf8(path.getUtf8(), &m_log));
}
