#pragma once

class DataBuffer;
class LogBase;
class StringBuffer;

// Appends, in base64 on one line, the SEQUENCE of certificates that stand one behind the other. False for none.
bool appendPkiPath(const DataBuffer& certificates, StringBuffer& out, LogBase& log);
