#pragma once

class LogBase;
class StringBuffer;
class XString;

// Appends the client's NTLM message in Base64: the first without a challenge (null), else the answer to it.
bool appendNtlmMessage(const XString& login, const XString& password, const XString& domain, const char* challenge,
                       StringBuffer& out, LogBase& log);
