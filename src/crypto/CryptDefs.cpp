#include "crypto/CryptDefs.h"

#include <cctype>
#include <cstring>
#include <initializer_list>

#include "core/base/CritSecExitor.h"
#include "core/base/Lasting.h"
#include "core/log/FailWith.h"
#include "core/strings/StringBuffer.h"
#include "crypto/cipher/_zvCrypt.h"
#include "crypto/cipher/_zvSymSettings.h"
#include "crypto/hash/_zvHash.h"

namespace {

// ---- Texts that name nothing ----

// They stay for the process, so that an id is enough to keep one in a setting. When there is no more room, the last
// place stands for all others.
class UnknownNames {
  public:
    int idOf(const char* name) {
        CritSecExitor lock(&m_lock);
        char text[kMostLetters + 1] = {};
        strncpy(text, name, kMostLetters);
        for (char& c : text) {
            if (c && !isprint(static_cast<unsigned char>(c))) c = '?';
        }
        int i = 0;
        while (i < m_count && strcmp(m_names[i], text) != 0) ++i;
        if (i == m_count && m_count < kMostNames) memcpy(m_names[m_count++], text, sizeof text);
        return -1 - (i < kMostNames ? i : kMostNames);
    }

    void get(int id, StringBuffer& out) {
        CritSecExitor lock(&m_lock);
        const int i = -1 - id;
        out.append(id == _zvHash::idNone ? "none" : i >= 0 && i < m_count ? m_names[i] : "unknown");
    }

  private:
    static constexpr int kMostNames = 100, kMostLetters = 63;

