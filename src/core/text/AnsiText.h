#pragma once

class DataBuffer;
class LogBase;

// A text whose charset nobody names is ANSI: in the process's code page, which is 1252 under LANG=en_US.UTF-8. That no
// letter is lost by it:
// - Bytes that come in are read by XString's members that take a charset, with "ansi", or in ansiCodePageOf.
// - A text that goes out is written by those members or by toAnsi: as UTF-8 when the code page can't hold it.
// - Passwords go by XString::getAnsi and setFromAnsi, which know the code page alone, since stored data hang on their
//   bytes. A name goes back to its server or archive in the bytes that it came in.

// UTF-8 for bytes beyond ASCII that are valid as such, else the process's code page. Where that is UTF-8, too, and the
// text has no letter of it, Windows-1252.
int ansiCodePageOf(const void* bytes, unsigned int n);

// Appends a text in a code page as ANSI. False only when the text or the memory wasn't sound.
bool toAnsi(int fromCodePage, const void* text, unsigned int n, DataBuffer& out, LogBase& log);
