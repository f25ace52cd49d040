#include "core/strings/chars/HexDigit.h"
#include "core/strings/StringBuffer.h"
#include "json/_zvJsonIndex.h"
#include "json/_zvJsonStack.h"

// Members by their names.

// ---- Names as callers give them ----

// Of the escape that begins at a backslash; 0 when it is none.
static unsigned int escapeLength(const char* p, const char* end) {
    if (end - p < 2 || !strchr("\"\\/bfnrtu", p[1]) || !p[1]) return 0;
    if (p[1] != 'u') return 2;
    if (end - p < 6) return 0;
    for (int i = 2; i < 6; ++i) {
        if (hexDigitValue(p[i]) < 0) return 0;
    }
    return 6;
}

// Escapes what can't stand between the quotes of a name, and leaves valid escapes alone.
StringBuffer _zvJsonDoc::escapedName(const char* p, unsigned int n) {
    StringBuffer out;
    for (const char* const end = p + n; p != end;) {
        const unsigned int kept = *p == '\\' ? escapeLength(p, end) : isPlain(p, 1);
        if (kept) {
            out.appendN(p, kept);
            p += kept;
            continue;
        }
        StringBuffer one;
        one.appendChar(*p++);
        one.jsonEscape();
        out.append(one);
    }
    return out;
}

bool _zvJsonDoc::makeName(const char* p, unsigned int n, _zvJsonValue& out) {
    if (isPlain(p, n)) return makeStored(p, n, true, out);
    const StringBuffer escaped = escapedName(p, n);
    return makeStored(escaped.getString(), escaped.getSize(), true, out);
}

// ---- Looking them up ----

// An object whose members are looked up often gets an index.
int _zvJsonDoc::findStored(_zvJsonNode* object, const _zvJsonName& name) const {
    static constexpr uint32_t kIndexCost = 8;  // comparisons a member
    _zvJsonAnchor* const anchored = object->m_count > kFewMembers ? anchor(object) : nullptr;
    if (anchored && !anchored->index && anchored->searched / kIndexCost >= object->m_count) buildIndex(object);
    if (anchored && anchored->index) return anchored->index->find(name);

    const _zvJsonValue* const slots = object->slots();
    uint32_t i = 0;
    while (i < object->m_count && !name.equals(slots[2 * size_t{i}], *this)) ++i;
    if (anchored && i < UINT32_MAX - anchored->searched) anchored->searched += i;
    return i < object->m_count ? static_cast<int>(i) : -1;
}

int _zvJsonDoc::find(_zvJsonNode* object, const char* name, unsigned int n) const {
    if (isPlain(name, n)) return findStored(object, {name, n});
    const StringBuffer escaped = escapedName(name, n);
    const int found = findStored(object, {escaped.getString(), escaped.getSize()});
    return found >= 0 ? found : findStored(object, {name, n});  // parsed names may hold any bytes
}

const _zvJsonValue* _zvJsonDoc::findDecoded(const _zvJsonNode* object, const char* name) const {
    StringBuffer decoded;
    for (unsigned int i = 0; i < object->m_count; ++i) {
        decoded.weakClear();
        if (appendText(object->nameAt(i), decoded) && decoded.equals(name)) return &object->valueAt(i);
    }
    return nullptr;
}

_zvJsonNode* _zvJsonDoc::findObjectWithMember(_zvJsonNode* node, const char* name, unsigned int n) {
    _zvJsonStack open;  // containers that were entered, each with the next entry to look at
    unsigned int next = 0;
    if (node->isObject() && find(node, name, n) >= 0) return node;
    for (;;) {
        while (next < node->m_count) {
            const _zvJsonValue& value = node->valueAt(next++);
            _zvJsonNode* inner = value.isContainer() ? value.node() : nullptr;
            if (!inner || inner->m_count == 0) continue;
            if (inner->isObject() && find(inner, name, n) >= 0) return inner;
            if (!open.push(node, next)) return nullptr;
            node = inner;
            next = 0;
        }
        if (open.m_size == 0) return nullptr;
        next = static_cast<unsigned int>(open.pop());
        node = static_cast<_zvJsonNode*>(open.popPointer());
    }
}

// ---- The index ----

// In place of one that is there. Without memory there is none.
void _zvJsonDoc::buildIndex(_zvJsonNode* object) const {
    dropIndex(object);
    if (_zvJsonAnchor* anchored = anchor(object)) anchored->index = _zvJsonIndex::create(*this, object, m_pool);
}

void _zvJsonDoc::dropIndex(_zvJsonNode* node) const {
    _zvJsonAnchor* anchored = node->anchor();
    if (!anchored || !anchored->index) return;
    anchored->index->release(m_pool);
    anchored->index = nullptr;
    anchored->searched = 0;
}

void _zvJsonDoc::addToIndex(_zvJsonNode* object, uint32_t position) const {
    _zvJsonIndex* const names = indexOf(object);
    if (names && names->isFull()) {
        buildIndex(object);
    } else if (names) {
        names->add(position);
    }
}

void _zvJsonDoc::shiftIndex(_zvJsonNode* node, uint32_t distance) const {
    _zvJsonIndex* const names = indexOf(node);
    if (names && !names->shift(distance)) dropIndex(node);
}
