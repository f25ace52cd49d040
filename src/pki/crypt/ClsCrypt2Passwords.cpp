// Keys from passwords, key wrapping, password hashes and one-time passwords.
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>

#include "core/platform/Psdk.h"
#include "crypto/cipher/_zvCryptAes2.h"
#include "crypto/ConstantTime.h"
#include "crypto/CryptDefs.h"
#include "crypto/hash/_zvHash.h"
#include "crypto/hash/HashState.h"
#include "crypto/kdf/_zvBcrypt.h"
#include "crypto/kdf/Hotp.h"
#include "crypto/kdf/PassPhrase.h"
#include "crypto/kdf/Pkcs5.h"
#include "pki/crypt/ClsCrypt2Ends.h"

// A conversion drops what the charset lacks, or what an encoding can't read. It may be the whole password.
bool ClsCrypt2::passwordBytes(const XString& password, const _zvCharset& charset, DataBuffer& out) {
    // Marked before the password goes in, so that its bytes are never held in an unmarked buffer.
    out.m_secure = true;
    out.secureClear();
    // An empty result counts as success for an empty password alone. If each character of a
    // password were dropped, it would otherwise give the same key as no password at all; its UTF-8
    // bytes are taken instead, as they are when the conversion fails.
    if (secret(password).getConverted(charset, out) && (password.isEmpty() || !out.empty())) return true;
    out.secureClear();
    return out.append(password.getUtf8Sb());
}

// For the schemes that end a password at a zero byte, where of UTF-16 only one character would count. Bytes that were
// given in an encoding do end there.
static const char* terminated(const XString& password, const _zvCharset& charset, DataBuffer& bytes) {
    // In UTF-16 "abc" has a zero as its second byte and would end after "a", so the UTF-8 text is
    // used. The pointer leads into password here and into bytes below, so both must outlive its
    // use.
    if (charset.getCodePage() > kLastBinaryEncoding && bytes.containsChar(0)) return password.getUtf8();
    // The terminator makes bytes one longer, so its size is no longer that of the password. Null
    // comes back when there is no room for it.
    return bytes.appendChar(0) ? reinterpret_cast<const char*>(bytes.getData2()) : nullptr;
}

// ---- PBKDF1 and PBKDF2 ----

static bool isKeyLength(int numBits, LogBase& log) {
    // The callers divide by 8 afterwards: 256 becomes 32 bytes, while 0, -8 and 12 are refused.
    return (numBits > 0 && numBits % 8 == 0) ||
           failWith(log, "The length of the key is given in bits, such as 256, and is a multiple of 8.");
}

// The name is matched without regard to case or outer blanks. An unknown name doesn't fail but
// means UTF-8, so a misspelt charset still gives a key.
static void setCharset(const XString& name, _zvCharset& charset) {
    StringBuffer trimmed(name.getUtf8());
    trimmed.trim2();
    trimmed.toLowerCase();
    if (!charset.setByName(trimmed.getString())) charset.setByName("utf-8");
}

// Keeps a new key along with the one that SHA-1 gives for the same input, for replaceByFormer.
// Both buffers are either empty or of the same size, and replaceByFormer relies on that when it
// uses an offset from one in the other.
void ClsCrypt2::rememberDerivedKey(const DataBuffer& key, DataBuffer& former) {
    m_derivedKey.secureClear();
    m_formerDerivedKey.secureClear();
    // A former key that wasn't made is empty and differs in size from a real key, so nothing is
    // kept. Equal keys aren't kept either, as replacing one by the other would change nothing.
    if (former.getSize() != key.getSize() || former.equals(key)) return;
    m_derivedKey.append(key);
    m_formerDerivedKey.takeData(former);
}

