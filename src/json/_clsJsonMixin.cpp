/*
 * Ties a handle to one node of a shared, reference-counted document. attach takes an anchor and a
 * reference, and clearJson gives both back. Access to the node goes through _zvJsonLock, which
 * holds the document's lock for its scope.
 */
#include "json/_clsJsonMixin.h"

#include "json/_zvJsonDoc.h"

void _clsJsonMixin::clearJson() {
    if (!m_doc) return;
    m_doc->enterCriticalSection();
    m_doc->dropHandle(m_node);
    m_doc->leaveCriticalSection();
    // This comes after the lock is left, since the last reference may take the document and its
    // lock along.
    m_doc->decRefCount();
    m_doc = nullptr;
    m_node = nullptr;
}

bool _clsJsonMixin::attach(_zvJsonDoc* doc, _zvJsonNode* node) const {
    m_node = doc->addHandle(node);
    if (!m_node) return false;
    doc->incRefCount();
    m_doc = doc;
    return true;
}

bool _clsJsonMixin::copyNode(bool object, _zvJsonPool& pool, _zvJsonValue& out) const {
    _zvJsonLock json(*this);
    out = _zvJsonDoc::makeEmpty(object);
    return !json.m_node ||
           _zvJsonDoc::copyValue(*json.m_doc, _zvJsonValue::pointer(out.kind(), json.m_node), pool, out);
}

_zvJsonLock::_zvJsonLock(const _clsJsonMixin& handle, Access access) : m_doc(handle.m_doc), m_node(nullptr) {
    if (!m_doc) return;
    m_doc->enterCriticalSection();
    // Indexes count members without holes, so these are closed before an index is used.
    if (access == kAny) m_doc->closeHoles();
    if (handle.m_node) m_node = handle.m_node->node;
}

_zvJsonLock::~_zvJsonLock() {
    if (m_doc) m_doc->leaveCriticalSection();
}

_zvJsonValue* _zvJsonLock::valueAt(int index) const {
    if (!m_node || index < 0 || static_cast<unsigned int>(index) >= m_node->m_count) return nullptr;
    return &m_node->valueAt(static_cast<unsigned int>(index));
}
