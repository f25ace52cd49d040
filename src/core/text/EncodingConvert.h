#pragma once

class DataBuffer;
class LogBase;
class StringBuffer;

// Converts text bytes between code pages, given by their Windows numbers (65001 UTF-8, 1200 UTF-16LE, 932 Shift-JIS …)
// or by charset name. Make one on the stack for a conversion, set what becomes of unconvertible input, convert, and
// read m_hadErrors where it matters. One thread uses a converter at a time; the mapping tables behind them are shared.
//
// Output is only ever appended. A conversion is false when the target lacks a character of the text, or when a code
// page is unknown; what could be converted is in the output all the same. Bytes that mean nothing in the source page
// don't make it false: they only set m_hadErrors, and m_hadLoss when nothing stands for them.
class EncodingConvert {
  public:
    // What is written for input that has no counterpart. Any other value writes nothing. The bytes reach the output as
    // they are, but for UTF-7, UTF-32 and ISO-2022, where they are taken for UTF-8 text.
    enum ErrorAction {
        kSkip = 0,
        kSubstitute = 1,   // the bytes given to setDefBytes
        kHexEscape = 2,    // &#x and the input bytes in hex, as they stand, and ;
        kAlternate = 6,    // the input converted to the alternate code page, or once more to the target
        kPassThrough = 7,  // the input bytes
        kWidenByte = 8,    // of single-byte pages: the byte as U+0000 to U+00FF
        kReference = 9,    // &#, the character's number and ;, which HTML and XML read as it; nothing for bad bytes
        // For texts that go back to where they came from. Of UTF-8: the byte's letter in Windows-1252. Of single-byte
        // pages: the control character whose number an undefined byte has, and the byte for that. What is called EUC-KR
        // is read as code page 949, since Windows writes its syllables under that name.
        kKeepByte = 10,
    };

    EncodingConvert() {}
    virtual ~EncodingConvert() {}

    void setErrorAction(int action) { m_errorAction = action; }
    void setAltDestCodepage(int codePage) { m_altDestCodePage = codePage; }
    void setDefBytes(const unsigned char* bytes, int n);  // keeps the first 100

    // Something in the last conversion's input had no counterpart.
    bool m_hadErrors = false;
    // Part of it left no trace in the output: a character that the target lacks, or bytes that are none.
    bool m_hadLoss = false;
    // Off: characters above U+FFFF become two three-byte sequences in UTF-8, one for each half of their surrogate pair.
    bool m_allow4ByteUtf8 = true;
    // Off: half a surrogate pair counts as bytes that are none, also between forms of Unicode. Otherwise it goes into
    // UTF-16 as it is, and becomes U+FFFD in UTF-8.
    bool m_allowHalfPairs = true;
    // On: a zero character goes into UTF-8, too. Otherwise it vanishes there, as befits texts that end with one.
    bool m_keepsZeros = false;
    // On: input that starts as a PDF file is copied as it is, whatever the code pages. Strings that convert between
    // their own forms switch it off, since a form must be what it says.
    bool m_copyPdf = true;

    // Whether there is a way from and to it. Some numbers have a name and nothing more.
    static bool isConvertible(int codePage);

    // Code page 0 on either side, or equal ones, copy the input.
    bool EncConvert(int fromCodePage, int toCodePage, const unsigned char* data, unsigned int n, DataBuffer& out,
                    LogBase& log);
    // With the byte-order mark of the target in front, where it has one. A target of 0 is the source's code page.
    bool EncConvertWithPreamble(int fromCodePage, int toCodePage, const unsigned char* data, unsigned int n,
                                DataBuffer& out, LogBase& log);

