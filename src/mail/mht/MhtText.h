#pragma once

#include <cstring>

#include "core/strings/chars/CStrings.h"
#include "core/strings/StringBuffer.h"
#include "mime/header/MimeText.h"

// What the sources of this folder share.

using mimetext::codePageByMark, mimetext::textOf;

constexpr char kWhiteSpace[] = " \t\r\n";

inline bool beginsNoCase(const char* text, const char* prefix) { return zvStrNICmp(text, prefix, strlen(prefix)) == 0; }
inline bool isHttpUrl(const char* url) { return beginsNoCase(url, "http:") || beginsNoCase(url, "https:"); }
inline bool isHttpUrl(const StringBuffer& url) { return isHttpUrl(url.getString()); }

// A single letter is a drive.
inline bool hasScheme(const char* url) {
    const size_t length = strspn(url, "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789+-.");
    return length > 1 && url[length] == ':';
}
inline bool hasDrive(const char* path) { return *path && path[1] == ':'; }

inline const char* skipWhiteSpace(const char* p) { return p + strspn(p, kWhiteSpace); }

inline void appendRange(const char* from, const char* to, StringBuffer& out) {
    out.appendN(from, static_cast<unsigned int>(to - from));
}

// What follows the last slash or backslash.
inline const char* finalSegment(const char* path) {
    const char* p = path + strlen(path);
    while (p != path && p[-1] != '/' && p[-1] != '\\') --p;
    return p;
}

inline StringBuffer directoryOf(const char* path) {  // with its final separator
    StringBuffer directory;
    appendRange(path, finalSegment(path), directory);
    return directory;
}

inline StringBuffer withoutQuery(const char* url) {  // and without fragment
    StringBuffer path;
    appendRange(url, url + strcspn(url, "?#"), path);
    return path;
}

inline void useForwardSlashes(StringBuffer& path) {
    path.replaceAllOccurances("\\/", "/");
    path.replaceCharAnsi('\\', '/');
}
