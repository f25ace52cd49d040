/*
 * Encrypts and decrypts byte ranges and strings with AES in one call. The byte methods go through
 * crypt, which builds settings and a cipher anew, so nothing is kept between calls. The string
 * methods put base64 around the byte methods and replace the text in place.
 */
#include "crypto/cipher/EasyAes.h"

#include "core/codings/ContentCoding.h"
#include "core/strings/StringBuffer.h"
#include "crypto/cipher/_zvCryptAes2.h"
#include "crypto/kdf/PassPhrase.h"

static bool crypt(bool encrypt, int keyBits, const char* keyText, const DataBuffer& key, const unsigned char* data,
                  unsigned int n, DataBuffer& out, LogBase& log) {
    out.clear();
    // Empty input succeeds with empty output before data and key are looked at, so encryption adds
    // no block of padding for it.
    if (n == 0) return true;
    if (!data) return false;
    _zvSymSettings settings;
    settings.setKeyLength(keyBits, _zvCrypt::kAes);
    if (keyText) {
        PassPhrase::str2Key(keyText, settings.m_secretKey);
    } else {
        settings.m_secretKey.append(key);
    }
    DataBuffer in;
    in.borrowData(data, n);
    _zvCryptAes2 aes;
    return encrypt ? aes.encryptAll(settings, in, out, log) : aes.decryptAll(settings, in, out, log);
}

bool EasyAes::encryptData(int keyBits, const char* keyText, const DataBuffer& key, const unsigned char* data,
                          unsigned int n, DataBuffer& out, LogBase& log) {
    return crypt(true, keyBits, keyText, key, data, n, out, log);
}

bool EasyAes::decryptData(int keyBits, const char* keyText, const DataBuffer& key, const unsigned char* data,
                          unsigned int n, DataBuffer& out, LogBase& log) {
    return crypt(false, keyBits, keyText, key, data, n, out, log);
}

bool EasyAes::aesEncryptString(int keyBits, const char* keyText, StringBuffer& text, LogBase& log) {
    if (text.getSize() == 0) return true;
    DataBuffer noKey, encrypted;
    // A null keyText must fail here; passed on, it would select the empty noKey.
    const bool ok =
        keyText && encryptData(keyBits, keyText, noKey, reinterpret_cast<const unsigned char*>(text.getString()),
                               text.getSize(), encrypted, log);
    // The plain text must be gone before the base64 is written to the same object.
    text.secureClear();
    return ok && ContentCoding::encodeBase64_noCrLf(encrypted.getData2(), encrypted.getSize(), text);
}

bool EasyAes::aesDecryptString(int keyBits, const char* keyText, StringBuffer& text, LogBase& log) {
    if (text.getSize() == 0) return true;
    DataBuffer noKey, encrypted, plain;
    plain.m_secure = true;
    // Text that decodes to no bytes is refused here, because crypt would report success for it.
    const bool ok = keyText && ContentCoding::decodeBase64ToDb(text.getString(), text.getSize(), encrypted) &&
                    !encrypted.empty() &&
                    decryptData(keyBits, keyText, noKey, encrypted.getData2(), encrypted.getSize(), plain, log);
    text.clear();
    return ok && text.append(plain);
}
