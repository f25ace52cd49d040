/*
 * Keeps a growable run of bytes in a block that it either owns, and frees with delete[], or
 * borrows from somebody else. The size never exceeds the capacity, and much of the arithmetic
 * relies on that. Appending and inserting first look for spare room, then grow by one of several
 * rules that all end in reallocate(), which moves the bytes to a new block and makes a borrowed
 * buffer an owner. When growth fails, these operations keep the old bytes and set m_incomplete,
 * which lasts until the buffer is cleared or its content replaced.
 */
#include "core/buffers/DataBuffer.h"

#include <algorithm>
#include <new>

#include "core/base/Wipe.h"
#include "core/platform/Psdk.h"
#include "core/strings/chars/CStrings.h"

static constexpr uint64_t kMaxSize = UINT32_MAX;

// Sizes arrive in 64 bits, so that one beyond 32 bits is refused here rather than cut short. A
// request for 0 still gets a block of one byte.
static unsigned char* newBlock(uint64_t n) { return n <= kMaxSize ? zvNewUnsignedChar(n ? n : 1) : nullptr; }

// The capacity of a buffer that grows from `length` to `needed` bytes. Tiny ones stay tiny: a connection or certificate
// keeps dozens, and a secret's whole block is wiped. Small ones grow by steps. Large ones treble and then double, so
// that a body assembled from small pieces is copied few times; memory that isn't used yet costs nothing. Who asks for
// much room and uses little, as the reader of a slow peer does, gets some to spare, too.
static uint64_t roomyCapacity(uint64_t length, uint64_t needed) {
    // For 100 needed bytes this gives 264.
    if (needed <= 4096) return 2 * needed + 64;
    const struct Step {
        uint64_t below, bytes;
    } steps[] = {{50000, 20000}, {100000, 50000}, {8000000, 2 * length}, {12000000, 8000000}};
    for (const Step& step : steps) {
        // The first step above the length decides. Growing from 10000 to 10001 bytes gives 30000,
        // and to 100000 gives 102500, since a quarter of the length is then added to the need.
        if (length < step.below) return std::min(std::max(needed + length / 4, length + step.bytes), kMaxSize);
    }
    // From 12000000 bytes on, capacities are powers of two from 16777216 up: 20000000 needed bytes
    // get 33554432. Beyond 2^31 the power would be 2^32, which the cap brings back into 32 bits.
    uint64_t powerOfTwo = uint64_t{1} << 24;
    while (powerOfTwo < needed) powerOfTwo *= 2;
    return std::min(powerOfTwo, kMaxSize);
}

// The secure flag is set here because copy() doesn't carry it over.
DataBuffer::DataBuffer(const DataBuffer& src) : ZelvaneObject(), m_secure(src.m_secure) { copy(src); }

DataBuffer::~DataBuffer() {
    if (m_marker != kAlive) Psdk::corruptObjectFound(nullptr);
    m_marker = 0;
    releaseBlock();
}

DataBuffer* DataBuffer::createNewObject() { return new (std::nothrow) DataBuffer; }

bool DataBuffer::alive() const {
    if (m_marker == kAlive) return true;
    Psdk::badObjectFound(nullptr);
    return false;
}

bool DataBuffer::checkValidityDb() const { return alive(); }

// ---- Access ----

const unsigned char* DataBuffer::getDataSafe4() const {
    // Gives a caller four readable bytes even when there is no block, without allocating.
    static const unsigned char zeros[4] = {};
    if (!alive()) return nullptr;
    return m_data ? m_data : zeros;
}

unsigned char* DataBuffer::getDataSafe4() {
    if (!alive()) return nullptr;
    // The caller may write here, so it can't get the shared zeros. The size stays 0.
    if (!m_data) {
        if (!reallocate(4)) return nullptr;
        memset(m_data, 0, 4);
    }
    return m_data;
}

unsigned int DataBuffer::calcSegmentSize(unsigned int start, unsigned int n) const {
    if (start >= m_size) return 0;
    const unsigned int rest = m_size - start;
    // An n of 0 means all the rest. With 10 bytes and a start of 4, both 0 and 8 give 6, while 3
    // gives 3.
    return n && n <= rest ? n : rest;
}

