#include "core/streams/MemoryData.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "core/log/LogBase.h"

MemoryData::~MemoryData() { clearMemoryData(); }

MemoryData* MemoryData::createNewObject() { return new (std::nothrow) MemoryData; }

void MemoryData::freeBlock() {
    if (m_ownsBlock) delete[] m_block;
    m_block = nullptr;
    m_blockSize = 0;
    m_cachedOffset = 0;
    m_cachedLength = 0;
}

void MemoryData::setDataFromMemory2(unsigned char* data, unsigned int n) {
    if (data != m_block) freeBlock();
    if (m_fileBacked) m_file.close();
    m_fileBacked = false;
    m_block = data;
    m_blockSize = data ? n : 0;
}

bool MemoryData::setDataFromFileUtf8(const char* path, LogBase& log) {
    if (!m_file.openFileUtf8(path, &log)) {
        log.LogError("Failed to set MemoryData from file.");
        log.LogData("filePath", path);
        return false;
    }
    m_cachedLength = 0;
    m_fileBacked = true;
    m_path.setString(path);
    return true;
}

long long MemoryData::getSize64() { return m_fileBacked ? m_file.getSize64() : m_blockSize; }

void MemoryData::clearMemoryData() {
    freeBlock();
    if (m_fileBacked) m_file.close();
    m_fileBacked = false;
    m_ownsBlock = true;
}

void MemoryData::reset() {
    if (m_fileBacked) m_file.close();
    freeBlock();
    m_ownsBlock = false;
    m_cache.clear();
}

const unsigned char* MemoryData::getMemData64(long long off, unsigned int n, LogBase& log) {
    if (m_fileBacked) {
        if (isCached(off, n)) return m_cache.getData2();
        m_cachedLength = 0;  // a failed read leaves nothing in the cache
        if (!m_file.access64_1(off, n, m_cache, log)) return nullptr;
        m_cachedOffset = off;
        m_cachedLength = n;
        return m_cache.getData2();
    }
    if (off >= 0 && off < m_blockSize) {
        if (m_blockSize - off >= n) return m_block + off;
        log.LogError("Not enough bytes remaining to fulfill memory-data request.");
        return nullptr;
    }
    log.LogError("Address is beyond data length");
    log.LogDataInt64("addr64", off);
    log.LogDataUint32("dataLen", m_blockSize);
    return nullptr;
}

bool MemoryData::getMemUint32(long long off, unsigned int& value, LogBase& log) {
    const unsigned char* p = getMemData64(off, sizeof value, log);
    if (p) memcpy(&value, p, sizeof value);
    return p != nullptr;
}

const unsigned char* MemoryData::getMemDataZ64(long long off, unsigned int n, unsigned int& got, LogBase& log) {
    got = 0;
    if (m_fileBacked) {
        if (!isCached(off, n)) {
            m_cachedLength = 0;
            if (!m_file.accessAMAP_64(off, n, m_cache, log)) return nullptr;
            m_cachedOffset = off;
            m_cachedLength = m_cache.getSize();
        }
        got = std::min(n, m_cachedLength);
        return m_cache.getData2();
    }
    if (off < 0 || off >= m_blockSize) return nullptr;
    got = static_cast<unsigned int>(std::min<long long>(n, m_blockSize - off));
    return m_block + off;
}

bool MemoryData::copyMemData64(long long off, void* to, unsigned int n, unsigned int& got, LogBase& log) {
    if (m_fileBacked) return m_file.readTo(off, to, n, got, log);
    const unsigned char* const data = getMemDataZ64(off, n, got, log);
    if (data) memcpy(to, data, got);
    return data != nullptr;
}

const unsigned char* MemoryData::scanForLong_64(long long& pos, unsigned int value) {
    return scanFor2Longs_64(pos, value, value);
}

const unsigned char* MemoryData::scanFor2Longs_64(long long& pos, unsigned int value1, unsigned int value2) {
    if (m_fileBacked) {
        m_cachedLength = 0;
        if (!m_file.scanFor2Longs_64(pos, value1, value2, m_cache)) return nullptr;
        m_cachedOffset = pos;
        m_cachedLength = m_cache.getSize();
        return m_cache.getData2();
    }
    if (pos < 0 || pos >= m_blockSize) return nullptr;
    const unsigned char* at = findEitherLong(m_block + pos, static_cast<size_t>(m_blockSize - pos), value1, value2);
    if (at) pos = at - m_block;
    return at;
}
