#pragma once

#include "core/strings/StringBuffer.h"

class ExpressionTermSource;
class LogBase;

// A filter over records: Subject like "*invoice*" and (From contains "example" or X-Priority = "1").
//
// Bare words are terms, whose values the caller supplies; literals are numbers, or stand in double quotes, with a
// backslash before a quote in them. Comparisons (= != <> < > <= >= like contains) are textual and ignore case; like
// knows "*" as its only wildcard. and (&&) and or (||) have the same rank and go from left to right; not (!) takes the
// one value that follows it.
//
// Nothing is an error: missing parentheses are added, and what makes no sense doesn't count. Applications rely on it.
// A term that is called like a keyword has a backslash before it.
class _zvExpression {
  public:
    explicit _zvExpression(const char* text) : m_text(text) {}
    virtual ~_zvExpression() = default;

    bool evaluate(ExpressionTermSource& source) const;

  private:
    StringBuffer m_text;
};
