#include "core/strings/chars/CStrings.h"
#include "xml/ClsXmlCall.h"

// Attributes of the element that the handle points at.

static bool add(TreeNode& node, const char* name, const char* value) {
    return node.addAttribute2(name, zvStrLen(name), value, zvStrLen(value));
}

static bool add(TreeNode& node, const char* name, const char* value, LogBase& log) {
    return isXmlName(name, log) && add(node, name, value);
}

static bool update(TreeNode& node, const char* name, const char* value) {
    return node.updateAttribute2(name, zvStrLen(name), value, zvStrLen(value));
}

// ---- Writing ----

bool ClsXml::addAttribute(const char* name, const char* value) {
    Call call(*this);
    return call && add(*call.node(), name, value);
}

bool ClsXml::AddAttribute(const XString& name, const XString& value) {
    Call call(*this, "AddAttribute");
    return call && add(*call.node(), trimmed(name).getString(), value.getUtf8(), m_log);
}

bool ClsXml::AddAttributeInt(const XString& name, int value) {
    Call call(*this, "AddAttributeInt");
    return call && add(*call.node(), trimmed(name).getString(), decimal(value).getString(), m_log);
}

bool ClsXml::updateAttribute(const char* name, const char* value) {
    Call call(*this);
    return call && name && update(*call.node(), name, value);
}

bool ClsXml::updateAttributeInt(const char* name, int value) {
    return updateAttribute(name, decimal(value).getString());
}

bool ClsXml::UpdateAttribute(const XString& name, const XString& value) {
    Call call(*this, "UpdateAttribute");
    return call && add(*call.node(), name.getUtf8(), value.getUtf8(), m_log);
}

bool ClsXml::UpdateAttributeInt(const XString& name, int value) {
    Call call(*this, "UpdateAttributeInt");
    return call && add(*call.node(), name.getUtf8(), decimal(value).getString(), m_log);
}

bool ClsXml::AddOrUpdateAttribute(const XString& name, const XString& value) {
    Call call(*this, "AddOrUpdateAttribute");
    return call && add(*call.node(), name.getUtf8(), value.getUtf8(), m_log);
}

bool ClsXml::AddOrUpdateAttributeI(const XString& name, int value) {
    Call call(*this, "AddOrUpdateAttributeI");
    return call && add(*call.node(), name.getUtf8(), decimal(value).getString(), m_log);
}

bool ClsXml::AddToAttribute(const XString& name, int value) {
    Call call(*this, "AddToAttribute");
    if (!call) return false;
    const char* number = call->attributeValue(name.getUtf8());
    return add(*call.node(), name.getUtf8(), sumOf(number, value, m_log).getString(), m_log);
}

bool ClsXml::removeAttribute(const char* name) {
    Call call(*this);
    if (call) call->removeAttribute(name);
    return static_cast<bool>(call);
}

bool ClsXml::RemoveAttribute(const XString& name) {
    Frame frame(*this, "RemoveAttribute");
    return frame && removeAttribute(trimmed(name).getString());
}

bool ClsXml::RemoveAllAttributes() {
    Call call(*this, "RemoveAllAttributes");
    if (call) call->removeAllAttributes();
    return static_cast<bool>(call);
}

// ---- Reading ----

int ClsXml::get_NumAttributes() const {
    Call call(*this);
    return call ? call->getNumAttributes() : 0;
}

bool ClsXml::hasAttribute(const char* name) const {
    Call call(*this);
    return call && call->hasAttribute(name);
}

bool ClsXml::HasAttribute(const XString& name) {
    Call call(*this, "HasAttribute");
    return call && call->hasAttribute(name.getUtf8());
}

bool ClsXml::hasAttrWithValue(const char* name, const char* value) const {
    Call call(*this);
    return call && call->hasAttributeWithValue(name, value);
}

bool ClsXml::HasAttrWithValue(const XString& name, const XString& value) {
    Call call(*this, "HasAttrWithValue");
    return call && call->hasAttributeWithValue(name.getUtf8(), value.getUtf8());
}

bool ClsXml::getAttrValue(const char* name, StringBuffer& out) const {
    Call call(*this);
    const char* value = call ? call->attributeValue(name) : nullptr;
    return value && out.append(value);
}

int ClsXml::getAttrValueInt(const char* name) const {
    Call call(*this);
    return call ? zvIntValue(call->attributeValue(name)) : 0;
}

bool ClsXml::GetAttrValue(const XString& name, XString& out) {
    Call call(*this, "GetAttrValue");
    const char* value = call ? call->attributeValue(trimmed(name).getString()) : nullptr;
    return out.setFromUtf8(value) && orNotFound(value, m_log);
}

int ClsXml::GetAttrValueInt(const XString& name) {
    Call call(*this, "GetAttrValueInt");
    return call ? zvIntValue(call->attributeValue(trimmed(name).getString())) : 0;
}

bool ClsXml::getAttributeName(int index, StringBuffer& out) const {
    Call call(*this);
    return call && call->getAttributeName(index, out);
}

bool ClsXml::getAttributeValue(int index, StringBuffer& out) const {
    Call call(*this);
    return call && call->getAttributeValue(index, out);
}

bool ClsXml::GetAttributeName(int index, XString& out) {
    Call call(*this, "GetAttributeName");
    StringBuffer name;
    if (call) call->getAttributeName(index, name);
    return out.takeFromUtf8Sb(name) && call;
}

bool ClsXml::GetAttributeValue(int index, XString& out) {
    Call call(*this, "GetAttributeValue");
    StringBuffer value;
    bool found = call && orNotFound(call->getAttributeValue(index, value), m_log);
    return out.takeFromUtf8Sb(value) && found;
}

int ClsXml::GetAttributeValueInt(int index) {
    Call call(*this, "GetAttributeValueInt");
    StringBuffer value;
    return call && call->getAttributeValue(index, value) ? value.intValue() : 0;
}
