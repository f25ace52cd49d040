/*
 * Checks gzip packing and unpacking against the gzip command, headers written in hex and many
 * kinds of broken input, first through the Gzip functions, then through a ClsGzip object.
 * GzipFormat::compress makes the plain members from which tests build longer or damaged data.
 * GzipObject adds one ClsGzip per test, whose properties stay set from call to call. The failure
 * tests also look at what remains: output from before the error, and an input left as it was.
 */
#include <unistd.h>

#include <algorithm>
#include <thread>

#include "codec/CodecTest.h"
#include "codec/deflate/ZelvaneDeflate.h"
#include "codec/gzip/ClsGzip.h"
#include "codec/gzip/Gzip.h"
#include "core/base/RefCountedObjectOwner.h"
#include "core/files/FileSys.h"
#include "core/progress/ProgressEvent.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/_zvMemoryDataSource.h"
#include "core/streams/OutputDataBuffer.h"
#include "objects/ClsBinData.h"
#include "support/Command.h"
#include "support/Hex.h"
#include "support/Mutations.h"
#include "support/Texts.h"

namespace {

class GzipFormat : public CodecTest {
  protected:
    // Writes no name, time or comment, so the deflate data begin at byte 10. The last 8 bytes are
    // the CRC-32 and the length, 4 each, low byte first. Tests that cut or change a member count
    // on this.
    std::string compress(const std::string& data) {
        DataBuffer in, out;
        fill(in, data);
        EXPECT_TRUE(Gzip::gzipDb(in, 6, out, log, nullptr));
        return textOf(out);
    }
};

TEST_F(GzipFormat, TheProgramReadsOursAndWeReadIts) {
    for (const std::string& data : samples()) {
        const std::string path = temp.write("data", data), packed = temp.path("ours.gz");
        EXPECT_TRUE(Gzip::gzipFile(path.c_str(), packed.c_str(), nullptr, log));
        // The status of a pipeline is that of its last command, here cmp, so the separate gzip -t
        // is what catches a complaint of gzip itself.
        EXPECT_EQ(runCommand("gzip -t " + packed + " && gzip -dc " + packed + " | cmp - " + path), 0) << data.size();
        EXPECT_EQ(runCommand("cd " + temp.dir() + " && gzip -kf -1 data"), 0);

        DataBuffer in, out;
        fill(in, TempDir::read(path + ".gz"));
        EXPECT_TRUE(Gzip::unGzipData(in, out, log, nullptr));
        EXPECT_TRUE(textOf(out) == data) << data.size();
        // out still holds the text from the call above, so unGzipFile has to replace the content,
        // not append to it.
        EXPECT_TRUE(Gzip::unGzipFile((path + ".gz").c_str(), out, log, nullptr));
        EXPECT_TRUE(textOf(out) == data) << data.size();
        EXPECT_TRUE(Gzip::unGzipFile2(packed.c_str(), temp.path("back").c_str(), log, nullptr));
        EXPECT_TRUE(TempDir::read(temp.path("back")) == data) << data.size();
    }
}

TEST_F(GzipFormat, Headers) {
    EXPECT_EQ(toHex(compress("")),
              "1f8b080000000000000b"
              "0300"
              "0000000000000000");

    GzipHeader header;
    header.filename.setFromUtf8("name");
    header.comment.setFromUtf8("remark");
    header.extra.append("abc", 3);
    header.mtime = 0x01020304;
    DataBuffer bytes;
    // The flags 1c are 04 + 08 + 10, for extra field, name and comment, which follow in this
    // order. Numbers have their low byte first: the time 0x01020304 becomes 04030201, the extra
    // field's length 3 becomes 0300.
    header.write(bytes);
    EXPECT_EQ(toHex(bytes),
              "1f8b081c04030201000b"
              "0300616263" +
                  toHex(std::string("name\0remark\0", 12)));

    const std::string full = textOf(bytes);
    auto consume = [&](const std::string& data) {
        _zvMemoryDataSource source;
        source.initializeMemSource(data.data(), static_cast<unsigned int>(data.size()));
        return Gzip::consumeGzipHeader(source, 0, params, log);
    };
    EXPECT_EQ(consume(full + "more"), full.size());
    // full has 10 + 2 + 3 + 12 = 27 bytes. A cut in the fixed part, in a length or in an
    // unfinished name must give 0.
    for (size_t n = 0; n < full.size(); ++n) EXPECT_EQ(consume(full.substr(0, n)), 0u) << n;
    EXPECT_EQ(consume(fromHex("1f8b0802000000000003 1234")), 12u);  // with a CRC
    EXPECT_EQ(consume(fromHex("1f8b0700000000000003")), 0u);
    EXPECT_EQ(consume(fromHex("1f8b0808000000000003") + std::string(3000000, 'x') + '\0'), 0u);  // no name is that long
    EXPECT_EQ(consume(fromHex("1f9d0800000000000003")), 0u);
}

TEST_F(GzipFormat, InPlace) {
    const std::string content = words(100000), before(100, '#');
    const std::string path = temp.write("file", before + compress(content));
    EXPECT_TRUE(Gzip::inPlaceUnGzipFile(path.c_str(), 100, log, nullptr));
    EXPECT_TRUE(TempDir::read(path) == before + content);

    std::string damaged = compress(content);
    damaged[5000] ^= 0x55;
    temp.write("file", damaged);
    ProgressMonitor stopped;
    stopped.forceAsyncAbort();
    // Three failures with one file: damaged data, a start beyond its end, and an abort. None may
    // change the file or leave a temporary one behind.
    EXPECT_FALSE(Gzip::inPlaceUnGzipFile(path.c_str(), 0, log, nullptr));
    EXPECT_FALSE(Gzip::inPlaceUnGzipFile(path.c_str(), 1000000, log, nullptr));
    EXPECT_FALSE(Gzip::inPlaceUnGzipFile(path.c_str(), 0, log, &stopped));
    EXPECT_TRUE(TempDir::read(path) == damaged);
    EXPECT_NE(access((path + ".tmp").c_str(), F_OK), 0);
}

// ---- The object ----

class GzipObject : public GzipFormat {
  protected:
    // The object comes from createNewCls and goes with deleteSelf, not new and delete. Properties
    // set in one test can't reach another.
    void SetUp() override { gzip = ClsGzip::createNewCls(); }
    void TearDown() override { gzip->deleteSelf(); }

