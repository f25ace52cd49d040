/*
 * Restores scrambled messages and logs them as errors or infos; for a log that discards its
 * entries, nothing is unscrambled.
 */
#include "core/log/LogBase.h"
#include "core/strings/XString.h"

void LogBase::LogErrorObfus(const char* scrambled) {
    if (isDiscarding()) return;
    XString text(scrambled);
    text.unobfus();
    LogError(text.getUtf8());
}

void LogBase::LogInfoObfus(const char* scrambled) {
    if (isDiscarding()) return;
    XString text(scrambled);
    text.unobfus();
    LogInfo(text.getUtf8());
}
