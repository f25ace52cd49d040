#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "core/log/LogNull.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/OutputDataBuffer.h"
#include "objects/ClsStringBuilder.h"
#include "objects/stream/ClsStream.h"
#include "objects/stream/OutputStream.h"
#include "support/Hex.h"
#include "support/TempDir.h"
#include "support/Texts.h"
#include "support/Waiting.h"

namespace {

using X = Text;

// Created as applications do, with its one reference.
class Stream {
  public:
    ~Stream() { m_stream->deleteSelf(); }
    ClsStream* operator->() const { return m_stream; }
    ClsStream& operator*() const { return *m_stream; }

    std::string read() const {
        DataBuffer out;
        EXPECT_TRUE(m_stream->ReadBytes(out, nullptr));
        return stringOf(out);
    }
    std::string readAll() const {
        std::string all;
        while (!m_stream->get_EndOfStream()) {
            DataBuffer out;
            if (!m_stream->ReadBytes(out, nullptr)) return all + " FAILED";
            all += stringOf(out);
        }
        return all;
    }
    bool write(const std::string& s) const { return m_stream->WriteBytes(Bytes(s), nullptr); }
    std::string log() const { return lastErrorText(*m_stream); }

  private:
    ClsStream* m_stream = ClsStream::createNewCls();
};

std::string numbered(int lines) {
    std::string text;
    for (int i = 0; i < lines; ++i) text += "line " + std::to_string(i) + "\r\n";
    return text;
}

// ---- Sources ----

TEST(Stream, PartsOfAFile) {
    TempDir dir;
    const std::string path = dir.write("f", "0123456789");
    const struct {
        int part, size;
        const char* content;
    } cases[] = {{0, 4, "0123"}, {1, 4, "4567"},       {2, 4, "89"},
                 {3, 4, ""},     {1, 0, "0123456789"}, {2000000000, 2000000000, ""}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.part);
        for (bool asksLengthFirst : {true, false}) {
            Stream s;
            s->put_SourceFile(X(path));
            s->put_SourceFilePart(c.part);
            s->put_SourceFilePartSize(c.size);
            const auto length = static_cast<long long>(strlen(c.content));
            if (asksLengthFirst) {
                EXPECT_EQ(s->get_Length(), length);
            }
            s->put_DefaultChunkSize(3);
            EXPECT_EQ(s.readAll(), c.content);
            EXPECT_EQ(s->get_Length(), 0);
            EXPECT_EQ(s->get_NumReceived(), length);
            EXPECT_EQ(s->get_NumSent(), length);
            EXPECT_EQ(s->get_ReadFailReason(), length == 0 ? ClsStream::kEnded : ClsStream::kNoFailure);
            EXPECT_EQ(s.read(), "");
        }
    }
}

TEST(Stream, OnePartAfterTheOther) {
    TempDir dir;
    Stream s;
    s->put_SourceFile(X(dir.write("f", "0123456789")));
    s->put_SourceFilePartSize(4);
    const char* const parts[] = {"0123", "4567", "89"};
    for (const int part : {0, 1, 1, 2, 0}) {
        s->put_SourceFilePart(part);
        EXPECT_EQ(s->get_Length(), static_cast<long long>(strlen(parts[part])));
        EXPECT_EQ(s.readAll(), parts[part]);
        s->put_SourceFilePart(part);
        s->put_SinkFile(X(dir.path("out")));
        EXPECT_TRUE(s->RunStream(nullptr));
        EXPECT_EQ(TempDir::read(dir.path("out")), parts[part]);
    }
    s->Reset();
    s->put_SourceFilePart(0);  // the file of before makes way for another source all the same
    EXPECT_TRUE(s->SetSourceBytes(Bytes("bytes")));
    EXPECT_EQ(s.readAll(), "bytes");
}

