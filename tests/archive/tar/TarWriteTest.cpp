/*
 * Writes tar archives and checks them mostly through other programs: tar, Python's tarfile, gzip,
 * bzip2 and dpkg-deb read what the tar object wrote. Where single header fields matter, a test
 * calls TarWriter directly and compares bytes at their offsets. Listener takes the application's
 * part in a write, so a test can skip files, stop the write, or change files and the list of
 * inputs in the middle of it. Failures are told apart by the text of the last error, which belongs
 * to the latest call on the shared tar object.
 */
#ifndef _WIN32
#include <sys/fsuid.h>
#endif
#include <sys/stat.h>
#include <unistd.h>

#include <functional>

#include "archive/tar/TarTest.h"
#include "core/progress/ProgressEvent.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/OutputDataBuffer.h"

namespace {

class TarWriting : public TarTest {
  protected:
    const std::string archive = temp.path("a.tar");
    bool write(ProgressEvent* event = nullptr) { return tar->WriteTar(x(archive), event); }
};

TEST_F(TarWriting, OtherProgramsReadEachFormat) {
    // Below "in", the file in this folder has a path of 80 + 1 + 60 + 1 + 90 = 232 bytes. That is
    // more than the 100 of the name field, but ustar can still hold it by splitting it at the last
    // slash into 141 and 90.
    const std::string longDir = "in/" + std::string(80, 'd') + "/" + std::string(60, 'e');
    shell("mkdir -p in/sub/empty " + longDir);
    temp.write("in/sub/a.txt", "hello");
    temp.write("in/sub/é", "x");
    temp.write("in/\xEF\xBB\xBFnothing", "");
    // Exactly one block of data, which needs no padding.
    temp.write("in/block", std::string(512, 'b'));
    temp.write("in/big", std::string(3000001, 'c'));
    temp.write(longDir + "/" + std::string(90, 'n'), "y");
    // Has to follow the writing, since a new file in a folder changes the folder's own time.
    shell("touch -d @1234567890 in/sub/a.txt in/sub in/d*");
    tar->AddDirRoot(x(temp.path("in")));
    for (const char* format : {"gnu", "pax", "ustar"}) {
        tar->put_WriteFormat(x(format));
        tar->put_UntarFromDir(x(temp.path(std::string("ours/") + format)));
        const XString path = x(temp.path(format));
        EXPECT_TRUE(tar->WriteTar(path, nullptr)) << lastError();
        // Directories count as well: six files and the four directories sub, sub/empty and the two
        // with long names.
        EXPECT_EQ(tar->Untar(path, nullptr), 10) << lastError();
    }
    // Each archive is unpacked by tar and by Python, too, and the three results are compared with
    // the source. The times of a file and two directories go through uniq, which leaves the single
    // expected number only if they are equal.
    shell(
        "python3 -c 'import tarfile\nfor f in \"gnu\", \"pax\", \"ustar\": tarfile.open(f).extractall(\"python/\" + "
        "f)' && "
        "for f in gnu pax ustar; do mkdir -p tar/$f && tar xf $f -C tar/$f && for reader in tar python ours; do "
        "diff -r in $reader/$f && (cd $reader/$f && test \"$(stat -c %Y sub/a.txt sub d* | uniq)\" = 1234567890) || "
        "exit 1; done; done");

    // The compressed forms hold the same bytes.
    EXPECT_TRUE(tar->WriteTarGz(x(temp.path("a.gz")), nullptr));
    EXPECT_TRUE(tar->WriteTarBz2(x(temp.path("a.bz2")), nullptr));
    // The loop above left the format at ustar, so that is the file to compare with.
    shell("gzip -dc a.gz | cmp - ustar && bzip2 -dc a.bz2 | cmp - ustar");
    // The header of gzip: its two marks, the method, no flags, and four zero bytes for the time,
    // so the output doesn't depend on the clock. The length 10 is given because the text contains
    // zero bytes.
    EXPECT_EQ(TempDir::read(temp.path("a.gz")).substr(0, 10), std::string("\x1F\x8B\x08\0\0\0\0\0\x02\x03", 10));
}

TEST_F(TarWriting, NamesAndOwners) {
    shell("mkdir -p d/sub");
    for (const char* name : {"a", "run.sh", "RUN.SH", "d/sub/f"}) temp.write(name, "x");
    // After the files are written, or d/sub would get a new time. Whole minutes are enough, as the
    // listing shows no seconds.
    shell("touch -d 2001-02-03T04:05Z a run.sh RUN.SH d/sub/f d/sub");
    tar->put_DirPrefix(x("pkg/v1//"));
    tar->put_UserName(x("alice"));
    tar->put_GroupName(x("staff"));
    tar->put_UserId(7);
    tar->put_GroupId(3000000);  // needs more than the digits there are
    tar->put_DirMode(0700);
    tar->AddFile(x(temp.path("a")));
    tar->AddFile(x(temp.path("run.sh")));
    tar->AddFile(x(temp.path("RUN.SH")));
    // The expected listing has this as "other/b": the backslash becomes a slash, and the prefix
    // that AddFile puts in front is missing.
    tar->AddFile2(x(temp.path("a")), x("other\\b"));
    tar->AddDirRoot(x(temp.path("d")));
    // A root's own name is not part of the paths: "d/sub" is listed as "sub" behind the prefix,
    // and here as "more/sub".
    tar->AddDirRoot2(x("more"), x(temp.path("d")));
    EXPECT_EQ(tar->get_NumDirRoots(), 2);
    ASSERT_TRUE(write()) << lastError();
    // The rights are part of the test: run.sh is listed as executable and RUN.SH is not, though
    // both were written in the same way. The directories have the 0700 set above.
    EXPECT_EQ(shell("TZ=UTC tar tvf a.tar | tr -s ' '"),
              "-rw-r--r-- alice/staff 1 2001-02-03 04:05 pkg/v1/a\n"
              "-rwxr-xr-x alice/staff 1 2001-02-03 04:05 pkg/v1/run.sh\n"
              "-rw-r--r-- alice/staff 1 2001-02-03 04:05 pkg/v1/RUN.SH\n"
              "-rw-r--r-- alice/staff 1 2001-02-03 04:05 other/b\n"
              "drwx------ alice/staff 0 2001-02-03 04:05 pkg/v1/sub/\n"
              "-rw-r--r-- alice/staff 1 2001-02-03 04:05 pkg/v1/sub/f\n"
              "drwx------ alice/staff 0 2001-02-03 04:05 pkg/v1/more/sub/\n"
              "-rw-r--r-- alice/staff 1 2001-02-03 04:05 pkg/v1/more/sub/f\n");
    // The listing above shows only names for the owners. Seven octal digits end at 2097151, so
    // 3000000 must come back whole from another form of the field.
    EXPECT_EQ(shell("tar tvf a.tar --numeric-owner pkg/v1/a | cut -d' ' -f2"), "7/3000000\n");

    tar->ClearDirRootsAndFiles();
    ASSERT_TRUE(write());
    // Without inputs only the two zero blocks of the end remain; the prefix alone makes no entry.
    EXPECT_TRUE(TempDir::read(archive) == end());
}

TEST_F(TarWriting, SizesAndLongNames) {
    TarWriter::Settings settings;
    _zvIoParams params;
    // Gives the raw header blocks for a path, or an empty string if the writer refuses it. The
    // settings are captured by reference and a new writer is made each time, so a format set
    // further down holds for the calls after it.
    auto header = [&](const std::string& path, int64_t size, bool isDirectory = false) {
        DataBuffer bytes;
        OutputDataBuffer output(&bytes);
        if (!TarWriter(settings, output, params).writeHeader(path.c_str(), isDirectory, size, -5, log))
            return std::string();
        return std::string(reinterpret_cast<const char*>(bytes.getData2()), bytes.getSize());
    };
    const char* const sizes = "8589934591\n8589934592\n1234567890123456\n";  // from eight GiB on they are binary
    temp.write("1", header("f", 8589934591));
    temp.write("2", header("f", 8589934592));
    temp.write("3", header("f", 1234567890123456));
    // No data follow these headers, so tar may complain, but the status of a pipe is that of its
    // last command. The first line is all that counts.
    EXPECT_EQ(shell("for f in 1 2 3; do tar tvf $f 2>&1 | head -1 | tr -s ' ' | cut -d' ' -f3; done"), sizes);
    EXPECT_EQ(shell("python3 -c 'import tarfile\nfor f in \"123\": print(tarfile.open(f).next().size)'"), sizes);
    const std::string a = std::string(150, 'a') + '/', b(90, 'b'), c(101, 'c');
    // A name may fill the field of 100 bytes to the end, without a zero byte behind it, and still
    // needs no extra entry.
    EXPECT_EQ(header(std::string(100, 'c'), 1).size(), 512u);
    // One byte more and an entry with the long name comes first. Its size field, at 124, is octal:
    // 146 is 102.
    EXPECT_EQ(header(c, 1).substr(124, 12), std::string("00000000146\0", 12));  // the name and a zero byte
    EXPECT_EQ(header(c, 1).substr(512, 512), c + std::string(411, '\0'));

    settings.format = TarWriter::Settings::kPax;
    // The number in front of a pax record counts itself: 5 for "path=", 200 for the name, a blank
    // and a line feed make 207, and three digits bring it to 210.
    EXPECT_EQ(header(std::string(200, 'c'), 1).substr(512, 11), "210 path=cc");
    // Here the digits change their own count: 5 + 995 + 2 is 1002, three digits would give 1005,
    // which needs four, so it is 1006.
    EXPECT_EQ(header(std::string(995, 'c'), 1).substr(512, 11), "1006 path=c");

    settings.format = TarWriter::Settings::kUstar;
    const std::string split = header(a + b, 1);
    EXPECT_EQ(split.size(), 512u);
    // The name field at 0 gets what follows the slash, the prefix field at 345 what precedes it.
    // The slash itself is not stored; readers put it back.
    EXPECT_EQ(split.substr(0, 100) + split.substr(345, 155),
              b + std::string(10, '\0') + a.substr(0, 150) + std::string(5, '\0'));
    // The only slash leaves 200 bytes in front, more than the 155 of the prefix field.
    EXPECT_EQ(header(std::string(200, 'a') + "/x", 1), "");
    EXPECT_EQ(header('/' + std::string(100, 'a'), 1), "");  // without the separator it would be another path
    // A name of 256 bytes is not refused even in this format: it takes an extra header, a block
    // with the name, and the entry's own header.
    EXPECT_EQ(header(std::string(256, 'a'), 1).size(), 3 * 512u);
}

// The application's side of a call.
struct Listener : ProgressEvent {
    // Notes the file before onFile decides, so skipped files are in the list as well. The path
    // must contain a slash: "/tmp/a" with 5 bytes becomes "/a=5 ".
    void pevTarNextFile(const char* path, int64_t size, bool isDirectory, bool& skip) override {
        seen += std::string(strrchr(path, '/')) + '=' + std::to_string(size) + (isDirectory ? "/ " : " ");
        if (onFile) onFile(path, skip);
    }
    // Runs onOpenFile for whatever information arrives, without looking at its name, so that
    // function must bear being called more than once.
    void pevProgressInfo(const char*, const char*) override {
        if (onOpenFile) onOpenFile();
    }
    void pevPercentDone(int n, bool& abort) override {
        percent = n;
        // With stopsAt at 0 a write is not stopped.
        abort = stopsAt > 0 && n >= stopsAt;
    }
    std::string seen;
    std::function<void(const char*, bool&)> onFile;
    std::function<void()> onOpenFile;
    int percent = 0, stopsAt = 0;
};

TEST_F(TarWriting, Events) {
    const std::string a = temp.write("a", std::string(100000, 'a')), b = temp.write("b", "bb");
    tar->AddFile(x(a));
    tar->AddFile(x(b));
    Listener listener;
    listener.onFile = [](const char* path, bool& skip) { skip = strstr(path, "/a") != nullptr; };
    EXPECT_TRUE(write(&listener));
    EXPECT_EQ(listener.seen, "/a=100000 /b=2 ");
    EXPECT_EQ(listener.percent, 100);
    EXPECT_EQ(shell("tar tf a.tar"), "b\n");

    // The list is emptied while its first file is being announced. The write still finishes that
    // file and then ends, without "b".
    listener.onFile = [this](const char*, bool&) { tar->ClearDirRootsAndFiles(); };
    EXPECT_TRUE(write(&listener));
    EXPECT_EQ(shell("tar tf a.tar"), "a\n");
    // The list is empty after the last write and has to be filled again.
    tar->AddFile(x(a));
    tar->AddFile(x(b));

    Listener stopping;
    stopping.stopsAt = 40;
    EXPECT_FALSE(write(&stopping));
    EXPECT_LT(stopping.percent, 100);
}

TEST_F(TarWriting, FilesThatChangeWhileTheyAreRead) {
    const std::string path = temp.write("f", std::string(600, 'x'));
    tar->AddFile(x(path));
    Listener listener;
    const auto resize = [&](int size) { EXPECT_EQ(truncate(path.c_str(), size), 0); };
    // The file grows after its size was taken. The archive gets the 600 bytes that were announced
    // and no more, or the next header would be in the wrong place.
    listener.onOpenFile = [&] { resize(100000); };
    EXPECT_TRUE(write(&listener));
    EXPECT_EQ(shell("tar xOf a.tar | wc -c"), "600\n");
    // The file now has 100000 bytes and loses one of them during the write; a single missing byte
    // is enough to fail.
    listener.onOpenFile = [&] { resize(99999); };
    EXPECT_FALSE(write(&listener));
    listener.onOpenFile = [&] { resize(10); };
    EXPECT_FALSE(write(&listener));
    EXPECT_NE(lastError().find("Failed to copy file contents to TAR."), std::string::npos);
}

TEST_F(TarWriting, WhatCannotBeWritten) {
    const std::string file = temp.write("f", "x"), pipe = temp.path("pipe"), dir = temp.path("d");
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    ASSERT_EQ(mkdir(dir.c_str(), 0700), 0);
    EXPECT_FALSE(tar->AddDirRoot(x(file)));
    EXPECT_NE(lastError().find("Not a directory."), std::string::npos);

    // The functions run in the loop below, each after the list was emptied, so the message belongs
    // to this one input. The directory is removed only after it was added, which shows that the
    // write looks at it again.
    const struct {
        const char* what;
        std::function<void()> add;
        const char* message;
    } cases[] = {
        {"a missing file", [&] { tar->AddFile(x(temp.path("missing"))); }, "Not a file or directory."},
        {"a pipe", [&] { tar->AddFile(x(pipe)); }, "Not a file or directory."},
        {"no name", [&] { tar->AddFile2(x(file), x("")); }, "pathInTar is empty."},
        {"a directory that is gone",
         [&] {
             tar->AddDirRoot(x(dir));
             rmdir(dir.c_str());
         },
         "Not a directory."},
        {"itself", [&] { tar->AddFile(x(temp.write("a.tar", "precious"))); },
         "The input file and the output file are the same."},
    };
    for (const auto& c : cases) {
        tar->ClearDirRootsAndFiles();
        c.add();
        EXPECT_FALSE(write()) << c.what;
        EXPECT_NE(lastError().find(c.message), std::string::npos) << c.what << '\n' << lastError();
    }
    // The last case made this file both input and output; its content must have outlived the
    // refusal.
    EXPECT_EQ(TempDir::read(archive), "precious");

#ifndef _WIN32
    tar->ClearDirRootsAndFiles();
    ASSERT_EQ(mkdir(dir.c_str(), 0), 0);
    // The other user has to get into the folder and create the archive there, so that only the
    // locked directory can be the cause of the failure.
    chmod(temp.dir().c_str(), 0777);
    setfsuid(65534);  // for this thread's files only; root may read all
    tar->AddDirRoot(x(dir));
    EXPECT_FALSE(tar->WriteTar(x(temp.path("b.tar")), nullptr)) << "a directory that can't be read";
    // Back to the real user before anything else touches files.
    setfsuid(geteuid());
    EXPECT_NE(lastError().find("Permission denied"), std::string::npos) << lastError();

    // Whoever listens can leave out a file that can't be read.
    chmod(file.c_str(), 0);
    tar->ClearDirRootsAndFiles();
    tar->AddFile(x(file));
    for (const bool skips : {false, true}) {
        Listener listener;
        listener.onFile = [&](const char*, bool& skip) { skip = skips; };
        setfsuid(65534);
        EXPECT_EQ(tar->WriteTar(x(temp.path("b.tar")), &listener), skips) << lastError();
        setfsuid(geteuid());
        // The event comes before the file is opened, so it tells the size even of one that can't
        // be read.
        EXPECT_EQ(listener.seen, "/f=1 ");
        EXPECT_EQ(has(lastError(), "Permission denied"), !skips) << lastError();
    }
    chmod(file.c_str(), 0600);
#endif

    // A full disk shows at the end at the latest.
    tar->ClearDirRootsAndFiles();
    tar->AddFile(x(file));
    // This device lets itself be opened and then fails writes for lack of space.
    EXPECT_FALSE(tar->WriteTar(x("/dev/full"), nullptr));
}

TEST_F(TarWriting, AnArchiveInItsOwnDirectory) {
    temp.write("f", "x");
    shell("ln -s f link");
    tar->AddDirRoot(x(temp.dir()));
    EXPECT_TRUE(write());
    // Now a.tar from the first write lies in the folder that is being packed.
    EXPECT_TRUE(write());
    EXPECT_EQ(shell("tar tf a.tar"), "f\n");
    EXPECT_NE(lastError().find("skippedLinkOrDevice: " + temp.path("link")), std::string::npos) << lastError();
    EXPECT_NE(lastError().find("leftOutTheArchiveItself"), std::string::npos);
}

TEST_F(TarWriting, DebianPackages) {
    shell(
        "mkdir -p c d/usr/share/doc && printf 'Package: hello\\nVersion: 1.0\\nArchitecture: all\\nMaintainer: A "
        "<a@b.c>\\n"
        "Description: says it\\n' > c/control && echo hi > d/usr/share/doc/hello");
    const std::string control = temp.path("control.tar.gz"), data = temp.path("data.tar"), deb = temp.path("hello.deb");
    tar->AddDirRoot(x(temp.path("c")));
    EXPECT_TRUE(tar->WriteTarGz(x(control), nullptr));
    tar->ClearDirRootsAndFiles();
    tar->AddDirRoot(x(temp.path("d")));
    EXPECT_TRUE(tar->WriteTar(x(data), nullptr));
    // Replaces data.tar by data.tar.xz, hence the ending added below.
    shell("xz data.tar");
    EXPECT_TRUE(tar->CreateDeb(x(control), x(data + ".xz"), x(deb))) << lastError();
    EXPECT_EQ(shell("dpkg-deb -f hello.deb Package Version && dpkg-deb -x hello.deb x && cat x/usr/share/doc/hello"),
              "Package: hello\nVersion: 1.0\nhi\n");
    EXPECT_FALSE(tar->CreateDeb(x(control), x(temp.path("missing")), x(deb)));
    EXPECT_FALSE(tar->CreateDeb(x(control), x(temp.path("d")), x(deb)));
    // The output is one of the inputs here; the last line of the test checks that it is still
    // whole.
    EXPECT_FALSE(tar->CreateDeb(x(control), x(data + ".xz"), x(control)));
    // The package gets the rights of a file that the shell creates, not the narrower ones that
    // temporary files often have.
    shell("test $(stat -c %a hello.deb) = $(stat -c %a c/control)");
    EXPECT_EQ(shell("dpkg-deb -f hello.deb Package && gzip -t control.tar.gz"), "hello\n");
}

}  // namespace
