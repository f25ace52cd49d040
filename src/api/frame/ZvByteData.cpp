#include "zelvane/ZvByteData.h"

#include <new>

#include "api/frame/TextArgs.h"
#include "core/base/MemoryWatch.h"
#include "core/files/FileSys.h"
#include "core/log/LogNull.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/ConvertText.h"
#include "crypto/hash/_zvHash.h"
#include "crypto/random/ZelvaneRand.h"
#include "zelvane/ZvString.h"

static constexpr int kUtf16Le = 1200;
static constexpr char kTerminator[4] = {};  // of text in any charset

// ---- Life ----

ZvByteData::ZvByteData() : m_data(DataBuffer::createNewObject()), m_utf8(isUtf8Default()) {}

ZvByteData::ZvByteData(const ZvByteData& other)
    : ZvObject(other), m_data(DataBuffer::createNewObject()), m_utf8(other.m_utf8) {
    append(other);
}

ZvByteData::~ZvByteData() {
    delete m_data;
    delete m_resultBuf;
}

ZvByteData& ZvByteData::operator=(const ZvByteData& other) {
    if (&other == this) return *this;
    clear();
    append(other);
    return *this;
}

ZvByteData* ZvByteData::createNew() { return new (std::nothrow) ZvByteData; }

void ZvByteData::put_SecureClear(bool secure) {
    m_secureClear = secure;
    if (m_data) m_data->m_secure = secure;
}

void ZvByteData::setImpl(DataBuffer* data) {
    if (!data || data == m_data) return;
    delete m_data;
    m_data = data;
}

// The buffer may be missing: there was no memory for it when the object was made.
DataBuffer* ZvByteData::forAppending() {
    if (!m_data) {
        m_data = DataBuffer::createNewObject();
        if (m_data) m_data->m_secure = m_secureClear;
    }
    return m_data;
}

// Bytes that the caller has lent are copied before they change.
DataBuffer* ZvByteData::forEditing() {
    if (m_data && m_data->isBorrowed() && m_data->getSize() && !m_data->reallocate(m_data->getSize())) return nullptr;
    return m_data;
}

// ---- Reading ----

uint32_t ZvByteData::getSize() const { return m_data ? m_data->getSize() : 0; }

const unsigned char* ZvByteData::getData() const { return m_data ? m_data->getDataSafe4() : nullptr; }

const unsigned char* ZvByteData::getDataAt(uint32_t index) const {
    return m_data ? m_data->getDataAt2(index) : nullptr;
}

unsigned char ZvByteData::getByte(uint32_t index) const { return m_data ? m_data->byteAt(index) : 0; }

char ZvByteData::getChar(uint32_t index) const { return static_cast<char>(getByte(index)); }

int ZvByteData::getInt(uint32_t index) const { return static_cast<int>(getUInt(index)); }

uint32_t ZvByteData::getUInt(uint32_t index) const {
    unsigned int value = 0;
    return m_data && m_data->parseUint32(index, true, value) ? value : 0;
}

short ZvByteData::getShort(uint32_t index) const { return static_cast<short>(getUShort(index)); }

unsigned short ZvByteData::getUShort(uint32_t index) const {
    unsigned short value = 0;
    return m_data && m_data->parseUint16(index, true, value) ? value : 0;
}

bool ZvByteData::is7bit() const { return m_data && m_data->is7bit(0); }

// ---- Setting and appending ----

void ZvByteData::clear() {
    if (m_data) m_data->clearWithDeallocate();
}

bool ZvByteData::preAllocate(uint32_t size) { return ensureBuffer(size); }

bool ZvByteData::ensureBuffer(uint32_t size) { return forAppending() && m_data->ensureBuffer(size); }

void ZvByteData::append(const ZvByteData& other) {
    if (other.m_data && forAppending()) m_data->append(*other.m_data);
}

void ZvByteData::append2(const void* data, uint32_t size) {
    if (forAppending()) m_data->append(data, size);
}

void ZvByteData::appendStr(const char* text) {
    if (text && forAppending()) m_data->appendStr(text);
}

void ZvByteData::appendStrW(const wchar_t* text, const wchar_t* charset) {
    if (forAppending()) WideArg(text).getConverted(WideArg(charset).getUtf8(), *m_data);
}

void ZvByteData::appendChar(char c) {
    if (forAppending()) m_data->appendChar(static_cast<unsigned char>(c));
}