TEST(Stream, FailuresTellTheirReason) {
    TempDir dir;
    Stream s;
    s->put_ReadTimeoutMs(0);
    DataBuffer out;
    EXPECT_FALSE(s->ReadBytes(out, nullptr));
    EXPECT_EQ(s->get_ReadFailReason(), ClsStream::kInternal);
    EXPECT_NE(s.log().find("No stream source."), std::string::npos);

    s->put_SourceFile(X(dir.path("absent")));
    EXPECT_FALSE(s->ReadBytes(out, nullptr));
    EXPECT_EQ(s->get_ReadFailReason(), ClsStream::kFailed);
    EXPECT_FALSE(s->get_EndOfStream());

    s->put_SourceFile(X(dir.write("in", "ab")));
    XString line;
    EXPECT_FALSE(s->ReadNBytes(3, out, nullptr));
    EXPECT_EQ(s->get_ReadFailReason(), ClsStream::kEnded);
    s->Reset();
    EXPECT_TRUE(s->ReadToCRLF(line, nullptr));
    EXPECT_EQ(s->get_ReadFailReason(), ClsStream::kNoFailure);
    EXPECT_FALSE(s->ReadToCRLF(line, nullptr));
    EXPECT_EQ(s->get_ReadFailReason(), ClsStream::kEnded);

    s->put_SinkFile(X(dir.path("no/folder")));
    EXPECT_FALSE(s.write("x"));
    EXPECT_EQ(s->get_WriteFailReason(), ClsStream::kFailed);

    s->put_SinkFile(X(dir.path("out")));
    EXPECT_TRUE(s.write("x"));
    EXPECT_TRUE(s->WriteClose());
    EXPECT_TRUE(s->get_IsWriteClosed());
    EXPECT_FALSE(s.write("y"));
    EXPECT_EQ(s->get_WriteFailReason(), ClsStream::kEnded);
    EXPECT_EQ(TempDir::read(dir.path("out")), "x");
}

TEST(Stream, BytesGivenOnceAndAgain) {
    Stream s;
    for (const char* text : {"first", "second"}) {
        ASSERT_TRUE(s->SetSourceBytes(Bytes(text)));
        EXPECT_FALSE(s->get_EndOfStream());
        EXPECT_TRUE(s->get_DataAvailable());
        DataBuffer three;
        EXPECT_TRUE(s->ReadNBytes(3, three, nullptr));
        EXPECT_EQ(stringOf(three), std::string(text, 3));
        EXPECT_EQ(s.read(), text + 3);
        EXPECT_TRUE(s->get_EndOfStream());
    }
    // What was read ahead belongs to the old source.
    s->Reset();
    ASSERT_TRUE(s->SetSourceBytes(Bytes("old")));
    DataBuffer one;
    EXPECT_TRUE(s->ReadNBytes(1, one, nullptr));
    s->Reset();
    ASSERT_TRUE(s->SetSourceBytes(Bytes("new")));
    EXPECT_EQ(s.readAll(), "new");
    EXPECT_EQ(s->get_NumReceived(), 3);
}

// ---- Lines and text ----

TEST(Stream, LinesInEachCharset) {
    for (const char* charset : {"utf-8", "utf-16", "utf-16be", "shift_jis"}) {
        SCOPED_TRACE(charset);
        for (int chunk : {1, 2, 3, 7, 0}) {
            Stream s;
            s->put_StringCharset(X(charset));
            s->put_DefaultChunkSize(chunk);
            const std::string lines[] = {"\xE3\x83\x86\xE3\x82\xB9\xE3\x83\x88\r\n", "\r\n", "b;c\r\n", "rest"};
            std::string all;
            for (const auto& line : lines) all += line;
            ASSERT_TRUE(s->SetSourceString(X(all), X(charset)));
            XString out;
            for (const auto& line : lines) {
                if (line[0] == 'b') {
                    EXPECT_TRUE(s->ReadUntilMatch(X(";"), out, nullptr));
                    EXPECT_STREQ(out.getUtf8(), "b;");
                }
                EXPECT_TRUE(s->ReadToCRLF(out, nullptr));
                EXPECT_EQ(out.getUtf8(), line[0] == 'b' ? "c\r\n" : line);
            }
            EXPECT_FALSE(s->ReadToCRLF(out, nullptr));
            EXPECT_FALSE(s->ReadUntilMatch(X(""), out, nullptr));
        }
    }
}

