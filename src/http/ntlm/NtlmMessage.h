#pragma once

#include <cstdint>

#include "core/strings/XString.h"

// The bits of the flag word that change what is written or computed.
namespace NtlmFlag {
constexpr uint32_t kUnicode = 0x1, kOem = 0x2, kRequestTarget = 0x4, kNtResponseOnly = 0x400, kDomainSupplied = 0x1000,
                   kWorkstationSupplied = 0x2000, kSessionSecurity = 0x80000, kVersion = 0x2000000;

uint32_t bitOf(char letter);                      // 0 for all but A to X
void getFlags(uint32_t word, StringBuffer& out);  // replaces `out` by the letters
uint32_t ofLetters(const char* letters);
}  // namespace NtlmFlag

// What a received message of any of the three types says. The readers check every offset and length.
struct NtlmMessage {
    enum TargetInfoId { kEnd = 0, kNetBiosComputer = 1, kNetBiosDomain = 2, kDnsComputer = 3, kDnsDomain = 4 };

    bool readType1(const DataBuffer& bytes, LogBase& log);
    bool readType2(const DataBuffer& bytes, LogBase& log);
    bool readType3(const DataBuffer& bytes, int oemCodePage, LogBase& log);
    void toXml(int type, StringBuffer& out) const;  // appends

    uint32_t flags = 0;
    XString domain;
    XString workstation;
    // Type 2
    XString targetName;
    XString netBiosComputer;
    XString netBiosDomain;
    XString dnsComputer;
    XString dnsDomain;
    DataBuffer serverChallenge;
    DataBuffer targetInfo;
    // Type 3
    XString user;
    DataBuffer lmResponse;
    DataBuffer ntResponse;

  private:
    void readTargetInfo();
};

// Writes a message: first its fixed part, then the payload that the fixed part's security buffers point at.
class NtlmWriter {
  public:
    explicit NtlmWriter(int type);

    unsigned int reserveSecureBuffer();  // answers its position; it stays zero unless it is filled
    void appendFlags(uint32_t flags) { m_bytes.appendUint32_le(flags); }
    void appendVersionIf(uint32_t flags) { m_bytes.appendCharN(0, flags & NtlmFlag::kVersion ? 8 : 0); }
    void append(const DataBuffer& bytes) { m_bytes.append(bytes); }

    void fillSecureBuffer(unsigned int position, const DataBuffer& payload);
    void appendString(unsigned int position, const XString& text, int codePage);

    // Null when a payload was too long for its 16 bits of length.
    const DataBuffer* finish(LogBase& log) const;

    static constexpr int kUtf16Le = 1200;

  private:
    DataBuffer m_bytes;
    bool m_tooLong = false;
};
