#pragma once

#include "core/strings/StringBuffer.h"

class LogBase;

// One login by SASL DIGEST-MD5 (RFC 2831), without protection of what follows it. Challenges are in base64, as they
// came.
class _zvDigestMD5 {
  public:
    // Replaces `out` by the directives, which the caller sends in base64. The method is "AUTHENTICATE" and the service
    // "imap" there. False when the server wants an algorithm or a protection that we don't have.
    bool digestMd5(const StringBuffer& username, const StringBuffer& password, const char* method, const char* service,
                   const char* challenge, StringBuffer& out, LogBase& log);
    // Whether the second challenge shows that the server knows the password, too. True for the old forms of the login,
    // in which it can't.
    bool checkRspauth(const char* challenge, LogBase& log) const;

    StringBuffer m_cnonce;  // drawn by digestMd5 while it is empty

  private:
    StringBuffer m_rspauth;
};
