#pragma once

class StringBuffer;

// Appends the initial response of SASL XOAUTH2, in base64; `out` becomes secure. The token may begin with "Bearer ".
bool appendXOAuth2Response(const char* username, const char* accessToken, StringBuffer& out);
