#pragma once

#include "xml/text/XmlSlice.h"

class _zvXmlDtd;

// Copies what stands behind a DOCTYPE, with the texts of its entities in place of the references to them, in contents
// and in attribute values. An entity that holds elements stays a reference, as does what nobody has declared. False
// when they are more than InputLimits allows for a document of that size, and when memory is short.
bool xmlResolveEntities(_zvXmlDtd& dtd, size_t documentSize, const XmlSlice& text, StringBuffer& out);
