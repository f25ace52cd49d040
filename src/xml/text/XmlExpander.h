#pragma once

#include "xml/text/_zvXmlDtd.h"

class LogBase;

// Resolves the references of one text: characters and the entities of its DTD. Entities can multiply, so their depth
// and the total size of what is put in their place are limited, and each takes part in an outermost reference only
// once.
class XmlExpander {
  public:
    XmlExpander(_zvXmlDtd& dtd, LogBase& log) : m_dtd(dtd), m_log(log) {}

    struct Result {
        const char* end;           // of the reference
        uint32_t character;        // 0: it's an entity
        const StringBuffer* text;  // of that
    };
    // Reads the reference that begins at p. False, and the reason in the log, when it cannot be resolved.
    bool read(const char* p, const char* end, Result& result);
    // Around the reading of an entity's text.
    void enterEntity() { ++m_depth; }
    void leaveEntity() { --m_depth; }
    // Counts text that comes from the DTD; false when it is too much.
    bool count(size_t size);

  private:
    static constexpr size_t kMaxSize = 100000000;
    static constexpr size_t kMaxDepth = 64;

    _zvXmlDtd& m_dtd;
    LogBase& m_log;
    size_t m_size = 0;
    size_t m_depth = 0;
    unsigned int m_expansion = 0;  // the number of the outermost reference
};
