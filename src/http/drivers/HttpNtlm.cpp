#include "http/drivers/HttpNtlm.h"

#include "core/log/FailWith.h"

bool appendNtlmMessage(const XString&, const XString&, const XString&, const char*, StringBuffer&, LogBase& log) {
    return failWith(log, "NTLM is not available yet.");
}