int DataBuffer::heapUsage() { return m_borrowed ? 0 : static_cast<int>(m_capacity); }

unsigned int DataBuffer::memoryUsage() const {
    return static_cast<unsigned int>(sizeof(DataBuffer)) + (m_borrowed ? 0 : m_capacity);
}

bool DataBuffer::fail() {
    m_incomplete = true;
    MemoryWatch::noteLoss();
    return false;
}

// ---- Reserving ----

void DataBuffer::releaseBlock() {
    if (!m_data || m_borrowed) return;
    // Wipes the whole capacity, since bytes of earlier content may lie beyond the size.
    if (m_secure) wipeMemory(m_data, m_capacity);
    delete[] m_data;
}

bool DataBuffer::reallocate(unsigned int n) {
    if (n == 0) return false;
    // Growing and trimming both come through here, but the content must fit the new block.
    if (n < m_size) {
        Psdk::badObjectFound(nullptr);
        return false;
    }
    unsigned char* block = newBlock(n);
    if (!block) return false;
    if (m_size) memcpy(block, m_data, m_size);
    // The old block goes only after the copy, and a failed allocation has left it untouched.
    // Pointers into it are invalid from here on.
    releaseBlock();
    m_data = block;
    m_capacity = n;
    m_borrowed = false;
    return true;
}

bool DataBuffer::expandBuffer(unsigned int n) {
    if (!alive()) return false;
    const uint64_t needed = uint64_t{m_size} + n;
    if (needed > kMaxSize) return false;
    const uint64_t generous = roomyCapacity(m_size, needed);
    if (reallocate(static_cast<unsigned int>(generous))) return true;
    // When the generous block isn't to be had, a modest one may be. The comparison also ensures
    // that needed + 400 fits in 32 bits.
    return generous > needed + 400 && reallocate(static_cast<unsigned int>(needed + 400));
}

// The operations that grow by little or nothing beyond what they need, since many buffers stay short, do so up to this
// length.
static constexpr unsigned int kLongForSmallSteps = 100000;

bool DataBuffer::growSmallStep(unsigned int n) {
    if (!alive()) return false;
    // Subtracting, rather than adding n to the size, can't overflow.
    if (n <= m_capacity - m_size) return true;
    if (m_size >= kLongForSmallSteps) return expandBuffer(n) || fail();
    // The step doesn't depend on n, so n must not exceed 64 here; the appends below ask for 1 or
    // 2. A full buffer of 64 bytes goes to 320.
    const unsigned int step = m_size < 64 ? 64 : m_size < 256 ? 256 : m_size < 1024 ? 1024 : 10000;
    return reallocate(m_size + step) || fail();
}

unsigned char* DataBuffer::getAppendPtr(unsigned int n) {
    // Reserves one byte more than asked. The size isn't changed: the bytes written count only once
    // the caller has raised it.
    const uint64_t needed = uint64_t{m_size} + n + 1;
    if (!alive()) return nullptr;
    if (needed > m_capacity) {
        // The limit is tested first, so that n + 1 can't wrap. A short buffer gets its present
        // length as spare: 100 bytes and an n of 50 give a capacity of 251.
        const bool grown =
            needed <= kMaxSize &&
            (m_size < kLongForSmallSteps ? reallocate(static_cast<unsigned int>(std::min(needed + m_size, kMaxSize)))
                                         : expandBuffer(n + 1));
        if (!grown) {
            fail();
            return nullptr;
        }
    }
    return m_data + m_size;
}

bool DataBuffer::minimizeMemoryUsage2(unsigned int slack) {
    const unsigned int spare = m_capacity - m_size;
    // Four spare bytes remain after trimming, so a buffer with no more than that isn't copied
    // again.
    return spare <= slack || spare <= 4 || reallocate(m_size + 4);
}

// ---- Clearing ----

void DataBuffer::clear() {
    // An owned block is kept for reuse, with its old bytes still in it; a borrowed one is let go.
    if (m_borrowed) dropData();
    m_size = 0;
    m_incomplete = false;
}

void DataBuffer::secureClear() {
    // Must come before clear(), which sets the size to 0.
    wipeMemory(m_data, m_size);
    clear();
}

void DataBuffer::clearWithDeallocate() {
    releaseBlock();
    dropData();
}

