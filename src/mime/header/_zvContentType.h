#pragma once

#include <atomic>

#include "core/containers/_zvParamSet.h"
#include "core/strings/CompactText.h"
#include "core/strings/StringBuffer.h"

class _zvCharset;
class LogBase;

// A Content-Type value taken apart. The charset is kept beside it, by whoever owns this.
class _zvContentType {
  public:
    _zvContentType() = default;
    virtual ~_zvContentType() = default;

    void clear();
    void copyFrom(const _zvContentType& other);

    // Replaces all, and the charset too; a name that isn't known leaves none. It is written again as long as there is
    // no other.
    void loadFromMimeHeaderValue(const char* value, _zvCharset& charset, LogBase& log);
    // Appends. usAsciiDefault: text without a charset says "us-ascii". limitCharset: only text names its own.
    void buildMimeHeaderValue(StringBuffer& out, const _zvCharset& charset, bool usAsciiDefault,
                              bool limitCharset) const;
    void buildWithCharset(const StringBuffer& name, StringBuffer& out) const;  // be it one that we lack; appends

    StringBuffer m_mediaType;  // in lower case, as are the parameters but for name and boundary
    StringBuffer m_name;
    CompactText m_protocol;
    CompactText m_micalg;
    StringBuffer m_boundary;
    CompactText m_smimeType;
    CompactText m_type;
    CompactText m_reportType;
    bool m_formatFlowed = false;  // the text is encoded so; readers join the lines of one that merely says it
    _zvParamSet m_params;         // all other parameters, in order

    static std::atomic<bool> m_noFormatFlowed;  // for the whole process: format=flowed is never written

  private:
    void setParameter(const StringBuffer& name, const StringBuffer& value, _zvCharset& charset);
    bool mayNameCharset() const;
};