void ZvByteData::appendCharN(char c, int count) {
    if (count > 0 && forAppending())
        m_data->appendCharN(static_cast<unsigned char>(c), static_cast<unsigned int>(count));
}

void ZvByteData::appendInt(int value, bool littleEndian) {
    const auto number = static_cast<unsigned int>(value);
    if (forAppending()) littleEndian ? m_data->appendUint32_le(number) : m_data->appendUint32_be(number);
}

void ZvByteData::appendShort(short value, bool littleEndian) {
    const auto number = static_cast<unsigned short>(value);
    if (forAppending()) littleEndian ? m_data->appendUint16_le(number) : m_data->appendUint16_be(number);
}

void ZvByteData::appendRange(const ZvByteData& other, uint32_t start, uint32_t size) {
    if (other.m_data && forAppending()) m_data->appendRange(*other.m_data, start, size);
}

void ZvByteData::appendRandom(int count) {
    if (count > 0 && forAppending()) ZelvaneRand::randomBytes(static_cast<unsigned int>(count), *m_data);
}

bool ZvByteData::appendEncoded(const char* text, const char* encoding) {
    return forAppending() && m_data->appendEncoded(text, encoding);
}

bool ZvByteData::appendEncodedW(const wchar_t* text, const wchar_t* encoding) {
    return appendEncoded(WideArg(text).getAnsi(), WideArg(encoding).getAnsi());
}

void ZvByteData::takeByteData(ZvByteData& other) {
    if (&other == this || !other.m_data || !forAppending()) return;
    if (other.m_secureClear) put_SecureClear(true);
    m_data->clear();
    m_data->takeData(*other.m_data);
}

void ZvByteData::borrowData(const void* data, uint32_t size) {
    if (forAppending()) m_data->borrowData(data, size);
}

unsigned char* ZvByteData::removeData() { return m_data ? m_data->removeData() : nullptr; }

// ---- Comparing and searching ----

bool ZvByteData::equals(const ZvByteData& other) const { return equals2(other.getDataAt(0), other.getSize()); }

bool ZvByteData::equals2(const void* data, uint32_t size) const {
    return m_data ? m_data->equals2(data, size) : size == 0;
}

bool ZvByteData::beginsWith(const ZvByteData& other) const { return beginsWith2(other.getDataAt(0), other.getSize()); }

bool ZvByteData::beginsWith2(const void* data, uint32_t size) const {
    return size == 0 || (data && size <= getSize() && !memcmp(m_data->getData2(), data, size));
}

int ZvByteData::findBytes(const ZvByteData& other) const { return findBytes2(other.getDataAt(0), other.getSize()); }

int ZvByteData::findBytes2(const void* data, uint32_t size) const {
    const unsigned char* found = m_data && data && size ? m_data->findBytes(data, size) : nullptr;
    return found ? static_cast<int>(found - m_data->getData2()) : -1;
}

// ---- Changing ----

void ZvByteData::removeChunk(uint32_t start, uint32_t size) {
    if (DataBuffer* data = forEditing()) data->removeChunk(start, size);
}

void ZvByteData::shorten(uint32_t size) {
    if (m_data) m_data->shorten(size);
}

void ZvByteData::replaceChar(unsigned char from, unsigned char to) {
    if (DataBuffer* data = forEditing()) data->replaceChar(from, to);
}

void ZvByteData::byteSwap4321() {
    if (DataBuffer* data = forEditing()) data->byteSwap4321();
}

static unsigned int paddedBlock(int blockSize) { return blockSize == 8 ? 8 : 16; }

void ZvByteData::pad(int blockSize, int scheme) {
    if (forAppending()) m_data->padForEncryption(scheme, paddedBlock(blockSize));
}

void ZvByteData::unpad(int blockSize, int scheme) {
    if (m_data) m_data->unpadAfterDecryption(scheme, paddedBlock(blockSize));
}

// ---- As text ----

DataBuffer* ZvByteData::emptyResult() const {
    if (!m_resultBuf) {
        m_resultBuf = DataBuffer::createNewObject();
        if (m_resultBuf) m_resultBuf->m_secure = m_secureClear;
    }
    if (m_resultBuf) m_resultBuf->clear();
    return m_resultBuf;
}

