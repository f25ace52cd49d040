#pragma once

class LogBase;
class StringBuffer;

// The XML tree has one text an element, so "Hello <b>big</b> world" would lose its order there. Atom's XHTML and XML
// contents therefore stand in the tree as texts, behind a byte that no XML may have.
namespace atommarkup {

constexpr char kMark = 1;

// Replaces `out` by the document with those contents marked and escaped, and with no other mark.
bool protect(const char* document, StringBuffer& out);
// The reverse, for what the tree has written.
void restore(StringBuffer& document);
// Replaces `out` by the mark and the first element of the text. False unless that is complete, with end tags that
// match.
bool markFirstElement(const char* text, StringBuffer& out, LogBase& log);

}  // namespace atommarkup
