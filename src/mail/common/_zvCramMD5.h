#pragma once

class DataBuffer;
class StringBuffer;

// The answer of SASL CRAM-MD5 (RFC 2195).
class _zvCramMD5 {
  public:
    // For the decoded challenge; appends the text, which the caller sends in base64.
    static void generateData(const StringBuffer& username, const StringBuffer& password, const DataBuffer& challenge,
                             StringBuffer& out);
};
