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
    enum User { kJws = 1, kJwt = 2 };
    const char* name;  // in lower case, which names are compared in
    Scheme scheme;
    int hashId;
    const char* curve;  // that the key must be on
    int users;

    static const SignatureAlgorithm* find(const StringBuffer& alg, int user);  // null when he doesn't take it
    // Names are taken in small letters, too, but others compare them exactly. True when it has changed the header's.
    static bool correctName(ClsJsonObject& header);
    bool fits(const _zvPublicKey& key, LogBase& log) const;  // an RSA or EC key; logs why not
};

// What a signature covers: the encoded header, a dot, and the encoded payload. Hashes go by their ids in _zvHash.
// Signatures are appended.
struct SigningInput {
    std::string_view header, payload;

    bool mac(const DataBuffer& key, int hashId, DataBuffer& out) const;
    bool hasMac(const DataBuffer& key, int hashId, const DataBuffer& mac) const;  // never under an empty key

    // For RSA and EC keys. They log when the key isn't one for the algorithm, and why a signature isn't valid.
    bool sign(const _zvPublicKey& key, const SignatureAlgorithm& algorithm, DataBuffer& out, LogBase& log) const;
    Verdict verify(const _zvPublicKey& key, const SignatureAlgorithm& algorithm, const DataBuffer& signature,
                   LogBase& log) const;
};

}  // namespace jose
