/*
 * Converts signatures between two halves side by side and a DER SEQUENCE of two INTEGERs. The
 * readers set r and s to point into the caller's bytes without copying, and appendDer writes them
 * out; readDer uses it to check its own input.
 */
#include "publickey/SignaturePair.h"

#include "asn1/BerSlice.h"
#include "asn1/Der.h"
#include "core/buffers/DataBuffer.h"

bool SignaturePair::readHalves(const unsigned char* rs, unsigned int n) {
    if (!rs || n == 0 || n % 2) return false;
    r = {rs, n / 2};
    s = {rs + n / 2, n / 2};
    return true;
}

bool SignaturePair::readDer(const unsigned char* der, unsigned int n) {
    const BerSlice sequence(der, n), first = sequence.first(), second = first.next();
    r = {first.content(), first.contentSize()};
    s = {second.content(), second.contentSize()};
    DataBuffer again;
    // Writing the pair again and comparing refuses trailing bytes, other tags and padded numbers:
    // content 00 7F comes back as 7F and differs, while 00 80 comes back unchanged.
    return sequence.isConstructed() && r.n && s.n && appendDer(again) && again.equals2(der, n);
}

// With the least number of bytes whose first bit isn't set.
static bool appendInteger(DataBuffer& out, SignaturePair::Number number) {
    const unsigned int start = out.getSize();
    while (number.n > 1 && !*number.data) number.data++, number.n--;
    return number.n && (*number.data < 0x80 || out.appendChar(0)) && out.append(number.data, number.n) &&
           Der::insertHeader(out, start, BerSlice::kInteger);
}

bool SignaturePair::appendDer(DataBuffer& out) const {
    const unsigned int start = out.getSize();
    return appendInteger(out, r) && appendInteger(out, s) && Der::insertHeader(out, start, BerSlice::kSequence);
}
