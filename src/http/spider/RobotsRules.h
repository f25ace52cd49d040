#pragma once

#include "core/containers/ExtPtrArraySb.h"

// What one robots.txt allows one crawler (RFC 9309). Without rules all is allowed.
class RobotsRules {
  public:
    RobotsRules() { m_rules.m_ownsObjects = true; }

    // Replaces the rules by those for the user agent's first word, else by those for all. Reads 512 KiB at most.
    void load(const char* text, unsigned int size, const char* userAgent);
    bool allows(const char* pathAndQuery) const;

  private:
    ExtPtrArraySb m_rules;  // "+" to allow or "-" to forbid, and the pattern
};
