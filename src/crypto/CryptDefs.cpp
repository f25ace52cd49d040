/*
 * Turns the names of hashes, ciphers, cipher modes, MACs and signature schemes into integer ids
 * and back, and tells whether an id can be used. Reading a name logs nothing: one that isn't known
 * mostly becomes the complement of a fallback id, hence negative, and the matching check refuses
 * it later with a message. So a caller has to run the check before it works with the id. An id may
 * also carry a key length or a hash above its low part, which division and remainder take apart
 * again. The one state that calls share is the list of unknown hash names.
 */
#include "crypto/CryptDefs.h"

#include <cctype>
#include <cstring>
#include <initializer_list>

#include "core/base/CritSecExitor.h"
#include "core/base/Lasting.h"
#include "core/log/LogBase.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/names/Spelling.h"
#include "crypto/cipher/_zvCrypt.h"
#include "crypto/hash/_zvHash.h"

namespace {

using Word = Spelling::Word;

// The first name that has this id.
template <int count>
const char* nameOf(const Word (&words)[count], int id) {
    for (const Word& word : words) {
        if (word.value == id) return word.text;
    }
    // Of the callers, hashAlg_intToStr alone tests for null; the others need an id that their
    // table has.
    return nullptr;
}

// The name as it stands in the table, as nearly all are written; -1 for others, which the rule of Spelling may know.
template <int count>
int findExact(const Word (&words)[count], const char* name) {
    for (const Word& word : words) {
        // Comparing the first letters spares most calls of strcmp. Case counts here, so "SHA256"
        // is left to Spelling, and an empty name matches only where the table has an empty word,
        // as kMacs does.
        if (name && *name == *word.text && !strcmp(name, word.text)) return word.value;
    }
    return -1;
}

// ---- Hashes ----

// The first of an id is how settings read back.
constexpr Word kHashes[] = {{"sha1", _zvHash::idSha1},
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
                            {"sha256-tree-combine", _zvHash::idTreeCombine},
                            {"none", _zvHash::idNone},
                            {"sha", _zvHash::idSha1},
                            {"sha160", _zvHash::idSha1},
                            {"sha1managed", _zvHash::idSha1},
                            {"sha1cryptoserviceprovider", _zvHash::idSha1},
                            {"sha2-224", _zvHash::idSha224},
                            {"sha2-256", _zvHash::idSha256},
                            {"sha2-384", _zvHash::idSha384},
                            {"sha2-512", _zvHash::idSha512},
                            {"sha3", _zvHash::idSha3_256},
                            {"blake2b", _zvHash::idBlake2b256},
                            {"ripemd", _zvHash::idRipemd160},
                            {"rmd160", _zvHash::idRipemd160},
                            {"gost", _zvHash::idGost},
                            {"sha256tree", _zvHash::idTreeHash}};

// What else the names of signatures, MACs and digests have.
int hashIn(Spelling spelling) {
    // Longer parts go before those that they contain: were "dsa" taken ahead of "ecdsa", an "ec"
    // would stay behind and no hash would be found. The spelling is a copy, so the caller's stays
    // whole.
    for (const char* part : {"hmac", "with", "rsa", "ecdsa", "dsa", "encryption", "digest"}) spelling.take(part);
    return spelling.find(kHashes, -1);
}

// Names that no hash has, for the log, since a setting keeps only an id. The first of them stay for the process.
class UnknownHashes {
  public:
    // 0 when there is no more room.
    int numberOf(const char* name) {
        CritSecExitor lock(&m_lock);
        for (int i = 0; i < kMost; ++i) {
            // Slots fill from the front, so the first empty one proves that the name isn't in the
            // list yet. It is stored there, and the comparison below then finds it. Names that
            // agree in their first 31 letters share a number.
            if (!m_names[i][0]) strncpy(m_names[i], name, kLetters);
            if (!strncmp(m_names[i], name, kLetters)) return i + 1;
        }
        return 0;
    }
    // Takes no lock, since a filled slot is never written again and its number is given out only
    // after the filling. Number 0, from a full list, shows as dots.
    const char* nameOf(int number) const { return number > 0 ? m_names[number - 1] : "..."; }

  private:
    static constexpr int kMost = 100, kLetters = 31;

