#include "zelvane/ZvBigFileAccess.h"

#include "core/log/LogNull.h"
#include "core/streams/MemoryData.h"
#include "zelvane/ZvByteData.h"

ZvBigFileAccess::ZvBigFileAccess() : m_file(MemoryData::createNewObject()) {}

ZvBigFileAccess::~ZvBigFileAccess() { closeFile(); }

bool ZvBigFileAccess::openFile(const char* utf8Path) {
    LogNull log;
    return m_file && m_file->setDataFromFileUtf8(utf8Path, log);
}

int64_t ZvBigFileAccess::fileSize() const { return m_file ? m_file->getSize64() : 0; }

bool ZvBigFileAccess::readBytes(int64_t offset, int size, ZvByteData& out) {
    if (!m_file || offset < 0 || size <= 0) return false;
    LogNull log;
    const unsigned char* bytes = m_file->getMemData64(offset, static_cast<unsigned int>(size), log);
    if (bytes) out.append2(bytes, static_cast<uint32_t>(size));
    return bytes != nullptr;
}

bool ZvBigFileAccess::closeFile() {
    if (!m_file) return false;
    delete m_file;
    m_file = nullptr;
    return true;
}
