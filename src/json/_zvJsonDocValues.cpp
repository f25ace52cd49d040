/*
 * Reads JSON values as text and types, makes new values from callers' text, and copies whole trees
 * into a pool the caller gives. Reading starts at storedText, which finds the escaped bytes
 * wherever a value keeps them; appendText decodes them. Making ends in storeText, which picks the
 * form of a value by its length and content. copyValue must come before adopt, which makes the
 * copy's memory part of the document; both pass the secure mark on before they store anything.
 */
#include <string_view>

#include "core/log/LogBase.h"
#include "core/platform/Portable.h"
#include "core/strings/StringBuffer.h"
#include "json/_zvJsonDoc.h"
#include "json/_zvJsonStack.h"

// What values say, and how they are made and copied.

// ---- Texts ----

_zvJsonText _zvJsonDoc::storedText(const _zvJsonValue& value) const {
    switch (value.kind()) {
        case _zvJsonValue::kShort:
            // These bytes lie inside the value itself, so the result points into `value` and is
            // good only while that stays in its place.
            return {reinterpret_cast<const char*>(&value) + 1, value.shortLength()};
        case _zvJsonValue::kBareSpan:
        case _zvJsonValue::kStringSpan:
            // Spans are offsets into this document's own text, so no other document can read them.
            return {reinterpret_cast<const char*>(m_text.getData2()) + value.spanOffset(), value.spanLength()};
        case _zvJsonValue::kBareOwn:
        case _zvJsonValue::kStringOwn: {
            auto* own = static_cast<const _zvJsonOwnText*>(value.pointee());
            return {own->text, own->length};
        }
        default:
            return {"", 0};
    }
}

bool _zvJsonDoc::appendText(const _zvJsonValue& value, StringBuffer& out) const {
    // Marked before the first byte goes in, so that a secure document's text never lies in an
    // ordinary buffer here.
    if (isSecure()) out.setSecureBuf(true);
    if (value.isContainer()) {
        // A container may have no node yet; it then counts as empty and is written below.
        if (value.node()) return emit(value.node(), _zvJsonEmitParams(), out);
        return out.append(value.kind() == _zvJsonValue::kObject ? "{}" : "[]");
    }
    if (value.isDecimal()) {
        char number[kDecimalRoom];
        return out.appendN(number, value.writeDecimal(number));
    }
    _zvJsonText text = storedText(value);
    return StringBuffer::jsonDecode(text.p, text.n, out);
}

int _zvJsonDoc::typeOf(const _zvJsonValue& value) const {
    if (value.kind() == _zvJsonValue::kNone) return kJsonNone;
    if (value.kind() == _zvJsonValue::kObject) return kJsonObject;
    if (value.kind() == _zvJsonValue::kArray) return kJsonArray;
    if (value.isString()) return kJsonString;
    if (value.isDecimal()) return kJsonNumber;

    // Of the bare texts, whatever isn't true, false or null counts as a number; its syntax isn't
    // checked again.
    StringBuffer text;
    appendText(value, text);
    if (text.equals("true") || text.equals("false")) return kJsonBool;
    return text.equals("null") ? kJsonNull : kJsonNumber;
}

// Walks `p` through the grammar, each lambda consuming what it accepts; the text is a number only
// if nothing is left. "-0.5e+3" passes. "01" fails, because the zero is taken alone and the 1
// remains, and "1." fails for want of a digit after the point.
bool _zvJsonDoc::isNumber(const char* p, unsigned int n) {
    const char* const end = p + n;
    auto digits = [&p, end] {
        const char* first = p;
        while (p != end && *p >= '0' && *p <= '9') ++p;
        return p != first;
    };
    // The increment is part of the condition: the advanced pointer isn't null, so it counts as
    // true.
    auto is = [&p, end](char c) { return p != end && *p == c && ++p; };
    is('-');
    if (!is('0') && !digits()) return false;
    if (is('.') && !digits()) return false;
    if (is('e') || is('E')) {
        if (!is('+')) is('-');
        if (!digits()) return false;
    }
    return p == end;
}

bool _zvJsonDoc::isNumber(const StringBuffer& text) { return isNumber(text.getString(), text.getSize()); }

