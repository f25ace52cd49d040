#pragma once

class DataBuffer;
class LogBase;
class StringBuffer;
class XString;

// Text from one code page to another, appended to out; without a log, faults stay silent. False when some of it
// couldn't be converted: out then holds the rest. Unlike the converter beneath it, this one converts every text, also
// one that begins as a PDF file does, and takes bytes that are no UTF-8 for letters of Windows-1252, which they were.
bool convertText(int fromCodePage, int toCodePage, const void* text, unsigned int n, DataBuffer& out,
                 LogBase* log = nullptr);

// The converter's error action for that.
int actionForBadBytes(int fromCodePage);
// The same in place; the log gets the warning of warnOfBadBytes. A PDF file that somebody keeps in a string stays as it
// is.
bool mendUtf8(StringBuffer& text, LogBase* log = nullptr);

// What files, peers and the like give as UTF-8 enters a text through these, and so is the same in each of its forms.
// The first appends, and joins a character that was cut between two pieces; the others replace out, and the second
// takes the bytes over.
bool appendForeignUtf8(const void* text, unsigned int n, XString& out, LogBase* log = nullptr);
bool takeForeignUtf8(DataBuffer& bytes, XString& out, LogBase* log = nullptr);
bool setForeignUtf8(const StringBuffer& text, XString& out);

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

// The "warning" of bytes that are no text in their charset, and so were left out, or read as above. Of UTF-8 it finds
// out whether there are any, how many and where; of others the converter knows the first.
void warnOfBadBytes(int codePage, const void* text, unsigned int n, LogBase& log);

// "line 3, column 7", as people count, for a byte of a text.
void appendPlace(const void* text, unsigned int at, StringBuffer& out);

// Whether ASCII text is the same bytes in the code page. In UTF-16, EBCDIC and the encodings that are no charset, such
// as base64, it isn't: a text that could be read as far as to where it names one of them isn't in that.
bool isAsciiBased(int codePage);

// For texts that begin with a byte-order mark or an ASCII character: those in UTF-16 and UTF-32 become UTF-8. False for
// others, which stay as they are.
bool unicodeToUtf8(DataBuffer& text, LogBase& log);