    ZelvaneCritSec m_lock;
    // The zeros mark free slots, and the extra last byte, which strncpy never reaches, ends a name
    // of full length.
    char m_names[kMost][kLetters + 1] = {};
};

// ---- Ciphers ----

constexpr int kOneBit = 1 << 16;  // of the key's length, above the id
// These stand in one table with the ids of _zvCrypt, so a new value must differ from those, and
// must stay below kOneBit or it would be read as a key length.
constexpr int kPki = 1, kPbes1 = 10, kPbes2 = 11, kRetiredBlowfish = 13;

// The first of an id is how settings read back. "rijndael-256" has larger blocks than AES.
constexpr Word kCiphers[] = {{"aes", _zvCrypt::kAes},
                             {"aes128", _zvCrypt::kAes + 128 * kOneBit},
                             {"aes192", _zvCrypt::kAes + 192 * kOneBit},
                             {"aes256", _zvCrypt::kAes + 256 * kOneBit},
                             {"rijndael", _zvCrypt::kAes},
                             {"rijndael128", _zvCrypt::kAes},
                             {"rijndaelmanaged", _zvCrypt::kAes},
                             {"aesmanaged", _zvCrypt::kAes},
                             {"des", _zvCrypt::kDes},
                             {"3des", _zvCrypt::kDes + 192 * kOneBit},
                             {"tripledes", _zvCrypt::kDes + 192 * kOneBit},
                             {"tdes", _zvCrypt::kDes + 192 * kOneBit},
                             {"des3", _zvCrypt::kDes + 192 * kOneBit},
                             {"desede", _zvCrypt::kDes + 192 * kOneBit},
                             {"desede3", _zvCrypt::kDes + 192 * kOneBit},
                             {"chacha", _zvCrypt::kChaCha},
                             {"chacha20", _zvCrypt::kChaCha},
                             {"blowfish2", _zvCrypt::kBlowfish},
                             {"blowfish_old", _zvCrypt::kOldBlowfish},
                             {"blowfish", kRetiredBlowfish},
                             {"twofish", _zvCrypt::kTwofish},
                             {"rc2", _zvCrypt::kRc2},
                             {"arc4", _zvCrypt::kArc4},
                             {"rc4", _zvCrypt::kArc4},
                             {"rc4-128", _zvCrypt::kArc4 + 128 * kOneBit},
                             {"arcfour", _zvCrypt::kArc4},
                             {"pki", kPki},
                             {"pbes1", kPbes1},
                             {"pbes2", kPbes2},
                             {"none", _zvCrypt::kNone}};

// cipherIn also looks for these words inside longer names, so a new mode must not be spelled like
// a part of a cipher's name.
constexpr Word kModes[] = {{"cbc", _zvSymSettings::kCbc},  {"ecb", _zvSymSettings::kEcb}, {"cfb", _zvSymSettings::kCfb},
                           {"ofb", _zvSymSettings::kOfb},  {"ctr", _zvSymSettings::kCtr}, {"gcm", _zvSymSettings::kGcm},
                           {"aead", _zvSymSettings::kAead}};

// Says what the name says beside the cipher, which is the result; -1 for what isn't known.
int cipherIn(const char* name, int& mode) {
    // mode keeps the caller's value unless the name has a mode in it, so callers set it to what
    // they would assume.
    Spelling spelling(name);
    // The long forms come first, or taking "pkcs5" would leave "padding" behind and the cipher
    // wouldn't be recognised.
    for (const char* part : {"pkcs5padding", "pkcs7padding", "pkcs5", "pkcs7"}) spelling.take(part);
    for (const Word& word : kModes) {
        if (spelling.take(word.text)) mode = word.value;
    }
    if (spelling.take("poly1305")) mode = _zvSymSettings::kAead;
    // Modes other than CBC and ECB are accepted with "nopadding". With those two the word stays in
    // the spelling, so that such a name isn't taken for the padded cipher.
    if (mode != _zvSymSettings::kCbc && mode != _zvSymSettings::kEcb) spelling.take("nopadding");
    return spelling.find(kCiphers, -1);
}

// ---- MACs and signatures ----

constexpr int kOneHash = 1 << 8;  // of the hash that the name has, above the id

// These have to stay below kOneHash, because macAlg_strToInt adds a hash above them.
constexpr int kHmac = 1, kPoly1305 = 2, kUmac = 3;
// An empty name counts as HMAC. It comes after "hmac", so that the id is written back as that
// word.
constexpr Word kMacs[] = {{"hmac", kHmac}, {"", kHmac}, {"poly1305", kPoly1305}, {"poly", kPoly1305}, {"umac", kUmac}};

// Used for writing only; signingAlg_strToInt takes names apart by itself.
constexpr Word kSigningAlgs[] = {{"PKCS1-V1_5", CryptDefs::kPkcs15}, {"RSASSA-PSS", CryptDefs::kPss}};

// An id below kOneHash names no hash and goes with any. One such as kHmac + idSha256 * 256 goes
// with idSha256 alone, and a negative id with none.
bool goesWith(int id, int hashId) { return id >= 0 && (id < kOneHash || id / kOneHash == hashId); }

}  // namespace

