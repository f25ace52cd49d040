/*
 * Builds nested DER around a body that stays in its buffer, collecting the headers in a separate
 * head. Each wrap counts the head, the body and any content still to follow, so steps must run
 * from the innermost element outwards. Only finish joins head and body, with a single move of the
 * body. A failed step is remembered while later ones still run, so a chain needs one check at its
 * end.
 */
#include "pki/cms/DerFrame.h"

#include <zelvane/ZvSettings.h>

#include <algorithm>

#include "asn1/Asn1Build.h"
#include "asn1/BerHeader.h"
#include "asn1/BerSlice.h"
#include "core/log/LogNull.h"

namespace {

// Sizes are unsigned int, and stopping 1,024 short of their maximum leaves headers some room.
constexpr uint64_t kLargest = UINT32_MAX - 1024;
constexpr unsigned char kConstructedOctets = BerSlice::kOctetString | 0x20;

bool encode(Asn1* node, DataBuffer& out) {
    LogNull silent;
    return encodeAndRelease(node, out, silent);
}

}  // namespace

bool DerFrame::reserve(uint64_t contentSize, DataBuffer& body) {
    constexpr uint64_t kAround = 32768;  // certificates, signers, recipients
    // For 1,280,000 bytes this is 1,280,000 + 10,000 + 32,768 = 1,322,768. Near the limit the
    // reserve shrinks instead of failing. It is only a head start: splitIntoPieces asks for its
    // own room when small pieces need more.
    const uint64_t room = contentSize + contentSize / 128 + kAround;
    return contentSize <= kLargest && body.ensureBuffer(static_cast<unsigned int>(std::min(room, kLargest)));
}

DerFrame& DerFrame::wrap(unsigned char identifier) {
    // Summed in 64 bits, so an excessive length is noticed instead of wrapping around. The header
    // made from a cut-off length does no harm, because the failed check makes finish discard
    // everything.
    const uint64_t length = uint64_t{m_head.getSize()} + m_body.getSize() + m_sizeBehind;
    const DerHeader header(identifier, static_cast<unsigned int>(length));
    return check(length <= kLargest).prepend(header.bytes, header.size);
}

DerFrame& DerFrame::wrapOctets(bool constructed) {
    return constructed ? check(splitIntoPieces()).wrap(kConstructedOctets) : wrap(BerSlice::kOctetString);
}

DerFrame& DerFrame::wrapContentInfo(const char* typeOid) {
    // Reads from the inside out: [0] around the content, the type in front of it, then the
    // SEQUENCE around both.
    return wrap(BerSlice::constructedTag(0)).prepend(Asn1::newOid(typeOid)).wrap(BerSlice::kSequence);
}

// The pieces move apart from the last to the first, each to where its header fits in front of it.
bool DerFrame::splitIntoPieces() {
    const auto pieceSize = static_cast<unsigned int>(std::clamp(ZvSettings::m_pkcsConstructedChunkSize, 16, 1 << 20));
    unsigned int from = m_body.getSize();
    const unsigned int rest = from % pieceSize;
    // Only the header sizes matter here, hence the identifier 0. For 2,500 bytes in pieces of
    // 1,000, three headers of 4 bytes give 2,512.
    const uint64_t total =
        from + uint64_t{from / pieceSize} * DerHeader(0, pieceSize).size + (rest ? DerHeader(0, rest).size : 0);
    if (total > kLargest || !m_body.ensureBuffer(static_cast<unsigned int>(total))) return false;
    m_body.setDataSize_CAUTION(static_cast<unsigned int>(total));
    // Taken after ensureBuffer, which may have moved the bytes.
    unsigned char* const start = m_body.getData2();
    unsigned char* to = start + total;
    // The short piece is the last, so it goes first. In the example the data at 2,000 moves to
    // 2,012, that at 1,000 to 1,008 and that at 0 to 4. Going forwards would overwrite pieces not
    // yet moved; memmove is needed as a piece can overlap its own new place.
    for (unsigned int n = rest ? rest : pieceSize; from > 0; n = pieceSize) {
        const DerHeader header(BerSlice::kOctetString, n);
        from -= n;
        to -= n + header.size;
        memmove(to + header.size, start + from, n);
        memcpy(to, header.bytes, header.size);
    }
    return true;
}

DerFrame& DerFrame::prepend(const unsigned char* der, unsigned int n) { return check(m_head.prepend(der, n)); }

DerFrame& DerFrame::prepend(Asn1* node) {
    DataBuffer der;
    return check(encode(node, der) && m_head.prepend(der.getData2(), der.getSize()));
}

DerFrame& DerFrame::append(Asn1* node) {
    DataBuffer der;
    return check(encode(node, der) && m_body.append(der));
}

DerFrame& DerFrame::append(const DataBuffer& der) { return check(m_body.append(der)); }
DerFrame& DerFrame::append(const BerSlice& element) { return check(!element || element.appendTo(m_body)); }

bool DerFrame::finish() {
    if (m_ok && (m_head.empty() || m_body.prepend(m_head.getData2(), m_head.getSize()))) return true;
    m_body.secureClear();
    return false;
}

Asn1* asnCopyOf(const BerSlice& element) {
    LogNull silent;
    return element ? Asn1::DecodeToAsn_1Step(element.data(), element.size(), silent) : nullptr;
}
