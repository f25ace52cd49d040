/*
 * Resolves one reference at a time, first as a character and then as a declared entity, whose size
 * is counted at each use so that nested entities can't multiply without limit.
 */
#include "xml/text/XmlExpander.h"

#include "core/log/LogBase.h"

bool XmlExpander::read(const char* p, const char* end, Result& result) {
    result = {nullptr, 0, nullptr};
    result.end = xmlReference(p, end, XmlReferences::kAll, result.character);
    if (result.end) return true;

    XmlSlice name{p + 1, p + 1};
    while (name.end != end && isXmlNameByte(*name.end)) ++name.end;
    if (name.empty() || name.end == end || *name.end != ';') return failWith(m_log, "Non-terminated entity.");
    _zvXmlDtd::Entity* entity = m_dtd.lookupEntity(name);
    const char* problem = nullptr;
    if (!entity) {
        problem = "No entity definition found";
    } else if (entity->m_isOpen) {
        problem = "Recursive entity reference.";
    } else if (m_depth >= kMaxDepth) {
        problem = "Entities nest too deep.";
        // Unlike the two problems above, this one shows in isTooMuch(). The check also keeps
        // enterEntity() within the kMaxDepth places of m_open.
        m_isTooMuch = true;
    }
    if (problem) {
        StringBuffer text;
        name.appendTo(text);
        m_log.LogError(problem);
        m_log.LogDataSb("entityName", text);
        return false;
    }
    result.end = name.end + 1;
    result.entity = entity;
    return count(entity->m_text.getSize());
}

bool XmlExpander::count(size_t size) {
    // The sum is never taken back: an entity of 1000 bytes that is used five times counts 5000.
    m_size += size;
    if (m_size <= m_maxSize) return true;
    m_isTooMuch = true;
    return failWith(m_log, "The DTD adds too much text.");
}
