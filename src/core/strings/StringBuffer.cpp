/*
 * Keeps a growable, zero-terminated text inline or in a heap block, and grows, replaces, splices
 * and cuts it. To grow, newBlock picks a size, its caller copies the text over, and moveTo gives
 * up the old storage and adopts the new. A block's address sits in the last bytes of m_inline, so
 * it must be read before that buffer is overwritten. After a removal in front, m_text lies behind
 * the block's start and m_capacity counts from m_text; heapSize adds the gap. While m_secure is
 * set, storage is wiped when it is left.
 */
#include "core/strings/StringBuffer.h"

#include <algorithm>
#include <new>

#include "core/base/MemoryWatch.h"
#include "core/base/Wipe.h"
#include "core/strings/chars/CStrings.h"

namespace {

constexpr unsigned int kMaxExtendSize = 500000;
// From here on a block trebles and then doubles, so that a text of any size costs a few copies.
constexpr unsigned int kLargeText = 1000000, kVeryLargeText = 8000000;
constexpr unsigned int kMaxCharRun = 0xC00000;

}  // namespace

StringBuffer::StringBuffer(const StringBuffer& other) : NonRefCountedObj(), m_text(m_inline) {
    m_inline[0] = 0;
    // Set before the append, so that storage left while the text grows is wiped already.
    m_secure = other.m_secure;
    append(other);
}

StringBuffer::~StringBuffer() {
    // A secure text is wiped even when it is inline; any other inline text needs no release.
    if (m_secure || heapSize()) releaseBuffer();
    m_validity = 0;
}

StringBuffer* StringBuffer::createNewSB() { return new (std::nothrow) StringBuffer(); }

StringBuffer* StringBuffer::createNewSB(const char* s) {
    StringBuffer* sb = createNewSB();
    if (sb && !sb->append(s)) {
        delete sb;
        return nullptr;
    }
    return sb;
}

StringBuffer* StringBuffer::createNewSB(const StringBuffer& other) {
    StringBuffer* sb = createNewSB();
    if (sb && !sb->appendMinSize(other)) {
        delete sb;
        return nullptr;
    }
    return sb;
}

StringBuffer* StringBuffer::createNewSB(unsigned int extendSize) {
    StringBuffer* sb = createNewSB();
    if (sb) sb->m_extendSize = extendSize;
    return sb;
}

StringBuffer* StringBuffer::createNewSB_exact(const char* p, unsigned int n) {
    // The u matters: a plain 0 would fit const char* as well, and the call would be ambiguous.
    // With a spare size of 0 the block gets n + 1 bytes; below 82 bytes the text stays inline and
    // gets none.
    StringBuffer* sb = createNewSB(0u);
    if (sb && !(sb->expectNumBytes(n) && sb->appendN(p, n))) {
        delete sb;
        return nullptr;
    }
    if (sb) sb->m_extendSize = kDefaultExtendSize;
    return sb;
}

void StringBuffer::deleteSb(StringBuffer* sb) { ZelvaneObject::deleteObject(sb); }

// ---- Clearing and storage ----

void StringBuffer::clear() {
    if (m_secure || m_text != m_inline) releaseBuffer();
    weakClear();
}

void StringBuffer::secureClear() {
    // The flag is raised for this one clear, so that releaseBuffer wipes the block and forgetBlock
    // the inline bytes.
    bool wasSecure = m_secure;
    m_secure = true;
    clear();
    m_secure = wasSecure;
}

// The wipe covers the whole block, with the bytes removed in front. The block has to go before
// forgetBlock runs, which may wipe its address in m_inline.
void StringBuffer::releaseBuffer() {
    if (m_text != m_inline) {
        if (m_secure) wipeMemory(blockStart(), heapSize());
        delete[] blockStart();
    }
    forgetBlock();
}

// Back to an empty text inside the object, whoever has the block now.
void StringBuffer::forgetBlock() {
    if (m_secure) wipeMemory(m_inline, kInlineSize);
    m_text = m_inline;
    m_inline[0] = 0;
    m_capacity = kInlineSize;
    m_length = 0;
}

char* StringBuffer::allocBuffer(unsigned int n) { return zvNewChar(n); }

