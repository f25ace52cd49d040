#pragma once

#include "core/strings/StringBuffer.h"

class LogBase;

// One reply of an SMTP server.
struct SmtpResponse {
    int statusCode = 0;  // 0 when none was read
    StringBuffer lines;  // as they came

    bool isSuccess() const { return statusCode >= 200 && statusCode <= 299; }
    void logAsCause(const char* before, LogBase& log) const;
};
