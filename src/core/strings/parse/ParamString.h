#pragma once

#include "core/containers/ExtPtrArraySb.h"
#include "core/strings/StringBuffer.h"

// A header value whose double-quoted runs are set aside, so that the separators inside them no longer count: in the
// text each stands as a placeholder, and expand puts them back into whatever was cut out of it.
class ParamString {
  public:
    ParamString() { m_runs.m_ownsObjects = true; }
    virtual ~ParamString() = default;

    // With backslashEscapes, \" stands for a quote inside a run. A line end closes a run, too, and is dropped. Null,
    // empty and very long texts change nothing.
    void setString(const char* s, bool backslashEscapes);
    const char* getString() const { return m_text.getString(); }

    int getNumParams() const { return m_runs.getSize(); }
    const char* getParam(int n) const { return m_runs.strAt(n); }  // null when there is none
    void expand(StringBuffer& text, bool requote) const;

  private:
    void closeRun(StringBuffer& run);

    StringBuffer m_text;
    ExtPtrArraySb m_runs;
};
