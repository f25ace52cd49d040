#include "crypto/hash/_zvHash.h"

#include <cstring>

#include "asn1/Oid.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "core/strings/StringBuffer.h"
#include "crypto/hash/_zvSha2.h"
#include "crypto/hash/HashState.h"

namespace {

struct Entry {
    const char* name;
    unsigned int length;
    const HashAlgorithm* algorithm;  // null: nothing here computes it
    const char* oid;                 // null: none
};

const Entry kNothing = {"None", 16, nullptr, nullptr};

const Entry kEntries[] = {
    kNothing,
    {"SHA-1", 20, &kSha1, "1.3.14.3.2.26"},
    {"SHA-384", 48, &kSha384, "2.16.840.1.101.3.4.2.2"},
    {"SHA-512", 64, &kSha512, "2.16.840.1.101.3.4.2.3"},
    {"MD2", 16, &kMd2, "1.2.840.113549.2.2"},
    {"MD5", 16, &kMd5, "1.2.840.113549.2.5"},
    {"HAVAL", 16, nullptr, nullptr},
    {"SHA-256", 32, &kSha256, "2.16.840.1.101.3.4.2.1"},
    {"MD4", 16, &kMd4, nullptr},
    {"RIPEMD128", 16, &kRipemd128, nullptr},
    {"RIPEMD160", 20, &kRipemd160, nullptr},
    {"RIPEMD256", 32, &kRipemd256, nullptr},
    {"RIPEMD320", 40, &kRipemd320, nullptr},
    {"GOST", 16, nullptr, "1.2.643.2.2.9"},
    kNothing,
    {"SHA1_96", 12, &kSha1, nullptr},
    {"ssl_shamd5", 16, nullptr, nullptr},
    {"SHA256-TREE-HASH", 32, nullptr, nullptr},
    {"SHA256-TREE-COMBINE", 32, nullptr, nullptr},
    {"SHA3-224", 28, &kSha3_224, "2.16.840.1.101.3.4.2.7"},
    {"SHA3-256", 32, &kSha3_256, "2.16.840.1.101.3.4.2.8"},
    {"SHA3-384", 48, &kSha3_384, "2.16.840.1.101.3.4.2.9"},
    {"SHA3-512", 64, &kSha3_512, "2.16.840.1.101.3.4.2.10"},
    {"Blake2b-128", 16, nullptr, nullptr},
    {"Blake2b-224", 28, nullptr, nullptr},
    {"Blake2b-256", 32, nullptr, nullptr},
    {"Blake2b-384", 48, nullptr, nullptr},
    {"Blake2b-512", 64, nullptr, nullptr},
    {"SHA-224", 28, &kSha224, "2.16.840.1.101.3.4.2.4"},
};
constexpr int kNumEntries = sizeof kEntries / sizeof kEntries[0];

const Entry& entryOf(int id) { return id >= 0 && id < kNumEntries ? kEntries[id] : kNothing; }

struct NameRule {
    const char* part;
    int id;
};

// The id of the first rule whose part the name contains.
int matchRules(const StringBuffer& name, const NameRule* rules, int otherwise) {
    for (; rules->part; ++rules) {
        if (name.containsSubstring(rules->part)) return rules->id;
    }
    return otherwise;
}

constexpr NameRule kSha3Sizes[] = {{"256", 20}, {"384", 21}, {"512", 22}, {"224", 19}, {nullptr, 0}};
constexpr NameRule kBlake2bSizes[] = {{"256", 25}, {"384", 26}, {"512", 27}, {"224", 24}, {"128", 23}, {nullptr, 0}};
constexpr NameRule kOtherNames[] = {{"sha384", 2},    {"sha512", 3},     {"md5", 5},        {"md2", 4},
                                    {"ripemd128", 9}, {"ripemd160", 10}, {"ripemd256", 11}, {"ripemd320", 12},
                                    {"md4", 8},       {"gost", 13},      {nullptr, 0}};

}  // namespace

bool _zvHash::hashName(int id, StringBuffer& out) { return out.setString(entryOf(id).name); }