void DataBuffer::secureClearWithDeallocate() {
    wipeMemory(m_data, m_size);
    clearWithDeallocate();
}

void DataBuffer::clearBuffer() {
    // Zeroes the spare room too, but the size stays as it was.
    if (m_data) memset(m_data, 0, m_capacity);
}

void DataBuffer::dropData() {
    // Frees nothing: the caller must have released the block or passed it on.
    m_data = nullptr;
    m_size = 0;
    m_capacity = 0;
    m_incomplete = false;
    m_borrowed = false;
}

unsigned char* DataBuffer::removeData() {
    if (!alive()) return nullptr;
    // The caller will own the result, so borrowed bytes are copied first. If that fails, the
    // buffer keeps them and the answer is null.
    if (m_borrowed && m_data && !reallocate(std::max(m_capacity, 1u))) return nullptr;
    unsigned char* block = m_data;
    dropData();
    return block;
}

// ---- Taking, lending and copying ----

void DataBuffer::borrowData(const void* p, unsigned int n) {
    if (!alive()) return;
    // Releasing the block would free the very bytes to be borrowed, so they are copied instead.
    if (!m_borrowed && contains(p)) {
        copyData(p, n);
        return;
    }
    releaseBlock();
    m_data = const_cast<unsigned char*>(static_cast<const unsigned char*>(p));
    // With no spare capacity, the next append has to move to a block of its own.
    m_size = m_capacity = p ? n : 0;
    m_borrowed = p != nullptr;
}

void DataBuffer::takeData2(void* p, unsigned int length, unsigned int capacity) {
    if (!alive()) return;
    // Handing back the block already held only sets new lengths.
    if (p != m_data) releaseBlock();
    m_data = static_cast<unsigned char*>(p);
    m_capacity = p ? capacity : 0;
    // A null block ends with size 0, by which copy() and copyData() notice a failed allocation.
    m_size = std::min(length, m_capacity);
    m_borrowed = false;
    m_incomplete = false;
}

void DataBuffer::takeData(DataBuffer& src) {
    if (&src == this || !alive() || !src.alive()) return;
    // Nothing is moved from an empty source, so this buffer can keep its own block for later.
    if (src.empty()) {
        clear();
        m_incomplete = src.m_incomplete;
        return;
    }
    releaseBlock();
    m_data = src.m_data;
    m_size = src.m_size;
    m_capacity = src.m_capacity;
    m_borrowed = src.m_borrowed;
    m_incomplete = src.m_incomplete;
    src.dropData();
}

void DataBuffer::takeDataPtr(DataBuffer* src) {
    if (src) {
        takeData(*src);
    } else {
        clear();
    }
}

void DataBuffer::takeData_kb(DataBuffer& src) {
    if (&src == this || !alive() || !src.alive()) return;
    // The secure flags aren't swapped, so src would later free this block without wiping it.
    if (m_secure && !src.m_secure && !m_borrowed) wipeMemory(m_data, m_capacity);
    std::swap(m_data, src.m_data);
    std::swap(m_size, src.m_size);
    std::swap(m_capacity, src.m_capacity);
    std::swap(m_borrowed, src.m_borrowed);
    std::swap(m_incomplete, src.m_incomplete);
    src.clear();
}

void DataBuffer::swapData(DataBuffer& other) {
    std::swap(m_data, other.m_data);
    std::swap(m_size, other.m_size);
    std::swap(m_capacity, other.m_capacity);
    std::swap(m_borrowed, other.m_borrowed);
    std::swap(m_incomplete, other.m_incomplete);
    // Here the flag travels with the block, so nothing needs wiping.
    std::swap(m_secure, other.m_secure);
}

void DataBuffer::copy(const DataBuffer& src) {
    if (&src == this || !alive() || !src.alive()) return;
    // Takes over the capacity as well as the bytes. If this fails, the old content is still
    // dropped and the buffer ends empty and incomplete.
    unsigned char* block = src.m_capacity ? newBlock(src.m_capacity) : nullptr;
    if (block && src.m_size) memcpy(block, src.m_data, src.m_size);
    takeData2(block, src.m_size, src.m_capacity);
    if (m_size < src.m_size) fail();
}