// ---- Hashes ----

int CryptDefs::hashAlg_strToInt(const char* name) {
    if (const int exact = findExact(kHashes, name); exact >= 0) return exact;
    // Only what follows the '#' is read: "xmlenc#sha256" counts as "sha256".
    const char* const fragment = name ? strchr(name, '#') : nullptr;  // of the identifiers of XML signatures
    const Spelling spelling(fragment ? fragment + 1 : name);
    // An empty name is the default, not an unknown name, and so takes no slot in the list.
    if (spelling.isEmpty()) return _zvHash::idSha1;
    const int id = hashIn(spelling);
    if (id >= 0) return id;
    // A name that starts with a digit is tried as an object identifier. The cast is there because
    // isdigit isn't defined for the negative values that a char may have.
    const int named = isdigit(static_cast<unsigned char>(*name)) ? _zvHash::oidToHashAlg(name) : int{_zvHash::idNone};
    // The third unknown name gives ~(idSha1 + 3 * kOneName), and isHash gets the 3 back as ~id /
    // kOneName. When the list is full the number is 0, but the id is negative all the same.
    return named != _zvHash::idNone ? named : ~(_zvHash::idSha1 + lasting<UnknownHashes>().numberOf(name) * kOneName);
}

// out gets a name in either case; the result tells whether the id really had one or "sha1" was put
// in its place.
bool CryptDefs::hashAlg_intToStr(int id, StringBuffer& out) {
    const char* const name = nameOf(kHashes, readAs(id));
    out.append(name ? name : "sha1");
    return name != nullptr;
}

// Refuses 0 as well as the negative ids, so "none", though it is in the table, doesn't pass where
// a hash is needed.
bool CryptDefs::isHash(int id, LogBase& log) {
    return id > 0 ||
           failWithName(log, id < 0 ? lasting<UnknownHashes>().nameOf(~id / kOneName) : "none", "hash algorithm",
                        "\"sha1\", \"sha224\", \"sha256\", \"sha384\", \"sha512\", \"sha3-256\", "
                        "\"blake2b-256\", \"md5\", \"ripemd160\" and others");
}

// True for a name that has none of the listed parts and yet isn't read as SHA-1. "sha224" and
// "haval" give true; "sha256" gives false because of its part, and "sha" because it is SHA-1.
bool CryptDefs::wasSha1(const char* hashName) {
    Spelling spelling(hashName);
    for (const char* part : {"sha1", "sha3", "sha256", "sha512", "md5", "md2", "md4", "ripemd128", "ripemd160",
                             "ripemd256", "ripemd320", "gost", "blake2b"}) {
        if (spelling.take(part)) return false;
    }
    return hashAlg_strToInt(hashName) != _zvHash::idSha1;
}

bool CryptDefs::wasSha1AsPrf(const char* hashName) {
    const int id = hashAlg_strToInt(hashName);
    // Adds two ranges of ids to wasSha1: "md4" and "blake2b-512" are false there and true here.
    // The ranges rest on the order of the ids in _zvHash, so a new id between their ends changes
    // the answer.
    return wasSha1(hashName) || (id >= _zvHash::idMd4 && id <= _zvHash::idRipemd320) ||
           (id >= _zvHash::idBlake2b128 && id <= _zvHash::idBlake2b512);
}

