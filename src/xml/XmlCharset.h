#pragma once

class DataBuffer;
class LogBase;
class StringBuffer;

// Appends an XML text in another charset, with its byte-order mark on request. An unknown name counts as UTF-8.
// Characters that the charset lacks become references where XML allows them: in contents and attribute values. False,
// and nothing appended, when there are others.
bool xmlToCharset(const StringBuffer& utf8, const char* charset, bool withPreamble, DataBuffer& out, LogBase& log);
