/*
 * Translates both ways between a signature's object identifier and its hash, from one table. of()
 * goes by key type and hash and gives the identifier to write; hashOf() goes by the identifier
 * alone and gives the hash to check with. A row therefore serves both directions, and where it
 * stands matters just for the first.
 */
#include "pki/x509/SignatureOids.h"

#include "core/strings/StringBuffer.h"
#include "crypto/hash/_zvHash.h"
#include "publickey/_zvPublicKey.h"

namespace {

constexpr int kRsa = _zvPublicKey::kRsa, kDsa = _zvPublicKey::kDsa, kEcc = _zvPublicKey::kEcc;

// Of several for one key and hash, the first is written.
constexpr struct {
    int keyType, hashId;
    const char* oid;
} kAll[] = {
    {kRsa, _zvHash::idMd2, "1.2.840.113549.1.1.2"},
    {kRsa, _zvHash::idMd5, "1.2.840.113549.1.1.4"},
    {kRsa, _zvHash::idSha1, "1.2.840.113549.1.1.5"},
    {kRsa, _zvHash::idSha1, "1.3.14.3.2.29"},
    {kRsa, _zvHash::idSha224, "1.2.840.113549.1.1.14"},
    {kRsa, _zvHash::idSha256, "1.2.840.113549.1.1.11"},
    {kRsa, _zvHash::idSha384, "1.2.840.113549.1.1.12"},
    {kRsa, _zvHash::idSha512, "1.2.840.113549.1.1.13"},
    {kRsa, _zvHash::idSha3_224, "2.16.840.1.101.3.4.3.13"},
    {kRsa, _zvHash::idSha3_256, "2.16.840.1.101.3.4.3.14"},
    {kRsa, _zvHash::idSha3_384, "2.16.840.1.101.3.4.3.15"},
    {kRsa, _zvHash::idSha3_512, "2.16.840.1.101.3.4.3.16"},
    {kDsa, _zvHash::idSha1, "1.2.840.10040.4.3"},
    {kDsa, _zvHash::idSha1, "1.3.14.3.2.27"},
    {kDsa, _zvHash::idSha224, "2.16.840.1.101.3.4.3.1"},
    {kDsa, _zvHash::idSha256, "2.16.840.1.101.3.4.3.2"},
    {kDsa, _zvHash::idSha384, "2.16.840.1.101.3.4.3.3"},
    {kDsa, _zvHash::idSha512, "2.16.840.1.101.3.4.3.4"},
    {kEcc, _zvHash::idSha1, "1.2.840.10045.4.1"},
    {kEcc, _zvHash::idSha224, "1.2.840.10045.4.3.1"},
    {kEcc, _zvHash::idSha256, "1.2.840.10045.4.3.2"},
    {kEcc, _zvHash::idSha384, "1.2.840.10045.4.3.3"},
    {kEcc, _zvHash::idSha512, "1.2.840.10045.4.3.4"},
    {kEcc, _zvHash::idSha3_224, "2.16.840.1.101.3.4.3.9"},
    {kEcc, _zvHash::idSha3_256, "2.16.840.1.101.3.4.3.10"},
    {kEcc, _zvHash::idSha3_384, "2.16.840.1.101.3.4.3.11"},
    {kEcc, _zvHash::idSha3_512, "2.16.840.1.101.3.4.3.12"},
    {kEcc, _zvHash::idSha1, "0.4.0.127.0.7.1.1.4.1.1"},  // with the two numbers side by side
    {kEcc, _zvHash::idSha224, "0.4.0.127.0.7.1.1.4.1.2"},
    {kEcc, _zvHash::idSha256, "0.4.0.127.0.7.1.1.4.1.3"},
    {kEcc, _zvHash::idSha384, "0.4.0.127.0.7.1.1.4.1.4"},
    {kEcc, _zvHash::idSha512, "0.4.0.127.0.7.1.1.4.1.5"},
};

}  // namespace

const char* SignatureOids::of(int keyType, int hashId) {
    // For RSA with SHA-1 this gives 1.2.840.113549.1.1.5; the second row for the pair,
    // 1.3.14.3.2.29, is only ever read. Moving that row up would change what gets written.
    for (const auto& row : kAll) {
        if (row.keyType == keyType && row.hashId == hashId) return row.oid;
    }
    return nullptr;
}

int SignatureOids::hashOf(const StringBuffer& signature) {
    // No identifier stands in two rows, so the order doesn't matter here. Keep that so when adding
    // one, or the first row's hash wins.
    for (const auto& row : kAll) {
        if (signature.equals(row.oid)) return row.hashId;
    }
    // Callers test the result as a truth value, so idNone has to stay 0.
    return _zvHash::idNone;
}
