/*
 * Turns the numbers and names of hash algorithms into digests, lengths and object identifiers by
 * one constant table. A name first becomes an id in hashId, and the lookups by id go through
 * entryOf, which also answers for ids outside the table. The digests end in digestOf or
 * digestOfSource, except the two tree hashes: they have rows without an algorithm and branch to
 * _zvSha2. Nothing here keeps state between calls.
 */
#include "crypto/hash/_zvHash.h"

#include <cstring>

#include "asn1/Oid.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "core/strings/StringBuffer.h"
#include "crypto/CryptDefs.h"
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

// A row's position is its id, so the order must match _zvHash::Id and a new row goes at the end.
// Id 14 has no enumerator; kNothing fills its place, so that SHA1_96 stays at 15.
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
    {"RIPEMD160", 20, &kRipemd160, "1.3.36.3.2.1"},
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
    {"Blake2b-128", 16, &kBlake2b_128, nullptr},
    {"Blake2b-224", 28, &kBlake2b_224, nullptr},
    {"Blake2b-256", 32, &kBlake2b_256, nullptr},
    {"Blake2b-384", 48, &kBlake2b_384, nullptr},
    {"Blake2b-512", 64, &kBlake2b_512, nullptr},
    {"SHA-224", 28, &kSha224, "2.16.840.1.101.3.4.2.4"},
};
constexpr int kNumEntries = sizeof kEntries / sizeof kEntries[0];

// Negative ids count as unknown too, so the -1 that hashId returns finds kNothing: the name
// "None", length 16, no algorithm.
const Entry& entryOf(int id) { return id >= 0 && id < kNumEntries ? kEntries[id] : kNothing; }

}  // namespace

bool _zvHash::hashName(int id, StringBuffer& out) { return out.setString(entryOf(id).name); }

void _zvHash::hashNameNoHyphen(int id, StringBuffer& out) {
    hashName(id, out);
    out.removeCharOccurances('-');
}

unsigned int _zvHash::hashLen(int id) { return entryOf(id).length; }

// The tree hashes pass although their rows have no algorithm, because doHash handles them itself.
// Other rows without one, such as HAVAL, are logged and refused.
int _zvHash::hashId(const char* name, LogBase& log) {
    const int id = CryptDefs::hashAlg_strToInt(name);
    if (!CryptDefs::isHash(id, log)) return -1;
    if (entryOf(id).algorithm || id == idTreeHash || id == idTreeCombine) return id;
    log.LogData("hashAlg", name);
    log.LogError("This hash algorithm isn't available here.");
    return -1;
}

// A bad name ends here at the negative id, as hashId has reported it. The second message is for
// data that doesn't fit, such as 33 bytes for SHA256-TREE-COMBINE.
bool _zvHash::hashByName(const char* name, const void* data, unsigned int length, DataBuffer& out, LogBase& log) {
    const int id = hashId(name, log);
    return id >= 0 && (doHash(data, length, id, out) || failWith(log, "There is no such hash of this data."));
}

void _zvHash::logHashName(int id, LogBase& log) { log.LogData("hashAlg", entryOf(id).name); }

// Needs only an identifier, so GOST succeeds here, while getPkcs1Oid and oidToHashAlg also demand
// an algorithm.
bool _zvHash::hashNameToOid(const char* name, StringBuffer& out) {
    out.clear();
    const char* oid = entryOf(CryptDefs::hashAlg_strToInt(name)).oid;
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

bool _zvHash::doHash(const void* data, unsigned int length, int id, unsigned char* out) {
    const unsigned char* bytes = static_cast<const unsigned char*>(data);
    // Null data is the empty message, whatever length came with it.
    if (!data) length = 0;
    if (id == idTreeHash) return _zvSha2::glacier_tree_hash_raw(bytes, length, out);
    if (id == idTreeCombine) return _zvSha2::glacier_tree_hashes_combine(bytes, length, out);
    const HashAlgorithm* algorithm = entryOf(id).algorithm;
    // Without an algorithm the SHA-1 is still written, so the array has defined content, and the
    // last operand turns the result into false.
    return digestOf(algorithm ? *algorithm : kSha1, bytes, length, out) && algorithm;
}

bool _zvHash::doHash(const void* data, unsigned int length, int id, DataBuffer& out) {
    Digest digest;
    // The append runs only after success and takes just the id's length: for id 15, SHA-1 makes 20
    // bytes and 12 of them are appended.
    return doHash(data, length, id, digest) && out.append(digest, hashLen(id));
}

const HashAlgorithm* _zvHash::algorithmOf(int id) { return entryOf(id).algorithm; }

const HashAlgorithm& _zvHash::algorithmOfPieces(int id) {
    const HashAlgorithm* algorithm = entryOf(id).algorithm;
    return algorithm ? *algorithm : kSha1;
}

// Has no branch for the tree hashes: ids 17 and 18 get a plain SHA-1 of the pieces here.
void _zvHash::doHashBs(const _zvBufferSet& pieces, int id, unsigned char* out) {
    digestOf(algorithmOfPieces(id), pieces, out);
}

bool _zvHash::hashDataSource(_zvDataSource& source, int id, DataBuffer* copy, DataBuffer& out, ProgressMonitor* monitor,
                             LogBase& log) {
    const HashAlgorithm* algorithm = entryOf(id).algorithm;
    // Of the two tree hashes only 17 can read a source; 18 is refused here, though hashId accepts
    // it.
    if (!algorithm && id != idTreeHash) {
        log.LogError("Invalid hash algorithm ID for hashing data source");
        log.LogDataLong("hashAlg", id);
        return false;
    }
    Digest digest;
    const bool complete = algorithm ? digestOfSource(*algorithm, source, monitor, log, copy, digest)
                                    : _zvSha2::calcGlacierTreeHashDataSource(source, digest, monitor, log, copy);
    // After a failed read the digest may cover only a part, so it is appended only when the source
    // was complete.
    return complete && out.append(digest, hashLen(id));
}
