#pragma once

// Which responses go into the disk cache, and how long they stay fresh. Periods are in minutes.
class CacheControl {
  public:
    virtual ~CacheControl() = default;

    void CopyFrom(const CacheControl& other) {
        const bool ownAgeLimit = expiresAgeLimit;
        *this = other;
        expiresAgeLimit = ownAgeLimit;
    }

    bool UpdateCache = true;
    bool FetchFromCache = true;
    bool expiresAgeLimit = false;  // an Expires date of more than a year ago doesn't count
    bool IgnoreNoCache = false;
    bool IgnoreMustRevalidate = false;  // only stored, as are the last two
    int DefaultFreshPeriod = 10080;
    int FreshnessAlgorithm = 1;  // 1: LMFactor percent of the time since the last change
    int LMFactor = 25;
    int MaxFreshPeriod = 525600;
    int MinFreshPeriod = 30;
};