TEST(Stream, TextReadInChunksKeepsItsCharacters) {
    std::string text;
    for (int i = 0; i < 50; ++i) text += "a\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80";
    for (const char* charset : {"utf-8", "utf-16", "utf-32"}) {
        for (int chunk : {1, 2, 3, 5, 64}) {
            SCOPED_TRACE(chunk);
            Stream s;
            s->put_StringCharset(X(charset));
            s->put_DefaultChunkSize(chunk);
            ASSERT_TRUE(s->SetSourceString(X(text), X(charset)));
            ClsStringBuilder all;
            while (!s->get_EndOfStream()) ASSERT_TRUE(s->ReadSb(all, nullptr));
            EXPECT_EQ(all.m_str.getUtf8(), text);
        }
    }
}

TEST(Stream, AReadThatRunsOutOfTimeLosesNothing) {
    Stream a, b;
    ASSERT_TRUE(b->SetSourceStream(*a));
    ASSERT_TRUE(a.write("half a li"));
    b->put_ReadTimeoutMs(20);
    DataBuffer out;
    XString line;
    EXPECT_FALSE(b->ReadNBytes(10, out, nullptr));
    EXPECT_EQ(b->get_ReadFailReason(), ClsStream::kTimedOut);
    EXPECT_FALSE(b->ReadToCRLF(line, nullptr));
    EXPECT_EQ(b->get_ReadFailReason(), ClsStream::kTimedOut);
    ASSERT_TRUE(a.write("ne\r\n"));
    EXPECT_TRUE(b->ReadToCRLF(line, nullptr));
    EXPECT_STREQ(line.getUtf8(), "half a line\r\n");
    // An empty read is a success: the producer may only be slow.
    EXPECT_EQ(b.read(), "");
    EXPECT_FALSE(b->get_EndOfStream());
    EXPECT_TRUE(a->WriteClose());
    EXPECT_EQ(b.read(), "");
    EXPECT_TRUE(b->get_EndOfStream());
}

// ---- Runs ----

TEST(Stream, RunsFromAndToFiles) {
    TempDir dir;
    const std::string text = numbered(20000);
    Stream s;
    s->put_SourceFile(X(dir.write("in", text)));
    s->put_SinkFile(X(dir.path("out")));
    EXPECT_TRUE(s->RunStream(nullptr));
    EXPECT_TRUE(TempDir::read(dir.path("out")) == text);
    EXPECT_TRUE(s->get_EndOfStream());
    EXPECT_EQ(s->get_NumReceived(), s->get_NumSent());
    EXPECT_EQ(s->get_NumSent(), static_cast<long long>(text.size()));

    s->Reset();
    s->put_SinkFileAppend(true);
    EXPECT_TRUE(s->RunStream(nullptr));
    EXPECT_TRUE(TempDir::read(dir.path("out")) == text + text);

    // A file is never emptied to be copied onto itself, and a full disk is a failure even when it shows at the close.
    s->Reset();
    s->put_SinkFileAppend(false);
    s->put_SinkFile(X(dir.path("in")));
    EXPECT_FALSE(s->RunStream(nullptr));
    EXPECT_TRUE(TempDir::read(dir.path("in")) == text);
    // An empty result is an empty file.
    for (const bool isFile : {true, false}) {
        s->Reset();
        s->put_SourceFile(X(isFile ? dir.write("empty", "") : ""));
        s->put_SinkFile(X(dir.write("out", text)));
        if (!isFile) s->WriteClose();
        EXPECT_TRUE(s->RunStream(nullptr));
        EXPECT_EQ(TempDir::read(dir.path("out")), "");
    }
    // A run copies what nobody has read yet, and an ended source is an empty one.
    s->Reset();
    s->put_SourceFile(X(dir.write("in", "head, rest")));
    DataBuffer head;
    EXPECT_TRUE(s->ReadNBytes(6, head, nullptr));
    EXPECT_TRUE(s->RunStream(nullptr));
    EXPECT_EQ(TempDir::read(dir.path("out")), "rest");
    EXPECT_FALSE(s.write("lost"));
    EXPECT_TRUE(s->RunStream(nullptr));
    EXPECT_EQ(TempDir::read(dir.path("out")), "rest");
    // What it has used up isn't there for another sink, unless the file is set anew.
    s->put_SinkFile(X(dir.write("second", "old")));
    for (int i = 0; i < 2; ++i) EXPECT_FALSE(s->RunStream(nullptr));
    EXPECT_EQ(TempDir::read(dir.path("second")), "old");
    for (const char* sink : {"third", "third", "fourth"}) {
        s->put_SourceFile(X(dir.write("in", std::string("for ") + sink)));
        s->put_SinkFile(X(dir.path(sink)));
        EXPECT_TRUE(s->RunStream(nullptr));
        EXPECT_EQ(TempDir::read(dir.path(sink)), std::string("for ") + sink);
    }
    s->put_SinkFile(X(dir.path("second")));
    s->Reset();
    EXPECT_TRUE(s->ReadNBytes(10, head, nullptr));
    EXPECT_TRUE(s->RunStream(nullptr));
    EXPECT_EQ(TempDir::read(dir.path("second")), "");
    // The source that is set after Reset counts.
    s->Reset();
    EXPECT_TRUE(s->SetSourceBytes(Bytes("bytes")));
    EXPECT_TRUE(s->RunStream(nullptr));
    EXPECT_EQ(TempDir::read(dir.path("second")), "bytes");
    s->Reset();
    s->put_SourceFile(X(dir.write("small", "x")));
    s->put_SinkFile(X("/dev/full"));
    EXPECT_FALSE(s->RunStream(nullptr));
}