// For a part of the derived key, such as the first half.
bool ClsCrypt2::replaceByFormer(DataBuffer& part) const {
    const unsigned int n = part.getSize();
    const unsigned char* const start = m_derivedKey.getData2();
    // An empty part or an empty m_derivedKey finds nothing, and the method returns false with the
    // part unchanged.
    const unsigned char* const found =
        n && start ? DataBuffer::findBytes2(start, m_derivedKey.getSize(), part.getData2(), n) : nullptr;
    // The offset carries over. If a part of 16 bytes is found at offset 32 of a derived key of 48,
    // bytes 32 to 47 of the former key replace it. This stays within the former key because both
    // have the same size.
    if (found) memcpy(part.getData2(), m_formerDerivedKey.getData2() + (found - start), n);
    return found != nullptr;
}

// No salt is allowed and gives empty bytes. A salt that was given but decodes to nothing is
// refused, or the key would silently be made without it.
bool ClsCrypt2::decodeSalt(const XString& encoding, const XString& salt, DataBuffer& out) {
    out.clear();
    return salt.isEmpty() || (_clsEncode(encoding).decodeExactly(salt, out, m_log) && !out.empty()) ||
           failWith(m_log, "The salt does not conform to the encoding.");
}

bool ClsCrypt2::Pbkdf1(const XString& password, const XString& charsetName, const XString& hashAlg, const XString& salt,
                       int iterations, int numBits, const XString& encoding, XString& out) {
    MethodCall call(*this, "Pbkdf1");
    out.clear();
    _zvCharset charset;
    setCharset(charsetName, charset);
    SecretBytes bytes, saltBytes, key;
    if (!passwordBytes(password, charset, bytes) || !decodeSalt(encoding, salt, saltBytes) ||
        !isKeyLength(numBits, m_log))
        return call.ends(false);
    // The scheme reads a text that ends at a zero byte, and text may point into bytes. So bytes
    // has to stay as it is until the second derivation below is done.
    const char* text = terminated(password, charset, bytes);
    const bool ok = text && Pkcs5::Pbkdf1(text, hashAlg.getUtf8(), saltBytes, iterations, numBits / 8, key, m_log);
    if (m_log.m_verboseLogging) m_log.LogDataUint32("numDerivedBytes", key.getSize());
    SecretBytes former;
    // For names that wasSha1 accepts, the same input is derived again with SHA-1. The result of
    // this call isn't tested: if it gives nothing, former stays empty and no pair is kept.
    if (ok && CryptDefs::wasSha1(hashAlg.getUtf8()))
        Pkcs5::Pbkdf1Sha1(text, kSha1.digestSize, saltBytes, iterations, numBits / 8, former);
    // Called after a failure too. Then former is empty, and the pair of the derivation before is
    // forgotten without a new one.
    rememberDerivedKey(key, former);
    return call.ends(ok && encodeBy(encoding, key, out));
}

// Follows the steps of Pbkdf1, but passes the password as bytes with a length. Zero bytes count
// here, so terminated isn't needed and UTF-16 passwords are used as they are.
bool ClsCrypt2::Pbkdf2(const XString& password, const XString& charsetName, const XString& hashAlg, const XString& salt,
                       int iterations, int numBits, const XString& encoding, XString& out) {
    MethodCall call(*this, "Pbkdf2");
    out.clear();
    m_log.LogDataX("charset", charsetName);
    m_log.LogDataX("hashAlg", hashAlg);
    m_log.LogDataX("salt", salt);
    m_log.LogDataLong("iterationCount", iterations);
    m_log.LogDataLong("outputKeyBitLen", numBits);
    m_log.LogDataX("encoding", encoding);
    _zvCharset charset;
    setCharset(charsetName, charset);
    SecretBytes bytes, saltBytes, key;
    if (!passwordBytes(password, charset, bytes) || !decodeSalt(encoding, salt, saltBytes) ||
        !isKeyLength(numBits, m_log))
        return call.ends(false);
    // They gave what 1 gives, which is hardly slower to guess than the password itself.
    if (iterations < 1) return call.ends(failWith(m_log, "There must be at least 1 iteration, and better 600000."));
    m_log.LogDataUint32("numBytesSalt", saltBytes.getSize());
    // The hash goes in by the name that the caller gave; numBits has been checked above, so the
    // division leaves no remainder.
    const bool ok = Pkcs5::Pbkdf2_bin(bytes, hashAlg.getUtf8(), saltBytes, iterations, numBits / 8, key, m_log);
    m_log.LogDataUint32("pbkdf2ResultLen", key.getSize());
    SecretBytes former;
    // The condition has its own function, since the hash serves here as the function within PBKDF2
    // and not on its own as in Pbkdf1. The former key is again for replaceByFormer.
    if (ok && CryptDefs::wasSha1AsPrf(hashAlg.getUtf8()))
        Pkcs5::Pbkdf2_bin(bytes, "sha1", saltBytes, iterations, numBits / 8, former, m_log);
    rememberDerivedKey(key, former);
    return call.ends(ok && encodeBy(encoding, key, out));
}

