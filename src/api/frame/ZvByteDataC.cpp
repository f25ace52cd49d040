#include <cstdlib>
#include <cstring>

#include "zelvane/c/ZvByteData.h"
#include "zelvane/ZvByteData.h"

ZvByteData* ZvByteData_CreateA() { return ZvByteData::createNew(); }
void ZvByteData_DisposeA(ZvByteData* self) { delete self; }
int ZvByteData_getSecureClear(ZvByteData* self) { return self && self->get_SecureClear(); }
void ZvByteData_putSecureClear(ZvByteData* self, int secure) {
    if (self) self->put_SecureClear(secure != 0);
}

uint32_t ZvByteData_getSize(ZvByteData* self) { return self ? self->getSize() : 0; }
const unsigned char* ZvByteData_getData(ZvByteData* self) { return self ? self->getData() : nullptr; }
const unsigned char* ZvByteData_getBytes(ZvByteData* self) { return self ? self->getBytes() : nullptr; }
const unsigned char* ZvByteData_getDataAt(ZvByteData* self, uint32_t index) {
    return self ? self->getDataAt(index) : nullptr;
}
unsigned char ZvByteData_getByte(ZvByteData* self, uint32_t index) { return self ? self->getByte(index) : 0; }
char ZvByteData_getChar(ZvByteData* self, uint32_t index) { return self ? self->getChar(index) : '\0'; }
int ZvByteData_getInt(ZvByteData* self, uint32_t index) { return self ? self->getInt(index) : -1; }
uint32_t ZvByteData_getUInt(ZvByteData* self, uint32_t index) { return self ? self->getUInt(index) : 0; }
short ZvByteData_getShort(ZvByteData* self, uint32_t index) { return self ? self->getShort(index) : -1; }
unsigned short ZvByteData_getUShort(ZvByteData* self, uint32_t index) { return self ? self->getUShort(index) : 0; }
int ZvByteData_is7bit(ZvByteData* self) { return self && self->is7bit(); }

void ZvByteData_clear(ZvByteData* self) {
    if (self) self->clear();
}
int ZvByteData_preAllocate(ZvByteData* self, uint32_t size) { return self && self->preAllocate(size); }
int ZvByteData_ensureBuffer(ZvByteData* self, uint32_t size) { return self && self->ensureBuffer(size); }
void ZvByteData_append(ZvByteData* self, const ZvByteData* other) {
    if (self && other) self->append(*other);
}
void ZvByteData_append2(ZvByteData* self, const void* data, uint32_t size) {
    if (self) self->append2(data, size);
}
void ZvByteData_appendStr(ZvByteData* self, const char* text) {
    if (self) self->appendStr(text);
}
void ZvByteData_appendStrW(ZvByteData* self, const wchar_t* text, const wchar_t* charset) {
    if (self) self->appendStrW(text, charset);
}
void ZvByteData_appendChar(ZvByteData* self, char c) {
    if (self) self->appendChar(c);
}
void ZvByteData_appendCharN(ZvByteData* self, char c, int count) {
    if (self) self->appendCharN(c, count);
}
void ZvByteData_appendInt(ZvByteData* self, int value, int littleEndian) {
    if (self) self->appendInt(value, littleEndian != 0);
}
void ZvByteData_appendShort(ZvByteData* self, short value, int littleEndian) {
    if (self) self->appendShort(value, littleEndian != 0);
}
void ZvByteData_appendRange(ZvByteData* self, const ZvByteData* other, uint32_t start, uint32_t size) {
    if (self && other) self->appendRange(*other, start, size);
}
void ZvByteData_appendRandom(ZvByteData* self, int count) {
    if (self) self->appendRandom(count);
}
void ZvByteData_appendEncoded(ZvByteData* self, const char* text, const char* encoding) {
    if (self) self->appendEncoded(text, encoding);
}
void ZvByteData_appendEncodedW(ZvByteData* self, const wchar_t* text, const wchar_t* encoding) {
    if (self) self->appendEncodedW(text, encoding);
}
void ZvByteData_borrowData(ZvByteData* self, const void* data, uint32_t size) {
    if (self) self->borrowData(data, size);
}
// A copy, since only a block from malloc can be released with free in every program.
unsigned char* ZvByteData_removeData(ZvByteData* self) {
    const uint32_t size = self ? self->getSize() : 0;
    auto* block = size ? static_cast<unsigned char*>(malloc(size)) : nullptr;
    if (!block) return nullptr;
    memcpy(block, self->getData(), size);
    self->clear();
    return block;
}

int ZvByteData_equals(ZvByteData* self, const ZvByteData* other) { return self && other && self->equals(*other); }
int ZvByteData_equals2(ZvByteData* self, const void* data, uint32_t size) { return self && self->equals2(data, size); }
int ZvByteData_beginsWith(ZvByteData* self, const ZvByteData* other) {
    return self && other && self->beginsWith(*other);
}
int ZvByteData_beginsWith2(ZvByteData* self, const void* data, uint32_t size) {
    return self && self->beginsWith2(data, size);
}
int ZvByteData_findBytes(ZvByteData* self, const ZvByteData* other) {
    return self && other ? self->findBytes(*other) : -1;
}
int ZvByteData_findBytes2(ZvByteData* self, const void* data, uint32_t size) {
    return self ? self->findBytes2(data, size) : -1;
}

void ZvByteData_removeChunk(ZvByteData* self, uint32_t start, uint32_t size) {
    if (self) self->removeChunk(start, size);
}
void ZvByteData_shorten(ZvByteData* self, uint32_t size) {
    if (self) self->shorten(size);
}
void ZvByteData_replaceChar(ZvByteData* self, unsigned char from, unsigned char to) {
    if (self) self->replaceChar(from, to);
}
void ZvByteData_byteSwap4321(ZvByteData* self) {
    if (self) self->byteSwap4321();
}
void ZvByteData_pad(ZvByteData* self, int blockSize, int scheme) {
    if (self) self->pad(blockSize, scheme);
}
void ZvByteData_unpad(ZvByteData* self, int blockSize, int scheme) {
    if (self) self->unpad(blockSize, scheme);
}

const char* ZvByteData_getRange(ZvByteData* self, uint32_t start, uint32_t size) {
    return self ? self->getRange(start, size) : nullptr;
}
const uint16_t* ZvByteData_to_ws(ZvByteData* self, const char* charset) {
    return self ? self->to_ws(charset) : nullptr;
}
void ZvByteData_encode(ZvByteData* self, const char* encoding, ZvString* out) {
    if (self && out) self->encode(encoding, *out);
}
void ZvByteData_encodeW(ZvByteData* self, const wchar_t* encoding, ZvString* out) {
    if (self && out) self->encodeW(encoding, *out);
}
const wchar_t* ZvByteData_getEncodedW(ZvByteData* self, const wchar_t* encoding) {
    return self ? self->getEncodedW(encoding) : nullptr;
}

int ZvByteData_loadFile(ZvByteData* self, const char* path) { return self && self->loadFile(path); }
int ZvByteData_loadFileW(ZvByteData* self, const wchar_t* path) { return self && self->loadFileW(path); }
int ZvByteData_saveFile(ZvByteData* self, const char* path) { return self && self->saveFile(path); }
int ZvByteData_saveFileW(ZvByteData* self, const wchar_t* path) { return self && self->saveFileW(path); }
int ZvByteData_appendFile(ZvByteData* self, const char* path) { return self && self->appendFile(path); }
int ZvByteData_appendFileW(ZvByteData* self, const wchar_t* path) { return self && self->appendFileW(path); }
