// The settings.
#include <algorithm>
#include <new>

#include "crypto/cipher/_zvCrypt.h"
#include "crypto/CryptDefs.h"
#include "crypto/hash/_zvHash.h"
#include "crypto/random/ZelvaneRand.h"
#include "pki/crypt/ClsCrypt2Ends.h"
#include "zelvane/ZvSettings.h"

// A ChaCha nonce has 96 bits. The block size can't stand for it, since get_BlockSize() gives 1 for
// this cipher.
static constexpr unsigned int kChaChaNonceSize = 12;

// Gives a value to the atomic members that have none in the class. m_cryptAlgorithm must agree
// with the initial m_cryptAlgorithmName, "aes": get_CryptAlgorithm() answers the one, while
// get_BlockSize() goes by the other.
ClsCrypt2::ClsCrypt2()
    : m_cryptAlgorithm(_zvCrypt::kAes),
      m_pkcs7CryptAlg(_zvCrypt::kAes),
      m_hashAlgorithm(_zvHash::idSha1),  // callers have stored hashes for which they named none
      m_oaepHash(_zvHash::idSha256),
      m_oaepMgfHash(_zvHash::idSha1),
      m_macAlgorithm(CryptDefs::macAlg_strToInt("hmac")),
      m_namedMode(_zvSymSettings::kCbc) {
    m_clsType = 50;
    m_charset.setByName("ansi");
    m_macKey.m_secure = m_derivedKey.m_secure = m_formerDerivedKey.m_secure = true;
    m_pbesPassword.setSecureX(true);
    // Each array owns the holders that are put in it, so the destructor has nothing to free by
    // hand.
    for (ExtPtrArray* holders : {&m_signingCerts, &m_encryptCerts, &m_decryptCert, &m_lastDecryptCert})
        holders->m_ownsObjects = true;
}

ClsCrypt2::~ClsCrypt2() = default;

// Null when there is no memory for the object, so the caller has to test the result.
ClsCrypt2* ClsCrypt2::createNewCls() { return new (std::nothrow) ClsCrypt2; }

// ---- Ciphers ----

static void normalize(const XString& name, StringBuffer& out) {
    // " Blow-Fish " becomes "blowfish". The hyphens go before the trimming, so that a blank behind
    // a leading hyphen is removed as well.
    out.setString(name.getUtf8());
    out.removeCharOccurances('-');
    out.trim2();
    out.toLowerCase();
}

void ClsCrypt2::get_CryptAlgorithm(XString& out) const {
    CritSecExitor lock(this);
    out.setFromSbUtf8(m_cryptAlgorithmName);
}

void ClsCrypt2::put_CryptAlgorithm(const XString& name) {
    CritSecExitor lock(this);
    StringBuffer wanted;
    normalize(name, wanted);
    // A name of blanks and hyphens alone changes neither the name nor the cipher.
    if (wanted.getSize() == 0) return;
    m_cryptAlgorithmName.setString(wanted);
    const int id = CryptDefs::encryptAlg_strToInt(name.getUtf8());
    if (id >= 0) m_cryptAlgorithm = id;  // else the one before stays, by which stored data was encrypted
}

// Ciphers that work byte by byte have 1, and 0 stands for envelopes and password-based encryption,
// where the cipher is chosen elsewhere. The rest counts as 8, so a new cipher with blocks of 16
// has to be listed, or ivSize() comes out too short for it.
int ClsCrypt2::get_BlockSize() const {
    switch (m_cryptAlgorithm) {
        case _zvCrypt::kAes:
        case _zvCrypt::kTwofish:
            return 16;
        case _zvCrypt::kNone:
        case _zvCrypt::kArc4:
        case _zvCrypt::kChaCha:
            return 1;
        case kPki:
        case kPbes1:
        case kPbes2:
            return 0;
        default:
            return 8;
    }
}

void ClsCrypt2::get_CipherMode(XString& out) const { CryptDefs::cipherMode_intToStr(m_namedMode, emptiedText(out)); }

