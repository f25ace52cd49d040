#include "core/streams/OutputDataBuffer.h"

#include <algorithm>
#include <cstdint>
#include <cstring>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "core/streams/OutputFile.h"

static constexpr uint64_t kLargest = 0xFFFFFFFFu;  // what a buffer can hold
static constexpr unsigned int kSpare = 8;          // room that stays behind what is written

OutputDataBuffer::OutputDataBuffer(DataBuffer* target)
    : _zvOutput(kMemory), m_target(target), m_index(target ? target->getSize() : 0) {}

OutputDataBuffer::~OutputDataBuffer() { delete m_file; }

// Forgets a buffer that has been destroyed.
DataBuffer* OutputDataBuffer::target() {
    if (m_target && !m_target->checkValidityDb()) m_target = nullptr;
    return m_target;
}

bool OutputDataBuffer::reroute(_zvIoParams& params, LogBase& log) {
    log.LogInfo("Rerouting in-memory output to file because of size.");
    log.LogDataUint32("rerouteSize", m_rerouteSize);
    OutputFile* file = OutputFile::createFileUtf8(m_reroutePath.getUtf8(), log);
    m_rerouteFailed = !file;
    if (!file) return true;  // it stays in memory
    m_file = file;
    const unsigned int size = m_target->getSize();
    if (!file->_writeBytes(reinterpret_cast<const char*>(m_target->getData2()), size, params, log)) return false;
    if (m_index != size && !file->fseekAbsolute64(m_index, log)) return false;
    m_target->clearWithDeallocate();
    m_index = 0;
    return true;
}

bool OutputDataBuffer::grow(unsigned int n, LogBase& log) {
    const uint64_t need = static_cast<uint64_t>(m_index) + n + kSpare;
    if (m_target->getBufSize() >= need) return true;
    if (m_target->empty()) m_target->clearWithDeallocate();
    if (need <= kLargest && m_target->expandBuffer(static_cast<unsigned int>(need) - m_target->getSize())) return true;

    log.LogError("The data are too large for memory: write them to a file.");
    log.LogDataInt64("ensureSz0", static_cast<long long>(need));
    log.LogDataUint32("m_idx", m_index);
    log.LogDataUint32("size", n);
    m_allocationFailed = true;
    return false;
}

bool OutputDataBuffer::_writeBytes(const char* data, unsigned int n, _zvIoParams& params, LogBase& log) {
    if (!data || n == 0) return true;
    if (m_file) return m_file->_writeBytes(data, n, params, log);
    if (m_allocationFailed || !target()) return false;

    const uint64_t need = static_cast<uint64_t>(m_index) + n + kSpare;
    if (m_rerouteSize != 0 && need > m_rerouteSize && !m_rerouteFailed && !m_reroutePath.isEmpty()) {
        if (!reroute(params, log)) return false;
        if (m_file) return m_file->_writeBytes(data, n, params, log);
    }
    if (!grow(n, log)) return false;

    unsigned char* block = m_target->getBufAt(0);
    const unsigned int size = m_target->getSize();
    if (m_index > size) memset(block + size, 0, m_index - size);
    if (reinterpret_cast<const unsigned char*>(data) != block + m_index) memcpy(block + m_index, data, n);
    m_index += n;
    if (m_index > size) m_target->setDataSize_CAUTION(m_index);
    return true;
}

unsigned char* OutputDataBuffer::_roomInPlace(unsigned int least, unsigned int wanted, unsigned int& room,
                                              LogBase& log) {
    if (m_file || m_rerouteSize != 0 || m_allocationFailed || !target() || m_index != m_target->getSize())
        return nullptr;
    const auto spare = [this] {
        const uint64_t capacity = m_target->getBufSize(), used = uint64_t{m_index} + kSpare;
        return static_cast<unsigned int>(capacity - std::min(capacity, used));
    };
    if (spare() < least && !grow(wanted, log)) return nullptr;
    room = spare();
    return m_target->getBufAt(m_index);
}

bool OutputDataBuffer::seekToEnd(LogBase& log) {
    if (m_file) return m_file->seekToEnd(log);
    if (!target()) return false;
    m_index = m_target->getSize();
    return true;
}

bool OutputDataBuffer::fseekAbsolute64(long long pos, LogBase& log) {
    if (m_file) return m_file->fseekAbsolute64(pos, log);
    if (m_allocationFailed || pos < 0 || static_cast<uint64_t>(pos) >= kLargest || !target()) return false;
    m_index = static_cast<unsigned int>(pos);
    return m_index < m_target->getSize() || m_target->ensureBuffer(m_index + 1);
}

long long OutputDataBuffer::ftell64() { return m_file ? m_file->ftell64() : target() ? m_index : 0; }

bool OutputDataBuffer::resetOutput(LogBase& log) {
    if (m_file) return m_file->resetOutput(log);
    m_index = 0;
    if (target()) m_target->clear();
    return true;
}

void OutputDataBuffer::setReroute(unsigned int size, const char* pathUtf8) {
    m_rerouteSize = size;
    m_reroutePath.setFromUtf8(pathUtf8);
}

void OutputDataBuffer::closeRerouted() {
    if (m_file && !m_file->closeHandle()) m_failed = true;
    delete m_file;
    m_file = nullptr;
    m_rerouteFailed = false;
    m_reroutePath.clear();
}

bool OutputDataBuffer::ensureBuffer(unsigned int n) {
    return !target() || m_target->ensureBuffer(std::min(n, UINT32_MAX - kSpare) + kSpare);
}
bool OutputDataBuffer::getDataAlreadyWritten(DataBuffer& out) { return target() && out.append(*m_target); }
DataBuffer* OutputDataBuffer::getBuffer_BECAREFUL() { return target(); }

void OutputDataBuffer::setBuffer_BECAREFUL(DataBuffer* buffer) {
    m_target = buffer;
    target();
}
