#pragma once

#include "core/base/ClsBase.h"

// An application's own log, kept and read like that of the library's calls. Its methods don't begin with the usual
// header: the log holds exactly what the application has put there, until it clears it.
class ClsLog : public ClsBase {
  public:
    ClsLog() { m_log.m_repeatsReason = false; }
    static ClsLog* createNewCls();

    void dotNetDispose() override;

    void Clear(const XString& tag);  // the tag names the outermost context
    void EnterContext(const XString& tag);
    void LeaveContext();

    void LogData(const XString& tag, const XString& message);
    void LogError(const XString& message);
    void LogInfo(const XString& message);
    void LogInt(const XString& tag, int value);
    void LogInt64(const XString& tag, int64_t value);
    void LogDataHex(const XString& tag, const DataBuffer& data);
    void LogDataHex2(const XString& tag, const DataBuffer& data) { LogDataHex(tag, data); }
    void LogDataBase64(const XString& tag, const DataBuffer& data);
    void LogDataBase64_2(const XString& tag, const DataBuffer& data) { LogDataBase64(tag, data); }
    void LogDataMax(const XString& tag, const XString& message, int maxBytes);
    void LogTimestamp(const XString& tag);
    void LogDateTime(const XString& tag, bool gmt);
    void LogHash2(const XString& tag, const XString& hashAlg, const DataBuffer& data);  // in hex
};