void ClsCrypt2::put_CipherMode(const XString& name) {
    CritSecExitor lock(this);
    // The mode is kept twice: m_namedMode is what the getter and GetEncodedIV() go by, while
    // m_symSettings gets what readAs() makes of it. Both have to change together.
    m_namedMode = CryptDefs::cipherMode_strToInt(name.getUtf8());
    StringBuffer wanted;
    normalize(name, wanted);
    m_modeWasEcb = !wanted.equals("gcm");
    m_symSettings.m_cipherMode = CryptDefs::readAs(m_namedMode);
}

void ClsCrypt2::get_Charset(XString& out) const {
    CritSecExitor lock(this);
    out.setFromUtf8(m_charset.getName());
}

void ClsCrypt2::put_Charset(const XString& name) {
    CritSecExitor lock(this);
    StringBuffer wanted(name.getUtf8());
    wanted.trim2();
    wanted.toLowerCase();
    // Set back first, so that nothing of the charset before is carried over.
    m_charset.m_bomMode = _zvCharset::kBomDefault;
    // A name can be known and still give code page 0, which then becomes "ansi" as well.
    if (!m_charset.setByName(wanted.getString()))
        m_charset.standIn(ZvSettings::getAnsiCodePage());
    else if (m_charset.getCodePage() == 0)
        m_charset.setByName("ansi");
}

void ClsCrypt2::get_PbesAlgorithm(XString& out) const {
    CritSecExitor lock(this);
    out.copyFromX(m_pbesAlgorithm);
}

void ClsCrypt2::put_PbesAlgorithm(const XString& name) {
    CritSecExitor lock(this);
    m_pbesAlgorithm.copyFromX(name);
}

void ClsCrypt2::get_PbesPassword(XString& out) const {
    CritSecExitor lock(this);
    // The mark has to be there before the copy, or the password would first lie in an ordinary
    // buffer.
    out.setSecureX(true);
    out.copyFromX(m_pbesPassword);
}

void ClsCrypt2::put_PbesPassword(const XString& password) {
    CritSecExitor lock(this);
    // The old password is cleared first, as a shorter new one might leave a rest of it behind.
    m_pbesPassword.secureClear();
    m_pbesPassword.copyFromX(secret(password));
}

void ClsCrypt2::get_Pkcs7CryptAlg(XString& out) const {
    CryptDefs::cmsCipher_intToStr(m_pkcs7CryptAlg, emptiedText(out));
}
void ClsCrypt2::put_Pkcs7CryptAlg(const XString& name) {
    m_pkcs7CryptAlg = CryptDefs::cmsCipher_strToInt(name.getUtf8());
}

void ClsCrypt2::get_SigningAlg(XString& out) const { CryptDefs::signingAlg_intToStr(m_signingAlg, emptiedText(out)); }
void ClsCrypt2::put_SigningAlg(const XString& name) { m_signingAlg = CryptDefs::signingAlg_strToInt(name.getUtf8()); }

// ---- Digests and MACs ----

void ClsCrypt2::get_HashAlgorithm(XString& out) const {
    CryptDefs::hashAlg_intToStr(m_hashAlgorithm, emptiedText(out));
}
void ClsCrypt2::put_HashAlgorithm(const XString& name) {
    m_hashAlgorithm = CryptDefs::hashAlg_strToInt(name.getUtf8());
}
void ClsCrypt2::get_OaepHash(XString& out) const { CryptDefs::hashAlg_intToStr(m_oaepHash, emptiedText(out)); }
void ClsCrypt2::put_OaepHash(const XString& name) { m_oaepHash = CryptDefs::hashAlg_strToInt(name.getUtf8()); }
void ClsCrypt2::get_OaepMgfHash(XString& out) const { CryptDefs::hashAlg_intToStr(m_oaepMgfHash, emptiedText(out)); }
void ClsCrypt2::put_OaepMgfHash(const XString& name) { m_oaepMgfHash = CryptDefs::hashAlg_strToInt(name.getUtf8()); }
void ClsCrypt2::get_MacAlgorithm(XString& out) const { CryptDefs::macAlg_intToStr(m_macAlgorithm, emptiedText(out)); }
void ClsCrypt2::put_MacAlgorithm(const XString& name) { m_macAlgorithm = CryptDefs::macAlg_strToInt(name.getUtf8()); }
// HAVAL is defined for 3, 4 or 5 passes, so 2 becomes 3 and 9 becomes 5.
void ClsCrypt2::put_HavalRounds(int rounds) { m_havalRounds = std::clamp(rounds, 3, 5); }
// The factor is an exponent: 10 means 2^10 = 1024 rounds, and each step up doubles the time. Below
// 4 it becomes 4, above 31 it becomes 31.
void ClsCrypt2::put_BCryptWorkFactor(int factor) { m_bcryptWorkFactor = std::clamp(factor, 4, 31); }

