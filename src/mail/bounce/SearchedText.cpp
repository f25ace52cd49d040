/*
 * Holds a text beside its lower-case copy and answers whether phrases occur in it. set builds the
 * copy and a filter of hashed eight-byte runs, and each search asks the filter before it scans.
 */
#include "mail/bounce/SearchedText.h"

static constexpr unsigned int kRunSize = sizeof(uint64_t), kFewestBits = 6, kMostBits = 26;

static void fold(StringBuffer& text) {
    char* const bytes = text.pCharAt(0);
    // Setting bit 5 adds 32: "A" (65) becomes "a" (97). Lengths don't change, so offsets fit both
    // copies.
    for (unsigned int i = 0, size = text.getSize(); i < size; ++i)
        bytes[i] = static_cast<char>(bytes[i] | (bytes[i] >= 'A' && bytes[i] <= 'Z') << 5);
}

size_t SearchedText::slotOf(const char* run) const {
    uint64_t bytes;
    memcpy(&bytes, run, kRunSize);
    return static_cast<size_t>(bytes * 0x9E3779B97F4A7C15u >> (64 - m_filterBits));
}

void SearchedText::set(const StringBuffer& text) {
    m_text = text;
    // strstr would stop at the first null byte.
    m_text.replaceNullsWithSpaces();
    m_folded = m_text;
    fold(m_folded);
    m_answers.clear();
    // At least four slots a byte up to the cap: 1000 bytes need 4000, so 12 bits, 4096 slots.
    m_filterBits = kFewestBits;
    while (m_filterBits < kMostBits && uint64_t{1} << m_filterBits < uint64_t{m_folded.getSize()} * 4) ++m_filterBits;
    m_filter.assign(size_t{1} << m_filterBits, false);
    for (size_t at = 0; at + kRunSize <= m_folded.getSize(); ++at) m_filter[slotOf(m_folded.getString() + at)] = true;
}

// False is certain, true only a maybe. Phrases under eight bytes have no run to test and are
// always searched for.
bool SearchedText::mayContain(const StringBuffer& folded) const {
    if (folded.getSize() > m_folded.getSize()) return false;
    for (size_t at = 0; at + kRunSize <= folded.getSize(); ++at) {
        if (!m_filter[slotOf(folded.getString() + at)]) return false;
    }
    return true;
}

bool SearchedText::contains(const char* phrase) const {
    StringBuffer folded(phrase);
    fold(folded);
    return mayContain(folded) && strstr(m_text.getString(), phrase);
}

size_t SearchedText::findNoCase(const char* phrase, size_t from) const {
    StringBuffer folded(phrase);
    fold(folded);
    const char* const found = from <= m_folded.getSize() && mayContain(folded)
                                  ? strstr(m_folded.getString() + from, folded.getString())
                                  : nullptr;
    return found ? static_cast<size_t>(found - m_folded.getString()) : kAbsent;
}

const char* SearchedText::containsIndicator(const char* const* table) const {
    // A table without a match is remembered, too, as null.
    const auto [answer, isNew] = m_answers.emplace(table, nullptr);
    for (; isNew && **table && !answer->second; ++table) {
        if (containsNoCase(*table)) answer->second = *table;
    }
    return answer->second;
}
