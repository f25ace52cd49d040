#include "ssh/keys/ClsSshKey.h"

#include <initializer_list>
#include <new>

#include "core/base/MethodCall.h"
#include "core/codings/ContentCoding.h"
#include "core/files/FileSys.h"
#include "core/text/AnsiText.h"
#include "crypto/random/_zvPrngR250.h"
#include "crypto/random/ZelvaneRand.h"
#include "publickey/curve25519/_zvSignEd25519.h"
#include "publickey/dsa/_zvDsa.h"
#include "publickey/ec/_zvEccKey.h"
#include "publickey/formats/SshKeyFormats.h"
#include "publickey/rsa/Rsa2.h"

ClsSshKey* ClsSshKey::createNewCls() { return new (std::nothrow) ClsSshKey; }

// ---- Properties ----

void ClsSshKey::get_Comment(XString& out) const {
    CritSecExitor lock(this);
    out.setFromSbUtf8(m_comment);
}

void ClsSshKey::put_Comment(const XString& comment) {
    CritSecExitor lock(this);
    m_comment.setString(comment.getUtf8());
}

void ClsSshKey::get_Password(XString& out) const {
    CritSecExitor lock(this);
    out.setSecureX(true);
    out.copyFromX(m_password);
}

void ClsSshKey::put_Password(const XString& password) {
    CritSecExitor lock(this);
    m_password.copyFromX(secret(password));
}

void ClsSshKey::get_KeyType(XString& out) const {
    CritSecExitor lock(this);
    out.setFromUtf8(m_key.keyTypeStr());
}

bool ClsSshKey::get_IsRsaKey() const {
    CritSecExitor lock(this);
    return m_key.isRsa();
}

bool ClsSshKey::get_IsDsaKey() const {
    CritSecExitor lock(this);
    return m_key.isDsa();
}

bool ClsSshKey::get_IsPrivateKey() const {
    CritSecExitor lock(this);
    return m_key.isPrivateKey();
}

bool ClsSshKey::toKey(_zvPublicKey& out, LogBase& log) const {
    CritSecExitor lock(this);
    if (m_key.isEmpty()) return failWith(log, "The SSH key object did not contain a loaded private key.");
    return out.copyFromPubKey(m_key);
}

// ---- Loading ----

bool ClsSshKey::keepIf(bool ok) {
    if (!ok) m_key.clearPublicKey();
    return ok;
}

bool ClsSshKey::loadOpenSshPrivateKey(const XString& text) {
    StringBuffer encoded;
    encoded.setSecureBuf(true);
    m_comment.clear();
    if (!text.getUtf8Sb().getBetween("-----BEGIN OPENSSH PRIVATE KEY-----", "-----END", encoded)) {
        const bool isRead = m_key.loadPem2(true, m_password, text, m_log);
        if (isRead && m_key.isPrivateKey()) return true;
        if (isRead || !text.containsSubstringUtf8("PRIVATE KEY")) m_log.LogError("The text holds no private key.");
        return false;
    }
    SecretBytes bytes;
    return ContentCoding::decodeBase64ToDb(encoded.getString(), encoded.getSize(), bytes) &&
           SshKeyFormats::loadOpenSshKeyV1(bytes, m_password, m_key, m_comment, m_log);
}

bool ClsSshKey::FromOpenSshPrivateKey(const XString& text) {
    MethodCall call(*this, "FromOpenSshPrivateKey");
    return call.ends(keepIf(loadOpenSshPrivateKey(secret(text))));
}

bool ClsSshKey::FromPuttyPrivateKey(const XString& text) {
    MethodCall call(*this, "FromPuttyPrivateKey");
    return call.ends(SshKeyFormats::loadPutty(secret(text).getUtf8(), m_password, m_key, m_comment, m_log));
}

bool ClsSshKey::FromOpenSshPublicKey(const XString& text) {
    MethodCall call(*this, "FromOpenSshPublicKey");
    return call.ends(SshKeyFormats::loadOpenSshLine(text.getUtf8(), m_key, m_comment, m_log));
}

bool ClsSshKey::FromRfc4716PublicKey(const XString& text) {
    MethodCall call(*this, "FromRfc4716PublicKey");
    return call.ends(SshKeyFormats::loadRfc4716(text.getUtf8(), m_key, m_comment, m_log));
}

bool ClsSshKey::FromXml(const XString& text) {
    MethodCall call(*this, "FromXml");
    m_comment.clear();
    return call.ends(m_key.loadAnyXml(secret(text).getUtf8Sb(), m_log));
}

// ---- Generating ----

bool ClsSshKey::generateRsa(int numBits, int exponent) {
    if (numBits < 1024 || numBits > 16384 || numBits % 8)
        return failWith(m_log, "An RSA key has 1024 to 16384 bits, a multiple of 8.");
    if (exponent < 3 || exponent % 2 == 0) return failWith(m_log, "The exponent must be odd and at least 3.");
    return m_key.initNewKey(_zvPublicKey::kRsa) &&
           Rsa2::make_key(numBits / 8, exponent, *m_key.getRsaKey_careful(), m_log);
}

