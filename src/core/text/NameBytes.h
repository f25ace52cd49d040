#pragma once

#include <cstring>

#include "core/strings/StringBuffer.h"

// The names of files on another machine. There they are bytes, and only these find the file again; here they are texts.
// So each of these functions undoes the other: whatever a server lists has a text, no other name has the same one, and
// that text becomes the same bytes.
//
// Bytes that aren't in the charset are shown as U+EF80 to U+EFFF, private characters that stand for the bytes 80 to FF.
// What a charset lacks is sent as UTF-8, and a name in Windows-1252 that looks like that is read so.

// Appends the text, in UTF-8, of a name's bytes.
bool appendNameText(const StringBuffer& bytes, const char* charset, StringBuffer& text);
// Appends the bytes of a name's text. Answers whether the charset has all its characters; if not, they are UTF-8.
bool appendNameBytes(const StringBuffer& text, const char* charset, StringBuffer& bytes);

// The same for paths. Each part between slashes is a name of its own, whoever has put them together.
bool appendPathText(const StringBuffer& bytes, const char* charset, StringBuffer& text);
bool appendPathBytes(const StringBuffer& text, const char* charset, StringBuffer& bytes);

// Appends what `append(name, out)` makes of each part. Answers whether it was always true.
template <class Append>
bool appendPathByNames(const StringBuffer& path, StringBuffer& out, Append append) {
    bool ok = true;
    StringBuffer name;
    name.setSecureBuf(path.getSecureBuf());
    for (const char* rest = path.getString(); *rest;) {
        const size_t length = strcspn(rest, "/");
        name.clear();
        name.appendN(rest, static_cast<unsigned int>(length));
        ok = append(name, out) && ok;
        rest += length;
        if (*rest) ok = out.appendChar(*rest++) && ok;
    }
    return ok;
}
