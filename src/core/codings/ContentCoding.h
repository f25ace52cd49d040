#pragma once

class DataBuffer;
class LogBase;
class StringBuffer;
class _zvIoParams;
class _zvOutput;

// Binary data as text and back: base64, quoted-printable, MIME encoded words, base32, base58, Ascii85 and base 43.
//
// A small value for the stack; only the settings below are kept in it, so what doesn't depend on them is static.
// Encoders append, and fail only when the output can't grow. Null data or no bytes give nothing, successfully. The
// input must not lie inside the output. New strings and arrays are the caller's, to be freed with delete[]. Decoders
// skip what they can't read unless noted.
class ContentCoding {
  public:
    ContentCoding() = default;
    virtual ~ContentCoding() = default;

    // The most characters in a line of MIME base64 and quoted-printable; at least 10.
    void setLineLength(unsigned int n) { m_lineLength = n < 10 ? 10 : n; }

    bool m_encodeCommas = false;     // Q encoding also escapes commas, as address fields need
    bool m_encodeSpecials = false;   // it escapes all but letters, digits and ! * + - /, as names in them need
    unsigned int m_firstColumn = 0;  // how many characters encodeWords finds in its first line
    bool m_entityEscapes = false;    // "=00" with four hexadecimal digits and ";" decodes to a character reference

    // ---- Base64 ----
    // Lines end with CRLF, the last one too.
    bool encodeBase64(const void* data, unsigned int n, StringBuffer& out) const;
    // The same, straight into a sink; data that fills its last line is followed by an empty line.
    bool encodeBase64ToOutput(const void* data, unsigned int n, _zvOutput& out, _zvIoParams& io, LogBase& log) const;
    // Inner line breaks are "&#xD;" and CRLF.
    bool encodeBase64_crEntity(const void* data, unsigned int n, StringBuffer& out) const;
    static bool encodeBase64_noCrLf(const void* data, unsigned int n, StringBuffer& out);
    // "-" and "_" in place of "+" and "/"; padded.
    static bool encodeModBase64_noCrLf(const void* data, unsigned int n, StringBuffer& out);
    static bool encodeBase64_noCrLf_inner(const void* data, unsigned int n, const char* alphabet, StringBuffer& out);
    // Decoding skips every foreign character ("-" and "_" too) and ends at the first "=".
    static unsigned char* decodeBase64(const void* text, unsigned int n, unsigned int* outLen);
    // The table gives the value of each character from "+" to "z", 127 for those to skip.
    static unsigned char* decodeBase64a(const void* text, unsigned int n, const unsigned char* table,
                                        unsigned int* outLen);
    // These tell empty text (null, ok) from a lack of memory (null, not ok).
    static unsigned char* decodeBase64_2(const void* text, unsigned int n, unsigned int* outLen, bool& ok);
    static unsigned char* decodeBase64_2a(const void* text, unsigned int n, const unsigned char* table,
                                          unsigned int* outLen, bool& ok);
    // Replaces the buffer's contents.
    static bool decodeBase64ToDb(const void* text, unsigned int n, DataBuffer& out);
    // The same for signatures: false unless the text, but for white space, is the one that the bytes are written as.
    // What is skipped could be changed, and the signature would still hold.
    static bool decodeExactBase64(const void* text, unsigned int n, DataBuffer& out);
    // Appends the decoded bytes.
    static bool appendBase64(StringBuffer& out, const char* text);
    static bool isBase64(const void* text, unsigned int n);
    static bool isBase64_utf16LE(const void* text, unsigned int n);
    static bool validateBase64(const void* text, unsigned int n);
    // An estimate for reserving room; a line length of 0 means no line breaks.
    static unsigned int computeBase64Size(unsigned int n, unsigned int lineLength);

    // ---- Quoted-printable ----
    bool encodeQuotedPrintable(const void* data, unsigned int n, StringBuffer& out) const;
    char* encodeQuotedPrintable(const void* data, unsigned int n, unsigned int* outLen) const;
    bool encodeQpToOutput(const void* data, unsigned int n, _zvOutput& out, _zvIoParams& io, LogBase& log) const;
    // Appends; every line end becomes CRLF. False for empty text.
    bool decodeQuotedPrintable(const void* text, unsigned int n, DataBuffer& out) const;
    bool encodeDkimQuotedPrintable(const void* data, unsigned int n, StringBuffer& out) const;
    static bool decodeDkimQuotedPrintable(const void* text, unsigned int n, DataBuffer& out);

    // ---- MIME encoded words and parameter values ----
    static char* B_Encode(const void* data, unsigned int n, unsigned int* outLen);
    static char* Q_Encode(const void* data, unsigned int n, unsigned int* outLen);
    static char* Q_EncodeCommaToo(const void* data, unsigned int n, unsigned int* outLen);
    static char* Q_Decode(const char* text, unsigned int n, unsigned int* outLen);
    // One encoded word.
    static bool bEncodeData2(const void* data, unsigned int n, const char* charset, StringBuffer& out);
    bool qEncodeData2(const void* data, unsigned int n, const char* charset, StringBuffer& out) const;
    // As many as RFC 2047 wants for a text in `codePage`, named `charset`: each has whole characters and 75 of its own
    // at most, and begins a new line but for the first.
    bool encodeWords(const void* data, unsigned int n, bool base64, int codePage, const char* charset,
                     StringBuffer& out) const;
    // A header value in `codePage`, named `charset`; with `fold`, a long one becomes several words.
    bool bEncodeForMimeField(const void* data, unsigned int n, bool fold, int codePage, const char* charset,
                             StringBuffer& out) const;
    bool qEncodeForMimeField(const void* data, unsigned int n, bool fold, int codePage, const char* charset,
                             StringBuffer& out) const;
    // B or Q, as is usual for the character set; text that is encoded already stays as it is.
    bool qbEncodeData(const void* data, unsigned int n, const char* charset, StringBuffer& out) const;
    // Decode every encoded word of a header value: to its raw bytes, or in place to UTF-8.
    static bool QB_Decode(const StringBuffer& in, DataBuffer& out);
    // isWhole (may be null): false when a word is in a charset that we lack, or has bytes that its charset lacks.
    static bool QB_DecodeToUtf8(StringBuffer& text, LogBase& log, bool* isWhole = nullptr);
    // A value such as utf-8''%E2%82%AC; appends UTF-8. False when that is empty, isn't valid, or has control bytes.
    static bool decodeStarEncoded(const StringBuffer& value, const char* defaultCharset, StringBuffer& out,
                                  StringBuffer& charsetOut, LogBase& log);

    // ---- Base32, base58, Ascii85, base 43: none breaks lines; all append ----
    static bool encodeBase32_noCrLf(const void* data, unsigned int n, StringBuffer& out);
    static bool decodeBase32(const char* text, DataBuffer& out);
    static unsigned int computeBase32Size(unsigned int n);
    // Base58 and Ascii85 reject invalid text.
    static bool encodeBase58(const void* data, unsigned int n, StringBuffer& out);
    static bool decodeBase58(const char* text, DataBuffer& out, LogBase& log);
    static bool encodeAscii85(const void* data, unsigned int n, StringBuffer& out);
    static bool decodeAscii85(const StringBuffer& text, DataBuffer& out, LogBase& log);
    static bool encodeEda(const void* data, unsigned int n, StringBuffer& out);
    static bool decodeEda(const char* text, unsigned int n, DataBuffer& out);

  private:
    const char* escapedInQ() const;

    unsigned int m_lineLength = 76;
};
