#pragma once

#include "core/base/ClsBase.h"
#include "core/strings/XString.h"

class ClsBinData;

// A text that applications build, search and cut.
//
// Other objects read and fill m_str directly, under their own lock and without this object's: an application mustn't
// change a builder that another object is working with. Who fills one clears it first, unless he is said to append.
//
// - Positions and counts are in characters, as Length counts them: UTF-16 units.
// - Members take the lock and mostly leave the object's log alone. Where no reason for failure is stated, a member is
//   true unless memory is short. Outputs are replaced.
// - Markers and values are compared with regard to case, unless a flag or a name says otherwise.
// - An unknown encoding counts as base64.
class ClsStringBuilder : public ClsBase {
  public:
    ~ClsStringBuilder() override;
    static ClsStringBuilder* createNewCls();
    bool _toString(XString& out) const override { return GetAsString(out); }

    XString m_str;

    int get_Length() const;
    int get_IntValue() const;  // of the digits that the text begins with; else 0
    void put_IntValue(int value);
    bool get_IsBase64() const;  // only characters that may stand there; also for an empty text

    // ---- The whole text ----
    bool GetAsString(XString& out) const;
    bool SetString(const XString& text);
    void Clear();
    void SecureClear();
    bool ContentsEqual(const XString& text, bool caseSensitive) const;
    bool ContentsEqualSb(const ClsStringBuilder& other, bool caseSensitive) const;
    bool ToCRLF();
    bool ToLF();
    bool ToLowercase();
    bool ToUppercase();
    bool Trim();  // white space at both ends
    bool TrimInsideSpaces();
    bool EntityDecode();
    void Obfuscate();  // for Unobfuscate alone; no protection
    void Unobfuscate();
    // False when the text doesn't allow it; it stays then.
    bool PunyEncode();
    bool PunyDecode();

    // ---- Adding ----
    bool Append(const XString& text);
    bool Append(const uint16_t* text);  // null is empty text
    bool AppendSb(const ClsStringBuilder& other);
    bool AppendLine(const XString& text, bool crlf);
    bool AppendInt(int value);
    bool AppendInt64(long long value);
    bool Prepend(const XString& text);
    // numBytes 0 takes what there is from offset on. False when the range isn't in the data.
    bool AppendBd(const ClsBinData& data, const XString& charset, int offset, int numBytes);
    bool AppendEncoded(const DataBuffer& bytes, const XString& encoding);

    // ---- Searching ----
    bool Contains(const XString& text, bool caseSensitive) const;
    bool ContainsWord(const XString& word, bool caseSensitive) const;
    bool StartsWith(const XString& text, bool caseSensitive) const;
    bool EndsWith(const XString& text, bool caseSensitive) const;

    // ---- Extracting ----
    // Without the marker they give the whole text, and `remove` empties the builder.
    bool GetBefore(const XString& marker, bool remove, XString& out);
    bool GetAfterFinal(const XString& marker, bool remove, XString& out);
    // False when one of the marks is missing.
    bool GetBetween(const XString& beginMark, const XString& endMark, XString& out) const;
    bool GetAfterBetween(const XString& searchAfter, const XString& beginMark, const XString& endMark,
                         XString& out) const;
    bool GetRange(int startIndex, int numChars, bool remove, XString& out);
    // A text that ends with a line feed has an empty last line.
    bool LastNLines(int numLines, bool crlf, XString& out) const;
    // Fields between delimiters, numbered from 0. `quoted`: delimiters in double quotes don't count. `escaped`: a
    // backslash makes the next character literal.
    bool GetNth(int index, const XString& delimiter, bool quoted, bool escaped, XString& out) const;
    bool SetNth(int index, const XString& value, const XString& delimiter, bool quoted, bool escaped);

    // ---- Cutting and replacing; false when the value or marker is absent or empty ----
    bool RemoveBefore(const XString& marker);
    bool RemoveAfterFinal(const XString& marker);
    bool RemoveCharsAt(int startIndex, int numChars);
    bool Shorten(int numChars);
    bool ReplaceFirst(const XString& value, const XString& replacement);
    bool ReplaceAfterFinal(const XString& marker, const XString& replacement);
    // What stands between the first beginMark and the next endMark; with replaceMarks the two as well.
    bool ReplaceAllBetween(const XString& beginMark, const XString& endMark, const XString& replacement,
                           bool replaceMarks);
    // These answer the number of replacements.
    int Replace(const XString& value, const XString& replacement);
    int ReplaceNoCase(const XString& value, const XString& replacement);
    int ReplaceI(const XString& value, int replacement);
    int ReplaceWord(const XString& word, const XString& replacement);
    // Within every span between the marks; answers the number of spans.
    int ReplaceBetween(const XString& beginMark, const XString& endMark, const XString& value,
                       const XString& replacement);

    // ---- Encodings of the text's bytes in a charset ----
    bool GetEncoded(const XString& encoding, const XString& charset, XString& out) const;
    bool GetDecoded(const XString& encoding, DataBuffer& out) const;
    // These leave the text as it is when they fail.
    bool Encode(const XString& encoding, const XString& charset);
    bool Decode(const XString& encoding, const XString& charset);
    bool DecodeAndAppend(const XString& text, const XString& encoding, const XString& charset);

    // ---- Files ----
    // A charset that ends in "-verify" refuses bytes that aren't valid in it.
    bool LoadFile(const XString& path, const XString& charset);
    bool WriteFile(const XString& path, const XString& charset, bool emitBom);
    bool WriteFileIfModified(const XString& path, const XString& charset, bool emitBom);

  private:
    struct Fields;
    Fields* knownFields(const StringBuffer& delimiter, bool quoted, bool escaped) const;

    mutable Fields* m_fields = nullptr;  // those that GetNth and SetNth have passed
};
