#include <initializer_list>

#include "xml/ClsXmlCall.h"

// What belongs to the document as a whole, and the settings of the handle.

// ---- The XML declaration ----

void ClsXml::get_Encoding(XString& out) const {
    Call call(*this);
    StringBuffer name;
    bool found = false;
    if (call) call->getDocEncoding(name, found);
    out.setFromUtf8(found || !call ? name.getString() : "utf-8");
}

void ClsXml::put_Encoding(const XString& name) { put_EncodingUtf8(name.getUtf8()); }

void ClsXml::put_EncodingUtf8(const char* name) {
    Call call(*this);
    StringBuffer cleaned(name);
    cleaned.trim2();
    for (char c : {' ', '\r', '\n', '<', '>', '/'}) cleaned.removeCharOccurances(c);
    if (call) call->setDocEncoding(cleaned.getString());
}

bool ClsXml::get_Standalone() const {
    Call call(*this);
    StringBuffer value;
    bool found = false;
    return call && call->getDocStandalone(value, found) && value.equalsIgnoreCase("yes");
}

void ClsXml::put_Standalone(bool on) {
    Call call(*this);
    if (call) call->setDocStandalone(on ? "yes" : "no");
}

// ---- What stands between the declaration and the root ----

void ClsXml::get_DocType(XString& out) const {
    Call call(*this);
    StringBuffer text;
    if (call) call->getDocType(text);
    out.takeFromUtf8Sb(text);
}

void ClsXml::put_DocType(const XString& text) {
    Call call(*this);
    if (call) call->setDocType(text.getUtf8());
}

void ClsXml::AddStyleSheet(const XString& instruction) {
    Call call(*this, "AddStyleSheet");
    if (call) call->addStyleSheet(instruction.getUtf8());
}

int ClsXml::RemoveStyleSheet(const XString& name, const XString& value) {
    Call call(*this, "RemoveStyleSheet");
    return call ? call->removeStyleSheet(name.getUtf8(), value.getUtf8()) : -1;
}

// ---- How the document is written, and its number ----

bool ClsXml::get_EmitBom() const {
    Call call(*this);
    return call && call->getEmitBom();
}

void ClsXml::put_EmitBom(bool on) {
    Call call(*this);
    if (call) call->setEmitBom(on);
}

bool ClsXml::get_EmitCompact() const {
    Call call(*this);
    return call && call->getEmitCompact();
}

void ClsXml::put_EmitCompact(bool on) {
    Call call(*this);
    if (call) call->setEmitCompact(on);
}

int ClsXml::get_TreeId() const {
    Call call(*this);
    return call ? call->getTreeId() : 0;
}

// ---- The handle ----

void ClsXml::put_EmitXmlDecl(bool on) {
    CritSecExitor lock(this);
    m_emitXmlDecl = on;
}

void ClsXml::put_SortCaseInsensitive(bool on) {
    CritSecExitor lock(this);
    m_sortCaseInsensitive = on;
}
