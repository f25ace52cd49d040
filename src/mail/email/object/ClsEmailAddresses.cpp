// Sender and recipients.
#include "mail/email/object/ClsEmailCall.h"

// ---- The sender ----

void ClsEmail::get_From(XString& out) {
    CritSecExitor lock(this);
    m_root->getFromFullUtf8(emptiedText(out));
}

void ClsEmail::put_From(const XString& text) {
    MethodCall call(*this, "put_From");
    m_log.LogDataX("fromStr", text);
    if (!m_root->setFromFullUtf8(text.getUtf8())) m_log.LogError("invalid email address");
    XString readable;
    get_From(readable);
    m_root->chooseCharsetIfNecessaryX(readable, m_log);
}

void ClsEmail::get_FromName(XString& out) {
    CritSecExitor lock(this);
    m_root->getFromNameUtf8(emptiedText(out));
}

void ClsEmail::put_FromName(const XString& text) {
    MethodCall call(*this, "put_FromName");
    m_root->chooseCharsetIfNecessaryX(text, m_log);
    m_root->setFromName(trimmedText(text).getString());
}

void ClsEmail::get_FromAddress(XString& out) {
    const PropertyRead read(*this);
    m_root->getFromAddrUtf8(emptiedText(out));
}

void ClsEmail::put_FromAddress(const XString& text) {
    CritSecExitor lock(this);
    m_root->setFromAddr(trimmedText(text).getString());
}

void ClsEmail::get_ReplyTo(XString& out) {
    CritSecExitor lock(this);
    m_root->getReplyToUtf8(emptiedText(out));
}

void ClsEmail::put_ReplyTo(const XString& text) { setField("Reply-To", text.getUtf8()); }

void ClsEmail::get_Sender(XString& out) { getField(Email2::kBounceAddressField, out) || getField("Sender", out); }
void ClsEmail::put_Sender(const XString& text) { put_BounceAddress(text); }
void ClsEmail::get_BounceAddress(XString& out) { getField(Email2::kBounceAddressField, out); }
void ClsEmail::put_BounceAddress(const XString& text) { setField(Email2::kBounceAddressField, text.getUtf8()); }

// ---- Adding and removing recipients ----

bool ClsEmail::addRecipient(Kind kind, const char* name, const char* address, LogBase& log) {
    using namespace mimetext;
    CritSecExitor lock(this);
    if (kind != Email2::kBcc) m_root->chooseCharsetIfNecessaryX(XString(name), log);
    if (kind != Email2::kBcc && trimmed(name) == trimmed(address)) name = "";
    log.LogData("name", name);
    log.LogData("address", address);
    if (trimmed(address).empty()) return failWith(log, "No Email Address was provided");
    return m_root->addRecipient(kind, name, address) || failWith(log, "invalid email address");
}

bool ClsEmail::AddTo(const XString& name, const XString& address) {
    MethodCall call(*this, "AddTo");
    return addRecipient(Email2::kTo, name.getUtf8(), address.getUtf8(), m_log);
}

bool ClsEmail::AddCC(const XString& name, const XString& address) {
    MethodCall call(*this, "AddCC");
    return addRecipient(Email2::kCc, name.getUtf8(), address.getUtf8(), m_log);
}

bool ClsEmail::AddBcc(const XString& name, const XString& address) {
    MethodCall call(*this, "AddBcc");
    return addBccUtf8(name.getUtf8(), address.getUtf8(), m_log);
}

bool ClsEmail::addBccUtf8(const char* name, const char* address, LogBase& log) {
    return addRecipient(Email2::kBcc, mimetext::textOf(name).empty() ? "" : name, address, log);
}

bool ClsEmail::addMultipleRecip(const char* method, Kind kind, const XString& addresses) {
    MethodCall call(*this, method);
    StringBuffer list = trimmedText(addresses);
    if (!list.containsChar(',')) list.replaceCharAnsi(';', ',');
    m_log.LogDataSb("addresses", list);
    if (list.getSize() == 0) return call.ends(failWith(m_log, "No email addresses."));
    return call.ends(m_root->addMultipleRecip(kind, list.getString()) > 0 ||
                     failWith(m_log, "No valid email addresses found."));
}

