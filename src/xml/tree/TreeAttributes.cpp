/*
 * Keeps an element's attributes as packed items of varying size in one block, and gives TreeNode
 * the calls to add, replace, remove, copy and read them. addAttribute2 and updateAttribute2 settle
 * the flags, clean the name and go through replaceAttribute to addAttribute, which gets its room
 * from appendAttribute and writes both texts there. Pointers handed out lead into the block, so
 * they hold only until the attributes change.
 */
#include "xml/tree/TreeAttributes.h"

#include <cstdlib>
#include <cstring>
#include <new>

#include "core/base/MemoryWatch.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/StringBuffer.h"
#include "xml/tree/TreeNode.h"
#include "xml/XmlText.h"

using Item = TreeAttributes::Item;

bool Item::isNamed(const char* text, size_t size) const { return nameSize == size && memcmp(name(), text, size) == 0; }

const Item* TreeAttributes::find(const char* name, size_t size) const {
    for (const Item* item = begin(); item != end(); item = item->next()) {
        if (item->isNamed(name, size)) return item;
    }
    return nullptr;
}

// Goes on from the item asked for last, so a loop over the numbers takes one step each. With items
// of 16 and 20 bytes, at(1) leaves offset 16 behind, and at(2) makes one step to offset 36. That
// place is written although the method is const, so threads that share a node have to take turns
// here too.
const Item* TreeAttributes::at(int i) const {
    if (i < 0 || static_cast<uint32_t>(i) >= count) return nullptr;
    auto number = static_cast<uint32_t>(i);
    if (number < lastNumber) lastNumber = lastOffset = 0;
    const char* first = reinterpret_cast<const char*>(begin());
    auto* item = reinterpret_cast<const Item*>(first + lastOffset);
    for (; lastNumber < number; ++lastNumber) item = item->next();
    lastOffset = static_cast<uint32_t>(reinterpret_cast<const char*>(item) - first);
    return item;
}

void TreeAttributes::setEnd(const void* newEnd) {
    used = static_cast<uint32_t>(static_cast<const char*>(newEnd) - reinterpret_cast<const char*>(begin()));
    // After a removal the remembered offset may lie within an item or behind the end.
    lastNumber = lastOffset = 0;
}

// Closes the gaps in one pass: each item that stays moves down to `to`, which keeps the order. The
// name must lie outside the block, since the moves would change it while it is still compared.
bool TreeAttributes::remove(const char* name, size_t size) {
    const Item* found = find(name, size);
    if (!found) return false;
    char* to = reinterpret_cast<char*>(const_cast<Item*>(found));
    const char* last = reinterpret_cast<const char*>(end());
    for (const Item* item = found; reinterpret_cast<const char*>(item) != last;) {
        // Size and successor are read first, since the move below may overwrite this item's own
        // header.
        size_t itemSize = item->size();
        const Item* next = item->next();
        if (item->isNamed(name, size)) {
            --count;
        } else {
            memmove(to, item, itemSize);
            to += itemSize;
        }
        item = next;
    }
    setEnd(to);
    return true;
}

void TreeAttributes::lowercaseNames() {
    for (Item* item = begin(); item != end(); item = item->next()) {
        xmlToLower(const_cast<char*>(item->name()), item->nameSize);
    }
}

// ---- Adding ----

// Makes room for one more in a block of the node's own.
Item* TreeNode::appendAttribute(size_t nameSize, size_t valueSize) {
    // A node without attributes gets this much to spare; a block that grows gets as much as was in
    // use. With items of 16 bytes the first block has 80 and takes five; the sixth needs 96 and
    // gets 96 + 80 = 176.
    constexpr size_t kSpare = 64;
    size_t used = m_attributes ? m_attributes->used : 0;
    size_t needed = used + TreeAttributes::itemSize(nameSize, valueSize);
    // Up to this limit, needed and used together still fit in the 32 bits of capacity.
    if (needed > UINT32_MAX / 2) return nullptr;
    if (!m_attributes || m_attributes->capacity < needed) {
        size_t capacity = needed + (m_attributes ? used : kSpare);
        void* block = malloc(sizeof(TreeAttributes) + capacity);
        if (!MemoryWatch::noted(block)) return nullptr;
        uint32_t count = m_attributes ? m_attributes->count : 0;
        if (used) memcpy(static_cast<TreeAttributes*>(block) + 1, m_attributes->begin(), used);
        if (m_flags & kOwnsAttributes) free(m_attributes);
        m_attributes =
            new (block) TreeAttributes{static_cast<uint32_t>(capacity), static_cast<uint32_t>(used), count, 0, 0};
        m_flags |= kOwnsAttributes;
        // The node now has memory outside the chunks. Freeing the chunks alone would miss it, so
        // the nodes have to be released one by one.
        info()->forgetChunks();
    }
    // The item counts from here on with its texts unwritten, so the caller has to fill in both,
    // with their zero bytes, at once.
    Item* item = m_attributes->end();
    item->nameSize = static_cast<uint32_t>(nameSize);
    item->valueSize = static_cast<uint32_t>(valueSize);
    m_attributes->used = static_cast<uint32_t>(needed);
    ++m_attributes->count;
    return item;
}