// The application writes, closes and reads while the run goes on, and loses no byte at its end.
TEST(Stream, TheApplicationAtBothEndsOfARun) {
    const std::string text = numbered(100000);
    for (bool readsAfterwards : {false, true}) {
        Stream s;
        s->put_ReadTimeoutMs(readsAfterwards ? 0 : 5000);
        std::thread run([&] { EXPECT_TRUE(s->RunStream(nullptr)); });
        std::thread writer([&] {
            for (size_t i = 0; i < text.size(); i += 10000) EXPECT_TRUE(s.write(text.substr(i, 10000)));
            EXPECT_TRUE(s->WriteClose());
        });
        if (readsAfterwards) {
            writer.join();
            run.join();
        }
        EXPECT_TRUE(s.readAll() == text);
        EXPECT_EQ(s->get_NumReceived(), static_cast<long long>(text.size()));
        EXPECT_EQ(s->get_NumSent(), static_cast<long long>(text.size()));
        if (!readsAfterwards) {
            writer.join();
            run.join();
        }
        EXPECT_EQ(s.read(), "");
    }
}

// Who writes nothing may be done before the run begins.
TEST(Stream, WhoReadsBehindAFailedPumpIsTold) {
    LogNull log;
    _zvIoParams params;
    for (const char* reader : {"itself", "another", "lines", "a run"}) {
        SCOPED_TRACE(reader);
        const Stream first, second;
        const Stream& last = reader[0] == 'i' ? first : second;
        if (&last == &second) first->SetSinkStream(*second);
        ASSERT_TRUE(first->beginPump(log));
        EXPECT_TRUE(first->cls_writeBytes("half", 4, params, log));
        EXPECT_FALSE(first->endPump(false, log));
        XString line;
        if (reader == std::string("a run"))
            EXPECT_FALSE(last->RunStream(nullptr));
        else if (reader == std::string("lines"))
            EXPECT_FALSE(last->ReadToCRLF(line, nullptr));
        else
            EXPECT_EQ(last.readAll(), "half FAILED");
        EXPECT_EQ(last->get_ReadFailReason(), ClsStream::kFailed);
    }
    const Stream missing;
    missing->put_SourceFile(X("no such file"));
    EXPECT_FALSE(missing->RunStream(nullptr));
    EXPECT_EQ(missing.readAll(), " FAILED");
}

