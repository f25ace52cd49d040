/*
 * Stores a node's text and gives it back raw or decoded. The text is kept escaped, or plain when
 * the node is CDATA, and lies either in a block of the node's own, marked by kOwnsContent, or in
 * memory that the node must not free. New texts go through storeContent, which decides between
 * writing in place and a new block. Comparisons bring the wanted text into the stored form instead
 * of decoding the content.
 */
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "core/base/MemoryWatch.h"
#include "core/base/Wipe.h"
#include "core/buffers/DataBuffer.h"
#include "core/codings/ContentCoding.h"
#include "core/strings/chars/CStrings.h"
#include "xml/tree/TreeNode.h"
#include "xml/XmlText.h"

// A block of its own begins with its capacity; what the parser stored has room for just that text.

static uint32_t capacityOf(const char* ownContent) {
    uint32_t capacity;
    // The capacity lies just before the text, so this holds only for blocks from newContent;
    // before the parser's text it would read foreign bytes.
    memcpy(&capacity, ownContent - sizeof capacity, sizeof capacity);
    return capacity;
}

static char* newContent(uint64_t capacity) {
    // The capacity has to fit into 32 bits. It doesn't count the closing zero, for which malloc
    // gets one byte more.
    if (capacity >= UINT32_MAX) return nullptr;
    void* block = malloc(sizeof(uint32_t) + capacity + 1);
    if (!MemoryWatch::noted(block)) return nullptr;
    auto stored = static_cast<uint32_t>(capacity);
    memcpy(block, &stored, sizeof stored);
    return static_cast<char*>(block) + sizeof stored;
}

// For the parser's text the room is its present size, so it shrinks when a shorter text is written
// over it.
size_t TreeNode::contentCapacity() const { return m_flags & kOwnsContent ? capacityOf(m_content) : m_contentSize; }

void TreeNode::dropContent() {
    if (m_flags & kOwnsContent) free(m_content - sizeof(uint32_t));
    m_flags &= static_cast<uint8_t>(~kOwnsContent);
    m_content = nullptr;
    m_contentSize = 0;
}

// The text may lie in the content that it replaces or extends.
bool TreeNode::storeContent(const char* text, size_t size, bool append, bool escape) {
    size_t kept = append ? m_contentSize : 0;
    // Counted in 64 bits, so that a size past 32 bits is refused by newContent instead of wrapping
    // to a small one.
    uint64_t needed = kept + static_cast<uint64_t>(escape ? xmlEscapedSize(text, size) : size);
    bool isOwnText = m_content && text >= m_content && text <= m_content + m_contentSize;
    char* to = m_content;
    // Text from the node's own content goes to a new block, since writing in place could overwrite
    // what is still to be read.
    if (!to || isOwnText || needed > contentCapacity()) {
        // An append doubles the room, so that repeated appends seldom copy: 100 bytes plus 20 need
        // 120 and get a capacity of 240. Near the 32-bit limit the spare part is cut down.
        uint64_t spare = kept ? std::min(needed, UINT32_MAX - 1 - std::min<uint64_t>(needed, UINT32_MAX - 1)) : 0;
        to = newContent(needed + spare);
        if (!to) return false;
        if (kept) memcpy(to, m_content, kept);
    }
    if (escape) {
        xmlEscape(text, size, to + kept);
    } else if (size) {
        memcpy(to + kept, text, size);
    }
    if (to != m_content) {
        // The old block is freed only now, as the text may have been read from it.
        dropContent();
        m_content = to;
        m_flags |= kOwnsContent;
        info()->forgetChunks();
    }
    m_contentSize = static_cast<uint32_t>(needed);
    m_content[needed] = 0;
    return true;
}

// ---- Writing ----

bool TreeNode::setTnContentUtf8(const char* text) { return setTnContentN(text, zvStrLen(text)); }

bool TreeNode::setTnContentN(const char* text, unsigned int size) {
    if (text) return storeContent(text, size, false, !getCdata());
    // Null empties the content but keeps its memory for later texts.
    m_contentSize = 0;
    if (m_content) m_content[0] = 0;
    return true;
}

// No document can hold a zero byte, but some texts end with one.
bool TreeNode::setTnContentUtf8Data(const DataBuffer& text) {
    auto* bytes = reinterpret_cast<const char*>(text.getData2());
    unsigned int size = text.getSize();
    while (size && bytes[size - 1] == 0) --size;
    return !(size && memchr(bytes, 0, size)) && setTnContentN(bytes, size);
}

bool TreeNode::appendTnContent(const char* text) { return appendTnContentN(text, zvStrLen(text)); }

bool TreeNode::appendTnContentN(const char* text, unsigned int size) {
    return !text || size == 0 || storeContent(text, size, true, !getCdata());
}

bool TreeNode::ensureContentObj() { return m_content || storeContent("", 0, false, false); }

