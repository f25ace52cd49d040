#pragma once

#include "core/buffers/DataBuffer.h"
#include "core/strings/XString.h"

class LogBase;

// A certificate as the lists of roots keep it.
class UnparsedCert : public ZelvaneObject {
  public:
    static UnparsedCert* createNewObject();  // null when memory is short

    // Becomes the next certificate of a PEM text, which moves behind it, also when it is damaged.
    enum Outcome { kRead, kDamaged, kNoMore };
    Outcome readNextPem(const char*& text, LogBase& log);
    // Becomes that of a file in DER. False for a list of them, which would lose all but the first.
    bool readDer(const StringBuffer& file, LogBase& log);

    XString m_subjectDN;  // without tags
    DataBuffer m_der;
};
