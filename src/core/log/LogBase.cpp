#include "core/log/LogBase.h"

#include <charconv>
#include <cstdio>
#include <cstring>
#include <new>

#include "core/platform/Psdk.h"
#include "core/strings/chars/CStrings.h"
#include "zelvane/ZvSettings.h"

LogBase::LogBase()
    : m_verboseTls(ZvSettings::m_verboseSsl),
      m_verboseMime(ZvSettings::m_verboseMime),
      m_verboseMimeFields(ZvSettings::m_verboseMimeFields) {}

LogBase::~LogBase() {
    clearLastJsonData();
    delete[] m_uncommonOptions;
}

// ---- Switches ----

static void pushBit(bool& flag, int& depth, uint64_t& saved, int maxSaved, bool value) {
    if (depth >= maxSaved) return;
    saved = saved << 1 | (flag ? 1 : 0);
    ++depth;
    flag = value;
}

static void popBit(bool& flag, int& depth, uint64_t& saved) {
    if (depth <= 0) return;
    flag = saved & 1;
    saved >>= 1;
    --depth;
}

void LogBase::pushVerboseLogging(bool verbose) {
    pushBit(m_verboseLogging, m_verboseDepth, m_verboseStack, kMaxSaved, verbose);
}
void LogBase::popVerboseLogging() { popBit(m_verboseLogging, m_verboseDepth, m_verboseStack); }
void LogBase::pushNullLogging(bool discard) { pushBit(m_nullLogging, m_nullDepth, m_nullStack, kMaxSaved, discard); }
void LogBase::popNullLogging() { popBit(m_nullLogging, m_nullDepth, m_nullStack); }

// ---- Option keywords ----

void LogBase::setUncommonOptions(const char* keywords) {
    char* copy = nullptr;
    if (keywords && *keywords) {
        size_t size = strlen(keywords) + 1;
        copy = new (std::nothrow) char[size];
        if (!copy) return;
        memcpy(copy, keywords, size);
    }
    delete[] m_uncommonOptions;
    m_uncommonOptions = copy;
}

bool LogBase::hasOption(const char* keyword) const { return stristr(m_uncommonOptions, keyword) != nullptr; }

// ---- Numbers and short texts ----

void LogBase::LogDataLong(const char* name, int value) { LogDataInt64(name, value); }
void LogBase::LogDataUint32(const char* name, unsigned int value) { LogDataInt64(name, value); }

void LogBase::LogDataInt64(const char* name, int64_t value) {
    if (isDiscarding()) return;
    char text[24] = {};
    std::to_chars(text, text + sizeof text - 1, value);
    LogData(name, text);
}

void LogBase::LogDataBool(const char* name, bool value) {
    if (isDiscarding()) return;
    LogData(name, value ? "True" : "False");
}

void LogBase::LogHex(const char* name, unsigned int value) {
    if (isDiscarding()) return;
    char text[16];
    snprintf(text, sizeof text, "0x%x", value);
    LogData(name, text);
}

// ---- Failures ----

void LogBase::LogLastErrorOS() {
    if (!isDiscarding()) Psdk::logLastError(*this);
}

void LogBase::MemoryAllocFailed(int failurePoint, int64_t numBytes) {
    if (isDiscarding()) return;
    LogError("Memory allocation failed.");
    LogDataLong("failurePoint", failurePoint);
    LogDataInt64("numBytes", numBytes);
}

void LogBase::logCommonError(int code) {
    static constexpr int kUsedAfterCleanup = 1;
    if (code != kUsedAfterCleanup || isDiscarding()) return;
    LogError(
        "IMPORTANT: An application should only call ZvSettings::cleanupMemory after all Zelvane objects are destructed "
        "and just before exiting.");
    LogError(
        "The cleanupMemory function is provided to help in diagnosing application memory leaks.  It is not necessary "
        "to call before exiting.");
    LogError("The above error is caused by trying to use a Zelvane object after calling cleanupMemory.");
}