bool ClsEmail::AddMultipleTo(const XString& addresses) {
    return addMultipleRecip("AddMultipleTo", Email2::kTo, addresses);
}
bool ClsEmail::AddMultipleCC(const XString& addresses) {
    return addMultipleRecip("AddMultipleCC", Email2::kCc, addresses);
}
bool ClsEmail::AddMultipleBcc(const XString& addresses) {
    return addMultipleRecip("AddMultipleBcc", Email2::kBcc, addresses);
}

void ClsEmail::clearRecipients(Kind kind) {
    CritSecExitor lock(this);
    m_root->clearRecipients(kind);
}

void ClsEmail::ClearTo() { clearRecipients(Email2::kTo); }
void ClsEmail::ClearCC() { clearRecipients(Email2::kCc); }
void ClsEmail::ClearBcc() { clearRecipients(Email2::kBcc); }

// ---- Reading them ----

int ClsEmail::getNumRecipients(Kind kind) const {
    CritSecExitor lock(this);
    return m_root->getNumRecipients(kind);
}

int ClsEmail::get_NumTo() { return getNumRecipients(Email2::kTo); }
int ClsEmail::get_NumCC() { return getNumRecipients(Email2::kCc); }
int ClsEmail::get_NumBcc() { return getNumRecipients(Email2::kBcc); }

bool ClsEmail::getRecipientFull(const char* method, Kind kind, int index, XString& out) {
    MethodCall call(*this, method);
    return m_root->getRecipientFullUtf8(kind, index, emptiedText(out)) || notFoundAt(m_log, "recipient", index);
}

bool ClsEmail::GetTo(int index, XString& out) { return getRecipientFull("GetTo", Email2::kTo, index, out); }
bool ClsEmail::GetCC(int index, XString& out) { return getRecipientFull("GetCC", Email2::kCc, index, out); }
bool ClsEmail::GetBcc(int index, XString& out) { return getRecipientFull("GetBcc", Email2::kBcc, index, out); }

// This and the next are true also when there is none.
bool ClsEmail::getRecipientAddr(Kind kind, int index, XString& out) const {
    CritSecExitor lock(this);
    m_root->getRecipientAddrUtf8(kind, index, emptiedText(out));
    return true;
}

bool ClsEmail::getRecipientName(const char* method, Kind kind, int index, XString& out) {
    MethodCall call(*this, method);
    StringBuffer& name = emptiedText(out);
    m_root->getRecipientNameUtf8(kind, index, name);
    if (kind != Email2::kTo || name.charAt(0) != '\'') return true;
    name.removeChunk(0, 1);
    if (name.lastChar() == '\'') name.shorten(1);
    return true;
}

bool ClsEmail::GetToAddr(int index, XString& out) { return getRecipientAddr(Email2::kTo, index, out); }
bool ClsEmail::GetCcAddr(int index, XString& out) { return getRecipientAddr(Email2::kCc, index, out); }
bool ClsEmail::GetBccAddr(int index, XString& out) { return getRecipientAddr(Email2::kBcc, index, out); }
bool ClsEmail::GetToName(int index, XString& out) { return getRecipientName("GetToName", Email2::kTo, index, out); }
bool ClsEmail::GetCcName(int index, XString& out) { return getRecipientName("GetCcName", Email2::kCc, index, out); }
bool ClsEmail::GetBccName(int index, XString& out) { return getRecipientName("GetBccName", Email2::kBcc, index, out); }

bool ClsEmail::hasRecipient(const StringBuffer& address) const {
    CritSecExitor lock(this);
    for (Kind kind : {Email2::kTo, Email2::kCc, Email2::kBcc}) {
        StringBuffer other;
        for (int i = 0; m_root->getRecipientAddrUtf8(kind, i, other); i++, other.clear()) {
            if (other.equalsIgnoreCase(address)) return true;
        }
    }
    return false;
}