// ---- The key ----

void ClsCrypt2::get_SecretKey(DataBuffer& out) const {
    CritSecExitor lock(this);
    out.m_secure = true;
    out.copy(m_symSettings.m_secretKey);
}

void ClsCrypt2::put_SecretKey(const DataBuffer& key) { put_SecretKey2(secret(key).getData2(), key.getSize()); }

void ClsCrypt2::put_SecretKey2(const void* key, unsigned int n) {
    CritSecExitor lock(this);
    // A key given as bytes needs no decoding, so a complaint about an earlier text no longer
    // holds. The bits of the other settings stay.
    m_settingsInNoEncoding &= ~kKey;
    m_keyIsFromPassword = false;
    m_viaPassword.secureClear();
    // Cleared before the new bytes are appended, so the key given must not point into this buffer.
    m_symSettings.m_secretKey.secureClear();
    m_symSettings.m_secretKey.append(key, n);
}

void ClsCrypt2::SetSecretKey(const DataBuffer& key) {
    MethodCall call(*this, "SetSecretKey");
    put_SecretKey(key);
    call.ends(true);
}

bool ClsCrypt2::SetEncodedKey(const XString& encoded, const XString& encoding) {
    MethodCall call(*this, "SetEncodedKey");
    SecretBytes key;
    const bool decoded = readSetting(kKey, secret(encoded), encoding, key);
    // Tests the bytes and not the result, since readSetting() can fail and still give some. With
    // none, the old key and KeyLength stay.
    if (key.empty()) {
        m_log.LogError("Key not set, no data provided.");
        return call.ends(false);
    }
    // 32 bytes make a KeyLength of 256.
    put_KeyLength(static_cast<int>(key.getSize() * 8));
    if (m_log.m_verboseLogging) m_log.LogDataLong("keyLengthInBits", get_KeyLength());
    put_SecretKey(key);
    // Has to follow put_SecretKey(), which clears this bit.
    if (!decoded) m_settingsInNoEncoding |= kKey;
    return call.ends(decoded);
}

bool ClsCrypt2::GetEncodedKey(const XString& encoding, XString& out) {
    return getEncoded("GetEncodedKey", m_symSettings.m_secretKey, encoding, out);
}

// Without entropy no key is left, so that nothing is encrypted under the old one by mistake.
void ClsCrypt2::RandomizeKey() {
    MethodCall call(*this, "RandomizeKey");
    SecretBytes key;
    // A negative KeyLength counts as 0 instead of becoming a huge unsigned size. 256 bits give 32
    // bytes, and bits beyond a whole byte are dropped.
    call.ends(ZelvaneRand::randomBytes2(static_cast<unsigned int>(std::max(get_KeyLength(), 0) / 8), key, m_log));
    put_SecretKey(key);
}

// ---- The IV ----

unsigned int ClsCrypt2::ivSize() const {
    // 12 for ChaCha, otherwise the block size: 16 for AES, 8 for the ciphers that get_BlockSize()
    // doesn't list.
    return m_cryptAlgorithm == _zvCrypt::kChaCha ? kChaChaNonceSize : static_cast<unsigned int>(get_BlockSize());
}

