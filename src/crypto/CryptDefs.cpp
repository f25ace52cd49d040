#include "crypto/CryptDefs.h"

#include "core/strings/StringBuffer.h"

namespace {

const char* const kHashNames[] = {nullptr,
                                  "sha1",
                                  "sha384",
                                  "sha512",
                                  "md2",
                                  "md5",
                                  "haval",
                                  "sha256",
                                  "md4",
                                  "ripemd128",
                                  "ripemd160",
                                  "ripemd256",
                                  "ripemd320",
                                  "GOST R 34.11-94",
                                  nullptr,
                                  nullptr,
                                  nullptr,
                                  "sha256-tree-hash",
                                  "sha256-tree-combine",
                                  "sha3-224",
                                  "sha3-256",
                                  "sha3-384",
                                  "sha3-512",
                                  "blake2b-128",
                                  "blake2b-224",
                                  "blake2b-256",
                                  "blake2b-384",
                                  "blake2b-512"};
constexpr int kNumHashNames = sizeof kHashNames / sizeof kHashNames[0];

// What a name that isn't one of the above may contain; the first rule that fits counts.
constexpr struct {
    const char *part, *size;  // both must be there
    int id;
} kHashRules[] = {
    {"sha3", "256", 20},    {"sha3", "384", 21},    {"sha3", "512", 22},        {"sha3", "224", 19},
    {"sha3", "", 20},       {"gost", "", 13},       {"sha256treehash", "", 17}, {"sha256treecombine", "", 18},
    {"blake2b", "256", 25}, {"blake2b", "384", 26}, {"blake2b", "512", 27},     {"blake2b", "224", 24},
    {"blake2b", "128", 23}, {"blake2b", "", 25}};

// The first rule that fits counts.
enum Match { kWhole, kStart, kPart };
constexpr struct {
    const char* text;
    Match match;
    int id;
} kCipherRules[] = {
    {"aes", kWhole, 2},     {"rijn", kStart, 2},      {"rjin", kStart, 2},        {"blowfish2", kWhole, 6},
    {"pbes1", kWhole, 10},  {"pbes2", kWhole, 11},    {"twofish", kWhole, 4},     {"des", kWhole, 7},
    {"3des", kWhole, 7},    {"tripledes", kWhole, 7}, {"tdes", kWhole, 7},        {"rc2", kWhole, 8},
    {"chacha", kStart, 12}, {"rc4", kPart, 9},        {"arcfour", kPart, 9},      {"pki", kWhole, 1},
    {"none", kWhole, 5},    {"blowfish", kWhole, 13}, {"blowfish_old", kWhole, 3}};

const char* const kCipherNames[] = {nullptr, "pki", "aes",  "blowfish_old", "twofish", "none",  "blowfish",
                                    "des",   "rc2", "arc4", "pbes1",        "pbes2",   "chacha"};
constexpr int kNumCipherNames = sizeof kCipherNames / sizeof kCipherNames[0];

void normalize(const char* name, StringBuffer& out) {
    out.append(name);
    out.removeCharOccurances('-');
    out.trim2();
    out.toLowerCase();
}

}  // namespace

int CryptDefs::hashAlg_strToInt(const char* name) {
    StringBuffer n;
    normalize(name, n);
    constexpr int kLastPlainName = 12;
    for (int id = 1; id <= kLastPlainName; ++id) {
        if (n.equals(kHashNames[id])) return id;
    }
    for (const auto& rule : kHashRules) {
        if (n.containsSubstring(rule.part) && (!*rule.size || n.containsSubstring(rule.size))) return rule.id;
    }
    return 1;
}

bool CryptDefs::hashAlg_intToStr(int id, StringBuffer& out) {
    const char* name = id >= 0 && id < kNumHashNames ? kHashNames[id] : nullptr;
    out.append(name ? name : "sha1");
    return name != nullptr;
}

int CryptDefs::encryptAlg_strToInt(const char* name, bool& found) {
    StringBuffer n;
    normalize(name, n);
    for (const auto& rule : kCipherRules) {
        found = rule.match == kWhole   ? n.equals(rule.text)
                : rule.match == kStart ? n.beginsWith(rule.text)
                                       : n.containsSubstring(rule.text);
        if (found) return rule.id;
    }
    return 2;
}

int CryptDefs::encryptAlg_strToInt(const char* name) {
    bool found;
    return encryptAlg_strToInt(name, found);
}

void CryptDefs::encryptAlg_intToStr(int id, StringBuffer& out) {
    if (id > 0 && id < kNumCipherNames) out.append(kCipherNames[id]);
}

int CryptDefs::macAlg_strToInt(const char* name) {
    StringBuffer n;
    normalize(name, n);
    if (n.beginsWith("poly")) return 2;
    return n.equals("umac") ? 3 : 1;
}

bool CryptDefs::macAlg_intToStr(int id, StringBuffer& out) {
    out.append(id == 2 ? "poly1305" : id == 3 ? "umac" : "hmac");
    return id >= 1 && id <= 3;
}