// ---- Ciphers ----

int CryptDefs::encryptAlg_strToInt(const char* name) {
    StringBuffer text(name);
    // With the hyphens gone, "Triple-DES" becomes "tripledes" and is found below.
    text.removeCharOccurances('-');
    text.trim2();
    text.toLowerCase();
    if (text.beginsWith("chacha")) return _zvCrypt::kChaCha;
    // The second prefix takes a common misspelling as well. Whatever follows either prefix is
    // ignored, including a key length.
    if (text.beginsWith("rijn") || text.beginsWith("rjin")) return _zvCrypt::kAes;
    if (text.containsSubstring("rc4") || text.containsSubstring("arcfour")) return _zvCrypt::kArc4;
    for (const char* known : {"aes", "des", "3des", "tripledes", "tdes", "rc2", "twofish", "blowfish2", "blowfish_old",
                              "blowfish", "pki", "pbes1", "pbes2", "none"}) {
        // The remainder drops the key length: "3des" is kDes + 192 * kOneBit in the table and
        // gives kDes. Each word of this list must be in kCiphers too. "aes128" isn't in the list,
        // so it gives -1.
        if (text.equals(known)) return findExact(kCiphers, known) % kOneBit;
    }
    return -1;
}

// Compares the name that was asked for with the cipher, mode and key length that would be used,
// and logs the difference. id carries no key length and must be in kCiphers, as must the mode in
// kModes, since their names are used untested.
bool CryptDefs::isCipher(const char* name, int id, const _zvSymSettings& settings, LogBase& log) {
    const char* const done = nameOf(kCiphers, id);
    // The id's own first name passes at once, whatever the mode and the key length.
    if (!strcmp(name, done)) return true;
    int mode = settings.m_cipherMode;
    const int named = cipherIn(name, mode), bits = named / kOneBit;
    if (named < 0) return failWithName(log, name, "cipher");
    // A name without a length fits every key; "aes256" fits only when m_keyLength is 256. For DES
    // the length isn't compared.
    const bool isLength = bits == 0 || bits == settings.m_keyLength || id == _zvCrypt::kDes;
    if (named >= 0 && named % kOneBit == id && isLength && mode == settings.m_cipherMode) return true;
    StringBuffer sentence("The algorithm's name says something else than would be done: \"");
    sentence.append3(done, "\" in the mode \"", nameOf(kModes, settings.m_cipherMode));
    sentence.append_d("\" with a key of %d bits.", settings.m_keyLength);
    return failWith(log, sentence.getString());
}

// An empty name is AES with no length given. Only CBC is taken, so a name with another mode is
// refused like an unknown one; both give the complement of kAes.
int CryptDefs::cmsCipher_strToInt(const char* name) {
    int mode = _zvSymSettings::kCbc;
    const int id = Spelling(name).isEmpty() ? int{_zvCrypt::kAes} : cipherIn(name, mode);
    return id >= 0 && mode == _zvSymSettings::kCbc ? id : ~int{_zvCrypt::kAes};
}

// DES is written as "des" whatever its length, so the 192 bits of "3des" don't survive writing and
// reading back. Other ciphers keep theirs, as in "aes128".
void CryptDefs::cmsCipher_intToStr(int id, StringBuffer& out) {
    out.append(id % kOneBit == _zvCrypt::kDes ? "des" : nameOf(kCiphers, readAs(id)));
}

bool CryptDefs::isCmsCipher(int id, LogBase& log) {
    return id >= 0 || failWith(log,
                               "No cipher for messages is known here by this name. Taken are \"aes\", \"aes128\", "
                               "\"aes192\", \"aes256\", \"3des\", \"rc2\" and \"arc4\".");
}

// Splits an id that isCmsCipher has accepted: kAes + 256 * kOneBit sets keyBits to 256 and returns
// kAes. Without a length in the id, keyBits keeps the caller's value.
int CryptDefs::cmsCipherOf(int id, int& keyBits) {
    if (id >= kOneBit) keyBits = id / kOneBit;
    return id % kOneBit;
}

