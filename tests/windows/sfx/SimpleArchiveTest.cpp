#include <gtest/gtest.h>

#include <filesystem>
#include <set>

#include "codec/deflate/ZelvaneDeflate.h"
#include "core/files/FileSys.h"
#include "core/streams/_zvMemoryDataSource.h"
#include "core/streams/OutputDataBuffer.h"
#include "core/streams/OutputNull.h"
#include "crypto/ByteOrder.h"
#include "net/NetTest.h"
#include "support/Hex.h"
#include "support/Mutations.h"
#include "support/TempDir.h"
#include "support/Texts.h"
#include "windows/formats/SampleIcon.h"
#include "windows/sfx/SfxExtractor.h"

using namespace SimpleArchive;

namespace {

const std::string kMarker = fromHex("D3175AC9216CB48E"), kPlainStart = kMarker + fromHex("0100000000000000");
const std::string kEnd = fromHex("9BE5276D00");

std::string entryOf(int type, const std::string& name) {
    return littleEndian(kEntryMarker, 4) + littleEndian(type, 1) + littleEndian(name.size(), 2) + name +
           littleEndian(126444736000000000, 8) + littleEndian(0x20, 4);
}
std::string chunkOf(const std::string& data, uint32_t flag = kStoredChunk) {
    return littleEndian(data.size() | flag, 4) + data;
}
std::string fileOf(const std::string& name, const std::string& data) {
    return entryOf(2, name) + chunkOf(data) + littleEndian(0, 4);
}

std::string noise(size_t size) {
    std::mt19937 random(1);
    std::string bytes(size, 0);
    for (char& byte : bytes) byte = static_cast<char>(random());
    return bytes;
}

class Sfx : public testing::Test {
  protected:
    std::string write(const std::string& name, const std::string& content, int keyLength = 0,
                      const char* password = "") {
        DataBuffer out;
        OutputDataBuffer output(&out);
        Writer writer(output, log);
        Entry entry{Entry::kFile, name, {}, 0x20};
        entry.localTime.fromUnixTime64(1000000000);
        const auto produce = [&](_zvOutput& to) {
            return to.writeBytesPM(content.data(), content.size(), nullptr, log);
        };
        const bool ok = (!keyLength || writer.setEncryption(keyLength, password)) && writer.writeHeader() &&
                        writer.writeArgsEnd() &&
                        writer.appendFile(entry, Writer::isCompressible(name.c_str()), produce) &&
                        writer.writeEndMarker();
        return ok ? text(out) : "failed";
    }
    bool extract(const std::string& archive, const char* password = "", bool removes = false) {
        _zvMemoryDataSource source;
        source.initializeMemSource(archive.data(), archive.size());
        log.ClearLog();
        Reader reader(source, nullptr, log);
        SfxExtractor extractor(reader, nullptr, log);
        extractor.keepTrack();
        const bool ok = reader.open() &&
                        (!reader.isEncrypted() ||
                         (!reader.checkPassword(XString("wrong")) && reader.checkPassword(XString(password)))) &&
                        extractor.extractAll(dir.path("in").c_str());
        if (removes) extractor.removeExtracted();
        return ok;
    }
    std::string tree() const {
        std::set<std::string> names;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(dir.dir()))
            names.insert(entry.path().generic_string().substr(dir.dir().size() + 1));
        std::string all;
        for (const std::string& name : names) all += name + " ";
        return all;
    }
    bool logged(const char* what) const { return has(logText(log), what); }

    const TempDir dir;
    _zvLogger log;
};

// Programs that were written once must stay readable. The ciphertexts are those of "openssl enc".
TEST_F(Sfx, TheFormatIsFixed) {
    EXPECT_EQ(write("a", "text"), kPlainStart + fileOf("a", "text") + kEnd);
    const std::string encrypted = kMarker + fromHex("010000000102000010EB298FFBB9B21F94EA4EA88BE2F750DB") +
                                  entryOf(2, fromHex("E6FD2FFD72D66C5918514FB42140185F")) +
                                  chunkOf(fromHex("95ABC17E05B3FBE72D07EA52AFA82457")) + littleEndian(0, 4) + kEnd;
    EXPECT_EQ(write("a", "text", 300, " p\xC3\xA4ss\n"), encrypted);
    EXPECT_TRUE(extract(encrypted, "p\xC3\xA4ss "));
    EXPECT_EQ(TempDir::read(dir.path("in/a")), "text");
    EXPECT_EQ(write("a", "text", 128, " "), "failed");
    EXPECT_EQ(write(std::string(65536, 'a'), "text"), "failed");
}

TEST_F(Sfx, FilesAreCutIntoPiecesAndComeBack) {
    const struct {
        const char* name;
        std::string content;
        const char* chunks;
    } cases[] = {
        {"empty", "", ""},
        {"text", std::string(4 * 90000 + kLargestPiece + 1, 't'), "d d d d d 1 "},
        {"d/PHOTO.JPG", std::string(kLargestPiece + 5, 'j'), "1048576 5 "},
        {"noise", noise(90000) + std::string(200000, 't'), "90000 200000 "},
    };
    for (const auto& c : cases) {
        const std::string archive = write(c.name, c.content);
        std::string chunks;
        for (size_t at = (kPlainStart + entryOf(2, c.name)).size(); const uint32_t header = loadLe32(&archive[at]);) {
            chunks += (header & kStoredChunk ? std::to_string(header ^ kStoredChunk) : "d") + " ";
            at += 4 + (header & ~kStoredChunk);
        }
        EXPECT_EQ(chunks, c.chunks);
        for (const std::string& form : {archive, write(c.name, c.content, 160, "pw")}) {
            FileSys::deleteFileUtf8((dir.path("in/") + c.name).c_str(), nullptr);
            EXPECT_TRUE(extract(form, "pw")) << c.name;
            EXPECT_TRUE(TempDir::read(dir.path("in/") + c.name) == c.content) << c.name;
        }
    }
}

