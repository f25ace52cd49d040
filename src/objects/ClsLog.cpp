#include "objects/ClsLog.h"

#include <new>

#include "core/buffers/DataBuffer.h"
#include "core/strings/XString.h"

ClsLog* ClsLog::createNewCls() { return new (std::nothrow) ClsLog; }

// Waits for a call that is still running.
void ClsLog::dotNetDispose() { CritSecExitor lock(this); }

void ClsLog::Clear(const XString& tag) {
    CritSecExitor lock(this);
    m_log.setRootName(tag);
    m_log.ClearLog();
}

void ClsLog::EnterContext(const XString& tag) {
    CritSecExitor lock(this);
    m_log.EnterContext(tag.getUtf8(), true);
}

void ClsLog::LeaveContext() {
    CritSecExitor lock(this);
    m_log.LeaveContext();
}

void ClsLog::LogData(const XString& tag, const XString& message) {
    CritSecExitor lock(this);
    m_log.LogData(tag.getUtf8(), message.getUtf8());
}

void ClsLog::LogError(const XString& message) {
    CritSecExitor lock(this);
    m_log.LogError(message.getUtf8());
}

void ClsLog::LogInfo(const XString& message) {
    CritSecExitor lock(this);
    m_log.LogInfo(message.getUtf8());
}

void ClsLog::LogInt(const XString& tag, int value) { LogInt64(tag, value); }

void ClsLog::LogInt64(const XString& tag, int64_t value) {
    CritSecExitor lock(this);
    m_log.LogDataInt64(tag.getUtf8(), value);
}

void ClsLog::LogDataHex(const XString& tag, const DataBuffer& data) {
    CritSecExitor lock(this);
    m_log.LogDataHexDb(tag.getUtf8(), data);
}

void ClsLog::LogDataBase64(const XString& tag, const DataBuffer& data) {
    CritSecExitor lock(this);
    m_log.LogDataBase64Db(tag.getUtf8(), data);
}

void ClsLog::LogDataMax(const XString& tag, const XString& message, int maxBytes) {
    CritSecExitor lock(this);
    m_log.LogStringMax(tag.getUtf8(), message, maxBytes < 0 ? 0 : static_cast<unsigned int>(maxBytes));
}

void ClsLog::LogTimestamp(const XString& tag) {
    CritSecExitor lock(this);
    m_log.LogTimestamp2(tag.getUtf8());
}

void ClsLog::LogDateTime(const XString& tag, bool gmt) {
    CritSecExitor lock(this);
    m_log.LogDateTime(tag.getUtf8(), gmt);
}

void ClsLog::LogHash2(const XString& tag, const XString& hashAlg, const DataBuffer& data) {
    CritSecExitor lock(this);
    m_log.LogHash(tag.getUtf8(), hashAlg.getUtf8(), "hex", data.getData2(), data.getSize());
}
