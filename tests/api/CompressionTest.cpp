#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <vector>

#include "core/platform/Portable.h"
#include "support/TempDir.h"
#include "zelvane/ZvBaseProgressU.h"
#include "zelvane/ZvBinDataU.h"
#include "zelvane/ZvByteData.h"
#include "zelvane/ZvCompressionU.h"
#include "zelvane/ZvDateTimeU.h"
#include "zelvane/ZvGzipU.h"
#include "zelvane/ZvStreamU.h"
#include "zelvane/ZvString.h"
#include "zelvane/ZvStringBuilderU.h"
#include "zelvane/ZvText.h"
// Behind the others.
#include "support/TimeRecords.h"

namespace {

struct Listener : ZvBaseProgressU {
    void AbortCheck(bool* abort) override { *abort = stops; }
    void PercentDone(int percent, bool*) override { last = percent; }
    bool stops = false;
    int last = 0;
};

// The compressing classes as an application uses them, member by member.
class Compressing : public testing::Test {
  protected:
    Compressing() {
        std::string lines;
        while (lines.size() < 60000) lines += "line " + std::to_string(lines.size() * 7919) + '\n';
        data.append2(lines.data(), static_cast<uint32_t>(lines.size()));
        text.setStringAnsi(lines.c_str());
        plainPath.setStringAnsi(dir.write("plain", lines).c_str());
        packedPath.setStringAnsi(dir.path("packed").c_str());
        backPath.setStringAnsi(dir.path("back").c_str());
    }

    static ZvByteData bytesOf(ZvBinDataU& object) {
        ZvByteData bytes;
        object.GetBinary(bytes);
        return bytes;
    }
    static ZvByteData bytesOf(const ZvString& path) {
        ZvByteData bytes;
        bytes.loadFile(path.getAnsi());
        return bytes;
    }

    struct Member {
        const char* name;
        std::function<bool()> call;
    };
    // Each works, tells when it is done, and fails when it is asked to stop.
    template <class Object>
    void runAll(Object& object, const std::vector<Member>& members) {
        Listener listener;
        object.put_HeartbeatMs(1);
        for (const Member& member : members) {
            SCOPED_TRACE(member.name);
            object.put_EventCallbackObject(nullptr);
            EXPECT_TRUE(member.call());
            object.put_EventCallbackObject(&listener);
            listener.last = 0;
            EXPECT_TRUE(member.call());
            EXPECT_EQ(listener.last, 100);
            listener.stops = true;
            EXPECT_FALSE(member.call());
            listener.stops = false;
        }
        object.put_EventCallbackObject(nullptr);
    }