    // By charset name; the lookup normalises names in place. ChConvert fails when it doesn't know one, the others take
    // an unknown charset for UTF-8.
    bool ChConvert(StringBuffer& fromCharset, StringBuffer& toCharset, const unsigned char* data, unsigned int n,
                   DataBuffer& out, LogBase& log);
    bool ChConvert2(StringBuffer& fromCharset, int toCodePage, const unsigned char* data, unsigned int n,
                    DataBuffer& out, LogBase& log);
    bool ChConvert2p(const char* fromCharset, int toCodePage, const unsigned char* data, unsigned int n,
                     DataBuffer& out, LogBase& log);
    bool ChConvert3(int fromCodePage, StringBuffer& toCharset, const unsigned char* data, unsigned int n,
                    DataBuffer& out, LogBase& log);
    bool ChConvert3p(int fromCodePage, const char* toCharset, const unsigned char* data, unsigned int n,
                     DataBuffer& out, LogBase& log);
    bool ChConvert3_withPreamble(int fromCodePage, StringBuffer& toCharset, const unsigned char* data, unsigned int n,
                                 DataBuffer& out, LogBase& log);

    // From and to the process's ANSI and OEM code pages.
    bool AnsiToMultiByte(int toCodePage, const char* data, int n, DataBuffer& out, LogBase& log);
    bool MultiByteToAnsi(int fromCodePage, const unsigned char* data, int n, DataBuffer& out, LogBase& log);
    bool OemToMultiByte(int toCodePage, const char* data, int n, DataBuffer& out, LogBase& log);
    bool MultiByteToOem(int fromCodePage, const unsigned char* data, int n, DataBuffer& out, LogBase& log);

    // Frees the mapping tables; only while nothing converts. The next conversion builds what it needs anew.
    static void cleanupMemory();

  private:
    struct Side;  // a conversion's source or target

    bool convertFromSevenBits(int from, int to, const unsigned char* data, unsigned int n, DataBuffer& out,
                              LogBase& log);
    bool convertTo(int from, int to, const unsigned char* data, unsigned int n, DataBuffer& out, LogBase& log);
    bool convertInTwoSteps(int from, int to, const unsigned char* data, unsigned int n, DataBuffer& out, LogBase& log);
    bool convert_a(int from, int to, const unsigned char* data, unsigned int n, DataBuffer& out, LogBase& log);
    bool convertAscii(int to, const unsigned char* data, unsigned int n, DataBuffer& out);
    bool convertGsm(int from, int to, const unsigned char* data, unsigned int n, DataBuffer& out, LogBase& log);
    bool convertUnicode(int from, bool bigEndian, int to, const unsigned char* data, unsigned int n, DataBuffer& out,
                        LogBase& log);

    bool convertByUtf16(int from, int to, const unsigned char* data, unsigned int n, DataBuffer& out, LogBase& log);
    bool readBytes(const Side& from, const Side& to, const unsigned char* in, const unsigned char* end, DataBuffer& out,
                   LogBase& log);
    unsigned int readOther(const Side& from, const Side& to, const unsigned char* p, const unsigned char* end,
                           DataBuffer& out, LogBase& log, bool& isLacking);
    bool writeUnits(const Side& from, const Side& to, const unsigned char* in, const unsigned char* end,
                    DataBuffer& out);
    unsigned char* writeKnownUnits(const Side& to, const unsigned char*& in, const unsigned char* limit,
                                   const unsigned char* end, unsigned char* out) const;
    unsigned int writeOtherUnit(const Side& from, const Side& to, const unsigned char* p, const unsigned char* end,
                                DataBuffer& out, bool& isLacking);
    unsigned int handleBadBytes(const Side& from, const Side& to, const unsigned char* p, const unsigned char* end,
                                DataBuffer& out);
    unsigned int handleBadUnit(const Side& from, const Side& to, const unsigned char* p, const unsigned char* end,
                               DataBuffer& out);
    unsigned int replaceBadUnit(const Side& from, const Side& to, const unsigned char* p, const unsigned char* end,
                                DataBuffer& out);
    void writeSubstitute(int codePage, int target, const unsigned char* p, unsigned int n, DataBuffer& out);
    void appendSubstitute(int codePage, int target, const unsigned char* p, unsigned int n, DataBuffer& out);

    int m_fromCodePage = 0;     // of the conversion that runs
    int m_halfwayCodePage = 0;  // of the text that the target's form is made from afterwards; else 0
    int m_errorAction = kSkip;
    int m_altDestCodePage = 0;
    int m_numDefBytes = 0;
    unsigned char m_defBytes[100];
};
