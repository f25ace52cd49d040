/*
 * Keeps name and value pairs in an array that owns them, and searches it from front to back.
 * Changes go through addParam and removeParam, which work on copies of the strings they are given,
 * so callers may pass strings that belong to the set itself. Query strings are cut into pieces,
 * decoded and added in their order, while sorting calls back into qsortCompare with a direction
 * code.
 */
#include "core/containers/_zvParamSet.h"

#include <new>

#include "core/codings/_zvUrlEncode.h"
#include "core/containers/ExtPtrArraySb.h"
#include "core/strings/chars/AsciiText.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/StringPair.h"

_zvParamSet* _zvParamSet::createNewObject() { return new (std::nothrow) _zvParamSet; }

const StringPair* _zvParamSet::pairAt(int i) const { return static_cast<const StringPair*>(m_pairs.elementAt(i)); }

// ---- Reading ----

int _zvParamSet::hasParam(const char* name) const {
    // A null name skips the loop and counts as not found.
    for (int i = 0; name && i < m_pairs.getSize(); ++i) {
        if (strcmp(pairAt(i)->getKey(), name) == 0) return i;
    }
    return -1;
}

bool _zvParamSet::getParam(const char* name, StringBuffer& out) const {
    int i = hasParam(name);
    return i >= 0 && out.append(pairAt(i)->getValue());
}

bool _zvParamSet::getParamByIndex(int i, StringBuffer& nameOut, StringBuffer& valueOut) const {
    const StringPair* pair = pairAt(i);
    return pair && nameOut.append(pair->getKey()) && valueOut.append(pair->getValue());
}

// ---- Changing ----

bool _zvParamSet::addParam(const char* name, const char* value, bool allowDuplicates) {
    if (!name) return false;
    StringPair* pair = StringPair::createNewObject2(name, value);  // first: name and value may be from this set
    if (!pair) return false;
    // Uses the pair's own copy of the name, as the removal may delete the string behind `name`.
    if (!allowDuplicates) removeParam(pair->getKey(), true);
    if (m_pairs.appendPtr(pair)) return true;
    ZelvaneObject::deleteObject(pair);
    return false;
}

bool _zvParamSet::removeParam(const char* name, bool all) {
    if (!name) return false;
    // A copy, because `name` may belong to a pair that the loop deletes while it still has to
    // compare others.
    StringBuffer wanted(name);
    for (int i = 0; i < m_pairs.getSize();) {
        if (!wanted.equals(pairAt(i)->getKey())) {
            ++i;
            continue;
        }
        // The next pair moves into this index, so `i` stays where it is.
        ZelvaneObject::deleteObject(m_pairs.removeAt(i));
        if (!all) break;
    }
    return true;
}

bool _zvParamSet::copyFrom(const _zvParamSet& src) {
    // Clearing the target would otherwise empty the source.
    if (&src == this) return true;
    clearAllParams();
    for (int i = 0; i < src.getNumParams(); ++i) {
        // Duplicates are allowed so that repeated names arrive complete and in order.
        if (!addParam(src.pairAt(i)->getKey(), src.pairAt(i)->getValue(), true)) return false;
    }
    return true;
}

bool _zvParamSet::loadUrlQueryParamString(const StringBuffer& query, bool lowercaseNames) {
    ExtPtrArraySb pieces;
    pieces.m_ownsObjects = true;
    query.split(pieces, '&', true, true);
    for (int i = 0; i < pieces.getSize(); ++i) {
        const StringBuffer* piece = pieces.sbAt(i);
        // Pieces without a name are skipped, as in "a=1&&=2", which yields just one parameter.
        if (!piece || piece->getSize() == 0 || piece->charAt(0) == '=') continue;
        // The first equal sign divides, so "a=b=c" gives "a" the value "b=c". A piece without one
        // becomes a name with an empty value.
        const char* equalSign = piece->findFirstChar('=');
        StringBuffer name(*piece);
        StringBuffer value(equalSign ? equalSign + 1 : "");
        if (equalSign) name.chopAt(static_cast<unsigned int>(equalSign - piece->getString()));
        // Decoding has to wait until the pieces are cut: in "a=1%262" the encoded ampersand is
        // part of the value "1&2".
        _zvUrlEncode::urlDecodeSb(name);
        _zvUrlEncode::urlDecodeSb(value);
        // Done after decoding, so that letters written as escapes are lowered too: "%41" ends as
        // "a".
        if (lowercaseNames) asciiToLower(name.pCharAt(0), name.getSize());
        if (!addParam(name.getString(), value.getString(), true)) return false;
    }
    return true;
}

bool _zvParamSet::substituteParams(StringBuffer& text) const {
    // The order of the list matters. With a=b before b=c, the text "a" becomes "b" and then "c";
    // with the two swapped it ends as "b".
    for (int i = 0; i < m_pairs.getSize(); ++i) text.replaceAllOccurances(pairAt(i)->getKey(), pairAt(i)->getValue());
    return true;
}

// ---- Sorting ----

static constexpr int kByNameAscending = 10;
static constexpr int kByNameDescending = 11;

void _zvParamSet::sortParams(bool ascending) {
    m_pairs.sortExtArray(ascending ? kByNameAscending : kByNameDescending, *this);
}

int _zvParamSet::qsortCompare(int how, const void* a, const void* b) {
    // The array holds pointers, so the sort passes the addresses of pointers.
    const StringPair* left = a ? *static_cast<const StringPair* const*>(a) : nullptr;
    const StringPair* right = b ? *static_cast<const StringPair* const*>(b) : nullptr;
    if (!left || !right) return 0;
    if (how == kByNameAscending) return zvStrCmp(left->getKey(), right->getKey());
    // Swapping the sides reverses the order without negating a result.
    if (how == kByNameDescending) return zvStrCmp(right->getKey(), left->getKey());
    return 0;
}
