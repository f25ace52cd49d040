#pragma once

#include "asn1/Asn1.h"
#include "core/base/ClsRef.h"

using Asn1Owner = ClsRef<Asn1>;  // of a decoded or a new node

// A way into a structure that may lack any of its parts: null goes in, null comes out.
inline const Asn1* asnPartOf(const Asn1* node, int index) { return node ? node->getAsnPart(index) : nullptr; }

// The first part with that context-specific tag.
inline const Asn1* asnTaggedPartOf(const Asn1* node, unsigned int tag) {
    for (int i = 0; const Asn1* part = asnPartOf(node, i); ++i) {
        if (part->getClass() == Asn1::kContextSpecific && part->getTag() == tag) return part;
    }
    return nullptr;
}
