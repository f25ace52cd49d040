#pragma once

class DataBuffer;
class LogBase;

// Gives an XMP packet the present time as that of its last change, and a new instance identifier. Each value keeps its
// form and its length; one whose form isn't known stays as it is.
void refreshMetadata(DataBuffer& xmp, LogBase& log);
