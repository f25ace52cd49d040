/*
 * Hands out the ranges in the order they were added, either in place or copied. No call crosses
 * the end of a range, so one may give less than `max` before the end.
 */
#include "pdf/signing/ByteRangeSource.h"

const char* ByteRangeSource::_takeInPlace(unsigned int max, unsigned int& got) {
    got = 0;
    if (_endOfStream()) return nullptr;
    PdfText& range = m_ranges[m_next];
    const PdfText taken = range.substr(0, max);
    range.remove_prefix(taken.size());
    if (range.empty()) ++m_next;
    got = sizeOf(taken);
    return taken.data();
}

bool ByteRangeSource::_readSource(char* buf, unsigned int max, unsigned int& got, bool& eof, _zvIoParams&, unsigned int,
                                  LogBase&) {
    if (const char* taken = _takeInPlace(max, got)) memcpy(buf, taken, got);
    eof = _endOfStream();
    return true;
}
