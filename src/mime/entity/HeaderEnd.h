#pragma once

#include "mime/header/MimeText.h"

// Where the header of an entity ends, and what transports have made of its line ends. All look at ASCII only, so that
// bytes and the text that they stand for give the same places.

struct HeaderEnd {
    enum Kind { kNone, kProper, kBareLf, kMixed };  // by the line ends around the empty line
    Kind kind = kNone;
    size_t at = mimetext::npos;      // of the line end behind the last field
    size_t bodyAt = mimetext::npos;  // npos, too, where there is neither an empty line nor text without one
};

constexpr size_t kLongestHeader = 20000000;

HeaderEnd findEndOfFields(mimetext::Text entity);  // which begins with its first field
// Past the empty line, from HeaderEnd::at on. An empty header has no line end of its own.
size_t skipEmptyLine(mimetext::Text entity, size_t at);
mimetext::Text withoutMboxLine(mimetext::Text entity);  // the one that begins a message in a mailbox file
size_t findBody(mimetext::Text entity);                 // behind such a line, too; its end where there is no body

// Whether all line ends are to become CR LF. Bytes are left alone where that could damage a binary or a signed part.
bool needsCrLf(mimetext::Text entity, const HeaderEnd& end, bool isText);
bool copyWithCrLf(mimetext::Text text, StringBuffer& out);  // appends, as the last one
// Somebody has converted the line ends of a text that had CR LF already: all are CR CR LF.
bool isConvertedTwice(mimetext::Text text);
bool copyConvertedOnce(mimetext::Text text, StringBuffer& out);
