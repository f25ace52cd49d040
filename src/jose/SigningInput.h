#pragma once

#include <string_view>

class _zvPublicKey;
class ClsJsonObject;
class DataBuffer;
class LogBase;
class StringBuffer;

namespace jose {

enum Verdict { kCannotTell = -1, kInvalid = 0, kValid = 1 };
enum class Scheme { kRsa, kRsaPss, kEcdsa, kHmac };

// What a header's "alg" means (RFC 7518, section 3).
struct SignatureAlgorithm {
    const char* name;  // in lower case, which names are compared in
    Scheme scheme;
    int hashId;
    const char* curve;  // that the key must be on

    // Null, with a sentence in the log, for a name that isn't there.
    static const SignatureAlgorithm* find(const StringBuffer& alg, LogBase& log);
    // Names are taken in small letters, too, but others compare them exactly. True when it has changed the header's.
    static bool correctName(ClsJsonObject& header);
    bool hasCurveOf(const _zvPublicKey& key, LogBase& log) const;  // true for keys without a curve; logs why not
};

// What a signature covers: the encoded header, a dot, and the encoded payload. Hashes go by their ids in _zvHash.
// Signatures are appended.
struct SigningInput {
    std::string_view header, payload;

    bool mac(const DataBuffer& key, int hashId, DataBuffer& out) const;
    bool hasMac(const DataBuffer& key, int hashId, const DataBuffer& mac) const;  // never under an empty key

    // The key must be one for the scheme.
    bool sign(const _zvPublicKey& key, Scheme scheme, int hashId, DataBuffer& out, LogBase& log) const;
    // For RSA and EC keys. It logs when the key isn't one for the scheme, and why a signature isn't valid.
    Verdict verify(const _zvPublicKey& key, Scheme scheme, int hashId, const DataBuffer& signature, LogBase& log) const;
};

// For RSA and EC keys; logs when it doesn't.
bool keyFitsScheme(const _zvPublicKey& key, Scheme scheme, LogBase& log);

}  // namespace jose
