#pragma once

#include "zelvane/c/ZvTypes.h"

// The C functions of ZvByteData, which holds bytes.
//
// - Paths in char are in the process's ANSI code page.
// - Encodings are "base64", "base64url", "base32", "base58", "hex" with capital letters, "hex_lower", "url", "qp",
//   "ascii85", "declist" and a few more.
// - Pointers into the bytes are valid until the bytes change. Returned texts are valid until the next call that returns
//   one.
// - Ranges are cut at the end of the data; what lies outside reads as 0, null or nothing.

#ifdef __cplusplus
extern "C" {
#endif

ZV_API ZvByteData* ZvByteData_CreateA(void);
ZV_API void ZvByteData_DisposeA(ZvByteData* self);
// Whether the bytes are wiped before their memory is released.
ZV_API ZvBool ZvByteData_getSecureClear(ZvByteData* self);
ZV_API void ZvByteData_putSecureClear(ZvByteData* self, ZvBool secure);

// ---- Reading ----
ZV_API uint32_t ZvByteData_getSize(ZvByteData* self);
// Never null, as getBytes.
ZV_API const unsigned char* ZvByteData_getData(ZvByteData* self);
ZV_API const unsigned char* ZvByteData_getBytes(ZvByteData* self);
ZV_API const unsigned char* ZvByteData_getDataAt(ZvByteData* self, uint32_t index);
ZV_API unsigned char ZvByteData_getByte(ZvByteData* self, uint32_t index);
ZV_API char ZvByteData_getChar(ZvByteData* self, uint32_t index);
// Little-endian numbers.
ZV_API int ZvByteData_getInt(ZvByteData* self, uint32_t index);
ZV_API uint32_t ZvByteData_getUInt(ZvByteData* self, uint32_t index);
ZV_API short ZvByteData_getShort(ZvByteData* self, uint32_t index);
ZV_API unsigned short ZvByteData_getUShort(ZvByteData* self, uint32_t index);
ZV_API ZvBool ZvByteData_is7bit(ZvByteData* self);

// ---- Setting and appending ----
ZV_API void ZvByteData_clear(ZvByteData* self);
ZV_API ZvBool ZvByteData_preAllocate(ZvByteData* self, uint32_t size);
ZV_API ZvBool ZvByteData_ensureBuffer(ZvByteData* self, uint32_t size);
ZV_API void ZvByteData_append(ZvByteData* self, const ZvByteData* other);
ZV_API void ZvByteData_append2(ZvByteData* self, const void* data, uint32_t size);
// Its bytes as they are.
ZV_API void ZvByteData_appendStr(ZvByteData* self, const char* text);
ZV_API void ZvByteData_appendStrW(ZvByteData* self, const wchar_t* text, const wchar_t* charset);
ZV_API void ZvByteData_appendChar(ZvByteData* self, char c);
ZV_API void ZvByteData_appendCharN(ZvByteData* self, char c, int count);
ZV_API void ZvByteData_appendInt(ZvByteData* self, int value, ZvBool littleEndian);
ZV_API void ZvByteData_appendShort(ZvByteData* self, short value, ZvBool littleEndian);
ZV_API void ZvByteData_appendRange(ZvByteData* self, const ZvByteData* other, uint32_t start, uint32_t size);
ZV_API void ZvByteData_appendRandom(ZvByteData* self, int count);
// Decodes the text. Instead of an encoding, the name may be that of a charset to write UTF-8 text in.
ZV_API void ZvByteData_appendEncoded(ZvByteData* self, const char* text, const char* encoding);
ZV_API void ZvByteData_appendEncodedW(ZvByteData* self, const wchar_t* text, const wchar_t* encoding);
// Uses the caller's bytes without copying them. They must stay as they are until this object has others.
ZV_API void ZvByteData_borrowData(ZvByteData* self, const void* data, uint32_t size);
// Hands the bytes over, to be released with free; on Windows that of msvcrt.dll.
ZV_API unsigned char* ZvByteData_removeData(ZvByteData* self);

// ---- Comparing and searching ----
ZV_API ZvBool ZvByteData_equals(ZvByteData* self, const ZvByteData* other);
ZV_API ZvBool ZvByteData_equals2(ZvByteData* self, const void* data, uint32_t size);
ZV_API ZvBool ZvByteData_beginsWith(ZvByteData* self, const ZvByteData* other);
ZV_API ZvBool ZvByteData_beginsWith2(ZvByteData* self, const void* data, uint32_t size);
// The place of the first one; -1 when absent.
ZV_API int ZvByteData_findBytes(ZvByteData* self, const ZvByteData* other);
ZV_API int ZvByteData_findBytes2(ZvByteData* self, const void* data, uint32_t size);

// ---- Changing ----
ZV_API void ZvByteData_removeChunk(ZvByteData* self, uint32_t start, uint32_t size);
ZV_API void ZvByteData_shorten(ZvByteData* self, uint32_t size);
ZV_API void ZvByteData_replaceChar(ZvByteData* self, unsigned char from, unsigned char to);
// Reverses each group of four.
ZV_API void ZvByteData_byteSwap4321(ZvByteData* self);
// Padding for blocks of 8 or 16 bytes: 0 PKCS#7, 1 FIPS 81, 2 random, 3 zeros, 4 blanks. unpad knows the first two.
ZV_API void ZvByteData_pad(ZvByteData* self, int blockSize, int scheme);
ZV_API void ZvByteData_unpad(ZvByteData* self, int blockSize, int scheme);

// ---- As text ----
ZV_API const char* ZvByteData_getRange(ZvByteData* self, uint32_t start, uint32_t size);
// The bytes are text in that charset, and the result is UTF-16.
ZV_API const uint16_t* ZvByteData_to_ws(ZvByteData* self, const char* charset);
// Appends to out.
ZV_API void ZvByteData_encode(ZvByteData* self, const char* encoding, ZvString* out);
ZV_API void ZvByteData_encodeW(ZvByteData* self, const wchar_t* encoding, ZvString* out);
ZV_API const wchar_t* ZvByteData_getEncodedW(ZvByteData* self, const wchar_t* encoding);

// ---- Files ----
// Leaves nothing here when the file can't be read.
ZV_API ZvBool ZvByteData_loadFile(ZvByteData* self, const char* path);
ZV_API ZvBool ZvByteData_loadFileW(ZvByteData* self, const wchar_t* path);
ZV_API ZvBool ZvByteData_saveFile(ZvByteData* self, const char* path);
ZV_API ZvBool ZvByteData_saveFileW(ZvByteData* self, const wchar_t* path);
// To the end of that file.
ZV_API ZvBool ZvByteData_appendFile(ZvByteData* self, const char* path);
ZV_API ZvBool ZvByteData_appendFileW(ZvByteData* self, const wchar_t* path);

#ifdef __cplusplus
}
#endif
