#include "core/base/InputLimits.h"
#include "core/base/PasswordRounds.h"
#include "core/log/LogContextExitor.h"
#include "core/strings/XString.h"
#include "crypto/cipher/_zvSymSettings.h"
#include "crypto/kdf/_zvBcrypt.h"
#include "crypto/random/ZelvaneRand.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/curve25519/_zvEd25519Key.h"
#include "publickey/formats/SshKeyFields.h"
#include "publickey/formats/SshKeyFormats.h"
#include "publickey/rsa/rsa_key.h"

static constexpr char kMagic[] = "openssh-key-v1";  // with its zero byte

namespace {

struct Cipher {
    const char* name;
    int mode;
    unsigned int keySize;
};

struct KeyFile {
    StringBuffer cipher, kdf;
    DataBuffer kdfOptions, publicBlob, privatePart;
};

}  // namespace

static constexpr Cipher kCiphers[] = {
    {"aes128-ctr", _zvSymSettings::kCtr, 16}, {"aes192-ctr", _zvSymSettings::kCtr, 24},
    {"aes256-ctr", _zvSymSettings::kCtr, 32}, {"aes128-cbc", _zvSymSettings::kCbc, 16},
    {"aes192-cbc", _zvSymSettings::kCbc, 24}, {"aes256-cbc", _zvSymSettings::kCbc, 32},
};

static bool fail(const char* message, LogBase& log) { return failWith(log, message); }

static bool readFile(const DataBuffer& bytes, KeyFile& file) {
    SshKeyFields fields(bytes, sizeof kMagic);
    unsigned int numKeys;
    file.privatePart.m_secure = true;
    return bytes.beginsWith(kMagic, sizeof kMagic) && fields.text(file.cipher) && fields.text(file.kdf) &&
           fields.string(file.kdfOptions) && fields.uint32(numKeys) && numKeys == 1 && fields.string(file.publicBlob) &&
           fields.string(file.privatePart);
}

static bool cryptPart(SshKeyFields::Direction direction, KeyFile& file, const XString& password, LogBase& log) {
    constexpr unsigned int kIvSize = 16;
    if (file.cipher.equals("none")) return true;
    const Cipher* cipher = nullptr;
    for (const Cipher& row : kCiphers) {
        if (file.cipher.equals(row.name)) cipher = &row;
    }
    if (!cipher || !file.kdf.equals("bcrypt")) {
        log.LogDataSbN("cipherName", file.cipher, 64);
        log.LogDataSbN("kdfName", file.kdf, 64);
        return fail("Unsupported encryption of the OpenSSH private key.", log);
    }
    SshKeyFields options(file.kdfOptions);
    DataBuffer salt, derived, result;
    unsigned int rounds;
    if (!options.string(salt) || !options.uint32(rounds))
        return fail("The options of the key's encryption are damaged.", log);
    if (rounds > InputLimits::kBcryptRounds) {
        log.LogDataUint32("rounds", rounds);
        return fail("The key's encryption is to take more rounds of bcrypt than are allowed.", log);
    }
    if (password.isEmpty()) return fail("The key is encrypted, and no password was given.", log);
    constexpr uint64_t kCostOfRound = InputLimits::kPasswordRoundsOfCall / InputLimits::kBcryptRounds;
    if (!PasswordRounds::take(rounds * kCostOfRound, log)) return false;
    derived.m_secure = true;
    if (!derived.resize(cipher->keySize + kIvSize) ||
        !_zvBcrypt::pbkdf(password.getUtf8(), password.getSizeUtf8(), salt.getData2(), salt.getSize(), rounds,
                          derived.getData2(), derived.getSize()))
        return fail("Failed to derive a key from the password.", log);
    if (!SshKeyFields::cryptAes(direction, cipher->mode, derived.getData2(), cipher->keySize,
                                derived.getDataAt2(cipher->keySize), file.privatePart, result, log))
        return false;
    file.privatePart.takeData(result);
    return true;
}

// The private part repeats the name and the public values. They are passed over: the private ones must fit the blob.
static bool readPrivateValues(SshKeyFields& fields, _zvPublicKey& key, LogBase& log) {
    int numRepeated = 3;
    if (key.isDsa()) numRepeated = 5;
    if (key.isEd25519()) numRepeated = 2;
    DataBuffer value;
    value.m_secure = true;
    for (int i = 0; i < numRepeated; ++i) {
        if (!fields.string(value)) return false;
    }
    if (key.isRsa()) return fields.rsaPrivate(key, SshKeyFields::kInverseFirst, log);
    if (key.isDsa()) return fields.dsaPrivate(key, log);
    if (key.isEcc()) return fields.ecdsaPrivate(key, log);
    return fields.string(value) && value.getSize() == 64 && SshKeyFields::setEd25519Seed(value.getData2(), key);
}

