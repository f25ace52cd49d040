#pragma once

#include <atomic>

class DataBuffer;
class ExtPtrArray;
class LogBase;
class ZelvaneX509;

// The two sets of roots that the whole process has, each by subject name without tags. An authority that has renewed
// its key is there twice under one name: getRoot counts those from 0. Any thread may call. After cleanupMemory
// everything is false.

// Those that the application has activated.
class TrustedRoots {
  public:
    // While the set is empty every name passes, with notListed set and without DER, unless validation is strong. A name
    // proves nothing: compare the key. The DER is that of the first root.
    static bool isTrustedRoot(const char* subjectDN, DataBuffer& der, bool& notListed);
    static bool getRoot(const char* subjectDN, int n, DataBuffer& der);
    static bool contains(const ZelvaneX509& x509, LogBase& log);          // its subject, with its key
    static bool setTrustedRoots(const ExtPtrArray& roots, LogBase& log);  // copies of these UnparsedCerts
    static void cleanupMemory();

    static std::atomic<bool> m_strongValidation;    // an empty set trusts nothing
    static std::atomic<unsigned int> m_numChanges;  // of either set: a verdict from before may be out of date
};

// Those of the operating system.
class SysTrustedRoots {
  public:
    static bool getRoot(const char* subjectDN, int n, DataBuffer& der);
    static bool contains(const ZelvaneX509& x509, LogBase& log);
    static bool setTrustedRoots(const ExtPtrArray& roots, LogBase& log);
    static bool isFilled();
    // Reads a PEM file, unless the set has been filled. What doesn't parse is passed over.
    static void loadOnce(const char* bundlePath);
    static void cleanupMemory();
};
