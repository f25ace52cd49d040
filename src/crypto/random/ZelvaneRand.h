#pragma once

class DataBuffer;
class LogBase;
class StringBuffer;

// The process's random generator: for keys, nonces and names alike. Any thread, also after a fork.
class ZelvaneRand {
  public:
    // Appends n bytes; false, with nothing appended, when the system gives no entropy.
    static bool randomBytes(unsigned int n, DataBuffer& out);
    static bool randomBytes2(unsigned int n, DataBuffer& out, LogBase& log);
    // Appends the text form of n random bytes, by the name of an encoding ("hex", "base64", ...).
    static bool randomEncoded(unsigned int n, const char* encodingName, StringBuffer& out);
    static unsigned int randomUnsignedLong();  // 32 random bits
    // Every value from low to high is as likely; low when nothing else will do.
    static int randomInt(int low, int high);
    // 1, 2, 3 and so on for the life of the process. 0 only after cleanupMemory.
    static unsigned int getUniqueCounter32();

    // Mixes the seed and fresh entropy into the generator. The seed may be empty.
    static bool prngReseed(const DataBuffer& seed);
    // A seed in base64.
    static bool prngImportEntropy(const StringBuffer& text, LogBase& log);
    // Replaces the text by 44 characters that may seed another generator, and tell nothing about this one.
    static bool prngExportEntropy(StringBuffer& text, LogBase& log);

    // At the end of the process: the generator gives nothing from then on.
    static void cleanupMemory();
};
