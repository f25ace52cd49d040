#pragma once

class DataBuffer;
class LogBase;

// Text from one code page to another, appended to out; without a log, faults stay silent. False when some of it
// couldn't be converted: out then holds the rest. Unlike the converter beneath it, this one converts every text, also
// one that begins as a PDF file does.
bool convertText(int fromCodePage, int toCodePage, const void* text, unsigned int n, DataBuffer& out,
                 LogBase* log = nullptr);