bool TreeNode::addAttribute(const StringBuffer& name, const char* value, size_t valueSize) {
    valueSize = value ? strnlen(value, valueSize) : 0;
    StringBuffer copy;
    // A value out of this very block would be shifted by remove, or freed when the block grows, so
    // it is copied first.
    if (m_attributes && valueSize && m_attributes->holds(value)) {
        if (!copy.appendN(value, static_cast<unsigned int>(valueSize))) return false;
        value = copy.getString();
    }
    if ((m_flags & kNoDuplicates) && m_attributes) m_attributes->remove(name.getString(), name.getSize());
    Item* item = appendAttribute(name.getSize(), valueSize);
    if (!item) return false;
    char* text = const_cast<char*>(item->name());
    memcpy(text, name.getString(), name.getSize() + 1);
    text = const_cast<char*>(item->value());
    if (valueSize) memcpy(text, value, valueSize);
    text[valueSize] = 0;
    return true;
}

// Writes straight into the free room of `out`. A null name succeeds and adds nothing, and
// replaceAttribute then takes the empty name as nothing to do; false means that there was no room.
bool TreeNode::cleanAttributeName(const char* name, size_t size, StringBuffer& out) const {
    char* to = name ? out.getAppendPtr(static_cast<unsigned int>(size)) : nullptr;
    if (!to) return !name;
    size_t cleanSize = static_cast<size_t>(cleanXmlName(name, strnlen(name, size), to) - to);
    if (m_flags & kLowercaseNames) xmlToLower(to, cleanSize);
    out.addToSize(static_cast<unsigned int>(cleanSize));
    return true;
}

// For some names replaceXmlName gives another one to store. That one is used unless an attribute
// already stands under the cleaned name, which is then replaced instead. Either way all attributes
// of the chosen name give way to a single new one at the end, even when duplicates are allowed.
bool TreeNode::addAttribute2(const char* name, unsigned int nameSize, const char* value, unsigned int size,
                             bool noDuplicates, bool lowercaseNames) {
    setAttributeFlags(noDuplicates, lowercaseNames);
    StringBuffer cleaned, asWritten;
    if (!cleanAttributeName(name, nameSize, cleaned)) return false;
    const bool isRenamed = replaceXmlName(cleaned.getString(), asWritten) &&
                           !(m_attributes && m_attributes->find(cleaned.getString(), cleaned.getSize()));
    return !asWritten.isIncomplete() && replaceAttribute(isRenamed ? asWritten : cleaned, value, size);
}

bool TreeNode::addAttributeSb(const StringBuffer& name, const char* value, unsigned int size, bool noDuplicates,
                              bool lowercaseNames) {
    return addAttribute2(name.getString(), name.getSize(), value, size, noDuplicates, lowercaseNames);
}

bool TreeNode::updateAttribute2(const char* name, unsigned int nameSize, const char* value, unsigned int size,
                                bool noDuplicates, bool lowercaseNames) {
    setAttributeFlags(noDuplicates, lowercaseNames);
    StringBuffer cleaned;
    return cleanAttributeName(name, nameSize, cleaned) && replaceAttribute(cleaned, value, size);
}

// An empty name counts as a success and changes nothing.
bool TreeNode::replaceAttribute(const StringBuffer& name, const char* value, unsigned int size) {
    if (name.getSize() == 0) return true;
    StringBuffer copy;
    if (m_attributes) {
        if (value && m_attributes->holds(value)) {
            if (!copy.appendN(value, size)) return false;
            value = copy.getString();
        }
        m_attributes->remove(name.getString(), name.getSize());
    }
    return addAttribute(name, value, size);
}

