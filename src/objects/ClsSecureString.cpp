#include "objects/ClsSecureString.h"

#include <new>

#include "core/base/MethodCall.h"
#include "core/codings/_clsEncode.h"
#include "core/log/LogNull.h"
#include "crypto/ConstantTime.h"
#include "crypto/hash/_zvHash.h"
#include "objects/ClsStringBuilder.h"

ClsSecureString* ClsSecureString::createNewCls() { return new (std::nothrow) ClsSecureString; }

// ---- The plain text ----

bool ClsSecureString::getSecStringX(XString& out, LogBase& log) const {
    CritSecExitor lock(this);
    return m_text.getSecStringX(m_key, out, log);
}

bool ClsSecureString::getSecBytesUtf8(DataBuffer& out, LogBase& log) const {
    CritSecExitor lock(this);
    return m_text.getSecBytesUtf8(m_key, out, log);
}

bool ClsSecureString::Access(XString& out) {
    MethodCall call(*this, "Access");
    return getSecStringX(out, m_log);
}

bool ClsSecureString::SecStrEquals(const ClsSecureString& other) {
    LogNull log;
    DataBuffer theirs, ours;
    const bool readable = other.getSecBytesUtf8(theirs, log);  // before taking our own lock: never two at once
    MethodCall call(*this, "SecStrEquals");
    return readable && getSecBytesUtf8(ours, m_log) && ours.getSize() == theirs.getSize() &&
           equalInConstantTime(ours.getData2(), theirs.getData2(), ours.getSize());
}

// ---- Changing it ----

bool ClsSecureString::isWritable(LogBase& log) const {
    if (m_readOnly) log.LogError("Cannot append because the secure string is marked as read-only.");
    return !m_readOnly;
}

bool ClsSecureString::replaceText(const XString& text, LogBase& log) {
    XBurnAfterUsing before;
    if (!getSecStringX(before, log)) return false;
    if (!m_text.setSecString(m_key, text.getUtf8(), log)) {
        m_text.setSecString(m_key, before.getUtf8(), log);
        return false;
    }
    updateHash(text);
    return true;
}

bool ClsSecureString::appendX(XString& text, LogBase& log) {
    CritSecExitor lock(this);
    if (!isWritable(log)) return false;
    text.setSecureX(true);
    XBurnAfterUsing whole;
    if (!getSecStringX(whole, log) || !whole.appendX(text)) return false;
    text.secureClear();
    return replaceText(whole, log);
}

bool ClsSecureString::Append(XString& text) {
    MethodCall call(*this, "Append");
    return text.isEmpty() || appendX(text, m_log);
}

bool ClsSecureString::AppendSb(ClsStringBuilder& text) {
    MethodCall call(*this, "AppendSb");
    return text.m_str.isEmpty() || appendX(text.m_str, m_log);
}

bool ClsSecureString::AppendSecure(const ClsSecureString& other) {
    LogNull log;
    XBurnAfterUsing text;
    const bool readable = other.getSecStringX(text, log);
    MethodCall call(*this, "AppendSecure");
    return readable && (text.isEmpty() || appendX(text, m_log));
}

bool ClsSecureString::LoadFile(const XString& path, const XString& charset) {
    MethodCall call(*this, "LoadFile");
    XBurnAfterUsing text;
    const bool ok =
        isWritable(m_log) && text.readFile(path.getUtf8(), charset.getUtf8(), &m_log) && replaceText(text, m_log);
    return call.ends(ok);
}

// ---- The maintained hash ----

void ClsSecureString::updateHash(const XString& text) {
    m_hash.m_secure = true;
    m_hash.secureClear();
    if (m_hashId > 0) _zvHash::doHash(text.getUtf8(), text.getSizeUtf8(), m_hashId, m_hash);
}

void ClsSecureString::get_MaintainHash(XString& out) const {
    CritSecExitor lock(this);
    out.setFromSbUtf8(m_hashName);
}

void ClsSecureString::put_MaintainHash(const XString& name) {
    CritSecExitor lock(this);
    LogNull log;
    m_hashName.setString(name.getUtf8());
    m_hashName.trim2();
    const bool isNone = m_hashName.getSize() == 0 || m_hashName.equalsIgnoreCase("none");
    m_hashId = isNone ? int{_zvHash::idNone} : _zvHash::hashId(m_hashName.getString(), log);
    XBurnAfterUsing text;
    m_hash.secureClear();
    if (getSecStringX(text, log)) updateHash(text);
}

bool ClsSecureString::isHashKnown() { return m_hashId >= 0 || _zvHash::hashId(m_hashName.getString(), m_log) >= 0; }

bool ClsSecureString::HashVal(const XString& encoding, XString& out) {
    MethodCall call(*this, "HashVal");
    out.clear();
    if (!isHashKnown()) return false;
    if (m_hash.empty()) return true;
    return _clsEncode(encoding).encodeBinary(m_hash, out, false, m_log);
}

bool ClsSecureString::VerifyHash(XString& hash, const XString& encoding) {
    MethodCall call(*this, "VerifyHash");
    if (!isHashKnown()) return false;
    if (!m_hashId)
        return failWith(m_log, "MaintainHash must first be set to the name of a hash algorithm, such as sha256.");
    DataBuffer given;
    given.m_secure = true;
    hash.setSecureX(true);
    if (!_clsEncode(encoding).decodeBinary(hash, given, false, m_log)) {
        m_log.LogDataX("encoding", encoding);
        return failWith(m_log, "Decoding failed.");
    }
    if (!m_hash.empty() && given.getSize() == m_hash.getSize() &&
        equalInConstantTime(given.getData2(), m_hash.getData2(), given.getSize()))
        return true;
    return failWith(m_log, "Hashes not equal.");
}
