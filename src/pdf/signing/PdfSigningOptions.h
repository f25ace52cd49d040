#pragma once

#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "json/ClsJsonObject.h"
#include "json/JsonSettings.h"

// The JSON that says how to sign. It may hold a password: never log it.
class PdfSigningOptions {
  public:
    explicit PdfSigningOptions(ClsJsonObject& json) : m_json(json) {}

    ClsJsonObject& json() const { return m_json; }
    // Otherwise nothing may be signed: a protection that they ask for would be missing. What else can't be read is
    // passed over, with a warning.
    bool areReadable(LogBase& log) const;
    bool isOn(const char* path, bool otherwise = false) const { return jsonSettings::isOn(m_json, path, otherwise); }
    int integer(const char* path) const { return m_json.intOf(path, m_quiet); }
    bool wantsTimestamp() const { return isOn("timestampToken.enabled"); }
    // Trimmed; `otherwise` when nothing is left.
    StringBuffer text(const char* path, const char* otherwise = "") const {
        StringBuffer value;
        jsonSettings::textOf(m_json, path, value);
        value.trim2();
        if (!value.getSize()) value.setString(otherwise);
        return value;
    }
    bool fillsField() const { return isOn("appearance.fillUnsignedSignatureField"); }

  private:
    void warnOfOthers(LogBase& log) const;

    ClsJsonObject& m_json;
    mutable LogNull m_quiet;
};