void ClsCrypt2::get_IV(DataBuffer& out) const {
    CritSecExitor lock(this);
    out.copy(m_symSettings.m_iv);
}

void ClsCrypt2::put_IV(const DataBuffer& iv) {
    CritSecExitor lock(this);
    m_settingsInNoEncoding &= ~kIv;
    // Keeps the full length, though at most 16 bytes are stored: an IV of 20 bytes leaves 20 here
    // and its first 16 in the settings.
    m_ivGiven = iv.getSize();
    m_symSettings.setIV2(iv.getDataSafe4(), std::min(iv.getSize(), kMaxIvSize));
}

void ClsCrypt2::SetIV(const DataBuffer& iv) {
    MethodCall call(*this, "SetIV");
    put_IV(iv);
    call.ends(true);
}

bool ClsCrypt2::SetEncodedIV(const XString& encoded, const XString& encoding) {
    CritSecExitor lock(this);
    DataBuffer iv;
    const bool decoded = setEncoded("SetEncodedIV", kIv, encoded, encoding, iv);
    // put_IV() clears the bit that setEncoded() may just have set, so the bits are saved before it
    // and put back after it. The lock is held all the while, and put_IV() takes it a second time.
    const int inNoEncoding = m_settingsInNoEncoding;
    put_IV(iv);
    m_settingsInNoEncoding = inNoEncoding;
    return decoded;
}

// In GCM the nonce's length is part of it.
bool ClsCrypt2::GetEncodedIV(const XString& encoding, XString& out) {
    CritSecExitor lock(this);
    const unsigned int size = m_namedMode == _zvSymSettings::kGcm ? m_symSettings.m_ivLength : ivSize();
    DataBuffer iv;
    // What is stored may be longer than the cipher's IV: of 16 bytes, a cipher with blocks of 8
    // shows the first 8. A shorter one is given as it is.
    iv.append(m_symSettings.m_iv.getData2(), std::min(size, m_symSettings.m_iv.getSize()));
    return getEncoded("GetEncodedIV", iv, encoding, out);
}

void ClsCrypt2::RandomizeIV() {
    MethodCall call(*this, "RandomizeIV");
    DataBuffer iv;
    // Without random bytes the old IV stays, whereas RandomizeKey() drops the old key.
    if (call.ends(ZelvaneRand::randomBytes2(ivSize(), iv, m_log))) put_IV(iv);
}

// ---- Salt, additional data and tag ----

void ClsCrypt2::get_Salt(DataBuffer& out) const {
    CritSecExitor lock(this);
    out.copy(m_salt);
}

void ClsCrypt2::put_Salt(const DataBuffer& salt) {
    CritSecExitor lock(this);
    m_settingsInNoEncoding &= ~kSalt;
    m_salt.copy(salt);
}

bool ClsCrypt2::SetEncodedSalt(const XString& encoded, const XString& encoding) {
    // Decodes straight into the member, and setEncoded() keeps the bit for kSalt, so nothing has
    // to be restored as in SetEncodedIV().
    return setEncoded("SetEncodedSalt", kSalt, encoded, encoding, m_salt);
}

bool ClsCrypt2::GetEncodedSalt(const XString& encoding, XString& out) {
    return getEncoded("GetEncodedSalt", m_salt, encoding, out);
}

bool ClsCrypt2::SetEncodedAad(const XString& encoded, const XString& encoding) {
    return setEncoded("SetEncodedAad", kAad, encoded, encoding, m_symSettings.m_aad);
}

bool ClsCrypt2::GetEncodedAad(const XString& encoding, XString& out) {
    return getEncoded("GetEncodedAad", m_symSettings.m_aad, encoding, out);
}

bool ClsCrypt2::SetEncodedAuthTag(const XString& encoded, const XString& encoding) {
    return setEncoded("SetEncodedAuthTag", kTag, encoded, encoding, m_symSettings.m_authTag);
}

bool ClsCrypt2::GetEncodedAuthTag(const XString& encoding, XString& out) {
    return getEncoded("GetEncodedAuthTag", m_symSettings.m_authTag, encoding, out);
}
