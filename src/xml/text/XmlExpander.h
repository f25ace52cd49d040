#pragma once

#include <algorithm>

#include "core/base/InputLimits.h"
#include "xml/text/_zvXmlDtd.h"

class LogBase;

// Resolves the references of one text: characters and the entities of its DTD. Entities can multiply, so their depth
// and the total size of what is put in their place are limited.
class XmlExpander {
  public:
    XmlExpander(_zvXmlDtd& dtd, LogBase& log, size_t textSize)
        : m_dtd(dtd),
          m_log(log),
          m_maxSize(std::max(InputLimits::kXmlEntities, InputLimits::kXmlEntitiesTimesItsSize * textSize)) {}

    struct Result {
        const char* end;            // of the reference
        uint32_t character;         // 0: it's an entity
        _zvXmlDtd::Entity* entity;  // that one, or null
    };
    // Reads the reference that begins at p. False, and the reason in the log, when it cannot be resolved.
    bool read(const char* p, const char* end, Result& result);
    // Around the reading of an entity's text.
    void enterEntity(_zvXmlDtd::Entity& entity) {
        entity.m_isOpen = true;
        m_open[m_depth++] = &entity;
    }
    void leaveEntity() { m_open[--m_depth]->m_isOpen = false; }
    // Counts text that comes from the DTD; false when it is too much.
    bool count(size_t size);
    bool isTooMuch() const { return m_isTooMuch; }  // in size or depth

  private:
    static constexpr size_t kMaxDepth = 64;

    _zvXmlDtd& m_dtd;
    LogBase& m_log;
    const uint64_t m_maxSize;
    uint64_t m_size = 0;
    bool m_isTooMuch = false;
    _zvXmlDtd::Entity* m_open[kMaxDepth];
    size_t m_depth = 0;
};
