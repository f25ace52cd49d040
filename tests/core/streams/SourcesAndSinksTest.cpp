#include <gtest/gtest.h>
#ifndef _WIN32
#include <sys/fsuid.h>
#endif
#include <sys/stat.h>
#include <unistd.h>

#include <climits>
#include <filesystem>
#include <iterator>
#include <memory>
#include <string>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/_zvFileDataSource.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/_zvMemoryDataSource.h"
#include "core/streams/BufferedOutput.h"
#include "core/streams/BufferedSource.h"
#include "core/streams/DataTransform.h"
#include "core/streams/EnclosedOutput.h"
#include "core/streams/MemDataObjSource.h"
#include "core/streams/MemoryData.h"
#include "core/streams/OutputDataBuffer.h"
#include "core/streams/OutputFile.h"
#include "core/streams/OutputNull.h"
#include "core/streams/OutputPipeCrlf.h"
#include "core/streams/PartOutput.h"
#include "support/Hex.h"
#include "support/TempDir.h"

namespace {

std::string pattern(size_t n) {
    std::string s(n, 0);
    for (size_t i = 0; i < n; ++i) s[i] = static_cast<char>(i * 31 + (i >> 8));
    return s;
}

struct Flip : DataTransform {
    bool _transformDecode(unsigned char* data, unsigned int n, LogBase&) override {
        for (unsigned int i = 0; i < n; ++i) data[i] ^= 0x20;
        return true;
    }
    bool _transformEncode(unsigned char* data, unsigned int n, LogBase& log) override {
        return _transformDecode(data, n, log);
    }
};

struct AbortAtOnce : ProgressEvent {
    void pevAbortCheck(bool& abort) override { abort = true; }
};

class Streams : public testing::Test {
  protected:
    LogNull log;
    _zvIoParams params;
    TempDir temp;
};

TEST_F(Streams, CrcMatchesKnownValuesHoweverTheDataIsCut) {
    EXPECT_EQ(ZipCRC::getCRC("123456789", 9), 0xCBF43926u);
    EXPECT_EQ(ZipCRC::getCRC("", 0), 0u);
    std::string data = pattern(5000);
    unsigned int whole = ZipCRC::getCRC(data.data(), 5000);
    for (unsigned int cut : {1u, 15u, 64u, 100u, 4096u, 4999u}) {
        ZipCRC crc;
        crc.moreData(data.data(), cut);
        crc.moreData(data.data() + cut, 5000 - cut);
        EXPECT_EQ(crc.endStream(), whole) << cut;
    }
    unsigned int byStep = 0xFFFFFFFFu;
    for (char c : data) byStep = ZipCRC::step(byStep, static_cast<unsigned char>(c));
    EXPECT_EQ(~byStep, whole);
}

TEST_F(Streams, CopyDecodesAndChecksumsWhatIsStored) {
    std::string data = pattern(50000);
    _zvMemoryDataSource source;
    source.initializeMemSource(data.data(), 50000);
    source.m_computeCrc = true;
    source.setDecoder(new Flip);
    DataBuffer result;
    OutputDataBuffer sink(&result);
    long long copied = 0;
    ASSERT_TRUE(source.copyToOutput(sink, copied, params, 0, log));
    EXPECT_EQ(copied, 50000);
    EXPECT_EQ(source.getFinalCrc(), ZipCRC::getCRC(data.data(), 50000));
    std::string decoded = data;
    for (char& c : decoded) c ^= 0x20;
    EXPECT_TRUE(stringOf(result) == decoded);
}

TEST_F(Streams, CopyOfNBytesNeedsThemAll) {
    _zvMemoryDataSource source;
    source.initializeMemSource("0123456789", 10);
    DataBuffer result;
    OutputDataBuffer sink(&result);
    EXPECT_TRUE(source.copyNToOutput(sink, 0, params, 0, log));
    EXPECT_TRUE(source.copyNToOutput(sink, 4, params, 0, log));
    EXPECT_EQ(stringOf(result), "0123");
    EXPECT_FALSE(source.copyNToOutput(sink, 7, params, 0, log));
}

TEST_F(Streams, AbortEndsACopy) {
    AbortAtOnce event;
    ProgressMonitor monitor(&event, 1, 100, 100000);
    std::string data = pattern(100000);
    _zvMemoryDataSource source;
    source.initializeMemSource(data.data(), 100000);
    OutputNull sink;
    long long copied = 0;
    EXPECT_FALSE(source.copyToOutputPM(sink, copied, &monitor, log));
    EXPECT_LT(copied, 100000);
    EXPECT_TRUE(sink.m_failed);
}

TEST_F(Streams, FileSourceFindsValuesAcrossBlocksAndSeeksBack) {
    std::string data = pattern(150000);
    const std::string mark("\xF1\xF2\xF3\xF4", 4);
    data.replace(65534, 4, mark);
    _zvFileDataSource source;
    ASSERT_FALSE(source.openDataSourceFileUtf8(temp.path("missing").c_str(), log));
    EXPECT_EQ(source.m_openError, 2);
    ASSERT_TRUE(source.openDataSourceFileUtf8(temp.write("a.bin", data).c_str(), log));
    ASSERT_TRUE(source.scanForLong(0xF4F3F2F1u, log));
    EXPECT_EQ(source._getCurIdx64(), 65538);

    DataBuffer rest;
    OutputDataBuffer sink(&rest);
    long long copied;
    ASSERT_TRUE(source.copyToOutput(sink, copied, params, 0, log));
    EXPECT_TRUE(stringOf(rest) == data.substr(65538));
    EXPECT_TRUE(source.endOfStream());
    ASSERT_TRUE(source.fseekRelative64(-10, log));
    EXPECT_FALSE(source.endOfStream());
    char last[10];
    EXPECT_EQ(source.readBytes(last, 10, params, 0, log), 10u);
    EXPECT_EQ(std::string(last, 10), data.substr(149990));
}

TEST_F(Streams, MemorySinkOverwritesInPlaceAndFillsGaps) {
    DataBuffer result;
    result.append("0123456789", 10);
    OutputDataBuffer sink(&result);
    ASSERT_TRUE(sink.fseekAbsolute64(2, log));
    ASSERT_TRUE(sink.writeString("abc", params, log));
    EXPECT_EQ(stringOf(result), "01abc56789");
    ASSERT_TRUE(sink.fseekAbsolute64(12, log));
    ASSERT_TRUE(sink.writeString("x", params, log));
    EXPECT_EQ(stringOf(result), std::string("01abc56789\0\0x", 13));
}

TEST_F(Streams, MemorySinkMovesToAFileOnceItIsTooLarge) {
    std::string data = pattern(3000);
    DataBuffer result;
    OutputDataBuffer sink(&result);
    sink.setReroute(1000, temp.path("big").c_str());
    for (int i = 0; i < 3; ++i) ASSERT_TRUE(sink.writeBytes(data.data() + i * 1000, i ? 1000 : 900, params, log));
    EXPECT_TRUE(sink.wasRerouted());
    EXPECT_TRUE(result.empty());
    sink.closeRerouted();
    EXPECT_TRUE(TempDir::read(temp.path("big")) == data.substr(0, 900) + data.substr(1000));
}

TEST_F(Streams, MemorySinkKeepsItsPlaceWhenItMovesToAFile) {
    DataBuffer result;
    OutputDataBuffer sink(&result);
    sink.setReroute(100, temp.path("big").c_str());
    ASSERT_TRUE(sink.writeString(std::string(50, 'a').c_str(), params, log));
    ASSERT_TRUE(sink.fseekAbsolute64(10, log));
    ASSERT_TRUE(sink.writeString(std::string(90, 'b').c_str(), params, log));
    sink.closeRerouted();
    EXPECT_EQ(TempDir::read(temp.path("big")), std::string(10, 'a') + std::string(90, 'b'));
}

TEST_F(Streams, FromFileToFileEachGoesOnWhereItStands) {
    const std::string data = pattern(300000);
    _zvFileDataSource source;
    ASSERT_TRUE(source.openDataSourceFileUtf8(temp.write("from", data).c_str(), log));
    int error = 0;
    std::unique_ptr<OutputFile> sink(OutputFile::openForWriteUtf8(temp.path("to").c_str(), error, log));
    ASSERT_TRUE(sink);
    // Both hold something in their buffers at each step.
    char head[10];
    ASSERT_EQ(source.readBytes(head, 10, params, 0, log), 10u);
    ASSERT_TRUE(sink->writeBytes(head, 10, params, log));
    ASSERT_TRUE(source.copyNToOutput(*sink, 100000, params, 0, log));
    EXPECT_EQ(source._getCurIdx64(), 100010);
    EXPECT_EQ(sink->ftell64(), 100010);
    ASSERT_TRUE(source.fseekRelative64(-10, log));
    ASSERT_TRUE(sink->writeString("middle", params, log));
    long long copied = 0;
    ASSERT_TRUE(source.copyToOutput(*sink, copied, params, 0, log));
    EXPECT_EQ(copied, 200000);
    EXPECT_EQ(source.getByteCount64(), 300010u);
    EXPECT_EQ(sink->getByteCount64(), 300016u);
    ASSERT_TRUE(sink->closeHandle());
    EXPECT_TRUE(TempDir::read(temp.path("to")) == data.substr(0, 100010) + "middle" + data.substr(100000));
}

TEST_F(Streams, FileSinkWritesIntoAPipeInsteadOfReplacingIt) {
    const std::string path = temp.path("pipe");
    ASSERT_EQ(mkfifo(path.c_str(), 0600), 0);
    std::unique_ptr<OutputFile> sink(OutputFile::createFileUtf8(path.c_str(), log));
    ASSERT_TRUE(sink);
    struct stat st;
    ASSERT_EQ(stat(path.c_str(), &st), 0);
    EXPECT_TRUE(S_ISFIFO(st.st_mode));
}

TEST_F(Streams, FileSinkNeverReplacesADirectory) {
    const std::string path = temp.path("directory");
    ASSERT_EQ(mkdir(path.c_str(), 0700), 0);
    int code = 0;
    EXPECT_FALSE(OutputFile::createFileUtf8(path.c_str(), log));
    EXPECT_FALSE(OutputFile::openForWriteUtf8(path.c_str(), code, log));
    EXPECT_EQ(rmdir(path.c_str()), 0);
}

// What a download of one source does.
struct Part : PartOutput {
    explicit Part(const std::string& path, const char* source = "here") : PartOutput(XString(path.c_str()), source) {}
    bool run(const char* version, const char* text, bool goesWell = true) {
        LogNull log;
        _zvIoParams params;
        return begin(StringBuffer(version), log) && writeString(text, params, log) && finish(goesWell, log);
    }
    bool goOn(const char* version, const char* text, bool goesWell = true) {
        LogNull log;
        _zvIoParams params;
        if (resume(version, log) <= 0) return run(version, text, goesWell);
        return writeString(text, params, log) && finish(goesWell, log);
    }
};

TEST_F(Streams, ADownloadHeedsRights) {
    std::filesystem::create_directory(temp.path("closed"));
    const std::string path = temp.write("f", "old"), open = temp.write("closed/f", "old"), link = temp.path("link");
    chmod(path.c_str(), 0444);
    chmod(open.c_str(), 0666);
#ifndef _WIN32
    chmod(temp.dir().c_str(), 0777);
    std::filesystem::create_symlink(temp.write("another's", "old"), link);
    setfsuid(65534);  // for this thread's files only; root may write all
    EXPECT_TRUE(Part(link).run("1", "new"));
    EXPECT_TRUE(std::filesystem::is_symlink(link));
    EXPECT_EQ(TempDir::read(link), "new");
#endif
    EnclosedDir dir;
    EXPECT_FALSE(Part(path).run("1", "new"));
    EXPECT_TRUE(dir.open(temp.dir().c_str(), log));
    EXPECT_FALSE(EnclosedOutput(dir, "f").createForDownload(log));
    EXPECT_TRUE(Part(open).run("1", "new"));  // itself
#ifndef _WIN32
    setfsuid(geteuid());
#endif
    EXPECT_EQ(TempDir::read(path), "old");
    EXPECT_EQ(TempDir::read(open), "new");
    chmod(path.c_str(), 0644);
}

TEST_F(Streams, APartGetsItsNameWhenItIsWhole) {
    for (const std::string& name : {std::string("f"), std::string(255, 'x')}) {
        const std::string path = temp.write(name, "old");
        EXPECT_FALSE(Part(path).run("1", "lost", false) || Part(path).run("1", "a", false));
        EXPECT_EQ(TempDir::read(path), "old");
        EXPECT_TRUE(Part(path).goOn("1", "b"));
        EXPECT_EQ(TempDir::read(path), "ab");
        EXPECT_TRUE(Part(path).goOn("1", "c"));  // nothing was left beside it
        EXPECT_EQ(TempDir::read(path), "abc");
        EXPECT_FALSE(Part(path).run("1", "a", false) || Part(path).goOn("2", "", false));
        EXPECT_TRUE(Part(path).goOn("2", "new"));
        EXPECT_FALSE(Part(path).run("1", "a", false));
        EXPECT_TRUE(Part(path, "there").goOn("1", "other"));
        EXPECT_EQ(TempDir::read(path), "other");
        std::filesystem::remove(path);
        EXPECT_TRUE(std::filesystem::is_empty(temp.dir()));
    }
}

TEST_F(Streams, APartIsSomebodysOwn) {
    const std::string path = temp.path("f"), foreign = temp.write("f.part", "a browser's");
    Part first(path), second(path), third(path);
    ASSERT_TRUE(first.begin(StringBuffer("1"), log));
    ASSERT_TRUE(first.writeString("1", params, log));
    EXPECT_TRUE(second.goOn("1", "2", false) || TempDir::read(temp.path("f.3.part")) == "2");
    EXPECT_TRUE(third.goOn("1", "3"));
    EXPECT_EQ(TempDir::read(path), "23");
    EXPECT_TRUE(first.finish(true, log));
    EXPECT_EQ(TempDir::read(path), "1");
    EXPECT_EQ(TempDir::read(foreign), "a browser's");
    std::filesystem::remove(foreign);
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(temp.dir()), {}), 1);
#ifndef _WIN32
    // Another program knows nothing of ours.
    ASSERT_TRUE(first.begin(StringBuffer("1"), log));
    ASSERT_TRUE(first.writeString("4", params, log));
    ASSERT_EQ(std::system(("cd " + temp.dir() + " && echo 5 > 5 && mv 5 f.part").c_str()), 0);
    EXPECT_FALSE(first.finish(true, log));
    EXPECT_EQ(TempDir::read(path), "1");