    const TempDir dir;
    ZvByteData data;
    ZvString text, plainPath, packedPath, backPath;
    ZvByteData out;
    ZvString outText;
};

TEST_F(Compressing, WholeData) {
    ZvCompressionU c, quiet;
    ZvByteData packed;
    ZvString encoded;
    const uint16_t* const all = text.getUtf16();
    const std::vector<Member> members = {
        {"CompressBytes", [&] { return c.CompressBytes(data, out) && out.equals(packed); }},
        {"CompressString", [&] { return c.CompressString(all, out) && out.equals(packed); }},
        {"CompressBytesENC", [&] { return c.CompressBytesENC(data, outText) && outText.equalsStr(encoded); }},
        {"CompressStringENC", [&] { return c.CompressStringENC(all, outText) && outText.equalsStr(encoded); }},
        {"DecompressBytes", [&] { return c.DecompressBytes(packed, out) && out.equals(data); }},
        {"DecompressString", [&] { return c.DecompressString(packed, outText) && outText.equalsStr(text); }},
        {"DecompressBytesENC", [&] { return c.DecompressBytesENC(encoded.getUtf16(), out) && out.equals(data); }},
        {"DecompressStringENC",
         [&] { return c.DecompressStringENC(encoded.getUtf16(), outText) && outText.equalsStr(text); }},
        {"CompressBd",
         [&] {
             ZvBinDataU object;
             object.LoadBinary(data);
             const bool ok = c.CompressBd(object);
             EXPECT_TRUE(bytesOf(object).equals(ok ? packed : data));
             return ok;
         }},
        {"DecompressBd",
         [&] {
             ZvBinDataU object;
             object.LoadBinary(packed);
             const bool ok = c.DecompressBd(object);
             EXPECT_TRUE(bytesOf(object).equals(ok ? data : packed));
             return ok;
         }},
        {"CompressSb",
         [&] {
             ZvStringBuilderU builder;
             ZvBinDataU object;
             builder.Append(all);
             return c.CompressSb(builder, object) && bytesOf(object).equals(packed);
         }},
        {"DecompressSb",
         [&] {
             ZvStringBuilderU builder;
             ZvBinDataU object;
             object.LoadBinary(packed);
             return c.DecompressSb(object, builder) && builder.ContentsEqual(all, true);
         }},
        {"CompressFile",
         [&] {
             return c.CompressFile(plainPath.getUtf16(), packedPath.getUtf16()) && bytesOf(packedPath).equals(packed);
         }},
        {"DecompressFile",
         [&] {
             packed.saveFile(packedPath.getAnsi());
             return c.DecompressFile(packedPath.getUtf16(), backPath.getUtf16()) && bytesOf(backPath).equals(data);
         }},
        {"CompressStream",
         [&] {
             ZvStreamU stream;
             stream.put_SourceFile(plainPath.getUtf16());
             stream.put_SinkFile(packedPath.getUtf16());
             return c.CompressStream(stream) && quiet.DecompressFile(packedPath.getUtf16(), backPath.getUtf16()) &&
                    bytesOf(backPath).equals(data);
         }},
        {"DecompressStream",
         [&] {
             packed.saveFile(packedPath.getAnsi());
             ZvStreamU stream;
             stream.put_SourceFile(packedPath.getUtf16());
             stream.put_SinkFile(backPath.getUtf16());
             return c.DecompressStream(stream) && bytesOf(backPath).equals(data);
         }},
    };
    for (const char16_t* algorithm : {u"deflate", u"zlib", u"bz2", u"ppmd"}) {
        if (kIsWindows && algorithm == std::u16string(u"ppmd")) continue;
        c.put_Algorithm(zvText(algorithm));
        quiet.put_Algorithm(zvText(algorithm));
        ZvString name;
        c.get_Algorithm(name);
        SCOPED_TRACE(name.getAnsi());
        ASSERT_TRUE(c.CompressBytes(data, packed) && c.CompressBytesENC(data, encoded));
        runAll(c, members);
    }
}

// Two pieces, and what the end adds to them.
template <class In, class Out>
bool inPieces(ZvCompressionU& c, bool (ZvCompressionU::*begin)(In, Out&), bool (ZvCompressionU::*more)(In, Out&),
              bool (ZvCompressionU::*end)(Out&), In first, In second, Out& out) {
    Out moreOut, endOut;
    if (!(c.*begin)(first, out) || !(c.*more)(second, moreOut) || !(c.*end)(endOut)) return false;
    out.append(moreOut);
    out.append(endOut);
    return true;
}

TEST_F(Compressing, DataInPieces) {
    using C = ZvCompressionU;
    C c, quiet;
    ZvByteData twice(data), back, packed1, packed2;
    twice.append(data);
    ZvString encoded1, encoded2;
    const uint16_t* const all = text.getUtf16();
    const std::vector<Member> members = {
        {"CompressBytes",
         [&] {
             return inPieces<ZvByteData&>(c, &C::BeginCompressBytes, &C::MoreCompressBytes, &C::EndCompressBytes, data,
                                          data, out) &&
                    quiet.DecompressBytes(out, back) && back.equals(twice);
         }},
        {"CompressString",
         [&] {
             return inPieces(c, &C::BeginCompressString, &C::MoreCompressString, &C::EndCompressString, all, all,
                             out) &&
                    quiet.DecompressBytes(out, back) && back.equals(twice);
         }},
        {"CompressBytesENC",
         [&] {
             return inPieces<ZvByteData&>(c, &C::BeginCompressBytesENC, &C::MoreCompressBytesENC,
                                          &C::EndCompressBytesENC, data, data, outText) &&
                    quiet.DecompressBytesENC(outText.getUtf16(), back) && back.equals(twice);
         }},
        {"CompressStringENC",
         [&] {
             return inPieces(c, &C::BeginCompressStringENC, &C::MoreCompressStringENC, &C::EndCompressStringENC, all,
                             all, outText) &&
                    quiet.DecompressBytesENC(outText.getUtf16(), back) && back.equals(twice);
         }},
        {"DecompressBytes",
         [&] {
             return inPieces<ZvByteData&>(c, &C::BeginDecompressBytes, &C::MoreDecompressBytes, &C::EndDecompressBytes,
                                          packed1, packed2, out) &&
                    out.equals(data);
         }},
        {"DecompressString",
         [&] {
             return inPieces<ZvByteData&>(c, &C::BeginDecompressString, &C::MoreDecompressString,
                                          &C::EndDecompressString, packed1, packed2, outText) &&
                    outText.equalsStr(text);
         }},
        {"DecompressBytesENC",
         [&] {
             return inPieces(c, &C::BeginDecompressBytesENC, &C::MoreDecompressBytesENC, &C::EndDecompressBytesENC,
                             encoded1.getUtf16(), encoded2.getUtf16(), out) &&
                    out.equals(data);
         }},
        {"DecompressStringENC",
         [&] {
             return inPieces(c, &C::BeginDecompressStringENC, &C::MoreDecompressStringENC, &C::EndDecompressStringENC,
                             encoded1.getUtf16(), encoded2.getUtf16(), outText) &&
                    outText.equalsStr(text);
         }},
    };
    for (const char16_t* algorithm : {u"deflate", u"zlib", u"bz2", u"ppmd"}) {
        if (kIsWindows && algorithm == std::u16string(u"ppmd")) continue;
        c.put_Algorithm(zvText(algorithm));
        quiet.put_Algorithm(zvText(algorithm));
        ZvString name;
        c.get_Algorithm(name);
        SCOPED_TRACE(name.getAnsi());
        ASSERT_TRUE(quiet.BeginCompressBytes2(data.getData(), 1000, packed1) &&
                    quiet.MoreCompressBytes2(data.getDataAt(1000), data.getSize() - 1000, packed2));
        packed1.append(packed2);
        ASSERT_TRUE(quiet.EndCompressBytes(packed1));
        packed2.clear();
        packed2.append2(packed1.getDataAt(100), packed1.getSize() - 100);
        packed1.shorten(packed1.getSize() - 100);
        encoded1.clear();
        packed1.encode("base64", encoded1);
        encoded2.clear();
        packed2.encode("base64", encoded2);
        runAll(c, members);
    }
}

TEST_F(Compressing, Gzip) {
    ZvGzipU gzip;
    ZvByteData packed;
    gzip.put_Filename(zvText(u"name"));
    ASSERT_TRUE(gzip.CompressMemory(data, packed));
    const uint16_t *const plain = plainPath.getUtf16(), *const gz = packedPath.getUtf16(),
                          *const back = backPath.getUtf16(), *const utf8 = zvText(u"utf-8");
    packed.saveFile(dir.path("in.gz").c_str());
    const ZvString inPath(dir.path("in.gz").c_str());
    const uint16_t* const in = inPath.getUtf16();
    const auto holdsData = [&](const ZvByteData& gzipped) {
        ZvGzipU quiet;
        ZvByteData content;
        ZvByteData copy(gzipped);
        return quiet.UncompressMemory(copy, content) && content.equals(data);
    };
    const auto clear = [&] {
        out.clear();
        outText.clear();
        return true;
    };
    const std::vector<Member> members = {
        {"CompressMemory", [&] { return clear() && gzip.CompressMemory(data, out) && holdsData(out); }},
        {"CompressString",
         [&] { return clear() && gzip.CompressString(text.getUtf16(), utf8, out) && holdsData(out); }},
        {"CompressFileToMem", [&] { return clear() && gzip.CompressFileToMem(plain, out) && holdsData(out); }},
        {"CompressFile", [&] { return gzip.CompressFile(plain, gz) && holdsData(bytesOf(packedPath)); }},
        {"CompressFile2",
         [&] { return gzip.CompressFile2(plain, zvText(u"x"), gz) && holdsData(bytesOf(packedPath)); }},
        {"CompressMemToFile", [&] { return gzip.CompressMemToFile(data, gz) && holdsData(bytesOf(packedPath)); }},
        {"CompressStringToFile",
         [&] { return gzip.CompressStringToFile(text.getUtf16(), utf8, gz) && holdsData(bytesOf(packedPath)); }},
        {"CompressBd",
         [&] {
             ZvBinDataU object;
             object.LoadBinary(data);
             const bool ok = gzip.CompressBd(object);
             EXPECT_TRUE(ok ? holdsData(bytesOf(object)) : bytesOf(object).equals(data));
             return ok;
         }},
        {"UncompressBd",
         [&] {
             ZvBinDataU object;
             object.LoadBinary(packed);
             const bool ok = gzip.UncompressBd(object);
             EXPECT_TRUE(bytesOf(object).equals(ok ? data : packed));
             return ok;
         }},
        {"UncompressMemory", [&] { return clear() && gzip.UncompressMemory(packed, out) && out.equals(data); }},
        {"UncompressString",
         [&] { return clear() && gzip.UncompressString(packed, utf8, outText) && outText.equalsStr(text); }},
        {"UncompressFile", [&] { return gzip.UncompressFile(in, back) && bytesOf(backPath).equals(data); }},
        {"UncompressMemToFile",
         [&] { return gzip.UncompressMemToFile(packed, back) && bytesOf(backPath).equals(data); }},
        {"UncompressFileToMem", [&] { return clear() && gzip.UncompressFileToMem(in, out) && out.equals(data); }},
        {"UncompressFileToString",
         [&] { return clear() && gzip.UncompressFileToString(in, utf8, outText) && outText.equalsStr(text); }},
    };
    runAll(gzip, members);
}

TEST_F(Compressing, GzipHeaders) {
    ZvGzipU gzip, reader;
    ZvByteData extra, packed;
    extra.appendStr("extra");
    gzip.put_ExtraData(extra);
    gzip.put_Comment(zvText(u"remark"));
    gzip.put_Filename(zvText(u"name"));
    ZvDateTimeU date;
    EXPECT_TRUE(date.SetFromUnixTime(false, 1000000000) && gzip.SetDt(date));
    EXPECT_TRUE(gzip.CompressMemory(data, packed) && gzip.WriteFile(packedPath.getUtf16(), packed));
    EXPECT_TRUE(gzip.ReadFile(packedPath.getUtf16(), out) && out.equals(packed));

    EXPECT_TRUE(reader.ExamineFile(packedPath.getUtf16()));
    reader.get_ExtraData(out);
    EXPECT_TRUE(out.equals(extra));
    reader.get_Comment(outText);
    EXPECT_STREQ(outText.getAnsi(), "remark");
    reader.get_Filename(outText);
    EXPECT_STREQ(outText.getAnsi(), "name");
    ZvDateTimeU* const read = reader.GetDt();
    ASSERT_TRUE(read);
    EXPECT_EQ(read->GetAsUnixTime(false), 1000000000);
    delete read;

    SYSTEMTIME time;
    date.GetAsSystemTime(false, time);
    gzip.put_LastMod(time);
    out.clear();
    EXPECT_TRUE(gzip.CompressMemory(data, out) && out.equals(packed));

    outText.clear();
    EXPECT_TRUE(gzip.Encode(extra, zvText(u"hex"), outText));
    EXPECT_STREQ(outText.getAnsi(), "6578747261");
    out.clear();
    EXPECT_TRUE(gzip.Decode(outText.getUtf16(), zvText(u"hex"), out) && out.equals(extra));
}

}  // namespace
