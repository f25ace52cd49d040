/*
 * Computes several digests in a single pass by feeding each piece of the source to all chosen
 * hashes. The same pass counts the bytes and keeps the first 24 for areOfSignedAttributes. Hashes
 * are chosen first, then the source is read once, and only then do the digests hold results.
 */
#include "pki/cms/ContentDigests.h"

#include <cstring>

#include "asn1/BerSlice.h"
#include "core/buffers/DataBuffer.h"
#include "core/streams/_zvDataSource.h"
#include "core/streams/OutputNull.h"
#include "crypto/hash/_zvHash.h"

// As a sink it gets what a source holds in memory where that lies.
class ContentDigests::Sink : public OutputNull {
  public:
    explicit Sink(ContentDigests& owner) : m_owner(owner) {}

    bool _writeBytes(const char* data, unsigned int n, _zvIoParams&, LogBase&) override {
        for (int i = 0; i < m_owner.m_count; ++i) m_owner.m_hashes[i].state->add(data, n);
        // The position continues from the total so far, so small writes fill the beginning
        // together: after a write of 10 bytes, one of 20 supplies positions 10 to 23 from its
        // first 14. The total must therefore grow only after this loop.
        for (uint64_t at = m_owner.m_numBytes, i = 0; at < sizeof m_owner.m_beginning && i < n; ++at, ++i)
            m_owner.m_beginning[at] = static_cast<unsigned char>(data[i]);
        m_owner.m_numBytes += n;
        return true;
    }

  private:
    ContentDigests& m_owner;
};

bool ContentDigests::choose(int hashId) {
    // Also false when the table is full. The lookup works before reading, since it returns the
    // address of a chosen hash's digest, whether or not that is computed.
    if (m_count == kMost || digest(hashId)) return false;
    Running& hash = m_hashes[m_count++];
    hash.hashId = hashId;
    hash.state.emplace(_zvHash::algorithmOfPieces(hashId));
    return true;
}

bool ContentDigests::read(_zvDataSource& source, LogBase& log) {
    Sink sink(*this);
    long long copied = 0;
    if (!source.copyToOutputPM(sink, copied, nullptr, log)) {
        // Forgetting the hashes makes every later lookup null, so a digest of half a content can't
        // match.
        m_count = 0;
        return false;
    }
    for (int i = 0; i < m_count; ++i) m_hashes[i].state->finish(m_hashes[i].digest);
    return true;
}

// SET { SEQUENCE { an identifier below PKCS #9, … }, … }
bool ContentDigests::areOfSignedAttributes() const {
    constexpr unsigned char kPkcs9[] = {0x2A, 0x86, 0x48, 0x86, 0xF7, 0x0D, 0x01, 0x09};
    // The last position, 16, from which the eight octets still fit into the 24 kept. Checking
    // against it after each header keeps the next reads inside the array. For 31 81 9A 30 18 06 09
    // the position goes from 0 to 3, 5 and 7, where the comparison starts.
    const unsigned char *p = m_beginning, *const last = m_beginning + sizeof m_beginning - sizeof kPkcs9;
    for (const unsigned char identifier : {BerSlice::kSet, BerSlice::kSequence, BerSlice::kOid}) {
        if (*p != identifier) return false;
        const unsigned char length = p[1];
        p += 2;
        if (length & 0x80) p += length & 0x7F;  // the octets of a length in the long form
        if (p > last) return false;
    }
    return !memcmp(p, kPkcs9, sizeof kPkcs9);
}

const unsigned char* ContentDigests::digest(int hashId) const {
    for (int i = 0; i < m_count; ++i) {
        if (m_hashes[i].hashId == hashId) return m_hashes[i].digest.bytes;
    }
    return nullptr;
}

bool ContentDigests::equals(int hashId, const DataBuffer& other) const {
    const unsigned char* computed = digest(hashId);
    return computed && other.equals2(computed, _zvHash::hashLen(hashId));
}
