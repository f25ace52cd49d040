#pragma once

class LogBase;
class XString;

// Puts two archives together to a Debian binary package. They are taken as they are; their names tell whether they are
// compressed with xz or gzip.
bool createDebPackage(const XString& controlPath, const XString& dataPath, const XString& debPath, LogBase& log);
