/*
 * Unpacks, verifies and lists TAR archives, some made by tar itself and others put together from
 * entry() and end(), with names, links, sizes and checksums that are unusual or wrong. Many tests
 * unpack the same bytes twice, from a file with Untar and in pieces through stream(), and compare
 * the directory out with an expected text. unpacked() returns that text and empties the directory,
 * so it is also called just to clean up between two runs. A count of -1 means that something
 * failed, even if other entries were unpacked.
 */
#include <sys/stat.h>
#include <unistd.h>

#include "archive/tar/TarTest.h"
#include "codec/CodecTest.h"
#include "codec/gzip/ClsGzip.h"
#include "core/platform/Portable.h"
#include "core/progress/ProgressEvent.h"
#include "core/streams/_zvIoParams.h"
#include "objects/ClsBinData.h"
#include "support/AnsiCodePage.h"
#ifndef _WIN32
#include "support/FullDiskPosix.h"
#endif
#include "support/Mutations.h"
#include "support/Skip.h"
#ifndef _WIN32
#include "support/Umask.h"
#endif
#include "support/Zone.h"

namespace {

class TarReading : public TarTest {
  protected:
    // As a decompressor hands it over.
    bool stream(const std::string& archive, unsigned int piece = 1000) {
        _zvIoParams params;
        EXPECT_TRUE(tar->BeginStreamingUntar(log));
        // The order is fixed: begin, the pieces, finish. Nothing is checked after a piece, as the
        // verdict comes from FinishStreamingUntar. 2500 bytes go in as 1000, 1000 and 500, so
        // headers and data of 512-byte blocks are split between calls.
        for (size_t i = 0; i < archive.size(); i += piece)
            tar->writeBytes(archive.data() + i, static_cast<unsigned int>(std::min<size_t>(piece, archive.size() - i)),
                            params, log);
        return tar->FinishStreamingUntar(log);
    }
};

TEST_F(TarReading, ArchivesOfOtherPrograms) {
    // Below "in/" the path has 90 + 1 + 90 = 181 characters. The name field of a header holds 100,
    // so each format has to store it in its own way.
    const std::string deep = "in/" + std::string(90, 'd') + "/" + std::string(90, 'e');
    shell("mkdir -p " + deep);
    temp.write("in/a", std::string(100000, 'a'));
    temp.write("in/nothing", "");
    temp.write(deep + "/ä", "umlaut");
    // A symbolic link is unpacked as an empty file, so expected gets one, too. The copied link has
    // to be removed first: writing to expected/soft would otherwise go through it and empty
    // expected/a.
    shell("ln in/a in/hard && ln " + deep +
          "/ä in/z && ln -s a in/soft && touch -d @1234567890.5 in/a && "
          "cp -r in expected && rm expected/soft && : > expected/soft");
    // The ustar format has no room for a link's target of more than 100 characters, and z shares
    // its data with such a path, so the links are stored as files there. With -g, directories
    // become entries of a type of their own, and -b 1 leaves out the usual padding up to 10240
    // bytes.
    for (const char* options : {"--format=gnu", "--format=posix", "--format=ustar --hard-dereference",
                                "--format=gnu -g ../snapshot", "--format=posix -b 1"}) {
        SCOPED_TRACE(options);
        shell(std::string("cd in && tar cf ../a.tar --sort=name ") + options + " .");
        EXPECT_GT(tar->Untar(x(temp.path("a.tar")), nullptr), 0) << lastError();
        shell("diff -r expected out && test $(stat -c %Y out/a) = 1234567890");
        EXPECT_TRUE(tar->VerifyTar(x(temp.path("a.tar")), nullptr));
        unpacked();
        EXPECT_TRUE(stream(TempDir::read(temp.path("a.tar"))));
        shell("diff -r expected out");
        unpacked();
    }
}

#ifndef _WIN32
// Those of the archive, as far as the umask allows, but nobody else may write, and a directory's owner has all of them.
// What was there before keeps its own.
TEST_F(TarReading, Rights) {
    // With this umask 777 becomes 775, and 755 once the group may not write. 555 becomes 755, as
    // the owner gets everything. The directory with 640 has no search bit at all, as if it were a
    // file, and gets one wherever it can be read: 750. 744 has one and stays as it is.
    const Umask groupWrites(002);
    shell(
        "mkdir -p in/private in/common in/fixed/deep in/like_file in/listed in/old out/old && "
        "echo 1 > in/fixed/deep/f && "
        "chmod 700 in/private && chmod 777 in/common && chmod 555 in/fixed in/fixed/deep && chmod 750 in/old out/old "
        "&& chmod 711 in/old && chmod 640 in/like_file && chmod 744 in/listed");
    // In the second order a file comes before its directories, so these have to be created before
    // their own entries tell their rights. The result must be the same.
    for (const char* order :
         {"--sort=name .", "--no-recursion fixed/deep/f fixed/deep fixed private common like_file listed old"}) {
        shell(std::string("cd in && tar cf ../a.tar ") + order);
        EXPECT_GT(tar->Untar(x(temp.path("a.tar")), nullptr), 0) << lastError();
        EXPECT_EQ(shell("cd out && stat -c '%n %a' common fixed fixed/deep like_file listed old private"),
                  "common 755\nfixed 755\nfixed/deep 755\nlike_file 750\nlisted 744\nold 750\nprivate 700\n");
        // old stays, since the next round needs a directory that was there before: it keeps its
        // 750 although the archive has 711.
        shell("cat out/fixed/deep/f && rm -r out/[cflp]*");
    }
    // Now both 777 and 555 end as 750.
    const Umask onlyGroupReads(027);
    EXPECT_GT(tar->Untar(x(temp.path("a.tar")), nullptr), 0) << lastError();
    EXPECT_EQ(shell("cd out && stat -c '%n %a' common fixed fixed/deep/f"),
              "common 750\nfixed 750\nfixed/deep/f 640\n");
    // Files can't be deleted from a directory without the right to write, so in/fixed gets it back
    // before temp is cleaned up.
    shell("chmod -R u+w in");
}
#endif

// Nothing leaves the directory, and nothing is taken for what it isn't.
TEST_F(TarReading, Entries) {
    // Such an entry describes the one behind it. The length at the start of a record counts
    // itself, the blank and the line feed: "10 size=3\n" is 2 + 1 + 6 + 1 = 10. A line feed within
    // a value therefore doesn't end the record.
    auto pax = [](const std::string& records) { return entry("pax", records, 'x'); };
    const std::string outside = temp.write("outside", "secret");
    // count is what Untar returns. Directories and links are counted, names that lead up are
    // neither counted nor a failure: of the five entries in the second case only "a/..b" makes the
    // 1. In the text a directory ends with a slash, and a file is followed by its content.
    const struct {
        const char* what;
        std::string archive;
        int count;
        std::string unpacked;
    } cases[] = {
        {"nothing", "", 0, ""},
        {"names that lead up",
         entry("../evil", "1") + entry("a/../../b", "2") + entry("a/..", "3") + entry("..\\c", "4") +
             entry("a/..b", "6"),
         1, "a/ a/..b=6 "},
        {"a backslash", entry("d\\f", "1") + entry("d/f", "2"), 2,
         kIsWindows ? "d/ d/f (2)=2 d/f=1 " : "d/ d/f=2 d\\f=1 "},
        {"a name that leads up on Windows only", entry("a/.. /d", "5"), 1,
         kIsWindows ? "a/ a/..\uF020/ a/..\uF020/d=5 " : "a/ a/.. / a/.. /d=5 "},
        {"names that Windows can't have, and one that links to them",
         entry("b?", "1") + entry("b*", "2") + entry("B::L", "3") + entry("b", "", '1', "b*"), 4,
         kIsWindows ? "B\uF03A\uF03AL=3 b=2 b\uF02A=2 b\uF03F=1 " : "B::L=3 b*=2 b=2 b?=1 "},
        {"names that differ in case", entry("b", "1") + entry("B", "2") + entry("c", "", '1', "B"), 3,
         kIsWindows ? "B (2)=2 b=1 c=2 " : "B=2 b=1 c=2 "},
        {"a name that isn't UTF-8", entry("\xFC", "1") + entry("g", "2"), 2,
         kIsWindows ? "g=2 \u00FC=1 " : "g=2 \xFC=1 "},
        {"absolute names", entry("/abs/x", "1") + entry("//y", "2") + entry("///z", "3"), 3, "abs/ abs/x=1 y=2 z=3 "},
        {"links out",
         entry("link", "", '2', temp.dir()) + entry("copy", "", '1', "../outside") + entry("copy2", "", '1', outside),
         -1, "link= "},
        {"a way through a link", entry("link", "", '2', temp.dir()) + entry("link/evil", "1"), -1, "link= "},
        {"a link to itself", entry("f", "1") + entry("f", "", '1', "f"), 2, "f=1 "},
        {"a link that tells its file's size",
         entry("f", "1") + entry("g", "1", '1', "f").substr(0, 512) + entry("h", "2"), 3, "f=1 g=1 h=2 "},
        {"a link over a file", entry("f", "1") + entry("f", "", '2', "g"), 2, "f=1 "},
        {"a link to nothing", entry("f", "1") + entry("g", "", '1', "missing") + entry("h", "2"), -1, "f=1 h=2 "},
        {"what is no file",
         entry("pax_global_header", "13 comment=x\n", 'g') + entry("label", "", 'V') +
             entry("old", "10 path=f\n", 'X') + entry("g", "1"),
         1, "f=1 "},
        {"directories",
         entry("d/", "", '5') + entry("old/", "", '\0') + entry("./", "", '5') + entry("", "x") + entry("new/", "12"),
         5, "d/ new/ old/ "},
#ifndef _WIN32
        {"a blank at the end", entry("d /e", "1"), 1, "d / d /e=1 "},
        {"a line feed in a name", pax("16 path=a\nb/c=d\n30 mtime=1.5\n") + entry("f", "1"), 1, "a\nb/ a\nb/c=d=1 "},
#endif
        {"wrong lengths of records", pax("99 path=a/b\n1 size=2\n") + entry("f", "123"), 1, "a/ a/b=12 "},
        {"a size elsewhere", pax("10 size=3\n") + entry("f") + "123" + std::string(509, '\0'), 1, "f=123 "},
        {"too many records", pax(std::string(100001, 'x')) + entry("f"), -1, ""},
        {"an endless name", entry("", std::string(100001, 'x'), 'L') + entry("f"), -1, ""},
        {"over old files", entry("f", "1") + entry("f", "2") + entry("g/", "", '5') + entry("g", "3"), 4, "f=2 g=3 "},
        {"a negative size", entry("f").replace(offsetof(TarBlock, size), 12, std::string(12, '\xFF')), -1, ""},
        {"digits that aren't octal", entry("f").replace(offsetof(TarBlock, mode), 7, "0000688"), -1, ""},
        {"a .zip archive", "PK\3\4" + std::string(600, '\0'), -1, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        EXPECT_EQ(untar(c.archive + end()), c.count) << lastError();
        EXPECT_EQ(unpacked(), c.unpacked);
        // Streaming gives no count, only whether all went well, but has to leave the very same
        // files.
        EXPECT_EQ(stream(c.archive + end()), c.count >= 0);
        EXPECT_EQ(unpacked(), c.unpacked);
    }
    // out is gone after unpacked(), so anything else listed here would have been written outside
    // of it.
    EXPECT_EQ(shell("ls"), "outside\n");

    // What is chosen later replaces no file but its own, wherever names have no case.
    const std::string twins = entry("b", "1") + entry("B", "2") + end();
    EXPECT_EQ(untar(twins), 2);
    // out still has the files of the run before. Although b is now passed over, B must get the
    // name "B (2)" on Windows again, or it would replace b.
    tar->put_MatchCaseSensitive(true);
    tar->put_MustMatch(x("B"));
    EXPECT_EQ(untar(twins), 1);
    EXPECT_EQ(unpacked(), kIsWindows ? "B (2)=2 b=1 " : "B=2 b=1 ");
}

TEST_F(TarReading, OnlySparseFilesAreMissing) {
    // A byte that isn't zero says that a block with more of the map follows: the first one behind
    // the header, the second one behind a block of the map.
    constexpr int kMarkInHeader = 482, kMarkInMap = 504;
    const std::string pieces = "22 GNU.sparse.major=1\n", name = "23 GNU.sparse.name=d/f\n";
    std::string old = entry("d/f", "123", 'S'), map(1024, '1');
    // The map has two blocks. The first has a '1' at 504, so another follows; the zero at 512 +
    // 504 = 1016 ends the map there.
    map[512 + kMarkInMap] = 0;
    TarBlock header;
    memcpy(header.name, old.data(), sizeof header);
    // This place lies within the prefix field, at 482 - 345 = 137. The checksum covers it, so it
    // must be set afterwards.
    header.prefix[kMarkInHeader - offsetof(TarBlock, prefix)] = 1;
    header.setChecksum();
    // The map stands between the header and the data. A reader that doesn't step over it would
    // look for the next header in the wrong place and miss b.
    const std::string manyPieces = std::string(header.name, sizeof header) + map + old.substr(sizeof header);
    for (const std::string& sparse :
         {entry("pax", pieces + name, 'x') + entry("d/GNUSparseFile.0/f", "123"), old, manyPieces}) {
        const std::string all = entry("a", "1") + sparse + entry("b", "2") + end();
        tar->put_MustNotMatch(x(""));
        // The sparse file makes the whole call fail, but its neighbours are unpacked, and the
        // directory it would have been in is there.
        EXPECT_EQ(untar(all), -1);
        EXPECT_EQ(unpacked(), "a=1 b=2 d/ ");
        EXPECT_NE(lastError().find("cause: d/f: Sparse files"), std::string::npos) << lastError();
        EXPECT_FALSE(stream(all, 700));
        unpacked();
        // Who excludes the file gets a success, without even the directory d. In the pax variant
        // the pattern has to match the name from the record and not d/GNUSparseFile.0/f.
        tar->put_MustNotMatch(x("d/f"));
        EXPECT_EQ(untar(all), 2);
        EXPECT_TRUE(stream(all));
        EXPECT_EQ(unpacked(), "a=1 b=2 ");
    }
    // Header and first map block are there, but the second one, which the first announces, is
    // missing. That is a failure although d/f is still excluded.
    EXPECT_FALSE(stream(manyPieces.substr(0, 1024)));
}

TEST_F(TarReading, WhatIsPassedOverIsLogged) {
    // The link counts as an entry and the name that leads up doesn't, hence 1. Neither is an
    // error, so the log is the only place that tells of them.
    EXPECT_EQ(untar(entry("../up", "1") + entry("soft", "", '2', "f") + end()), 1);
    for (const char* line :
         {"skippedNameThatLeadsUp: ../up", "skippedLinkOrDevice: soft", "warning: soft: This was left out"})
        EXPECT_NE(lastError().find(line), std::string::npos) << lastError();
}

TEST_F(TarReading, Checksums) {
    // 0xE4 counts 256 less as a signed number, and "\xE4" stands for "d" + 128.
    const std::string archive = entry("d", "1") + end();
    // 'd' is 100, and '\xE4' is 228 or, as a signed number, -28: the sum changes by 128 or -128,
    // and both are accepted. 'e' with the old sum is off by 1. With 'd' no byte is above 127, so
    // 256 less is just wrong.
    const struct {
        char first;
        int more;
        bool isRight;
    } cases[] = {{'e', 0, false}, {'\xE4', 128, true}, {'\xE4', -128, true}, {'d', -256, false}};
    for (const auto& c : cases) {
        std::string changed = archive;
        changed[0] = c.first;
        constexpr size_t kChecksum = offsetof(TarBlock, chksum);
        // Six octal digits and a zero byte are written, so the eighth byte of the field keeps its
        // value.
        snprintf(&changed[kChecksum], 8, "%06o", std::stoi(archive.substr(kChecksum, 6), nullptr, 8) + c.more);
        EXPECT_EQ(tar->VerifyTar(x(temp.write("a.tar", changed)), nullptr), c.isRight) << c.more;
    }
    // Behind a damaged header the rest is found, however the data between look.
    const std::string damaged = entry("big", std::string(600, '\0') + "/").replace(0, 1, "c");
    for (const std::string& rest : {entry("d", "1"), std::string()}) {
        const std::string all = entry("a", "0") + damaged + rest + end();
        const char* const found = rest.empty() ? "a=0 " : "a=0 d=1 ";
        EXPECT_EQ(untar(all), -1);
        EXPECT_EQ(unpacked(), found);
        EXPECT_NE(lastError().find("header is damaged"), std::string::npos);
        EXPECT_FALSE(stream(all, 700));
        EXPECT_EQ(unpacked(), found);
    }
}

#ifndef _WIN32
TEST_F(TarReading, FailuresNameThePathAndTheReason) {
    // full lasts only as long as the call, so that the checks below run with a normal disk again.
    const auto untarToFullDisk = [&](size_t size) {
        const FullDisk full;
        return untar(entry("big", std::string(size, '1')) + end());
    };
    // The small file fails only when its last bytes are written, the large one while it is still
    // being written. These are two paths with messages of their own, and each must carry the
    // system's reason.
    EXPECT_EQ(untarToFullDisk(3000), -1);
    EXPECT_NE(lastError().find("cause: Failed to write the last bytes of the file: " + out + "/big: File too large"),
              std::string::npos)
        << lastError();
    EXPECT_EQ(untarToFullDisk(300000), -1);
    EXPECT_NE(lastError().find("cause: big: The system can't go on with the open file: File too large"),
              std::string::npos)
        << lastError();
    EXPECT_EQ(untar(entry("a", "1") + entry("a/b", "2") + end()), -1);
    EXPECT_NE(lastError().find("cause: Failed to create directory: " + out + "/a/b: Not a directory"),
              std::string::npos)
        << lastError();
}
#endif

TEST_F(TarReading, WhatCannotBeWritten) {
    // A file where a directory is needed, a directory in place of a file and a file in place of a
    // directory. Each archive is read directly and through a decompressor, which report the
    // failure in different words.
    const struct {
        std::string archive;
        const char *sentence, *whenStreamed;
    } cases[] = {
        {entry("a", "1") + entry("a/b", "2"), "Failed to ensure directory exists.",
         "Failed to ensure ability to create output file for untar."},
        {entry("a", "1") + entry("a/", "", '5'), "Unable to create directory", "Failed to ensure untar directory."},
        {entry("a/b", "1") + entry("a", "2"), "Failed to extract to file.", "Failed to create output file for untar."},
    };
    for (const auto& c : cases) {
        temp.write("t", c.archive + end());
        shell("compress -c t > t.Z");
        EXPECT_EQ(tar->Untar(x(temp.path("t")), nullptr), -1);
        EXPECT_TRUE(has(lastError(), c.sentence)) << lastError();
        // The first run leaves its a behind; the second has to meet the conflict within the
        // archive and not with old files.
        unpacked();
        EXPECT_FALSE(tar->UntarZ(x(temp.path("t.Z")), nullptr));
        EXPECT_TRUE(has(lastError(), c.whenStreamed)) << lastError();
        unpacked();
    }
}

// What lies in the directory may lead out of it, too.
TEST_F(TarReading, OverLinks) {
    const AnsiCodePage latin(1252);
    shell("mkdir -p away out/sub && echo secret > away/f");
    // up leads out of the directory, in stays within it, no points to a missing place outside and
    // soft to a file there.
    shell("cd out && ln -s ../away up && ln -s sub in && ln -s ../gone no && ln -s ../away/f soft");
    // hard shares its data with away/f, so writing into it instead of replacing it would change
    // the secret. Opening the pipe for writing would wait for a reader.
    shell("cd out && ln ../away/f hard && mkfifo pipe");
    const struct {
        std::string archive;
        int count;
    } cases[] = {
        {entry("up/f", "1"), -1},
        {entry("up/new/", "", '5'), -1},
        {entry("no/new/f", "1"), -1},
        {entry("no", "", '5'), -1},
        {entry("copy", "", '1', "up/f") + entry("copy2", "", '1', "soft"), -1},
        {entry("in/f", "1") + entry("soft", "2") + entry("hard", "3") + entry("pipe", "4"), 4},
        {entry("same", "", '1', "in/f"), 1},
        {entry(".\xE6\x97\xA5./f", "5"), 1},  // the code page has two dots for it
    };
    // out isn't emptied between the cases: same links to the in/f that the case before it has
    // written.
    for (const auto& c : cases) EXPECT_EQ(untar(c.archive + end()), c.count) << lastError();
    // Neither gone nor away/new was created, and the secret is unchanged.
    EXPECT_EQ(shell("ls . away && cat away/f"), ".:\naway\nout\n\naway:\nf\nsecret\n");
    // Each of the five files has one digit. That soft, hard and pipe can be read like this shows
    // that files of their own have taken their places.
    EXPECT_EQ(shell("cd out && cat sub/f soft hard pipe .?*./f"), "12345");
    shell("test out/same -ef out/sub/f");  // however many links there are, the disk isn't full
}

// Whatever is missing, nobody is told that all is well while a file isn't whole.
TEST_F(TarReading, CutOffArchives) {
    const std::string paxPath = "16 path=a/b/c/d\n";
    const std::string archive = entry("one", std::string(700, '1')) + entry("pax", paxPath, 'x') + entry("two", "2");
    const std::string whole = "a/ a/b/ a/b/c/ a/b/c/d=2 one=" + std::string(700, '1') + ' ';
    // Steps of 37 bytes cut headers, data, padding and the pax record at many places.
    for (size_t n = 1; n < archive.size(); n += 37) {
        EXPECT_EQ(untar(archive.substr(0, n)), -1) << n;
        unpacked();
        // No more than the padding behind a file is missing.
        const bool isWhole = (n >= 512 + 700 && n <= 512 + 1024) || n > archive.size() - 512;
        // The data of one end at 512 + 700 = 1212 and their padding at 1536. The single byte of
        // two stands at 3072, which is the archive's size less 512, so from 3073 bytes on nothing
        // but padding is missing.
        EXPECT_EQ(stream(archive.substr(0, n)), isWhole) << n;
        const std::string found = unpacked();
        // When success is reported, what was unpacked must be a part of the whole text, so no file
        // may be there with less than its content.
        EXPECT_TRUE(!isWhole || whole.find(found) != std::string::npos) << n;
    }
    EXPECT_EQ(untar(archive), -1);  // it has no end
    EXPECT_EQ(unpacked(), whole);
    EXPECT_EQ(untar(archive.substr(0, archive.find(paxPath) + 5)), -1);
    EXPECT_NE(lastError().find("Failed to read PAX extended header."), std::string::npos) << lastError();
    unpacked();
    // One byte at a time, pieces that drift against the blocks of 512, and everything in one call.
    // Unlike Untar, the stream accepts an archive without end blocks.
    for (const unsigned int piece : {1, 511, 100000}) {
        EXPECT_TRUE(stream(archive, piece));
        EXPECT_EQ(unpacked(), whole);
        // Once the end blocks were read, further bytes are ignored.
        EXPECT_TRUE(stream(archive + end() + "whatever follows", piece));
        EXPECT_EQ(unpacked(), whole);
    }
    temp.write("cut.tar", archive.substr(0, 700));
    EXPECT_FALSE(tar->VerifyTar(x(temp.path("cut.tar")), nullptr));
    EXPECT_EQ(unpacked(), "");
}

TEST_F(TarReading, CompressedArchives) {
    const std::string archive = entry("a", std::string(3000, 'a')) + entry("b", "b") + end();
    const std::string all = "a=" + std::string(3000, 'a') + " b=b ";
    temp.write("t", archive);
    temp.write("t1", archive.substr(0, 2000));
    temp.write("t2", archive.substr(2000));
    // The cut at 2000 goes through the data of a, so unpacking has to carry on from one compressed
    // part into the next. In parts.gz there are zeros between the parts and other text behind
    // them, and neither may do harm.
    shell(
        "gzip -k t && bzip2 -k t && compress -c t > t.Z; { gzip -c t1; head -c 9 /dev/zero; gzip -c t2; echo rest; } > "
        "parts.gz && "
        "{ bzip2 -c t1; bzip2 -c t2; } > parts.bz2");
    const auto gz = &ClsTar::UntarGz, bz2 = &ClsTar::UntarBz2, z = &ClsTar::UntarZ;
    const struct {
        const char* name;
        bool (ClsTar::*member)(const XString&, ProgressEvent*);
    } cases[] = {{"t.gz", gz}, {"t.bz2", bz2}, {"t.Z", z}, {"parts.gz", gz}, {"parts.bz2", bz2}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        EXPECT_TRUE((tar->*c.member)(x(temp.path(c.name)), nullptr)) << lastError();
        EXPECT_EQ(unpacked(), all);
        const std::string packed = TempDir::read(temp.path(c.name));
        // 0 makes an empty file, which is a failure and not an archive without entries.
        for (const size_t n : {size_t{0}, packed.size() / 3, packed.size() / 2, packed.size() - 20}) {
            if (n > packed.size() / 2 && strcmp(c.name, "t.gz") && strcmp(c.name, "t.bz2")) continue;  // all is there
            temp.write("cut", packed.substr(0, n));
            EXPECT_FALSE((tar->*c.member)(x(temp.path("cut")), nullptr)) << n;
        }
        // The cut files may have left entries behind, and the next check wants an empty directory.
        unpacked();
        EXPECT_FALSE((tar->*c.member)(x(temp.path("t")), nullptr));  // isn't compressed
        EXPECT_EQ(unpacked(), "");
    }

    ClsGzip* const gzip = ClsGzip::createNewCls();
    const std::string good = TempDir::read(temp.path("t.gz"));
    // A gzip file ends with 4 bytes of CRC and 4 of length, so the CRC starts 8 bytes before the
    // end.
    const std::string wrongCrc = std::string(good).replace(good.size() - 8, 4, "xxxx");
    // In the second file the first part already holds the whole archive with its end. The damage
    // behind it is noticed only if decompression goes on after that.
    for (const std::string& damaged : {wrongCrc, good + wrongCrc}) {
        EXPECT_FALSE(tar->UntarGz(x(temp.write("bad", damaged)), nullptr));
        EXPECT_FALSE(gzip->UnTarGz(x(temp.path("bad")), x(out), true, nullptr));
    }
    EXPECT_TRUE(gzip->UnTarGz(x(temp.path("t.gz")), x(out + "/new"), true, nullptr));
    XString name;
    // The name comes from the gzip header, where gzip has stored that of the file it packed.
    gzip->get_Filename(name);
    EXPECT_STREQ(name.getUtf8(), "t");
    EXPECT_EQ(TempDir::read(out + "/new/b"), "b");
    EXPECT_FALSE(gzip->UnTarGz(x(temp.path("t")), x(out), true, nullptr));
    gzip->deleteSelf();
}

TEST_F(TarReading, ChosenEntries) {
    const std::string archive = entry("docs/", "", '5') + entry("docs/README", "1") + entry("docs/readme.txt", "2") +
                                entry("src/A.TXT", "3") + entry("/top", "4") + end();
    const struct {
        const char *must, *mustNot;
        bool caseSensitive;
        const char* unpacked;
    } cases[] = {
        {"", "", false, "docs/ docs/README=1 docs/readme.txt=2 src/ src/A.TXT=3 top=4 "},
        {"*.txt", "", false, "docs/ docs/readme.txt=2 src/ src/A.TXT=3 "},
        {"*.txt", "docs/*", false, "src/ src/A.TXT=3 "},
        {"readme", "", false, "docs/ docs/README=1 "},
        {"readme", "", true, ""},
        {"d*s/*e*", "", true, "docs/ docs/readme.txt=2 "},
        {"", "README", true, "docs/ docs/readme.txt=2 src/ src/A.TXT=3 top=4 "},
    };
    // A pattern without a slash is compared with the last part of the name: "readme" finds
    // docs/README, but not docs/readme.txt. Directories of chosen files are created even if their
    // own entries don't match.
    for (const auto& c : cases) {
        tar->put_MustMatch(x(c.must));
        tar->put_MustNotMatch(x(c.mustNot));
        tar->put_UntarCaseSensitive(c.caseSensitive);
        // That nothing matches is no failure.
        EXPECT_GE(untar(archive), 0);
        EXPECT_EQ(unpacked(), c.unpacked);
    }
    tar->put_MustNotMatch(x(""));
    tar->put_SuppressOutput(true);
    // The entries are counted, but not written, as the listing after the next call shows: it has
    // only the two that were allowed there.
    EXPECT_EQ(untar(archive), 5);
    tar->put_SuppressOutput(false);
    tar->put_UntarMaxCount(2);
    EXPECT_EQ(untar(archive), 2);
    EXPECT_EQ(unpacked(), "docs/ docs/README=1 ");
    tar->put_UntarMaxCount(0);
    tar->put_UntarDiscardPaths(true);
    // The directory is counted, too, but leaves nothing behind.
    EXPECT_EQ(untar(archive), 5);
    EXPECT_EQ(unpacked(), "A.TXT=3 README=1 readme.txt=2 top=4 ");
    const std::string twins = entry("a/x", "1") + entry("b/x", "2");
    // a/x and b/x both become x, and the later one wins. Links still name the old paths: c/y has
    // to find b/x under x, and z has to find c/y under y.
    EXPECT_EQ(untar(twins + entry("c/y", "", '1', "./b/x") + entry("z", "", '1', "c/y") + end()), 4);
    EXPECT_EQ(unpacked(), "x=2 y=2 z=2 ");
    EXPECT_NE(lastError().find("warning: This file replaced another one: /b/x"), std::string::npos);
    // x exists, but holds the data of b/x. Linking to it would give c/y the wrong content, so the
    // entry fails.
    EXPECT_EQ(untar(twins + entry("c/y", "", '1', "a/x") + end()), -1);  // whose data are gone
    EXPECT_EQ(unpacked(), "x=2 ");
    tar->put_UntarDiscardPaths(false);

    // Only who wants that gets files elsewhere.
    const std::string absolute = entry(temp.path("elsewhere"), "5") + end();
    EXPECT_EQ(untar(absolute), 1);
    EXPECT_NE(unpacked().find("elsewhere=5 "), std::string::npos);
    tar->put_NoAbsolutePaths(false);
    tar->put_UntarFromDir(x(""));
    EXPECT_EQ(untar(absolute), kIsWindows ? -1 : 1);  // a drive is refused even then
    EXPECT_EQ(TempDir::read(temp.path("elsewhere")), kIsWindows ? "" : "5");

    DataBuffer data, found;
    data.append(archive.data(), static_cast<unsigned int>(archive.size()));
    EXPECT_TRUE(tar->UntarFirstMatchingToMemory(data, x("*.txt"), found));
    EXPECT_TRUE(tar->UntarFirstMatchingToMemory(data, x("src/*"), found));
    EXPECT_TRUE(tar->UntarFirstMatchingToMemory(data, x(""), found));  // a directory
    // Each call appends: 2 from docs/readme.txt, 3 from src/A.TXT and nothing for the directory.
    EXPECT_EQ(std::string(reinterpret_cast<const char*>(found.getData2()), found.getSize()), "23");
    EXPECT_FALSE(tar->UntarFirstMatchingToMemory(data, x("missing"), found));
    EXPECT_NE(lastError().find("No match found to extract."), std::string::npos);
    const std::string linked = entry("f", "1") + entry("g", "", '1', "f") + end();
    data.clear();
    data.append(linked.data(), static_cast<unsigned int>(linked.size()));
    EXPECT_FALSE(tar->UntarFirstMatchingToMemory(data, x("g"), found));  // no empty file
    EXPECT_NE(lastError().find("linkTarget: f"), std::string::npos);
}

TEST_F(TarReading, Listings) {
    const Zone utc("UTC");
    const std::string head = "<?xml version=\"1.0\" encoding=\"utf-8\" ?>\r\n<tar>\r\n";
    // The entry is left open, so that a test can add a longFilename before it appends close. 420
    // is the decimal value of octal 644: 6 * 64 + 4 * 8 + 4.
    auto element = [](const std::string& name, const std::string& rest, char type, int size) {
        return "\t<entry>\r\n\t\t<filename>" + name + "</filename>\r\n\t\t<name>" + rest +
               "</name>\r\n\t\t<prefix></prefix>\r\n\t\t<mode octal=\"644\">420</mode>\r\n\t\t<uid>0</uid>\r\n"
               "\t\t<gid>0</gid>\r\n\t\t<size>" +
               std::to_string(size) +
               "</size>\r\n\t\t<magic></magic>\r\n"
               "\t\t<version></version>\r\n\t\t<typeFlag>" +
               type +
               "</typeFlag>\r\n"
               "\t\t<mtime t=\"1000000000\">Sun, 09 Sep 2001 01:46:40 GMT</mtime>\r\n";
    };
    const std::string close = "\t</entry>\r\n", tail = "</tar>\r\n";
    const std::string path =
        temp.write("a.tar", entry("L", std::string("l<ng\0", 5), 'L') + entry("b\xE4&", "xy") + end());
    tar->put_Charset(x("iso-8859-1"));
    XString xml;
    EXPECT_TRUE(tar->ListXml(x(path), xml, nullptr));
    // ListXml shows the entry with the long name as one of its own and leaves the next one its
    // short name. The capture during Untar below joins both: one entry with the long name and an
    // empty name element.
    EXPECT_EQ(xml.getUtf8(), head + element("L", "L", 'L', 5) + "\t\t<longFilename>l&lt;ng</longFilename>\r\n" + close +
                                 element("bä&amp;", "bä&amp;", '0', 2) + close + tail);
    skipOnWindows("No file has such a name.");
    tar->put_CaptureXmlListing(true);
    EXPECT_EQ(tar->Untar(x(path), nullptr), 1);
    tar->get_XmlListing(xml);
    EXPECT_EQ(xml.getUtf8(), head + element("l&lt;ng", "", '0', 2) + close + tail);
    // What is no use to a reader can be listed.
    const std::string useless = entry("a", "", 'L') + entry("b", std::string(100001, 'x'), 'x') + end();
    EXPECT_TRUE(tar->ListXml(x(temp.write("b.tar", useless)), xml, nullptr));
    EXPECT_EQ(xml.getUtf8(), head + element("a", "a", 'L', 0) + close + element("b", "b", 'x', 100001) + close + tail);
    for (const int size : {200, 90000}) {
        // 600 - 512 = 88 bytes of the name are there. The call fails, yet the XML has the entry
        // and is closed properly.
        const std::string cut = entry("L", std::string(size, 'n'), 'L').substr(0, 600);
        EXPECT_FALSE(tar->ListXml(x(temp.write("cut", cut)), xml, nullptr));
        EXPECT_EQ(xml.getUtf8(), head + element("L", "L", 'L', size) + close + tail);
    }
    tar->put_Charset(x("utf-8"));
    EXPECT_FALSE(tar->ListXml(x(temp.write("cut", entry("f\1\xE4\xC3\xA4"))), xml, nullptr));
    // The control character and the single byte E4, which isn't UTF-8, become a question mark
    // each; C3 A4 is a valid ä.
    EXPECT_EQ(xml.getUtf8(), head + element("f??ä", "f??ä", '0', 0) + close + tail);
}

TEST_F(TarReading, DamagedArchives) {
    const std::string archive = entry("L", std::string("a/long\0", 7), 'L') + entry("f", "1") +
                                entry("pax", "14 path=a/../b\n10 size=2\n", 'x') + entry("g", "22") +
                                entry("h", "", '1', "f") + end();
    tar->put_CaptureXmlListing(true);
    // No result is checked here, since a damaged archive may still be readable. The three ways of
    // reading only have to survive it, and the capture makes untar build a listing each time as
    // well.
    Mutations(2000).of({archive}, [&](const std::string& damaged) {
        untar(damaged);
        stream(damaged);
        DataBuffer in, found;
        in.append(damaged.data(), static_cast<unsigned int>(damaged.size()));
        tar->UntarFirstMatchingToMemory(in, x("g"), found);
    });
    unpacked();
    EXPECT_EQ(shell("ls"), "");  // all of it stayed below
}

}  // namespace
