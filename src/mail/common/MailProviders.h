#pragma once

// Public mail services that need, or get, a treatment of their own. A host belongs to one when it is its domain or lies
// below it, in any case; a name that merely contains the domain doesn't.
class MailProviders {
  public:
    static bool isGmail(const char* host);
    static bool isOffice365(const char* host);
    static bool isGmailImapHost(const char* host);
    static bool isGmailPopHost(const char* host);
    static bool needsStartTlsOnPort587(const char* host);
};