// A block with room for n bytes after the text, and for some more where memory allows. Null when there is none.
char* StringBuffer::newBlock(size_t n, unsigned int& size) const {
    // The limit keeps length + n + 1 within 32 bits. For 81 bytes and one more, needed is 83, and
    // the default spare size of 202 makes the block 285.
    if (m_validity != kValid || n >= UINT32_MAX - m_length) return nullptr;
    auto needed = static_cast<unsigned int>(m_length + n + 1);
    uint64_t spare = m_extendSize;
    // A spare size of 0 asks for an exact fit and stays 0 at any length. Otherwise a text of
    // 2,000,000 bytes gets 4,000,000 to spare, and one of 9,000,000 gets 9,000,000.
    if (spare != 0 && m_length > kLargeText)
        spare = std::max<uint64_t>(spare, m_length < kVeryLargeText ? 2 * m_length : m_length);
    size = static_cast<unsigned int>(std::min<uint64_t>(needed + spare, UINT32_MAX));
    char* block = allocBuffer(size);
    if (block || size == needed) return block;
    size = needed;
    return allocBuffer(size);
}

// Leaves the old storage for a block that holds the text already.
void StringBuffer::moveTo(char* block, unsigned int size) {
    // The step from the inline buffer to a block keeps the spare size; later steps set it to half
    // the new block. Growing a full block of 285 by one byte gives 286 + 202 = 488, and 244 to
    // spare next time.
    bool grewBefore = m_text != m_inline;
    unsigned int length = m_length;
    releaseBuffer();
    adoptBlock(block, size);
    m_length = length;
    if (grewBefore && m_extendSize < kMaxExtendSize) m_extendSize = std::min(size / 2, kMaxExtendSize);
}

bool StringBuffer::expectNumBytes(unsigned int n) {
    if (hasRoom(n)) return true;
    unsigned int size = 0;
    char* block = newBlock(n, size);
    // Failure here doesn't mark the text incomplete, since nothing of it is lost; makeRoom adds
    // the mark for appends.
    if (!MemoryWatch::noted(block)) return false;
    memcpy(block, m_text, m_length + 1);
    moveTo(block, size);
    return true;
}

bool StringBuffer::fail() {
    m_incomplete = true;
    MemoryWatch::noteLoss();
    return false;
}

// For an append.
bool StringBuffer::makeRoom(unsigned int n) { return expectNumBytes(n) || fail(); }

// The bytes may lie in the block that the text leaves: they are copied before it goes.
bool StringBuffer::appendGrowing(const char* p, size_t n) {
    unsigned int size = 0;
    char* block = newBlock(n, size);
    if (!block) return fail();
    memcpy(block, m_text, m_length);
    memcpy(block + m_length, p, n);
    moveTo(block, size);
    m_length += static_cast<unsigned int>(n);
    m_text[m_length] = 0;
    return true;
}

void StringBuffer::minimizeMemoryUsage() {
    if (m_text == m_inline) return;
    unsigned int length = m_length;
    if (length < kInlineSize) {
        // The text copied into m_inline may run over the block's address at its end, so address
        // and size are read first.
        char* const old = blockStart();
        const unsigned int size = heapSize();
        memcpy(m_inline, m_text, length + 1);
        if (m_secure) wipeMemory(old, size);
        delete[] old;
        m_text = m_inline;
        m_capacity = kInlineSize;
        return;
    }
    // For a text of 1000 bytes, a block of 1256 stays, while one of 1257 gives way to one of 1001.
    if (heapSize() - length <= 256) return;
    char* block = allocBuffer(length + 1);
    if (!block) return;
    memcpy(block, m_text, length + 1);
    // moveTo takes any change of block for growth and would alter the spare size.
    unsigned int extendSize = m_extendSize;
    moveTo(block, length + 1);
    m_extendSize = extendSize;
}

