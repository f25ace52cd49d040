#pragma once

class DataBuffer;
class LogBase;
class ZelvaneSysTime;

// Gives an XMP packet the time of its last change, and a new instance identifier. Each value keeps its form and its
// length; one whose form isn't known stays as it is. False when it has no such time.
bool refreshMetadata(DataBuffer& xmp, const ZelvaneSysTime& now, LogBase& log);
