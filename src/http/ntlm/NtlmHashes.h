#pragma once

#include <cstdint>

class DataBuffer;
class LogBase;
class XString;

// What NTLM derives from a password (MS-NLMP 3.3). Outputs are replaced; those that stand for the password are secure.
class NtlmHashes {
  public:
    static constexpr unsigned int kChallengeSize = 8;
    struct Challenges {
        const DataBuffer& server;
        const DataBuffer& client;
    };

    static void NTOWFv1(const XString& password, DataBuffer& out);
    static void LMOWFv1(const XString& password, int oemCodePage, DataBuffer& out);
    static void NTOWFv2(const XString& password, const XString& user, const XString& domain, DataBuffer& out,
                        LogBase& log);
    // False, with nothing, unless the key has 16 bytes and the data 8.
    static bool DESL(const DataBuffer& key, const DataBuffer& data, DataBuffer& out);

    // The flags are those of the server's message.
    static bool computeNtlmV1Response(uint32_t type2Flags, const XString& password, int oemCodePage,
                                      Challenges challenges, DataBuffer& nt, DataBuffer& lm, LogBase& log);
    static bool computeNtlmV2Response(const DataBuffer& key, Challenges challenges, const DataBuffer& timestamp,
                                      const DataBuffer& targetInfo, DataBuffer& nt, DataBuffer& lm);

  private:
    static bool DES(const unsigned char* key7, const void* block, DataBuffer& out);  // appends
};
