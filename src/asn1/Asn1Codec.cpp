#include <algorithm>
#include <cstring>

#include "asn1/Asn1.h"
#include "asn1/BerHeader.h"
#include "core/base/CritSecExitor.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "core/log/LogContextExitor.h"

// What the levels of one decoding share.
struct Asn1::Decoding {
    explicit Decoding(LogBase& l) : log(l) {}

    // Only the first broken element is reported: damaged data can have as many of them as it has octets.
    bool fail(const char* message) {
        if (!reported) log.LogError(message);
        reported = true;
        return false;
    }
    // Unlike damage, this is the failure of the elements around it too.
    bool giveUp(const char* message) {
        isFatal = true;
        return fail(message);
    }

    LogBase& log;
    int level = 0;
    bool isFatal = false;
    bool reported = false;
    bool isWhole = true;     // no element inside another is broken
    bool metItsEnd = false;  // the last level read ended in end-of-contents octets
};

// ---- Decoding ----

Asn1* Asn1::DecodeToAsn(const unsigned char* data, unsigned int length, unsigned int& consumed, LogBase& log) {
    LogContextExitor context(log, "DecodeToAsn");
    return decodeFirst(data, length, true, consumed, log);
}

Asn1* Asn1::DecodeWholeToAsn(const unsigned char* data, unsigned int length, unsigned int& consumed, LogBase& log) {
    LogContextExitor context(log, "DecodeToAsn");
    return decodeFirst(data, length, true, consumed, log, true);
}

Asn1* Asn1::DecodeToAsn_1Step(const unsigned char* data, unsigned int length, LogBase& log) {
    unsigned int consumed;
    return decodeFirst(data, length, false, consumed, log);
}

Asn1* Asn1::decodeFirst(const unsigned char* data, unsigned int length, bool decodeNested, unsigned int& consumed,
                        LogBase& log, bool onlyWhole) {
    Decoding state(log);
    Asn1* holder = newSequence();
    if (!holder) return nullptr;
    bool ok = holder->decodeToAsn_new(data, length, 1, decodeNested, consumed, state) && !state.isFatal;
    if (ok && onlyWhole && !state.isWhole) ok = state.fail("An ASN.1 element inside is damaged.");
    Asn1* first = ok ? holder->getAsnPart(0) : nullptr;
    if (first) first->incRefCount();
    holder->decRefCount();
    return first;
}

bool Asn1::DecodeInner(bool decodeNested, LogBase& log) {
    CritSecExitor lock(this);
    if (m_primitive || !m_length) return true;
    Decoding state(log);
    unsigned int consumed;
    const bool ok = decodeToAsn_new(content(), m_length, 0, decodeNested, consumed, state) && !state.isFatal;
    clearContent();
    return ok;
}

// Appends the elements in the data to this node, all of them when maxCount is 0. `consumed` tells how far it came, also
// on failure. Even a primitive node gets parts when its length is indefinite; they aren't written again.
bool Asn1::decodeToAsn_new(const unsigned char* data, unsigned int length, int maxCount, bool decodeNested,
                           unsigned int& consumed, Decoding& state) {
    consumed = 0;
    state.metItsEnd = false;
    if (!data) return state.fail("There are no ASN.1 data.");
    if (length < 2) return state.fail("The data end within an ASN.1 element, or are no ASN.1.");
    if (state.level == kMostLevels) return state.giveUp("ASN.1 is nested too deeply.");
    for (int count = 1;; ++count) {
        BerHeader header;
        if (!header.parseAsnHeader(data + consumed, length - consumed)) {
            if (!state.reported && header.error == BerHeader::kLengthTooLong) {
                state.fail("ASN.1 length cannot be more than 4 bytes in definite long-form.");
                BerHeader::explainLengthTooLong(state.log);
            }
            return state.fail(data[consumed] ? header.error : "error in BER encoding: tag is zero but length is not.");
        }
        const unsigned int start = consumed + header.headerLength;
        if (header.endOfContents) {
            consumed = start;
            state.metItsEnd = true;
            return true;
        }
        if (header.contentLength > length - start) {
            if (state.reported) return false;
            state.fail("The data end within an ASN.1 element, or are no ASN.1.");
            state.log.LogDataUint32("length", header.contentLength);
            state.log.LogDataUint32("numBytesLeft", length - start);
            return false;
        }
        Asn1* part = create(header.asnClass, header.tag, !header.constructed);
        if (!part || !addPart(part)) {
            if (part) part->decRefCount();
            return state.giveUp("Out of memory");
        }
        part->m_indefinite = header.indefinite && start < length;
        consumed = start;
        if (!part->decodeContent(data + start, header.indefinite ? length - start : header.contentLength, decodeNested,
                                 consumed, state))
            return false;
        part->m_read = header.longForm ? kLongForm : kShortForm;
        state.metItsEnd = false;
        if (count == maxCount || length - consumed < 2) return true;
    }
}

