#pragma once

class LogBase;
class StringBuffer;

// How much a server bears, by its identification and by the object's UncommonOptions, which the log has.
struct SFtpServerTraits {
    static constexpr unsigned int kUsualInFlight = 12, kMostInFlight = 64;

    SFtpServerTraits(const StringBuffer& identification, bool isCoZ, const LogBase& log);

    // ---- Downloads ----
    unsigned int readSize = 16371;                                         // so that a full reply has 16,384 bytes
    unsigned int firstReads = kUsualInFlight, mostReads = kUsualInFlight;  // each full reply allows one more
    bool readsFilesToEnd = false;                                          // whole files, whatever size it tells
    bool tellsNoAttrs = false;

    // ---- Uploads ----
    bool wantsFewWrites = false, wantsSingleWrites = false;
    bool wantsReadAccess = false;
};