bool ClsSshKey::GenerateRsaKey(int numBits, int exponent) {
    MethodCall call(*this, "GenerateRsaKey");
    return call.ends(keepIf(generateRsa(numBits, exponent)));
}

bool ClsSshKey::generateDsa(int numBits) {
    constexpr unsigned int kQBytes = 20;  // "ssh-dss" has room for no more
    if (numBits < 1024 || numBits > 3072 || numBits % 64)
        return failWith(m_log, "A DSA key has 1024 to 3072 bits, a multiple of 64.");
    return m_key.initNewKey(_zvPublicKey::kDsa) &&
           _zvDsa::make_dsa_key(numBits, kQBytes, kQBytes, *m_key.getDsaKey_careful(), m_log);
}

bool ClsSshKey::GenerateDsaKey(int numBits) {
    MethodCall call(*this, "GenerateDsaKey");
    return call.ends(keepIf(generateDsa(numBits)));
}

bool ClsSshKey::GenerateEcdsaKey(const XString& curve) {
    MethodCall call(*this, "GenerateEcdsaKey");
    _zvPrngR250 prng;
    return call.ends(keepIf(m_key.initNewKey(_zvPublicKey::kEcc) &&
                            m_key.getEccKey_careful()->generateNewKey(curve.getUtf8Sb(), prng, m_log) &&
                            SshKeyFormats::keyName(m_key, m_log)));
}

bool ClsSshKey::GenerateEd25519Key() {
    MethodCall call(*this, "GenerateEd25519Key");
    unsigned char publicKey[32];
    SecretBytes seed;
    const bool drawn = ZelvaneRand::randomBytes2(sizeof publicKey, seed, m_log);
    if (drawn) _zvSignEd25519::publicKey(seed.getData2(), publicKey);
    return call.ends(keepIf(drawn && m_key.loadEd25519(publicKey, seed.getData2())));
}

// ---- Writing ----

bool ClsSshKey::writePrivate(PrivateWriter write, bool encrypt, XString& out) {
    StringBuffer& text = emptiedSecret(out);
    if (encrypt && m_password.isEmpty()) return failWith(m_log, "The Password must be set to encrypt a key.");
    const XString none;
    return write(m_key, m_comment.getString(), encrypt ? static_cast<const XString&>(m_password) : none, text, m_log);
}

bool ClsSshKey::ToOpenSshPrivateKey(bool encrypt, XString& out) {
    MethodCall call(*this, "ToOpenSshPrivateKey");
    return call.ends(writePrivate(SshKeyFormats::writeOpenSshKeyV1, encrypt, out));
}

bool ClsSshKey::ToPuttyPrivateKey(bool encrypt, XString& out) {
    MethodCall call(*this, "ToPuttyPrivateKey");
    return call.ends(writePrivate(SshKeyFormats::writePutty, encrypt, out));
}

bool ClsSshKey::ToOpenSshPublicKey(XString& out) {
    MethodCall call(*this, "ToOpenSshPublicKey");
    return call.ends(SshKeyFormats::writeOpenSshLine(m_key, m_comment.getString(), emptiedText(out), m_log));
}

bool ClsSshKey::ToRfc4716PublicKey(XString& out) {
    MethodCall call(*this, "ToRfc4716PublicKey");
    return call.ends(SshKeyFormats::writeRfc4716(m_key, m_comment.getString(), emptiedText(out), m_log));
}

bool ClsSshKey::ToXml(XString& out) {
    MethodCall call(*this, "ToXml");
    return call.ends(m_key.toXml(emptiedSecret(out), m_log));
}

bool ClsSshKey::GenFingerprint(XString& out) {
    MethodCall call(*this, "GenFingerprint");
    return call.ends(SshKeyFormats::fingerprint(m_key, emptiedText(out), m_log));
}

// ---- Files ----

bool ClsSshKey::LoadText(const XString& path, XString& out) {
    MethodCall call(*this, "LoadText");
    emptiedSecret(out);
    SecretBytes bytes;
    return call.ends(bytes.loadFileX(path, m_log) && setUnnamed(bytes, out));
}

static bool holdsPrivateKey(const StringBuffer& text) {
    for (const char* mark :
         {"PRIVATE KEY", SshKeyFormats::kPuttyMarker, "<D>", "<X>", "ECCKeyValue", "Ed25519KeyValue"}) {
        if (text.containsSubstring(mark)) return true;
    }
    return false;
}

bool ClsSshKey::SaveText(const XString& text, const XString& path) {
    MethodCall call(*this, "SaveText");
    SecretBytes bytes;
    StringBuffer ansi;
    ansi.setSecureBuf(true);
    if (!toAnsi(secret(text).getUtf8Sb(), bytes) || !ansi.append(bytes)) return call.ends(false);
    return call.ends(holdsPrivateKey(ansi) ? FileSys::writePrivateFile(path, ansi.getString(), ansi.getSize(), &m_log)
                                           : FileSys::writeFileX(path, ansi.getString(), ansi.getSize(), &m_log));
}