TEST(Stream, WhoWritesForAFailedPumpIsTold) {
    const Stream writer, reader;
    ASSERT_TRUE(writer->SetSinkStream(*reader));
    reader->put_SinkFile(X("no such folder/f"));
    std::thread run([&] { EXPECT_FALSE(reader->RunStream(nullptr)); });
    const std::string block(1 << 20, 'x');
    int numWritten = 0;
    while (numWritten < 50 && writer.write(block)) ++numWritten;  // would wait for room for a minute
    run.join();
    EXPECT_LT(numWritten, 50);
    EXPECT_EQ(writer->get_WriteFailReason(), ClsStream::kFailed);
    EXPECT_NE(writer.log().find("The stream's reader failed"), std::string::npos);
}

TEST(Stream, WhoIsLeftAloneIsTold) {
    const Stream writer;
    {
        const Stream reader;
        ASSERT_TRUE(writer->SetSinkStream(*reader));
        EXPECT_TRUE(writer.write("a"));
    }
    EXPECT_FALSE(writer.write("lost"));
    const Stream another;
    ASSERT_TRUE(another->SetSourceStream(*writer));
    EXPECT_TRUE(writer.write("b"));
    writer->Reset();
    EXPECT_EQ(another.readAll(), "ab FAILED");
}

TEST(Stream, ARunWithoutInput) {
    Stream s;
    EXPECT_TRUE(s->WriteClose());
    EXPECT_FALSE(s.write("late"));
    EXPECT_TRUE(s->RunStream(nullptr));
    EXPECT_EQ(s.read(), "");
    EXPECT_TRUE(s->get_EndOfStream());
}

TEST(Stream, APumpFailsBehindBytesThatHadNoSink) {
    const TempDir dir;
    const Stream s;
    LogNull early, log;
    _zvIoParams params;
    s->put_AbortCurrent(true);  // it doesn't wait for a sink
    EXPECT_FALSE(s->appWriteBytes("lost", 4, params, early));
    EXPECT_TRUE(s->WriteClose());
    s->put_SinkFile(X(dir.path("out")));
    ASSERT_TRUE(s->beginPump(log));
    EXPECT_FALSE(s->endPump(true, log));
}

TEST(Stream, APumpKeepsTheStreamUntilReset) {
    Stream s;
    LogNull log;
    ASSERT_TRUE(s->SetSourceBytes(Bytes("abc")));
    ASSERT_TRUE(s->beginPump(log));
    EXPECT_FALSE(s->beginPump(log));
    EXPECT_FALSE(s->RunStream(nullptr));
    EXPECT_NE(s.log().find("Stream is already running."), std::string::npos);

    _zvIoParams params;
    DataBuffer chunk;
    bool eof = false;
    ASSERT_TRUE(s->cls_readBytes(chunk, false, 0, eof, params, log));
    EXPECT_TRUE(eof);
    ASSERT_TRUE(s->cls_writeBytes("<abc>", 5, params, log));
    EXPECT_FALSE(s->get_EndOfStream());
    s->cls_closeSink(log);
    EXPECT_EQ(s.readAll(), "<abc>");
    s->Reset();
    ASSERT_TRUE(s->SetSourceBytes(Bytes("d")));
    EXPECT_TRUE(s->RunStream(nullptr));
    EXPECT_EQ(s.readAll(), "d");

    // Two halves in two files are no success.
    const TempDir dir;
    s->Reset();
    s->put_SinkFile(X(dir.path("first")));
    ASSERT_TRUE(s->beginPump(log));
    ASSERT_TRUE(s->cls_writeBytes("half", 4, params, log));
    s->put_SinkFile(X(dir.path("second")));
    EXPECT_FALSE(s->endPump(true, log));
}

// Whether or not it has begun to wait for the source.
TEST(Stream, AnEarlyReaderGetsWhatThePumpWrites) {
    LogNull log;
    _zvIoParams params;
    for (int i = 0; i < 50; ++i) {
        const Stream from, s;
        ASSERT_TRUE(s->SetSourceStream(*from));
        std::thread reader([&] { EXPECT_EQ(s.readAll(), "<abc>"); });
        if (i % 2) std::this_thread::yield();
        ASSERT_TRUE(s->beginPump(log));
        EXPECT_TRUE(from.write("abc"));
        EXPECT_TRUE(from->WriteClose());
        DataBuffer chunk;
        for (bool eof = false; !eof;) ASSERT_TRUE(s->cls_readBytes(chunk, false, 0, eof, params, log));
        EXPECT_EQ(stringOf(chunk), "abc");
        EXPECT_TRUE(s->cls_writeBytes("<abc>", 5, params, log));
        EXPECT_TRUE(s->endPump(true, log));
        reader.join();
    }
}

