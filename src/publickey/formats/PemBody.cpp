/*
 * Takes apart the text inside a PEM block, and decrypts or encrypts a key in the traditional form.
 * For decryption, the cipher's name and the IV come from the DEK-Info field and the ciphertext
 * from the base64; then one form of the password after another is tried until the plaintext looks
 * like a key. Encryption goes the other way with a new random IV. Both directions get their key
 * and cipher settings from prepare(), so they can't drift apart.
 */
#include "publickey/formats/PemBody.h"

#include <memory>

#include "asn1/BerHeader.h"
#include "core/codings/ContentCoding.h"
#include "core/log/LogContextExitor.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/XString.h"
#include "crypto/cipher/_zvCrypt.h"
#include "crypto/hash/HashState.h"
#include "crypto/kdf/PasswordBytes.h"
#include "crypto/random/ZelvaneRand.h"
#include "publickey/_zvPublicKey.h"

// ---- Lines ----

static size_t lineLength(const char* line) { return strcspn(line, "\r\n"); }

// Steps over a single line end, be it CR, LF or CRLF, so that an empty line still shows up as a
// line. At the end of the text it stays where it is.
static const char* nextLine(const char* line) {
    line += lineLength(line);
    if (*line == '\r') ++line;
    return *line == '\n' ? line + 1 : line;
}

// Also true at the end of the text, where both lengths are 0. The loops over lines need that to
// stop when there is no empty line.
static bool isBlank(const char* line) { return strspn(line, " \t") == lineLength(line); }

bool PemBody::getHeaderField(const StringBuffer& body, const char* name, StringBuffer& value) {
    value.clear();
    const auto nameLength = static_cast<unsigned int>(strlen(name));
    // The search ends at the first blank line, so nothing in the base64 is taken for a field.
    for (const char* line = body.getString(); !isBlank(line); line = nextLine(line)) {
        line += strspn(line, " \t");
        // The colon has to follow the name at once, or a longer name with the same beginning would
        // match.
        if (zvStrNICmp(line, name, nameLength) != 0 || line[nameLength] != ':') continue;
        const char* start = line + nameLength + 1;
        value.appendN(start, static_cast<unsigned int>(lineLength(start)));
        value.trim2();
        return true;
    }
    return false;
}

bool PemBody::getDekInfo(const StringBuffer& body, StringBuffer& algorithm, DataBuffer& iv) {
    iv.clear();
    if (!getHeaderField(body, "DEK-Info", algorithm)) return false;
    // This has to come before the cut at the comma, which takes the IV's digits away. Without a
    // comma the IV stays empty, and openSshPasswordToSecretKey() refuses it later.
    if (const char* comma = algorithm.findFirstChar(',')) iv.appendEncoded(comma + 1, "hex");
    algorithm.chopAtFirstChar(',');
    algorithm.trim2();
    return true;
}

// Behind the empty line; where that got lost, from the first line that can only be base64.
static const char* findData(const char* body) {
    constexpr size_t kLongerThanHeaders = 60;
    // Base64 has no colon, so a body without one has no header fields.
    if (!strchr(body, ':')) return body;
    const char* line = body;
    while (!isBlank(line)) line = nextLine(line);
    if (*line) return line;
    for (line = body; *line; line = nextLine(line)) {
        // A header line can hardly pass for data here: "DEK-Info: AES-256-CBC," and 32 hex digits
        // make 22 + 32 = 54 characters, and there is a blank in it. If no line fits, the end of
        // the text is returned, and getData() is false for want of bytes.
        if (lineLength(line) > kLongerThanHeaders && strcspn(line, " \"\r\n") == lineLength(line)) break;
    }
    return line;
}

bool PemBody::getData(const StringBuffer& body, DataBuffer& out) {
    const char* data = findData(body.getString());
    out.secureClear();
    return ContentCoding::decodeBase64ToDb(data, zvStrLen(data), out) && out.getSize();
}

// ---- Traditional encryption ----

namespace {
// A cipher as DEK-Info names it, what the settings need for it, and the message for the log when
// it fails.
struct Cipher {
    const char* name;
    int id, keyBits, mode;
    const char* failure;
};
}  // namespace

// The first row is also the one that writeEncrypted() uses, so it has to stay first.
static constexpr Cipher kCiphers[] = {
    {"DES-EDE3-CBC", _zvCrypt::kDes, 192, _zvSymSettings::kCbc, "3DES decryption failed."},
    {"DES-EDE3-CFB", _zvCrypt::kDes, 192, _zvSymSettings::kCfb, "3DES decryption failed."},
    {"AES-128-CBC", _zvCrypt::kAes, 128, _zvSymSettings::kCbc, "PEM AES decryption failed."},
    {"AES-192-CBC", _zvCrypt::kAes, 192, _zvSymSettings::kCbc, "PEM AES decryption failed."},
    {"AES-256-CBC", _zvCrypt::kAes, 256, _zvSymSettings::kCbc, "PEM AES decryption failed."},
    {"DES-CBC", _zvCrypt::kDes, 64, _zvSymSettings::kCbc, "DES decryption failed."},
};
static constexpr unsigned int kSaltSize = 8;

bool PemBody::openSshPasswordToSecretKey(const char* password, DataBuffer& key, const DataBuffer& iv, LogBase& log) {
    key.m_secure = true;
    key.secureClear();
    // The salt is read straight from the IV's first 8 bytes, so a shorter IV has to be refused
    // before the loop.
    if (iv.getSize() < kSaltSize) return failWith(log, "No IV found in DEK-Info header.");
    for (int half = 0; password && half < 2; ++half) {
        HashState state(kMd5);
        Digest digest;
        // In the first pass the key is still empty, so the first 16 bytes are the MD5 of password
        // and salt. The second pass puts those 16 bytes in front, which gives 32 in all.
        state.add(key.getData2(), key.getSize());
        state.add(password, strlen(password));
        state.add(iv.getData2(), kSaltSize);
        state.finish(digest);
        if (!key.append(digest, kMd5.digestSize)) return false;
    }
    return password != nullptr;
}

