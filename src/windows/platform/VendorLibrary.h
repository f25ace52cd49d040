#pragma once

class SharedLibrary;
class StringBuffer;

// Appends the path that a file has in the system's directory. False when that directory isn't known.
bool appendSystemPath(const char* fileName, StringBuffer& out);

// Replaces a name by the path at which the next function finds it. False when there is no such file.
bool findVendorLibrary(StringBuffer& name);

// Loads the library of a card's or token's maker. A name without a directory is looked for beside the program, in the
// system's directory and on PATH, but never in the current directory, where anybody may have left a file of that name.
bool loadVendorLibrary(SharedLibrary& library, const char* name, StringBuffer& reason);