TEST(Stream, AbortCurrentEndsAWaitingRead) {
    Stream s;
    LogNull log;
    ASSERT_TRUE(s->setupForOutputDriven(true, log));
    s->put_ReadTimeoutMs(0);  // six hours
    std::atomic<bool> ended{false};
    std::thread stopper([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));  // the read is to be waiting already
        waitUntil([&] { return s->put_AbortCurrent(true), ended.load(); });
    });
    DataBuffer out;
    EXPECT_FALSE(s->ReadNBytes(1, out, nullptr));
    ended = true;
    EXPECT_EQ(s->get_ReadFailReason(), ClsStream::kAborted);
    stopper.join();
}

// ---- Streams and engines together ----

TEST(Stream, BytesBetweenThreads) {
    Stream from, to;
    ASSERT_TRUE(from->SetSinkStream(*to));
    constexpr size_t kTotal = 30000000;
    auto byteAt = [](size_t i) { return static_cast<char>(i ^ i >> 8 ^ i >> 16); };
    std::thread writer([&] {
        std::string piece;
        for (size_t i = 0, n = 1; i < kTotal; i += piece.size(), n = n * 7 % 90001) {
            piece.resize(std::min(n, kTotal - i));
            for (size_t k = 0; k < piece.size(); ++k) piece[k] = byteAt(i + k);
            if (!from.write(piece)) return;
        }
        from->WriteClose();
    });
    size_t got = 0, wrong = 0;
    while (!to->get_EndOfStream()) {
        DataBuffer out;
        if (!(got % 3 ? to->ReadBytes(out, nullptr) : to->ReadNBytes(1, out, nullptr))) break;
        for (unsigned int k = 0; k < out.getSize(); ++k, ++got)
            wrong += out.getData2()[k] != static_cast<unsigned char>(byteAt(got));
    }
    writer.join();
    EXPECT_EQ(got, kTotal);
    EXPECT_EQ(wrong, 0u);
}

TEST(Stream, OneWriterAfterAnother) {
    Stream reader;
    for (const char* text : {"first", "second"}) {
        Stream writer;
        ASSERT_TRUE(writer->SetSinkStream(*reader));
        EXPECT_FALSE(reader->get_EndOfStream());
        EXPECT_TRUE(writer.write(text));
        EXPECT_TRUE(writer->WriteClose());
        EXPECT_EQ(reader.readAll(), text);
    }
}

TEST(Stream, TwoStreamsConnectedToEachOther) {
    Stream a, b;
    std::thread other([&] {
        for (int i = 0; i < 2000; ++i) a->SetSourceStream(*b);
    });
    for (int i = 0; i < 2000; ++i) b->SetSourceStream(*a);
    other.join();
    EXPECT_TRUE(a.write("to b"));
    EXPECT_TRUE(b.write("to a"));
    EXPECT_EQ(a.read() + b.read(), "to ato b");
}

TEST(Stream, AnEngineWritesAndAnotherReads) {
    Stream s;
    LogNull log;
    _zvIoParams params;
    const std::string text = numbered(3000);
    ASSERT_TRUE(s->setupForOutputDriven(true, log));
    {
        OutputStream out(&*s);
        for (size_t i = 0; i < text.size(); i += 1000) {
            const std::string piece = text.substr(i, 1000);
            ASSERT_TRUE(out.writeBytes(piece.data(), static_cast<unsigned int>(piece.size()), params, log));
        }
    }
    EXPECT_TRUE(s->finalizeOutputDriven(true, log));
    DataBuffer copy;
    OutputDataBuffer sink(&copy);
    long long copied = 0;
    EXPECT_TRUE(s->copyToOutput(sink, copied, params, 0, log));
    EXPECT_TRUE(stringOf(copy) == text);
    EXPECT_EQ(copied, static_cast<long long>(text.size()));

    // An empty source is one that ends, not one that fails.
    s->Reset();
    TempDir dir;
    s->put_SourceFile(X(dir.write("empty", "")));
    EXPECT_TRUE(s->copyToOutput(sink, copied, params, 0, log));
    EXPECT_EQ(copied, 0);
}

