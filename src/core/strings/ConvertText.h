#pragma once

class DataBuffer;
class LogBase;
class StringBuffer;

// Text from one code page to another, appended to out; without a log, faults stay silent. False when some of it
// couldn't be converted: out then holds the rest. Unlike the converter beneath it, this one converts every text, also
// one that begins as a PDF file does, and loses as few bytes as it can: see EncodingConvert::kKeepByte.
bool convertText(int fromCodePage, int toCodePage, const void* text, unsigned int n, DataBuffer& out,
                 LogBase* log = nullptr);

// To UTF-8, for text from outside: Windows writes letters of its own under the names of Latin-1, Latin-5 and EUC-KR,
// where those have none. False also when it had to leave out a single byte.
bool convertAsMeant(int namedCodePage, const void* text, unsigned int n, DataBuffer& utf8, LogBase& log);

// The code page in which browsers read a text from the web that names another: Windows-1252 for Latin-1, and the like.
// Under the name of ASCII there is UTF-8, too.
int webCodePage(int namedCodePage, const void* text, unsigned int n);
// From that to UTF-8, for HTML and HTTP. Bytes that Windows leaves undefined become control characters, as there.
bool convertWebText(int namedCodePage, const void* text, unsigned int n, DataBuffer& utf8, LogBase& log);

// For HTML: characters that the code page lacks become references such as "&#1078;".
bool convertHtmlText(int fromCodePage, int toCodePage, const void* text, unsigned int n, DataBuffer& out, LogBase* log);

// The "warning" of bytes that were left out. Those that are no UTF-8 aren't: they are read as above.
void warnOfBadBytes(LogBase& log);

// Whether ASCII text is the same bytes in the code page. In UTF-16, EBCDIC and the encodings that are no charset, such
// as base64, it isn't: a text that could be read as far as to where it names one of them isn't in that.
bool isAsciiBased(int codePage);

// For texts that begin with a byte-order mark or an ASCII character: those in UTF-16 and UTF-32 become UTF-8. False for
// others, which stay as they are.
bool unicodeToUtf8(DataBuffer& text, LogBase& log);
