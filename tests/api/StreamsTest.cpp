#include <gtest/gtest.h>

#include <chrono>
#include <cstring>
#include <functional>
#include <memory>
#include <random>
#include <string>
#include <thread>

#include "peers/ScriptedServer.h"
#include "support/TempDir.h"
#include "zelvane/ZvByteData.h"
#include "zelvane/ZvCompressionU.h"
#include "zelvane/ZvCrypt2U.h"
#include "zelvane/ZvRestU.h"
#include "zelvane/ZvStreamU.h"
#include "zelvane/ZvString.h"
#include "zelvane/ZvTaskU.h"
#include "zelvane/ZvText.h"
#include "zelvane/ZvZipEntryU.h"
#include "zelvane/ZvZipU.h"

namespace {

using Task = std::unique_ptr<ZvTaskU>;

struct Bytes : ZvByteData {
    explicit Bytes(const std::string& s) { append2(s.data(), static_cast<uint32_t>(s.size())); }
    ZvByteData& ref() { return *this; }
};
std::string str(const ZvByteData& b) { return {reinterpret_cast<const char*>(b.getData()), b.getSize()}; }

struct Path : ZvString {
    explicit Path(const std::string& path) { setStringUtf8(path.c_str()); }
};

// The application uses the stream as soon as Run has returned, as applications do, while the worker is on its way.
class StreamsInTasks : public testing::Test {
  protected:
    struct Member {
        const char* name;
        std::function<ZvTaskU*(ZvStreamU&)> make;
        const std::string *in, *out;
    };

    StreamsInTasks() {
        if (const char* const count = getenv("MUTATIONS")) rounds = atoi(count);
        for (int i = 0; plain.size() < 150000; ++i) plain += "line " + std::to_string(i * 7919) + '\n';
        crypt.put_CryptAlgorithm(zvText(u"aes"));
        crypt.SetEncodedKey(zvText(u"000102030405060708090A0B0C0D0E0F"), zvText(u"hex"));
        crypt.put_KeyLength(128);
        compression.put_Algorithm(zvText(u"deflate"));
        ZvByteData out;
        crypt.EncryptBytes(Bytes(plain).ref(), out);
        encrypted = str(out);
        compression.CompressBytes(Bytes(plain).ref(), out);
        compressed = str(out);
        zip.NewZip(zvText(u"none.zip"));
        entry.reset(zip.AppendData(zvText(u"f"), Bytes(plain).ref()));
    }

    void waitALittle() { std::this_thread::sleep_for(std::chrono::microseconds(random() % 8 ? random() % 200 : 0)); }

    std::string readAll(ZvStreamU& stream) {
        std::string all;
        ZvByteData piece;
        while (!stream.get_EndOfStream()) {
            if (!stream.ReadBytes(piece)) return all + " FAILED";
            all += str(piece);
            if (random() % 4 == 0) waitALittle();
        }
        return all;
    }

    void writeAll(ZvStreamU& stream, const std::string& text) {
        for (size_t i = 0; i < text.size(); i += 40000)
            EXPECT_TRUE(stream.WriteBytes(Bytes(text.substr(i, 40000)).ref()));
        EXPECT_TRUE(stream.WriteClose());
    }

    void run(const Member& member, const std::string& from, const std::string& to) {
        ZvStreamU stream, before, behind;
        if (from == "bytes") stream.SetSourceBytes(Bytes(*member.in).ref());
        if (from == "file") stream.put_SourceFile(Path(dir.write("in", *member.in)).getUtf16());
        if (from == "another stream") stream.SetSourceStream(before);
        if (to == "file") stream.put_SinkFile(Path(dir.write("out", "old")).getUtf16());
        if (to == "another stream") stream.SetSinkStream(behind);
        const Task task(member.make(stream));
        waitALittle();
        ASSERT_TRUE(task && task->Run());
        waitALittle();
        std::thread writer([&] {
            if (from == "the application") writeAll(stream, *member.in);
            if (from == "another stream") writeAll(before, *member.in);
        });
        std::string got;
        if (to != "file") got = readAll(to == "another stream" ? behind : stream);
        writer.join();
        EXPECT_TRUE(task->Wait(20000) && task->get_TaskSuccess());
        if (to == "file") got = TempDir::read(dir.path("out"));
        EXPECT_TRUE(got == *member.out) << got.size() << " bytes that begin with " << got.substr(0, 20);
    }

