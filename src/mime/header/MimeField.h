#pragma once

#include "core/strings/StringBuffer.h"
#include "mime/header/MimeControl.h"

class ClsXml;
class LogBase;

// One header field of a MIME entity, an e-mail or an HTTP message.
//
// The value is UTF-8, unfolded and trimmed, with its encoded words decoded; address fields, HTTP fields and values of
// which we can't read every word keep them. Whatever is given, a value never holds CR, LF or a zero byte, and a name no
// colon or white space: so no field can become two. Threads: its header's owner serialises access.
class MimeField : public ZelvaneObject {
  public:
    enum Kind : uint8_t { kUnstructuredText = 1, kAttributeList = 2, kAddressList = 3 };

    MimeField() = default;
    static MimeField* createNewObject();  // null when memory is short, as for the next
    MimeField* cloneMimeField() const;

    // ---- Setting: the switches and the kind follow anew from the name and the control ----
    void setMfContents(const char* name, const char* valueUtf8, const MimeControl& control, LogBase& log);
    // From an unfolded line, "Name: value". False without a colon.
    bool setMfContentsSb(const StringBuffer& line, const MimeControl& control, LogBase& log);
    // Every occurrence in the value; false when there is none.
    bool replaceInValue(const char* pattern, const char* replacement);

    // ---- Reading ----
    const char* getName() const { return m_mfName.getString(); }
    const char* getValue() const { return m_value.getString(); }
    const StringBuffer& getNameSb() const { return m_mfName; }
    const StringBuffer& getValueSb() const { return m_value; }
    Kind getKind() const { return m_mfKind; }
    bool nameEquals(const char* name) const { return name && nameEquals(name, strlen(name)); }  // in any case
    bool nameEquals(const char* name, size_t length) const {
        return m_mfName.getSize() == length && m_mfName.equalsIgnoreCase2(name, static_cast<unsigned int>(length));
    }
    unsigned int getMimeFieldSize() const { return m_mfName.getSize() + m_value.getSize() + 4; }

    // ---- Writing. 8-bit text becomes encoded words in the code page, or in UTF-8 when that lacks a character. ----
    // Replaces `out` by "Name: value", without a line end.
    void emitMfEncoded(StringBuffer& out, int codePage, const MimeControl& control, LogBase& log) const;
    // Appends. What `out` holds counts as the start of the line.
    void emitMfEncodedValue(StringBuffer& out, int codePage, const MimeControl& control, LogBase& log) const;
    // Adds a child that is named after the field.
    bool mimeFieldToXml(ClsXml& parent, int codePage, const MimeControl& control, LogBase& log) const;

    // ---- Logging, which never shows credentials ----
    void logMfValue(LogBase& log) const;
    void logMfNameAndValue(LogBase& log) const;
    // Authorization, Proxy-Authorization, Cookie, Set-Cookie, and names like X-Api-Key and X-Auth-Token.
    static bool isSecretName(const char* name);
    // Appends the value as a log may show it: of a secret one "***", behind the scheme of an authorization.
    static void appendMaskedValue(const char* name, const char* value, StringBuffer& out);
    // The same for all fields in header text, which may begin with a request or status line, and for the URLs in it.
    // Appends.
    static void appendMaskedHeader(const char* headerText, StringBuffer& out);

    bool m_allowFolding = true;   // long values are folded on output
    bool m_allowEncoding = true;  // 8-bit values become encoded words on output

  private:
    class Emitter;

    void setMfPostProcess(const MimeControl& control, LogBase& log);
    void cleanName();
    void cleanValue();
    void classify();
    void combineStarQB(const char* parameter);
    void decodeAttributes(LogBase& log, bool& isWhole);
    bool mimeFieldAttrsXml(ClsXml& element) const;

    Kind m_mfKind = kUnstructuredText;
    bool m_hadEncodedWords = false;  // before they were decoded
    StringBuffer m_mfName;
    StringBuffer m_value;
};
