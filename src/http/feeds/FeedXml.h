#pragma once

#include <initializer_list>

#include "xml/XmlHandle.h"

class _clsHttp;
class ProgressMonitor;
class ZelvaneSysTime;

// What RSS and Atom objects share. A tag names direct children, as it is written with its prefix; "*:" stands for any
// prefix. Handles that are returned are the caller's, and may be null. A log is told what is missing or can't be made.
namespace feedxml {

// ---- Documents ----
ClsXml* newDocument(const char* rootTag, const char* attribute, const char* value);
// Of a text in UTF-8 whose root has one of these tags.
ClsXml* parse(const StringBuffer& text, std::initializer_list<const char*> rootTags, LogBase& log);
// Bytes in the charset, which may be empty: then the document tells. Empties `bytes` and replaces `text`.
bool toUtf8(DataBuffer& bytes, const char* charset, StringBuffer& text, LogBase& log);
bool download(_clsHttp& http, const XString& url, StringBuffer& text, ProgressMonitor* monitor, LogBase& log);

// ---- Elements ----
int count(const ClsXml& parent, const char* tag);
ClsXml* child(const ClsXml& parent, const char* tag, int index = 0, LogBase* log = nullptr);
ClsXml* addChild(ClsXml& parent, const char* tag, LogBase& log);
// Added when the index equals their number.
ClsXml* childOrNext(ClsXml& parent, const char* tag, int index, LogBase& log);
bool removeChild(ClsXml& parent, const char* tag, int index, LogBase* log);

// ---- Values. Getters replace `out`; a handle without an element is false. ----
bool getText(const XmlHandle& element, XString& out);  // with all references decoded
bool getAttribute(const XmlHandle& element, const char* name, XString& out, LogBase* log = nullptr);
// These drop what XML forbids. The text takes the place of all that is in the element.
bool setText(const XmlHandle& element, const char* text);
bool setAttribute(const XmlHandle& element, const char* name, const char* value, LogBase& log);

// ---- Dates ----
bool parseDate(const char* text, ZelvaneSysTime& out);  // RFC 822 or RFC 3339; cleared when it is neither
void takeDate(const char* text, ZelvaneSysTime& out);   // to write it: cleared also for an unknown time zone
bool isDate(const ZelvaneSysTime& time, LogBase& log);

}  // namespace feedxml