// The cipher, with its settings; null after a failure.
static std::unique_ptr<_zvCrypt> prepare(const Cipher& cipher, const char* password, const DataBuffer& iv,
                                         _zvSymSettings& settings, LogBase& log) {
    if (!PemBody::openSshPasswordToSecretKey(password, settings.m_secretKey, iv, log)) return nullptr;
    // The derivation gives 32 bytes whatever the cipher is, and the front of them is the key: 24
    // for triple DES with its 192 bits, 16 for AES-128, 8 for DES.
    settings.m_secretKey.resize(static_cast<unsigned int>(cipher.keyBits / 8));
    settings.setKeyLength(cipher.keyBits, cipher.id);
    settings.m_cipherMode = cipher.mode;
    // The cipher gets the whole IV, 16 bytes for AES, although only 8 of them went into the key.
    settings.setIV(iv);
    return std::unique_ptr<_zvCrypt>(_zvCrypt::createNewCrypt(cipher.id));
}

// Padding that isn't as it should be stays behind the key, and does no harm there.
static bool looksLikeKey(const DataBuffer& plaintext) {
    constexpr unsigned int kSequence = 0x30, kMostPadding = 16;
    BerHeader header;
    if (plaintext.firstByte() != kSequence || !header.parseAsnHeader(plaintext.getData2(), plaintext.getSize()))
        return false;
    // A header 30 82 04 A4 gives 4 + 1188 = 1192 bytes. A plaintext of 1200 fits, as 8 bytes of
    // padding are within the 16 allowed; one of 1191 or of 1209 doesn't. The sum has 64 bits, so a
    // huge length can't wrap around and pass.
    const uint64_t size = uint64_t{header.headerLength} + header.contentLength;
    return size <= plaintext.getSize() && size + kMostPadding >= plaintext.getSize();
}

static const Cipher* findCipher(StringBuffer& algorithm, LogBase& log) {
    // The caller's string itself is changed, so that the comparison with the table works for names
    // in any case.
    algorithm.toUpperCase();
    if (!algorithm.getSize()) {
        log.LogInfo("No encryption algorithm found in DEK-Info header");
        return nullptr;
    }
    log.LogDataSbN("encryptionAlg", algorithm, 32);
    for (const Cipher& cipher : kCiphers) {
        if (algorithm.equals(cipher.name)) return &cipher;
    }
    log.LogError("Unsupported PEM encryption algorithm");
    log.LogDataSbN("algorithm", algorithm, 32);
    return nullptr;
}

bool PemBody::decrypt(const StringBuffer& body, const XString& password, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "decryptPem");
    out.m_secure = true;
    out.secureClear();
    StringBuffer algorithm;
    DataBuffer iv, encrypted;
    encrypted.m_secure = true;
    // Not the end yet: the name stays empty, and findCipher() returns null for it.
    if (!getDekInfo(body, algorithm, iv)) log.LogError("No DEK-Info header field.");
    if (!getData(body, encrypted)) {
        log.LogError("no key base64 data.");
        return failWith(log, "Failed to parse encrypted openssl PEM.");
    }
    const Cipher* cipher = findCipher(algorithm, log);
    if (!cipher) return false;
    log.LogDataUint32("ivNumBytes", iv.getSize());
    log.LogDataUint32("encNumBytes", encrypted.getSize());
    const PasswordBytes passwords(password);
    for (int i = 0; const char* bytes = passwords.forReading(i); ++i) {
        _zvSymSettings settings;
        const auto crypt = prepare(*cipher, bytes, iv, settings, log);
        // A failure of the cipher ends the search, while a plaintext that doesn't look like a key
        // only leads to the next form of the password.
        if (!crypt || !crypt->decryptAll(settings, encrypted, out, log)) return failWith(log, cipher->failure);
        if (looksLikeKey(out)) return true;
        // The garbage of a wrong password is wiped before the next try, and doesn't reach the
        // caller after the last one.
        out.secureClear();
    }
    if (password.isEmpty()) log.LogData("cause", "The key is encrypted, and no password is given.");
    return failWith(log, "Password may be incorrect.");
}

bool PemBody::writeEncrypted(const char* label, const DataBuffer& der, const XString& password, StringBuffer& out,
                             LogBase& log) {
    if (password.isEmpty()) log.LogData("warning", "The password is empty: anybody can read the key.");
    const Cipher& cipher = kCiphers[0];  // triple DES, which all readers of this form know
    DataBuffer iv, encrypted;
    _zvSymSettings settings;
    // These 8 bytes are both the salt of the key and the IV, as the block of triple DES has 8
    // bytes too.
    if (!ZelvaneRand::randomBytes2(kSaltSize, iv, log)) return false;
    const auto crypt = prepare(cipher, PasswordBytes(password).forWriting(), iv, settings, log);
    StringBuffer headers;
    return crypt && crypt->encryptAll(settings, der, encrypted, log) &&
           headers.append3("Proc-Type: 4,ENCRYPTED\r\nDEK-Info: ", cipher.name, ",") &&
           headers.appendHexDataNoWS(iv.getData2(), iv.getSize(), false) && headers.append("\r\n\r\n") &&
           _zvPublicKey::derToPem(label, encrypted, out, headers.getString());
}
