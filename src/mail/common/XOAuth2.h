#pragma once

class LogBase;
class StringBuffer;

// Appends the initial response of SASL XOAUTH2, in base64; `out` becomes secure. The token may begin with "Bearer ".
bool appendXOAuth2Response(const char* username, const char* accessToken, StringBuffer& out);
// A server that refuses a token says why in a challenge, in base64.
void logXOAuth2Refusal(const char* challenge, LogBase& log);
