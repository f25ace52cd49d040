/*
 * Views a run of bytes as two pointers, and compares, trims and splits it without copying; only
 * appendTo writes bytes elsewhere. A slice owns nothing, so the text must outlive it and stay in
 * place. Its end is given by the pointer, not by a zero, so begin can't be handed on as a C
 * string.
 */
#pragma once

#include <cstddef>
#include <cstring>

#include "core/platform/Portable.h"
#include "core/strings/StringBuffer.h"
#include "xml/XmlText.h"

// Some bytes of a text that stays where it is.
struct XmlSlice {
    // Points at an empty literal instead of null, so memcmp and memchr get a valid pointer even
    // from a default slice.
    const char* begin = "";
    const char* end = begin;

    XmlSlice() = default;
    XmlSlice(const char* b, const char* e) : begin(b), end(e) {}
    XmlSlice(const char* text) : begin(text), end(text + strlen(text)) {}

    size_t size() const { return static_cast<size_t>(end - begin); }
    bool empty() const { return begin == end; }
    bool equals(const XmlSlice& other) const {
        return size() == other.size() && memcmp(begin, other.begin, size()) == 0;
    }
    bool contains(const char* text) const { return findBytes(begin, size(), text, strlen(text)) != nullptr; }
    int compare(const XmlSlice& other) const {  // by unsigned bytes
        int order = memcmp(begin, other.begin, size() < other.size() ? size() : other.size());
        // Of "ab" and "abc" the two shared bytes are equal, so 0 - 1 puts the shorter one first.
        return order ? order : (size() > other.size()) - (size() < other.size());
    }
    XmlSlice trimmed() const {  // without white space at the ends
        XmlSlice rest = *this;
        while (!rest.empty() && isXmlSpace(*rest.begin)) ++rest.begin;
        while (!rest.empty() && isXmlSpace(rest.end[-1])) --rest.end;
        return rest;
    }

    bool isName() const {
        const char* p = begin;
        while (p != end && isXmlNameByte(*p)) ++p;
        return p == end && !empty();
    }
    // Of a name "prefix:local"; without a ":" the prefix is empty.
    const char* colon() const { return static_cast<const char*>(memchr(begin, ':', size())); }
    XmlSlice prefix() const { return colon() ? XmlSlice{begin, colon()} : XmlSlice{begin, begin}; }
    XmlSlice localName() const { return colon() ? XmlSlice{colon() + 1, end} : *this; }
    // Whether it is that name, with any prefix or none.
    bool isNamed(const XmlSlice& local) const {
        // For "Signature", "ds:Signature" passes because the byte before its last nine is ":";
        // "MySignature" fails there. The size is tested first, so the reads stay inside the slice.
        return size() >= local.size() && memcmp(end - local.size(), local.begin, local.size()) == 0 &&
               (size() == local.size() || end[-1 - static_cast<ptrdiff_t>(local.size())] == ':');
    }

    bool appendTo(StringBuffer& out) const { return out.appendN(begin, static_cast<unsigned int>(size())); }
};