void DataBuffer::copyData(const void* p, unsigned int n) {
    if (!alive()) return;
    unsigned char* block = p && n ? newBlock(n) : nullptr;
    // Copied before takeData2() frees the old block, as p may point into it.
    if (block) memcpy(block, p, n);
    takeData2(block, n, n);
    if (p && m_size < n) fail();
}

// ---- Appending ----

// Grows for n more bytes. A source inside this buffer moves along with its block.
bool DataBuffer::makeRoom(unsigned int n, const unsigned char*& source) {
    if (!alive()) return false;
    if (n <= m_capacity - m_size) return true;
    const bool ownBytes = contains(source);
    // The offset has to be taken before growing, which frees the block that source points into.
    const size_t offset = ownBytes ? source - m_data : 0;
    if (!expandBuffer(n)) return fail();
    if (ownBytes) source = m_data + offset;
    return true;
}

bool DataBuffer::contains(const void* p) const {
    const uintptr_t address = reinterpret_cast<uintptr_t>(p);
    const uintptr_t start = reinterpret_cast<uintptr_t>(m_data);
    // Compares integers, since ordering pointers into unrelated blocks isn't defined. Spare room
    // counts as inside.
    return m_data && address >= start && address - start < m_capacity;
}

bool DataBuffer::appendGrowing(const void* p, unsigned int n) {
    if (!alive()) return false;
    if (!p || n == 0) return true;
    const unsigned char* source = static_cast<const unsigned char*>(p);
    if (!makeRoom(n, source)) return false;
    memcpy(m_data + m_size, source, n);
    m_size += n;
    return true;
}

bool DataBuffer::appendCharGrowing(unsigned char b) {
    if (!growSmallStep(1)) return false;
    m_data[m_size++] = b;
    return true;
}

bool DataBuffer::appendChar2(unsigned char b1, unsigned char b2) {
    if (!growSmallStep(2)) return false;
    m_data[m_size++] = b1;
    m_data[m_size++] = b2;
    return true;
}

bool DataBuffer::appendCharN(unsigned char b, unsigned int count) {
    if (!alive()) return false;
    if (count == 0) return true;
    if (count > m_capacity - m_size) {
        // A short buffer gets 10000 spare bytes: five bytes added to an empty one reserve 10005.
        const uint64_t wanted = uint64_t{m_size} + count + 10000;
        const bool grown = m_size < kLongForSmallSteps
                               ? wanted <= kMaxSize && reallocate(static_cast<unsigned int>(wanted))
                               : expandBuffer(count);
        if (!grown) return fail();
    }
    memset(m_data + m_size, b, count);
    m_size += count;
    return true;
}

bool DataBuffer::appendStr(const char* text) {
    const size_t n = text ? strlen(text) : 0;
    return n <= kMaxSize ? append(text, static_cast<unsigned int>(n)) : fail();
}

bool DataBuffer::appendRange(const DataBuffer& src, unsigned int pos, unsigned int n) {
    if (pos >= src.m_size) return false;
    // Clips to what src has: from 10 bytes, position 8 and an n of 5 append 2. appendRange2()
    // refuses the same request.
    return append(src.m_data + pos, std::min(n, src.m_size - pos));
}

bool DataBuffer::appendRange2(const DataBuffer& src, unsigned int pos, unsigned int n) {
    if (pos >= src.m_size || n > src.m_size - pos) return false;
    return append(src.m_data + pos, n);
}

bool DataBuffer::appendReverse(const void* p, unsigned int n, bool reverse) {
    if (!reverse || !p || n == 0) return append(p, n);
    const unsigned char* source = static_cast<const unsigned char*>(p);
    if (!makeRoom(n, source)) return false;
    std::reverse_copy(source, source + n, m_data + m_size);
    m_size += n;
    return true;
}

bool DataBuffer::appendSkipNulls(const void* p, unsigned int n) {
    if (!p || n == 0) return append(p, n);
    const unsigned char* source = static_cast<const unsigned char*>(p);
    // Reserves for the case that no byte is zero; the size then follows from where the copy ended.
    if (!makeRoom(n, source)) return false;
    const unsigned char* end = std::remove_copy(source, source + n, m_data + m_size, 0);
    m_size = static_cast<unsigned int>(end - m_data);
    return true;
}

