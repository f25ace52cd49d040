#pragma once

#include <cstdint>

#include "core/strings/chars/CStrings.h"
#include "json/_zvJsonDecimal.h"

class _zvJsonIndex;
struct _zvJsonNode;

// The type codes of the public interface.
enum _zvJsonType {
    kJsonNone = -1,
    kJsonString = 1,
    kJsonNumber = 2,  // and any other bare text
    kJsonObject = 3,
    kJsonArray = 4,
    kJsonBool = 5,
    kJsonNull = 6
};

// Bytes that lie somewhere else, without a terminator.
struct _zvJsonText {
    const char* p;
    unsigned int n;
};

// A value of a JSON document, or a member's name, in 8 bytes. Texts of up to 7 bytes stand inside, and only there; so
// do longer decimal numbers. Other texts and nodes belong to the document. Names and strings are kept escaped, as they
// stand between the quotes.
struct _zvJsonValue {
    enum Kind : unsigned int {
        kNone,        // a member that was cut off behind its name
        kShort,       // in the first byte a length and a flag for strings, then the text; or a decimal number
        kBareSpan,    // a length and an offset into the document's text
        kStringSpan,  //
        kBareOwn,     // a pointer to a _zvJsonOwnText
        kStringOwn,   //
        kObject,      // a pointer to the node, or null for an object that never had members
        kArray        // the same; null when it is empty
    };
    static constexpr unsigned int kMaxShort = 7;
    static constexpr unsigned int kMaxSpan = (1u << 29) - 1;

    static _zvJsonValue shortText(const char* p, unsigned int n, bool isString) {
        uint64_t text = 0;
        if (n >= 4) {
            text = load32(p) | load32(p + n - 4) << 8 * (n - 4);
        } else if (n > 0) {
            text = byteAt(p, 0) | byteAt(p, n / 2) | byteAt(p, n - 1);
        }
        return {text << 8 | n << 4 | (isString ? kStringFlag : 0u) | kShort};
    }
    // The same where 8 bytes can be read.
    static _zvJsonValue shortTextIn8(const char* p, unsigned int n, bool isString) {
        const uint64_t text = load64(p) & ~(~uint64_t{0} << 8 * n);
        return {text << 8 | n << 4 | (isString ? kStringFlag : 0u) | kShort};
    }
    // Of at least 8 bytes; false when it isn't of the kind that fits.
    static bool decimal(const char* p, unsigned int n, _zvJsonValue& out) {
        uint64_t code;
        if (!zvPackDecimal(p, n, code)) return false;
        out.m_bits = code << (64 - kDecimalBits) | kDecimalFlag | kShort;
        return true;
    }
    static _zvJsonValue span(unsigned int offset, unsigned int n, bool isString) {
        return {uint64_t{offset} << 32 | n << 3 | (isString ? kStringSpan : kBareSpan)};
    }
    static _zvJsonValue pointer(Kind kind, const void* p) { return {reinterpret_cast<uintptr_t>(p) | kind}; }

    Kind kind() const { return static_cast<Kind>(m_bits & 7); }
    bool isContainer() const { return kind() >= kObject; }
    bool isSpan() const { return kind() == kBareSpan || kind() == kStringSpan; }
    bool isOwn() const { return kind() == kBareOwn || kind() == kStringOwn; }
    bool isString() const {
        return kind() == kStringSpan || kind() == kStringOwn ||
               (kind() == kShort && (m_bits & (kStringFlag | kDecimalFlag)) == kStringFlag);
    }
    bool isDecimal() const { return (m_bits & (7 | kDecimalFlag)) == (kShort | kDecimalFlag); }
    unsigned int writeDecimal(char* out) const { return zvUnpackDecimal(m_bits >> (64 - kDecimalBits), out); }
    _zvJsonNode* node() const { return static_cast<_zvJsonNode*>(pointee()); }
    void* pointee() const { return reinterpret_cast<void*>(m_bits & ~uint64_t{7}); }
    unsigned int shortLength() const { return m_bits >> 4 & 7; }
    unsigned int spanLength() const { return static_cast<uint32_t>(m_bits) >> 3; }
    unsigned int spanOffset() const { return static_cast<uint32_t>(m_bits >> 32); }

    uint64_t m_bits;

  private:
    static_assert(zvIsLittleEndian(), "short texts are read where they stand");
    static constexpr unsigned int kDecimalFlag = 8;
    static constexpr unsigned int kStringFlag = 128;
    static uint64_t load64(const char* p) { return static_cast<uint64_t>(zvGetUnaligned64(true, p)); }
    static uint64_t load32(const char* p) { return zvGetUnaligned32(true, p); }
    static uint64_t byteAt(const char* p, unsigned int i) {
        return uint64_t{static_cast<unsigned char>(p[i])} << 8 * i;
    }
};

struct _zvJsonOwnText {
    static size_t bytes(unsigned int length) { return sizeof(uint32_t) + length; }

    uint32_t length;
    char text[4];  // and more
};

struct _zvJsonAnchor;

// An object's members, each a name and a value, or an array's elements. It never moves, so handles can point to it.
struct _zvJsonNode {
    enum Flag : unsigned int {
        kIsObject = 1,
        kAnchored = 2,   // the pointer leads to the anchor, which has the slots
        kHadMembers = 4  // an object shows in the indented layout whether it ever had any
    };

    bool isObject() const { return m_bits & kIsObject; }
    unsigned int slotsPerEntry() const { return isObject() ? 2 : 1; }
    size_t numSlots() const { return size_t{m_count} * slotsPerEntry(); }
    inline _zvJsonValue* slots() const;
    _zvJsonAnchor* anchor() const { return m_bits & kAnchored ? static_cast<_zvJsonAnchor*>(pointee()) : nullptr; }
    _zvJsonValue& valueAt(unsigned int i) const { return isObject() ? slots()[2 * size_t{i} + 1] : slots()[i]; }
    _zvJsonValue& nameAt(unsigned int i) const { return slots()[2 * size_t{i}]; }

    void* pointee() const { return reinterpret_cast<void*>(m_bits & ~uint64_t{7}); }
    void setPointee(void* p) { m_bits = reinterpret_cast<uintptr_t>(p) | (m_bits & 7); }

    uint64_t m_bits;
    uint32_t m_count;
    uint32_t m_capacity;  // in members or elements
};

// What a node has besides, once a handle designates it or its members are looked up often.
struct _zvJsonAnchor {
    _zvJsonValue* slots;
    _zvJsonNode* node;  // null once the node was removed from the document
    _zvJsonIndex* index;
    uint32_t handles;
    uint32_t searched;  // names compared so far without an index
};

inline _zvJsonValue* _zvJsonNode::slots() const {
    return m_bits & kAnchored ? anchor()->slots : static_cast<_zvJsonValue*>(pointee());
}
