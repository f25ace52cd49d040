#pragma once

// What the C functions of all classes have in common.
//
// Names
// - They have the names of the members in C++: Name is ZvZipU_NameW, and a property has ZvZipU_getNameW and
//   ZvZipU_putNameW. One that fills a ZvString has a twin that returns the text, by a small first letter: beside
//   ZvJsonObjectU_EmitW there is ZvJsonObjectU_emitW. Take the twins on Windows, where the library can't create a
//   ZvString. Of GetName the twin is getName, and there is no third one without "get" as in C++. So getXmlW may be the
//   twin of GetXmlW or get a property Xml: the former returns a text, the latter fills a ZvString.
// - They and the callbacks have the C calling convention, cdecl.
//
// Objects
// - Each function takes the object first. Objects come from a Create function, which gives null when memory is short,
//   or are returned by other functions; the class's Dispose function destroys them, and ignores null.
// - A null object, or a null pointer where an object is expected, makes a function answer 0, -1 or null at once. Null
//   texts count as empty.
// - Objects live by themselves: deleting the one that returned another leaves that alive. But an entry of a ZvZipU is
//   empty once its archive is gone. What was passed to a function that ends in Async, and the object itself, can be
//   disposed before the task has run; only the events end with their object.
// - For events, create the object by Create2W(1), or give setupReturnedObjCb an object that another function returned,
//   which forgets those that were set. Then set the functions that it calls while it works: see ZvCallbacks.h.
//
// Texts
// - Texts are UTF-16, in the machine's byte order and ended by a zero unit: u"text" in C11. The helpers for texts and
//   bytes, ZvString and ZvByteData, take char and wchar_t texts instead. ZvByteData_to_ws(bytes, "utf-8") turns
//   UTF-8 into UTF-16, and ZvBinDataU_AppendStringW(bytes, text, u"utf-8") the other way; a result in a ZvString can be
//   read as UTF-8, too.
// - A text returned by a function whose name goes on with a small letter belongs to the object. It stays valid through
//   the next nine such calls on the same object. The last ten stay in memory until the object is disposed. Some texts
//   have zero units of their own, such as "a\u0000b" in JSON: fill a ZvString then, and ask its getSizeUtf8.
// - What a function hands back through out replaces what was there, unless its lines say that it appends.
// - An encoding says how a text stands for bytes: "base64", "base64url", "base32", "base58", "hex" with capital
//   letters, "hex_lower", "url", "qp" for quoted-printable, "ascii85", "declist", "uu" and a few more. What begins like
//   one may count as it, as "hexx" does; an unknown one fails.
// - A call that gets the name of a charset that isn't known fails, unless its lines say something else.
// - Bytes that are no text in the charset that is named are left out, with a warning; where it is UTF-8, they are read
//   as Windows-1252.
// - The ZvStringArray that ZvString_split and its like return is for C++: no C function takes one.
//
// What went wrong
// - LastErrorText, LastErrorXml and LastErrorHtml are the log of the object's last call, and SaveLastError writes the
//   XML to a file. VerboseLogging adds more to it. The file at DebugLogFilePath gets the same notes as they are made,
//   also when the program crashes. Simple classes, such as ZvStringBuilderU and ZvBinDataU, have none of these in C.
// - LastMethodSuccess says whether the last call succeeded. Many functions leave it as it was: go by what they return.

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