#endif
}

TEST_F(Streams, FileSinkReportsAFullDisk) {
    bool ok = false;
    int code = 0;
    OutputFile sink("/dev/full", OutputFile::kContinue, ok, code, log);
    ASSERT_TRUE(ok);
    sink.writeString("lost", params, log);
    EXPECT_FALSE(sink.closeHandle());
    EXPECT_TRUE(sink.m_failed);
}

TEST_F(Streams, LineEndsDoNotDependOnHowTheTextIsCut) {
    const struct {
        int mode;
        const char* expected;
    } cases[] = {{1, "a\r\nb\r\nc\r\nd\r\n\r\ne"}, {2, "a\nb\nc\nd\n\ne"}, {3, "a\rb\rc\rd\r\re"}};
    const std::string text = "a\nb\r\nc\rd\n\ne";
    for (const auto& c : cases)
        for (size_t cut = 0; cut <= text.size(); ++cut) {
            DataBuffer result;
            OutputDataBuffer sink(&result);
            OutputPipeCrlf filter;
            filter.m_downstream = &sink;
            filter.m_mode = c.mode;
            ASSERT_TRUE(filter.writeStringN(text.data(), static_cast<unsigned int>(cut), params, log));
            ASSERT_TRUE(filter.writeString(text.c_str() + cut, params, log));
            EXPECT_EQ(stringOf(result), c.expected) << cut;
        }
}

