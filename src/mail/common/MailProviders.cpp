/*
 * Matches host names against the domains of a few public mail services, ignoring case and
 * surrounding blanks.
 */
#include "mail/common/MailProviders.h"

#include "mime/header/MimeText.h"

using namespace mimetext;

static bool isInDomain(const char* host, Text domain) {
    const Text name = trimmed(textOf(host));
    if (name.size() < domain.size()) return false;
    // "smtp.gmail.com" has 14 characters and the domain 9, so start is 5 and name[4] is the dot.
    // "notgmail.com" gives start 3, and the 't' before it fails the test.
    const size_t start = name.size() - domain.size();
    return equalsNoCase(name.substr(start), domain) && (start == 0 || name[start - 1] == '.');
}

bool MailProviders::isGmail(const char* host) { return isInDomain(host, "gmail.com"); }
bool MailProviders::isOffice365(const char* host) { return isInDomain(host, "office365.com"); }
bool MailProviders::isGmailImapHost(const char* host) { return equalsNoCase(trimmed(textOf(host)), "imap.gmail.com"); }
bool MailProviders::isGmailPopHost(const char* host) { return equalsNoCase(trimmed(textOf(host)), "pop.gmail.com"); }

bool MailProviders::needsStartTlsOnPort587(const char* host) {
    return isGmail(host) || isOffice365(host) || isInDomain(host, "outlook.com") || isInDomain(host, "yahoo.com") ||
           isInDomain(host, "icloud.com");
}
