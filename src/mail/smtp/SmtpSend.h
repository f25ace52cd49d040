#pragma once

#include "core/buffers/DataBuffer.h"
#include "core/containers/ExtPtrArraySb.h"
#include "core/strings/StringBuffer.h"

class Email2;
class LogBase;

// One mail transaction: what is to be sent, and what came of it. It may be run again with other recipients or another
// message; the two lists of addresses then grow.
struct SmtpSend {
    // Of progress, beside the bytes of the message.
    static constexpr unsigned int kUnitsPerRecipient = 80, kUnitsPerMessage = 180;

    SmtpSend() { recipients.m_ownsObjects = goodAddresses.m_ownsObjects = badAddresses.m_ownsObjects = true; }

    StringBuffer reversePath;
    ExtPtrArraySb recipients;
    DataBuffer mimeData;      // may be borrowed
    Email2* email = nullptr;  // in its place: written straight onto the connection. Not owned.
    bool verifyOnly = false;  // ends after the recipients
    bool allowPipelining = true;

    ExtPtrArraySb goodAddresses;                  // those that have got the message; with verifyOnly, those that would
    ExtPtrArraySb badAddresses;                   // those that the server has refused, or that can't be said to it
    void warnOfBadAddresses(LogBase& log) const;  // if there are any
    bool retryAdvised = false;  // the last run failed before any of the message went out; a new connection may help
};
