#pragma once

class StringBuffer;

// The names by which settings and stored objects call algorithms. They differ from those of _zvHash, which reads names
// more leniently and writes them for people.
class CryptDefs {
  public:
    // Ids of _zvHash. An unknown name is SHA-1; an unknown id appends "sha1" and answers false.
    static int hashAlg_strToInt(const char* name);
    static bool hashAlg_intToStr(int id, StringBuffer& out);

    // Ids of _zvCrypt, and some beyond: 1 public-key encryption, 10 and 11 encryption under a password, 13 a retired
    // form of Blowfish. An unknown name is AES. An id without a name appends nothing.
    static int encryptAlg_strToInt(const char* name, bool& found);
    static int encryptAlg_strToInt(const char* name);
    static void encryptAlg_intToStr(int id, StringBuffer& out);

    // 1 HMAC, which an unknown name or id stands for too, 2 Poly1305, 3 UMAC.
    static int macAlg_strToInt(const char* name);
    static bool macAlg_intToStr(int id, StringBuffer& out);
};
