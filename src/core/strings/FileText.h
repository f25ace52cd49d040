#pragma once

class DataBuffer;
class LogBase;
class XString;

// The text of a file in a charset, unless its bytes have shown a code page (else 0). Bytes that are no UTF-8 become
// letters. False when something couldn't be converted; the text has the rest.
bool textFromFile(const DataBuffer& bytes, int codePageShown, const char* charsetName, XString& out, LogBase* log);

// What a file, or whoever reads whole texts, gets of a text in a charset. False when memory is short or the charset
// lacks one of the characters; then nothing is to be written. Bytes that are no UTF-8 become letters as
// convertText has them.
bool textForFile(const XString& text, const char* charsetName, bool withPreamble, DataBuffer& out, LogBase* log);