void StringBuffer::takeSb(StringBuffer& other) {
    if (&other == this) return;
    // The old text goes by this string's own m_secure; that flag doesn't travel with the text.
    clear();
    const bool isInline = other.m_text == other.m_inline;
    if (isInline) {
        memcpy(m_inline, other.m_inline, other.m_length + 1);
    } else {
        // adoptBlock sets the text to the block's start. The next two lines correct that, as the
        // other's text may begin further behind.
        adoptBlock(other.blockStart(), other.heapSize());
        m_text = other.m_text;
        m_capacity = other.m_capacity;
    }
    m_length = other.m_length;
    m_extendSize = other.m_extendSize;
    m_incomplete = other.m_incomplete;
    // The other must let go of a block that has a new owner, or both would delete it. An inline
    // text was copied, and its original is wiped only if secure.
    if (!isInline || other.m_secure) other.forgetBlock();
    other.weakClear();
}

char* StringBuffer::extractString(unsigned int* outLen) {
    unsigned int length = 0;
    unsigned int capacity = 0;
    char* text = extractString2(length, capacity);
    if (text && outLen) *outLen = length;
    return text;
}

char* StringBuffer::extractString2(unsigned int& outLen, unsigned int& outCapacity) {
    bool isInline = m_text == m_inline;
    // The caller hands the result to delete[], so the text has to begin where its block does.
    if (!isInline) moveToFront();
    char* text = isInline ? createCopy() : m_text;
    if (!text) return nullptr;
    outLen = m_length;
    outCapacity = isInline ? m_length + 1 : m_capacity;
    // releaseBuffer would delete the block that is being handed out.
    forgetBlock();
    m_extendSize = kDefaultExtendSize;
    return text;
}

// ---- Reading ----

char* StringBuffer::createCopy() const {
    char* copy = allocBuffer(m_length + 1);
    if (copy) memcpy(copy, m_text, m_length + 1);
    return copy;
}

char* StringBuffer::copyString(unsigned int* outLen) const {
    char* copy = createCopy();
    if (copy && outLen) *outLen = m_length;
    return copy;
}

unsigned int StringBuffer::copyToBuffer(char* dst, unsigned int size) const {
    if (!dst || size == 0) return 0;
    // Stops at the first zero byte or at size - 1: "abcdef" with a size of 4 gives "abc" and the
    // result 3.
    size_t n = strnlen(m_text, std::min(m_length, size - 1));
    memcpy(dst, m_text, n);
    dst[n] = 0;
    return static_cast<unsigned int>(n);
}

bool StringBuffer::prepareRewrite(StringBuffer& out, uint64_t length) const {
    out.m_secure = m_secure;
    out.m_extendSize = 0;
    // The 64-bit length is tested before the cast, which would cut 4,294,967,301 to 5.
    bool ok = length < UINT32_MAX && out.expectNumBytes(static_cast<unsigned int>(length));
    out.m_extendSize = kDefaultExtendSize;
    return ok;
}

// ---- Setting and appending ----

bool StringBuffer::setString(const char* s) { return s ? replaceText(s, strlen(s)) : replaceText("", 0); }

bool StringBuffer::setString(const StringBuffer& other) {
    return &other == this || replaceText(other.m_text, other.m_length);
}

// The bytes may lie in the text that they replace.
bool StringBuffer::replaceText(const char* p, size_t n) {
    unsigned int length = m_length;
    // With the length at 0, hasRoom measures the whole capacity, and appendGrowing carries over
    // nothing of the old text. The old bytes stay untouched until the new ones are placed, so on
    // failure setting the length back restores the text.
    m_length = 0;
    m_extendSize = kDefaultExtendSize;
    m_incomplete = false;
    if (hasRoom(n)) {
        memmove(m_text, p, n);
        m_length = static_cast<unsigned int>(n);
        m_text[n] = 0;
    } else if (!appendGrowing(p, n)) {
        m_length = length;
        return false;
    }
    dropTrailingNulls();
    return true;
}

bool StringBuffer::setInNewSize(const char* p, unsigned int n) {
    // A source within this text could be lost with the old storage, so it goes into a copy first,
    // whose storage then moves here.
    if (isOwnText(p)) {
        StringBuffer copy;
        copy.m_secure = true;
        if (!copy.appendBytes(p, n)) return false;
        takeSb(copy);
        return true;
    }
    weakClear();
    m_extendSize = 0;
    const bool isRoomy = hasRoom(n) || makeRoom(n);
    m_extendSize = kDefaultExtendSize;
    if (!isRoomy || (n && !appendBytes(p, n))) return false;
    // A block that was there before may be much too large. With n = 0 it is given up for the
    // inline buffer.
    if (heapSize() > n) minimizeMemoryUsage();
    return true;
}

