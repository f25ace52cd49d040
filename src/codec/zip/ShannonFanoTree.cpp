#include "codec/zip/ShannonFanoTree.h"

#include "codec/zip/BitInput.h"

bool ShannonFanoTree::read(BitInput& in, unsigned int maxSymbols) {
    uint8_t lengths[256];
    unsigned int symbols = 0;
    for (Codes& codes : m_codes) codes = {};
    for (unsigned int runs = in.take(8) + 1; runs > 0; --runs) {
        const unsigned int length = in.take(4) + 1, run = in.take(4) + 1;
        if (run > maxSymbols - symbols) return false;
        m_codes[length].count += run;
        for (const unsigned int end = symbols + run; symbols < end; ++symbols)
            lengths[symbols] = static_cast<uint8_t>(length);
    }

    unsigned int next[kMaxLength + 1], total = 0;
    for (unsigned int length = 1; length <= kMaxLength; ++length) {
        next[length] = total;
        m_codes[length].end = total += m_codes[length].count;
    }
    for (unsigned int i = 0; i < symbols; ++i) m_symbols[next[lengths[i]]++] = static_cast<uint8_t>(i);
    for (unsigned int length = kMaxLength; length > 1; --length)
        m_codes[length - 1].lowest = (m_codes[length].lowest + m_codes[length].count) / 2;
    return true;
}

int ShannonFanoTree::decode(BitInput& in) const {
    unsigned int code = 0;
    for (unsigned int length = 1; length <= kMaxLength; ++length) {
        code = code << 1 | in.take(1);
        const Codes& codes = m_codes[length];
        if (code >= codes.lowest && code - codes.lowest < codes.count)
            return m_symbols[codes.end - 1 - (code - codes.lowest)];
    }
    return -1;
}
