#pragma once

#include "core/strings/CompactText.h"

class ClsXml;
class ExtPtrArray;
class ExtPtrArraySb;
class LogBase;

// One mailbox: a name to show and an address. Lists of them are ExtPtrArrays; whoever has the list owns the entries.
//
// Parse the raw value of a field and decode the names afterwards: in a decoded value a name can pass for an address.
// Callers pass a depth of 0; it counts the parses of what encoded words hold, and ends them after 32.
class _zvEmailAddress : public ZelvaneObject {
  public:
    _zvEmailAddress() = default;
    static _zvEmailAddress* createNewObject();  // null when memory is short

    CompactText m_friendlyName;  // keeps its encoded words until decodeFriendlyName
    CompactText m_address;       // or whatever stood in its place

    void clearEmailAddress();
    void copyEmailAddress(const _zvEmailAddress& other);
    bool replaceString(const char* pattern, const char* replacement);  // in both; true when it occurred
    void decodeFriendlyName(LogBase& log);

    // ---- Parsing ----
    // All before "<" is the name, with its commas and "@". False when the text has no mailbox.
    bool loadSingleEmailAddr(const char* text, int depth, LogBase& log);
    // Appends an entry for each mailbox. "," and ";" separate complete addresses only: "Doe, Jo <jo@x>" is one.
    static bool parseAndLoadList(const char* text, ExtPtrArray& list, int depth, LogBase& log);

    // ---- Writing; all append. quoteSpecials: a name that could be misread goes into quotes. encodeNames: an 8-bit
    // name becomes an encoded word in the code page (0: UTF-8), in Q form with useQ and else in B form. ----
    bool emitSelfAsMimeField(int codePage, bool quoteSpecials, bool encodeNames, bool useQ, StringBuffer& out) const;
    // Separated by commas, and folded.
    static void emitAsMimeField(const ExtPtrArray& list, int codePage, bool quoteSpecials, bool encodeNames, bool useQ,
                                StringBuffer& out, LogBase& log);
    // With the domain as all servers and readers know it, "xn--mnchen-3ya.example". What stands before the "@" has no
    // such form.
    static void appendAsciiForm(const char* address, unsigned int n, StringBuffer& out);
    static bool hasSpecials(const char* name);  // what has a meaning in an address list, spaces and dots included

    bool toAddrXml(ClsXml& parent) const;                                      // adds the element "address"
    static void toExtPtrArraySb(const ExtPtrArray& list, ExtPtrArraySb& out);  // the addresses, as new strings
};

// Replaces `out` by the domain of a mailbox; a text without "@" is taken for a domain.
bool _zvEmailToDomain(const char* text, StringBuffer& out, LogBase& log);