bool _zvJsonDoc::isBareValue(const char* p, unsigned int n) {
    const std::string_view text(p, n);
    return text == "true" || text == "false" || text == "null" || isNumber(p, n);
}

// Takes the text as it stands, so strings must be escaped already. `out` is set only on success
// when the text needs pool memory.
static bool storeText(_zvJsonPool& pool, const char* p, unsigned int n, bool isString, _zvJsonValue& out) {
    if (n <= _zvJsonValue::kMaxShort) {
        out = _zvJsonValue::shortText(p, n, isString);
        return true;
    }
    // Only bare texts may become decimals; a string of digits has to remain a string.
    if (!isString && _zvJsonValue::decimal(p, n, out)) return true;
    auto* own = static_cast<_zvJsonOwnText*>(pool.allocate(_zvJsonOwnText::bytes(n)));
    if (!own) return false;
    own->length = n;
    memcpy(own->text, p, n);
    out = _zvJsonValue::pointer(isString ? _zvJsonValue::kStringOwn : _zvJsonValue::kBareOwn, own);
    return true;
}

bool _zvJsonDoc::makeStored(const char* p, unsigned int n, bool isString, _zvJsonValue& out) {
    return storeText(m_pool, p, n, isString, out);
}

bool _zvJsonDoc::isPlain(const char* p, unsigned int n) {
    const auto needsEscape = [](char c) {
        // Unsigned, since UTF-8 bytes from 0x80 up would be negative as signed chars and pass for
        // control characters.
        const auto byte = static_cast<unsigned char>(c);
        return byte <= '\\' && (byte < 0x20 || byte == '"' || byte == '\\');  // most are letters beyond that
    };
    const char* const end = p + n;
    while (p != end && !needsEscape(*p)) ++p;
    return p == end;
}

static bool storeEscaped(_zvJsonPool& pool, const char* p, unsigned int n, _zvJsonValue& out) {
    if (_zvJsonDoc::isPlain(p, n)) return storeText(pool, p, n, true, out);
    StringBuffer escaped;
    // The buffer holds a second copy of the text, so it has to be as secure as the pool.
    escaped.setSecureBuf(pool.isSecure());
    return escaped.appendN(p, n) && escaped.jsonEscape() &&
           storeText(pool, escaped.getString(), escaped.getSize(), true, out);
}

bool _zvJsonDoc::makeString(const char* p, unsigned int n, _zvJsonValue& out) {
    return storeEscaped(m_pool, p, n, out);
}

// False also when a bare text is no JSON value, which is logged. "1,5" is stored as 1.5; "1,234.5"
// turns into "1.234.5" and is refused.
bool _zvJsonDoc::makeText(const char* text, bool isString, _zvJsonValue& out, LogBase& log) {
    if (isString) return makeString(text, zvStrLen(text), out);
    StringBuffer bare(text);
    bare.trim2();
    bare.replaceCharAnsi(',', '.');  // callers write numbers as their locale does
    if (isBareValue(bare.getString(), bare.getSize())) return makeStored(bare.getString(), bare.getSize(), false, out);
    log.LogError("This isn't a JSON number.");
    log.LogData("failedPath", text);
    return false;
}

// ---- Copies ----

// Decoded, an escaped half is U+FFFD.
static bool mayHaveHalfOfPair(const StringBuffer& utf8) {
    // These bytes are U+FFFD itself, so a genuine one matches too. That only means that the string
    // is kept as stored.
    if (utf8.containsSubstring("\xEF\xBF\xBD")) return true;
    for (const char* p = utf8.getString(); *p; ++p) {
        // ED A0 and up would encode U+D800 to U+DFFF, whereas ED 9F BF is still U+D7FF. At the
        // last character p[1] is the closing zero.
        if (*p == '\xED' && static_cast<unsigned char>(p[1]) >= 0xA0) return true;
    }
    return false;
}