int CryptDefs::cipherMode_strToInt(const char* name) {
    if (const int exact = findExact(kModes, name); exact >= 0) return exact;
    constexpr int kCbc = _zvSymSettings::kCbc, kEcb = _zvSymSettings::kEcb;
    static constexpr Word kMore[] = {{"cb", kCbc},
                                     {"cbc/pkcs5", kCbc},
                                     {"cbc/pkcs7", kCbc},
                                     {"cbc/pkcs5padding", kCbc},
                                     {"cbc/pkcs7padding", kCbc},
                                     {"ecb/pkcs5padding", kEcb},
                                     {"ecb/pkcs7padding", kEcb},
                                     {"aes-gcm", _zvSymSettings::kGcm}};
    const Spelling spelling(name);
    // The search in kMore runs first, but its result is only the fallback for a spelling that
    // kModes doesn't have.
    const int id = spelling.find(kModes, spelling.find(kMore, -1));
    if (id >= 0) return id;
    // Either result is negative and so refused by isCipherMode. They differ in the mode they
    // carry: CBC for a name that begins with "cb", ECB for the rest.
    return zvStrNICmp(name, "cb", 2) ? ~kEcb : ~kCbc;
}

void CryptDefs::cipherMode_intToStr(int id, StringBuffer& out) { out.append(nameOf(kModes, readAs(id))); }

bool CryptDefs::isCipherMode(int id, LogBase& log) {
    return id >= 0 || failWith(log,
                               "No cipher mode is known here by this name. Taken are \"cbc\", \"ecb\", \"cfb\", "
                               "\"ofb\", \"ctr\", \"gcm\" and \"aead\".");
}

// ---- MACs ----

int CryptDefs::macAlg_strToInt(const char* name) {
    if (const int exact = findExact(kMacs, name); exact >= 0) return exact;
    const int id = Spelling(name).find(kMacs, -1), hashId = hashAlg_strToInt(name);
    if (id >= 0) return id;
    // A hash name alone, or one such as "hmac-sha256", means HMAC with that hash, which isMac
    // later compares with the hash that is set.
    return hashId > 0 ? kHmac + hashId * kOneHash : ~kHmac;
}

// The remainder drops the hash, so only "hmac" is written for HMAC with SHA-256.
void CryptDefs::macAlg_intToStr(int id, StringBuffer& out) { out.append(nameOf(kMacs, readAs(id) % kOneHash)); }

bool CryptDefs::isMac(int id, int hashId, LogBase& log) {
    return goesWith(id, hashId) ||
           failWith(log, "MacAlgorithm is \"hmac\", with the hash of HashAlgorithm, or \"poly1305\".");
}

// ---- Signatures ----

int CryptDefs::signingAlg_strToInt(const char* name) {
    static constexpr Word kMore[] = {
        {"", 0}, {"rs256", _zvHash::idSha256}, {"rs384", _zvHash::idSha384}, {"rs512", _zvHash::idSha512}};
    Spelling spelling(name);
    // "pss" is looked for first, as it decides the scheme; the words taken after it only say RSA
    // or PKCS #1 in other ways.
    const int kind = spelling.take("pss") ? kPss : kPkcs15;
    for (const char* part : {"rsassa", "rsa", "ecdsa", "pkcs15", "pkcs1", "pkcs", "v15", "with", "encryption"})
        spelling.take(part);
    // If nothing is left, the empty word gives 0, which adds no hash to the id. "rs384" gives
    // kPkcs15 + idSha384 * kOneHash.
    const int hashId = spelling.find(kMore, spelling.find(kHashes, -1));
    if (hashId >= 0) return kind + hashId * kOneHash;
    // With "pss" in the name an unknown rest is let through as plain PSS; without it the name is
    // refused.
    return kind == kPss ? kPss : ~kPkcs15;
}

void CryptDefs::signingAlg_intToStr(int id, StringBuffer& out) {
    out.append(nameOf(kSigningAlgs, readAs(id) % kOneHash));
}

bool CryptDefs::isSigningAlg(int id, int hashId, LogBase& log) {
    return goesWith(id, hashId) ||
           failWith(log,
                    "SigningAlg is \"PKCS1-V1_5\" or \"RSASSA-PSS\", and names no other hash than the signature has.");
}

// A negative id is never PSS, since the fallback for unknown names is PKCS #1 v1.5.
bool CryptDefs::isPss(int id) { return id >= 0 && id % kOneHash == kPss; }
