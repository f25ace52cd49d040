#pragma once

#include "zelvane/c/ZvTypes.h"

// The C functions of ZvByteData, which holds bytes. <zelvane/ZvByteData.h> says what each member does.

#ifdef __cplusplus
extern "C" {
#endif

ZV_API ZvByteData* ZvByteData_CreateA(void);
ZV_API void ZvByteData_DisposeA(ZvByteData* self);
ZV_API ZvBool ZvByteData_getSecureClear(ZvByteData* self);
ZV_API void ZvByteData_putSecureClear(ZvByteData* self, ZvBool secure);

// ---- Reading ----
ZV_API uint32_t ZvByteData_getSize(ZvByteData* self);
ZV_API const unsigned char* ZvByteData_getData(ZvByteData* self);
ZV_API const unsigned char* ZvByteData_getBytes(ZvByteData* self);
ZV_API const unsigned char* ZvByteData_getDataAt(ZvByteData* self, uint32_t index);
ZV_API unsigned char ZvByteData_getByte(ZvByteData* self, uint32_t index);
ZV_API char ZvByteData_getChar(ZvByteData* self, uint32_t index);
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
ZV_API void ZvByteData_appendStr(ZvByteData* self, const char* text);
ZV_API void ZvByteData_appendStrW(ZvByteData* self, const wchar_t* text, const wchar_t* charset);
ZV_API void ZvByteData_appendChar(ZvByteData* self, char c);
ZV_API void ZvByteData_appendCharN(ZvByteData* self, char c, int count);
ZV_API void ZvByteData_appendInt(ZvByteData* self, int value, ZvBool littleEndian);
ZV_API void ZvByteData_appendShort(ZvByteData* self, short value, ZvBool littleEndian);
ZV_API void ZvByteData_appendRange(ZvByteData* self, const ZvByteData* other, uint32_t start, uint32_t size);
ZV_API void ZvByteData_appendRandom(ZvByteData* self, int count);
ZV_API void ZvByteData_appendEncoded(ZvByteData* self, const char* text, const char* encoding);
ZV_API void ZvByteData_appendEncodedW(ZvByteData* self, const wchar_t* text, const wchar_t* encoding);
ZV_API void ZvByteData_borrowData(ZvByteData* self, const void* data, uint32_t size);
// Release the block with free.
ZV_API unsigned char* ZvByteData_removeData(ZvByteData* self);

// ---- Comparing and searching ----
ZV_API ZvBool ZvByteData_equals(ZvByteData* self, const ZvByteData* other);
ZV_API ZvBool ZvByteData_equals2(ZvByteData* self, const void* data, uint32_t size);
ZV_API ZvBool ZvByteData_beginsWith(ZvByteData* self, const ZvByteData* other);
ZV_API ZvBool ZvByteData_beginsWith2(ZvByteData* self, const void* data, uint32_t size);
ZV_API int ZvByteData_findBytes(ZvByteData* self, const ZvByteData* other);
ZV_API int ZvByteData_findBytes2(ZvByteData* self, const void* data, uint32_t size);

// ---- Changing ----
ZV_API void ZvByteData_removeChunk(ZvByteData* self, uint32_t start, uint32_t size);
ZV_API void ZvByteData_shorten(ZvByteData* self, uint32_t size);
ZV_API void ZvByteData_replaceChar(ZvByteData* self, unsigned char from, unsigned char to);
ZV_API void ZvByteData_byteSwap4321(ZvByteData* self);
ZV_API void ZvByteData_pad(ZvByteData* self, int blockSize, int scheme);
ZV_API void ZvByteData_unpad(ZvByteData* self, int blockSize, int scheme);

// ---- As text ----
ZV_API const char* ZvByteData_getRange(ZvByteData* self, uint32_t start, uint32_t size);
ZV_API const uint16_t* ZvByteData_to_ws(ZvByteData* self, const char* charset);
ZV_API void ZvByteData_encode(ZvByteData* self, const char* encoding, ZvString* out);
ZV_API void ZvByteData_encodeW(ZvByteData* self, const wchar_t* encoding, ZvString* out);
ZV_API const wchar_t* ZvByteData_getEncodedW(ZvByteData* self, const wchar_t* encoding);

// ---- Files ----
ZV_API ZvBool ZvByteData_loadFile(ZvByteData* self, const char* path);
ZV_API ZvBool ZvByteData_loadFileW(ZvByteData* self, const wchar_t* path);
ZV_API ZvBool ZvByteData_saveFile(ZvByteData* self, const char* path);
ZV_API ZvBool ZvByteData_saveFileW(ZvByteData* self, const wchar_t* path);
ZV_API ZvBool ZvByteData_appendFile(ZvByteData* self, const char* path);
ZV_API ZvBool ZvByteData_appendFileW(ZvByteData* self, const wchar_t* path);

#ifdef __cplusplus
}
#endif
