#pragma once

#include <atomic>
#include <cstdint>

class ClsJsonObject;
class DataBuffer;
class StringBuffer;
class XString;
class ZelvaneFileTime;
class ZelvaneSysTime;

// What every operation of the library receives and reports through. An implementation object owns one (_zvLogger) and
// hands it down to its engines; who wants no diagnostics passes a LogNull.
//
// Besides its entries, a log carries what travels with a call: the verbose switch, the object's option keywords, the
// request to stop, and the last-JSON data, in which engines record structured results.
//
// All texts are UTF-8. An operation answers true when its entry was recorded or was to be discarded. A log isn't
// locked by itself: it belongs to one call at a time. Only the abort request may come from another thread.
class LogBase {
  public:
    LogBase();
    virtual ~LogBase();

    LogBase(const LogBase&) = delete;
    LogBase& operator=(const LogBase&) = delete;

    // Each replaces the contents of `out`; logs that keep no tree leave it as it is.
    virtual void getXml(StringBuffer& /*out*/) const {}
    virtual void getHtml(StringBuffer& /*out*/) const {}
    virtual void getText(StringBuffer& /*out*/) const {}
    virtual bool SaveXML(bool /*unused*/, const char* /*path*/) { return true; }

    virtual bool LogError(const char* /*text*/) { return true; }
    // The first error, or the first data entry "cause", tells why a call has failed. Who does without what has failed,
    // or tries another way, says so, since what fails after that is the cause then.
    virtual void goOn() {}
    virtual bool LogInfo(const char* /*text*/) { return true; }
    virtual bool LogSuccess() { return LogInfo("Success."); }
    // The XML text goes into the log unescaped.
    virtual bool LogXml(const char* /*xml*/) { return true; }
    virtual bool ClearLog() { return true; }
    // Later entries nest inside the context until LeaveContext. LogContextExitor pairs the two.
    virtual bool EnterContext(const char* /*name*/, bool /*timed*/) { return true; }
    virtual bool LeaveContext() { return true; }
    virtual bool LogData(const char* /*name*/, const char* /*value*/) { return true; }

    // Lines for the debug-log file only.
    virtual bool DbgLogInfo(const char* /*text*/) { return true; }
    virtual bool DbgLogData(const char* /*name*/, const char* /*value*/) { return true; }
    virtual bool DbgLogInt(const char* /*name*/, int /*value*/) { return true; }

    // ---- Typed entries. They build no text when the entry would be discarded, and never show a string or buffer that
    // is marked as secure. ----
    void LogDataSb(const char* name, const StringBuffer& value);
    void LogDataLong(const char* name, int value);
    void LogDataUint32(const char* name, unsigned int value);
    void LogDataInt64(const char* name, int64_t value);
    void LogDataBool(const char* name, bool value);
    void LogHex(const char* name, unsigned int value);  // 0x1f
    void LogFloat(const char* name, double value, int numDecimals);
    void LogDataHex(const char* name, const void* data, unsigned int size);  // without separators
    void LogDataHexDb(const char* name, const DataBuffer& data);
    void LogBinary(const char* name, const void* data, unsigned int size);  // hex with separators
    void LogBracketed(const char* name, const char* value);
    void LogDataSb_copyTrim(const char* name, const StringBuffer& value);
    void LogDataTrimmed(const char* name, const StringBuffer& value);
    // The first n bytes, with "..." behind them when the text has n or more.
    void LogDataSbN(const char* name, const StringBuffer& value, unsigned int n);
    // "(32 bytes)", in place of what is or may contain a secret.
    void LogDataSize(const char* name, unsigned int numBytes);
    // Without the password and what else is secret in it.
    void LogDataUrl(const char* name, const char* url);

    void LogDataX(const char* name, const XString& value);
    void LogStringMax(const char* name, const XString& value, unsigned int maxBytes);
    void LogDataAnsi(const char* name, const char* ansiText);
    void LogDataBase64(const char* name, const void* data, unsigned int size);
    void LogDataBase64Db(const char* name, const DataBuffer& data);
    void LogDataQP(const char* name, const char* text);
    void LogDataQP_sb(const char* name, const StringBuffer& text);
    void LogDataQP2(const char* name, const void* data, unsigned int size);
    // The digest of the bytes; both names as applications write them ("sha256", "hex").
    void LogHash(const char* name, const char* hashAlg, const char* encoding, const void* data, unsigned int size);

    void LogDateTime(const char* name, bool gmt);  // now
    void LogSystemTime(const char* name, const ZelvaneSysTime& time);
    void LogFileTime(const char* name, const ZelvaneFileTime& time);
    void LogTimestamp(int n);  // the time of day, under the name "Timestamp-n"
    void LogTimestamp2(const char* name);
    void LogElapsedMs(const char* name, unsigned int startTick);

