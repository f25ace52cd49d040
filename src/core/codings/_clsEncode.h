#pragma once

#include "core/strings/XString.h"

// Gives an object its EncodingMode: how its binary results are written as text, and how text arguments are read back
// into bytes. It also serves alone wherever an argument names an encoding.
//
// With `append`, results are added to what the output holds; otherwise they replace it. The owner's lock covers it.
class _clsEncode {
  public:
    _clsEncode();
    explicit _clsEncode(const XString& mode) : _clsEncode() { put_EncodingMode(mode); }
    virtual ~_clsEncode() = default;

    void get_EncodingMode(XString& out) const;
    // A name that means nothing changes nothing but that encoding fails; an empty one not even that.
    void put_EncodingMode(const XString& name) { put_EncodingMode(name.getUtf8()); }
    void put_EncodingMode(const char* name);
    int get_EncodingModeInt() const { return m_encodingMode; }
    void put_EncodingModeInt(int mode) {
        m_encodingMode = mode;
        m_isModeKnown = true;
    }
    bool isEncodingModeKnown(LogBase& log) const;  // logs why not

    // The numbers are those of BinaryEncoding; an unknown name gives 0.
    static int parseEncodingName(const char* name);
    static int parseEncodingName(const char* name, int& escapeStyle, bool& upperCaseEscapes);
    static const char* encodingIdToName(int id);

    // Written into the "begin" line of uuencoded text, and read from it by decodeBinary.
    void get_UuMode(StringBuffer& out) const { out.setString(m_uuMode); }
    void get_UuMode(XString& out) const { out.setFromSbUtf8(m_uuMode); }
    void put_UuMode(const StringBuffer& mode) { m_uuMode.setString(mode); }
    void put_UuMode(const XString& mode) { m_uuMode.setString(mode.getUtf8()); }
    void get_UuFilename(XString& out) const { out.copyFromX(m_uuFilename); }
    void put_UuFilename(const XString& name) { m_uuFilename.copyFromX(name); }
    // The charset that the encoded words of "q" and "b" name.
    void get_QbCharset(XString& out) const { out.copyFromX(m_qbCharset); }
    void put_QbCharset(const XString& charset) { m_qbCharset.copyFromX(charset); }

    void logEncodingMode(LogBase& log) const;

    // "json" and "declist" replace the output even with `append`.
    bool encodeBinary(const DataBuffer& bytes, XString& out, bool append, LogBase& log) const;
    // Characters that don't belong to the encoding are mostly passed over.
    bool decodeBinary(const XString& text, DataBuffer& out, bool append, LogBase& log);
    // The same, but false, and no bytes, for base64 that is cut off.
    bool decodeExactly(const XString& text, DataBuffer& out, LogBase& log);
    // The same for what isn't a key: "base64" may be URL-safe here.
    bool decodeData(const XString& text, DataBuffer& out, LogBase& log);
    static bool decodeBinary(int id, const StringBuffer& text, DataBuffer& out, bool append, LogBase& log);
    // The same for a key, whose text may also be in a charset, such as "utf-8". One of no bytes fails, too.
    static bool decodeKey(const XString& text, const XString& encoding, DataBuffer& out, LogBase& log);

    // The text's bytes in a charset, which becomes QbCharset, encoded; or the text with unicode escapes. And back,
    // without the escapes.
    bool encodeString(const XString& text, const char* charset, bool append, XString& out, LogBase& log);
    bool decodeString(const XString& text, const char* charset, bool append, XString& out, LogBase& log);

  private:
    void appendEscaped(const XString& text, StringBuffer& out) const;
    bool decodeUu(const XString& text, DataBuffer& out, LogBase& log);

    int m_encodingMode;
    bool m_isModeKnown = true;  // the name that was set last meant something
    int m_escapeStyle = 0;
    bool m_escapeUpper = false;
    StringBuffer m_uuMode;
    XString m_uuFilename;
    XString m_qbCharset;
};
