/*
 * Exercises a file cache: entries are saved under a key, fetched, given new expirations, and
 * deleted by key, expiry or age. Most tests share a fixture with one cache whose root is a
 * temporary directory, and look at the files beneath it directly, some written by hand. A fetch
 * also leaves its key, etag and expiration in the cache object, where they can be asked for until
 * the next fetch. The last tests let threads and killed processes work on the same two entries,
 * and check what remains usable after the class has released its memory.
 */
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/stat.h>
#ifndef _WIN32
#include <sys/wait.h>
#endif
#include <unistd.h>

#include <cmath>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

#include "core/files/FileSys.h"
#include "core/log/LogNull.h"
#include "core/strings/XString.h"
#include "core/time/ZelvaneFileTime.h"
#include "objects/ClsDateTime.h"
#include "objects/files/ClsCache.h"
#include "support/Hex.h"
#include "support/TempDir.h"
#include "support/Texts.h"
#include "support/Zone.h"

namespace {

using X = XString;

struct HoursFromNow : ZelvaneSysTime {
    // A negative number gives a time in the past, which makes an entry that has already expired.
    explicit HoursFromNow(int hours) {
        getCurrentGmt();
        addSeconds(hours * 3600);
    }
};
// A time that was never set has the year 0 and means that the entry doesn't expire.
const ZelvaneSysTime kNever;

class Cache : public testing::Test {
  protected:
    Cache() { cache.AddRoot(X(dir.dir().c_str())); }
    // The path follows from the key alone, so it can be asked for before the entry exists.
    std::string fileOf(const char* key) {
        X path;
        EXPECT_TRUE(cache.GetFilename(X(key), path));
        return path.getUtf8();
    }
    bool save(const char* key, const ZelvaneSysTime& expiry = kNever) {
        return cache.SaveText(X(key), expiry, X("tag"), X("text"));
    }
    std::string errors() { return lastErrorText(cache); }
    // Must stay before the cache: members are built in this order and destroyed in reverse, so the
    // directory is there as long as the cache is.
    TempDir dir;
    ClsCache cache;
};

TEST_F(Cache, FilesKeepTheirFormat) {
    const Zone utc("UTC");
    ASSERT_TRUE(cache.SaveTextNoExpire(X("abc"), X("abc"), X("Hi")));
    const std::string path = fileOf("abc");
    // The file name is the MD5 digest of the key in capital hex digits.
    EXPECT_EQ(path, std::filesystem::path(dir.path("900150983CD24FB0D6963F7D28E17F72.dat")).make_preferred().string());
    // The first four bytes, lowest first, are 24, the number of bytes before the text: 4 + 2 + 2 +
    // 2 + 8 + 2 + 3 for the etag + 1 for the zero behind it. Then comes "Hi".
    EXPECT_EQ(toHex(TempDir::read(path)),
              toHex(fromHex("18000000 0100 9AFE 0000 0000000000000000 0300 616263 00 4869")));

    // The markers the other way round, half a day after 1900-01-01, and a zero byte in the text.
    dir.write(path.substr(dir.dir().size() + 1), fromHex("16000000 0100 FE9A 0000 0000000000000440 0100 65 00 610062"));
    X text;
    EXPECT_TRUE(cache.FetchText(X("abc"), text));
    // The text has three bytes, but as a C string it ends at the zero.
    EXPECT_STREQ(text.getUtf8(), "a");
    EXPECT_TRUE(cache.GetEtag(X("abc"), text));
    EXPECT_STREQ(text.getUtf8(), "e");
    EXPECT_TRUE(cache.GetExpirationStr(X("abc"), text));
    EXPECT_STREQ(text.getUtf8(), "Mon, 01 Jan 1900 12:00:00 GMT");
    EXPECT_TRUE(cache.get_LastHitExpired());
}

TEST_F(Cache, SpreadsFilesByTheDigest) {
    cache.AddRoot(X((dir.dir() + "/second/").c_str()));
    // Differs from the root before only in case and the last slash, so it doesn't count again; nor
    // does the empty one.
    cache.AddRoot(X((dir.dir() + "/SECOND").c_str()));
    cache.AddRoot(X(""));
    EXPECT_EQ(cache.get_NumRoots(), 2);
    X root;
    EXPECT_FALSE(cache.GetRoot(2, root));
    EXPECT_TRUE(has(lastErrorText(cache), "Failed to get root at index\n    index: 2\n")) << lastErrorText(cache);
    // Levels above 2 are lowered to 2.
    cache.put_Level(7);
    EXPECT_EQ(cache.get_Level(), 2);
    // The digest starts with 90 01 50. Its second and third byte name the directories in decimal,
    // 1 and 80. The first byte, 144, is even and the entry lies in the first root; for hello it is
    // 5D, or 93, which is odd, and the second root is used.
    EXPECT_EQ(fileOf("abc"),
              std::filesystem::path(dir.path("1/80/900150983CD24FB0D6963F7D28E17F72.dat")).make_preferred().string());
    EXPECT_EQ(
        fileOf("hello"),
        std::filesystem::path(dir.path("second/65/64/5D41402ABC4B2A76B9719D911017C592.dat")).make_preferred().string());
}

TEST_F(Cache, NoKeyLeadsOut) {
    // Only the digest of a key gets into the path, so separators, dots, an empty key or one longer
    // than a file name may be all give a file directly in the root.
    for (const std::string& key : {std::string("../../x"), std::string("/etc/passwd"), std::string("a\\..\\..\\b"),
                                   std::string("\r\n|;"), std::string(100000, '/'), std::string()}) {
        ASSERT_TRUE(save(key.c_str()));
        const std::filesystem::path file = fileOf(key.c_str());
        EXPECT_EQ(file.parent_path(), dir.dir());
        EXPECT_TRUE(std::filesystem::is_regular_file(file));
    }
}

TEST_F(Cache, RemembersTheLastFetch) {
    X text;
    ZelvaneSysTime time;
    ASSERT_TRUE(save("old", HoursFromNow(-1)));
    ASSERT_TRUE(save("new", HoursFromNow(1)));
    ASSERT_TRUE(save("ever"));
    for (const char* key : {"old", "new", "ever"}) {
        EXPECT_TRUE(cache.FetchText(X(key), text));
        // An expired entry is still delivered; only get_LastHitExpired tells the caller that it is
        // too old.
        EXPECT_STREQ(text.getUtf8(), "text");
        EXPECT_TRUE(cache.get_LastKeyFetched(text));
        EXPECT_STREQ(text.getUtf8(), key);
        EXPECT_TRUE(cache.get_LastEtagFetched(text));
        EXPECT_STREQ(text.getUtf8(), "tag");
        EXPECT_TRUE(cache.get_LastExpirationFetched(time));
        EXPECT_EQ(time.m_year == 0, std::string(key) == "ever");
        EXPECT_EQ(cache.get_LastHitExpired(), std::string(key) == "old");
    }
    // A miss also forgets the hit before it, so none of the values of "ever" may be reported
    // below.
    EXPECT_FALSE(cache.FetchText(X("none"), text));
    EXPECT_TRUE(text.isEmpty());
    EXPECT_EQ(errors().find("ailed"), std::string::npos);  // a miss is no error
    EXPECT_FALSE(cache.get_LastKeyFetched(text));
    EXPECT_FALSE(cache.get_LastEtagFetched(text));
    EXPECT_FALSE(cache.get_LastExpirationFetched(time));
    EXPECT_FALSE(cache.get_LastHitExpired());
}

TEST_F(Cache, RefusesWhatIsNoEntry) {
    X text;
    const std::string path = fileOf("k").substr(dir.dir().size() + 1);
    // Files that are empty or end within the header, lengths of 65535 and 5 that don't fit, and
    // one wrong marker. In the last file the header is 22 bytes long, but an etag of 3 bytes would
    // need 24.
    for (const char* file : {"", "0102", "18000000", "FFFF0000 0100 9AFE", "05000000 01",
                             "18000000 0100 9AFF 0000 0000000000000000 0300 616263 00",
                             "16000000 0100 9AFE 0000 0000000000000000 0300 61 00"}) {
        dir.write(path, fromHex(file));
        EXPECT_FALSE(cache.FetchText(X("k"), text)) << file;
        EXPECT_FALSE(cache.GetEtag(X("k"), text)) << file;
        // If neither text is in the log, both searches give npos and are equal. Being unequal
        // therefore means that at least one was logged.
        EXPECT_NE(errors().find("ailed"), errors().find("Not a valid cache file.")) << file;
    }
    // The header takes 21 bytes besides the etag, so 7979 makes exactly 8000 and one more is
    // refused.
    EXPECT_FALSE(cache.SaveTextNoExpire(X("k"), X(std::string(7980, 'e').c_str()), X("")));
    EXPECT_TRUE(cache.SaveTextNoExpire(X("k"), X(std::string(7979, 'e').c_str()), X("")));
    EXPECT_TRUE(cache.FetchText(X("k"), text));

    // Without a root there is no place for a file, so calls fail and DeleteAll counts 0.
    ClsCache homeless;
    EXPECT_FALSE(homeless.SaveTextNoExpire(X("k"), X(""), X("")));
    EXPECT_FALSE(homeless.FetchText(X("k"), text));
    EXPECT_FALSE(homeless.DeleteFromCache(X("k")));
    EXPECT_EQ(homeless.DeleteAll(), 0);
}

TEST_F(Cache, ExpirationsChangeInPlace) {
    const Zone utc("UTC");
    X text;
    // Changing a missing entry fails and must not create one.
    EXPECT_FALSE(cache.UpdateExpiration(X("k"), HoursFromNow(1)));
    EXPECT_FALSE(cache.IsCached(X("k")));
    ASSERT_TRUE(save("k"));
    EXPECT_TRUE(cache.GetExpirationStr(X("k"), text));
    // An entry that never expires stores 0, which as a date is the first day of the count.
    EXPECT_STREQ(text.getUtf8(), "Sat, 30 Dec 1899 00:00:00 GMT");
    EXPECT_FALSE(cache.UpdateExpirationStr(X("k"), X("soon")));
    EXPECT_TRUE(cache.UpdateExpirationStr(X("k"), X("Tue, 05 Mar 2030 07:08:09 GMT")));
    ClsDateTime* time = cache.GetExpirationDt(X("k"));
    ASSERT_TRUE(time);
    EXPECT_TRUE(time->GetAsTimestamp(false, text));
    // The caller owns the returned object and has to release it, but only after the last use.
    time->deleteSelf();
    EXPECT_STREQ(text.getUtf8(), "2030-03-05T07:08:09Z");
    // The new expiration is written into the existing file, and the text behind it must be
    // unharmed.
    EXPECT_TRUE(cache.FetchText(X("k"), text));
    EXPECT_STREQ(text.getUtf8(), "text");
}

TEST_F(Cache, DeletesByAge) {
    const auto fill = [&] {
        ASSERT_TRUE(save("old", HoursFromNow(-1)));
        ASSERT_TRUE(save("new", HoursFromNow(1)));
        ASSERT_TRUE(save("ever"));
    };
    for (int level = 0; level <= 2; ++level) {
        cache.put_Level(level);
        fill();
        // Looks expired, but is somebody else's.
        const std::string other = (std::filesystem::path(fileOf("ever")).parent_path() / "other").generic_string();
        // Its expiry lies in 1900, but its name isn't that of an entry, so DeleteAllExpired must
        // pass over it and count only "old".
        std::ofstream(other) << fromHex("18000000 01000000 0000 0000000000000440 0000 000000000000");
        EXPECT_EQ(cache.DeleteAllExpired(), 1);
        EXPECT_FALSE(cache.IsCached(X("old")));

        ZelvaneFileTime longAgo;
        longAgo.fromUnixTime64(1000000000);
        // Age is judged by the time of the file, not by the expiry: "new" still has an hour to go
        // and is deleted below all the same.
        ASSERT_TRUE(FileSys::setFileTimeGmt(X(fileOf("new").c_str()), longAgo, nullptr));
        EXPECT_EQ(cache.DeleteOlderStr(X("no date")), -1);
        EXPECT_EQ(cache.DeleteOlderStr(X("Mon, 28 Dec 2026 10:00:00 XYZ")), -1);
        // This is exactly the time given to the file, 1000000000 seconds after 1970, and only
        // older files go. The next call names 01:46:41 GMT by way of its zone, one second later,
        // and deletes it.
        EXPECT_EQ(cache.DeleteOlderStr(X("Sun, 09 Sep 2001 01:46:40 GMT")), 0);
        EXPECT_EQ(cache.DeleteOlderStr(X("Sun, 09 Sep 2001 03:46:41 +0200")), 1);
        EXPECT_FALSE(cache.IsCached(X("new")));
        // Deleting an entry that is already gone counts as success.
        EXPECT_TRUE(cache.DeleteFromCache(X("new")));

        if (level) dir.write("stays", "");  // no entry could lie there
        // Counts "ever" and the foreign file beside it, so unlike DeleteAllExpired it doesn't go
        // by the name. With levels, the root itself holds no entries and its files stay.
        EXPECT_EQ(cache.DeleteAll(), 2);
        EXPECT_EQ(std::filesystem::exists(dir.path("stays")), level > 0);
    }
}

// One entry out of a few forms, in which every part tells the others.
struct Form {
    // For i = 2 the content is 80001 times c and the etag is "ccc". The letter is declared first
    // because the other two are built from it. Seven forms repeat, so the number of a letter gives
    // back the whole form.
    explicit Form(int i)
        : letter(static_cast<char>('a' + i % 7)), content(1 + (i % 7) * 40000, letter), etag(1 + i % 7, letter) {}
    char letter;
    std::string content, etag;
};

// Works on two entries, and answers whether all that it got was whole.
[[maybe_unused]] bool useEntries(const std::string& root, int rounds, int seed) {
    HoursFromNow now(0);
    const double today = now.toOleDate(true);
    const HoursFromNow before(-1), after(1);
    // An hour before, an hour after or never: all other values read back are damage.
    const ZelvaneSysTime* const expiries[] = {&kNever, &before, &after};
    ClsCache cache;
    cache.AddRoot(X(root.c_str()));
    LogNull log;
    for (int i = seed; i < seed + rounds; ++i) {
        const X key(i % 2 ? "one" : "two");
        const ZelvaneSysTime& expiry = *expiries[i % 3];
        // One step in five writes, the others read. Steps 0 and 5 differ in parity, so ten steps
        // write both entries.
        if (i % 5 == 0) {
            const Form form(i);
            if (!cache.SaveText(key, expiry, X(form.etag.c_str()), X(form.content.c_str()))) return false;
            continue;
        }
        if (i % 5 == 1) cache.updateExpiration(key, expiry, log);
        DataBuffer bytes;
        // Both entries exist before anyone starts and nobody deletes them, so a miss counts as
        // damage too.
        if (!cache.fetchFromCache(key, bytes, log)) return false;
        // The first byte tells which content and etag belong together. A mix of two writers fails
        // the comparison below.
        const Form form(bytes.firstByte() - 'a');
        X etag;
        ZelvaneSysTime read;
        cache.get_LastEtagFetched(etag);
        cache.get_LastExpirationFetched(read);
        // Both times are an hour away from the start, and "never" is counted as 1 as well. The
        // tolerance of 0.2 hours covers writers that started at other moments.
        const double hours = read.m_year ? std::fabs(read.toOleDate(true) - today) * 24 : 1;
        if (!bytes.equals2(form.content.data(), form.content.size()) || form.etag != etag.getUtf8() ||
            std::fabs(hours - 1) > 0.2)
            return false;
    }
    return true;
}

#ifndef _WIN32
TEST_F(Cache, EntriesStayWholeWhoeverDies) {
    // This equals Form(0), so the first readers find a valid entry before anything else is
    // written.
    for (const char* key : {"one", "two"}) ASSERT_TRUE(cache.SaveTextNoExpire(X(key), X("a"), X("a")));
    // Forks while this process has one thread.
    const pid_t killer = fork();
    if (killer == 0) {
        bool whole = true;
        for (int round = 0; round < 40; ++round) {
            pid_t victims[3];
            for (pid_t& victim : victims) {
                victim = fork();
                // So many rounds can't end before the kill, so a victim leaves by itself only when
                // it finds damage. _exit skips the exit handlers and buffered output copied from
                // the parent.
                if (victim == 0) _exit(useEntries(dir.dir(), 1 << 30, rand() % 1000000) ? 0 : 1);
            }
            // Waits 5 to 25 milliseconds, so that the kill hits the victims at varying points of
            // their work.
            usleep(5000 + rand() % 20000);
            for (pid_t victim : victims) {
                int status = 0;
                kill(victim, SIGKILL);
                waitpid(victim, &status, 0);
                whole = whole && WIFSIGNALED(status);  // one that found damage has ended by itself
            }
        }
        _exit(whole ? 0 : 1);
    }
    std::vector<std::thread> threads;
    std::atomic<int> numWhole{0};
    // Seeds 1000 apart leave the sequence of keys and writes the same, as 1000 divides by 10, but
    // shift the forms and expiries, so the threads write different contents to the same entry.
    for (int i = 0; i < 16; ++i) threads.emplace_back([&, i] { numWhole += useEntries(dir.dir(), 300, i * 1000); });
    for (std::thread& thread : threads) thread.join();
    int status = 0;
    waitpid(killer, &status, 0);
    EXPECT_EQ(numWhole, 16);
    // 0 means that the killer ended normally and all its victims were still at work when killed.
    EXPECT_EQ(status, 0);
    // Whatever the killed processes left behind must not block or spoil later use.
    EXPECT_TRUE(useEntries(dir.dir(), 10, 0));
}
#endif

TEST(CacheDeathTest, EndsWithTheProcess) {
    auto run = [] {
        TempDir dir;
        ClsCache cache;
        cache.AddRoot(X(dir.dir().c_str()));
        // Releasing before the first use must do no harm, and saving has to work afterwards.
        ClsCache::cleanupMemory();  // nobody has used one yet
        bool ok = cache.SaveTextNoExpire(X("k"), X(""), X("text"));
        ClsCache::cleanupMemory();
        X text;
        // After a release that follows real use, saving and fetching are refused for good, while
        // reading the etag still works.
        ok = ok && !cache.SaveTextNoExpire(X("k"), X(""), X("text")) && !cache.FetchText(X("k"), text) &&
             cache.GetEtag(X("k"), text);
        exit(ok ? 0 : 1);
    };
    // What cleanupMemory releases belongs to the whole process, so running it here would make the
    // other cache tests fail.
    testing::FLAGS_gtest_death_test_style = "threadsafe";  // in a new process
    EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}

}  // namespace
