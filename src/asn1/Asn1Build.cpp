#include "asn1/Asn1Build.h"

#include "core/buffers/DataBuffer.h"

bool appendOrRelease(Asn1* parent, Asn1* part) {
    if (parent && parent->AppendPart(part)) return true;
    if (part) part->decRefCount();
    return false;
}

static Asn1* filled(Asn1* node, std::initializer_list<Asn1*> parts) {
    bool complete = true;
    for (Asn1* part : parts) complete = appendOrRelease(node, part) && complete;
    if (complete || !node) return node;
    node->decRefCount();
    return nullptr;
}

Asn1* sequenceOf(std::initializer_list<Asn1*> parts) { return filled(Asn1::newSequence(), parts); }

Asn1* setOf(std::initializer_list<Asn1*> parts) { return filled(Asn1::newSet(), parts); }

Asn1* taggedOf(unsigned int tag, std::initializer_list<Asn1*> parts) {
    return filled(Asn1::newContextSpecificContructed(tag), parts);
}

Asn1* octetsOf(const DataBuffer& bytes) { return Asn1::newOctetString(bytes.getData2(), bytes.getSize()); }

bool encodeAndRelease(Asn1* node, DataBuffer& out, LogBase& log) {
    out.secureClear();
    if (!node) return false;
    const bool ok = node->EncodeToDer(out, false, log);
    node->decRefCount();
    return ok;
}
