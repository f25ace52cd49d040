#include "net/system/ZelvaneSSPI.h"

bool ZelvaneSSPI::hasPackage(const char*) { return false; }
bool ZelvaneSSPI::isMeantBy(const XString&) { return false; }
bool ZelvaneSSPI::authenticate(const char*, const Identity&, PackageExchange3&, LogBase&) { return false; }
bool ZelvaneSSPI::sspiBegin(const char*, const char*, const Identity&, DataBuffer&, LogBase&) { return false; }
bool ZelvaneSSPI::sspiNext(const DataBuffer&, DataBuffer&, LogBase&) { return false; }
