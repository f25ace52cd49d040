#pragma once

#include "core/buffers/DataBuffer.h"

class Asn1;
class BerSlice;

// Writes DER from the inside out, around bytes that stay in their buffer: for contents too large to be copied from node
// to node, and for parts that must keep the very octets that they came with.
//
//   DerFrame(content).wrap(BerSlice::kOctetString).prepend(Asn1::newOid(type)).wrap(BerSlice::kSequence).finish()
//
// Nodes are taken over, and may be null. A failure anywhere shows in finish, which then wipes the buffer.
class DerFrame {
  public:
    explicit DerFrame(DataBuffer& body) : m_body(body) {}
    // Makes only what stands in front of a content of that size, which then is to follow `head`.
    DerFrame(DataBuffer& head, uint64_t contentSize) : m_body(head), m_sizeBehind(contentSize) {}

    DerFrame& wrap(unsigned char identifier);  // all so far becomes the content of one element
    // As an OCTET STRING: a primitive one, or one in pieces of the process's chunk size. Only as the first step.
    DerFrame& wrapOctets(bool constructed);
    DerFrame& wrapContentInfo(const char* typeOid);  // SEQUENCE { type, [0] { all so far } }
    DerFrame& prepend(Asn1* node);
    DerFrame& prepend(const unsigned char* der, unsigned int n);
    DerFrame& append(Asn1* node);
    DerFrame& append(const DataBuffer& der);
    DerFrame& append(const BerSlice& element);  // nothing for none
    bool finish();

    // Room to reserve for content of that size, so that a usual frame fits around it. False above what a buffer holds.
    static bool reserve(uint64_t contentSize, DataBuffer& body);

  private:
    bool splitIntoPieces();
    DerFrame& check(bool ok) {
        m_ok = m_ok && ok;
        return *this;
    }

    DataBuffer& m_body;
    uint64_t m_sizeBehind = 0;
    DataBuffer m_head;  // goes in front of the body in the end
    bool m_ok = true;
};

// A node that is written as the element came, with one reference; null for none.
Asn1* asnCopyOf(const BerSlice& element);
