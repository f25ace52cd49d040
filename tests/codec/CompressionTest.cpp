/*
 * Checks that all compression algorithms behave alike behind one interface. The Compressor tests
 * call ZelvaneCompress directly, and the CompressionObject tests go through ClsCompression, with
 * its charsets, text encodings, files and streams. Most of them are round trips, at once or in
 * pieces, where the pieces may cut headers, characters or groups of encoded text. In pieces, Begin
 * takes the first one, More the others, and End delivers what was held back. Damage, unreadable
 * files and requests to stop are checked for the result they must give.
 */
#include "codec/ClsCompression.h"
#include "codec/CodecTest.h"
#include "core/platform/Portable.h"
#include "core/progress/ProgressEvent.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"
#include "objects/stream/ClsStream.h"
#include "support/AnsiCodePage.h"
#include "support/Command.h"
#include "support/Hex.h"
#include "support/Texts.h"

namespace {

class Compressor : public CodecTest {
  protected:
    // The 9 is a further algorithm without a named constant in this list. It is skipped on
    // Windows, as is PPMd.
    static constexpr int kAll[] = {
        ZelvaneCompress::kNone, ZelvaneCompress::kDeflate, ZelvaneCompress::kBzip2, ZelvaneCompress::kLzw,
        ZelvaneCompress::kPpmd, ZelvaneCompress::kZlib,    ZelvaneCompress::kGzip,  9};
};

TEST_F(Compressor, EveryAlgorithmAndForm) {
    for (int algorithm : kAll) {
        if (kIsWindows && (algorithm == ZelvaneCompress::kPpmd || algorithm == 9)) continue;
        for (const std::string& data : {std::string(), std::string("a"), words(200000), noise(50000)}) {
            ZelvaneCompress c;
            c.m_algorithm = algorithm;
            const std::string what = std::to_string(algorithm) + " with " + std::to_string(data.size());
            DataBuffer in, packed, out;
            fill(in, data);
            EXPECT_TRUE(c.Compress(in, packed, params, log)) << what;
            EXPECT_TRUE(c.Decompress(packed, out, params, log)) << what;
            EXPECT_TRUE(textOf(out) == data) << what;

            const XString plain = x(temp.write("plain", data)), file = x(temp.path("packed")),
                          back = x(temp.path("back"));
            EXPECT_TRUE(c.CompressFile(plain, file, params, log)) << what;
            EXPECT_TRUE(c.DecompressFile(file, back, params, log)) << what;
            EXPECT_TRUE(TempDir::read(back.getUtf8()) == data) << what;

            // LZW has no form in pieces: both Begin calls must refuse, and the rest of the round
            // doesn't apply to it.
            if (algorithm == ZelvaneCompress::kLzw) {
                EXPECT_FALSE(c.BeginCompress(in, packed, params, log));
                EXPECT_FALSE(c.BeginDecompress(in, packed, params, log));
                continue;
            }
            // The calls in pieces collect their output in these buffers, so the results of the
            // whole-buffer calls have to go first.
            packed.clear();
            out.clear();
            EXPECT_TRUE(c.BeginCompress(in, packed, params, log)) << what;
            // The input buffer still holds data, so the same bytes go in twice, through Begin and
            // through More. That is why data + data is expected at the end.
            EXPECT_TRUE(c.MoreCompress(in, packed, params, log)) << what;
            EXPECT_TRUE(c.EndCompress(packed, params, log)) << what;
            const std::string stream = textOf(packed);
            // The first piece has 20 bytes and goes to Begin, the others have 777 and go to More.
            // The step moves on by the old size before it sets the new one, so the pieces start at
            // 0, 20 and 797.
            for (size_t at = 0, n = 20; at < stream.size(); at += n, n = 777) {
                fill(in, stream.substr(at, n));
                EXPECT_TRUE(at ? c.MoreDecompress(in, out, params, log) : c.BeginDecompress(in, out, params, log))
                    << what;
            }
            EXPECT_TRUE(c.EndDecompress(log)) << what;
            EXPECT_TRUE(textOf(out) == data + data) << what;
        }
    }
}

TEST_F(Compressor, DamageIsNoSuccess) {
    using C = ZelvaneCompress;
    // Taking off this much ends the stream inside the compressed data and not just in the checksum
    // behind it.
    constexpr int kHalf = 1000;
    // The column whole is what Decompress and DecompressFile must return, inPieces what
    // EndDecompress must. Deflate has no checksum, so a stream cut short still passes. Gzip ends
    // with four bytes of checksum and four of length: flipping the byte 6 from the end hits the
    // first, 2 from the end the second. A gzip trailer missing altogether is accepted, one missing
    // in part is not. Zlib cut in the middle fails as a whole but passes in pieces.
    const struct {
        int algorithm;
        int cut;      // bytes at the end
        int flipped;  // a byte, counted from the end
        bool whole, inPieces;
    } cases[] = {
        {C::kBzip2, kHalf, 0, false, false}, {C::kBzip2, 1, 0, false, false},    {C::kPpmd, kHalf, 0, false, false},
        {C::kZlib, 0, 1, false, false},      {C::kZlib, 2, 0, false, false},     {C::kZlib, kHalf, 0, false, true},
        {C::kDeflate, kHalf, 0, true, true}, {C::kGzip, kHalf, 0, false, false}, {C::kGzip, 0, 6, false, false},
        {C::kGzip, 0, 2, false, false},      {C::kGzip, 3, 0, false, false},     {C::kGzip, 8, 0, true, true},
        {C::kGzip, 0, 0, true, true},
    };
    for (const auto& c : cases) {
        if (kIsWindows && c.algorithm == C::kPpmd) continue;
        // The loop variable refers into the array, so this difference is the index of the case in
        // the messages.
        SCOPED_TRACE(&c - cases);
        C codec;
        codec.m_algorithm = c.algorithm;
        DataBuffer in, out;
        fill(in, words(10000));
        ASSERT_TRUE(codec.Compress(in, out, params, log));
        std::string stream = textOf(out).substr(0, out.getSize() - c.cut);
        // Counts from the end, where 1 is the last byte. Zero means that nothing is flipped, and
        // as an index it would point behind the data.
        if (c.flipped) stream[stream.size() - c.flipped] ^= 1;

        fill(in, stream);
        EXPECT_EQ(codec.Decompress(in, out, params, log), c.whole);
        EXPECT_EQ(codec.DecompressFile(x(temp.write("in", stream)), x(temp.path("out")), params, log), c.whole);
        // The results of Begin and More aren't checked, since damage may show at any piece.
        // EndDecompress has to give the verdict on the whole stream, even if an earlier piece
        // failed. The first piece always has 10 bytes, the length of the gzip header.
        for (const size_t size : {1, 100000}) {
            for (size_t at = 0, n = 10; at < stream.size(); at += n, n = size) {
                fill(in, stream.substr(at, n));
                if (at == 0)
                    codec.BeginDecompress(in, out, params, log);
                else
                    codec.MoreDecompress(in, out, params, log);
            }
            EXPECT_EQ(codec.EndDecompress(log), c.inPieces) << size;
        }
    }
    // An empty file counts as empty data for these two, although a stream that was cut short is a
    // failure.
    for (const int algorithm : {C::kBzip2, C::kPpmd}) {
        if (kIsWindows && algorithm == C::kPpmd) continue;
        C codec;
        codec.m_algorithm = algorithm;
        EXPECT_TRUE(codec.DecompressFile(x(temp.write("in", "")), x(temp.path("out")), params, log));
    }
}

TEST_F(Compressor, GzipInPieces) {
    ZelvaneCompress c;
    c.m_algorithm = ZelvaneCompress::kGzip;
    DataBuffer piece, packed, out;
    fill(piece, "ab");
    EXPECT_TRUE(c.BeginCompress(piece, packed, params, log));
    fill(piece, "c");
    EXPECT_TRUE(c.MoreCompress(piece, packed, params, log));
    EXPECT_TRUE(c.EndCompress(packed, params, log));
    const std::string stream = textOf(packed);
    // Ten bytes of header, the deflate data, then the checksum and the length 3, both with the
    // lowest byte first.
    EXPECT_EQ(toHex(stream),
              "1f8b080000000000000b"
              "4b4c4a0600"
              "c241243503000000");

    // One byte short of the gzip header. Begin needs it complete in its first piece, and the ten
    // bytes below are enough.
    fill(piece, stream.substr(0, 9));
    EXPECT_FALSE(c.BeginDecompress(piece, out, params, log));
    fill(piece, stream.substr(0, 10));
    EXPECT_TRUE(c.BeginDecompress(piece, out, params, log));
    fill(piece, stream.substr(10));
    EXPECT_TRUE(c.MoreDecompress(piece, out, params, log));
    EXPECT_EQ(textOf(out), "abc");
}

// ---- The object ----

class CompressionObject : public CodecTest {
  protected:
    void SetUp() override { c = ClsCompression::createNewCls(); }
    void TearDown() override { c->deleteSelf(); }
    std::string algorithm() {
        XString name;
        c->get_Algorithm(name);
        return name.getUtf8();
    }
    ClsCompression* c = nullptr;
};

TEST_F(CompressionObject, Properties) {
    EXPECT_EQ(algorithm(), "ppmd");
    // Pairs of the name given and the name read back. An unknown name doesn't leave the old
    // setting in place: deflate64 follows a valid deflate and still gives ppmd. Some longer names
    // are accepted, such as zlib-deflate for zlib.
    const char* const names[][2] = {{" Deflate ", "deflate"}, {"deflate64", "ppmd"}, {"gzip", "ppmd"},
                                    {"lzma", "lzw"},          {"bzip2", "bz2"},      {"zlib-deflate", "zlib"},
                                    {"NONE", "none"},         {"", "ppmd"}};
    for (const auto& name : names) {
        c->put_Algorithm(x(name[0]));
        EXPECT_EQ(algorithm(), name[1]) << name[0];
    }
    for (int level : {10, -1}) {
        // Setting 3 first shows where the 6 comes from: a level out of range goes back to 6 and
        // doesn't keep the one before.
        c->put_DeflateLevel(3);
        c->put_DeflateLevel(level);
        EXPECT_EQ(c->get_DeflateLevel(), 6);
    }
}

TEST_F(CompressionObject, TextsInEveryForm) {
    const XString text = x("Z\xC3\xBCrich, 3 \xE2\x82\xAC");
    XString encoded, back;
    DataBuffer packed;
    c->put_Algorithm(x("deflate"));
    for (const char* charset : {"utf-8", "windows-1252", "utf-16", "bom-utf-8"}) {
        c->put_Charset(x(charset));
        EXPECT_TRUE(c->CompressString(text, packed, nullptr));
        EXPECT_TRUE(c->DecompressString(packed, back, nullptr));
        // Looks for the text inside the result, because a byte order mark may come before it with
        // some of these charsets.
        EXPECT_NE(std::string(back.getUtf8()).find(text.getUtf8()), std::string::npos) << charset;
        for (const char* mode : {"base64", "hex", "base64url"}) {
            c->put_EncodingMode(x(mode));
            EXPECT_TRUE(c->CompressStringENC(text, encoded, nullptr));
            EXPECT_TRUE(c->DecompressStringENC(encoded, back, nullptr));
            EXPECT_NE(std::string(back.getUtf8()).find(text.getUtf8()), std::string::npos) << charset << ' ' << mode;
        }
    }
    c->put_Charset(x("windows-1251"));
    // The charset has no such character, and the call must fail and not replace it.
    EXPECT_FALSE(c->CompressString(x("\xE4\xB8\xAD"), packed, nullptr));
    // The mode is still base64url from the loop above, and an exclamation mark is no digit of it.
    EXPECT_FALSE(c->DecompressStringENC(x("!!!"), back, nullptr));

    c->put_Algorithm(x("none"));
    // The name default is taken as utf-8: the bytes pass unchanged, and the property reads back as
    // utf-8.
    c->put_Charset(x("default"));
    packed.clear();
    packed.appendStr("\xC3\xBC");
    EXPECT_TRUE(c->DecompressString(packed, back, nullptr));
    EXPECT_STREQ(back.getUtf8(), "\xC3\xBC");
    XString name;
    c->get_Charset(name);
    EXPECT_STREQ(name.getUtf8(), "utf-8");
}

TEST_F(CompressionObject, OutputsThatAppend) {
    c->put_Algorithm(x("none"));
    c->put_Charset(x("utf-8"));
    ClsBinData* const bytes = ClsBinData::createNewCls();
    ClsStringBuilder* const text = ClsStringBuilder::createNewCls();
    text->m_str.setFromUtf8("one ");
    bytes->m_data.appendStr("two ");
    // Without compression the bytes show directly where the output goes. Both calls add to the
    // target: bytes ends as two one, and then text, which still holds its own one, gets both words
    // behind it.
    EXPECT_TRUE(c->CompressSb(*text, *bytes, nullptr));
    EXPECT_EQ(textOf(bytes->m_data), "two one ");
    EXPECT_TRUE(c->DecompressSb(*bytes, *text, nullptr));
    EXPECT_STREQ(text->m_str.getUtf8(), "one two one ");

    c->put_Algorithm(x("deflate"));
    // The text in the object is no deflate stream. Unpacking in place has to fail without losing
    // the content.
    EXPECT_FALSE(c->DecompressBd(*bytes, nullptr));
    EXPECT_EQ(textOf(bytes->m_data), "two one ");
    DataBuffer piece, out;
    fill(piece, "abc");
    out.appendStr("before");
    EXPECT_TRUE(c->BeginCompressBytes(piece, out, nullptr));
    // Begin clears the output, so the word before is gone, and three bytes are too few for deflate
    // to write anything yet. End does the opposite and appends behind what is there.
    EXPECT_EQ(out.getSize(), 0u);
    out.appendStr("kept");
    EXPECT_TRUE(c->EndCompressBytes(out, nullptr));
    EXPECT_EQ(textOf(out).substr(0, 4), "kept");
    // The word kept has to be removed, or it would be read as the start of the stream.
    out.removeHead(4);
    EXPECT_TRUE(c->DecompressBytes(out, out, nullptr));
    EXPECT_EQ(textOf(out), "abc");
    bytes->deleteSelf();
    text->deleteSelf();
}

// Pieces of compressed text, together, are what the whole gives.
TEST_F(CompressionObject, EncodedPieces) {
    c->put_Algorithm(x("none"));
    const std::string data = noise(1000);
    DataBuffer in, out;
    for (const char* mode : {"base64", "modBase64", "base64url", "base64_mime"}) {
        c->put_EncodingMode(x(mode));
        XString whole, piece;
        fill(in, data);
        EXPECT_TRUE(c->CompressBytesENC(in, whole, nullptr));
        // None of these sizes is a multiple of three, so groups of base64 run across the pieces.
        // The bytes left over must wait for the next call, since padding in the middle would make
        // the text differ from the whole.
        for (size_t size : {1, 4, 100}) {
            std::string text;
            for (size_t at = 0; at < data.size(); at += size) {
                fill(in, data.substr(at, size));
                EXPECT_TRUE(at ? c->MoreCompressBytesENC(in, piece, nullptr)
                               : c->BeginCompressBytesENC(in, piece, nullptr));
                // Each call puts only its new text into piece, and the test joins the parts. The
                // same holds for out on the way back.
                text += piece.getUtf8();
            }
            EXPECT_TRUE(c->EndCompressBytesENC(piece, nullptr));
            text += piece.getUtf8();
            // For base64_mime this also requires the line breaks to fall in the same places as in
            // the whole text.
            EXPECT_EQ(text, whole.getUtf8()) << mode << ' ' << size;

            std::string back;
            for (size_t at = 0; at < text.size(); at += size) {
                const XString part = x(text.substr(at, size));
                EXPECT_TRUE(at ? c->MoreDecompressBytesENC(part, out, nullptr)
                               : c->BeginDecompressBytesENC(part, out, nullptr));
                back += textOf(out);
            }
            EXPECT_TRUE(c->EndDecompressBytesENC(out, nullptr));
            EXPECT_TRUE(back + textOf(out) == data) << mode << ' ' << size;
        }
    }
}

// One character makes no byte, and some codecs can't begin without any.
TEST_F(CompressionObject, EncodedPiecesOfOneCharacter) {
    const std::string data = words(3000);
    DataBuffer in, out;
    fill(in, data);
    for (const char* name : {"ppmd", "bz2", "zlib"}) {
        if (kIsWindows && !strcmp(name, "ppmd")) continue;
        c->put_Algorithm(x(name));
        XString text;
        EXPECT_TRUE(c->CompressBytesENC(in, text, nullptr));
        std::string back;
        for (const char* p = text.getUtf8(); *p; ++p) {
            const XString piece = x(std::string(1, *p));
            EXPECT_TRUE(p == text.getUtf8() ? c->BeginDecompressBytesENC(piece, out, nullptr)
                                            : c->MoreDecompressBytesENC(piece, out, nullptr));
            back += textOf(out);
        }
        // Data that the decoder has held back comes out only here, so out is added once more
        // below.
        EXPECT_TRUE(c->EndDecompressBytesENC(out, nullptr));
        EXPECT_TRUE(back + textOf(out) == data) << name;
    }
}

TEST_F(CompressionObject, CharactersAcrossPieces) {
    c->put_Algorithm(x("none"));
    const std::string text = "a\xC3\xBC\xE4\xB8\xAD\xE3\x82\xA2 \xE6\x97\xA5\xE6\x9C\xAC\xE8\xAA\x9E.";
    for (const char* charset :
         {"utf-8", "utf-16", "utf-16be", "utf-32", "shift_jis", "gb2312", "big5", "iso-2022-jp"}) {
        // Only what the charset has.
        const bool isUnicode = charset[0] == 'u';
        // The Unicode charsets, whose names all start with u, get the full text and a character
        // beyond FFFF, which takes two units in UTF-16. The others get only the end of the text,
        // from its first Japanese word on.
        const std::string part = isUnicode ? text + "\xF0\x9F\x98\x80" : text.substr(text.find("\xE6\x97\xA5"));
        c->put_Charset(x(charset));
        DataBuffer bytes, piece;
        ASSERT_TRUE(c->CompressString(x(part), bytes, nullptr)) << charset;
        XString out;
        std::string back;
        // Single bytes cut every character of more than one byte, and in iso-2022-jp the escape
        // sequences as well. The converter has to keep the unfinished part from call to call.
        for (unsigned int i = 0; i < bytes.getSize(); ++i) {
            piece.clear();
            piece.appendChar(bytes.byteAt(i));
            EXPECT_TRUE(i ? c->MoreDecompressString(piece, out, nullptr)
                          : c->BeginDecompressString(piece, out, nullptr));
            back += out.getUtf8();
        }
        EXPECT_TRUE(c->EndDecompressString(out, nullptr));
        EXPECT_EQ(back + out.getUtf8(), part) << charset;
    }
}

TEST_F(CompressionObject, Files) {
    struct Listener : ProgressEvent {
        void pevPercentDone(int percent, bool&) override { last = percent; }
        int last = 0;
    } listener;
    const std::string data = words(300000);
    const XString plain = x(temp.write("plain", data)), packed = x(temp.path("packed")), back = x(temp.path("back"));
    c->put_Algorithm(x("zlib"));
    EXPECT_TRUE(c->CompressFile(plain, packed, &listener));
    EXPECT_EQ(listener.last, 100);
    // Another program must be able to read the file. The pipe returns the status of cmp, so zero
    // means identical content.
    EXPECT_EQ(runCommand(std::string("zlib-flate -uncompress < ") + packed.getUtf8() + " | cmp - " + plain.getUtf8()),
              0);
    EXPECT_TRUE(c->DecompressFile(packed, back, nullptr));
    EXPECT_TRUE(TempDir::read(back.getUtf8()) == data);
    for (const char* name : {"zlib", "none", "bz2", "lzw", "ppmd"}) {
        if (kIsWindows && !strcmp(name, "ppmd")) continue;
        c->put_Algorithm(x(name));
        // Input and output are one file. It has to be refused before it is opened for writing, and
        // the check behind the loop makes sure that nothing was lost.
        EXPECT_FALSE(c->CompressFile(plain, plain, nullptr)) << name;
        EXPECT_FALSE(c->DecompressFile(plain, plain, nullptr)) << name;
        // A missing file and a directory. Neither can be read, and back must keep its content,
        // which the last line checks.
        for (const std::string& unreadable : {temp.path("missing"), temp.dir()}) {
            EXPECT_FALSE(c->CompressFile(x(unreadable), back, nullptr)) << name;
            EXPECT_FALSE(c->DecompressFile(x(unreadable), back, nullptr)) << name;
        }
    }
    EXPECT_TRUE(TempDir::read(plain.getUtf8()) == data);
    EXPECT_TRUE(TempDir::read(back.getUtf8()) == data);
}

TEST_F(CompressionObject, Streams) {
    ClsStream* const stream = ClsStream::createNewCls();
    for (const std::string& data : {std::string(), std::string("a"), words(300000)}) {
        for (const char* name : {"deflate", "zlib", "bz2", "none", "ppmd"}) {
            if (kIsWindows && !strcmp(name, "ppmd")) continue;
            c->put_Algorithm(x(name));
            DataBuffer in, packed, out;
            fill(in, data);
            stream->Reset();
            EXPECT_TRUE(stream->SetSourceBytes(in));
            EXPECT_TRUE(c->CompressStream(*stream, nullptr)) << name;
            // A stream that has been through once needs a Reset before it can be used again.
            EXPECT_FALSE(c->CompressStream(*stream, nullptr));
            // The body reads and the step appends, so the last piece is added before the end of
            // the stream is tested again.
            for (out.clear(); !stream->get_EndOfStream(); packed.append(out)) stream->ReadBytes(out, nullptr);
            EXPECT_TRUE(c->DecompressBytes(packed, out, nullptr)) << name;
            EXPECT_TRUE(textOf(out) == data) << name;

            stream->Reset();
            EXPECT_TRUE(stream->SetSourceBytes(packed));
            stream->put_SinkFile(x(temp.path("out")));
            EXPECT_TRUE(c->DecompressStream(*stream, nullptr)) << name;
            EXPECT_TRUE(TempDir::read(temp.path("out")) == data) << name;
            stream->put_SinkFile(x(""));

            if (data.size() < 2) continue;
            stream->Reset();
            packed.shorten(100);
            EXPECT_TRUE(stream->SetSourceBytes(packed));
            // Of these names only deflate starts with d and only none with n. For them a stream
            // that was cut short isn't an error; zlib, bz2 and ppmd must report it.
            EXPECT_EQ(c->DecompressStream(*stream, nullptr), name[0] == 'd' || name[0] == 'n') << name;
        }
    }
    struct Stopper : ProgressEvent {
        // Asks to stop from 50 percent on, which has to make CompressStream return false.
        void pevPercentDone(int percent, bool& abort) override { abort = percent >= 50; }
    } stopper;
    c->put_Algorithm(x("deflate"));
    stream->Reset();
    stream->put_SourceFile(x(temp.write("plain", words(300000))));
    EXPECT_FALSE(c->CompressStream(*stream, &stopper));
    stream->deleteSelf();
}

}  // namespace