// ---- PBES1 and PBES2 ----

bool ClsCrypt2::checkPbesToEncrypt(int cipher, const _zvSymSettings& settings) {
    // These demands are made for encrypting alone. newPbesCipher skips them when it decrypts, so a
    // message made with settings that are refused now can still be tried.
    if (!checkSettings(kSalt | kIv) || !CryptDefs::isHash(m_hashAlgorithm, m_log) ||
        !CryptDefs::isCipher(m_pbesAlgorithm.getUtf8(), cipher, settings, m_log))
        return false;
    // An empty password gets a warning and doesn't stop the encryption.
    if (m_pbesPassword.isEmpty()) m_log.LogData("warning", "PbesPassword is empty: anybody can decrypt this.");
    // PBES2 takes the key length from the settings and needs whole bytes. PBES1 isn't asked for a
    // length but is held to its two ciphers below.
    if (m_cryptAlgorithm == kPbes2) return isKeyLength(get_KeyLength(), m_log);
    return cipher == _zvCrypt::kDes || cipher == _zvCrypt::kRc2 ||
           failWith(m_log, "The PbesAlgorithm of \"pbes1\" is \"des\" or \"rc2\".");
}

// For decrypting, `ending` has the message's last blocks; for encrypting it is null.
_zvCrypt* ClsCrypt2::newPbesCipher(const DataBuffer* ending, _zvSymSettings& settings) {
    // The one pointer tells the direction and carries the data: null encrypts, anything else
    // decrypts. An empty message must therefore come as an empty buffer and not as null.
    const bool isPbes1 = m_cryptAlgorithm == kPbes1, encrypt = !ending;
    LogContextExitor context(
        m_log, isPbes1 ? (encrypt ? "encryptPbes1" : "decryptPbes1") : (encrypt ? "encryptPbes2" : "decryptPbes2"));
    m_lastAlgorithm = isPbes1 ? "pbes1" : "pbes2";
    if (m_log.m_verboseLogging) {
        m_log.LogData("algorithm", m_lastAlgorithm);
        m_log.LogDataX("pbesAlgorithm", m_pbesAlgorithm);
    }
    SecretBytes bytes;
    // The text may lie in bytes, which is why bytes lives until the cipher has been made.
    const char* password =
        passwordBytes(m_pbesPassword, m_charset, bytes) ? terminated(m_pbesPassword, m_charset, bytes) : nullptr;
    if (!password) return nullptr;
    StringBuffer hashName;
    CryptDefs::hashAlg_intToStr(m_hashAlgorithm, hashName);
    const int named = CryptDefs::encryptAlg_strToInt(m_pbesAlgorithm.getUtf8());
    // Earlier versions encrypted with AES under any other name.
    const int cipher = named < 0 ? int{_zvCrypt::kAes} : named;
    // Set before the check, because CryptDefs::isCipher is given these settings as well.
    settings.m_keyLength = get_KeyLength();
    if (encrypt && !checkPbesToEncrypt(cipher, settings)) return nullptr;
    // Held by a smart pointer, so that the cipher is freed when the padding turns out to be wrong.
    std::unique_ptr<_zvCrypt> made;
    if (isPbes1)
        made.reset(Pkcs5::newPbes1Cipher(password, hashName.getString(), cipher, m_salt, m_iterationCount, ending,
                                         settings, m_log));
    else
        made.reset(Pkcs5::newPbes2Cipher(password, hashName.getString(), cipher, get_KeyLength(),
                                         get_Rc2EffectiveKeyLength(), m_salt, m_iterationCount, m_symSettings.m_iv,
                                         ending, settings, m_log));
    // Padding can be tested when decrypting something that isn't empty, with a cipher and mode
    // that pad. In other cases a wrong password isn't noticed here.
    const bool isPadded = made && !encrypt && !ending->empty() && made->endsWithPadding(settings);
    // The last blocks are tried before the caller gets the cipher, so a wrong password usually
    // shows before any content has been decrypted. The caller owns what is released, and gets null
    // when no cipher could be made.
    if (!isPadded || made->paddingBehind(settings, *ending) > 0) return made.release();
    m_log.LogError("The padding is wrong: the password or a setting is another one, or the data are damaged.");
    return nullptr;
}

