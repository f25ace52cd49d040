/*
 * Fills an identifier from an array or from dotted text and writes it back as such text, with
 * m_count telling how much of m_arcs is in use.
 */
#include "asn1/Oid.h"

#include <cstring>

#include "core/strings/StringBuffer.h"

int Oid::setByLongs(const unsigned int* arcs, int count) {
    if (!arcs || count < 1 || count > kMaxArcs) return 0;
    memcpy(m_arcs, arcs, count * sizeof *arcs);
    m_count = count;
    return count;
}

static bool readArc(const char*& p, unsigned int& arc) {
    while (*p == ' ' || *p == '\t') ++p;
    const bool negative = *p == '-';
    if (*p == '-' || *p == '+') ++p;
    if (*p < '0' || *p > '9') return false;
    for (arc = 0; *p >= '0' && *p <= '9'; ++p) arc = arc * 10 + static_cast<unsigned int>(*p - '0');
    // The negation is modulo 2^32, so "-1" is kept as 4294967295.
    if (negative) arc = 0 - arc;
    return true;
}

void Oid::setByString(const char* text) {
    if (!text) return;
    m_count = 0;
    unsigned int arc;
    while (readArc(text, arc)) {
        if (m_count == kMaxArcs) {
            m_count = 0;
            return;
        }
        m_arcs[m_count++] = arc;
        // After a last dot, as in "1.2.", readArc finds no digit and the two arcs stay.
        if (*text != '.') return;
        ++text;
    }
}

void Oid::getString(StringBuffer& out) const {
    for (int i = 0; i < m_count; ++i) {
        if (i) out.appendChar('.');
        out.append(m_arcs[i]);
    }
}
