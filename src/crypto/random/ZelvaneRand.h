#pragma once

class DataBuffer;
class LogBase;

// The process's random generator: for keys, nonces and names alike. Any thread, also after a fork.
class ZelvaneRand {
  public:
    // Appends n bytes; false, with nothing appended, when the system has none.
    static bool randomBytes(unsigned int n, DataBuffer& out);
    static bool randomBytes2(unsigned int n, DataBuffer& out, LogBase& log);
    static unsigned int randomUnsignedLong();  // 32 random bits
    // Every value from low to high is as likely; low when nothing else will do.
    static int randomInt(int low, int high);
};