// Handles a message that is in memory as a whole. The ending is taken in both directions, but is
// passed on for decrypting alone, because its presence means just that.
bool ClsCrypt2::cryptPbes(bool encrypt, const DataBuffer& in, DataBuffer& out) {
    DataBuffer ending;
    _zvCrypt::endingOf(in, ending);
    _zvSymSettings settings;
    const std::unique_ptr<_zvCrypt> cipher(newPbesCipher(encrypt ? nullptr : &ending, settings));
    return cipher &&
           (encrypt ? cipher->encryptAll(settings, in, out, m_log) : cipher->decryptAll(settings, in, out, m_log));
}

// ---- The secret key of a password ----

bool ClsCrypt2::generateSecretKey(const XString& password, DataBuffer& out) {
    LogContextExitor context(m_log, "generateSecretKey");
    m_log.LogDataLong("charsetCodePage", m_charset.getCodePage());
    out.m_secure = true;
    out.secureClear();
    SecretBytes bytes;
    if (!passwordBytes(password, m_charset, bytes)) return false;
    PassPhrase::db2Key(bytes, out);
    m_log.LogDataUint32("numKeyMaterialBytes", out.getSize());
    m_log.LogDataLong("desiredKeyLengthInBits", get_KeyLength());
    // Cuts the material to the key length and never stretches it. With 128 bits 16 bytes remain;
    // if more is asked for than db2Key made, all of it stays. A negative length counts as 0 and
    // gives an empty key.
    return out.resize(std::min(out.getSize(), static_cast<unsigned int>(std::max(get_KeyLength(), 0) / 8)));
}

bool ClsCrypt2::GenerateSecretKey(const XString& password, DataBuffer& out) {
    MethodCall call(*this, "GenerateSecretKey");
    return call.ends(generateSecretKey(password, out));
}

bool ClsCrypt2::GenEncodedSecretKey(const XString& password, const XString& encoding, XString& out) {
    MethodCall call(*this, "GenEncodedSecretKey");
    // Emptied at the start, so that a refused encoding doesn't leave the key of an earlier call in
    // out.
    out.clear();
    StringBuffer name(encoding.getUtf8());
    name.trim2();
    // These names stand for charsets, and the bytes of a key needn't be characters in them. They
    // are refused before the key is derived.
    if (name.equalsIgnoreCase("ansi") || name.equalsIgnoreCase("ascii")) {
        m_log.LogError("Cannot use ansi/ascii for encoding binary bytes.");
        m_log.LogInfo(
            "Choose a different encoding, such as base64 or hex, that is capable of encoding all byte values as "
            "printable chars.");
        return call.ends(false);
    }
    SecretBytes key;
    return call.ends(generateSecretKey(password, key) && encodeBy(encoding, key, out));
}

