#pragma once

class DataBuffer;
class StringBuffer;
class XString;

// Texts for which nobody names a charset, not even "ansi". Passwords go by XString::getAnsi and setFromAnsi, which know
// the process's code page alone, since stored data hang on their bytes.

// UTF-8 for bytes that show that they are that, else the process's code page, which is 1252 under LANG=en_US.UTF-8.
int ansiCodePageOf(const void* bytes, unsigned int n);

// The same for a whole file. Where the process's code page is UTF-8, a file that isn't UTF-8 is Windows-1252.
int ansiCodePageOfFile(const DataBuffer& file);

// Replaces the text by that of the bytes.
bool setUnnamed(const DataBuffer& bytes, XString& out);

// Appends the text in the process's code page; as UTF-8 when that lacks a letter, or would be read as another text.
bool toAnsi(const StringBuffer& utf8, DataBuffer& out);
