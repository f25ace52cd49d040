#pragma once

// The namespace that a prefix of the XMP schemas stands for, in any case; null when it isn't one of them.
const char* xmpNamespace(const char* prefix);
