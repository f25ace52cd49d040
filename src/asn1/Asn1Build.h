#pragma once

#include <initializer_list>

#include "asn1/Asn1.h"

// Structures written as one expression. Each takes over the nodes that it is given, and answers null when one of them
// is null, so that a failure anywhere shows once, at the top.

Asn1* sequenceOf(std::initializer_list<Asn1*> parts);
Asn1* setOf(std::initializer_list<Asn1*> parts);                       // in the order given
Asn1* taggedOf(unsigned int tag, std::initializer_list<Asn1*> parts);  // context-specific and constructed
Asn1* octetsOf(const DataBuffer& bytes);

// Takes the part over, also when it can't be appended.
bool appendOrRelease(Asn1* parent, Asn1* part);
// Replaces `out` by the node's encoding and releases the node.
bool encodeAndRelease(Asn1* node, DataBuffer& out, LogBase& log);