// Sets the key and also keeps the password, because checkOpenSslEnc has to derive another key from
// it with the salt of each message.
bool ClsCrypt2::SetSecretKeyViaPassword(const XString& password) {
    MethodCall call(*this, "SetSecretKeyViaPassword");
    SecretBytes key;
    const bool made = generateSecretKey(password, key);
    // Runs even if no key was made, so a failure doesn't leave the former key in use. The flag is
    // set after it and thus speaks of the key that is now there.
    put_SecretKey(key);
    m_keyIsFromPassword = made && m_viaPassword.setSecString(m_secureKey, password.getUtf8(), m_log);
    return call.ends(m_keyIsFromPassword);
}

// The derivation of `openssl enc` without -pbkdf2: each digest is of the one before, the password and the salt.
static bool zvevp_bytesToKey(int hashId, const DataBuffer& passwordAndSalt, unsigned int size, DataBuffer& out) {
    SecretBytes digest, message;
    // Whole digests are appended until there is enough, so out can end up longer than size and the
    // caller takes the front. For 48 bytes SHA-256 takes two rounds and gives 64. The count
    // includes what is in out already, so it must come in empty.
    while (out.getSize() < size) {
        // In the first round digest is still empty, and the message is just the password and the
        // salt.
        message.copy(digest);
        if (!message.append(passwordAndSalt)) return false;
        digest.clear();
        _zvHash::doHash(message.getData2(), message.getSize(), hashId, digest);
        // A digest that stays empty would never bring out up to size, and the loop would not end.
        if (digest.empty() || !out.append(digest)) return false;
    }
    return true;
}

// Behind a header of `openssl enc`, sets key and IV from its salt, gives the own ones, which count again behind that
// message, and leaves the rest in `borrowed`.
bool ClsCrypt2::checkOpenSslEnc(DataBuffer& borrowed, DataBuffer& ownKey, DataBuffer& ownIv) {
    constexpr unsigned int kMagicSize = 8, kSaltSize = 8, kHeaderSize = kMagicSize + kSaltSize;
    // Data without the header are no failure: they are left as they are, and the object's own key
    // and IV stay in force.
    if (!borrowed.beginsWith("Salted__", kMagicSize)) return true;
    LogContextExitor context(m_log, "checkOpenSslEnc");
    if (m_log.m_verboseLogging) m_log.LogInfo("Detected openssl Salted__ header.");
    // The header has 16 bytes, 8 of the mark and 8 of salt. Exactly 16 pass and leave empty data
    // behind them.
    if (borrowed.getSize() < kHeaderSize) return failWith(m_log, "Not enough bytes for the salt.");

    const unsigned char* data = borrowed.getData2();
    // The sizes come from the key that is set now and from the block of the cipher, so both have
    // to be chosen before the message arrives.
    const unsigned int keySize = m_symSettings.m_secretKey.getSize(), blockSize = get_BlockSize();
    // An id below that of SHA-1, such as a negative one, is raised to SHA-1.
    const int hashId = std::max(CryptDefs::readAs(m_hashAlgorithm), int{_zvHash::idSha1});
    SecretBytes seed, derived;
    // The seed is the password in UTF-8 followed by the salt. The Charset property plays no part
    // here, unlike in generateSecretKey.
    if (!m_viaPassword.getSecBytesUtf8(m_secureKey, seed, m_log) || !seed.append(data + kMagicSize, kSaltSize) ||
        !zvevp_bytesToKey(hashId, seed, keySize + blockSize, derived))
        return false;
    if (m_log.m_verboseLogging) m_log.LogInfo("Generated openssl key/iv from password and salt.");
    // Saved before they are overwritten, and after the last step that can return false. A failure
    // therefore leaves the object's key and IV unchanged.
    ownKey.copy(m_symSettings.m_secretKey);
    ownIv.copy(m_symSettings.m_iv);
    m_symSettings.m_secretKey.copyData(derived.getData2(), keySize);
    // The IV follows the key in the derived bytes. With a key of 32 bytes and a block of 16, bytes
    // 0 to 31 are the key and 32 to 47 the IV.
    m_symSettings.setIV2(derived.getData2() + keySize, blockSize);
    // Moves the view past the header without copying, so the memory behind it must outlive
    // borrowed.
    borrowed.borrowData(data + kHeaderSize, borrowed.getSize() - kHeaderSize);
    return true;
}