TEST_F(Sfx, TheMarkerIsFoundWhereverItBegins) {
    for (const std::string& before : {kMarker.substr(0, 4), kMarker.substr(0, 6), std::string(65531, 'x')})
        EXPECT_TRUE(extract(before + kPlainStart + kEnd)) << before.size();

    // A program with one section, in which there is another archive.
    const std::string inner = kPlainStart + fileOf("inner", "1") + kEnd;
    const std::string program = "MZ" + std::string(58, 0) + littleEndian(64, 4) + std::string("PE\0\0\0\0\1", 7) +
                                std::string(33, 0) + littleEndian(inner.size(), 4) + littleEndian(128, 4) +
                                std::string(16, 0) + inner;
    EXPECT_TRUE(extract(program + kPlainStart + fileOf("outer", "1") + kEnd));
    EXPECT_TRUE(extract(program));
    EXPECT_EQ(tree(), "in in/inner in/outer ");
}

TEST_F(Sfx, DirectoriesKeepTheirTimeAndOnlyWhatWasMadeIsRemoved) {
    ASSERT_TRUE(extract(kPlainStart + entryOf(1, "old/") + entryOf(5, "other") + fileOf("/old/kept", "1") + kEnd));
    for (const char* name : {"in/old", "in/old/kept"}) {
        ZelvaneFileTime time;
        FileSys::GetFileLastModTimeGmt(XString(dir.path(name).c_str()), time, nullptr);
        time.toLocalFileTime_careful();
        EXPECT_EQ(time.toUnixTime64(), 1000000000) << name;
    }
    ASSERT_TRUE(extract(kPlainStart + entryOf(1, "empty") + kEnd));
    EXPECT_TRUE(
        extract(kPlainStart + fileOf("old/a", "1") + fileOf("empty/b/c/d", "1") + entryOf(1, "e") + kEnd, "", true));
    EXPECT_EQ(tree(), "in in/empty in/old in/old/kept ");
}

TEST_F(Sfx, DamageAndHostileNamesFailAndLeaveTheOldFile) {
    DataBuffer zeros, bomb;
    zeros.appendCharN(0, kLargestPiece + 1);
    ZelvaneDeflate::deflateDb(false, zeros, bomb, 6, nullptr, log);
    const std::string begun = entryOf(2, "f") + chunkOf("new"), ended = littleEndian(0, 4) + kEnd;
    const std::pair<std::string, const char*> cases[] = {
        {"", "End of stream."},
        {"junk!", "File marker is invalid."},
        {begun + "\1\2", "Failed to read compressed size."},
        {begun + littleEndian(kStoredChunk | 9, 4) + "short", "Failed to read compressed data."},
        {begun + littleEndian(2048576, 4), "Too much data."},
        {begun + chunkOf(text(bomb), 0) + ended, "Too much data."},
        {begun + chunkOf(text(bomb).substr(0, 100), 0) + ended, "cut off"},
        {entryOf(2, "other") + chunkOf("\xFF", 0) + ended, "failed_at"},
        {fileOf("../out", "1") + kEnd, "Failed to ensure file can be created."},
        {fileOf("../Thumbs.db", "1") + kEnd, "Failed to ensure file can be created."},
        {entryOf(1, "../out") + kEnd, "Failed to ensure directory exists."},
        {fileOf(std::string("f\0x", 3), "1") + kEnd, "Failed to get filename"},
    };
    ASSERT_TRUE(extract(kPlainStart + fileOf("f", "old") + kEnd));
    for (const auto& [entries, message] : cases) {
        EXPECT_FALSE(extract(kPlainStart + entries)) << message;
        EXPECT_TRUE(logged(message)) << message;
        EXPECT_EQ(tree() + TempDir::read(dir.path("in/f")), "in in/f old") << message;
    }
}

TEST_F(Sfx, MutatedArchivesAreReadToTheirEndOrRefused) {
    for (const int keyLength : {0, 256}) {
        Mutations(1000).of({write("name", std::string(300, 't') + noise(20), keyLength, "pw")},
                           [&](const std::string& bytes) {
                               _zvMemoryDataSource source;
                               source.initializeMemSource(bytes.data(), bytes.size());
                               log.ClearLog();
                               Reader reader(source, nullptr, log);
                               OutputNull output;
                               if (!reader.open() || (reader.isEncrypted() && !reader.checkPassword(XString("pw"))))
                                   return;
                               for (Entry entry; reader.readEntry(entry) && entry.type != Entry::kEnd;)
                                   if (entry.type == Entry::kFile && !reader.readData(output)) break;
                               EXPECT_LE(output.ftell64(), kLargestPiece);
                           });
    }
}

}  // namespace
