#pragma once

#include "codec/TextPieces.h"
#include "codec/ZelvaneCompress.h"
#include "core/base/ClsBase.h"
#include "core/codings/_clsEncode.h"
#include "core/text/_zvCharset.h"

class ClsBinData;
class ClsStream;
class ClsStringBuilder;
class ProgressEvent;

// Compression for applications, with the algorithm that a property names.
//
// Text is compressed as its bytes in Charset. Where a name ends in ENC, the compressed side is text in EncodingMode.
// Data in pieces go through Begin, any number of More, and End, whose results belong together in that order; after a
// failure, start again with Begin.
//
// Outputs are replaced unless it says otherwise. Events may be null.
class ClsCompression : public _clsEncode, public ClsBase {
  public:
    static ClsCompression* createNewCls();

    // "deflate", "zlib", "bz2", "none", "lzw" or "ppmd". Other names select "lzw" or "ppmd", too, but only to
    // decompress what has been compressed under them.
    void get_Algorithm(XString& out) const;
    void put_Algorithm(const XString& name);
    void get_Charset(XString& out) const { out.setFromUtf8(m_charset.getName()); }
    void put_Charset(const XString& name) { m_charset.setByName(name.getUtf8()); }
    int get_DeflateLevel() const { return m_compressor.m_level; }
    void put_DeflateLevel(int level);  // 0 to 9; any other counts as 6

    // ---- Whole data ----
    bool CompressBytes(const DataBuffer& in, DataBuffer& out, ProgressEvent* event);
    bool CompressBytesENC(const DataBuffer& in, XString& out, ProgressEvent* event);
    bool CompressString(const XString& in, DataBuffer& out, ProgressEvent* event);
    bool CompressStringENC(const XString& in, XString& out, ProgressEvent* event);
    bool DecompressBytes(const DataBuffer& in, DataBuffer& out, ProgressEvent* event);
    bool DecompressBytesENC(const XString& in, DataBuffer& out, ProgressEvent* event);
    bool DecompressString(const DataBuffer& in, XString& out, ProgressEvent* event);
    bool DecompressStringENC(const XString& in, XString& out, ProgressEvent* event);
    // In place, once all went well.
    bool CompressBd(ClsBinData& data, ProgressEvent* event);
    bool DecompressBd(ClsBinData& data, ProgressEvent* event);
    // These append.
    bool CompressSb(const ClsStringBuilder& in, ClsBinData& out, ProgressEvent* event);
    bool DecompressSb(const ClsBinData& in, ClsStringBuilder& out, ProgressEvent* event);
    bool CompressFile(const XString& inPath, const XString& outPath, ProgressEvent* event);
    bool DecompressFile(const XString& inPath, const XString& outPath, ProgressEvent* event);
    // From the stream's source to its sink. Afterwards the stream needs a Reset before it serves again.
    bool CompressStream(ClsStream& stream, ProgressEvent* event);
    bool DecompressStream(ClsStream& stream, ProgressEvent* event);

    // ---- Data in pieces ----
    bool BeginCompressBytes(const DataBuffer& in, DataBuffer& out, ProgressEvent* event);
    bool MoreCompressBytes(const DataBuffer& in, DataBuffer& out, ProgressEvent* event);
    bool EndCompressBytes(DataBuffer& out, ProgressEvent* event);  // appends
    bool BeginCompressBytesENC(const DataBuffer& in, XString& out, ProgressEvent* event);
    bool MoreCompressBytesENC(const DataBuffer& in, XString& out, ProgressEvent* event);
    bool EndCompressBytesENC(XString& out, ProgressEvent* event);
    bool BeginCompressString(const XString& in, DataBuffer& out, ProgressEvent* event);
    bool MoreCompressString(const XString& in, DataBuffer& out, ProgressEvent* event);
    bool EndCompressString(DataBuffer& out, ProgressEvent* event);  // appends
    bool BeginCompressStringENC(const XString& in, XString& out, ProgressEvent* event);
    bool MoreCompressStringENC(const XString& in, XString& out, ProgressEvent* event);
    bool EndCompressStringENC(XString& out, ProgressEvent* event);

