#pragma once

#include "core/log/LogNull.h"
#include "json/ClsJsonObject.h"

// The JSON that says how to sign. It may hold a password: never log it.
class PdfSigningOptions {
  public:
    explicit PdfSigningOptions(ClsJsonObject& json) : m_json(json) {}

    ClsJsonObject& json() const { return m_json; }
    bool isOn(const char* path, bool otherwise = false) const {
        return m_json.hasMember(path, m_quiet) ? m_json.boolOf(path, m_quiet) : otherwise;
    }
    int integer(const char* path) const { return m_json.intOf(path, m_quiet); }
    // Trimmed; `otherwise` when nothing is left.
    StringBuffer text(const char* path, const char* otherwise = "") const {
        StringBuffer value;
        if (!m_json.sbOfPathUtf8_nonEmpty(path, value, m_quiet)) value.setString(otherwise);
        return value;
    }
    bool fillsField() const { return isOn("appearance.fillUnsignedSignatureField"); }

  private:
    ClsJsonObject& m_json;
    mutable LogNull m_quiet;
};
