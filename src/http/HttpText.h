#pragma once

class LogBase;
class StringBuffer;
class UrlObject;

// What keeps outside text from changing a request, and secrets out of logs.

// ---- Checks. Those that take a log say there what is wrong. ----
bool isHttpToken(const char* text);  // as verbs and field names must be
// Drops white space from the value's end; false when a line end or a zero byte remains.
bool checkFieldValue(const char* what, StringBuffer& value, LogBase& log);
bool checkHostName(const StringBuffer& host, LogBase& log);
bool checkScheme(const UrlObject& url, LogBase& log);  // false for one that HTTP doesn't know, such as "htp://"

// In paths and queries, where Java's servers refuse "[" and "]". Forms keep them, unless OAuth 1.0a signs the request.
void encodeBrackets(StringBuffer& text);

// ---- The text of an XML element, which reads back as it is: also a CR, and what looks like an entity ----
void appendXmlText(const char* text, StringBuffer& out);

// ---- Header text: lines that end with CR LF ----
void getHttpDate(StringBuffer& out);  // the present time, as fields have it; replaces
bool hasHeaderLine(const StringBuffer& header, const char* name);
void removeHeaderLines(StringBuffer& header, const char* namePattern);  // "*" stands for any run of bytes
// The path and query of a request target, which may be a whole URL; points into the argument.
const char* originFormOf(const char* target);
// Of a request's header. Both are replaced.
void getStartLine(const StringBuffer& header, StringBuffer& verb, StringBuffer& target);

// ---- Masking. MimeField::appendMaskedValue does it for one field. ----
void logMaskedHeader(const char* label, const StringBuffer& header, LogBase& log);
// What a server says about its refusal, unless that is long and the log isn't verbose; nothing for a status below 400.
void logErrorBody(const char* label, int status, const StringBuffer& body, LogBase& log);