void _zvHash::hashNameNoHyphen(int id, StringBuffer& out) {
    hashName(id, out);
    out.removeCharOccurances('-');
}

unsigned int _zvHash::hashLen(int id) { return entryOf(id).length; }

int _zvHash::hashId(const char* name) {
    StringBuffer n(name);
    n.trim2();
    for (const char* c = " \t-_"; *c; ++c) n.removeCharOccurances(*c);
    n.toLowerCase();
    n.replaceAllOccurances("digest", "");

    if (n.containsSubstring("sha196")) return idSha1Cut96;
    if (n.containsSubstring("sha1")) return idSha1;
    if (n.containsSubstring("sha3") && !n.equals("sha384")) return matchRules(n, kSha3Sizes, idSha3_256);
    if (n.containsSubstring("sha256")) {
        if (!n.containsSubstring("tree")) return idSha256;
        return n.containsSubstring("combine") ? idTreeCombine : idTreeHash;
    }
    const int id = matchRules(n, kOtherNames, -1);
    if (id >= 0) return id;
    if (n.containsSubstring("blake2b")) return matchRules(n, kBlake2bSizes, idBlake2b256);
    return n.equals("none") ? idNone : idSha1;
}

void _zvHash::logHashName(int id, LogBase& log) { log.LogData("hashAlg", entryOf(id).name); }

bool _zvHash::hashNameToOid(const char* name, StringBuffer& out) {
    out.clear();
    const char* oid = entryOf(hashId(name)).oid;
    return oid && out.append(oid);
}

bool _zvHash::getPkcs1Oid(int id, Oid& out) {
    const Entry& entry = entryOf(id);
    if (!entry.oid || !entry.algorithm) return false;
    out.setByString(entry.oid);
    return true;
}

int _zvHash::oidToHashAlg(const StringBuffer& oid) {
    for (int id = 0; id < kNumEntries; ++id) {
        if (kEntries[id].oid && kEntries[id].algorithm && oid.equals(kEntries[id].oid)) return id;
    }
    return idNone;
}

void _zvHash::doHash(const void* data, unsigned int length, int id, unsigned char* out) {
    const unsigned char* bytes = static_cast<const unsigned char*>(data);
    if (!data) length = 0;
    if (id == idTreeHash) {
        _zvSha2::glacier_tree_hash_raw(bytes, length, out);
    } else if (id == idTreeCombine) {
        _zvSha2::glacier_tree_hashes_combine(bytes, length, out);
    } else {
        const HashAlgorithm* algorithm = entryOf(id).algorithm;
        digestOf(algorithm ? *algorithm : kSha1, bytes, length, out);
    }
}

void _zvHash::doHash(const void* data, unsigned int length, int id, DataBuffer& out) {
    Digest digest;
    doHash(data, length, id, digest);
    out.append(digest, hashLen(id));
}

const HashAlgorithm* _zvHash::algorithmOf(int id) { return entryOf(id).algorithm; }

const HashAlgorithm& _zvHash::algorithmOfPieces(int id) {
    const HashAlgorithm* algorithm = entryOf(id).algorithm;
    const bool isSha1 = !algorithm || (id >= idMd4 && id <= idRipemd320);
    return isSha1 ? kSha1 : *algorithm;
}

void _zvHash::doHashBs(const _zvBufferSet& pieces, int id, unsigned char* out, LogBase&) {
    digestOf(algorithmOfPieces(id), pieces, out);
}

bool _zvHash::hashDataSource(_zvDataSource& source, int id, DataBuffer* copy, DataBuffer& out, ProgressMonitor* monitor,
                             LogBase& log) {
    const HashAlgorithm* algorithm = entryOf(id).algorithm;
    if (!algorithm && id != idTreeHash) {
        log.LogError("Invalid hash algorithm ID for hashing data source");
        log.LogDataLong("hashAlg", id);
        return false;
    }
    Digest digest;
    const bool complete = algorithm ? digestOfSource(*algorithm, source, monitor, log, copy, digest)
                                    : _zvSha2::calcGlacierTreeHashDataSource(source, digest, monitor, log, copy);
    return complete && out.append(digest, hashLen(id));
}