    int rounds = 3;
    std::mt19937 random{1};
    const TempDir dir;
    ZvCrypt2U crypt;
    ZvCompressionU compression;
    ZvZipU zip;
    std::unique_ptr<ZvZipEntryU> entry;
    std::string plain, encrypted, compressed;
};

TEST_F(StreamsInTasks, AreUsedAtOnce) {
    const Member members[] = {
        {"EncryptStream", [&](ZvStreamU& s) { return crypt.EncryptStreamAsync(s); }, &plain, &encrypted},
        {"DecryptStream", [&](ZvStreamU& s) { return crypt.DecryptStreamAsync(s); }, &encrypted, &plain},
        {"CompressStream", [&](ZvStreamU& s) { return compression.CompressStreamAsync(s); }, &plain, &compressed},
        {"DecompressStream", [&](ZvStreamU& s) { return compression.DecompressStreamAsync(s); }, &compressed, &plain},
        {"RunStream", [&](ZvStreamU& s) { return s.RunStreamAsync(); }, &plain, &plain},
        {"UnzipToStream", [&](ZvStreamU& s) { return entry->UnzipToStreamAsync(s); }, nullptr, &plain},
    };
    for (const Member& member : members) {
        for (const char* from : {"the application", "bytes", "file", "another stream"}) {
            if (!member.in && strcmp(from, "bytes")) continue;
            for (const char* to : {"the application", "file", "another stream"}) {
                SCOPED_TRACE(std::string(member.name) + " from " + from + " to " + to);
                for (int i = 0; i < rounds && !HasFailure(); ++i) run(member, member.in ? from : "", to);
            }
        }
    }
}

// Another thread has written past the call, or read past it. Nothing is then called encrypted that isn't.
TEST_F(StreamsInTasks, FailWhenTheyComeTooLate) {
    ZvString cause;
    for (const bool inTask : {false, true}) {
        ZvStreamU to, from;
        to.put_SinkFile(Path(dir.path("out")).getUtf16());
        std::thread([&] { EXPECT_TRUE(to.WriteBytes(Bytes("secret").ref())); }).join();
        from.put_SourceFile(Path(dir.write("in", compressed)).getUtf16());
        std::thread([&] {
            ZvByteData piece;
            EXPECT_TRUE(from.ReadNBytes(100, piece));
        }).join();
        if (inTask) {
            const Task write(crypt.EncryptStreamAsync(to)), read(compression.DecompressStreamAsync(from));
            ASSERT_TRUE(write->Run() && read->Run() && write->Wait(20000) && read->Wait(20000));
            EXPECT_FALSE(write->get_TaskSuccess() || read->get_TaskSuccess());
        } else {
            EXPECT_FALSE(crypt.EncryptStream(to) || compression.DecompressStream(from));
            crypt.LastErrorText(cause);
            EXPECT_TRUE(strstr(cause.getUtf8(), "cause: Bytes were written to the stream before")) << cause.getUtf8();
        }
        EXPECT_FALSE(to.WriteBytes(Bytes("secret").ref()));
        EXPECT_EQ(readAll(from), " FAILED");
        EXPECT_EQ(TempDir::read(dir.path("out")), "secret");
    }
    // Whoever writes everything first would wait for ever.
    ZvStreamU stream;
    stream.put_SinkFile(Path(dir.path("out")).getUtf16());
    EXPECT_TRUE(stream.WriteBytes(Bytes("secret").ref()));
    EXPECT_FALSE(crypt.EncryptStream(stream));
}

TEST_F(StreamsInTasks, ComeBehindAHeader) {
    const std::string message = "head" + encrypted;
    ZvByteData head;
    {
        ZvStreamU stream;
        stream.put_SinkFile(Path(dir.path("in")).getUtf16());
        EXPECT_TRUE(stream.WriteBytes(Bytes("head").ref()));
        const Task task(crypt.EncryptStreamAsync(stream));
        ASSERT_TRUE(task->Run());
        writeAll(stream, plain);
        EXPECT_TRUE(task->Wait(20000) && task->get_TaskSuccess());
        EXPECT_TRUE(TempDir::read(dir.path("in")) == message);
    }
    for (const char* to : {"the application", "the application, from a task", "a file"}) {
        SCOPED_TRACE(to);
        ZvStreamU stream;
        stream.put_SourceFile(Path(dir.path("in")).getUtf16());
        const bool isFile = !strcmp(to, "a file");
        if (isFile) stream.put_SinkFile(Path(dir.path("out")).getUtf16());
        EXPECT_TRUE(stream.ReadNBytes(4, head));
        EXPECT_EQ(stream.get_Length(), static_cast<int64_t>(encrypted.size()));
        const Task task(strstr(to, "task") ? crypt.DecryptStreamAsync(stream) : nullptr);
        EXPECT_TRUE(task ? task->Run() : crypt.DecryptStream(stream));
        EXPECT_TRUE((isFile ? TempDir::read(dir.path("out")) : readAll(stream)) == plain);
        if (task) task->Wait(20000);
    }
}

// Sends back what a request brings in chunks.
void echo(Conversation& c) {
    while (!c.readUntil("\r\n\r\n").empty()) {
        std::string body;
        while (const size_t size = std::stoul("0" + c.readLine(), nullptr, 16))
            body += c.read(size + 2).substr(0, size);
        c.readLine();
        c.send("HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body);
    }
}

TEST_F(StreamsInTasks, CarryBodiesOfRequestsPeer) {
    ScriptedServer server(echo);
    ZvRestU rest;
    ASSERT_TRUE(rest.Connect(zvText(u"127.0.0.1"), server.port(), false, false));
    for (int i = 0; i < rounds && !HasFailure(); ++i) {
        ZvStreamU up, down;
        const Task send(rest.SendReqStreamBodyAsync(zvText(u"PUT"), zvText(u"/"), up));
        ASSERT_TRUE(send->Run());
        writeAll(up, plain);
        ASSERT_TRUE(send->Wait(20000) && send->get_TaskSuccess());
        const Task receive(rest.ReadRespBodyStreamAsync(down, false));
        ASSERT_TRUE(receive->Run());
        EXPECT_TRUE(readAll(down) == plain);
        EXPECT_TRUE(receive->Wait(20000) && receive->get_TaskSuccess());
    }
}

}  // namespace