bool engineWrites(ClsStream& stream, const char* text, bool succeeds) {
    LogNull log;
    _zvIoParams params;
    if (!stream.setupForOutputDriven(true, log)) return false;
    OutputStream out(&stream);
    const bool written = out.writeString(text, params, log);
    return stream.finalizeOutputDriven(written && succeeds, log);
}

// Before anybody closes the stream.
TEST(Stream, WhatAnEngineWroteIsWholeInTheFile) {
    TempDir dir;
    Stream s;
    s->put_SinkFile(X(dir.write("a", "old")));
    EXPECT_FALSE(engineWrites(*s, "", false));
    EXPECT_EQ(TempDir::read(dir.path("a")), "old");
    s->Reset();
    EXPECT_TRUE(engineWrites(*s, "", true));
    EXPECT_EQ(TempDir::read(dir.path("a")), "");
    EXPECT_TRUE(engineWrites(*s, "one ", true));
    EXPECT_TRUE(engineWrites(*s, "two", true));
    EXPECT_EQ(TempDir::read(dir.path("a")), "one two");
    s->put_SinkFile(X(dir.path("b")));
    EXPECT_TRUE(engineWrites(*s, "three", true));
    EXPECT_EQ(TempDir::read(dir.path("b")), "three");
    s->put_SinkFile(X("/dev/full"));
    EXPECT_FALSE(engineWrites(*s, "lost", true));
}

TEST(Stream, WhoReadsWhatAnEngineWritesIsToldTheEnd) {
    for (const bool isConnected : {false, true}) {
        Stream s, other;
        if (isConnected) s->SetSinkStream(*other);
        const Stream& reader = isConnected ? other : s;
        EXPECT_TRUE(engineWrites(*s, "whole", true));
        EXPECT_EQ(reader.readAll(), "whole");
        s->Reset();
        if (isConnected) s->SetSinkStream(*other);
        EXPECT_FALSE(engineWrites(*s, "half", false));
        EXPECT_EQ(reader.readAll(), "half FAILED");
    }
    // Without a sink, one may follow another.
    Stream s;
    for (const char* text : {"first", "second"}) {
        EXPECT_TRUE(engineWrites(*s, text, true));
        EXPECT_EQ(s.readAll(), text);
    }
}

TEST(Stream, AConnectionReceivesIntoIt) {
    Stream from, to;
    LogNull log;
    _zvIoParams params;
    ASSERT_TRUE(from->SetSourceBytes(Bytes("0123456789")));
    from->put_DefaultChunkSize(4);
    ASSERT_TRUE(from->rumGetBuffer()->append("ab", 2));
    ASSERT_TRUE(to->setupForOutputDriven(true, log));
    Stream reader;
    ASSERT_TRUE(reader->SetSourceStream(*to));
    EXPECT_TRUE(ReadUntilMatchSrc::rumRcvToStreamN(*from, 7, *to, 100, 0, params, log));
    EXPECT_EQ(reader.read(), "ab01234");
    EXPECT_TRUE(ReadUntilMatchSrc::rumRcvToStreamToEnd(*from, *to, 100, 0, params, log));
    EXPECT_EQ(reader.read(), "56789");
    EXPECT_FALSE(ReadUntilMatchSrc::rumRcvToStreamN(*from, 1, *to, 100, 0, params, log));
    to->cls_closeSink(log);
    ASSERT_TRUE(from->rumGetBuffer()->append("x", 1));
    EXPECT_FALSE(ReadUntilMatchSrc::rumRcvToStreamToEnd(*from, *to, 100, 0, params, log));
}

}  // namespace