template <typename Unit>
static unsigned int terminatedLength(const void* text) {
    const char* p = static_cast<const char*>(text);
    uint64_t length = 0;
    Unit unit;
    do {
        // Copying each unit allows text that isn't aligned for it. The length includes the
        // terminator, so two UTF-16 letters give 6.
        memcpy(&unit, p + length, sizeof unit);
        length += sizeof unit;
    } while (unit && length < kMaxSize - sizeof unit);
    return static_cast<unsigned int>(length);
}

bool DataBuffer::appendNullTerminatedUtf16_xe(const void* text) {
    // Null text appends a terminator alone; the literal's own closing zero is the second byte.
    return text ? append(text, terminatedLength<uint16_t>(text)) : append("\0", 2);
}

bool DataBuffer::appendNullTerminatedUtf32_xe(const void* text) {
    return text ? append(text, terminatedLength<uint32_t>(text)) : append("\0\0\0", 4);
}

// ---- Inserting and removing ----

// What is cut off borrowed memory isn't room for other bytes.
void DataBuffer::cutTo(unsigned int n) {
    m_size = n;
    if (m_borrowed) m_capacity = n;
}

bool DataBuffer::prepend(const void* p, unsigned int n) {
    if (!alive()) return false;
    return !p || n == 0 || insertBytes(0, p, n);
}

bool DataBuffer::insertAt(unsigned int pos, const void* p, unsigned int n) {
    if (pos == 0) return prepend(p, n);
    // A position beyond the end appends directly, without filling the gap.
    if (pos >= m_size) return append(p, n);
    if (!alive()) return false;
    return !p || n == 0 || insertBytes(pos, p, n);
}

bool DataBuffer::insertBytes(unsigned int pos, const void* p, unsigned int n) {
    if (contains(p)) {
        // The bytes would move away under the copy.
        DataBuffer own;
        // Makes the temporary copy wipe itself when the original would.
        own.m_secure = m_secure;
        return own.append(p, n) && insertBytes(pos, own.m_data, n);
    }
    if (n > m_capacity - m_size && !expandBuffer(n)) return fail();
    // The ranges may overlap, hence memmove. With 5 bytes, 3 more at position 2 move bytes 2 to 4
    // up to 5 to 7.
    memmove(m_data + pos + n, m_data + pos, m_size - pos);
    memcpy(m_data + pos, p, n);
    m_size += n;
    return true;
}

bool DataBuffer::prepForSbTake() {
    if (!alive()) return false;
    unsigned int end = m_size;
    while (end > 0 && m_data[end - 1] == 0) end--;
    if (end == m_size) return appendChar(0);
    // Leaves exactly one zero at the end: two letters and two zeros shrink to 3 bytes. Without a
    // trailing zero, one was appended above.
    cutTo(end + 1);
    return true;
}

bool DataBuffer::resize(unsigned int n) {
    if (!alive()) return false;
    if (n > m_size) return appendCharN(0, n - m_size);
    cutTo(n);
    return true;
}

unsigned int DataBuffer::shorten(unsigned int n) {
    cutTo(n < m_size ? m_size - n : 0);
    return m_size;
}

bool DataBuffer::removeChunk(int64_t start, int64_t n) {
    if (start < 0) return false;
    if (n <= 0 || start >= m_size) return true;
    const unsigned int from = static_cast<unsigned int>(start);
    // Compared in 64 bits before n is narrowed, so a huge n simply cuts off the rest.
    if (n >= m_size - from) {
        cutTo(from);
        return true;
    }
    const unsigned int count = static_cast<unsigned int>(n);
    memmove(m_data + from, m_data + from + count, m_size - from - count);
    m_size -= count;
    return true;
}

void DataBuffer::removeHead(unsigned int n) {
    if (!alive()) return;
    if (n >= m_size) {
        // Removing everything also resets m_incomplete.
        clear();
    } else {
        removeChunk(0, n);
    }
}

void DataBuffer::slideTailToFront(unsigned int n) {
    // An n of 0 changes nothing, rather than emptying the buffer. With 10 bytes, an n of 3 keeps
    // bytes 7 to 9.
    if (n == 0 || n >= m_size) return;
    memmove(m_data, m_data + m_size - n, n);
    m_size = n;
}
