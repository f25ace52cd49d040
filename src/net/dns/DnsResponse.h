#pragma once

#include "core/containers/ExtPtrArray.h"

class LogBase;
class StringBuffer;

// The answers of a DNS message (RFC 1035), as far as mail needs them: exchangers and texts.
class DnsResponse {
  public:
    static constexpr int kTypeMx = 15;
    static constexpr int kTypeTxt = 16;

    DnsResponse() { m_answers.m_ownsObjects = true; }

    // False for a damaged message; the answers before the damage stay.
    bool loadResponse(const unsigned char* message, unsigned int size, LogBase& log);
    void clearResponse() { m_answers.removeAllObjects(); }

    int numAnswers() const { return m_answers.getSize(); }
    int getAnswerRrType(int i) const;  // 0 beyond the end
    // False for an answer of another type, and for an exchanger without a name.
    bool getMxInfo(int i, int& preference, StringBuffer& host) const;
    bool getTxtInfo(int i, StringBuffer& out) const;  // appends the record's strings

  private:
    ExtPtrArray m_answers;
};