// A broken element inside isn't this one's failure: it keeps the parts before it.
bool Asn1::decodeContent(const unsigned char* data, unsigned int length, bool decodeNested, unsigned int& consumed,
                         Decoding& state) {
    unsigned int used = length;
    if (m_indefinite || (!m_primitive && decodeNested && length)) {
        ++state.level;
        unsigned int decoded;
        decodeToAsn_new(data, length, 0, decodeNested, decoded, state);
        --state.level;
        if (m_indefinite ? !state.metItsEnd : decoded != length) state.isWhole = false;
        if (m_indefinite) used = decoded;
    } else if (!setContent(data, length)) {
        return state.giveUp("Out of memory");
    }
    consumed += used;
    return !state.isFatal;
}

// ---- Encoding: the length of the whole first, then the octets from the last to the first ----

bool Asn1::EncodeToDer(DataBuffer& out, bool keepIndefinite, LogBase& log) const {
    CritSecExitor lock(this);
    uint64_t length = 0;
    if (!addEncodedLength(keepIndefinite, 1, length)) return failWith(log, "ASN.1 is nested too deeply.");
    if (length > UINT32_MAX) return failWith(log, "ASN.1 is too large.");
    const auto size = static_cast<unsigned int>(length);
    unsigned char* start = out.getAppendPtr(size);
    // Less room than needed is left only when another thread changes the tree.
    if (!start || encodeBefore(start + size, start, keepIndefinite) != start) return false;
    out.addToSize(size);
    return true;
}

static constexpr int kMostHeaderOctets = 6;  // of the identifier, and more than of the length

// Identifier octets, for a tag of at most 32 bits.
int Asn1::identifierOctets(unsigned char* out) const {
    constexpr unsigned int kLongTag = 0x1F;
    const unsigned int first = static_cast<unsigned int>(m_class) << 6 | (m_primitive ? 0u : 0x20u);
    if (m_tag < kLongTag) {
        *out = static_cast<unsigned char>(first | m_tag);
        return 1;
    }
    *out = static_cast<unsigned char>(first | kLongTag);
    int groups = 1;
    while (groups < 5 && m_tag >> 7 * groups) ++groups;
    for (int i = 1; i <= groups; ++i)
        out[i] = static_cast<unsigned char>((m_tag >> 7 * (groups - i) & 0x7F) | (i < groups ? 0x80 : 0));
    return 1 + groups;
}

bool Asn1::isAsRead() const {
    CritSecExitor lock(this);
    return m_read != kNotRead &&
           std::all_of(m_parts, m_parts + m_numParts, [](Asn1* part) { return part->isAsRead(); });
}

// A short length that came in the long form gets it again, in a single octet.
int Asn1::outputLength(unsigned int length, unsigned char* out) const {
    if (length < 0x80 && m_read == kLongForm && isAsRead()) {
        out[0] = 0x81;
        out[1] = static_cast<unsigned char>(length);
        return 2;
    }
    const DerHeader header(0, length);
    memcpy(out, header.bytes + 1, header.size - 1);  // without the identifier
    return static_cast<int>(header.size) - 1;
}

// False when the tree is too deep.
bool Asn1::addEncodedLength(bool keepIndefinite, int level, uint64_t& total) const {
    if (level > kMostLevels) return false;
    CritSecExitor lock(this);
    uint64_t content = m_length;
    if (!m_primitive && !m_length) {
        for (unsigned int i = 0; i < m_numParts; ++i) {
            if (!m_parts[i]->addEncodedLength(keepIndefinite, level + 1, content)) return false;
        }
    }
    unsigned char header[kMostHeaderOctets];
    const bool indefinite = m_indefinite && keepIndefinite && !m_primitive;
    const int lengthOctets = indefinite ? 3 : outputLength(static_cast<unsigned int>(content), header);
    total += content + static_cast<uint64_t>(identifierOctets(header) + lengthOctets);
    return true;
}

// Writes the element so that it ends at `end`, and answers where it begins; null when that is before `start`.
unsigned char* Asn1::encodeBefore(unsigned char* end, const unsigned char* start, bool keepIndefinite) const {
    CritSecExitor lock(this);
    auto prepend = [&](const unsigned char* octets, unsigned int n) {
        if (!end || static_cast<size_t>(end - start) < n) {
            end = nullptr;
            return;
        }
        end -= n;
        if (n) memcpy(end, octets, n);
    };
    const bool indefinite = m_indefinite && keepIndefinite && !m_primitive;
    if (indefinite) prepend(reinterpret_cast<const unsigned char*>("\0\0"), 2);
    const unsigned char* contentEnd = end;
    if (m_primitive || m_length) {
        prepend(content(), m_length);
    } else {
        for (unsigned int i = m_numParts; i-- && end;) end = m_parts[i]->encodeBefore(end, start, keepIndefinite);
    }
    if (!end) return nullptr;

    unsigned char header[2 * kMostHeaderOctets];
    int n = identifierOctets(header);
    if (indefinite)
        header[n++] = 0x80;
    else
        n += outputLength(static_cast<unsigned int>(contentEnd - end), header + n);
    prepend(header, static_cast<unsigned int>(n));
    return end;
}
