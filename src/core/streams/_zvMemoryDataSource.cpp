#include "core/streams/_zvMemoryDataSource.h"

#include <algorithm>
#include <cstring>

#include "core/buffers/DataBuffer.h"
#include "core/files/ZelvaneHandle.h"
#include "core/strings/StringBuffer.h"

_zvMemoryDataSource::~_zvMemoryDataSource() { clearMemSource(); }

void _zvMemoryDataSource::setBlock(const char* data, uint64_t size, bool owned) {
    if (m_owned && m_data != data) delete[] m_data;
    m_data = data;
    m_size = data ? size : 0;
    m_position = 0;
    m_owned = owned;
}

void _zvMemoryDataSource::initializeMemSource(const char* data, unsigned int n) { setBlock(data, n, false); }
void _zvMemoryDataSource::initializeWithOwnership(char* data, unsigned int n) { setBlock(data, n, true); }
void _zvMemoryDataSource::clearMemSource() { setBlock(nullptr, 0, false); }

void _zvMemoryDataSource::takeDataBuffer(DataBuffer& data) {
    unsigned int n = data.getSize();
    setBlock(n ? reinterpret_cast<char*>(data.removeData()) : nullptr, n, n != 0);
}

void _zvMemoryDataSource::takeStringBuffer(StringBuffer& text) {
    unsigned int n = 0;
    char* data = text.getSize() ? text.extractString(&n) : nullptr;
    setBlock(data, n, data != nullptr);
}

const char* _zvMemoryDataSource::_takeInPlace(unsigned int max, unsigned int& got) {
    got = static_cast<unsigned int>(std::min<uint64_t>(max, m_size - m_position));
    const char* data = m_data + m_position;
    m_position += got;
    return data;
}

bool _zvMemoryDataSource::_readSource(char* buf, unsigned int max, unsigned int& got, bool& eof, _zvIoParams&,
                                      unsigned int, LogBase&) {
    got = 0;
    eof = false;
    if (!buf || max == 0) return false;
    const char* data = m_size != 0 ? _zvMemoryDataSource::_takeInPlace(max, got) : nullptr;
    if (got) memmove(buf, data, got);
    eof = _endOfStream();
    return true;
}

bool _zvMemoryDataSource::_readSourceDb(DataBuffer& out, bool& eof, _zvIoParams&, unsigned int maxBytes, unsigned int,
                                        LogBase&) {
    constexpr unsigned int kDefault = 1024;
    unsigned int got = 0;
    const char* data = m_size ? _takeInPlace(maxBytes ? maxBytes : kDefault, got) : nullptr;
    eof = _endOfStream();
    return got == 0 || out.append(data, got);
}

bool _zvMemoryDataSource::_fseekAbsolute64(long long pos, LogBase&) {
    m_position = pos < 0 ? 0 : std::min(static_cast<uint64_t>(pos), m_size);
    return true;
}

bool _zvMemoryDataSource::_fseekRelative64(long long delta, LogBase& log) {
    const auto position = static_cast<long long>(m_position);
    return _fseekAbsolute64(position + std::min(delta, static_cast<long long>(m_size) - position), log);
}

bool _zvMemoryDataSource::_discard64(long long n, _zvIoParams&, LogBase& log) { return _fseekRelative64(n, log); }

bool _zvMemoryDataSource::_scanForLong(unsigned int value, LogBase&) {
    if (!m_data) return false;
    constexpr uint64_t kValueBytes = 4;
    const unsigned char* at = findEitherLong(m_data + m_position, m_size - m_position, value, value);
    m_position = at ? static_cast<uint64_t>(reinterpret_cast<const char*>(at) - m_data) + kValueBytes : m_size;
    return at != nullptr;
}