// ---- AES key wrap ----

bool ClsCrypt2::wrapKey(const char* method, bool wrap, const XString& wrappingKey, const XString& key,
                        const XString& encoding, XString& out) {
    MethodCall call(*this, method);
    SecretBytes kek, in, result;
    // Both inputs are decoded before out is emptied, as a caller may pass the same string for a
    // key and for the result.
    const bool decoded = _clsEncode::decodeKey(secret(wrappingKey), encoding, kek, m_log) &&
                         _clsEncode::decodeKey(secret(key), encoding, in, m_log);
    StringBuffer& text = emptiedSecret(out);
    // An empty wrapping key is refused in both directions. The check of its size below is for
    // wrapping alone, so unwrapping leaves other sizes to the cipher.
    if (!decoded || kek.empty()) return call.ends(failWith(m_log, "Failed to decode input."));
    // Earlier versions filled up or cut keys of other sizes, and no other program unwraps that.
    if (wrap && kek.getSize() != 16 && kek.getSize() != 24 && kek.getSize() != 32)
        return call.ends(failWith(m_log, "The wrapping key must have 16, 24 or 32 bytes."));
    // The two functions must keep the same signature, or this choice no longer compiles.
    const auto work = wrap ? _zvCrypt::aesKeyWrap : _zvCrypt::aesKeyUnwrap;
    return call.ends(work(kek, in, result, m_log) && result.encodeDB(encoding.getUtf8(), text, m_log));
}

bool ClsCrypt2::AesKeyWrap(const XString& wrappingKey, const XString& key, const XString& encoding, XString& out) {
    return wrapKey("AesKeyWrap", true, wrappingKey, key, encoding, out);
}

bool ClsCrypt2::AesKeyUnwrap(const XString& wrappingKey, const XString& wrapped, const XString& encoding,
                             XString& out) {
    return wrapKey("AesKeyUnwrap", false, wrappingKey, wrapped, encoding, out);
}

// ---- As MySQL's AES_ENCRYPT and AES_DECRYPT ----

static bool mysqlKeyTransform(const DataBuffer& password, DataBuffer& key) {
    constexpr unsigned int kKeySize = 16;
    if (!key.resize(kKeySize)) return false;
    // Folds the password onto 16 bytes by XOR. Of 20 bytes, numbers 16 to 19 fall on 0 to 3 again;
    // a shorter password leaves zeros at the end. This counts on a key that starts as zeros.
    for (unsigned int i = 0; i < password.getSize(); ++i) key.getData2()[i % kKeySize] ^= password.byteAt(i);
    return true;
}

bool ClsCrypt2::cryptMySql(bool encrypt, const XString& password, const DataBuffer& in, DataBuffer& out) {
    _zvCharset ansi;
    ansi.setByName("ansi");
    // The settings are local, so neither the key, IV and mode of the object nor its charset has an
    // effect, and none of them is changed. ECB needs no IV.
    _zvSymSettings settings;
    settings.m_cipherMode = _zvSymSettings::kEcb;
    settings.m_keyLength = 128;
    SecretBytes bytes;
    if (!passwordBytes(password, ansi, bytes) || !mysqlKeyTransform(bytes, settings.m_secretKey)) return false;
    _zvCryptAes2 aes;
    return encrypt ? aes.encryptAll(settings, in, out, m_log) : aes.decryptAll(settings, in, out, m_log);
}

bool ClsCrypt2::MySqlAesEncrypt(const XString& text, const XString& password, XString& out) {
    MethodCall call(*this, "MySqlAesEncrypt");
    DataBuffer bytes, result;
    const bool ok = read(From::text(text), bytes) && cryptMySql(true, password, bytes, result);
    // The result is complete before out is emptied, so text and out may be the same string.
    result.toHexString(emptiedText(out));
    return call.ends(ok);
}

