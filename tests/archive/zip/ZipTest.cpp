/*
 * Tests zip archives from both sides: what ClsZip writes is read by unzip, 7z, bsdtar and Python,
 * and what such programs write is read, changed and written again by ClsZip. The fixture holds one
 * archive object and a scratch folder. A test adds entries, gets the bytes with image() or writes
 * a file, and opens the result again, often with a new object from renew() so that no setting
 * carries over. For damaged or foreign archives the bytes are patched at fixed distances from the
 * records of the directory. On Unix some tests switch the thread's file user for a few calls and
 * have to switch back before they go on.
 */
#include <gtest/gtest.h>
#ifndef _WIN32
#include <sys/fsuid.h>
#include <unistd.h>
#endif

#include <filesystem>
#include <memory>
#include <random>
#include <set>
#include <sstream>

#include "archive/zip/BasicZip.h"
#include "archive/zip/ClsZip.h"
#include "archive/zip/ClsZipEntry.h"
#include "core/log/LogNull.h"
#include "core/platform/Portable.h"
#include "core/progress/ProgressEvent.h"
#include "objects/ClsStringArray.h"
#include "objects/stream/ClsStream.h"
#include "support/Command.h"
#include "support/Hex.h"
#include "support/Mutations.h"
#include "support/Owned.h"
#include "support/TempDir.h"
#include "support/Texts.h"
#ifndef _WIN32
#include "support/Umask.h"
#endif

namespace {

using Entry = Owned<ClsZipEntry>;

// The size is also the seed, so text(500) gives the same text wherever it is called, and tests
// compare against a second call instead of keeping a copy. Whole numbers are added until the size
// is reached, so the result can be up to three bytes longer than asked.
std::string text(size_t size) {
    std::mt19937 random(size);
    std::string s;
    while (s.size() < size) s += std::to_string(random() % 1000) + " ";
    return s;
}

// Fields of an archive's records, counted from these. Each entry has one in the directory, and one ends the archive.
const std::string kRecord = "PK\1\2", kEndRecord = "PK\5\6";
// The numbers in these records have their lowest byte first, so kSize + 1 changes a size by
// multiples of 256. kMadeBy is the upper byte of its field, the one that names the system, where 0
// is DOS.
constexpr size_t kMadeBy = 5, kCrc = 16, kPackedSize = 20, kSize = 24, kDataAt = 42;

// The order of the members matters: path and out are made from temp. The log is that of the
// current object, so it has to be read before renew().
class Zips : public testing::Test {
  protected:
    // Drops the entries together with passwords, code page and options; a test that needs them
    // sets them again afterwards.
    void renew() { zip.reset(ClsZip::createNewCls()); }
    std::string log() { return lastErrorText(*zip); }
    // The brackets make the whole command depend on the cd, even one with semicolons in it.
    std::string shell(const std::string& command) {
        std::string printed;
        EXPECT_EQ(runCommand("cd " + temp.dir() + " && (" + command + ")", &printed), 0) << command << '\n' << printed;
        return printed;
    }
    // The result is only a handle. Dropping it, as many calls do, leaves the entry in the archive.
    Entry add(const std::string& name, const std::string& data) { return Entry(zip->AppendData(x(name), Bytes(data))); }
    // Takes names in the form in which names() returns them, so one string can be both input and
    // expectation, provided that it is sorted by bytes.
    void addEmpty(const std::string& namesWithBlanks) {
        std::istringstream all(namesWithBlanks);
        for (std::string name; all >> name;) add(name, "");
    }
    Entry find(const std::string& name) { return Entry(zip->GetEntryByName(x(name))); }
    // Gives "(failed)" both for a name that isn't found and for data that can't be unpacked, so a
    // test for damage should be sure that the name is there.
    std::string content(const std::string& name) {
        DataBuffer data;
        const Entry entry = find(name);
        return entry && entry->Inflate(data, nullptr) ? stringOf(data) : "(failed)";
    }
    std::string image() {
        DataBuffer data;
        EXPECT_TRUE(zip->WriteToMemory(data, nullptr)) << log();
        return stringOf(data);
    }
    // Sorted by bytes and with a blank behind each name, independent of the order in the archive.
    // A name that occurs twice is listed twice, which a plain set would hide.
    std::string names() {
        std::multiset<std::string> sorted;
        XString name;
        // The next entry is fetched from the old handle before reset() releases it.
        for (Entry entry(zip->FirstEntry()); entry; entry.reset(entry->NextEntry())) {
            entry->get_FileName(name);
            sorted.insert(name.getUtf8());
        }
        std::string all;
        for (const std::string& one : sorted) all += one + " ";
        return all;
    }
    // Values above 1 are key lengths in bits. For 0 and 1 the function returns before it touches
    // the other encryption settings, so it doesn't undo an earlier call with a key length; use
    // renew() in between.
    void encrypt(int keyBits) {  // 0: not, 1: traditional
        zip->SetPassword(x("pw"));
        zip->put_PasswordProtect(keyBits == 1);
        if (keyBits <= 1) return;
        zip->put_Encryption(4);
        zip->put_EncryptKeyLength(keyBits);
    }
    // Names without the blocks that have them in UTF-8, too.
    static std::string withoutUnicodeNames(std::string archive) {
        // "up" is how the mark 0x7075 of the extra field with the Unicode path stands in the file.
        // With another mark readers pass over the field. As every "up" is changed, names and data
        // in such a test must not contain these letters.
        for (size_t at; (at = archive.find("up")) != archive.npos;) archive[at] = 'x';
        return archive;
    }
    static std::string madeByDos(std::string archive) {
        // Steps one byte past each match, or the search would find the same record again.
        for (size_t at = 0; (at = archive.find(kRecord, at)) != archive.npos; ++at) archive[at + kMadeBy] = 0;
        return archive;
    }
    // Counts regular files at any depth; directories and links to directories don't add to it.
    static int numFiles(const std::string& dir) {
        int n = 0;
        for (const auto& found : std::filesystem::recursive_directory_iterator(dir)) n += found.is_regular_file();
        return n;
    }