bool TreeNode::cloneContent(const TreeNode& other) {
    if (&other == this) return true;
    if (!other.m_content) {
        dropContent();
    } else if (!storeContent(other.m_content, other.m_contentSize, false, false)) {
        return false;
    }
    // The raw bytes were taken over, so the CDATA flag that tells how to read them has to come
    // along; the other flags stay the node's own.
    m_flags = static_cast<uint8_t>((m_flags & ~kCdata) | (other.m_flags & kCdata));
    return true;
}

// Numeric references are decoded, too: within CDATA they would be plain text.
bool TreeNode::setCdata(bool on) {
    if (on == getCdata()) return true;
    if (m_contentSize && !on && !storeContent(m_content, m_contentSize, false, true)) return false;
    if (m_contentSize && on) {
        // Decoding doesn't make a text longer, so it can write over its own source.
        char* end = xmlDecode(m_content, m_contentSize, XmlReferences::kAll, m_content);
        *end = 0;
        m_contentSize = static_cast<uint32_t>(end - m_content);
    }
    // Turned only after the text was converted, so a failure above leaves text and flag in
    // agreement.
    m_flags ^= kCdata;
    return true;
}

bool TreeNode::transferTnContent_sc(StringBuffer& out) {
    if (!copyExactContent(out)) return false;
    // The whole capacity is wiped, as bytes of a longer earlier text may lie behind the present
    // one.
    if (m_content) wipeMemory(m_content, std::max<size_t>(contentCapacity(), m_contentSize));
    dropContent();
    return true;
}

// ---- Reading ----

bool TreeNode::copyExactContent(StringBuffer& out) const { return out.appendN(m_content, m_contentSize); }

bool TreeNode::copyDecodeContent(StringBuffer& out) const {
    if (getCdata() || !m_contentSize) return copyExactContent(out);
    // The raw size is room enough, since a reference is no shorter than what it stands for;
    // addToSize then adds just what was written.
    char* to = out.getAppendPtr(m_contentSize);
    if (!to) return false;
    char* end = xmlDecode(m_content, m_contentSize, XmlReferences::kAll, to);
    out.addToSize(static_cast<unsigned int>(end - to));
    return true;
}

int TreeNode::getContentIntValue() const { return zvIntValue(getContentPtr()); }

bool TreeNode::contentIsBase64() const {
    StringBuffer text;
    return m_content && copyDecodeContent(text) && text.isBase64();
}

// Its line ends may have references.
bool TreeNode::decodeContentBase64(DataBuffer& out) const {
    if (contentIsPlain()) return ContentCoding::decodeBase64ToDb(getContentPtr(), m_contentSize, out);
    StringBuffer text;
    text.setSecureBuf(out.m_secure);
    return copyDecodeContent(text) && ContentCoding::decodeBase64ToDb(text.getString(), text.getSize(), out);
}

// The text as it would be stored here: in place, or in `escaped`.
const char* TreeNode::asStored(const char* text, StringBuffer& escaped) const {
    // Outside CDATA the wanted text "a & b" becomes "a &amp; b" and is compared with the stored
    // bytes. Null counts as an empty text, whereas a null result means that there was no room for
    // the escaped one.
    if (!text || getCdata() || !zvContainsXmlEnt3(text)) return text ? text : "";
    size_t size = strlen(text);
    size_t escapedSize = xmlEscapedSize(text, size);
    char* to = escapedSize < UINT32_MAX ? escaped.getAppendPtr(static_cast<unsigned int>(escapedSize)) : nullptr;
    if (!to) return nullptr;
    xmlEscape(text, size, to);
    escaped.addToSize(static_cast<unsigned int>(escapedSize));
    return escaped.getString();
}

bool TreeNode::contentEquals(const char* text, bool caseSensitive) const {
    StringBuffer escaped;
    const char* stored = asStored(text, escaped);
    return stored && (caseSensitive ? strcmp(getContentPtr(), stored) : zvStrICmp(getContentPtr(), stored)) == 0;
}

bool TreeNode::contentMatches(const char* pattern, bool caseSensitive) const {
    if (!m_content) return false;
    StringBuffer escaped;
    const char* stored = asStored(pattern, escaped);
    return stored && wildcardMatch(m_content, stored, caseSensitive);
}

// Gives the node its own copies of content, attributes and tag. If one copy fails, those already
// made stay, and the flags still tell which memory is the node's.
bool TreeNode::ownTexts() {
    if (m_content && !(m_flags & kOwnsContent)) {
        char* content = newContent(m_contentSize);
        if (!content) return false;
        memcpy(content, m_content, m_contentSize + 1);
        m_content = content;
        m_flags |= kOwnsContent;
    }
    if (m_attributes && !(m_flags & kOwnsAttributes)) {
        size_t size = sizeof(TreeAttributes) + m_attributes->used;
        void* attributes = malloc(size);
        if (!MemoryWatch::noted(attributes)) return false;
        memcpy(attributes, m_attributes, size);
        m_attributes = static_cast<TreeAttributes*>(attributes);
        // The copy has just the used bytes; the old capacity could promise room past its end.
        m_attributes->capacity = m_attributes->used;
        m_flags |= kOwnsAttributes;
    }
    info()->forgetChunks();
    return (m_flags & kOwnsTag) || setTag(m_tag, tagSize());
}