static bool readKey(const DataBuffer& bytes, const XString& password, _zvPublicKey& key, StringBuffer& comment,
                    LogBase& log) {
    KeyFile file;
    if (!readFile(bytes, file)) return fail("Invalid OpenSSH private key.", log);
    if (!SshKeyFormats::loadPublicBlob(file.publicBlob, key, log) ||
        !cryptPart(SshKeyFields::kDecrypt, file, password, log))
        return false;
    SshKeyFields fields(file.privatePart);
    unsigned int check, checkAgain;
    if (!fields.uint32(check) || !fields.uint32(checkAgain) || check != checkAgain)
        return fail("Password is incorrect.", log);
    return (readPrivateValues(fields, key, log) && fields.text(comment)) ||
           fail("The private key is damaged, or isn't that of the public key.", log);
}

bool SshKeyFormats::isOpenSshKeyV1(const DataBuffer& bytes) { return bytes.beginsWith(kMagic, sizeof kMagic - 1); }

bool SshKeyFormats::loadOpenSshKeyV1(const DataBuffer& bytes, const XString& password, _zvPublicKey& key,
                                     StringBuffer& comment, LogBase& log) {
    LogContextExitor context(log, "loadOpenSshKeyV1");
    comment.clear();
    if (readKey(bytes, password, key, comment, log)) return true;
    key.clearPublicKey();
    return false;
}

// ---- Writing ----

static bool writeKeyValues(const _zvPublicKey& key, const DataBuffer& blob, DataBuffer& out, LogBase& log) {
    const rsa_key* const rsa = key.getRsaKey_careful();  // whose public values stand in the other order here
    const bool hasPublic =
        rsa ? SshKeyFields::writeText("ssh-rsa", out) && SshKeyFields::writeNumbers({&rsa->n, &rsa->e}, out)
            : out.append(blob);
    if (!hasPublic) return false;
    const _zvEd25519Key* const ed = key.getEd25519Key_careful();
    if (!ed) return SshKeyFields::writePrivateValues(key, SshKeyFields::kInverseFirst, out, log);
    return out.appendUint32_be(ed->m_private.getSize() + ed->m_public.getSize()) && out.append(ed->m_private) &&
           out.append(ed->m_public);
}

static bool makePrivatePart(const _zvPublicKey& key, const char* comment, KeyFile& file, LogBase& log) {
    const unsigned int blockSize = file.cipher.equals("none") ? 8 : 16;
    DataBuffer& out = file.privatePart;
    out.m_secure = true;
    // A number twice, which shows the reader that the password was right.
    if (!ZelvaneRand::randomBytes2(4, out, log) || !out.append(out) ||
        !writeKeyValues(key, file.publicBlob, out, log) ||
        !SshKeyFields::writeText(SshKeyFields::oneLine(comment), out))
        return false;
    for (unsigned char filler = 1; out.getSize() % blockSize; ++filler) {
        if (!out.appendChar(filler)) return false;
    }
    return true;
}

static bool chooseEncryption(bool encrypts, KeyFile& file, LogBase& log) {
    constexpr unsigned int kSaltSize = 16, kRounds = 16;
    file.cipher.setString(encrypts ? "aes256-ctr" : "none");
    file.kdf.setString(encrypts ? "bcrypt" : "none");
    return !encrypts ||
           (file.kdfOptions.appendUint32_be(kSaltSize) && ZelvaneRand::randomBytes2(kSaltSize, file.kdfOptions, log) &&
            file.kdfOptions.appendUint32_be(kRounds));
}

bool SshKeyFormats::writeOpenSshKeyV1(const _zvPublicKey& key, const char* comment, const XString& password,
                                      StringBuffer& out, LogBase& log) {
    constexpr unsigned int kLineWidth = 70;
    out.clear();
    KeyFile file;
    if (!SshKeyFields::checkPrivate(key, log) || !SshKeyFields::writeBlob(key, file.publicBlob, log) ||
        !chooseEncryption(!password.isEmpty(), file, log) || !makePrivatePart(key, comment, file, log) ||
        !cryptPart(SshKeyFields::kEncrypt, file, password, log))
        return false;
    DataBuffer bytes;
    bytes.m_secure = true;
    // ssh-keygen refuses CR LF.
    return bytes.append(kMagic, sizeof kMagic) && SshKeyFields::writeText(file.cipher, bytes) &&
           SshKeyFields::writeText(file.kdf, bytes) && SshKeyFields::writeString(file.kdfOptions, bytes) &&
           bytes.appendUint32_be(1) && SshKeyFields::writeString(file.publicBlob, bytes) &&
           SshKeyFields::writeString(file.privatePart, bytes) && out.append("-----BEGIN OPENSSH PRIVATE KEY-----\n") &&
           SshKeyFields::writeBase64Lines(bytes, kLineWidth, "\n", out) &&
           out.append("-----END OPENSSH PRIVATE KEY-----\n");
}