    bool BeginDecompressBytes(const DataBuffer& in, DataBuffer& out, ProgressEvent* event);
    bool MoreDecompressBytes(const DataBuffer& in, DataBuffer& out, ProgressEvent* event);
    bool EndDecompressBytes(DataBuffer& out, ProgressEvent* event);
    bool BeginDecompressBytesENC(const XString& in, DataBuffer& out, ProgressEvent* event);
    bool MoreDecompressBytesENC(const XString& in, DataBuffer& out, ProgressEvent* event);
    bool EndDecompressBytesENC(DataBuffer& out, ProgressEvent* event);
    bool BeginDecompressString(const DataBuffer& in, XString& out, ProgressEvent* event);
    bool MoreDecompressString(const DataBuffer& in, XString& out, ProgressEvent* event);
    bool EndDecompressString(XString& out, ProgressEvent* event);
    bool BeginDecompressStringENC(const XString& in, XString& out, ProgressEvent* event);
    bool MoreDecompressStringENC(const XString& in, XString& out, ProgressEvent* event);
    bool EndDecompressStringENC(XString& out, ProgressEvent* event);

    // For callers that have no event.
    bool CompressBytes2(const DataBuffer& in, DataBuffer& out) { return CompressBytes(in, out, nullptr); }
    bool DecompressBytes2(const DataBuffer& in, DataBuffer& out) { return DecompressBytes(in, out, nullptr); }
    bool BeginCompressBytes2(const DataBuffer& in, DataBuffer& out) { return BeginCompressBytes(in, out, nullptr); }
    bool MoreCompressBytes2(const DataBuffer& in, DataBuffer& out) { return MoreCompressBytes(in, out, nullptr); }
    bool BeginDecompressBytes2(const DataBuffer& in, DataBuffer& out) { return BeginDecompressBytes(in, out, nullptr); }
    bool MoreDecompressBytes2(const DataBuffer& in, DataBuffer& out) { return MoreDecompressBytes(in, out, nullptr); }

  private:
    ClsCompression();

    enum Step { kWhole, kBegin, kMore, kEnd };
    // Bytes or a text; an End takes neither.
    struct Input {
        Input() = default;
        Input(const DataBuffer& b) : bytes(&b) {}
        Input(const XString& t) : text(&t) {}
        const DataBuffer* bytes = nullptr;
        const XString* text = nullptr;
    };
    struct Output {
        Output(DataBuffer& b) : bytes(&b) {}
        Output(XString& t) : text(&t) {}
        DataBuffer* bytes = nullptr;
        XString* text = nullptr;
    };
    bool compress(const char* method, Step step, Input in, Output out, ProgressEvent* event);
    bool decompress(const char* method, Step step, Input in, Output out, ProgressEvent* event);
    bool runStep(bool compressing, Step step, const DataBuffer& in, DataBuffer& out, _zvIoParams& params);
    bool convert(bool compressing, Step step, const DataBuffer& in, DataBuffer& out, ProgressEvent* event);
    bool textToBytes(Step step, const XString& text, DataBuffer& out);
    bool bytesToText(Step step, const DataBuffer& bytes, XString& out);  // appends

    bool convertBd(const char* method, bool compressing, ClsBinData& data, ProgressEvent* event);
    using FileCall = bool (ZelvaneCompress::*)(const XString&, const XString&, _zvIoParams&, LogBase&);
    bool convertFile(const char* method, FileCall convert, const XString& inPath, const XString& outPath,
                     ProgressEvent* event);

    bool pumpStream(bool compressing, ClsStream& stream, _zvIoParams& params);
    bool convertStream(const char* method, bool compressing, ClsStream& stream, ProgressEvent* event);

    bool knowsAlgorithm();  // logs why not

    bool m_isAlgorithmNamed = true;  // the name that was set last means what is done
    _zvCharset m_charset;
    ZelvaneCompress m_compressor;

    // Of data in pieces
    EncodedPieces m_encoded;
    DecodedPieces m_decoded;
    CharacterPieces m_characters;
    bool m_awaitsData = false;  // the decompressor begins with the next bytes
};
