#pragma once

class BerSlice;
class LogBase;
class StringBuffer;

// An element in the XML form of Der, for those who show it. The first replaces `out`; false for none.
bool sliceToXml(const BerSlice& element, StringBuffer& out, LogBase& log);
void logAsXml(const char* name, const BerSlice& element, LogBase& log);
