#pragma once

#include "asn1/Asn1.h"

// Releases a decoded or a new node at the end of the scope. Null when there was a failure.
class Asn1Owner {
  public:
    explicit Asn1Owner(Asn1* node = nullptr) : m_node(node) {}
    ~Asn1Owner() {
        if (m_node) m_node->decRefCount();
    }
    Asn1Owner(const Asn1Owner&) = delete;
    Asn1Owner& operator=(const Asn1Owner&) = delete;

    explicit operator bool() const { return m_node; }
    Asn1* get() const { return m_node; }
    Asn1* operator->() const { return m_node; }
    Asn1& operator*() const { return *m_node; }

  private:
    Asn1* m_node;
};

// A way into a structure that may lack any of its parts: null goes in, null comes out.
inline const Asn1* asnPartOf(const Asn1* node, int index) { return node ? node->getAsnPart(index) : nullptr; }

// The first part with that context-specific tag.
inline const Asn1* asnTaggedPartOf(const Asn1* node, unsigned int tag) {
    for (int i = 0; const Asn1* part = asnPartOf(node, i); ++i) {
        if (part->getClass() == Asn1::kContextSpecific && part->getTag() == tag) return part;
    }
    return nullptr;
}
