#pragma once

class StringBuffer;

// Answers what the terms of an expression stand for in one record.
class ExpressionTermSource {
  public:
    virtual ~ExpressionTermSource() = default;

    // Appends the term's value; nothing for a term that isn't known.
    virtual void supplyTermValue(const char* /*term*/, StringBuffer& /*out*/) {}
};