    TempDir temp;
    const std::string path = temp.path("a.zip"), out = temp.path("out");
    Owned<ClsZip> zip{ClsZip::createNewCls()};
};
using SlowZips = Zips;

// The same fixture under a second suite name, which lets a filter pick or leave out the tests that
// take long. Five methods times five kinds of encryption are tried, each with a new object.
TEST_F(SlowZips, PeersReadEveryMethodAndCipher) {
    // The zip format's own numbers: 0 is stored, 8 Deflate, 12 BZip2, 14 LZMA and 98 PPMd.
    for (int method : {0, 8, 12, 14, 98}) {
        for (int keyBits : {0, 1, 128, 192, 256}) {
            SCOPED_TRACE(std::to_string(method) + " " + std::to_string(keyBits));
            renew();
            zip->NewZip(x(path));
            encrypt(keyBits);
            if (keyBits == 1) zip->put_UncommonOptions(x("ForceZip64"));
            add("d/large", text(270000))->put_CompressionMethod(method);
            // unzip reads a UTF-8 name in two ways when only one of the records has an extra field.
            add(keyBits == 1 ? "small" : "sm\xC3\xA4ll", text(100))->put_CompressionMethod(method);
            add("empty", "");
            Entry(zip->AppendNewDir(x("d")));
            ASSERT_TRUE(zip->WriteZip(nullptr)) << log();
            EXPECT_TRUE(shell("7z t -ppw a.zip >/dev/null && 7z e -so -ppw a.zip d/large") == text(270000));
            // Asked only about the traditional encryption and the older methods; 7z above checks
            // all the combinations.
            if (keyBits <= 1 && method <= 12) shell("unzip -P pw -t a.zip");
            EXPECT_TRUE(content("d/large") == text(270000));
            // Three files; the directory entry "d" is not counted. From the second round on the
            // files exist already and are overwritten.
            EXPECT_EQ(zip->Unzip(x(out), nullptr), 3) << log();
        }
    }
}

TEST_F(SlowZips, PeersArchivesAreReadAndSurviveARewrite) {
    temp.write("one", text(100000));
    temp.write("two", text(500));
    const std::string unzip = "unzip -P pw -t a.zip", sevenZip = "7z t -ppw a.zip",
                      bsdtar = "cat a.zip | bsdtar --passphrase pw -xOf -";  // which goes by the local headers
    // Each pair is a program that packs "one" and "two" and a command that checks the archive
    // after it was changed and rewritten here. The options also cover Zip64 (-fz) and sizes that
    // follow the data (-fd).
    const std::pair<std::string, std::string> programs[] = {
        {"zip -q a.zip", unzip},
        {"zip -q -P pw a.zip", unzip},
        {"zip -q -fz a.zip", unzip},
        {"zip -q -fd a.zip", unzip},
        {"7z a -mm=Deflate64 a.zip", sevenZip},
        {"7z a -mm=BZip2 -ppw a.zip", sevenZip},
        {"7z a -mm=LZMA -ppw -mem=AES256 a.zip", sevenZip},
        {"7z a -mm=PPMd a.zip", sevenZip},
        {"7z a -ppw -mem=AES128 a.zip", sevenZip},
        {"bsdtar --format zip -cf a.zip", bsdtar},
        {"bsdtar --format zip --options zip:encryption=aes256 --passphrase pw -cf a.zip", bsdtar},
        {"python3 -m zipfile -c a.zip", "python3 -m zipfile -t a.zip"},
    };
    for (const auto& [writer, reader] : programs) {
        SCOPED_TRACE(writer);
        // The old archive has to go first, because some of these programs would add to it instead
        // of making a new one.
        shell("rm -f a.zip; " + writer + " one two");
        ASSERT_TRUE(zip->OpenZip(x(path), nullptr)) << log();
        // Set for archives without encryption as well, where VerifyPassword must still say yes.
        zip->SetPassword(x("pw"));
        EXPECT_TRUE(zip->VerifyPassword());
        EXPECT_TRUE(content("one") == text(100000));
        // The new name counts at once: the next line already looks the entry up by it.
        find("two")->put_FileName(x("renamed"));
        find("renamed")->put_FileDateTimeStr(x("Tue, 02 Jan 2001 03:04:06 GMT"));
        find("one")->put_Comment(x("a comment"));
        add("new", "fresh");
        ASSERT_TRUE(zip->WriteZip(nullptr)) << log();
        shell(reader);
        // Read through the same object without opening the file again, so its entries must point
        // to their places in the new file.
        EXPECT_EQ(content("renamed"), text(500));
    }
}

TEST_F(SlowZips, PeerCountsEntriesAroundTheLimitOf16Bits) {
    zip->NewZip(x(path));
    for (int i = 0; i < 65534; ++i) add(std::to_string(i), "");
    ASSERT_TRUE(zip->WriteZipAndClose(nullptr));
    // Each round checks the archive and then appends one entry, which gives 65534, 65535 and
    // 65536. The 16-bit field of the end record can't tell the last two apart from "look in the
    // Zip64 record", whose mark is 65535.
    for (int count = 65534; count <= 65536; ++count) {
        EXPECT_EQ(shell("unzip -tqq a.zip && unzip -Z1 a.zip | wc -l"), std::to_string(count) + "\n");
        ASSERT_TRUE(zip->OpenZip(x(path), nullptr));
        EXPECT_EQ(zip->get_NumEntries(), count);
        // QuickAppend takes the file's entries as they are and adds those of the object, so the
        // object must not hold the opened archive.
        renew();
        add("more" + std::to_string(count), "x");
        ASSERT_TRUE(zip->QuickAppend(x(path), nullptr)) << log();
    }
}

TEST_F(Zips, NamesStayInsideTheDirectory) {
    std::filesystem::create_directory(out);
    std::error_code noLinks;
    // A link inside the target that leads out of it. Where links can't be made, the error is
    // swallowed and the loop skips that case.
    std::filesystem::create_directory_symlink(temp.dir(), out + "/link", noLinks);
    for (const std::string name : {"../f", "..\\f", "../../f", "a/../../f", "link/f"}) {
        if (name == "link/f" && !std::filesystem::is_symlink(out + "/link", noLinks)) continue;
        renew();
        // The name is set afterwards on a harmless entry and then goes through an image, so that
        // it is met while reading, as in an archive from elsewhere.
        add("f", "evil")->put_FileName(x(name));
        ASSERT_TRUE(zip->OpenFromMemory(Bytes(image())));
        EXPECT_EQ(zip->Unzip(x(out), nullptr), -1) << name;
        // Counts from the parent of the target, so neither a file outside nor one under a mended
        // name would be missed.
        EXPECT_EQ(numFiles(temp.dir()), 0) << name;
    }
    renew();
    // Starts at the root and goes up once, but what is left of it stays inside and is extracted as
    // "b".
    add("/abs/../b", "good");
    EXPECT_EQ(zip->Unzip(x(out), nullptr), 1);
    EXPECT_EQ(TempDir::read(out + "/b"), "good");
}

TEST_F(Zips, OfNamesThatDifferInCaseTheExactOneIsFound) {
    for (const char* name : {"Readme.txt", "README.txt", "docs/"}) add(name, name);
    // Two names match exactly. The third matches only without regard to case, and then the first
    // entry added, Readme.txt, wins.
    EXPECT_EQ(content("README.txt") + content("Readme.txt") + content("readme.TXT"), "README.txtReadme.txtReadme.txt");
    zip->put_CaseSensitive(true);
    EXPECT_FALSE(find("readme.TXT"));
    // The entry is "docs/"; the slash at the end may be left out even when case counts.
    EXPECT_TRUE(find("docs"));
}

TEST_F(Zips, ChangedNamesAreFound) {
    for (const char* name : {"a", "b", "c", "B"}) add(name, name);
    // This lookup comes before the changes, so anything remembered from it about names has to
    // follow the renaming, deleting and adding below.
    EXPECT_EQ(content("b"), "b");
    add("d", "d");
    find("c")->put_FileName(x("e/f"));
    find("d")->put_FileName(x("c"));
    for (const char* name : {"a", "b"}) EXPECT_TRUE(zip->DeleteEntry(*find(name)));
    add("a", "new");
    // "E/F" is the entry that was "c", "b" falls back to "B" since the exact one was deleted, "a"
    // is the new one, and "c" now belongs to the entry that was "d".
    EXPECT_EQ(content("E/F") + content("b") + content("a") + content("c"), "cBnewd");
    EXPECT_FALSE(find("d"));
}

TEST_F(Zips, ADamagedEntryIsNamedAsTheCause) {
    encrypt(256);
    for (const char* name : {"good", "d/bad", "too"}) add(name, std::string(50, 'x'))->put_CompressionMethod(0);
    std::string damaged = image();
    // The first match is the name in the local header, and 60 bytes on lie the stored and
    // encrypted data, behind the part that checks the password. So the password is accepted and
    // one changed bit shows only in the authentication code.
    damaged[damaged.find("d/bad") + 60] ^= 1;
    renew();
    zip->SetPassword(x("pw"));
    ASSERT_TRUE(zip->OpenFromMemory(Bytes(damaged)));
    EXPECT_EQ(zip->Unzip(x(out), nullptr), -1);
    EXPECT_TRUE(has(log(), "WZ AES authentication code mismatch.\n")) << log();
    EXPECT_NE(log().find("cause: d/bad: The entry is damaged"), std::string::npos) << log();
}

// Also where names have no case, and can't have all these characters.
TEST_F(Zips, EveryEntryGetsAFileOfItsOwn) {
    // The content of each entry is its own name. A set of the contents therefore shows which
    // entries arrived, whatever their files are called on disk; two entries in one file would
    // leave a gap.
    const std::set<std::string> names = {"a.txt", "a?.txt", "a*.txt", "A.txt",     "B::Lint.3", "con.txt",
                                         "a.",    "a",      "a ",     "Docs/r.md", "docs/R.md"};
    for (const std::string& name : names) add(name, name);
    ASSERT_TRUE(zip->OpenFromMemory(Bytes(image())));
    const auto contents = [&](const char* dir) {
        std::set<std::string> all;
        for (const auto& found : std::filesystem::recursive_directory_iterator(temp.path(dir)))
            if (found.is_regular_file()) all.insert(TempDir::read(found.path().generic_string()));
        return all;
    };
    EXPECT_EQ(zip->Unzip(x(out), nullptr), int(names.size())) << log();
    EXPECT_EQ(contents("out"), names);
    // The files from the call before are recognised as those of the entries, even under changed
    // names, and none of them is older.
    EXPECT_EQ(zip->UnzipNewer(x(out), nullptr), 0);
    EXPECT_EQ(zip->UnzipInto(x(temp.path("flat")), nullptr), int(names.size()));
    EXPECT_EQ(contents("flat"), names);
    for (Entry entry(zip->FirstEntry()); entry; entry.reset(entry->NextEntry()))
        EXPECT_TRUE(entry->Extract(x(temp.path("single")), nullptr));
    EXPECT_EQ(contents("single"), names);

    renew();
    // Packs the extracted folder again: the entries must come back under the names they had in the
    // archive, not under those their files may have got.
    zip->put_AppendFromDir(x(out));
    ASSERT_TRUE(zip->AppendFiles(x("*"), true, nullptr));
    for (const char* name : {"a?.txt", "a*.txt", "B::Lint.3", "con.txt", "a.", "a "}) EXPECT_EQ(content(name), name);
}

#ifndef _WIN32
TEST_F(SlowZips, NamesAndRightsSurviveEveryProgram) {
    // With this umask a file created without regard to the archive would get 664 and a folder 775.
    // The 644 and 755 below thus show that the rights were really restored.
    const Umask groupWrites(002);
    std::filesystem::create_directories(temp.path("in/folder"));
    std::filesystem::create_directories(temp.path("in/private"));
    for (const char* name : {"\u00dcbung \u0416.txt", "\u65e5\u672c.txt", "a?.txt", "a*.txt", "a.txt", "run.sh"})
        temp.write(std::string("in/") + name, name);
    shell("chmod 644 in/*.*; chmod 755 in/run.sh in/folder; chmod 640 in/a.txt; chmod 700 in/private");
    // One line for each path with its rights in octal, sorted by bytes so that the language of the
    // system doesn't change the order.
    const auto tree = [&](const char* dir) {
        return shell(std::string("cd ") + dir + " && LC_ALL=C find . -mindepth 1 -printf '%P %m\\n' | LC_ALL=C sort");
    };
    const std::string whole = tree("in");
    zip->put_AppendFromDir(x(temp.path("in")));
    ASSERT_TRUE(zip->NewZip(x(path)));
    ASSERT_TRUE(zip->AppendFiles(x("*"), true, nullptr));
    ASSERT_TRUE(zip->WriteZipAndClose(nullptr));
    for (const std::string program : {"unzip -q ../a.zip", "7z x ../a.zip", "bsdtar -xf ../a.zip"}) {
        if (program[0] == '7' && runCommand("7z | grep -q '^7-Zip.* 16'") == 0) {
            puts("Skipped: 7z 16 takes a question mark in a name for any letter");
            continue;
        }
        shell("rm -rf x; mkdir x; cd x && LC_ALL=C.UTF-8 " + program);
        EXPECT_EQ(tree("x"), whole) << program;
    }
    // The other direction: these programs pack the folder and ClsZip unpacks it. The 6 counts the
    // files without the two folders.
    for (const char* program : {"zip -qr ../a.zip .", "7z a ../a.zip .", "bsdtar --format zip -cf ../a.zip ."}) {
        shell(std::string("rm -rf x a.zip; cd in && LC_ALL=C.UTF-8 ") + program);
        renew();
        ASSERT_TRUE(zip->OpenZip(x(path), nullptr));
        EXPECT_EQ(zip->Unzip(x(temp.path("x")), nullptr), 6);
        EXPECT_EQ(tree("x"), whole) << program;
    }
}

TEST_F(Zips, LostLinksAreAWarning) {
    // The file is created after zip has run, so the archive holds only the link, while the folder
    // holds both.
    shell("mkdir d && ln -s nowhere d/soft && zip -qry a.zip d && echo >d/file");
    // Leaving out the link is no failure: the call succeeds, packs the file and warns.
    EXPECT_TRUE(zip->AppendFiles(x(temp.path("d/*")), true, nullptr));
    EXPECT_NE(log().find("warning: " + temp.path("d/soft") + ": This was left out"), std::string::npos) << log();
    ASSERT_TRUE(zip->OpenZip(x(path), nullptr));
    EXPECT_EQ(zip->Unzip(x(out), nullptr), 1);
    EXPECT_NE(log().find("Success.\n    warning: This link became a file"), std::string::npos) << log();
}

TEST_F(Zips, NewContentChangesNothingElse) {
    shell(
        "echo 1 >open; echo 2 >run; echo 3 >key; chmod 644 open; chmod 755 run; chmod 600 key;"
        "zip -q a.zip open run && zip -qP pw a.zip key");
    const auto entries = [&] {  // their rights, in a capital letter whether they are encrypted, and the method
        return shell("unzip -Z a.zip | sed -nE 's/ .*unx.* ([bBtT]).+ (stor|def.) .* / \\1 \\2 /p'");
    };
    const std::string all = "-rw-r--r-- t stor open\n-rwxr-xr-x t stor run\n-rw------- T stor key\n";
    ASSERT_EQ(entries(), all);
    ASSERT_TRUE(zip->OpenZip(x(path), nullptr));
    find("run")->put_Comment(x("why"));
    // The password is there for "key", but "run" was in the clear and must stay so when its data
    // are replaced.
    zip->SetPassword(x("pw"));
    for (const char* name : {"run", "key"}) EXPECT_TRUE(find(name)->ReplaceData(Bytes("new")));
    ASSERT_TRUE(zip->WriteZip(nullptr)) << log();
    // Three new bytes are in two of the entries, yet rights, encryption and method are those from
    // before.
    EXPECT_EQ(entries(), all);
    EXPECT_TRUE(find("run")->ReplaceString(x("newer"), x("utf-8")));
    XString comment;
    find("run")->get_Comment(comment);
    EXPECT_STREQ(comment.getUtf8(), "why");
    EXPECT_EQ(shell("unzip -p -P pw a.zip key"), "new");

    zip->put_Encryption(0);  // who says so has it in the clear
    EXPECT_TRUE(find("key")->ReplaceData(Bytes("new")));
    EXPECT_TRUE(zip->WriteZipAndClose(nullptr));
    EXPECT_EQ(shell("unzip -p a.zip key"), "new");
}

TEST_F(Zips, NamesOfDosAreReadAndCanBeChanged) {
    zip->put_OemCodePage(437);
    for (const char* name : {"__", "b"}) add(name, name);
    std::string dos = image();
    // The two bytes are the names' letters in code page 437. They replace a text of the same
    // length, so that the sizes and offsets in the records still hold.
    for (size_t at; (at = dos.find("__")) != dos.npos;) dos.replace(at, 2, "\x94\xE1");
    renew();
    // The new object isn't told a code page and has to find out from the bytes.
    ASSERT_TRUE(zip->OpenFromMemory(Bytes(madeByDos(dos))));
    EXPECT_EQ(names(), "b \u00F6\u00DF ");
    find("b")->put_FileName(x("\u00FC"));
    EXPECT_TRUE(find("\u00F6\u00DF")->ReplaceData(Bytes("new")));
    temp.write("a.zip", image());
    // A name set after opening must be readable for other programs next to an old one that is
    // still in the code page of DOS.
    EXPECT_EQ(shell("LC_ALL=C.UTF-8 unzip -Z1 a.zip | tail -1"), "\u00FC\n");
    EXPECT_EQ(shell("LC_ALL=C.UTF-8 python3 -c 'import zipfile; print(*zipfile.ZipFile(\"a.zip\").namelist())'"),
              "\u00F6\u00DF \u00FC\n");
}

// A name alone can often be read in two ways.
TEST_F(Zips, AllNamesOfAnArchiveHaveOneCodePage) {
    const std::string all = "Auftr\u00E4ge/ Auftr\u00E4ge/f\u00FCr Stra\u00DFe caf\u00E9 ";
    for (const int codePage : {1252, 850, 932}) {
        const std::string expected = codePage == 932 ? "\u65E5\u672C/ \u65E5\u672C/\u80FD.txt " : all;
        renew();
        zip->put_OemCodePage(codePage);
        addEmpty(expected);
        // Neither the Unicode fields nor the mark of the system are left, so only the bytes of the
        // names remain to judge by.
        const std::string old = madeByDos(withoutUnicodeNames(image()));
        renew();
        // Only the Japanese page is announced. 1252 and 850 must be recognised from the names of
        // the archive taken together.
        if (codePage == 932) zip->put_OemCodePage(codePage);
        ASSERT_TRUE(zip->OpenFromMemory(Bytes(old)));
        EXPECT_EQ(names(), expected) << codePage;
        // An entry gets new data and the archive is written and opened again. The bytes of its
        // name are compared in hex, so a name that merely reads the same after conversion to
        // another page would not pass.
        const Entry last(zip->GetEntryByIndex(zip->get_NumEntries() - 1));
        XString name, before, after;
        last->get_FileNameHex(before);
        EXPECT_TRUE(last->ReplaceData(Bytes("new")));
        EXPECT_TRUE(zip->OpenFromMemory(Bytes(image())));
        Entry(zip->GetEntryByIndex(zip->get_NumEntries() - 1))->get_FileNameHex(after);
        EXPECT_STREQ(after.getUtf8(), before.getUtf8());
    }
}

// Capital letters of the page that was asked for look like Windows' letters, and the sign of "No." like none of DOS.
TEST_F(Zips, ACodePageThatIsSetIsBelieved) {
    const struct {
        int written, set;
        std::string names;
    } cases[] = {
        {850, 850, "PAULO RELAT\u00D3RIO S\u00C3O "},
        {850, 850, "N\u00BA S\u00C3O a\u00E7\u00E3o caf\u00E9 \u00C9 "},
        {850, 850, "1\u00AA 1\u00BD N\u00BA5 n\u00B05 \u00C0 "},
        {1252, 437, "Auftr\u00E4ge Stra\u00DFe f\u00FCr "},
        {1252, 850, "L\u00E6s\u00F8 S\u00F8ren \u00A75 "},
        {852, 852, "\u0141\u00F3d\u017A "},
    };
    for (const auto& c : cases) {
        renew();
        zip->put_OemCodePage(c.written);
        addEmpty(c.names);
        const std::string old = withoutUnicodeNames(image());
        renew();
        zip->put_OemCodePage(c.set);
        ASSERT_TRUE(zip->OpenFromMemory(Bytes(old)));
        EXPECT_EQ(names(), c.names) << c.written;
    }
}

TEST_F(Zips, TimesHoldInOtherTimeZones) {
    const auto times = [&](const char* dir) { return shell(std::string("cd ") + dir + " && stat -c %Y d d/f | uniq"); };
    // The time ends in an odd second, which the format's own field, with steps of two seconds and
    // local time, can't hold. Only the extra field with the time in UTC gives it back here, as the
    // archive was packed in Tokyo's zone.
    shell("mkdir d && echo >d/f && touch -d @1577880001 d/f d && TZ=Asia/Tokyo zip -qr a.zip d");
    ASSERT_TRUE(zip->OpenZip(x(path), nullptr));
    EXPECT_EQ(zip->Unzip(x(out), nullptr), 1);
    EXPECT_EQ(times("out"), "1577880001\n");
    // A file with the same time is not older, so nothing is extracted.
    EXPECT_EQ(zip->UnzipNewer(x(out), nullptr), 0);

    for (Entry entry(zip->FirstEntry()); entry; entry.reset(entry->NextEntry()))
        entry->put_FileDateTimeStr(x("Fri, 13 Feb 2009 23:31:30 GMT"));
    ASSERT_TRUE(zip->WriteZipAndClose(nullptr));
    shell("unzip -q a.zip -d x");
    // The number is the date set above in seconds since 1970. One line means that the folder has
    // it as well.
    EXPECT_EQ(times("x"), "1234567890\n");
}

TEST_F(Zips, ABackslashIsALetterInNamesOfUnix) {
    std::filesystem::create_directories(temp.path("in"));
    temp.write("in/a\\b", "letter");
    temp.write("in/..\\c", "2");
    shell("cd in && zip -qr ../a.zip .");
    ASSERT_TRUE(zip->OpenZip(x(path), nullptr));
    const XString pattern("*\\*");  // like "/", as on Windows
    const Entry first(zip->FirstMatchingEntry(pattern));
    ASSERT_TRUE(first);
    EXPECT_TRUE(Entry(first->NextMatchingEntry(pattern)));
    // First the archive of zip, where both backslashes are letters, then one made here. In the
    // second the names from the disk keep theirs, while in the prefix and in the name given to
    // add() a backslash separates folders.
    for (const bool isOwn : {false, true}) {
        std::filesystem::remove_all(out);
        if (isOwn) {
            renew();
            zip->put_AppendFromDir(x(temp.path("in")));
            zip->put_PathPrefix(x("x\\"));
            ASSERT_TRUE(zip->NewZip(x(path)));
            ASSERT_TRUE(zip->AppendFiles(x("*"), true, nullptr));
            add("a\\b", "separator");
            ASSERT_TRUE(zip->WriteZipAndClose(nullptr));
        }
        ASSERT_TRUE(zip->OpenZip(x(path), nullptr));
        // Although "..\\c" makes the first call fail, the other file is extracted, as the next
        // line shows.
        EXPECT_EQ(zip->Unzip(x(out), nullptr), isOwn ? 3 : -1);  // a path for others, which leads up
        EXPECT_EQ(TempDir::read(out + (isOwn ? "/x/a\\b" : "/a\\b")), "letter");
        EXPECT_EQ(TempDir::read(out + "/a/b"), isOwn ? "separator" : "");
    }
}

TEST_F(Zips, ProgramsInGoOnWindowsSayThatTheyAreOnUnix) {
    shell(
        "mkdir -p in/x 'in/d\\e' && cd in && touch 'd\\e\\f' 'd\\g' 'a\\x2db.mount' 'x/a\\b' && chmod 777 'd\\e' && "
        "chmod 666 'd\\e\\f' 'x/a\\b' && chmod 444 'd\\g' && chmod 644 a* && zip -qr ../a.zip .");
    ASSERT_TRUE(zip->OpenZip(x(path), nullptr));
    // The rights decide. Names with 777, 666 or 444, which are what Go reports on Windows, get
    // slashes. "x/a\\b" has 666, too, but a real slash in its path, and "a\\x2db.mount" has 644,
    // so both keep the backslash.
    EXPECT_EQ(names(), "a\\x2db.mount d/e/ d/e/f d/g x/ x/a\\b ");
}

TEST_F(Zips, ANameThatIsNoTextKeepsNobodyFromTheOthers) {
    std::filesystem::create_directories(temp.path("in"));
    // The last byte is Latin-1 and no valid UTF-8. Both comparisons with diff need the very same
    // bytes as the name, once from unzip and once from ClsZip.
    temp.write("in/lat\xE9", "x");
    zip->put_AppendFromDir(x(temp.path("in")));
    ASSERT_TRUE(zip->NewZip(x(path)));
    ASSERT_TRUE(zip->AppendFiles(x("*"), true, nullptr));
    ASSERT_TRUE(zip->WriteZipAndClose(nullptr));
    shell("python3 -m zipfile -t a.zip && unzip -q a.zip -d x && diff -r in x");
    ASSERT_TRUE(zip->OpenZip(x(path), nullptr));
    EXPECT_EQ(zip->Unzip(x(out), nullptr), 1);
    shell("diff -r in out");
}
#endif

TEST_F(Zips, DamageAndWrongPasswordsLeaveTheOldFile) {
    std::filesystem::create_directory(out);
    temp.write("out/f", "old");
    for (int keyBits : {0, 1, 256}) {
        renew();
        encrypt(keyBits);
        add("f", text(3000));
        const std::string good = image();
        const size_t record = good.rfind(kRecord), inData = 100, dataEnd = record - 3;
        // Two places in the data and its end, then fields of the directory record: the packed
        // size, changed by 1024, and the size, changed by 4 and by 1024. The CRC is tried only
        // without AES, whose entries carry an authentication code.
        std::vector<size_t> places = {inData, dataEnd, record + kPackedSize + 1, record + kSize, record + kSize + 1};
        if (keyBits <= 1) places.push_back(record + kCrc);
        if (keyBits) places.push_back(0);  // no damage, but the wrong password
        for (size_t at : places) {
            std::string bad = good;
            // Place 0 stands for "no damage" and goes with the wrong password. No real place is 0,
            // so the two can't be mixed up.
            if (at) bad[at] ^= 4;
            ASSERT_TRUE(zip->OpenFromMemory(Bytes(bad)));
            zip->SetPassword(x(at ? "pw" : "wrong"));
            EXPECT_FALSE(zip->Extract(x(out), nullptr)) << keyBits << " " << at;
            EXPECT_EQ(TempDir::read(out + "/f"), "old");
            // Besides the old content this checks that no half-written file is left next to it.
            EXPECT_EQ(numFiles(out), 1);
        }
    }
}

TEST_F(Zips, EntriesThatShareDataAreRefused) {
    add("a", "same");
    add("b", "same");
    std::string bad = image();
    // Sets the lowest byte of the second entry's offset to 0. The archive is so small that this is
    // the whole offset, and the entry now points to the data of the first one.
    bad[bad.rfind(kRecord) + kDataAt] = 0;
    ASSERT_TRUE(zip->OpenFromMemory(Bytes(bad)));
    // Both fail, even "a", whose own record is unchanged.
    EXPECT_EQ(content("a") + content("b"), "(failed)(failed)");
    DataBuffer copy;
    EXPECT_FALSE(zip->WriteToMemory(copy, nullptr));
}

TEST_F(Zips, AFalseEndRecordInTheCommentIsPassedOver) {
    add("a", "data");
    // A search from the end of the file meets this mark before the real one. What follows it
    // doesn't make a valid record, so the search has to go on.
    zip->put_Comment(x("PK\5\6 and then some more bytes"));
    ASSERT_TRUE(zip->OpenFromMemory(Bytes(image())));
    EXPECT_EQ(content("A"), "data");
}

TEST_F(Zips, WhatStandsInFrontOfAnArchiveStays) {
    const std::string stub = "#!/bin/sh\nexit\n";
    for (const char* options : {"", "ForceZip64"}) {
        renew();
        zip->put_UncommonOptions(x(options));
        add("f", text(1000));
        temp.write("a.zip", stub + image());  // whose offsets don't count the stub
        // QuickAppend refuses a file that doesn't begin with an archive, while OpenZip below
        // accepts it.
        EXPECT_FALSE(zip->QuickAppend(x(path), nullptr));
        // The second round opens what the first one wrote, so the offsets written behind the stub
        // must be readable again.
        for (const char* name : {"g", "h"}) {
            ASSERT_TRUE(zip->OpenZip(x(path), nullptr)) << log();
            add(name, name);
            ASSERT_TRUE(zip->WriteZip(nullptr)) << log();
            // The archive has to follow the stub directly: its first two bytes are compared along
            // with it.
            EXPECT_EQ(TempDir::read(path).compare(0, stub.size() + 2, stub + "PK"), 0);
            EXPECT_EQ(content("f") + content(name), text(1000) + name);
        }
    }
}

TEST_F(Zips, OfACutArchiveNothingIsTakenForIt) {
    add("inner", "1");
    const std::string full = image(), empty = kEndRecord + std::string(18, '\0');
    for (const std::string& inner : {empty, full}) {
        renew();
        // Stored without compression, the inner archive appears in the file as it is, with an end
        // record of its own that a search could take for the outer one.
        zip->SetCompressionLevel(0);
        add("inner.zip", inner);
        zip->put_Comment(x("0123456789"));
        const std::string whole = image();
        // The last 10 bytes are the comment, and losing 4 or all of them is tolerated. 11 cuts
        // into the end record, 32 removes its 22 bytes as well, and 60 reaches into the directory.
        for (const size_t lost : {4, 10, 11, 32, 60}) {
            const std::string cut = whole.substr(0, whole.size() - lost);
            temp.write("a.zip", cut);
            EXPECT_EQ(zip->OpenZip(x(path), nullptr), lost <= 10) << lost;
            // After a failed OpenZip the object is empty; the entries of the round before are
            // gone.
            EXPECT_EQ(names(), lost <= 10 ? "inner.zip " : "") << lost;
            add("more", "2");
            EXPECT_EQ(zip->WriteZip(nullptr), lost <= 10) << log();
            // A write after a failed open must be refused, or the cut file, which may still be
            // repaired, would be replaced by one with only "more" in it.
            EXPECT_EQ(TempDir::read(path) == cut, lost > 10);
        }
    }
}

TEST_F(Zips, OfTwoArchivesInARowNoneIsLost) {
    add("a", "1");
    std::string both = image();
    renew();
    add("b", "22");
    both += image();
    temp.write("a.zip", both);
    // Only the second archive would be found from the end, and a rewrite would treat the first as
    // mere bytes in front. So opening is refused, and so is writing to this path afterwards.
    EXPECT_FALSE(zip->OpenZip(x(path), nullptr));
    EXPECT_FALSE(zip->WriteZip(nullptr));
    EXPECT_EQ(TempDir::read(path), both);
}

TEST_F(Zips, OnlyArchivesWithoutTheirOtherPartsAreSplit) {
    add("f", "data");
    std::string part = image();
    part[part.rfind(kEndRecord) + 4] = 1;  // its own number: the second part
    // The number alone doesn't make it unreadable: the data of its only entry are where the
    // directory says.
    EXPECT_TRUE(zip->OpenFromMemory(Bytes(part)));
    // The first entry began at 0. At 4 there is no header, and together with the part's number
    // this is reported as a missing part.
    part[part.rfind(kRecord) + kDataAt] = 4;
    EXPECT_FALSE(zip->OpenFromMemory(Bytes(part)));
    EXPECT_NE(log().find("cause: The archive is split"), std::string::npos) << log();
}

TEST_F(Zips, WhatStaysInTheClearIsAWarning) {
    add("f", "data");
    ASSERT_TRUE(zip->OpenFromMemory(Bytes(image())));
    // Set after opening, so it applies to new entries only. "f" is copied as it was, without
    // encryption.
    encrypt(256);
    // Only called for what it writes to the log.
    image();
    EXPECT_NE(log().find("warning: Entries that the archive had in the clear"), std::string::npos);
}

TEST_F(Zips, PasswordsAndNamesBeyondAscii) {
    for (int keyBits : {1, 128}) {
        renew();
        encrypt(keyBits);
        // This page has no Cyrillic letters, so neither the password nor the name can be turned
        // into it without loss.
        zip->put_OemCodePage(437);
        zip->SetPassword(x("\xD0\xB6\xD1\x83\xD0\xBA"));
        add("\xD0\xB6.txt", "data");
        ASSERT_TRUE(zip->OpenFromMemory(Bytes(image())));
        EXPECT_EQ(content("\xD0\xB6.txt"), "data");
        zip->SetPassword(x(""));
        EXPECT_EQ(content("\xD0\xB6.txt"), "(failed)");
    }
}

// Whoever reads no Unicode path would get one file for all that the code page lacks.
TEST_F(Zips, NamesKeepTheLettersThatTheCodePageLacks) {
    zip->put_OemCodePage(437);
    for (const char* name : {"\u0436.txt", "\u65E5.txt", "\u00FC.txt"}) add(name, name);
    const std::string written = image();
    // Names that fit the code page are written in it, here as the single byte 81, and the others
    // as UTF-8. The zero byte in front ends the fixed part of the header, so this finds the name
    // field and not the copy in the extra field.
    for (const char* name : {"\u0436.txt", "\u65E5.txt", "\x81.txt"})
        EXPECT_NE(written.find(std::string("\0", 1) + name), written.npos) << name;
    ASSERT_TRUE(zip->OpenFromMemory(Bytes(written)));
    for (const char* name : {"\u0436.txt", "\u65E5.txt", "\u00FC.txt"}) EXPECT_EQ(content(name), name);
}

TEST_F(Zips, AFailedWriteLeavesTheOldArchive) {
    // Stops the write after the first file and also tries to close the archive from inside the
    // event, which must not pull the entries away from under the write.
    struct Stop : ProgressEvent {
        void pevFileZipped(const char*, int64_t, int64_t, bool& abort) override {
            zip->CloseZip();  // refused: its entries are in use
            abort = true;
        }
        ClsZip* zip;
    } stop;
    stop.zip = zip.get();
    add("old", text(1000));
    const std::string old = image();
    temp.write("a.zip", old);
    zip->NewZip(x(path));
    add("new", text(2000));
    EXPECT_FALSE(zip->WriteZip(&stop));
    EXPECT_FALSE(zip->QuickAppend(x(path), &stop));
    encrypt(256);
    for (const std::string& password : {std::string(), std::string(129, 'p')}) {
        zip->SetPassword(x(password));
        EXPECT_FALSE(zip->WriteZip(nullptr));
    }
    // Not a valid key length; the write fails rather than take another one.
    encrypt(265);
    EXPECT_FALSE(zip->WriteZip(nullptr));
    zip->put_Encryption(0);

    // The file is read only when the archive is written, so it can disappear in between.
    zip->AppendOneFileOrDir(x(temp.write("gone", "x")), false, nullptr);
    std::filesystem::remove(temp.path("gone"));
    DataBuffer memory;
    EXPECT_FALSE(zip->WriteZip(nullptr));
    EXPECT_FALSE(zip->WriteZipAndClose(nullptr));
    EXPECT_FALSE(zip->QuickAppend(x(path), nullptr));
    EXPECT_TRUE(has(log(), "Some files could not be appended to the zip archive...\n")) << log();
    // The call fails, but the memory still gets an archive of what could be read. A file that
    // exists already, as a.zip does, is not replaced by such a remainder.
    EXPECT_FALSE(zip->WriteToMemory(memory, nullptr));
    EXPECT_TRUE(TempDir::read(path) == old);
    temp.write("rest.zip", stringOf(memory));
    EXPECT_EQ(shell("unzip -Z1 rest.zip && rm rest.zip"), "new\n");  // where none was, it has the rest
    zip->put_FileName(x(temp.path("other.zip")));
    EXPECT_FALSE(zip->WriteZip(nullptr));
    // The listing also shows that the failed writes left no temporary files behind.
    EXPECT_EQ(shell("unzip -Z1 other.zip && ls"), "new\na.zip\nother.zip\n");
    zip->put_UncommonOptions(x("ZipAllowFileNotFound"));
    // The option turns the missing file into something to pass over, and "new" joins the old
    // entry.
    ASSERT_TRUE(zip->QuickAppend(x(path), nullptr));
    ASSERT_TRUE(zip->OpenZip(x(path), nullptr));
    EXPECT_EQ(content("old") + content("new"), text(1000) + text(2000));
}

#ifndef _WIN32
TEST_F(Zips, AnArchiveIsReplacedAsOtherFilesAre) {
    add("f", text(1000));
    temp.write("a.zip", image());
    // The folder can be written by its owner only, but the archive by anybody, and it is reached
    // through a link.
    shell("chmod 666 a.zip && ln -s a.zip link && chmod 755 .");
    const std::string other = temp.path("other");
    std::filesystem::create_directory(other);
    for (const char* tempDir : {".", other.c_str()}) {
        for (const int user : {0, 65534}) {  // who may write the archive only
            zip->put_TempDir(x(tempDir));
            // Changing the user takes root, and the other user can't create files in "other".
            if (user != 0 && (geteuid() != 0 || tempDir == other)) continue;
            setfsuid(user);
            EXPECT_TRUE(zip->OpenZip(x(temp.path("link")), nullptr));
            add(std::to_string(user), "");
            EXPECT_TRUE(zip->WriteZip(nullptr)) << log();
            setfsuid(geteuid());
            EXPECT_EQ(content("f"), text(1000));
            // The link is still a link, the archive has kept its rights and its owner, and nothing
            // else is in the folder.
            EXPECT_EQ(shell("stat -c '%F %a %u' a.zip link; ls"),
                      "regular file 666 " + std::to_string(geteuid()) + "\nsymbolic link 777 " +
                          std::to_string(geteuid()) + "\na.zip\nlink\nother\n");
        }
    }
    if (geteuid() != 0) return;
    // Where only somebody else may write the archive, another one takes its place, if there may be one.
    for (const char* rights : {"644 a.zip", "444 a.zip"}) {
        shell(std::string("chown 1 a.zip && chmod 777 . && chmod ") + rights);
        EXPECT_TRUE(zip->OpenZip(x(path), nullptr));
        add(rights, "");
        setfsuid(65534);
        // With 644 the other user can't write the file but may replace it in a folder open to all,
        // and then owns it. With 444 it is write-protected even for its owner, and that is
        // respected.
        EXPECT_EQ(zip->WriteZip(nullptr), *rights == '6') << log();
        setfsuid(0);
        EXPECT_EQ(shell("stat -c '%a %u' a.zip"), *rights == '6' ? "644 65534\n" : "444 1\n");
    }
    // One that couldn't be read stays, unless a new one is wanted.
    zip->put_TempDir(x("."));
    for (const char* owner : {"1", "65534"}) {
        shell(std::string("chmod 200 a.zip && chown ") + owner + " a.zip");
        setfsuid(65534);
        EXPECT_FALSE(zip->OpenZip(x(path), nullptr));
        // Closing doesn't make the object forget that this path couldn't be read. Writing to a new
        // name works, but going back to the old one is refused, as its entries would be lost
        // unseen.
        zip->CloseZip();
        add("new", "");
        zip->put_FileName(x(temp.path("new.zip")));
        EXPECT_TRUE(zip->WriteZip(nullptr)) << log();
        zip->put_FileName(x(path));
        EXPECT_FALSE(zip->WriteZipAndClose(nullptr));
        EXPECT_NE(log().find("cause: OpenZip couldn't read"), std::string::npos) << log();
        // NewZip says that a new archive is wanted, and only then is the unreadable one replaced.
        // It keeps the rights 200.
        EXPECT_TRUE(zip->NewZip(x(path)));
        add("new", "");
        EXPECT_TRUE(zip->WriteZipAndClose(nullptr)) << log();
        setfsuid(0);
        EXPECT_EQ(shell("stat -c '%a %u' a.zip"), "200 65534\n");
    }
}

TEST_F(Zips, OfAFolderThatMayNotBeReadOnlyTheContentIsMissing) {
    shell("mkdir -p in/locked in/open && touch in/open/f && chmod 0 in/locked && chmod 755 .");
    // Root could read the locked folder. For an ordinary user the rights 0 are enough.
    if (geteuid() == 0) setfsuid(65534);
    EXPECT_TRUE(zip->AppendFiles(x(temp.path("in/*")), true, nullptr));
    EXPECT_NE(log().find("warning: What is in a folder that may not be read"), std::string::npos) << log();
    // The locked folder is there as an entry; only what it contains is missing.
    EXPECT_EQ(names(), "locked open open/f ");
    // Here the pattern asks for nothing but the content that can't be read, so there is nothing to
    // succeed with.
    EXPECT_FALSE(zip->AppendFiles(x(temp.path("in/locked/*")), true, nullptr));
    zip->put_IgnoreAccessDenied(false);
    EXPECT_FALSE(zip->AppendFiles(x(temp.path("in/*")), true, nullptr));
    setfsuid(geteuid());
    shell("chmod 700 in/locked");
}
#endif

// But a comment that the application has set is there for all.
TEST_F(Zips, TheNextArchiveGetsNoPasswordOrCommentOfTheLast) {
    // "theirs" is the comment in the archive, "set" the one the application gives before opening,
    // "after" what unzip shows in the end. The rows depend on each other: the second must not show
    // the comment of the first, while the fourth still has "own" from the third.
    const struct {
        const char *password, *theirs, *set, *after;
    } cases[] = {
        {"1st", "theirs", "", "theirs\n"}, {"2nd", "", "", ""}, {"3rd", "", "own", "own\n"}, {"4th", "", "", "own\n"}};
    for (const auto& c : cases) {
        const std::string password = std::string(" -P ") + c.password;
        shell("rm -f a.zip; echo old >old; zip -q" + password + " a.zip old");
        if (*c.theirs) shell(std::string("echo ") + c.theirs + " | zip -qz a.zip");
        if (*c.set) zip->put_Comment(x(c.set));
        zip->put_DecryptPassword(x(c.password));
        ASSERT_TRUE(zip->OpenZip(x(path), nullptr));
        add("new", "data");
        EXPECT_TRUE(zip->WriteZip(nullptr)) << log();
        // unzip gets a single password for the old and the new entry, so "new" must not have been
        // encrypted with that of an earlier row.
        EXPECT_EQ(shell("unzip -qt" + password + " a.zip >/dev/null && unzip -qz a.zip"), c.after);
    }
    XString comment;
    ASSERT_TRUE(zip->NewZip(x(path)));
    zip->get_Comment(comment);
    EXPECT_STREQ(comment.getUtf8(), "own");
}

TEST_F(Zips, WhatAnotherProgramAddsMeanwhileStays) {
    add("old", "1");
    temp.write("a.zip", image());
    const Owned<ClsZip> other(ClsZip::createNewCls());
    ASSERT_TRUE(zip->OpenZip(x(path), nullptr));
    ASSERT_TRUE(other->NewZip(x("")));
    add("mine", "2");
    Entry(other->AppendString(x("theirs"), x("3")));
    ASSERT_TRUE(other->QuickAppend(x(path), nullptr));
    // The file has changed since it was opened. Writing would drop "theirs", so it is refused
    // until the archive is opened again, and "mine" is then gone.
    EXPECT_FALSE(zip->WriteZip(nullptr));
    EXPECT_FALSE(zip->WriteZipAndClose(nullptr));
    ASSERT_TRUE(zip->OpenZip(x(path), nullptr));
    EXPECT_EQ(names(), "old theirs ");
    EXPECT_TRUE(zip->WriteZip(nullptr));
}

TEST_F(Zips, NeitherADirectoryNorBadTextIsTaken) {
    std::filesystem::create_directory(out);
    EXPECT_EQ(Entry(zip->AppendHex(x("a"), x("no digits"))), nullptr);
    // The path isn't checked here; the refusal comes with the write.
    EXPECT_TRUE(zip->NewZip(x(out)));
    add("a", "data");
    EXPECT_FALSE(zip->WriteZip(nullptr));
    EXPECT_TRUE(std::filesystem::is_directory(out));
}

TEST_F(Zips, PatternsGiveNamesInTheArchive) {
    std::filesystem::create_directories(temp.path("docs/sub"));
    temp.write("docs/a.txt", "a");
    temp.write("docs/sub/b.log", "b");
    // Kept in a variable of its own, because the table stores only a pointer to its text.
    const std::string folder = std::filesystem::path(temp.dir()).filename().string(), below = folder + "/docs/a.txt ";
    // A relative pattern keeps its folders in the names, an absolute one loses those in front of
    // the pattern, and a folder given by name stands for its content. The prefix goes in front
    // without its leading slash, and "discard" leaves only the last part of a path.
    const struct {
        std::string pattern, prefix;
        bool recurse, discard;
        const char* names;
    } cases[] = {{"docs/*.txt", "", false, false, "docs/a.txt "},
                 {"docs/*.txt", "/p", false, false, "p/docs/a.txt "},
                 {"docs/*.txt", "p", false, true, "p/a.txt "},
                 {temp.path("docs/*.txt"), "", false, false, "a.txt "},
                 {"docs", "", true, false, "a.txt sub/ sub/b.log "},
                 {"docs", "", true, true, "a.txt b.log "},
                 {"docs/a.txt", "", false, false, "docs/a.txt "},
                 {"*.txt", "", false, false, ""},
                 {"docs/sub/../*.txt", "", false, false, "docs/a.txt "},
                 {"../" + folder + "/docs/a.txt", "", false, false, below.c_str()}};
    for (const auto& c : cases) {
        renew();
        zip->put_AppendFromDir(x(temp.dir()));
        zip->put_PathPrefix(x(c.prefix));
        zip->put_DiscardPaths(c.discard);
        EXPECT_TRUE(zip->AppendFiles(x(c.pattern), c.recurse, nullptr)) << log();
        ASSERT_TRUE(zip->OpenFromMemory(Bytes(image())));
        EXPECT_EQ(names(), c.names) << c.pattern;
    }
    // A plain name that doesn't exist is a failure, unlike "*.txt" above, a pattern that matches
    // nothing.
    EXPECT_FALSE(zip->AppendFiles(x("missing"), false, nullptr));
}

TEST_F(Zips, OnePathIsNoPattern) {
    std::filesystem::create_directories(temp.path("docs/sub"));
    temp.write("docs/a.txt", "a");
    zip->put_AppendFromDir(x(temp.dir()));
    // The asterisk is taken as a letter, and no file has that name.
    EXPECT_FALSE(zip->AppendOneFileOrDir(x("docs/*.txt"), false, nullptr));
    for (const std::string path : {"docs/sub", "docs/sub/", "docs/a.txt"})
        EXPECT_TRUE(zip->AppendOneFileOrDir(x(path), false, nullptr));
    zip->put_PathPrefix(x("p"));
    EXPECT_TRUE(zip->AppendOneFileOrDir(x(temp.path("docs/sub")), false, nullptr));
    if (!kIsWindows) {
        temp.write("*?", "file");
        EXPECT_TRUE(zip->AppendOneFileOrDir(x("*?"), false, nullptr));
    }
    // The folder is listed twice because it was added twice, with and without a slash at the end.
    // An absolute path gives only its last part, behind the prefix.
    EXPECT_EQ(names(), std::string("docs/a.txt docs/sub docs/sub ") + (kIsWindows ? "" : "p/*? ") + "p/sub ");
}

TEST_F(Zips, WhatIsExcludedAndTheArchiveItselfStayOut) {
    std::filesystem::create_directories(temp.path("Cache/below"));
    temp.write("kept", "k");
    temp.write("b.LOG", "b");
    temp.write("a.zip", image());
    const Owned<ClsStringArray> patterns(ClsStringArray::createNewCls());
    // Has to match "b.LOG" as well, and "any/cache" below has to match the folder "Cache" by its
    // last part, without regard to case.
    patterns->appendUtf8("*.log");
    zip->SetExclusions(*patterns);
    zip->ExcludeDir(x("any/cache"));
    ASSERT_TRUE(zip->AppendFiles(x(temp.dir()), true, nullptr)) << log();
    ASSERT_TRUE(zip->QuickAppend(x(path), nullptr)) << log();

    renew();
    zip->NewZip(x(path));
    // The pattern matches nothing but the archive that is to be written, which is left out. Named
    // directly, as two lines further down, it is taken.
    ASSERT_TRUE(zip->AppendFiles(x(temp.path("a.*")), false, nullptr)) << log();
    EXPECT_EQ(names(), "");
    EXPECT_TRUE(zip->AppendOneFileOrDir(x(path), false, nullptr));
    EXPECT_EQ(zip->get_NumEntries(), 1);

    renew();
    add("own", "o");
    EXPECT_FALSE(zip->AppendZip(x(temp.path("kept"))));
    // The archive in the file has only "kept"; the excluded files and a.zip itself didn't get into
    // it.
    ASSERT_TRUE(zip->AppendZip(x(path)));
    ASSERT_TRUE(zip->OpenFromMemory(Bytes(image())));
    EXPECT_EQ(names() + content("kept"), "kept own k");
}

TEST_F(Zips, EventsTellAndSkip) {
    struct Events : ProgressEvent {
        // "a" is skipped while packing and "b" while unpacking, so only "c" reaches the folder.
        void pevToBeZipped(const char* name, int64_t, bool& skip) override { skip = *name == 'a'; }
        void pevToBeUnzipped(const char* name, int64_t, int64_t, bool, bool& skip) override { skip = *name == 'b'; }
        void pevProgressInfo(const char* name, const char* value) override {
            told += std::string(name) + "=" + value + " ";
        }
        std::string told;
    } events;
    zip->NewZip(x(path));
    for (const char* name : {"a", "b", "c"}) add(name, name);
    ASSERT_TRUE(zip->WriteZip(&events));
    EXPECT_EQ(zip->Unzip(x(out), &events), 1);
    EXPECT_EQ(events.told,
              "writeZipBegin=writeZipBegin fileZipped=b fileZipped=c writeZipEnd=writeZipEnd "
              "unzipBegin=unzipBegin fileUnzipped=c unzipEnd=unzipEnd ");
}

TEST_F(Zips, AnEntryGoesIntoAStream) {
    add("f", text(100000));
    ASSERT_TRUE(zip->OpenFromMemory(Bytes(image())));
    const Owned<ClsStream> stream(ClsStream::createNewCls());
    stream->put_SinkFile(x(out));
    ASSERT_TRUE(find("f")->UnzipToStream(*stream, nullptr));
    // The sink has to be closed before the file is compared, or the last bytes could still be on
    // their way.
    ASSERT_TRUE(stream->WriteClose());
    EXPECT_TRUE(TempDir::read(out) == text(100000));
}

TEST_F(SlowZips, CutDataFailInEveryMethod) {
    for (int method : {0, 8, 12, 14, 98}) {
        for (int keyBits : {0, 1, 128}) {
            renew();
            encrypt(keyBits);
            add("f", text(200))->put_CompressionMethod(method);
            std::string cut = image();
            // A reference into the image, so that each assignment below changes the archive. One
            // byte is enough: the packed data of 200 characters stay under 256 bytes, even with
            // what the encryption adds.
            char& packedSize = cut[cut.rfind(kRecord) + kPackedSize];
            // The last byte of deflate data may hold nothing but the mark of their end.
            for (int size = static_cast<unsigned char>(packedSize) - 2; size >= 0; size -= 7) {
                // The size shrinks by 7 in each round until nothing is left. The cast above keeps
                // sizes over 127 from turning negative where char is signed.
                packedSize = static_cast<char>(size);
                ASSERT_TRUE(zip->OpenFromMemory(Bytes(cut)));
                EXPECT_EQ(content("f"), "(failed)") << method << " " << keyBits << " " << size;
            }
        }
    }
}

TEST_F(Zips, ExtractionChoosesEntries) {
    add("d/a.txt", "first");
    add("e/a.txt", "second");
    add("b.log", "log");
    ASSERT_TRUE(zip->OpenFromMemory(Bytes(image())));
    // The pattern ignores case and finds a.txt in both folders. After that only b.log is missing,
    // hence the 1 in the next line.
    EXPECT_EQ(zip->UnzipMatching(x(out), x("*.TXT"), false, nullptr), 2);
    EXPECT_EQ(zip->UnzipNewer(x(out), nullptr), 1);
    // Without folders both a.txt end in the same file. All three count as extracted, with a
    // warning about the one that was overwritten.
    EXPECT_EQ(zip->UnzipInto(x(temp.path("flat")), nullptr), 3);
    EXPECT_NE(log().find("warning: Of several files with this name, only the last one stays: a.txt"),
              std::string::npos);
    zip->put_OverwriteExisting(false);
    // The first a.txt is new in this folder and is written. The second finds it there, and b.log
    // exists from before, so the count is 1.
    EXPECT_EQ(zip->UnzipInto(x(out), nullptr), 1);
    EXPECT_EQ(TempDir::read(out + "/a.txt"), "first");
}

TEST_F(Zips, AnArchiveMayHoldAFileOfItsOwnName) {
    add("a.zip", "last week's");
    add("b", "data");
    temp.write("a.zip", image());
    ASSERT_TRUE(zip->OpenZip(x(path), nullptr));
    // The extraction puts a new file in the place of the open archive, and "b" must still come
    // from the old one.
    EXPECT_EQ(zip->Unzip(x(temp.dir()), nullptr), 2) << log();
    EXPECT_EQ(TempDir::read(path), "last week's");
}

TEST_F(Zips, NoFileIsMissingSilently) {
    zip->put_FileName(x(temp.path("empty.zip")));
    EXPECT_TRUE(zip->AppendFiles(x(temp.path("*.none")), true, nullptr));
    EXPECT_NE(log().find("Success.\n    warning: Nothing was added"), std::string::npos) << log();
    ASSERT_TRUE(zip->WriteZipAndClose(nullptr));
    for (const char* dir : {"/taken/by", "/listed/too"}) std::filesystem::create_directories(out + dir);
    // An empty entry without a slash may stand for a folder, so an existing folder of that name is
    // no conflict. "taken" below has content and can't be written where a folder is.
    add("listed", "");  // so cloud stores list a directory
    EXPECT_EQ(zip->Unzip(x(out), nullptr), 0) << log();
    add("taken", "x");  // by a directory
    encrypt(256);
    ASSERT_TRUE(zip->OpenFromMemory(Bytes(image())));
    EXPECT_FALSE(zip->Extract(x(out), nullptr)) << log();
    EXPECT_TRUE(has(log(), "UnzipFailedFilename: " + out + "/taken\n")) << log();
    zip->put_DecryptPassword(x("other"));
    EXPECT_FALSE(zip->VerifyPassword());
    EXPECT_NE(log().find("cause: DecryptPassword"), std::string::npos) << log();
}

TEST_F(Zips, EntriesAreEditedListedAndRemoved) {
    add("b&<i>.txt", "one\r\n");
    add("docs/z", "");
    ASSERT_TRUE(zip->OpenFromMemory(Bytes(image())));
    XString s;
    zip->GetDirectoryAsXML(s);
    // Folders come before files, whatever the order of the entries, and the special characters of
    // XML are escaped.
    EXPECT_STREQ(s.getUtf8(),
                 "<?xml version=\"1.0\" encoding=\"utf-8\"?>\r\n<zip_contents>\r\n    <dir name=\"docs\">\r\n        "
                 "<file>z</file>\r\n    </dir>\r\n    <file>b&amp;&lt;i&gt;.txt</file>\r\n</zip_contents>\r\n");
    const Entry entry = find("b&<i>.txt");
    ASSERT_TRUE(entry->CopyToBase64(s));
    EXPECT_TRUE(Entry(zip->AppendBase64(x("twin"), s)));
    EXPECT_EQ(content("twin"), "one\r\n");
    // The Euro sign doesn't exist in the real ISO 8859-1. It comes back unchanged, so both
    // directions have to treat the name as the Windows page that extends it.
    ASSERT_TRUE(entry->AppendString(x("\xC3\xA4\u20AC"), x("iso-8859-1"), nullptr));
    // The 1 asks for line feeds alone: "one\r\n" comes back as "one\n".
    ASSERT_TRUE(entry->UnzipToString(1, x("iso-8859-1"), s, nullptr));
    EXPECT_STREQ(s.getUtf8(), "one\n\xC3\xA4\u20AC");
    const int oemCodePage = Psdk::getOemCodePage();
    Psdk::setOemCodePage(850);
    const Entry oem(zip->AppendString2(x("oem"), x("\xC3\xA4"), x("oem")));
    EXPECT_TRUE(oem->UnzipToString(0, x("oem"), s, nullptr));
    EXPECT_STREQ(s.getUtf8(), "\xC3\xA4");
    EXPECT_TRUE(zip->DeleteEntry(*oem));
    // The setting is global to the process and must be put back, or later tests would see page
    // 850.
    Psdk::setOemCodePage(oemCodePage);
    EXPECT_TRUE(zip->DeleteEntry(*entry));
    // The handle outlives the deletion, but there is no entry behind it any more, so changes are
    // refused.
    EXPECT_FALSE(entry->ReplaceData(Bytes("x")));
    EXPECT_EQ(names(), "docs/z twin ");
}

TEST_F(Zips, TheFacadeGoesBothWays) {
    const std::unique_ptr<BasicZip> basic(BasicZip::createNewObject());
    LogNull quiet;
    DataBuffer archive, data = Bytes(">");
    ASSERT_TRUE(basic->appendData(x("f"), "abc", 3, quiet));
    ASSERT_TRUE(basic->writeToMemory(archive, nullptr, quiet));
    ASSERT_TRUE(basic->openFromMemory(archive.getData2(), archive.getSize(), quiet));
    // Appends to what the buffer holds, which is why the result begins with the ">" put there
    // before.
    EXPECT_TRUE(basic->inflateEntryToDb(0, data, nullptr, quiet));
    EXPECT_EQ(stringOf(data), ">abc");
    // There is one entry, so index 1 is the first beyond the end.
    EXPECT_FALSE(basic->inflateEntryToDb(1, data, nullptr, quiet));
}

TEST_F(SlowZips, MutatedArchivesNeverGiveOtherContent) {
    for (int method : {0, 8, 12, 14, 98}) add("f" + std::to_string(method), text(200))->put_CompressionMethod(method);
    const std::string good = image();
    Mutations damaged(2000);
    damaged.m_mostlyInPlace = true;
    while (damaged.next()) {
        // The result is not checked, as some damage makes opening fail and some doesn't. Whatever
        // entries there are afterwards are then tested.
        zip->OpenFromMemory(Bytes(damaged.copyOf(good)));
        DataBuffer data;
        for (Entry entry(zip->FirstEntry()); entry; entry.reset(entry->NextEntry()))
            ASSERT_TRUE(!entry->Inflate(data, nullptr) || data.empty() || stringOf(data) == text(200));
        // May succeed or fail; it only has to come back from damaged entries.
        zip->WriteToMemory(data, nullptr);
    }
}

}  // namespace
