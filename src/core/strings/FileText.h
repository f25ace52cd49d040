#pragma once

class DataBuffer;
class LogBase;
class XString;

// What a file, or whoever reads whole texts, gets of a text in a charset. False when memory is short or the charset
// lacks one of the characters; then nothing is to be written.
bool textForFile(const XString& text, const char* charsetName, bool withPreamble, DataBuffer& out, LogBase* log);
