#pragma once

#include <cstdint>

#include "mail/dkim/DkimMessage.h"

class DataBuffer;

// The digests that DKIM and DomainKeys sign. Bodies are hashed as they are canonicalised, and never copied. Hashes go
// by their ids in _zvHash; outputs are replaced.
namespace dkim {

using mimetext::Text;

enum class Canon { Simple, Relaxed, NoFws };
constexpr uint64_t kWholeBody = UINT64_MAX;

// In base64, of at most `limit` canonical bytes. Answers how many there were.
uint64_t computeBodyHash(Text body, Canon canon, int hashId, uint64_t limit, StringBuffer& out);
// Of the named fields, each name taking the next from the bottom up, and then of the signature field without its b=
// value. `own` is that field in the message, which no name takes; null when signing.
void computeDkimMessageHash(const DkimMessage& message, Canon canon, int hashId, Text names, Text signatureField,
                            const DkimMessage::Field* own, DataBuffer& out, LogBase& log);

// The names of the list that the message has, in its order, with colons between them.
void getDomainKeysHdrFieldOrder(const DkimMessage& message, Text names, StringBuffer& out);
// Of the named fields from that index on, in the order of the message, and of the body.
void computeDomainKeyMessageHash(const DkimMessage& message, size_t firstField, Text body, Canon canon, int hashId,
                                 Text names, DataBuffer& out);

}  // namespace dkim