    ZelvaneCritSec m_lock;
    char m_names[kMostNames][kMostLetters + 1];
    int m_count = 0;
};

UnknownNames& unknownNames() { return lasting<UnknownNames>(); }

bool refuse(int id, const char* kind, const char* taken, LogBase& log) {
    StringBuffer name;
    unknownNames().get(id, name);
    return failWithName(log, name.getString(), kind, taken);
}

// ---- Reading ----

struct Name {
    const char* text;
    int id;
};

// The name in small letters, without blanks and the marks between its parts.
void normalize(const char* name, StringBuffer& out) {
    for (; name && *name; ++name) {
        if (!strchr(" \t\r\n-_/", *name)) out.appendChar(static_cast<char>(tolower(static_cast<unsigned char>(*name))));
    }
}

template <int count>
int find(const Name (&names)[count], const StringBuffer& name, int otherwise) {
    for (const Name& entry : names) {
        if (name.equals(entry.text)) return entry.id;
    }
    return otherwise;
}

template <int count>
int find(const Name (&names)[count], const char* name, int ofEmptyName) {
    StringBuffer n;
    normalize(name, n);
    if (n.getSize() == 0) return ofEmptyName;
    const int id = find(names, n, -1);
    return id >= 0 ? id : unknownNames().idOf(name);
}

template <int count>
const char* nameOf(const Name (&names)[count], int id) {
    for (const Name& entry : names) {
        if (entry.id == id) return entry.text;
    }
    return nullptr;
}

// ---- Hashes ----

// As settings read back.
constexpr Name kHashNames[] = {{"sha1", _zvHash::idSha1},
                               {"sha224", _zvHash::idSha224},
                               {"sha256", _zvHash::idSha256},
                               {"sha384", _zvHash::idSha384},
                               {"sha512", _zvHash::idSha512},
                               {"sha3-224", _zvHash::idSha3_224},
                               {"sha3-256", _zvHash::idSha3_256},
                               {"sha3-384", _zvHash::idSha3_384},
                               {"sha3-512", _zvHash::idSha3_512},
                               {"blake2b-128", _zvHash::idBlake2b128},
                               {"blake2b-224", _zvHash::idBlake2b224},
                               {"blake2b-256", _zvHash::idBlake2b256},
                               {"blake2b-384", _zvHash::idBlake2b384},
                               {"blake2b-512", _zvHash::idBlake2b512},
                               {"md2", _zvHash::idMd2},
                               {"md4", _zvHash::idMd4},
                               {"md5", _zvHash::idMd5},
                               {"ripemd128", _zvHash::idRipemd128},
                               {"ripemd160", _zvHash::idRipemd160},
                               {"ripemd256", _zvHash::idRipemd256},
                               {"ripemd320", _zvHash::idRipemd320},
                               {"haval", _zvHash::idHaval},
                               {"GOST R 34.11-94", _zvHash::idGost},
                               {"sha1-96", _zvHash::idSha1Cut96},
                               {"sha256-tree-hash", _zvHash::idTreeHash},
                               {"sha256-tree-combine", _zvHash::idTreeCombine}};

constexpr char kHashesTaken[] =
    "\"sha1\", \"sha224\", \"sha256\", \"sha384\", \"sha512\", \"sha3-224\", \"sha3-256\", \"sha3-384\", \"sha3-512\", "
    "\"blake2b-128\", \"blake2b-224\", \"blake2b-256\", \"blake2b-384\", \"blake2b-512\", \"md2\", \"md4\", \"md5\", "
    "\"ripemd128\", \"ripemd160\", \"ripemd256\", \"ripemd320\" and \"haval\"";

// Other spellings, normalized.
constexpr Name kMoreHashNames[] = {
    {"none", _zvHash::idNone},          {"sha", _zvHash::idSha1},         {"sha160", _zvHash::idSha1},
    {"sha2224", _zvHash::idSha224},     {"sha2256", _zvHash::idSha256},   {"sha2384", _zvHash::idSha384},
    {"sha2512", _zvHash::idSha512},     {"sha3", _zvHash::idSha3_256},    {"blake2b", _zvHash::idBlake2b256},
    {"ripemd", _zvHash::idRipemd160},   {"rmd160", _zvHash::idRipemd160}, {"gost", _zvHash::idGost},
    {"sha256tree", _zvHash::idTreeHash}};

// What stands before or behind the hash in the names of signatures, MACs and digests.
constexpr const char* kBefore[] = {"hmacwith", "hmac", "rsa", "ecdsa", "dsa"};
constexpr const char* kBehind[] = {"withrsaencryption", "withrsa", "withecdsa", "withdsa", "digest"};

int findHash(const StringBuffer& normalized) {
    for (const Name& entry : kHashNames) {
        StringBuffer name;
        normalize(entry.text, name);
        if (normalized.equals(name.getString())) return entry.id;
    }
    return find(kMoreHashNames, normalized, -1);
}

int hashOfLongerName(StringBuffer& normalized) {
    for (const char* part : kBehind) {
        if (normalized.endsWith(part)) {
            normalized.shorten(static_cast<unsigned int>(strlen(part)));
            return findHash(normalized);
        }
    }
    for (const char* part : kBefore) {
        if (normalized.beginsWith(part)) return findHash(normalized.getString() + strlen(part));
    }
    return -1;
}

// ---- Ciphers ----

constexpr int kOneBit = 1 << 16;  // of the key's length, above the id
constexpr int kPki = 1, kPbes1 = 10, kPbes2 = 11, kRetiredBlowfish = 13;

constexpr Name kCipherNames[] = {{"aes", _zvCrypt::kAes},
                                 {"aes128", _zvCrypt::kAes + 128 * kOneBit},
                                 {"aes192", _zvCrypt::kAes + 192 * kOneBit},
                                 {"aes256", _zvCrypt::kAes + 256 * kOneBit},
                                 {"chacha", _zvCrypt::kChaCha},
                                 {"chacha20", _zvCrypt::kChaCha},
                                 {"des", _zvCrypt::kDes},
                                 {"3des", _zvCrypt::kDes},
                                 {"tripledes", _zvCrypt::kDes},
                                 {"tdes", _zvCrypt::kDes},
                                 {"desede", _zvCrypt::kDes},
                                 {"desede3", _zvCrypt::kDes},
                                 {"blowfish", kRetiredBlowfish},
                                 {"blowfish2", _zvCrypt::kBlowfish},
                                 {"blowfishold", _zvCrypt::kOldBlowfish},
                                 {"twofish", _zvCrypt::kTwofish},
                                 {"rc2", _zvCrypt::kRc2},
                                 {"arc4", _zvCrypt::kArc4},
                                 {"rc4", _zvCrypt::kArc4},
                                 {"arcfour", _zvCrypt::kArc4},
                                 {"rijndael", _zvCrypt::kAes},
                                 {"rijndael128", _zvCrypt::kAes},
                                 {"pki", kPki},
                                 {"pbes1", kPbes1},
                                 {"pbes2", kPbes2},
                                 {"none", _zvCrypt::kNone}};

constexpr char kCiphersTaken[] =
    "\"aes\", \"chacha20\", \"3des\", \"des\", \"blowfish2\", \"twofish\", \"rc2\" and \"arc4\", for the members that "
    "have them also \"pki\", \"pbes1\", \"pbes2\" and \"none\"";

// ---- Modes, MACs and signatures ----

constexpr Name kModeNames[] = {
    {"cbc", _zvSymSettings::kCbc},    {"ecb", _zvSymSettings::kEcb}, {"cfb", _zvSymSettings::kCfb},
    {"cfb128", _zvSymSettings::kCfb}, {"ofb", _zvSymSettings::kOfb}, {"ofb128", _zvSymSettings::kOfb},
    {"ctr", _zvSymSettings::kCtr},    {"gcm", _zvSymSettings::kGcm}, {"aesgcm", _zvSymSettings::kGcm},
    {"aead", _zvSymSettings::kAead},  {"cb", _zvSymSettings::kCbc},  {"cbcpkcs5padding", _zvSymSettings::kCbc}};

constexpr int kHmac = 1;
constexpr Name kMacNames[] = {{"hmac", kHmac}, {"poly1305", 2}, {"poly", 2}, {"umac", 3}};

constexpr Name kSigningNames[] = {{"PKCS1-V1_5", CryptDefs::kPkcs15}, {"RSASSA-PSS", CryptDefs::kPss}};

}  // namespace

