#pragma once

#include "core/log/LogBase.h"
#include "core/strings/StringBuffer.h"

// A place in the last-JSON data of a log. Indexes stand in its path as numbers, so reports may nest.
class JsonReport {
  public:
    JsonReport(LogBase& log, const char* path) : m_log(log), m_path(path) {}

    JsonReport below(const char* name) const;
    JsonReport element(const char* array, int index) const;
    JsonReport belowOid(const StringBuffer& oid) const;  // one name, in spite of its dots
    const char* path() const { return m_path.getString(); }

    void put(const char* name, const char* text) const { m_log.updateLastJsonData(m_path, name, text); }
    void putUnlessEmpty(const char* name, const StringBuffer& text) const;
    void putBase64(const char* name, const unsigned char* bytes, unsigned int n) const;  // unless there are none
    void putInt(const char* name, int value) const { m_log.updateLastJsonInt(m_path, name, value); }
    void putBool(const char* name, bool value) const { m_log.updateLastJsonBool(below(name).path(), value); }

  private:
    LogBase& m_log;
    StringBuffer m_path;
};
