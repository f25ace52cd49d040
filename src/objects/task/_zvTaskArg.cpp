#include "objects/task/_zvTaskArg.h"

#include <new>

#include "core/base/_clsBaseHolder.h"
#include "core/buffers/DataBuffer.h"
#include "core/strings/XString.h"

const char* _zvTaskArg::kindName(int kind) {
    static const char* const names[] = {"void", "int", "int64", "ulong", "bool", "string", "bytes", "object"};
    return kind >= kVoid && kind <= kObject ? names[kind] : "";
}

_zvTaskArg* _zvTaskArg::createNewObject() { return new (std::nothrow) _zvTaskArg; }

void _zvTaskArg::clear() {
    if (holdsObject()) ZelvaneObject::deleteObject(m_object);
    m_kind = kVoid;
    m_number = 0;
}

void _zvTaskArg::setNumber(int kind, int64_t value) {
    clear();
    m_kind = kind;
    m_number = value;
}

void _zvTaskArg::setOwned(int kind, ZelvaneObject* object) {
    clear();
    m_kind = kind;
    m_object = object;
}

XString* _zvTaskArg::getText() const { return m_kind == kString ? static_cast<XString*>(m_object) : nullptr; }
DataBuffer* _zvTaskArg::getBytes() const { return m_kind == kBytes ? static_cast<DataBuffer*>(m_object) : nullptr; }
ClsBase* _zvTaskArg::getObject() const {
    return m_kind == kObject && m_object ? static_cast<_clsBaseHolder*>(m_object)->getClsBasePtr() : nullptr;
}
