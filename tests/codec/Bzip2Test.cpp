/*
 * Checks bzip2 compression of whole buffers, of pieces, behind a size header, and through the
 * ClsBz2 object with files and memory. The bzip2 command serves as the counterpart in both
 * directions. The fixture Bzip2 wraps the codec so that tests can work with strings, and Bz2Object
 * makes a new object for each test. Work in pieces needs a Begin call first, then More for each
 * piece and End, and tests rely on calls out of that order failing.
 */
#include "codec/ClsBz2.h"
#include "codec/CodecTest.h"
#include "codec/ZelvaneBzip2.h"
#include "core/progress/ProgressEvent.h"
#include "core/strings/XString.h"
#include "support/Command.h"
#include "support/Hex.h"
#include "support/Mutations.h"

namespace {

class Bzip2 : public CodecTest {
  protected:
    std::string compress(const std::string& data) {
        DataBuffer in, out;
        fill(in, data);
        EXPECT_TRUE(ZelvaneBzip2::bzipNoHeader(in, out, log, nullptr));
        return textOf(out);
    }
    // The result is filled on failure too, because the tests also check what was unpacked before
    // the error.
    bool expand(const std::string& data, std::string& result) {
        DataBuffer in, out;
        fill(in, data);
        const bool ok = ZelvaneBzip2::unBzipNoHeader(in, out, log, nullptr);
        result = textOf(out);
        return ok;
    }
    // By a new object, in pieces of the given size.
    bool expandPieces(const std::string& data, size_t size, std::string& result) {
        ZelvaneBzip2 codec;
        DataBuffer piece, out;
        // Begin gets an empty piece here, so all data arrives through MoreDecompress, and empty
        // input goes straight from Begin to End. The output is never cleared in between and
        // collects the text of all calls.
        bool ok = codec.BeginDecompress(piece, out, log, nullptr);
        for (size_t at = 0; ok && at < data.size(); at += size) {
            fill(piece, data.substr(at, size));
            ok = codec.MoreDecompress(piece, out, log, nullptr);
        }
        ok = ok && codec.EndDecompress(log);
        result = textOf(out);
        return ok;
    }
};

TEST_F(Bzip2, ThePeerReadsOursAndWeReadIts) {
    for (const std::string& data : samples()) {
        const std::string path = temp.write("data", data), ours = compress(data);
        std::string back;
        EXPECT_TRUE(expand(ours, back));
        EXPECT_TRUE(back == data) << data.size();
        // The option -k keeps the input, which cmp still needs below, and -f overwrites the .bz2
        // of the sample before, since all samples share one path.
        EXPECT_EQ(runCommand("bzip2 -k -f -9 " + path), 0);
        EXPECT_TRUE(expand(TempDir::read(path + ".bz2"), back));
        EXPECT_TRUE(back == data) << data.size();
        // The digit is the block size in units of 100000 bytes. The peer was run with -9, so
        // reading is tested with both sizes.
        EXPECT_EQ(ours.substr(0, 4), "BZh3");
        temp.write("ours.bz2", ours);
        // The status of a pipe is that of its last command, so it is cmp that reports a stream the
        // peer couldn't read fully.
        EXPECT_EQ(runCommand("bzip2 -dc " + temp.path("ours.bz2") + " | cmp - " + path), 0) << data.size();
    }
}

TEST_F(Bzip2, WhatFollowsAStream) {
    // The empty stream is written out by hand: the header BZh9, the mark that ends a stream, and a
    // checksum of zero, with no block between them.
    const std::string a = compress("one "), b = compress("two"), empty = fromHex("425a6839177245385090 00000000");
    // Other bytes after a complete stream are ignored, even when they begin with BZh3, but a
    // second stream that has really begun must be complete. The text of the first one is delivered
    // in either case. Losing just the last byte is a failure although all the text has come out.
    struct {
        std::string stream;
        bool ok;
        const char* text;
    } const cases[] = {
        {a + b, true, "one two"},
        {a + empty + b, true, "one two"},
        {a + "BZh3 is no stream", true, "one "},
        {a + '\0' + b, true, "one "},
        {a + b.substr(0, 6), false, "one "},
        {a + b.substr(0, 20), false, "one "},      // ends early
        {a + b.substr(0, 15) + b, false, "one "},  // is damaged
        {a.substr(0, a.size() - 1), false, "one "},
        {"", true, ""},
        {"no bzip2 data", false, ""},
    };
    for (const auto& c : cases) {
        std::string back;
        EXPECT_EQ(expand(c.stream, back), c.ok) << toHex(c.stream);
        EXPECT_EQ(back, c.text) << toHex(c.stream);
        // Where the input is cut must not change the result. Pieces of one byte split every
        // header, mark and checksum.
        for (size_t size : {1, 7, 50}) {
            EXPECT_EQ(expandPieces(c.stream, size, back), c.ok) << toHex(c.stream);
            EXPECT_EQ(back, c.text) << toHex(c.stream);
        }
    }
}

TEST_F(Bzip2, CompressesInPieces) {
    // With blocks of 300000 bytes this needs three, so blocks fill up in the middle of the work
    // and not only at the end.
    const std::string data = words(700000);
    DataBuffer piece, out;
    ZelvaneBzip2 codec;
    // Before a Begin, More and End have to fail, and these failures must not keep the codec from
    // starting properly below.
    EXPECT_FALSE(codec.EndCompress(out, log, nullptr));
    fill(piece, data.substr(0, 5));
    EXPECT_FALSE(codec.MoreCompress(piece, out, log, nullptr));
    EXPECT_FALSE(codec.MoreDecompress(piece, out, log, nullptr));
    // The piece holds five characters of plain text, which is no bzip2 header.
    EXPECT_TRUE(codec.BeginDecompress(piece, out, log, nullptr) == false);
    EXPECT_TRUE(codec.BeginCompress(piece, out, log, nullptr));
    for (size_t at = 5; at < data.size(); at += 33333) {
        fill(piece, data.substr(at, 33333));
        EXPECT_TRUE(codec.MoreCompress(piece, out, log, nullptr));
    }
    EXPECT_TRUE(codec.EndCompress(out, log, nullptr));
    // The output must be the same bytes as from one call, whatever the size of the pieces.
    EXPECT_TRUE(textOf(out) == compress(data));
}

TEST_F(Bzip2, BehindAHeader) {
    DataBuffer in, packed, out;
    EXPECT_TRUE(ZelvaneBzip2::bzipWithHeader(in, packed));
    // Four fixed bytes, then the size of the unpacked data with its lowest byte first, here zero.
    // For the 50000 bytes further down it is 50c30000, and 4fc30000 in the first false header
    // means 49999.
    EXPECT_EQ(toHex(packed), "e1a794b300000000");
    // Something has to be in the output to show that unpacking zero bytes empties it.
    out.append("x", 1);
    EXPECT_TRUE(ZelvaneBzip2::unBzipWithHeader(packed, out, log));
    EXPECT_TRUE(out.empty());

    const std::string data = words(50000);
    fill(in, data);
    EXPECT_TRUE(ZelvaneBzip2::bzipWithHeader(in, packed));
    EXPECT_TRUE(ZelvaneBzip2::unBzipWithHeader(packed, out, log));
    EXPECT_TRUE(textOf(out) == data);
    // The same buffer is input and output, so the input must not be overwritten before it has been
    // read.
    EXPECT_TRUE(ZelvaneBzip2::bzipWithHeader(out, out));
    EXPECT_TRUE(out.equals(packed));
    EXPECT_TRUE(ZelvaneBzip2::unBzipWithHeader(out, out, log));
    EXPECT_TRUE(textOf(out) == data);

    const std::string whole = textOf(packed);
    const std::string lies[] = {
        whole.substr(0, 4) + fromHex("4fc30000") + whole.substr(8),  // one byte less than it has
        whole.substr(0, 4) + fromHex("ffffffff"), whole.substr(0, whole.size() - 1)};
    for (const std::string& lie : lies) {
        fill(packed, lie);
        EXPECT_FALSE(ZelvaneBzip2::unBzipWithHeader(packed, out, log)) << lie.size();
        EXPECT_TRUE(out.empty());
        // The second header claims 4294967295 bytes with no data behind it. The limit makes sure
        // that such a claim alone doesn't reserve the memory.
        EXPECT_LT(out.getBufSize(), 1000000u);
    }
    // With wrong opening bytes the call fails before it touches the output, unlike the failures
    // above, which empty it.
    fill(packed, "x" + whole);
    out.append("kept", 4);
    EXPECT_FALSE(ZelvaneBzip2::unBzipWithHeader(packed, out, log));
    EXPECT_EQ(textOf(out), "kept");
}

TEST_F(Bzip2, DamagedStreams) {
    const std::string stream = compress(words(3000)) + compress(noise(300));
    // Two streams in a row let the damage also hit the passage from one to the next. Any result is
    // accepted, as long as the decoder comes to an end.
    Mutations(2000).of({stream}, [&](const std::string& damaged) {
        std::string back;
        expand(damaged, back);
    });
}

// ---- The object ----

struct Listener : ProgressEvent {
    // Asks to stop once stopAt is reached. The default of 1000 lies beyond any percentage, so a
    // plain Listener lets the work finish.
    void pevPercentDone(int percent, bool& abort) override {
        last = percent;
        abort = percent >= stopAt;
    }
    int last = 0, stopAt = 1000;
};

class Bz2Object : public CodecTest {
  protected:
    void SetUp() override { m_object = ClsBz2::createNewCls(); }
    void TearDown() override { m_object->deleteSelf(); }
    ClsBz2* m_object = nullptr;
};

TEST_F(Bz2Object, FilesAndMemory) {
    const std::string data = words(400000);
    const XString plain(temp.write("data", data).c_str()), packed(temp.path("packed").c_str()),
        back(temp.path("back").c_str());
    Listener listener;
    EXPECT_TRUE(m_object->CompressFile(plain, packed, &listener));
    EXPECT_EQ(listener.last, 100);
    EXPECT_TRUE(m_object->UncompressFile(packed, back, &listener));
    EXPECT_TRUE(TempDir::read(back.getUtf8()) == data);

    DataBuffer in, bytes, out;
    fill(in, data);
    EXPECT_TRUE(m_object->CompressMemory(in, bytes, nullptr));
    EXPECT_TRUE(textOf(bytes) == TempDir::read(packed.getUtf8()));
    // UncompressMemory adds to what the buffer holds, which is why this text must still be in
    // front afterwards.
    out.append("before ", 7);
    EXPECT_TRUE(m_object->UncompressMemory(bytes, out, nullptr));
    EXPECT_TRUE(textOf(out) == "before " + data);
    out.clear();
    EXPECT_TRUE(m_object->UncompressFileToMem(packed, out, nullptr));
    EXPECT_TRUE(textOf(out) == data);
    EXPECT_TRUE(m_object->UncompressMemToFile(bytes, plain, nullptr));
    EXPECT_TRUE(TempDir::read(plain.getUtf8()) == data);
    out.clear();
    EXPECT_TRUE(m_object->CompressFileToMem(plain, out, nullptr));
    EXPECT_TRUE(out.equals(bytes));
    EXPECT_TRUE(m_object->CompressMemToFile(in, back, nullptr));
    EXPECT_TRUE(TempDir::read(back.getUtf8()) == textOf(bytes));

    // One buffer as both ends.
    EXPECT_TRUE(m_object->UncompressMemory(bytes, bytes, nullptr));
    // Output is appended, so the buffer ends up larger than the unpacked data alone.
    EXPECT_GT(bytes.getSize(), data.size());
}

TEST_F(Bz2Object, FailuresSpareTheInput) {
    const std::string data = words(400000);
    const XString plain(temp.write("data", data).c_str()), other(temp.path("link").c_str());
    // The hard link is a second name for the same file. Comparing the paths wouldn't notice it,
    // and opening it for writing would empty the input.
    ASSERT_EQ(link(plain.getUtf8(), other.getUtf8()), 0);
    EXPECT_FALSE(m_object->CompressFile(plain, plain, nullptr));
    EXPECT_FALSE(m_object->CompressFile(plain, other, nullptr));
    // A missing input must not cost the target its content either; the last check reads it through
    // other.
    EXPECT_FALSE(m_object->CompressFile(XString(temp.path("missing").c_str()), other, nullptr));
    Listener listener;
    listener.stopAt = 50;
    EXPECT_FALSE(m_object->CompressFile(plain, XString(temp.path("out").c_str()), &listener));
    EXPECT_TRUE(TempDir::read(plain.getUtf8()) == data);
    EXPECT_TRUE(TempDir::read(other.getUtf8()) == data);
}

}  // namespace
