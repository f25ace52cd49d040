/*
 * Reads PuTTY key files of versions 2 and 3, and writes version 3. On loading, a PuttyFile is
 * parsed from the text, its secrets are derived from the password, the private part is decrypted
 * and the MAC checked, and only then is the key filled. On writing, the MAC is computed before the
 * encryption, because it covers the plaintext. In both directions the secrets have to be derived
 * first, since the cipher and the MAC take their keys from different parts of the same buffer.
 */
#include "core/codings/ContentCoding.h"
#include "core/log/LogContextExitor.h"
#include "core/strings/XString.h"
#include "crypto/cipher/_zvSymSettings.h"
#include "crypto/ConstantTime.h"
#include "crypto/hash/HmacState.h"
#include "crypto/kdf/Argon2.h"
#include "crypto/random/ZelvaneRand.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/curve25519/_zvEd25519Key.h"
#include "publickey/formats/SshKeyFields.h"
#include "publickey/formats/SshKeyFormats.h"

namespace {

constexpr unsigned int kCipherKeySize = 32, kIvSize = 16;

// The lines "Name: value" of a file, which have a fixed order.
class Lines {
  public:
    // Only the pointer is kept, so the text has to outlive this object.
    explicit Lines(const char* text) : m_text(text) {}

    bool field(const char* name, StringBuffer& value);
    bool number(const char* name, uint32_t& value);
    bool hex(const char* name, DataBuffer& bytes);
    bool base64(const char* countName, DataBuffer& bytes);  // a count of lines, and those lines

  private:
    bool appendLine(StringBuffer& out);

    // The part not read yet, which moves forward with each line.
    const char* m_text;
};

// False for an empty line or at the end of the text. All line ends in a row are skipped, so blank
// lines between two fields do no harm.
bool Lines::appendLine(StringBuffer& out) {
    const auto length = static_cast<unsigned int>(strcspn(m_text, "\r\n"));
    const bool ok = length && out.appendN(m_text, length);
    m_text += length;
    m_text += strspn(m_text, "\r\n");
    return ok;
}

bool Lines::field(const char* name, StringBuffer& value) {
    const size_t length = strlen(name);
    // A mismatch leaves the position alone, so the caller can try another name at the same place,
    // as read() does with "-2" and "-3".
    if (strncmp(m_text, name, length) != 0 || m_text[length] != ':') return false;
    // Just one blank belongs to the format; further ones are part of the value, which the MAC
    // covers. Looking one beyond the colon finds the terminating zero at worst.
    m_text += length + (m_text[length + 1] == ' ' ? 2 : 1);
    value.clear();
    // The result is ignored on purpose, because a value may be empty, as in a file without a
    // comment. The check below still finds an append that failed.
    appendLine(value);
    return !value.isIncomplete();
}

bool Lines::number(const char* name, uint32_t& value) {
    // Nine digits are 999999999 at most, which fits into 32 bits; ten might not. The value is set
    // even when the result is false.
    constexpr unsigned int kMostDigits = 9;
    StringBuffer digits;
    if (!field(name, digits)) return false;
    digits.trim2();
    value = digits.uintValue();
    return digits.getSize() <= kMostDigits && digits.isDecimalNumber(false);
}

bool Lines::hex(const char* name, DataBuffer& bytes) {
    StringBuffer digits;
    return field(name, digits) && bytes.appendEncoded(digits.getString(), "hex");
}

bool Lines::base64(const char* countName, DataBuffer& bytes) {
    StringBuffer encoded;
    // The lines of the private part pass through here as well.
    encoded.setSecureBuf(true);
    uint32_t count;
    if (!number(countName, count)) return false;
    for (; count; --count) {
        // A count beyond the lines that exist ends here at the end of the text, so a huge number
        // doesn't keep the loop running.
        if (!appendLine(encoded)) return false;
    }
    return ContentCoding::decodeBase64ToDb(encoded.getString(), encoded.getSize(), bytes);
}

// The content of one file, in whichever state the steps have brought it to: privatePart is
// ciphertext after read(), and crypt() replaces it by its plaintext, or the reverse on writing.
// For a file without encryption it is plaintext throughout.
struct PuttyFile {
    PuttyFile() { privatePart.m_secure = secrets.m_secure = true; }

