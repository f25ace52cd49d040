#pragma once

#include "core/base/ClsBase.h"

class _zvPrng;
class ClsBinData;
class StringBuffer;

// A random generator of the application's own, apart from the process's.
//
// It is seeded from the system. What AddEntropy and ImportEntropy give is mixed in, and never all there is: two objects
// would make the same keys.
class ClsPrng : public ClsBase {
  public:
    ~ClsPrng() override;
    static ClsPrng* createNewCls();

    void get_PrngName(XString& out) const;
    void put_PrngName(const XString&) {}

    // ---- Bytes ----
    bool GenRandom(int numBytes, const XString& encoding, XString& out);
    bool GenRandomBytes(int numBytes, DataBuffer& out);
    bool GenRandomBd(int numBytes, ClsBinData& out);  // appends

    // ---- Entropy ----
    bool GetEntropy(int numBytes, const XString& encoding, XString& out);  // the system's, as the next
    bool GetEntropyBytes(int numBytes, DataBuffer& out);                   // appends
    bool AddEntropy(const XString& encoded, const XString& encoding);
    bool AddEntropyBytes(const DataBuffer& bytes);
    bool ExportEntropy(XString& out);
    bool ImportEntropy(const XString& text);

    // ---- Numbers and texts ----
    int RandomInt(int low, int high);  // -1 also when the generator fails
    bool RandomString(int length, bool digits, bool lowercase, bool uppercase, XString& out);
    // False when the rules can't be met. Of mustHaveOneOf only ASCII counts.
    bool RandomPassword(int length, bool mustHaveDigit, bool upperAndLowercase, const XString& mustHaveOneOf,
                        const XString& excludeChars, XString& out);
    bool FirebasePushId(XString& out);

    // ---- For the rest of the library. They take the lock too; bytes are appended. ----
    _zvPrng* getPrng_careful(LogBase& log);  // lent; null when it can't be made
    bool genRandom(int numBytes, DataBuffer& out, LogBase& log);
    static bool getEntropy(int numBytes, DataBuffer& out, LogBase& log);
    bool addEntropy(const DataBuffer& bytes, LogBase& log);
    bool randomIntegers(int count, int low, int high, int* out, LogBase& log);

  private:
    class Alphabet;
    struct PasswordRules;

    bool randomString(int length, const Alphabet& alphabet, StringBuffer& out, LogBase& log);
    bool r8pass(const PasswordRules& rules, const Alphabet& alphabet, StringBuffer& out, LogBase& log);
    bool randomPassword(unsigned int length, const PasswordRules& rules, const Alphabet& alphabet, StringBuffer& out,
                        LogBase& log);

    _zvPrng* m_generator = nullptr;  // owned; made on first use
    bool m_hasDrawn = false;
};
