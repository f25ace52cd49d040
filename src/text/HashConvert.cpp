#include "text/HashConvert.h"

#include <algorithm>
#include <iterator>
#include <new>

static const uint16_t emptyBlock[256] = {};

HashConvert::HashConvert() { std::fill(std::begin(m_blocks), std::end(m_blocks), emptyBlock); }

HashConvert::~HashConvert() {
    for (const uint16_t* block : m_blocks) {
        if (block != emptyBlock) delete[] block;
    }
}

bool HashConvert::hcInsert(unsigned int key, unsigned int value) {
    const uint16_t*& block = m_blocks[key >> 8];
    if (block == emptyBlock) {
        uint16_t* fresh = new (std::nothrow) uint16_t[256]();
        if (!fresh) return false;
        block = fresh;
    }
    uint16_t& entry = const_cast<uint16_t*>(block)[key & 0xFF];
    if (!entry) entry = static_cast<uint16_t>(value);
    return true;
}

bool HashConvert::put_IsLowerAscii() {
    m_isLowerAscii = true;
    for (unsigned int c = 1; c < 0x80; ++c) {
        if (!hcInsert(c, c)) return false;
    }
    return true;
}