    bool read(const char* text);
    bool readArgon2(Lines& lines);
    bool deriveSecrets(const XString& password, LogBase& log);
    bool deriveVersion2Secrets(const DataBuffer& password);
    bool crypt(SshKeyFields::Direction direction, LogBase& log);
    bool computeMac(DataBuffer& out) const;
    bool hasRightMac() const;
    bool fill(const _zvPublicKey& key, LogBase& log);
    bool write(StringBuffer& out) const;

    int version = 0;
    bool isEncrypted = false;
    StringBuffer keyName, encryption, comment;
    DataBuffer publicBlob, privatePart, salt, mac;
    Argon2 argon2;
    // Bytes 0 to 31, 32 to 47, and from 48 to the end. That last part has 20 bytes in version 2,
    // 32 in an encrypted version 3, and none in one without encryption.
    DataBuffer secrets;  // the cipher's key, its IV, and the key of the MAC
};

bool PuttyFile::readArgon2(Lines& lines) {
    StringBuffer kind;
    if (!lines.field("Key-Derivation", kind)) return false;
    // "Argon2id" changes nothing here, so it has to be the kind that Argon2 starts with. write()
    // counts on that too, as it puts down this name without looking at the kind.
    if (kind.equals("Argon2i"))
        argon2.kind = Argon2::kArgon2i;
    else if (kind.equals("Argon2d"))
        argon2.kind = Argon2::kArgon2d;
    else if (!kind.equals("Argon2id"))
        return false;
    return lines.number("Argon2-Memory", argon2.memoryKiB) && lines.number("Argon2-Passes", argon2.passes) &&
           lines.number("Argon2-Parallelism", argon2.lanes) && lines.hex("Argon2-Salt", salt);
}

bool PuttyFile::read(const char* text) {
    const char* start = strstr(text, SshKeyFormats::kPuttyMarker);
    if (!start) return false;
    // The marker ends just before the version, so "-2" or "-3" can be read like the name of a
    // field, with the key's algorithm as its value.
    Lines lines(start + strlen(SshKeyFormats::kPuttyMarker));
    if (lines.field("-2", keyName))
        version = 2;
    else if (lines.field("-3", keyName))
        version = 3;
    else
        return false;
    if (!lines.field("Encryption", encryption)) return false;
    isEncrypted = encryption.equals("aes256-cbc");
    // The calls stand in the order of the lines in the file, and can't be rearranged, because
    // Lines only reads forward. The Argon2 lines exist only in an encrypted file of version 3.
    return (isEncrypted || encryption.equals("none")) && lines.field("Comment", comment) &&
           lines.base64("Public-Lines", publicBlob) && (version == 2 || !isEncrypted || readArgon2(lines)) &&
           lines.base64("Private-Lines", privatePart) && lines.hex("Private-MAC", mac);
}

bool PuttyFile::deriveVersion2Secrets(const DataBuffer& password) {
    auto appendHash = [&](const void* prefix, size_t n) {
        HashState state(kSha1);
        Digest digest;
        state.add(prefix, n);
        state.add(password.getData2(), password.getSize());
        state.finish(digest);
        return secrets.append(digest, kSha1.digestSize);
    };
    constexpr char kMacPrefix[] = "putty-private-key-file-mac-key";
    // Two SHA-1 digests give 40 bytes, which are cut to the 32 of the key. With 16 zeros for the
    // IV and 20 bytes for the key of the MAC, that makes 68. The order of the calls is the layout
    // of the buffer. The last hash leaves out the terminating zero of its prefix.
    return appendHash("\0\0\0\0", 4) && appendHash("\0\0\0\1", 4) && secrets.resize(kCipherKeySize) &&
           secrets.appendCharN(0, kIvSize) && appendHash(kMacPrefix, sizeof kMacPrefix - 1);
}

bool PuttyFile::deriveSecrets(const XString& password, LogBase& log) {
    DataBuffer bytes;
    bytes.m_secure = true;
    // Without encryption the password is ignored, and the secrets come from an empty one.
    if (isEncrypted && !bytes.appendStr(password.getUtf8())) return false;
    if (version == 2) return deriveVersion2Secrets(bytes);
    if (!isEncrypted) return secrets.resize(kCipherKeySize + kIvSize);  // the key of the MAC is empty
    // 32 + 16 + 32 = 80 bytes from a single derivation.
    return argon2.derive(bytes, salt, kCipherKeySize + kIvSize + kSha256.digestSize, secrets, log);
}

bool PuttyFile::crypt(SshKeyFields::Direction direction, LogBase& log) {
    if (!isEncrypted) return true;
    DataBuffer result;
    if (!SshKeyFields::cryptAes(direction, _zvSymSettings::kCbc, secrets.getData2(), kCipherKeySize,
                                secrets.getDataAt2(kCipherKeySize), privatePart, result, log))
        return false;
    privatePart.takeData(result);
    return true;
}

bool PuttyFile::computeMac(DataBuffer& out) const {
    constexpr unsigned int kMacKeyAt = kCipherKeySize + kIvSize;
    DataBuffer covered;
    covered.m_secure = true;
    for (const StringBuffer* text : {&keyName, &encryption, &comment}) SshKeyFields::writeText(*text, covered);
    for (const DataBuffer* bytes : {&publicBlob, &privatePart}) SshKeyFields::writeString(*bytes, covered);
    const HashAlgorithm& hash = version == 2 ? kSha1 : kSha256;
    // Without derived secrets the subtraction would wrap around: deriveSecrets() has to have
    // succeeded, which leaves at least 48 bytes.
    HmacState hmac(hash, secrets.getData2() + kMacKeyAt, secrets.getSize() - kMacKeyAt);
    Digest digest;
    // The length in front of each of the five parts keeps bytes from moving from one to the next
    // unnoticed. Their order is fixed, and the private part counts with its padding.
    hmac.add(covered.getData2(), covered.getSize());
    hmac.finish(digest);
    // The loops ignore the results of their writes, so a failed one shows only here, and must not
    // end in a MAC over less than everything.
    return !covered.isIncomplete() && out.append(digest, hash.digestSize);
}

bool PuttyFile::hasRightMac() const {
    DataBuffer expected;
    // The sizes are compared first, because the comparison reads the same number of bytes from
    // both.
    return computeMac(expected) && mac.getSize() == expected.getSize() &&
           equalInConstantTime(expected.getData2(), mac.getData2(), mac.getSize());
}

// The caller sets isEncrypted and the comment before, and derives the secrets after, since the
// salt is made here.
bool PuttyFile::fill(const _zvPublicKey& key, LogBase& log) {
    constexpr unsigned int kSaltSize = 16;
    if (!SshKeyFields::checkPrivate(key, log) || !SshKeyFields::writeBlob(key, publicBlob, log)) return false;
    version = 3;
    // The name can't be null at this point, because writeBlob() has already failed for a key
    // without one.
    keyName.setString(SshKeyFormats::keyName(key, log));
    encryption.setString(isEncrypted ? "aes256-cbc" : "none");
    const bool hasValues = key.isEd25519()
                               ? SshKeyFields::writeString(key.getEd25519Key_careful()->m_private, privatePart)
                               : SshKeyFields::writePrivateValues(key, SshKeyFields::kInverseLast, privatePart, log);
    if (!hasValues || !isEncrypted) return hasValues;
    const unsigned int beyondBlocks = privatePart.getSize() % kIvSize;
    // With 84 bytes, 84 % 16 = 4 and the padding has 12, which makes 96. A size that is already a
    // multiple of 16 gets none.
    const unsigned int paddingSize = beyondBlocks ? kIvSize - beyondBlocks : 0;
    return ZelvaneRand::randomBytes2(kSaltSize, salt, log) && ZelvaneRand::randomBytes2(paddingSize, privatePart, log);
}

bool PuttyFile::write(StringBuffer& out) const {
    constexpr unsigned int kLineWidth = 64, kBytesInLine = 48;
    const auto field = [&](const char* name, const char* value) {
        out.append3(name, ": ", value);
        out.append("\r\n");
    };
    const auto number = [&](const char* name, unsigned int value) {
        StringBuffer digits;
        digits.append(value);
        field(name, digits.getString());
    };
    const auto hex = [&](const char* name, const DataBuffer& bytes) {
        StringBuffer digits;
        DataBuffer::toHexString2(bytes.getData2(), bytes.getSize(), false, digits, true);
        field(name, digits.getString());
    };
    const auto base64 = [&](const char* countName, const DataBuffer& bytes) {
        // 48 bytes make one line of 64 base64 characters, and a begun line counts: 100 bytes give
        // (100 + 47) / 48 = 3. The reader takes exactly this many lines, so the two widths have to
        // change together.
        number(countName, (bytes.getSize() + kBytesInLine - 1) / kBytesInLine);
        return SshKeyFields::writeBase64Lines(bytes, kLineWidth, "\r\n", out);
    };
    out.append(SshKeyFormats::kPuttyMarker);
    field("-3", keyName.getString());
    field("Encryption", encryption.getString());
    field("Comment", comment.getString());
    if (!base64("Public-Lines", publicBlob)) return false;
    if (isEncrypted) {
        field("Key-Derivation", "Argon2id");
        number("Argon2-Memory", argon2.memoryKiB);
        number("Argon2-Passes", argon2.passes);
        number("Argon2-Parallelism", argon2.lanes);
        hex("Argon2-Salt", salt);
    }
    if (!base64("Private-Lines", privatePart)) return false;
    hex("Private-MAC", mac);
    // The small helpers above drop the results of their appends; this check makes up for it.
    return !out.isIncomplete();
}

// The public part has to be loaded already: it decides the type, and the private values are
// checked against it. What follows the values is padding and isn't looked at.
bool readPrivateValues(const DataBuffer& privatePart, _zvPublicKey& key, LogBase& log) {
    SshKeyFields fields(privatePart);
    if (key.isRsa()) return fields.rsaPrivate(key, SshKeyFields::kInverseLast, log);
    if (key.isDsa()) return fields.dsaPrivate(key, log);
    if (key.isEcc()) return fields.ecdsaPrivate(key, log);
    // The seed is written as a little-endian number, so zeros at its end are left out.
    DataBuffer seed;
    seed.m_secure = true;
    // A seed that ends in two zeros arrives as 30 bytes and is filled up to 32 again. A longer one
    // is refused before the resize could cut it.
    return fields.string(seed) && seed.getSize() <= 32 && seed.resize(32) &&
           SshKeyFields::setEd25519Seed(seed.getData2(), key);
}

}  // namespace