StringBuffer& StringBuffer::operator=(const StringBuffer& other) {
    if (&other == this) return *this;
    // The string keeps its own m_secure, whereas the copy constructor takes the other's.
    clear();
    append(other);
    return *this;
}

bool StringBuffer::append(const StringBuffer& other) {
    if (!other.isAlive() || &other == this) return false;
    return appendN(other.m_text, other.m_length);
}

bool StringBuffer::appendMinSize(const char* s) {
    unsigned int extendSize = m_extendSize;
    m_extendSize = 0;
    bool ok = append(s);
    m_extendSize = extendSize;
    return ok;
}

bool StringBuffer::appendMinSize(const StringBuffer& other) {
    unsigned int extendSize = m_extendSize;
    m_extendSize = 0;
    bool ok = append(other);
    m_extendSize = extendSize;
    return ok;
}

bool StringBuffer::appendCharN(char c, unsigned int n) {
    if (n == 0 || n > kMaxCharRun) return true;
    if (!makeRoom(n)) return false;
    memset(m_text + m_length, c, n);
    m_length += n;
    m_text[m_length] = 0;
    return true;
}

void StringBuffer::dropTrailingNulls() {
    while (m_length && m_text[m_length - 1] == 0) --m_length;
}

bool StringBuffer::prepend(const char* s) { return !s || !*s || splice(0, 0, s, strlen(s)); }

bool StringBuffer::insertCharAt(char c, unsigned int pos) { return splice(pos, 0, &c, 1); }

bool StringBuffer::insertAt(const StringBuffer& other, unsigned int pos) {
    return other.m_length == 0 || splice(pos, 0, other.m_text, other.m_length);
}

bool StringBuffer::splice(unsigned int pos, unsigned int count, const char* p, size_t n) {
    // At or behind the end this is an append, and count plays no part. Elsewhere count must not
    // reach past the end, or the size of the memmove below wraps.
    if (pos >= m_length) return n == 0 || appendBytes(p, n);
    // Moving the tail could shift the source itself, so the call is repeated with a copy.
    if (n != 0 && isOwnText(p)) {
        StringBuffer copy;
        copy.m_secure = m_secure;
        return copy.appendBytes(p, n) && splice(pos, count, copy.m_text, n);
    }
    if (n > count) {
        size_t more = n - count;
        if (more > UINT32_MAX || !expectNumBytes(static_cast<unsigned int>(more))) return false;
    }
    // Replacing 2 bytes at 1 of "abcdef" by "XYZ" moves "def" and its zero byte from 3 to 4, which
    // gives "aXYZdef" and a length of 6 + 3 - 2 = 7. When n is below count, the unsigned sum wraps
    // to the right length.
    if (n != count) memmove(m_text + pos + n, m_text + pos + count, m_length - pos - count + 1);
    if (n != 0) memcpy(m_text + pos, p, n);
    m_length += static_cast<unsigned int>(n) - count;
    return true;
}

// ---- Removing ----

void StringBuffer::shorten(unsigned int n) { rollback(n < m_length ? m_length - n : 0); }

void StringBuffer::rollback(unsigned int length) {
    if (length >= m_length) return;
    m_length = length;
    m_text[length] = 0;
}

void StringBuffer::removeChunk(unsigned int start, unsigned int n) {
    // A range that reaches past the end isn't cut to fit: nothing is removed.
    if (start >= m_length || n > m_length - start) return;
    m_length -= n;
    if (start != 0 || m_text == m_inline) {
        memmove(m_text + start, m_text + start + n, m_length - start + 1);
        return;
    }
    // In front, the text moves only when it leaves more room there than it takes itself.
    m_text += n;
    // Capacity shrinks by what m_text skips, so heapSize stays the same. A text of 1000 bytes that
    // loses 100 at a time stays put until 600 are gone; then the remaining 400 move.
    m_capacity -= n;
    if (removedInFront() > m_length) moveToFront();
}

void StringBuffer::moveToFront() {
    const unsigned int removed = removedInFront();
    if (removed == 0) return;
    memmove(blockStart(), m_text, m_length + 1);
    m_text -= removed;
    m_capacity += removed;
}