static bool isHex(const StringBuffer& text) {
    // An empty text passes, and the callers treat it as no bytes or as zero. A zero byte within
    // the text fails, because strspn stops there while getSize counts on.
    return strspn(text.getString(), "0123456789abcdefABCDEF") == text.getSize();
}

// The digits of a number in hex as people write it.
static void hexDigitsOf(const XString& text, StringBuffer& digits) {
    digits.setString(text.getUtf8());
    // Blanks go first, so that the prefix is found even behind them: " 0x00 12" becomes "0x0012"
    // and then "0012". An "0x" further on stays and makes isHex fail.
    for (const char blank : {' ', '\t', '\r', '\n'}) digits.removeCharOccurances(blank);
    if (digits.beginsWithIgnoreCase("0x")) digits.replaceFirstOccurance("0x", "", true);
}

bool ClsCrypt2::MySqlAesDecrypt(const XString& hex, const XString& password, XString& out) {
    MethodCall call(*this, "MySqlAesDecrypt");
    StringBuffer digits;
    hexDigitsOf(hex, digits);
    SecretBytes bytes, result;
    // The digits are tested before they are converted, so other characters are reported and not
    // left to the converter.
    const bool decoded = digits.getSize() == 0 || (isHex(digits) && digits.hexStringToBinary(bytes));
    if (!decoded) {
        m_log.LogError("Hex input invalid.");
        m_log.LogDataUint32("hexInputLength", digits.getSize());
    }
    // Padding takes 1 to 16 bytes of the last block, so 32 encrypted bytes give 16 to 31. If all
    // 32 come back, no padding was found, and that is what the sizes are compared for.
    bool ok = decoded && cryptMySql(false, password, bytes, result);
    // There always is padding, and the cipher has left what is none.
    if (ok && !bytes.empty() && result.getSize() == bytes.getSize())
        ok = failWith(m_log, "The padding is wrong: another password was used, or the data are damaged.");
    return call.ends(deliver(ok, result, To::text(out)));
}

// ---- bcrypt ----

// A password that begins with "$2b$" asks for that version, and doesn't include it.
bool ClsCrypt2::BCryptHash(const XString& password, XString& out) {
    MethodCall call(*this, "BCryptHash");
    constexpr char kVersion2b[] = "$2b$";
    _zvBcrypt hasher;
    hasher.m_version2b = secret(password).getUtf8Sb().beginsWith(kVersion2b);
    // Skips the 4 characters of the marker, so "$2b$secret" gives the hash of "secret". Without
    // the marker the text starts at its first character.
    const char* text = password.getUtf8() + (hasher.m_version2b ? strlen(kVersion2b) : 0);
    return call.ends(hasher.bcrypt(text, m_bcryptWorkFactor, emptiedText(out), m_log));
}

bool ClsCrypt2::BCryptVerify(const XString& password, const XString& hash) {
    MethodCall call(*this, "BCryptVerify");
    StringBuffer computed;
    computed.setSecureBuf(true);
    // The stored hash goes in as the setting, since it holds the version, the cost and the salt.
    // Hashing the password again with these gives the same text if it is the right one.
    if (!_zvBcrypt::bcrypt2(secret(password).getUtf8(), hash.getUtf8(), computed, m_log)) return call.ends(false);
    // The sizes are compared first, because the comparison reads as many bytes from hash as
    // computed has. It doesn't stop at the first difference, so its time doesn't tell how much of
    // the hash matched.
    return call.ends((computed.getSize() == hash.getSizeUtf8() &&
                      equalInConstantTime(computed.getString(), hash.getUtf8(), computed.getSize())) ||
                     failWith(m_log, "The password does not match the hash."));
}

// ---- One-time passwords ----