// ---- Hashes ----

int CryptDefs::hashAlg_strToInt(const char* name) {
    StringBuffer normalized;
    const char* const fragment = name ? strchr(name, '#') : nullptr;  // of the identifiers of XML signatures
    normalize(fragment ? fragment + 1 : name, normalized);
    if (normalized.getSize() == 0) return _zvHash::idSha1;
    int id = findHash(normalized);
    if (id < 0) id = hashOfLongerName(normalized);
    if (id < 0 && isdigit(static_cast<unsigned char>(*name))) {
        const int named = _zvHash::oidToHashAlg(name);
        if (named != _zvHash::idNone) return named;
    }
    return id >= 0 ? id : unknownNames().idOf(name);
}

bool CryptDefs::hashAlg_intToStr(int id, StringBuffer& out) {
    if (id <= 0) {
        unknownNames().get(id, out);
        return false;
    }
    const char* const name = nameOf(kHashNames, id);
    out.append(name ? name : "sha1");
    return name != nullptr;
}

bool CryptDefs::isHash(int id, LogBase& log) { return id > 0 || refuse(id, "hash algorithm", kHashesTaken, log); }

bool CryptDefs::wasSha1(const char* hashName) {
    StringBuffer normalized;
    normalize(hashName, normalized);
    for (const char* part : {"sha1", "sha3", "sha256", "sha512", "md5", "md2", "md4", "ripemd128", "ripemd160",
                             "ripemd256", "ripemd320", "gost", "blake2b"}) {
        if (normalized.containsSubstring(part)) return false;
    }
    return hashAlg_strToInt(hashName) != _zvHash::idSha1;
}

bool CryptDefs::wasSha1AsPrf(const char* hashName) {
    const int id = hashAlg_strToInt(hashName);
    return wasSha1(hashName) || (id >= _zvHash::idMd4 && id <= _zvHash::idRipemd320) ||
           (id >= _zvHash::idBlake2b128 && id <= _zvHash::idBlake2b512);
}

// ---- Ciphers ----

int CryptDefs::encryptAlg_strToInt(const char* name) { return find(kCipherNames, name, _zvCrypt::kAes); }

void CryptDefs::encryptAlg_intToStr(int id, StringBuffer& out) {
    if (id < 0) return unknownNames().get(id, out);
    if (const char* const name = nameOf(kCipherNames, id)) out.append(name);
}

int CryptDefs::cipherOf(int id) { return id < 0 ? id : id % kOneBit; }

bool CryptDefs::isCipher(int id, int keyBits, LogBase& log) {
    if (id < 0) return refuse(id, "cipher", kCiphersTaken, log);
    const int named = id / kOneBit;
    if (named == 0 || named == keyBits) return true;
    log.LogDataLong("keyLength", keyBits);
    return failWith(log, "The cipher's name has another length of the key than the setting for it.");
}

// ---- Modes ----

int CryptDefs::cipherMode_strToInt(const char* name) { return find(kModeNames, name, unknownNames().idOf("")); }

void CryptDefs::cipherMode_intToStr(int id, StringBuffer& out) {
    if (id < 0) return unknownNames().get(id, out);
    const char* const name = nameOf(kModeNames, id);
    out.append(name ? name : "ecb");
}

bool CryptDefs::isCipherMode(int id, LogBase& log) {
    return id >= 0 ||
           refuse(id, "cipher mode", "\"cbc\", \"ecb\", \"cfb\", \"ofb\", \"ctr\", \"gcm\" and \"aead\"", log);
}

// ---- MACs ----

int CryptDefs::macAlg_strToInt(const char* name) { return find(kMacNames, name, kHmac); }

bool CryptDefs::macAlg_intToStr(int id, StringBuffer& out) {
    if (id < 0) {
        unknownNames().get(id, out);
        return false;
    }
    const char* const name = nameOf(kMacNames, id);
    out.append(name ? name : "hmac");
    return name != nullptr;
}

bool CryptDefs::isMac(int id, LogBase& log) { return id >= 0 || refuse(id, "MAC", "\"hmac\" and \"poly1305\"", log); }

// ---- Signatures ----

int CryptDefs::signingAlg_strToInt(const char* name) {
    StringBuffer normalized;
    normalize(name, normalized);
    if (normalized.containsSubstring("pss")) return kPss;
    const bool isOlder = normalized.getSize() == 0 || normalized.containsSubstring("pkcs") ||
                         normalized.equals("rsa") || normalized.containsSubstring("v1.5");
    return isOlder ? int{kPkcs15} : unknownNames().idOf(name);
}

void CryptDefs::signingAlg_intToStr(int id, StringBuffer& out) {
    if (id < 0) return unknownNames().get(id, out);
    out.append(nameOf(kSigningNames, id));
}

bool CryptDefs::isSigningAlg(int id, LogBase& log) {
    return id >= 0 || refuse(id, "kind of RSA signature", "\"PKCS1-V1_5\" and \"RSASSA-PSS\"", log);
}