const char* ZvByteData::endResult() const {
    return m_resultBuf->append(kTerminator, sizeof kTerminator) ? reinterpret_cast<const char*>(m_resultBuf->getData2())
                                                                : nullptr;
}

const char* ZvByteData::to_s() const { return getRange(0, getSize()); }

const char* ZvByteData::getRange(uint32_t start, uint32_t size) const {
    DataBuffer* result = emptyResult();
    if (!result) return nullptr;
    if (m_data) result->appendRange(*m_data, start, size);
    return endResult();
}

const uint16_t* ZvByteData::to_ws(const char* charset) const {
    DataBuffer* result = emptyResult();
    if (!result) return nullptr;
    if (m_data) {
        const int codePage = XString::charsetToCodePage(CharArg(charset, true));
        convertText(codePage, kUtf16Le, m_data->getData2(), m_data->getSize(), *result);
    }
    return reinterpret_cast<const uint16_t*>(endResult());
}

void ZvByteData::encode(const char* encoding, ZvString& out) const {
    XString* text = out.getImpl();
    StringBuffer encoded;
    encoded.setSecureBuf(m_secureClear);
    if (text && m_data && m_data->encodeDB(encoding, encoded)) text->appendSbUtf8(encoded);
}

void ZvByteData::encodeW(const wchar_t* encoding, ZvString& out) const { encode(WideArg(encoding).getAnsi(), out); }

const char* ZvByteData::getEncoded(const char* encoding) const { return getEncodedRange(encoding, 0, getSize()); }

const char* ZvByteData::getEncodedRange(const char* encoding, uint32_t start, uint32_t size) const {
    DataBuffer* result = emptyResult();
    if (!result) return nullptr;
    StringBuffer encoded;
    encoded.setSecureBuf(m_secureClear);
    if (m_data) m_data->getEncodedRange(encoding, start, size, encoded);
    result->append(encoded);
    return endResult();
}

const wchar_t* ZvByteData::getEncodedW(const wchar_t* encoding) const {
    ZvString encoded;
    encodeW(encoding, encoded);
    DataBuffer* result = emptyResult();
    if (!result) return nullptr;
    for (const wchar_t* c = encoded.getUnicode(); c && *c; c++) result->append(c, sizeof *c);
    return reinterpret_cast<const wchar_t*>(endResult());
}

const char* ZvByteData::computeHash(const char* hashAlg, const char* encoding) const {
    DataBuffer digest;
    StringBuffer encoded;
    LogNull log;
    if (!_zvHash::hashByName(hashAlg, getData(), getSize(), digest, log) || !digest.encodeDB(encoding, encoded))
        return nullptr;
    DataBuffer* result = emptyResult();
    return result && result->append(encoded) ? endResult() : nullptr;
}

const char* ZvByteData::getXmlCharset() const {
    StringBuffer charset;
    if (!m_data || !m_data->getXmlCharset(charset)) charset.setString("ansi");
    charset.toLowerCase();
    DataBuffer* result = emptyResult();
    return result && result->append(charset) ? endResult() : nullptr;
}

// ---- Files ----

static bool load(DataBuffer* data, const XString& path) {
    if (!data) return false;
    data->clear();
    return data->loadFileUtf8(path.getUtf8(), nullptr);
}

static bool save(const DataBuffer* data, const XString& path) {
    const MemoryWatch memory;
    return data && data->saveToFileUtf8(path.getUtf8(), nullptr);
}

static bool addToFile(const DataBuffer* data, const XString& path) {
    const MemoryWatch memory;
    const auto* bytes = data ? reinterpret_cast<const char*>(data->getData2()) : nullptr;
    return data && FileSys::appendFileX(path, bytes, data->getSize(), nullptr);
}

bool ZvByteData::loadFile(const char* path) { return load(forAppending(), PathArg(path, m_utf8)); }
bool ZvByteData::loadFileW(const wchar_t* path) { return load(forAppending(), WideArg(path)); }
bool ZvByteData::saveFile(const char* path) const { return save(m_data, PathArg(path, m_utf8)); }
bool ZvByteData::saveFileW(const wchar_t* path) const { return save(m_data, WideArg(path)); }
bool ZvByteData::appendFile(const char* path) const { return addToFile(m_data, PathArg(path, m_utf8)); }
bool ZvByteData::appendFileW(const wchar_t* path) const { return addToFile(m_data, WideArg(path)); }
