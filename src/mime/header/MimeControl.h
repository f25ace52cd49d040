#pragma once

class _zvCharset;
class _zvContentType;

// The switches of a MimeHeader, which it hands to every operation of its fields.
class MimeControl {
  public:
    virtual ~MimeControl() = default;

    // Fields that are set from now on are stored as given, less line ends, and are neither encoded nor folded.
    bool m_httpHeader = false;
    // Trace and signature fields lose their inner runs of white space; lists of recipients are written anew.
    bool m_emailHeader = false;
    // While both are set, loading header text parses its Content-Type into them. Not owned.
    _zvCharset* m_loadCharset = nullptr;
    _zvContentType* m_loadContentType = nullptr;
};
