#pragma once

#include <cstddef>

#include "core/containers/ExtPtrArraySb.h"

class LogBase;
class StringBuffer;

// Writes the canonical form of XML text, which XML signatures hash: of a whole document, or of the elements that are
// selected. It reads UTF-8 and builds no tree.
//
// The rules are those of Canonical XML 1.0 and 1.1 and of Exclusive XML Canonicalization 1.0.
//
// Earlier signatures cover the form that this library wrote before, which `m_formerForm` gives:
// - Only namespace declarations are carried from the ancestors onto a selected element, no xml: attributes.
// - Attributes are sorted as if those without a prefix were in the default namespace, and those with "xml" in none.
// - Tabs and line ends in attribute values become references, unless the DTD declares a list of tokens.
// - Carriage returns vanish from text and stay in comments; end tags keep white space before their ">".
// - An empty default namespace that the document element declares is written, and "#default" is no prefix.
class XmlCanon {
  public:
    enum Method { kInclusive = 1, kExclusive = 2, kInclusive11 = 3 };

    XmlCanon() { m_inclusivePrefixes.m_ownsObjects = true; }

    int m_method = kExclusive;
    bool m_withComments = false;
    bool m_formerForm = false;
    bool m_emitPis = true;              // write the processing instructions outside the document element
    bool m_emitNsDecls = true;          // false: only those that the exclusive rules ask for
    bool m_attrSortingBug = false;      // sort attributes by their names as written
    ExtPtrArraySb m_inclusivePrefixes;  // to which exclusive canonicalisation applies the inclusive rules

    // For banking messages, which sign every element with authenticate="true": selects the one with that number. The
    // count is that of elements passed over, and belongs to the caller, who resets it before each call.
    bool m_authenticateMode = false;
    int m_authenticateIndex = 0;
    int m_authenticateCount = 0;

    // Elements inside the document element that count as not being there; in order, none inside another.
    struct Extent {
        unsigned int begin, end;
    };
    const Extent* m_leftOut = nullptr;
    size_t m_numLeftOut = 0;

    // Takes the output away in pieces while it grows, so that only its end is left there.
    class Drain {
      public:
        virtual void take(const char* text, size_t size) = 0;

      protected:
        ~Drain() = default;
    };
    Drain* m_drain = nullptr;

    // Appends. An id that isn't empty selects every element with that value in an attribute named "id" (in any case,
    // with any prefix) or "AssertionID"; in authenticate mode it only switches the selection on. Else an offset other
    // than 0 selects the first element whose "<" stands there or later. False when nothing was selected, and when the
    // text has an error before the end of what was. Then the output is of no use.
    bool xmlCanonicalize(const StringBuffer& xml, const char* fragmentId, unsigned int fragmentOffset,
                         StringBuffer& out, LogBase& log);
};
