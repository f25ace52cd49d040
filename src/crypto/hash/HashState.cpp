#include "crypto/hash/HashState.h"

#include <memory>
#include <new>

#include "core/base/Wipe.h"
#include "core/buffers/_zvBufferSet.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/_zvDataSource.h"
#include "core/strings/StringBuffer.h"
#include "crypto/ByteOrder.h"

HashState& HashState::operator=(const HashState& other) {
    m_algorithm = other.m_algorithm;
    m_length = other.m_length;
    m_fill = other.m_fill;
    memcpy(&m_words, &other.m_words, m_algorithm->stateSize);
    memmove(m_block, other.m_block, m_fill);
    return *this;
}

HashState::~HashState() {
    wipeMemory(&m_words, m_algorithm->stateSize);
    wipeMemory(m_block, m_algorithm->blockSize);
}

void HashState::restart() {
    m_length = 0;
    m_fill = 0;
    if (m_algorithm->initial) {
        memcpy(&m_words, m_algorithm->initial, m_algorithm->stateSize);
    } else {
        memset(&m_words, 0, m_algorithm->stateSize);
    }
}

void HashState::resume(const HashWords& words, uint64_t length) {
    m_length = length;
    m_fill = 0;
    memcpy(&m_words, &words, m_algorithm->stateSize);
}

void HashState::add(const void* data, size_t n) {
    if (!data || n == 0) return;
    const unsigned char* p = static_cast<const unsigned char*>(data);
    const size_t blockSize = m_algorithm->blockSize;
    m_length += n;
    if (m_fill) {
        const size_t missing = blockSize - m_fill;
        if (n < missing) {
            memcpy(m_block + m_fill, p, n);
            m_fill += static_cast<unsigned int>(n);
            return;
        }
        memcpy(m_block + m_fill, p, missing);
        compressBlock();
        p += missing;
        n -= missing;
    }
    if (n >= blockSize) {
        const size_t count = n / blockSize;
        m_algorithm->compress(m_words, p, count);
        p += count * blockSize;
        n -= count * blockSize;
    }
    memcpy(m_block, p, n);
    m_fill = static_cast<unsigned int>(n);
}

void HashState::addSet(const _zvBufferSet& pieces) {
    for (unsigned int i = 0; i < pieces.m_count && i < _zvBufferSet::kMaxRanges; ++i) {
        add(pieces.m_data[i], pieces.m_length[i]);
    }
}

bool HashState::addSource(_zvDataSource& source, ProgressMonitor* monitor, LogBase& log, DataBuffer* copy) {
    constexpr unsigned int kReadSize = 20000;
    const std::unique_ptr<char[]> buffer(new (std::nothrow) char[kReadSize]);
    if (!buffer) return false;
    while (!source.endOfStream()) {
        unsigned int got = 0;
        if (!source.readSourcePM(buffer.get(), kReadSize, got, monitor, log)) return false;
        if (got == 0) continue;
        if (copy && !copy->append(buffer.get(), got)) return false;
        add(buffer.get(), got);
        if (monitor && monitor->consumeProgress(got, log)) return failWith(log, m_algorithm->abortMessage);
    }
    return true;
}

void HashState::padWithLength(unsigned char first, unsigned int lengthSize, bool bigEndian) {
    const unsigned int lengthAt = m_algorithm->blockSize - lengthSize;
    m_block[m_fill++] = first;
    if (m_fill > lengthAt) {
        memset(m_block + m_fill, 0, m_algorithm->blockSize - m_fill);
        compressBlock();
        m_fill = 0;
    }
    memset(m_block + m_fill, 0, m_algorithm->blockSize - m_fill);
    unsigned char* end = m_block + m_algorithm->blockSize;
    if (bigEndian) {
        storeBe64(end - 8, m_length << 3);
        if (lengthSize > 8) end[-9] = static_cast<unsigned char>(m_length >> 61);
    } else {
        storeLe64(end - 8, m_length << 3);
    }
}

void HashState::finishLe32(HashState& state, unsigned char* digest) {
    state.padWithLength(0x80, 8, false);
    state.compressBlock();
    for (unsigned int i = 0; i < state.m_algorithm->digestSize / 4; ++i) {
        storeLe32(digest + 4 * i, state.m_words.w32[i]);
    }
}

void HashState::finishBe32(HashState& state, unsigned char* digest) {
    state.padWithLength(0x80, 8, true);
    state.compressBlock();
    for (unsigned int i = 0; i < state.m_algorithm->digestSize / 4; ++i) {
        storeBe32(digest + 4 * i, state.m_words.w32[i]);
    }
}

void HashState::finishBe64(HashState& state, unsigned char* digest) {
    state.padWithLength(0x80, 16, true);
    state.compressBlock();
    for (unsigned int i = 0; i < state.m_algorithm->digestSize / 8; ++i) {
        storeBe64(digest + 8 * i, state.m_words.w64[i]);
    }
}

bool digestOf(const HashAlgorithm& algorithm, const void* data, size_t n, unsigned char* digest) {
    if (!digest) return false;
    HashState state(algorithm);
    state.add(data, n);
    state.finish(digest);
    return true;
}

bool digestOf(const HashAlgorithm& algorithm, const DataBuffer& data, unsigned char* digest) {
    return digestOf(algorithm, data.getData2(), data.getSize(), digest);
}

bool digestOf(const HashAlgorithm& algorithm, const StringBuffer& text, unsigned char* digest) {
    return digestOf(algorithm, text.getString(), text.getSize(), digest);
}

bool digestOf(const HashAlgorithm& algorithm, const _zvBufferSet& pieces, unsigned char* digest) {
    if (!digest) return false;
    HashState state(algorithm);
    state.addSet(pieces);
    state.finish(digest);
    return true;
}

bool digestOfSource(const HashAlgorithm& algorithm, _zvDataSource& source, ProgressMonitor* monitor, LogBase& log,
                    DataBuffer* copy, unsigned char* digest) {
    if (!digest) return false;
    HashState state(algorithm);
    const bool complete = state.addSource(source, monitor, log, copy);
    state.finish(digest);
    return complete;
}

bool digestOfWholeSource(const HashAlgorithm& algorithm, _zvDataSource& source, ProgressMonitor* monitor, LogBase& log,
                         DataBuffer* copy, unsigned char* digest) {
    if (!digest) return false;
    HashState state(algorithm);
    if (!state.addSource(source, monitor, log, copy)) return false;
    state.finish(digest);
    return true;
}
