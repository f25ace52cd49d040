/*
 * Turns bytes into Base64 or lower-case hex, digests or MACs a buffer into such text, and joins
 * sorted name=value pairs. The digest and MAC helpers compute into a local buffer, then pass it to
 * the encoders.
 */
#pragma once

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "core/buffers/DataBuffer.h"
#include "core/codings/ContentCoding.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "crypto/hash/_zvHash.h"
#include "crypto/hash/Hmac.h"

// What the signers of this folder share; for their sources only. All append.

inline bool appendPlainBase64(const DataBuffer& bytes, StringBuffer& out) {
    return ContentCoding::encodeBase64_noCrLf(bytes.getData2(), bytes.getSize(), out);
}

inline void appendLowerHex(const DataBuffer& bytes, StringBuffer& out) {
    DataBuffer::toHexString2(bytes.getData2(), bytes.getSize(), false, out, true);
}

inline void appendHexDigest(const void* data, unsigned int n, int hashId, StringBuffer& out) {
    DataBuffer digest;
    _zvHash::doHash(data, n, hashId, digest);
    appendLowerHex(digest, out);
}

inline void appendHmacBase64(const void* data, unsigned int n, const StringBuffer& key, int hashId, StringBuffer& out) {
    LogNull quiet;
    DataBuffer mac;
    Hmac::doHMAC(data, n, key.getString(), key.getSize(), hashId, mac, quiet);
    appendPlainBase64(mac, out);
}

// Encoded names and values.
using SignedPairs = std::vector<std::pair<std::string, std::string>>;

// Sorts the caller's vector in place, by name and then by value, byte by byte, so the pairs must
// be encoded already. b=2, a=3, a=1 gives a=1&a=3&b=2; an empty vector adds nothing.
inline void appendSortedQuery(SignedPairs& pairs, StringBuffer& out) {
    std::sort(pairs.begin(), pairs.end());
    const char* separator = "";
    for (const auto& [name, value] : pairs) {
        out.append2(separator, name.c_str());
        out.append2("=", value.c_str());
        separator = "&";
    }
}