// Stores a string as if its text had been given anew. One with what only escapes can hold stays as it is: zero bytes,
// and half of a surrogate pair.
static bool storeAnew(_zvJsonPool& pool, const _zvJsonText& text, _zvJsonValue& out) {
    if (_zvJsonDoc::isPlain(text.p, text.n)) return storeText(pool, text.p, text.n, true, out);
    StringBuffer decoded;
    decoded.setSecureBuf(pool.isSecure());
    if (!StringBuffer::jsonDecode(text.p, text.n, decoded)) return false;
    // Searched in the escaped text. An escaped backslash before "u0000" matches as well, and
    // merely leaves the string as it is.
    if (findBytes(text.p, text.n, "\\u0000", 6) || mayHaveHalfOfPair(decoded))
        return storeText(pool, text.p, text.n, true, out);
    return storeEscaped(pool, decoded.getString(), decoded.getSize(), out);
}

bool _zvJsonDoc::copyValue(const _zvJsonDoc& from, const _zvJsonValue& value, _zvJsonPool& pool, _zvJsonValue& out) {
    if (from.isSecure()) pool.setSecure();
    auto copyText = [&](const _zvJsonValue& source, bool isName, _zvJsonValue& copy) {
        // Names are copied byte for byte. A string value goes through storeAnew even when it is
        // short, as it may hold an escape.
        if (source.kind() == _zvJsonValue::kShort && (!source.isString() || isName)) {
            copy = source;
            return true;
        }
        _zvJsonText text = from.storedText(source);
        if (source.isString() && !isName) return storeAnew(pool, text, copy);
        return storeText(pool, text.p, text.n, source.isString(), copy);
    };

    _zvJsonStack open;  // containers to copy, each with the place of its copy
    // Writes an empty container at once and leaves its contents to the loop below, which needs the
    // address of `copy` to stay valid until then.
    auto copyOne = [&](const _zvJsonValue& source, _zvJsonValue& copy) {
        if (!source.isContainer()) return copyText(source, false, copy);
        copy = makeEmpty(source.kind() == _zvJsonValue::kObject);
        return !source.node() || source.node()->m_count == 0 ||
               open.push(source.node(), reinterpret_cast<uintptr_t>(&copy));
    };

    if (!copyOne(value, out)) return false;
    while (open.m_size) {
        auto* place = static_cast<_zvJsonValue*>(open.popPointer());
        // Popped in the reverse order of the push: the place came off first, then the node.
        auto* source = static_cast<_zvJsonNode*>(open.popPointer());
        auto* node = static_cast<_zvJsonNode*>(pool.allocate(sizeof(_zvJsonNode)));
        // Room for all entries of the source at once. The slots must not move later, because the
        // stack holds addresses of places in them.
        auto* slots = static_cast<_zvJsonValue*>(pool.allocate(source->numSlots() * sizeof(_zvJsonValue)));
        // On failure `out` may be half built, so it is of no use to the caller.
        if (!node || !slots) return false;
        *node = {0, 0, source->m_count};
        node->setPointee(slots);
        if (source->isObject()) node->m_bits |= _zvJsonNode::kIsObject | _zvJsonNode::kHadMembers;
        *place = _zvJsonValue::pointer(place->kind(), node);
        for (unsigned int i = 0; i < source->m_count; ++i) {
            // Entries without a value are dropped along with their names, and `at` closes the gap:
            // of three elements with the second missing, the copy has two.
            if (source->valueAt(i).kind() == _zvJsonValue::kNone) continue;
            unsigned int at = node->m_count++;
            if (source->isObject() && !copyText(source->nameAt(i), true, node->nameAt(at))) return false;
            if (!copyOne(source->valueAt(i), node->valueAt(at))) return false;
        }
    }
    return true;
}

bool _zvJsonDoc::adopt(_zvJsonPool& pool, _zvJsonValue& copy) {
    if (pool.isSecure()) setSecure();
    // The contents of a small pool are copied once more into the document's own, so nothing refers
    // to `pool` afterwards. This document can read the copy because copyValue makes no spans.
    if (pool.isSmall()) {
        // `copy` is also the output, and copyValue overwrites a container there before it reads
        // the node of its source.
        _zvJsonValue source = copy;
        return copyValue(*this, source, m_pool, copy);
    }
    m_pool.absorb(pool);
    return true;
}
