/*
 * Keeps bindings on one stack for each kind, while each Prefix holds the number of its binding in
 * force, so that a lookup needs no search through the stacks. openElement() notes the sizes of the
 * stacks, bind() adds on top, and closeElement() takes off what lies above the noted sizes. The
 * prefixes are found through a hash table with linear probing and live until the destructor frees
 * them.
 */
#include "xml/text/XmlNamespaces.h"

#include <cstdlib>
#include <initializer_list>
#include <new>

#include "core/containers/KeyedHash.h"
#include "xml/GrowArray.h"

XmlNamespaces::~XmlNamespaces() {
    for (size_t i = 0; i < m_tableSize; ++i) free(m_table[i]);
    free(m_table);
    free(m_elements);
    for (Stack& stack : m_stacks) free(stack.items);
}

// ---- Prefixes ----

XmlNamespaces::Prefix* XmlNamespaces::prefix(const XmlSlice& name) {
    // The empty slots that this guarantees are what ends the probing below. With 32 slots and 16
    // prefixes, the next call makes it 128.
    if (2 * m_numPrefixes >= m_tableSize && !resizeTable()) return nullptr;
    auto hash = static_cast<uint32_t>(zvKeyedHash(name.begin, name.size()));
    size_t slot = hash & (m_tableSize - 1);
    while (m_table[slot] && !(m_table[slot]->hash == hash && m_table[slot]->name.equals(name))) {
        slot = (slot + 1) & (m_tableSize - 1);
    }
    if (m_table[slot]) return m_table[slot];

    // One block holds the Prefix and its name. It stays in place when the table grows, which the
    // bindings rely on, as they keep its address.
    void* memory = malloc(sizeof(Prefix) + name.size());
    if (!memory) return nullptr;
    char* text = static_cast<char*>(memory) + sizeof(Prefix);
    memcpy(text, name.begin, name.size());
    m_table[slot] = new (memory) Prefix{{text, text + name.size()}, false, 0, hash, {-1, -1, -1}};
    ++m_numPrefixes;
    return m_table[slot];
}

bool XmlNamespaces::resizeTable() {
    size_t size = m_tableSize ? 4 * m_tableSize : 32;
    auto** table = static_cast<Prefix**>(calloc(size, sizeof(Prefix*)));
    if (!table) return false;
    for (size_t i = 0; i < m_tableSize; ++i) {
        if (!m_table[i]) continue;
        size_t slot = m_table[i]->hash & (size - 1);
        while (table[slot]) slot = (slot + 1) & (size - 1);
        table[slot] = m_table[i];
    }
    free(m_table);
    m_table = table;
    m_tableSize = size;
    return true;
}

// ---- Bindings ----

bool XmlNamespaces::openElement() {
    if (!growArray(m_elements, m_numElements, m_elementCapacity)) return false;
    Element& element = m_elements[m_numElements++];
    for (Kind kind : {kDeclared, kWritten, kXmlAttribute})
        element.sizes[kind] = static_cast<uint32_t>(m_stacks[kind].size);
    return true;
}

void XmlNamespaces::closeElement() {
    const Element& element = m_elements[--m_numElements];
    // From the top down, since each binding brings back the one before it: a prefix bound as
    // number 2 and again as 5 goes from 5 back to 2.
    for (Kind kind : {kDeclared, kWritten, kXmlAttribute}) {
        while (m_stacks[kind].size > element.sizes[kind]) unbind(kind);
    }
}

bool XmlNamespaces::bind(Kind kind, Prefix& prefix, const XmlSlice& uri) {
    Stack& stack = m_stacks[kind];
    if (!growArray(stack.items, stack.size, stack.capacity)) return false;
    stack.items[stack.size] = {&prefix, prefix.binding[kind], uri};
    prefix.binding[kind] = static_cast<int>(stack.size++);
    return true;
}

void XmlNamespaces::unbind(Kind kind) {
    const Binding& last = m_stacks[kind].items[--m_stacks[kind].size];
    last.prefix->binding[kind] = last.previous;
}

const XmlSlice* XmlNamespaces::uri(Kind kind, const Prefix& prefix) const {
    int number = prefix.binding[kind];
    return number < 0 ? nullptr : &m_stacks[kind].items[number].uri;
}