bool ClsCrypt2::hotp(const XString& key, const XString& encoding, uint64_t counter, int numDigits, int truncOffset,
                     const XString& hashAlg, XString& out) {
    SecretBytes bytes;
    if (key.isEmpty()) return failWith(m_log, "The secret is empty, and with that anybody has the password.");
    // A secret that isn't empty but decodes to nothing is refused for the same reason as an empty
    // one.
    if (!bytes.appendEncoded(secret(key).getUtf8(), encoding.getUtf8(), m_log) || bytes.empty())
        return failWith(m_log, "Failed to properly decode the secret.");
    const int hashId = _zvHash::hashId(hashAlg.getUtf8(), m_log);
    if (m_log.m_verboseLogging) m_log.LogDataLong("hashAlgId", hashId);
    // A negative id means that the name isn't known, and ends the call before an HMAC is tried.
    // The code is appended, so out has to be emptied for it.
    return hashId >= 0 && (appendHotp(bytes, counter, hashId, numDigits, truncOffset, emptiedSecret(out)) ||
                           failWith(m_log, "There is no HMAC with this hash algorithm."));
}

bool ClsCrypt2::Hotp(const XString& key, const XString& encoding, const XString& counterHex, int numDigits,
                     int truncOffset, const XString& hashAlg, XString& out) {
    MethodCall call(*this, "Hotp");
    out.clear();
    StringBuffer digits;
    hexDigitsOf(counterHex, digits);
    // A uint64_t holds 16 digits; with more, strtoull would give its largest value instead of an
    // error. "0x12 34" gives 4660. An empty text passes and means counter 0.
    if (!isHex(digits) || digits.getSize() > 2 * sizeof(uint64_t))
        return call.ends(failWith(m_log, "counterHex must be 8 bytes in size, such as 000000001234"));
    return call.ends(
        hotp(key, encoding, strtoull(digits.getString(), nullptr, 16), numDigits, truncOffset, hashAlg, out));
}

// With a date, say, the code would be that of another time.
static bool isUnixTime(const StringBuffer& text, LogBase& log) {
    // One leading minus is skipped, as a start before 1970 is allowed. An empty text passes; for
    // the current time it stands for the clock.
    const char* const digits = text.getString() + (text.charAt(0) == '-');
    return !*digits || StringBuffer(digits).isDecimalNumber(true) ||
           failWith(log, "Times are given in seconds since 1970, such as 1767225600.");
}

bool ClsCrypt2::Totp(const XString& key, const XString& encoding, const XString& startTime, const XString& currentTime,
                     int timeStep, int numDigits, int truncOffset, const XString& hashAlg, XString& out) {
    MethodCall call(*this, "Totp");
    out.clear();
    constexpr long long kEarliestStart = -99999999, kStartInstead = -30;
    StringBuffer given(currentTime.getUtf8()), givenStart(startTime.getUtf8());
    given.trim2();
    givenStart.trim2();
    if (!isUnixTime(given, m_log) || !isUnixTime(givenStart, m_log)) return call.ends(false);
    long long start = givenStart.int64Value();
    // Anything below the limit is replaced by -30. With a step of 30 seconds this puts the counter
    // one ahead of a start at 0: at time 59 it is 2 instead of 1.
    if (start < kEarliestStart) start = kStartInstead;
    // The clock is read when no time is given. The time is raised to 0 and to start if it lies
    // before them, so the difference can't be negative and the counter begins at 0.
    const long long now = std::max({given.getSize() ? given.int64Value() : Psdk::getCurrentUnixTime(), 0LL, start});
    // The subtraction is done without sign, so it can't overflow when start is negative and now is
    // very large. A step of 0 or less counts as 1, which also keeps the division from failing.
    // Time 59 with start 0 and step 30 gives 1.
    const uint64_t counter = (static_cast<uint64_t>(now) - static_cast<uint64_t>(start)) / std::max(timeStep, 1);
    DataBuffer counterBytes;
    // Logged as 8 bytes with the highest first, so counter 1 reads 0000000000000001. In this form
    // it can be given to Hotp as counterHex to get the same code.
    counterBytes.appendInt64_be(static_cast<int64_t>(counter));
    m_log.LogDataHexDb("counterHex", counterBytes);
    return call.ends(hotp(key, encoding, counter, numDigits, truncOffset, hashAlg, out));
}