    static XString x(const std::string& s) { return XString(s.c_str()); }
    std::string lastError() { return lastErrorText(*gzip); }
    std::string filename() {
        XString text;
        gzip->get_Filename(text);
        return text.getUtf8();
    }
    ClsGzip* gzip = nullptr;
};

// Garbage in front is skipped, and zeros or garbage behind a good member do no harm. Bytes that
// look like a spoilt signature, one bit off or cut after the first byte, are an error instead.
// Output of good members stays even when a later one fails. A trailer missing altogether passes
// with a note in the log, half a trailer doesn't.
TEST_F(GzipObject, MembersInARow) {
    const std::string one = compress("one "), two = compress("two");
    std::string damaged = one;
    damaged[10] = 7;  // no such type of block
    struct {
        const char* what;
        std::string data;
        bool ok;
        const char* text;
        const char* logged;
    } const cases[] = {
        {"two members", one + two, true, "one two", "Success."},
        {"zeros between them", one + std::string(3000, '\0') + two, true, "one two", "Success."},
        {"garbage in front", "garbage" + two, true, "two", "Success."},
        {"garbage behind", one + "garbage", true, "one ", "Success."},
        {"a damaged second one", one + damaged, false, "one ", "Failed to inflate"},
        {"a second one cut in its header", one + two.substr(0, 5), false, "one ", "Failed to get gzip signature"},
        {"a second one cut in its data", one + two.substr(0, 10), false, "one ", "end early"},
        {"a second one cut in its signature", one + two[0], false, "one ", "Invalid GZip ID"},
        {"a flipped bit in the first signature", "\x1F\x8F" + one.substr(2) + two, false, "", "Invalid GZip ID"},
        {"and in the second", one + "\x1B" + two.substr(1), false, "one ", "Invalid GZip ID"},
        {"a signature in garbage", one + "..\x1F\x8B garbage ....", true, "one ", "Success."},
        {"a wrong length", one.substr(0, one.size() - 1) + "x", false, "one ", "The length of the data isn't"},
        {"no trailer", one.substr(0, one.size() - 8), true, "one ", "prior to CRC32"},
        {"half a trailer", one.substr(0, one.size() - 3), false, "one ", "Failed to get CRC32 and ISIZE"},
        {"a wrong CRC-32", one.substr(0, one.size() - 8) + "xxxx" + one.substr(one.size() - 4), false, "one ",
         "The CRC-32 of the data isn't"},
        {"nothing", "", false, "", "Failed to get 1st gzip signature bytes"},
        {"an archive", "PK\3\4" + one, false, "", "This is a zip archive, not a GZIP."},
        {"damaged", damaged, false, "", "Failed to inflate"},
    };
    for (const auto& c : cases) {
        DataBuffer in, out;
        fill(in, c.data);
        EXPECT_EQ(gzip->UncompressMemory(in, out, nullptr), c.ok) << c.what;
        EXPECT_EQ(textOf(out), c.text) << c.what;
        EXPECT_NE(lastError().find(c.logged), std::string::npos) << c.what << '\n' << lastError();
    }
}

TEST_F(GzipObject, ReservesWhatTheTrailerTells) {
    const std::string content = words(300000), packed = compress(content);
    // The highest byte of the length becomes FF, a claim of at least 0xFF000000 bytes, about 4 GB.
    const std::string tooMuch = packed.substr(0, packed.size() - 1) + "\xFF";
    // room is the largest buffer accepted. For one member the trailer is right, so 1024 spare
    // bytes must do. For two, the last trailer tells just the 3 bytes of "two", and growing may
    // take four times the content. The false claim must be held to 20 times the packed size.
    struct {
        const std::string data;
        bool ok;
        size_t length, room;
    } const cases[] = {{packed, true, content.size(), content.size() + 1024},
                       {packed + compress("two"), true, content.size() + 3, 4 * content.size()},
                       {tooMuch, false, content.size(), 20 * packed.size() + 1024}};
    for (const auto& c : cases) {
        DataBuffer in, out;
        fill(in, c.data);
        EXPECT_EQ(gzip->UncompressMemory(in, out, nullptr), c.ok);
        EXPECT_EQ(out.getSize(), c.length);
        EXPECT_LE(out.getBufSize(), c.room);
    }
}

// Only bad data are forgiven behind a good member.
TEST_F(GzipObject, PeerSendsThroughAPipe) {
    const std::string content = noise(100000), packed = compress(content), pipe = temp.path("pipe");
    for (const bool isWhole : {true, false}) {
        // The last byte is the top byte of the second member's length: zero is its true value for
        // 100000 bytes, x makes it wrong. Both contents come out either way, but the wrong length
        // must be reported.
        const std::string file =
            temp.write("in", packed + packed.substr(0, packed.size() - 1) + (isWhole ? '\0' : 'x'));
        ASSERT_EQ(runCommand("rm -f " + pipe + " && mkfifo " + pipe), 0);
        // Opening a pipe waits for the other end, so writing and reading need two threads.
        std::thread writer([&] { runCommand("cat " + file + " > " + pipe); });
        DataBuffer out;
        EXPECT_EQ(gzip->UncompressFileToMem(x(pipe), out, nullptr), isWhole);
        EXPECT_TRUE(textOf(out) == content + content);
        writer.join();
    }
}

TEST_F(GzipObject, AFullDiskIsNoSuccess) {
    struct FullDisk : OutputDataBuffer {
        using OutputDataBuffer::OutputDataBuffer;
        // Writes of 10 bytes or more fail: the 5 bytes of "short" pass, the 32 of the second text
        // don't.
        bool _writeBytes(const char* data, unsigned int n, _zvIoParams& p, LogBase& l) override {
            return n < 10 && OutputDataBuffer::_writeBytes(data, n, p, l);
        }
    };
    const std::string data = compress("short") + compress("longer than the rest of the disk");
    _zvMemoryDataSource source;
    source.initializeMemSource(data.data(), static_cast<unsigned int>(data.size()));
    DataBuffer out;
    FullDisk output(&out);
    unsigned int mtime;
    EXPECT_FALSE(gzip->unGzip(source, &output, mtime, false, params, log));
    EXPECT_EQ(textOf(out), "short");
}

TEST_F(GzipObject, AFailedReadIsNoSuccess) {
    struct BadDisk : _zvMemoryDataSource {
        bool _readSource(char* buf, unsigned int max, unsigned int& got, bool& eof, _zvIoParams& p, unsigned int wait,
                         LogBase& l) override {
            // Brings at most 1000 bytes at a time and fails from position 3000 on, which lies in
            // the 5000 zeros between the members.
            return _getCurIdx64() < 3000 &&
                   _zvMemoryDataSource::_readSource(buf, std::min(max, 1000u), got, eof, p, wait, l);
        }
    };
    const std::string data = compress("good") + std::string(5000, '\0') + compress("lost");
    BadDisk source;
    source.initializeMemSource(data.data(), static_cast<unsigned int>(data.size()));
    DataBuffer out;
    OutputDataBuffer output(&out);
    unsigned int mtime;
    // Stopping in the zeros looks like a harmless end of the data; the failed read is what shows
    // that something may be lost.
    EXPECT_FALSE(gzip->unGzip(source, &output, mtime, false, params, log));
    EXPECT_EQ(textOf(out), "good");
}

TEST_F(GzipObject, FilesKeepTheirNameAndTime) {
    const std::string data = words(50000), path = temp.write("a.txt", data), folder = temp.path("folder");
    ASSERT_EQ(runCommand("mkdir " + folder + " && touch -d @1000000000 " + path), 0);
    EXPECT_TRUE(gzip->CompressFile(x(path), x(folder), nullptr));
    const std::string packed = folder + "/a.txt.gz";
    EXPECT_EQ(runCommand("gzip -dc " + packed + " | cmp - " + path), 0);

    // Emptied so that the name found next must come from the header.
    gzip->put_Filename(x(""));
    EXPECT_TRUE(gzip->ExamineFile(x(packed)));
    EXPECT_EQ(filename(), path);
    EXPECT_TRUE(gzip->UncompressFile(x(packed), x(folder), nullptr));
    EXPECT_TRUE(TempDir::read(folder + "/a.txt") == data);
    EXPECT_EQ(FileSys::fileLastModUnix32(x(folder + "/a.txt"), nullptr), 1000000000u);
    gzip->put_UseCurrentDate(true);
    EXPECT_TRUE(gzip->UncompressFile(x(packed), x(temp.path("b")), nullptr));
    EXPECT_GT(FileSys::fileLastModUnix32(x(temp.path("b")), nullptr), 1000000000u);

    EXPECT_TRUE(gzip->CompressFile2(x(path), x("inner/name"), x(packed), nullptr));
    EXPECT_TRUE(gzip->ExamineFile(x(packed)));
    EXPECT_EQ(filename(), "inner/name");
    for (const char* const name : {"\xC3\xBC.txt", "\xFC.txt"}) {  // as gzip has it, and we
        // The name flag 08 is set, then come the name with its closing zero and an empty member
        // without its own 10-byte header. C3 BC is ü in UTF-8 and FC is ü in Latin-1; both must
        // give the same name.
        temp.write("named", fromHex("1f8b0808000000000003") + name + '\0' + compress("").substr(10));
        EXPECT_TRUE(gzip->ExamineFile(x(temp.path("named"))));
        EXPECT_EQ(filename(), "\u00FC.txt");
    }
}

// Without an output path, the header names the file, but never its directory.
TEST_F(GzipObject, OutputsNamedByTheHeader) {
    // Outputs without a path land in the working directory. It belongs to the whole process, so it
    // is saved here and put back at the end.
    char before[4096];
    ASSERT_TRUE(getcwd(before, sizeof before));
    ASSERT_EQ(chdir(temp.dir().c_str()), 0);
    DataBuffer in, packed;
    fill(in, "content");
    gzip->put_Filename(x("../../elsewhere/name"));
    EXPECT_TRUE(gzip->CompressMemory(in, packed, nullptr));
    // The header says ../../elsewhere/name, of which just the last part may be used.
    EXPECT_TRUE(gzip->UncompressMemToFile(packed, x(""), nullptr));
    EXPECT_EQ(TempDir::read("name"), "content");

    // A name that is the input's own.
    temp.write("name", textOf(packed));
    // The output would overwrite the data being read, so the call is refused.
    EXPECT_FALSE(gzip->UncompressFile(x("name"), x(""), nullptr));
    EXPECT_TRUE(TempDir::read("name") == textOf(packed));

    temp.write("other.gz", compress("nameless"));
    EXPECT_TRUE(gzip->UncompressFile(x("other.gz"), x(""), nullptr));
    EXPECT_EQ(TempDir::read("other"), "nameless");
    ASSERT_EQ(chdir(before), 0);
}

TEST_F(GzipObject, FailuresSpareTheInput) {
    struct Stopper : ProgressEvent {
        void pevPercentDone(int percent, bool& abort) override { abort = percent >= 50; }
    } stopper;
    const std::string data = words(1000000), path = temp.write("data", data), packed = temp.path("packed");
    EXPECT_FALSE(gzip->CompressFile(x(path), x(path), nullptr));
    EXPECT_FALSE(gzip->CompressFile(x(path), x(packed), &stopper));
    EXPECT_TRUE(TempDir::read(path) == data);
    EXPECT_TRUE(gzip->CompressFile(x(path), x(packed), nullptr));
    const std::string good = TempDir::read(packed);
    EXPECT_FALSE(gzip->UncompressFile(x(packed), x(temp.dir()), nullptr));  // no extension to take away
    EXPECT_FALSE(gzip->UncompressFile(x(packed), x(path), &stopper));
    // path was the output of the stopped call, so from here on the text in memory is used, not the
    // file.
    EXPECT_TRUE(TempDir::read(packed) == good);

    ClsBinData* const bytes = ClsBinData::createNewCls();
    fill(bytes->m_data, data);
    // CompressBd puts its result in place of the content, so a stopped run must leave the old
    // bytes there.
    EXPECT_FALSE(gzip->CompressBd(*bytes, &stopper));
    EXPECT_FALSE(gzip->UncompressBd(*bytes, nullptr));
    EXPECT_TRUE(textOf(bytes->m_data) == data);
    EXPECT_TRUE(gzip->CompressBd(*bytes, nullptr));
    EXPECT_LT(bytes->m_data.getSize(), data.size());
    EXPECT_TRUE(gzip->UncompressBd(*bytes, nullptr));
    EXPECT_TRUE(textOf(bytes->m_data) == data);
    bytes->deleteSelf();
}

TEST_F(GzipObject, Properties) {
    gzip->put_CompressionLevel(12);
    EXPECT_EQ(gzip->get_CompressionLevel(), 9);
    gzip->put_CompressionLevel(-1);
    EXPECT_EQ(gzip->get_CompressionLevel(), 0);

    // This date is 1000000000 seconds after the start of 1970, or 0x3b9aca00, which the header
    // holds low byte first as 00ca9a3b.
    gzip->put_LastModStr(x("Sun, 09 Sep 2001 01:46:40 +0000"));
    DataBuffer in, packed;
    fill(in, "x");
    EXPECT_TRUE(gzip->CompressMemory(in, packed, nullptr));
    EXPECT_EQ(toHex(packed).substr(0, 20), "1f8b080000ca9a3b000b");
    XString text;
    gzip->get_LastModStr(text);
    gzip->put_LastModStr(text);
    // Refused dates must leave the earlier value, as the same header bytes show.
    for (const char* refused : {"no date", "Mon, 28 Dec 2026 10:00:00 XYZ"}) gzip->put_LastModStr(x(refused));
    packed.clear();
    EXPECT_TRUE(gzip->CompressMemory(in, packed, nullptr));
    EXPECT_EQ(toHex(packed).substr(0, 20), "1f8b080000ca9a3b000b");
}

TEST_F(GzipObject, Texts) {
    const XString text = x("Z\xC3\xBCrich"), utf8 = x("utf-8"), latin = x("iso-8859-1"), hex = x("hex");
    XString packed, back;
    EXPECT_TRUE(gzip->DeflateStringENC(text, latin, hex, packed));
    DataBuffer raw, content;
    raw.appendEncoded(packed.getUtf8(), "hex");
    EXPECT_TRUE(ZelvaneDeflate::inflateDbPM(false, raw, content, false, nullptr, log));
    // Six bytes, with ü as the single fc of Latin-1; UTF-8 would make seven, with c3bc.
    EXPECT_EQ(toHex(content), "5afc72696368");
    EXPECT_TRUE(gzip->InflateStringENC(packed, latin, hex, back));
    EXPECT_STREQ(back.getUtf8(), text.getUtf8());
    EXPECT_FALSE(gzip->InflateStringENC(x("07"), latin, hex, back));

    for (const XString* charset : {&utf8, &latin}) {
        EXPECT_TRUE(gzip->CompressStringENC(text, *charset, x("base64"), packed));
        EXPECT_TRUE(gzip->UncompressStringENC(packed, *charset, x("base64"), back));
        EXPECT_STREQ(back.getUtf8(), text.getUtf8());
    }
}

TEST_F(GzipObject, Xfdl) {
    const std::string xml = "<?xml version=\"1.0\" encoding=\"iso-8859-1\"?><a>\xFC</a>";
    // One record is a 2-byte length, high byte first, two more bytes, left zero here, and a zlib
    // stream. The length is put into a single byte, so a packed part must stay below 256 bytes.
    auto record = [&](const std::string& part) {
        DataBuffer in, out;
        fill(in, part);
        ZelvaneDeflate::deflateDb(true, in, out, 6, nullptr, log);
        const std::string packed = textOf(out);
        return fromHex("00") + static_cast<char>(packed.size()) + fromHex("0000") + packed;
    };
    auto form = [](const char* firstLine, const std::string& body) {
        StringBuffer text(firstLine);
        text.appendBase64(bytesOf(body), static_cast<unsigned int>(body.size()));
        return x(text.getString());
    };
    const char* const asc = "application/vnd.xfdl; content-encoding=\"asc-gzip\"\n";
    XString out;
    EXPECT_TRUE(gzip->XfdlToXml(form("application/vnd.xfdl; content-encoding=\"base64-gzip\"\n", compress(xml)), out));
    EXPECT_NE(std::string(out.getUtf8()).find("<a>\xC3\xBC</a>"), std::string::npos);
    // The cut after 20 characters falls just before encoding=, so the records must be joined
    // before the charset can be known.
    out.copyFromX(form(asc, record(xml.substr(0, 20)) + record(xml.substr(20))));
    // out is input and output at once; the result mustn't overwrite what is still to be read.
    EXPECT_TRUE(gzip->XfdlToXml(out, out));
    EXPECT_NE(std::string(out.getUtf8()).find("<a>\xC3\xBC</a>"), std::string::npos);

    EXPECT_FALSE(gzip->XfdlToXml(form(asc, ""), out));
    // The middle record has length 1 and the byte ff, which is no zlib stream. Good records around
    // it don't save the form.
    EXPECT_FALSE(gzip->XfdlToXml(form(asc, record("good") + fromHex("00010000ff") + record("good")), out));
    EXPECT_FALSE(gzip->XfdlToXml(form(asc, record("good") + fromHex("ffff0000ff")), out));
}

// No particular result is demanded, as some changes leave the data valid. What counts is that both
// ways of reading return from each damaged input.
TEST_F(GzipObject, DamagedFiles) {
    DataBuffer in, packed;
    fill(in, words(2000));
    // Name and extra field lengthen the header, so that changes can also hit its variable parts.
    gzip->put_Filename(x("name"));
    gzip->put_ExtraData(in);
    EXPECT_TRUE(gzip->CompressMemory(in, packed, nullptr));
    Mutations(2000).of({textOf(packed) + compress("second")}, [&](const std::string& damaged) {
        DataBuffer bytes, out;
        fill(bytes, damaged);
        gzip->UncompressMemory(bytes, out, nullptr);
        Gzip::unGzipData(bytes, out, log, nullptr);
    });
}

}  // namespace