// The first attribute settles the flags. While there is a block, even one that removeAttribute has
// emptied, later calls change nothing.
void TreeNode::setAttributeFlags(bool noDuplicates, bool lowercaseNames) {
    if (m_attributes) return;
    m_flags &= static_cast<uint8_t>(~(kNoDuplicates | kLowercaseNames));
    if (noDuplicates) m_flags |= kNoDuplicates;
    if (lowercaseNames) m_flags |= kLowercaseNames;
}

bool TreeNode::copyAttributes(const TreeNode& other) {
    // The old attributes go first, so a node copied onto itself would lose its own.
    if (&other == this) return true;
    removeAllAttributes();
    // With both flags off, repeated names and their case come over as they are.
    setAttributeFlags(false, false);
    if (!other.m_attributes) return true;
    for (const Item* item = other.m_attributes->begin(); item != other.m_attributes->end(); item = item->next()) {
        if (!addAttribute(item->name(), item->value(), item->valueSize)) return false;
    }
    return true;
}

// ---- Removing ----

bool TreeNode::removeAttribute(const char* name) {
    return name && m_attributes && m_attributes->remove(name, strlen(name));
}

void TreeNode::removeAllAttributes() {
    if (m_flags & kOwnsAttributes) free(m_attributes);
    m_attributes = nullptr;
    m_flags &= static_cast<uint8_t>(~kOwnsAttributes);
}

// ---- Reading ----

int TreeNode::getNumAttributes() const { return m_attributes ? static_cast<int>(m_attributes->count) : 0; }

// The first one of that name; when there is none, of the name that it was added with.
const Item* TreeNode::findAttribute(const char* name) const {
    if (!name || !m_attributes) return nullptr;
    const Item* const item = m_attributes->find(name, strlen(name));
    StringBuffer asWritten;
    return item || !replaceXmlName(name, asWritten) ? item
                                                    : m_attributes->find(asWritten.getString(), asWritten.getSize());
}

const char* TreeNode::attributeValue(const char* name) const {
    const Item* const item = findAttribute(name);
    return item ? item->value() : nullptr;
}

bool TreeNode::hasAttribute(const char* name) const { return attributeValue(name) != nullptr; }

bool TreeNode::hasAttributeWithValue(const char* name, const char* value) const {
    // Its name is the one to compare by, since it may differ from the one asked for.
    const Item* const first = findAttribute(name);
    for (const Item* item = first; item && item != m_attributes->end(); item = item->next()) {
        if (item->isNamed(first->name(), first->nameSize) && strcmp(item->value(), value ? value : "") == 0)
            return true;
    }
    return false;
}

// "*:id" fits "id" as well as "a:id"; without the star the whole name has to agree. The prefix
// ends at the first colon, so "a:b:id" is compared as "b:id". A value that doesn't match leaves
// the search running, as the name may come again.
bool TreeNode::hasMatchingAttribute(const char* name, bool caseSensitive, const char* pattern) const {
    if (!name || !*name || !m_attributes) return false;
    bool anyPrefix = name[0] == '*' && name[1] == ':';
    if (anyPrefix) name += 2;
    for (const Item* item = m_attributes->begin(); item != m_attributes->end(); item = item->next()) {
        const char* colon = anyPrefix ? strchr(item->name(), ':') : nullptr;
        const char* found = colon ? colon + 1 : item->name();
        if ((caseSensitive ? strcmp(found, name) : zvStrICmp(found, name)) != 0) continue;
        if (wildcardMatch(item->value(), pattern ? pattern : "", true)) return true;
    }
    return false;
}

static bool replaceText(StringBuffer& out, const char* text, uint32_t size) {
    out.weakClear();
    return out.appendN(text, size);
}

bool TreeNode::getAttributeName(int i, StringBuffer& out) const {
    const Item* item = m_attributes ? m_attributes->at(i) : nullptr;
    return replaceText(out, item ? item->name() : "", item ? item->nameSize : 0) && item;
}

bool TreeNode::getAttributeValue(int i, StringBuffer& out) const {
    const Item* item = m_attributes ? m_attributes->at(i) : nullptr;
    return replaceText(out, item ? item->value() : "", item ? item->valueSize : 0) && item;
}

bool TreeNode::getAttributeValue(const char* name, StringBuffer& out) const {
    // Looked up before `out` is cleared, so the name may be the text of `out` itself.
    const char* value = attributeValue(name);
    out.weakClear();
    return value && out.append(value);
}

// The second call finds the item where the first one left it, without a step. For a number out of
// range `value` keeps its old text.
bool TreeNode::getAttributePair(int i, StringBuffer& name, StringBuffer& value) const {
    return getAttributeName(i, name) && getAttributeValue(i, value);
}
