#pragma once

#include "xml/text/_zvXmlSax.h"

// Copies a document's text without its XML signatures: elements named Signature or ds:Signature, and those of that name
// with another prefix that declare a namespace with "xmldsig" in it themselves. Everything else stays byte for byte.
class XmlSigRemoval : public _zvXmlSax {
  public:
    // Replaces `out`. False when the text has an error; then `out` ends there.
    bool removeSignatures(const StringBuffer& xml, _zvXmlDtd& dtd, StringBuffer& out, LogBase& log);

    bool startElement(unsigned int offset, const _zvXmlTag& tag, LogBase& log) override;
    bool endElement(unsigned int start, unsigned int last, const char* tag, LogBase& log) override;

  private:
    unsigned int m_depthInSignature = 0;  // 0: outside
};