TEST_F(Streams, WindowOfAStoreInMemoryAndInAFile) {
    std::string data = pattern(100);
    std::string path = temp.write("store", data);
    for (bool inFile : {false, true}) {
        MemoryData store;
        if (inFile) {
            ASSERT_TRUE(store.setDataFromFileUtf8(path.c_str(), log));
        } else {
            store.setOwnership2(false);
            store.setDataFromMemory2(reinterpret_cast<unsigned char*>(data.data()), 100);
        }
        EXPECT_NE(store.getMemData64(96, 4, log), nullptr);
        EXPECT_EQ(store.getMemData64(97, 4, log), nullptr);
        // A failed read leaves no stale bytes behind.
        const unsigned char* again = store.getMemData64(96, 4, log);
        ASSERT_NE(again, nullptr);
        EXPECT_EQ(std::string(reinterpret_cast<const char*>(again), 4), data.substr(96));
        unsigned int got = 0;
        EXPECT_NE(store.getMemDataZ64(97, 4, got, log), nullptr);
        EXPECT_EQ(got, 3u);

        unsigned int at20, at50;
        memcpy(&at20, data.data() + 20, 4);
        memcpy(&at50, data.data() + 50, 4);
        for (bool swapped : {false, true}) {
            long long pos = 5;
            EXPECT_NE(store.scanFor2Longs_64(pos, swapped ? at50 : at20, swapped ? at20 : at50), nullptr);
            EXPECT_EQ(pos, 20);
        }

        MemDataObjSource window;
        window.setSource64(store, 10, 10);
        DataBuffer result;
        OutputDataBuffer sink(&result);
        long long copied;
        EXPECT_TRUE(window.copyToOutput(sink, copied, params, 0, log));
        EXPECT_TRUE(stringOf(result) == data.substr(10, 10));
        window.rewindDataSource();
        char first;
        EXPECT_EQ(window.readBytes(&first, 1, params, 0, log), 1u);
        EXPECT_TRUE(window.discard64(LLONG_MAX, params, log));  // a length that a header made up
        EXPECT_TRUE(window.endOfStream());
        window.rewindDataSource();
        unsigned int value;
        memcpy(&value, data.data() + 18, 4);
        EXPECT_FALSE(window.scanForLong(value, log));  // it reaches beyond the window
        EXPECT_TRUE(window.endOfStream());
    }
}

TEST_F(Streams, BufferedBytesArriveWholeAndFailuresStay) {
    DataBuffer result;
    OutputDataBuffer sink(&result);
    BufferedOutput out;
    out.put_Output(&sink);
    std::string data = pattern(10000);
    for (char c : data) ASSERT_TRUE(out.putChar(static_cast<unsigned char>(c), params));
    ASSERT_TRUE(out.flush(params));
    EXPECT_TRUE(stringOf(result) == data);

    sink.setBuffer_BECAREFUL(nullptr);
    for (char c : data) out.putChar(c, params);
    EXPECT_FALSE(out.flush(params));

    _zvMemoryDataSource source;
    source.initializeMemSource(data.data(), 10000);
    BufferedSource in;
    in.put_DataSource(&source);
    std::string back;
    for (int i = 0; i < 5; ++i) back += static_cast<char>(in.getChar(log, params));
    char rest[9995];
    unsigned int got;
    bool eof;
    ASSERT_TRUE(in.readSource2(rest, sizeof rest, got, eof, params, log));
    back.append(rest, got);
    EXPECT_TRUE(back == data);
    EXPECT_EQ(in.getChar(log, params), -1);
    EXPECT_FALSE(in.hasFailed());
}

}  // namespace
