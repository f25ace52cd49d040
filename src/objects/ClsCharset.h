#pragma once

#include <atomic>

#include "core/base/ClsBase.h"
#include "core/buffers/DataBuffer.h"
#include "core/strings/StringBuffer.h"

class EncodingConvert;
class ZelvaneHandle;

// Converts text between charsets: bytes, strings, files and HTML documents. Charsets go by name, or by the Windows
// number of their code page.
//
// ErrorAction says what becomes of characters that the target lacks and of bytes that mean nothing in the source:
//     0 left out   1 the error bytes   2 &#x..; with the input bytes in hex   6 converted to AltToCharset
//     7 the input bytes as they are
// Members that convert data are false when the target lacked a character; their output is there all the same. Files
// are converted with success then, since only the log tells. Outputs are replaced.
class ClsCharset : public ClsBase {
  public:
    static ClsCharset* createNewCls();

    // ---- Properties. An unknown charset is refused: false, and nothing changes ----
    void get_FromCharset(XString& out) const;
    bool put_FromCharset(const XString& name);
    void get_ToCharset(XString& out) const;
    bool put_ToCharset(const XString& name);
    bool get_AltToCharset(XString& out) const;  // false when there is none
    bool put_AltToCharset(const XString& name);
    int get_ErrorAction() const { return m_errorAction; }
    void put_ErrorAction(int action) { m_errorAction = action; }
    bool get_SaveLast() const { return m_saveLast; }  // whether the last input and output are kept for the next four
    void put_SaveLast(bool save) { m_saveLast = save; }
    void get_LastInputAsHex(XString& out) const;
    void get_LastOutputAsHex(XString& out) const;
    void get_LastInputAsQP(XString& out) const;
    void get_LastOutputAsQP(XString& out) const;
    bool SetErrorBytes(const DataBuffer& bytes);  // the first 100 count
    bool SetErrorBytes(const unsigned char* bytes, int n);
    void SetErrorString(const XString& text, const XString& charset);
    bool get_DefaultBytes(DataBuffer& out) const;  // the error bytes; false when there are none

    // ---- Bytes and strings, from FromCharset to ToCharset ----
    bool ConvertData(const DataBuffer& in, DataBuffer& out);
    bool ConvertToUnicode(const DataBuffer& in, XString& out);
    bool ConvertToUtf16(const DataBuffer& in, DataBuffer& out);
    bool ConvertFromUnicode(const XString& in, DataBuffer& out);
    bool ConvertFromUtf16(const DataBuffer& in, DataBuffer& out);
    bool VerifyData(const XString& charset, const DataBuffer& data);

    // ---- Files. The output may be the input ----
    bool ConvertFile(const XString& inPath, const XString& outPath);  // with the target's byte-order mark
    bool ConvertFileNoPreamble(const XString& inPath, const XString& outPath);
    bool VerifyFile(const XString& charset, const XString& path);
    bool ReadFile(const XString& path, DataBuffer& out);
    bool WriteFile(const XString& path, const DataBuffer& data);
    // A charset that ends in "-verify" refuses bytes that aren't valid in it.
    bool ReadFileToString(const XString& path, const XString& charset, XString& out);
    bool WriteStringToFile(const XString& text, const XString& path, const XString& charset);

    // ---- HTML. A document's own declaration goes before FromCharset ----
    bool GetHtmlCharset(const DataBuffer& html, XString& out);
    bool GetHtmlFileCharset(const XString& path, XString& out);
    bool ConvertHtml(const DataBuffer& in, DataBuffer& out);  // and declares the new charset
    bool ConvertHtmlFile(const XString& inPath, const XString& outPath);
    // Named and numeric character references become characters of ToCharset.
    bool HtmlEntityDecode(const DataBuffer& in, DataBuffer& out);
    bool HtmlEntityDecodeFile(const XString& inPath, const XString& outPath);
    bool HtmlDecodeToStr(const XString& in, XString& out);
    // Characters beyond ASCII become numeric references.
    static bool EntityEncodeDec(const XString& in, XString& out);
    static bool EntityEncodeHex(const XString& in, XString& out);

    // ---- Helpers ----
    static int CharsetToCodePage(const XString& name);  // 0 when unknown
    static bool CodePageToCharset(int codePage, XString& out);
    static bool UrlDecodeStr(const XString& in, XString& out);  // in the ANSI code page
    static bool LowerCase(const XString& in, XString& out);
    static bool UpperCase(const XString& in, XString& out);

  private:
    struct Charset {
        StringBuffer m_name{"utf-8"};
        int m_codePage = 65001;
        StringBuffer m_unknownName;  // the one that was set last, unless it is known

        bool set(const XString& name);
        bool isKnown() const { return m_unknownName.getSize() == 0; }
    };

    // Text of these charsets has no zero bytes: with one behind every letter it is UTF-16 in truth.
    bool needsBstrCheck() const;
    void narrow(DataBuffer& text) const;
    int pageToRead(int to) const;  // when text is converted from FromCharset to that code page
    void keepInput(const DataBuffer& in);
    void keepOutput(const DataBuffer& out);
    void setUp(EncodingConvert& converter) const;
    bool knowsCharsets();
    bool convert(int from, int to, const DataBuffer& in, DataBuffer& out);
    static bool hasAllLetters(int to, bool converted, const EncodingConvert& converter);
    // The number in the message tells the kinds of conversion apart.
    void logLoss(int kind, const XString* path = nullptr);
    bool toUtf16(const DataBuffer& in, DataBuffer& out);
    bool fromUtf16(const DataBuffer& in, DataBuffer& out);
    bool conforms(int codePage, const DataBuffer& data);
    bool convertDocument(const DataBuffer& in, DataBuffer& out);
    bool decodeReferences(StringBuffer& utf8, DataBuffer& out);
    bool decodeFile(const XString& inPath, const XString& outPath);

    // The length of the byte-order mark that the text begins with. It may change the byte order of the code page.
    static unsigned int takeMark(const DataBuffer& text, int& codePage);
    void appendMark(DataBuffer& out) const;  // the target's
    bool writeOutput(const XString& path, const DataBuffer& data);
    bool convertFile(const XString& inPath, const XString& outPath, bool withMark);
    bool convertWhole(const XString& inPath, const XString& outPath, bool withMark);
    bool convertLarge(const XString& inPath, const XString& outPath, bool withMark);
    bool convertInPieces(ZelvaneHandle& in, ZelvaneHandle& out, const XString& inPath);

    // Atomic: read and set without the lock, also while another thread converts.
    std::atomic<bool> m_saveLast{false};
    std::atomic<int> m_errorAction{0};
    std::atomic<int> m_altToCodePage{0};
    DataBuffer m_lastInput;
    DataBuffer m_lastOutput;
    Charset m_to;
    Charset m_from;
    DataBuffer m_errorBytes;
};
