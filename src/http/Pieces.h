#pragma once

#include "core/containers/ExtPtrArraySb.h"
#include "core/strings/StringBuffer.h"

// A text cut at a delimiter, for range-based loops.
class Pieces : private ExtPtrArraySb {
  public:
    enum Rule { kPlain, kOutsideQuotes };  // the second also passes over what follows a backslash

    Pieces(const StringBuffer& text, char delimiter, Rule rule = kPlain) {
        m_ownsObjects = true;
        if (text.getSize() > 0) text.split(*this, delimiter, rule == kOutsideQuotes, rule == kOutsideQuotes);
    }

    struct Iterator {
        StringBuffer& operator*() const { return *pieces.sbAt(index); }
        void operator++() { ++index; }
        bool operator!=(const Iterator& other) const { return index != other.index; }

        const Pieces& pieces;
        int index;
    };
    Iterator begin() const { return {*this, 0}; }
    Iterator end() const { return {*this, getSize()}; }
};

// One piece, cut at its first "=".
struct NameAndValue {
    explicit NameAndValue(const StringBuffer& piece) : name(piece), hasEquals(piece.containsChar('=')) {
        if (!hasEquals) return;
        value.append(piece.findFirstChar('=') + 1);
        name.chopAtFirstChar('=');
    }
    void trim() {
        name.trim2();
        value.trim2();
    }

    StringBuffer name;
    StringBuffer value;
    bool hasEquals;
};
