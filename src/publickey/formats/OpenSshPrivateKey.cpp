#include "core/log/LogContextExitor.h"
#include "core/strings/XString.h"
#include "crypto/cipher/_zvSymSettings.h"
#include "crypto/kdf/_zvBcrypt.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/formats/SshKeyFields.h"
#include "publickey/formats/SshKeyFormats.h"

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

static bool fail(const char* message, LogBase& log) {
    log.LogError(message);
    return false;
}

static bool readFile(const DataBuffer& bytes, KeyFile& file) {
    SshKeyFields fields(bytes, sizeof kMagic);
    unsigned int numKeys;
    file.privatePart.m_secure = true;
    return bytes.beginsWith(kMagic, sizeof kMagic) && fields.text(file.cipher) && fields.text(file.kdf) &&
           fields.string(file.kdfOptions) && fields.uint32(numKeys) && numKeys == 1 && fields.string(file.publicBlob) &&
           fields.string(file.privatePart);
}

static bool decrypt(KeyFile& file, const XString& password, LogBase& log) {
    constexpr unsigned int kIvSize = 16, kMostRounds = 100000;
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
    DataBuffer salt, derived, plaintext;
    unsigned int rounds;
    if (!options.string(salt) || !options.uint32(rounds) || !rounds || rounds > kMostRounds)
        return fail("The salt or the number of bcrypt rounds is out of range.", log);
    if (password.isEmpty()) return fail("The key is encrypted, and no password was given.", log);
    derived.m_secure = true;
    if (!derived.resize(cipher->keySize + kIvSize) ||
        !_zvBcrypt::pbkdf(password.getUtf8(), password.getSizeUtf8(), salt.getData2(), salt.getSize(), rounds,
                          derived.getData2(), derived.getSize()))
        return fail("Failed to derive a key from the password.", log);
    if (!SshKeyFields::decryptAes(cipher->mode, derived.getData2(), cipher->keySize,
                                  derived.getDataAt2(cipher->keySize), file.privatePart, plaintext, log))
        return false;
    file.privatePart.takeData(plaintext);
    return true;
}

// The private part repeats the name and the public values. They are passed over: the private ones must fit the blob.
static bool readPrivateValues(SshKeyFields& fields, _zvPublicKey& key, LogBase& log) {
    const int numRepeated = key.isDsa() ? 5 : key.isEd25519() ? 2 : 3;
    DataBuffer value;
    value.m_secure = true;
    for (int i = 0; i < numRepeated; ++i) {
        if (!fields.string(value)) return false;
    }
    if (key.isRsa()) return fields.rsaPrivate(key, true, log);
    if (key.isDsa()) return fields.dsaPrivate(key, log);
    if (key.isEcc()) return fields.ecdsaPrivate(key, log);
    return fields.string(value) && value.getSize() == 64 && SshKeyFields::setEd25519Seed(value.getData2(), key);
}

static bool readKey(const DataBuffer& bytes, const XString& password, _zvPublicKey& key, StringBuffer& comment,
                    LogBase& log) {
    KeyFile file;
    if (!readFile(bytes, file)) return fail("Invalid OpenSSH private key.", log);
    if (!SshKeyFormats::loadPublicBlob(file.publicBlob, key, log) || !decrypt(file, password, log)) return false;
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
