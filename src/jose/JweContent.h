#pragma once

#include "core/buffers/DataBuffer.h"

class LogBase;
class StringBuffer;

namespace jose {

// The encrypted content of a JWE, under the "enc" algorithms of RFC 7518: AES-CBC with HMAC, and AES-GCM, whose key
// size follows the key and not the name.
struct JweContent {
    DataBuffer iv, cipherText, tag;

    static unsigned int keySize(const StringBuffer& enc);  // of a new key; 16 for names that aren't known

    bool encrypt(const StringBuffer& enc, const DataBuffer& key, const DataBuffer& aad, const DataBuffer& plain,
                 LogBase& log);
    // Gives nothing that isn't authentic.
    bool decrypt(const StringBuffer& enc, const DataBuffer& key, const DataBuffer& aad, DataBuffer& plain,
                 LogBase& log) const;
};

// AES-GCM that takes no shortened tag.
bool decryptGcm(const DataBuffer& key, const DataBuffer& iv, const DataBuffer& aad, const DataBuffer& cipherText,
                const DataBuffer& tag, DataBuffer& plain, LogBase& log);

// Raw deflate data, of which at most 256 MiB or a hundred times their size are taken.
bool inflateBounded(const DataBuffer& packed, DataBuffer& out, LogBase& log);

}  // namespace jose
