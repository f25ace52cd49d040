/*
 * Turns a parsed message into the digests that signatures are made over. A private sink feeds
 * canonical bytes straight into the hash state, so the canonicalisers push a body through it piece
 * by piece. Body hashes count what went in and stop at a limit; header hashes pick fields by name
 * and run without a limit. DKIM takes fields in the order of its list, DomainKeys in the order of
 * the message, so the two need separate selection loops.
 */
#include "mail/dkim/DkimDigests.h"

#include <algorithm>
#include <set>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "crypto/hash/_zvHash.h"
#include "crypto/hash/HashState.h"
#include "mime/header/MimeParser.h"

using namespace mimetext;

namespace dkim {
namespace {

class Hasher : public MimeParser::Sink {
  public:
    explicit Hasher(int hashId, uint64_t limit = kWholeBody)
        : m_state(_zvHash::algorithmOfPieces(hashId)), m_limit(limit) {}

    void take(const char* bytes, size_t n) override {
        // Clips the piece to what the limit still allows. With a limit of 10 and 8 bytes counted,
        // a piece of 5 adds 2; later pieces add 0. The count can't pass the limit, so the
        // subtraction doesn't wrap.
        n = static_cast<size_t>(std::min<uint64_t>(n, m_limit - m_count));
        m_state.add(bytes, n);
        m_count += n;
    }
    void takeField(Text field, Canon canon, bool withLineEnd = true);
    void takeBody(Text body, Canon canon);
    uint64_t count() const { return m_count; }
    void finish(DataBuffer& out) {
        Digest digest;
        m_state.finish(digest);
        out.copyData(digest.bytes, m_state.algorithm().digestSize);
    }

  private:
    HashState m_state;
    const uint64_t m_limit;
    uint64_t m_count = 0;
};

void Hasher::takeField(Text field, Canon canon, bool withLineEnd) {
    // Has to outlive the call of take(), because `field` is made to point into it.
    StringBuffer changed;
    if (canon == Canon::Relaxed) MimeParser::dkimRelaxedHeaderCanon2(field.data(), field.size(), changed);
    if (canon == Canon::NoFws) MimeParser::dkimNoFws(field.data(), field.size(), changed);
    if (canon != Canon::Simple) field = textOf(changed);
    take(field.data(), field.size());
    // Field::whole comes without its last line end, so it is put back here.
    if (withLineEnd) take("\r\n", 2);
}

void Hasher::takeBody(Text body, Canon canon) {
    if (canon == Canon::Simple) MimeParser::dkimSimpleBodyCanon(body.data(), body.size(), *this);
    if (canon == Canon::Relaxed) MimeParser::dkimRelaxedBodyCanon(body.data(), body.size(), *this);
    if (canon == Canon::NoFws) MimeParser::dkimNoFwsBodyCanon(body.data(), body.size(), *this);
}

// What a list of names finds a field by. One with white space inside its name is another field, which no list names:
// nofws would hash "F rom" like the From that a forger has put in its place.
std::string listedAs(const DkimMessage::Field& field) {
    const std::string key = DkimMessage::keyOf(field.name);
    return key.size() == field.name.size() ? key : "";
}

}  // namespace

// The count returned is the smaller of the limit and the canonical length. Signing writes it into
// l=, and verifying compares it with the limit to notice a body that is too short.
uint64_t computeBodyHash(Text body, Canon canon, int hashId, uint64_t limit, StringBuffer& out) {
    Hasher hasher(hashId, limit);
    hasher.takeBody(body, canon);
    DataBuffer digest;
    hasher.finish(digest);
    out.clear();
    out.appendBase64(digest.getData2(), digest.getSize());
    return hasher.count();
}

void computeDkimMessageHash(const DkimMessage& message, Canon canon, int hashId, Text names, Text signatureField,
                            const DkimMessage::Field* own, DataBuffer& out, LogBase& log) {
    // Fields wait under their names from top to bottom, so the back of each vector is the lowest
    // one left. With two From fields, "from:from" hashes the lower and then the upper; a third
    // "from" adds nothing to the hash.
    std::map<std::string, std::vector<Text>> unused;
    for (const DkimMessage::Field& field : message.fields()) {
        if (&field != own) unused[listedAs(field)].push_back(field.whole);
    }
    Hasher hasher(hashId);
    for (const std::string& name : DkimMessage::namesIn(names)) {
        const auto found = unused.find(name);
        if (found == unused.end() || found->second.empty()) {
            if (log.m_verboseLogging) log.LogData("headerNotFound", name.c_str());
            continue;
        }
        hasher.takeField(found->second.back(), canon);
        found->second.pop_back();
    }
    // The signature field goes last and without a line end, as DKIM prescribes.
    hasher.takeField(signatureField, canon, false);
    hasher.finish(out);
}

void getDomainKeysHdrFieldOrder(const DkimMessage& message, Text names, StringBuffer& out) {
    const std::vector<std::string> list = DkimMessage::namesIn(names);
    const std::set<std::string> wanted(list.begin(), list.end());
    out.clear();
    for (const DkimMessage::Field& field : message.fields()) {
        const std::string key = listedAs(field);
        // A name is written once for each field that bears it: two Received fields above a From
        // give "received:received:from".
        if (wanted.count(key)) out.append2(out.getSize() ? ":" : "", key.c_str());
    }
}

void computeDomainKeyMessageHash(const DkimMessage& message, size_t firstField, Text body, Canon canon, int hashId,
                                 Text names, DataBuffer& out) {
    const std::vector<std::string> list = DkimMessage::namesIn(names);
    const std::set<std::string> wanted(list.begin(), list.end());
    Hasher hasher(hashId);
    for (size_t i = firstField; i < message.fields().size(); i++) {
        const DkimMessage::Field& field = message.fields()[i];
        if (wanted.count(listedAs(field))) hasher.takeField(field.whole, canon);
    }
    if (MimeParser::dkimHasBody(body.data(), body.size(), canon == Canon::NoFws)) {
        // The message's body starts after the empty line, so that line is hashed here, and left
        // out when there is no body.
        hasher.take("\r\n", 2);
        hasher.takeBody(body, canon);
    }
    hasher.finish(out);
}

}  // namespace dkim