bool SshKeyFormats::loadPutty(const char* text, const XString& password, _zvPublicKey& key, StringBuffer& comment,
                              LogBase& log) {
    LogContextExitor context(log, "fromPuttyPrivateKey");
    // Any failure empties the key, as the readers may have set some of its values by then.
    auto fail = [&](const char* message) {
        key.clearPublicKey();
        return failWith(log, message);
    };
    comment.clear();
    PuttyFile file;
    if (!file.read(text)) return fail("Invalid PuTTY key file, or one of another version than 2 and 3.");
    if (!file.deriveSecrets(password, log) || !file.crypt(SshKeyFields::kDecrypt, log))
        return fail("Failed to decrypt the PuTTY key.");
    // A wrong password normally shows up here and not in the decryption, which only needs whole
    // blocks. Nothing of the private part is parsed before this check.
    if (!file.hasRightMac())
        return fail(file.isEncrypted ? "Password is incorrect, or the file was changed." : "The file was changed.");
    if (!loadPublicBlob(file.publicBlob, key, log) || !readPrivateValues(file.privatePart, key, log))
        return fail("The private key is damaged, or isn't that of the public key.");
    return comment.append(file.comment) || fail("Not enough memory.");
}

bool SshKeyFormats::writePutty(const _zvPublicKey& key, const char* comment, const XString& password, StringBuffer& out,
                               LogBase& log) {
    out.clear();
    PuttyFile file;
    file.isEncrypted = !password.isEmpty();
    // Each step needs the results of those before it, and the first failure stops the chain, so
    // out stays empty unless write() is reached.
    return file.comment.setString(SshKeyFields::oneLine(comment)) && file.fill(key, log) &&
           file.deriveSecrets(password, log) && file.computeMac(file.mac) && file.crypt(SshKeyFields::kEncrypt, log) &&
           file.write(out);
}