    // Texts that are stored scrambled.
    void LogErrorObfus(const char* scrambled);
    void LogInfoObfus(const char* scrambled);

    // The reason of the system call that has just failed. Leaves errno as it is.
    void LogLastErrorOS();
    // The failure point is a number that is unique in the sources.
    void MemoryAllocFailed(int failurePoint, int64_t numBytes);
    void logCommonError(int code);

    // True when entries go nowhere, so that a caller needn't prepare them.
    bool isDiscarding() const { return m_discardsAll || m_nullLogging; }

    // Answers a request to stop (m_abortCurrent) once.
    bool takeAbortRequest() { return m_abortCurrent.load(std::memory_order_relaxed) && m_abortCurrent.exchange(false); }

    // ---- Switches, each with room for 64 saved values; a push beyond that changes nothing. ----
    void pushVerboseLogging(bool verbose);
    void popVerboseLogging();
    void pushNullLogging(bool discard);
    void popNullLogging();

    // ---- The UncommonOptions keywords of the object that the call belongs to. Never null. ----
    const char* uncommonOptions() const { return m_uncommonOptions ? m_uncommonOptions : ""; }
    void setUncommonOptions(const char* keywords);
    // True when the keyword occurs anywhere in the text, in any case.
    bool hasOption(const char* keyword) const;

    // ---- The last-JSON data: a JSON object that is created on first use. Paths are JSON paths ("hostKey.alg",
    // "method[i]"); members are created as needed. Failures are silent. ----
    ClsJsonObject* getLastJsonData2();   // stays the log's
    ClsJsonObject* cloneLastJsonData();  // the caller's; null when memory is short
    void clearLastJsonData() {
        if (m_lastJsonData) releaseLastJsonData();
    }
    void setLastJsonI(int index);  // the value of [i] in later paths
    void setLastJsonJ(int index);
    void setLastJsonK(int index);
    void updateLastJsonData(const char* path, const char* value);
    void updateLastJsonInt(const char* path, int value);
    void updateLastJsonBool(const char* path, bool value);
    // The same below a prefix: prefix.name
    void updateLastJsonData(const StringBuffer& prefix, const char* name, const char* value);
    void updateLastJsonInt(const StringBuffer& prefix, const char* name, int value);
    bool emitLastJsonData(StringBuffer& out) const;  // appends nothing when there is none

    static constexpr bool m_isLittleEndian = __BYTE_ORDER__ == __ORDER_LITTLE_ENDIAN__;
    static constexpr bool m_needsInt64Alignment = !m_isLittleEndian;

    bool m_verboseLogging = false;
    bool m_nullLogging = false;  // entries and contexts are discarded while it is true
    bool m_verboseTls;           // these three start as the process-wide settings say
    bool m_verboseMime;
    bool m_verboseMimeFields;
    bool m_recvNoMsgPeek = false;             // no peek read when a socket is asked whether it is still open
    std::atomic<bool> m_abortCurrent{false};  // set from any thread; the progress monitor consumes it
    int amzClockSkew = 0;                     // seconds by which our clock is ahead of the AWS servers'

  protected:
    bool m_discardsAll = false;  // for logs that never keep anything

  private:
    static constexpr int kMaxSaved = 64;

    void releaseLastJsonData();

    ClsJsonObject* m_lastJsonData = nullptr;  // one counted reference
    char* m_uncommonOptions = nullptr;        // owned; null when there are none
    int m_verboseDepth = 0;
    int m_nullDepth = 0;
    uint64_t m_verboseStack = 0;  // saved values, one bit each, the newest in bit 0
    uint64_t m_nullStack = 0;
};

// For guard clauses: logs the error and answers false.
inline bool failWith(LogBase& log, const char* message) {
    log.LogError(message);
    return false;
}

// For a sentence that programs look for, where another says more about the failure: that one comes first, so that it is
// the cause.
inline bool failWith(LogBase& log, const char* sentence, const char* cause) {
    log.LogError(cause);
    return failWith(log, sentence);
}

// For a name that means nothing here: `"qqq" names no charset that is known here.` A long name is cut.
bool failWithName(LogBase& log, const char* name, const char* kind, const char* taken = nullptr);

// For look-ups: "There is no element named x.", or "... named x at index 2." when it isn't about the first.
bool notFound(LogBase& log, const char* what, const char* name, int index = 0);
bool notFoundAt(LogBase& log, const char* what, int index);  // "There is no entry at index 2."
