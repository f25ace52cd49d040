#pragma once

// What the C functions of all classes have in common.
//
// - They have the names of the members in C++: Name is ZvZipU_NameW, and a property has ZvZipU_getNameW and
//   ZvZipU_putNameW. One that fills a ZvString has a twin that returns the text, by a small first letter: beside
//   ZvJsonObjectU_EmitW there is ZvJsonObjectU_emitW, and beside ZvZipU_getLastErrorTextW, which tells what went wrong,
//   ZvZipU_lastErrorTextW. Take the twins on Windows, where the library can't create a ZvString. So getXmlW may be the
//   twin of GetXmlW or get a property Xml: the former returns a text, the latter fills a ZvString.
// - They and the callbacks have the C calling convention, cdecl.
// - Each function takes the object first. Objects come from a Create function or are returned by other functions; the
//   class's Dispose function destroys them, and ignores null.
// - A null object, or a null pointer where an object is expected, makes a function answer 0, -1 or null at once. Null
//   texts count as empty.
// - What a function hands back through out replaces what was there, unless its lines say that it appends.
// - Patterns that ignore case do so for ASCII letters only.
// - Objects live by themselves: deleting the one that returned another leaves that alive. But an entry of a ZvZipU is
//   empty once its archive is gone. What was passed to a function that ends in Async, and the object itself, can be
//   disposed before the task has run; only the events end with their object.
// - Texts are UTF-16, in the machine's byte order and ended by a zero unit: u"text" in C11. The helpers for texts and
//   bytes, ZvString and ZvByteData, take char and wchar_t texts instead. ZvByteData_to_ws(bytes, "utf-8") turns
//   UTF-8 into UTF-16, and ZvBinDataU_AppendStringW(bytes, text, u"utf-8") the other way; a result in a ZvString can be
//   read as UTF-8, too.
// - A text returned by a function whose name goes on with a small letter belongs to the object. It stays valid through
//   the next nine such calls on the same object. The last ten stay in memory until the object is disposed. Some texts
//   have zero units of their own, such as "a\u0000b" in JSON: fill a ZvString then, and ask its getSizeUtf8.
// - The ZvStringArray that ZvString_split and its like return is for C++: no C function takes one.

#include <stddef.h>
#include <stdint.h>

#include "zelvane/ZvDateTimeTypes.h"
#include "zelvane/ZvExport.h"

typedef int ZvBool;  // any value but 0 is yes, and results are exactly 0 or 1; what is an int is a number

// Names a class whose objects programs know by pointer only.
#ifdef __cplusplus
#define ZV_CLASS(name) class name
#else
#define ZV_CLASS(name) typedef struct name name
#endif

ZV_CLASS(ZvByteData);
ZV_CLASS(ZvString);
ZV_CLASS(ZvStringArray);
