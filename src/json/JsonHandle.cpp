#include "json/JsonHandle.h"

#include "core/base/MethodCall.h"
#include "core/log/FailWith.h"
#include "core/strings/XString.h"
#include "json/_zvJsonDoc.h"

int JsonHandle::get_Size() const {
    CritSecExitor lock(this);
    const _zvJsonLock json(*this, _zvJsonLock::kByName);
    return json.m_node ? static_cast<int>(json.m_doc->numMembers(json.m_node)) : 0;
}

bool JsonHandle::sbAt(int index, StringBuffer& out) const {
    _zvJsonLock json(*this);
    const _zvJsonValue* value = json.valueAt(index);
    return value && value->kind() != _zvJsonValue::kNone && json.m_doc->appendText(*value, out);
}

bool JsonHandle::StringAt(int index, XString& out) {
    MethodCall call(*this, "StringAt");
    out.clear();
    StringBuffer text;
    return (sbAt(index, text) || notFoundAt(m_log, "value", index)) && out.takeFromUtf8Sb(text);
}

int JsonHandle::IntAt(int index) {
    MethodCall call(*this, "IntAt");
    StringBuffer text;
    return sbAt(index, text) ? text.intValue() : 0;
}

bool JsonHandle::BoolAt(int index) {
    MethodCall call(*this, "BoolAt");
    StringBuffer text;
    return sbAt(index, text) && text.equalsIgnoreCase("true");
}

bool JsonHandle::IsNullAt(int index) {
    MethodCall call(*this, "IsNullAt");
    StringBuffer text;
    return sbAt(index, text) && text.equalsIgnoreCase("null");
}
