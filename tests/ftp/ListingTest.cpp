/*
 * Feeds directory listings and server replies as plain text into the parsers and compares what
 * comes out with expected text. A listing goes through parse(), which picks the parser and fixes
 * the current time. In most tests describe() then turns the entries into lines that can be
 * compared as a whole. The sample table serves two tests: one compares the results, the other
 * damages the same texts and checks that the entries stay usable. The reply tests call the parsers
 * for passive mode, current directory and announced size directly, with tables of their own.
 */
#include <gtest/gtest.h>

#include <string>

#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "core/time/ZelvaneSysTime.h"
#include "ftp/engine/FtpTexts.h"
#include "ftp/listing/FtpListing.h"
#include "ftp/listing/ListingParsers.h"
#include "ftp/listing/ListingXml.h"
#include "support/Mutations.h"

namespace {

// The result serves as "now" for listings that lack a year or a date. Noon keeps it twelve hours
// away from both ends of the day, so a listed clock of the same or the next day is easy to place
// before or after it.
int64_t localNoon(int year, int month, int day) {
    ZelvaneSysTime t;
    t.m_year = year, t.m_month = month, t.m_day = day, t.m_hour = 12, t.m_local = true;
    return t.toUnixTime_gmt64();
}

// A line an entry: name|kind|size|time|permissions|owner|group, without the empty fields at its end.
std::string describe(const FtpListing& listing) {
    // Builds one text for the whole listing, so that a single comparison covers names, order,
    // number of entries and all columns.
    std::string all;
    for (int i = 0; i < listing.size(); ++i) {
        const FtpEntry& e = *listing.entry(i);
        ZelvaneSysTime t;
        e.lastModified.toSystemTime_gmt(t);
        // A time without a known zone goes back to local time, so the expected text shows the
        // clock just as the listing has it, wherever the test runs. Others stay in GMT, as with
        // the "modify" fact of MLSD.
        if (e.lastModified.m_unknownZone) t.toLocalSysTime();
        char time[60] = "";
        snprintf(time, sizeof time, "%04d-%02d-%02d %02d:%02d:%02d", t.m_year, t.m_month, t.m_day, t.m_hour, t.m_minute,
                 t.m_second);
        // Ends the text where the knowledge ends: 0 leaves nothing, 10 the date, 16 also hours and
        // minutes, 19 the seconds, too. "2024-03-16 14:05:00" cut at 16 is "2024-03-16 14:05", so
        // a precision that is claimed wrongly shows up as a difference.
        time[!e.hasTime ? 0 : !e.lastModified.m_timeOfDayKnown ? 10 : !e.lastModified.m_secondsKnown ? 16 : 19] = 0;
        // The order of the questions matters: an entry that is marked as both directory and link
        // shows as "d". The "?" is for lists of bare names, where nothing tells a file from a
        // directory.
        all += listing.name(i) +
               std::string(e.isDirectory ? "|d|"
                           : e.isSymlink ? "|l|"
                           : e.typeKnown ? "|f|"
                                         : "|?|") +
               std::to_string(e.size) + "|" + time;
        for (auto field : {FtpListing::kPermissions, FtpListing::kOwner, FtpListing::kGroup})
            all += std::string("|") + listing.text(i, field);
        // Empty fields at the end go, but not those in front of a filled one: a link without
        // permissions keeps the gap, as in "2019-05-01||ann|staff". The search can't run into the
        // line before, because the kind in this line is a letter or "?".
        all.erase(all.find_last_not_of('|') + 1) += "\n";
    }
    return all;
}

// The format number chooses between three entry points, but it isn't handed on. For anything but
// MLSD and NLST, populateDirEntries() has to find the format from the text alone. Only this path
// uses "now"; entries that have no date at all get it as their time, as formats 15 and 16 show.
bool parse(int format, const std::string& text, FtpListing& listing, int64_t now = localNoon(2024, 3, 15)) {
    LogNull log;
    if (format == FtpListing::kMlsd) return parseMlsdEntries(text.c_str(), listing, log);
    if (format == FtpListing::kNlst) return parseNlstEntries(text.c_str(), {}, listing, log);
    return populateDirEntries(text.c_str(), {"*", false, now}, listing, log);
}

// With "now" at noon on 15 March 2024, a date without a year goes to 2024 if it is no later than
// the next day: "Mar 16 14:05" is 2024, "Mar 17 09:00" is 2023. That holds for formats 0 and 2.
// Formats 5 and 9 keep the current year, so "Dec 24 18:30" is 2024 there. Lines that fit no entry,
// such as totals, error messages or a month 13, are left out without making the parser fail.
const struct Sample {
    // What the listing must report as its format afterwards. Several samples may share a number;
    // each is parsed alone, since the columns of one line can influence how its neighbours are
    // read.
    int format;
    // The expected entries have the form that describe() writes. Sizes may be derived: in format 3
    // the blocks count 512 bytes, so "2/3" gives 3 * 512 = 1536. A size that overflowed 32 bits
    // gets 4294967296 added, so -2 becomes 4294967294, while -1 stays for unknown and -5000000000
    // ends as 0. Day 0 is the day before the first, hence 1899-12-31 for "Jan 00 1900".
    const char *text, *entries;
} kSamples[] = {
    {0,
     "total 123456789\r\n"
     "-rw-r--r--+ 1 ann staff 5000000000 Mar 16 14:05 a b.txt\r\n"
     "drwxr-xr-x  2 ann 4096 Mar 17 09:00 no group\r\n"
     "lrwxrwxrwx  1 ann staff 3 MAI  1  2019 link -> a\r\n"
     "drwxr-xr-x folder 0 Okt 2 2020 has three words\r\n",
     "a b.txt|f|5000000000|2024-03-16 14:05|-rw-r--r--|ann|staff\nno group|d|4096|2023-03-17 09:00|drwxr-xr-x|ann\n"
     "link|l|3|2019-05-01||ann|staff\nhas three words|d|0|2020-10-02|drwxr-xr-x\n"},
    {0, "drwxr-xr-x. 2 512 Jan 1 2020 .\n-rw-r--r--. 1 7 Jun 2 2020 two words\n",
     ".|d|512|2020-01-01|drwxr-xr-x\ntwo words|f|7|2020-06-02|-rw-r--r--\n"},
    {0,
     "drwx------ 4 maxm Domain Users 512 Oct 2 10:59 .metadata\r\n"
     "drwxr-xr-x   2 john smith     group         4096 Mar  2 15:13   two in front, one behind \r\n"
     "-rw-r--r-- 1 ann 12 2019 Aug 8 2020 a Mar 1 2020 b\r\n"
     "drwxr-xr-x 1 usernameftp 512 Jan 29 2020 prog\r\n"
     "lrwxrwxrwx 1 ann staff 3 Mar 1 2020 a->b -> c\r\n"
     "crw------- 1 root sys 0, 27 Jan 22 2001 kmem\r\n"
     "-rw-r--r-- 7 Jun 2 2020 no links\r\n"
     "-rw-r--r-- 1 ftp  group with  spaces   83853 Jan 22  2001 z\r\n",
     ".metadata|d|512|2023-10-02 10:59|drwx------|maxm|Domain Users\n"
     "  two in front, one behind |d|4096|2024-03-02 15:13|drwxr-xr-x|john smith|group\n"
     "a Mar 1 2020 b|f|2019|2020-08-08|-rw-r--r--|ann|12\nprog|d|512|2020-01-29|drwxr-xr-x|usernameftp\n"
     "a->b|l|3|2020-03-01||ann|staff\nkmem|f|0|2001-01-22||root|sys\nno links|f|7|2020-06-02|-rw-r--r--\n"
     "z|f|83853|2001-01-22|-rw-r--r--|ftp|group with  spaces\n"},
    {0,
     "-rw-r--r-- 1 a b 5 2019-03-20 14:05 long iso\n-rw-r--r-- 1 a b 5 2019-03-20 14:05:09.123456789 +0100 full iso\n"
     "-rw-r--r-- 1 a b 5 03-16 14:05 iso\n"
     "-rw-r--r-- 1 a b 5 20.03.2019 14:05 dots\n-rw-r--r-- 1 a b 5 8 Aug 2019 day first\n"
     "-rw-r--r-- 1 a b 5 3月  2 15:13 ja\n-rw-r--r-- 1 a b 5 11\xB7\xEE 20\xC6\xFC 2003\xC7\xAF euc\n"
     "-rw-r--r-- 1 a b 5 d\xE9\x63. 24 2019 fr\n-rw-r--r-- 1 a b 5 août 24 2019 fr\n"
     "-rw-r--r-- 1 a b 5 juil. 24 2019 fr\n-rw-r--r-- 1 a b 5 Ago 24 2019 es\n-rw-r--r-- 1 a b 5 xyz 24 2019 other\n",
     "long iso|f|5|2019-03-20 14:05|-rw-r--r--|a|b\nfull iso|f|5|2019-03-20 14:05|-rw-r--r--|a|b\n"
     "iso|f|5|2024-03-16 14:05|-rw-r--r--|a|b\n"
     "dots|f|5|2019-03-20 14:05|-rw-r--r--|a|b\nday first|f|5|2019-08-08|-rw-r--r--|a|b\n"
     "ja|f|5|2024-03-02 15:13|-rw-r--r--|a|b\neuc|f|5|2003-11-20|-rw-r--r--|a|b\n"
     "fr|f|5|2019-12-24|-rw-r--r--|a|b\nfr|f|5|2019-08-24|-rw-r--r--|a|b\n"
     "fr|f|5|2019-07-24|-rw-r--r--|a|b\nes|f|5|2019-08-24|-rw-r--r--|a|b\nother|f|5|2019-01-24|-rw-r--r--|a|b\n"},
    // The name has a date, too.
    {0,
     "-rw-r--r-- 1 a b 5 xyz 24 2019 2024-01-02 report.pdf\ndrwxr-xr-x 2 a b 5 xyz 24 14:05 2024-01-02\n"
     "-rw-r--r-- 1 a 12 2019 xyz 24 2020 Mar 1 2021 x\n",
     "2024-01-02 report.pdf|f|5|2019-01-24|-rw-r--r--|a|b\n2024-01-02|d|5|2024-01-24 14:05|drwxr-xr-x|a|b\n"
     "Mar 1 2021 x|f|2019|2020-01-24|-rw-r--r--|a|12\n"},
    // What "ls" writes in German, Finnish, Hungarian, Italian and Korean
    {0,
     "-rw-r--r-- 1 a b 5  2. Jan 2023  a\n-rw-r--r-- 1 a b 5 16. M\xC3\xA4r 14:05 b\ndrwxr-xr-x 2 a b 5 20. Dez 2022  "
     "c d\n",
     "a|f|5|2023-01-02|-rw-r--r--|a|b\nb|f|5|2024-03-16 14:05|-rw-r--r--|a|b\nc d|d|5|2022-12-20|drwxr-xr-x|a|b\n"},
    {0,
     "-rw-r--r-- 1 a b 5  2. 1.  2023 a\n-rw-r--r-- 1 1000 1000 5 20.12.  2022 b\n-rw-r--r-- 1 a b 5  2. 3. 14:05 c\n",
     "a|f|5|2023-01-02|-rw-r--r--|a|b\nb|f|5|2022-12-20|-rw-r--r--|1000|1000\nc|f|5|2024-03-02 14:05|-rw-r--r--|a|b\n"},
    {0,
     "-rw-r--r-- 1 a b 5 2023 jan  2 a\n-rw-r--r-- 1 1000 1000 2019 febr  2 14.05 b\n-rw-r--r-- 1 a b 5  2 gen 14.05 "
     "c\n"
     "-rw-r--r-- 1 a b 5 2023\xEB\x85\x84  1\xEC\x9B\x94  2\xEC\x9D\xBC d\n",
     "a|f|5|2023-01-02|-rw-r--r--|a|b\nb|f|2019|2024-02-02 14:05|-rw-r--r--|1000|1000\n"
     "c|f|5|2024-01-02 14:05|-rw-r--r--|a|b\nd|f|5|2023-01-02|-rw-r--r--|a|b\n"},
    {0, "-rw-r--r-- 1 a b 5 2023 jún    2 a\n-rw-r--r-- 1 a b 5 2023 j\xE4n 2 b\n-rw-r--r-- 1 a b 5 2023 máj 2 c\n",
     "a|f|5|2023-06-02|-rw-r--r--|a|b\nb|f|5|2023-01-02|-rw-r--r--|a|b\nc|f|5|2023-05-02|-rw-r--r--|a|b\n"},
    // In Chinese and Czech, no blank stands between day and month.
    {0,
     "-rw-r--r-- 1 a b 5 2023年12月20日 2024-01-02 a\n-rw-r--r-- 1 a b 5 2023年 1月 2日 b\n"
     "-rw-r--r-- 1 a b 5 12月20日 14:05 c\n-rw-r--r-- 1 a b 5  2.\u00A0led  2023 2024-01-02 d\n",
     "2024-01-02 a|f|5|2023-12-20|-rw-r--r--|a|b\nb|f|5|2023-01-02|-rw-r--r--|a|b\n"
     "c|f|5|2023-12-20 14:05|-rw-r--r--|a|b\n2024-01-02 d|f|5|2023-01-02|-rw-r--r--|a|b\n"},
    // A number in front of month and day may be a group or the size, unless it has a mark.
    {0,
     "-rw-r--r-- 1 1000 1000 12 Dec 28 10:59 a\n-rw-r--r-- 1 1000 2024 interns 12 Dec 28  2019 b\n"
     "-rw-r--r-- 1 1000 users 12 2023\xEB\x85\x84 12\xEC\x9B\x94 28\xEC\x9D\xBC 2019 c\n"
     "-rw-r--r-- 1 a b 5 2023 dec 28 2024-01-02 d\n-rw-r--r-- 1 a b 5 2023  abe 28 2024-01-02 e\n",
     "a|f|12|2023-12-28 10:59|-rw-r--r--|1000|1000\nb|f|12|2019-12-28|-rw-r--r--|1000|2024 interns\n"
     "2019 c|f|12|2023-12-28|-rw-r--r--|1000|users\n2024-01-02 d|f|5|2023-12-28|-rw-r--r--|a|b\n"
     "2024-01-02 e|f|5|2023-12-28|-rw-r--r--|a|b\n"},
    // Only what is behind every year is no part of the names, and not if the year is filled up in front.
    {0, "-rw-r--r-- 1 a b 5 2001-03-20  a\n-rw-r--r-- 1 a b 5 03-16 14:05  b\n",
     "a|f|5|2001-03-20|-rw-r--r--|a|b\n b|f|5|2024-03-16 14:05|-rw-r--r--|a|b\n"},
    {0, "-rw-r--r-- 1 a b 5 Mar  1  2001  a\n-rw-r--r-- 1 a b 5 Mar  1  2001 b\n",
     " a|f|5|2001-03-01|-rw-r--r--|a|b\nb|f|5|2001-03-01|-rw-r--r--|a|b\n"},
    {0, "-rw-r--r-- 1 a b 5 Mar  1  2001  a\n", " a|f|5|2001-03-01|-rw-r--r--|a|b\n"},
    // Sizes that overflowed, and dates that are none. Elsewhere the columns don't tell.
    {0,
     "-rw-r--r-- 1 a b -2147483648 Mar 16 14:05 a b\n-rw-r--r-- 1 a b -2 Mar 20 2019 2024-01-02 c\n"
     "-rw-r--r-- 1 a b -1 Mar 20 2019 unknown\n-rw-r--r-- 1 a b -5000000000 Mar 20 2019 huge\n",
     "a b|f|2147483648|2024-03-16 14:05|-rw-r--r--|a|b\n2024-01-02 c|f|4294967294|2019-03-20|-rw-r--r--|a|b\n"
     "unknown|f|-1|2019-03-20|-rw-r--r--|a|b\nhuge|f|0|2019-03-20|-rw-r--r--|a|b\n"},
    {0,
     "-rw-r--r--+ 1 a b 5 Jan 00 1900 2024-01-02 c\ndrwxr-xr-x 2 a b 5 Jan 1 0000 d\n"
     "-rw-r--r-- 1 a b 5 Mar 20, 2019 e\n-rw-r--r-- 1 1000 1000 5 Jan 00 1900 ids\n"
     "ls: cannot access -5 Jan 00 1900 f\n-rw-r--r-- 1 a b 5 Jan 00 1900\n"
     "-rw-r--r-- 1 a b 5 Foo 00 1900 g\n-rw-r--r-- 1 a b c 5 Jan 00 1900 h\n-????????? ? ? ? ? ? i\n",
     "2024-01-02 c|f|5|1899-12-31|-rw-r--r--|a|b\nd|d|5|0000-01-01|drwxr-xr-x|a|b\n"
     "e|f|5|2019-03-20|-rw-r--r--|a|b\nids|f|5|1899-12-31|-rw-r--r--|1000|1000\n"},
    {0, "No such file or directory\r\n", ""},
    {1, "", ""},
    {1,
     "01-05-24  12:15AM  <DIR>  a dir\r\n12-31-1998  01:15PM  42 b\r\n02-03-75  12:00PM 1 c\r\n13-01-20  01:00AM 1 "
     "d\r\n",
     "a dir|d|0|2024-01-05 00:15\nb|f|42|1998-12-31 13:15\nc|f|1|1975-02-03 12:00\n"},
    {2, "d [RWCEAFMS] ann 512 Apr 01 10:00 sub\r\n- [R----F--] bob 12 Jan 02 2001 a b\r\n",
     "sub|d|512|2023-04-01 10:00|RWCEAFMS|ann\na b|f|12|2001-01-02|R----F--|bob\n"},
    {3,
     "Directory DISK:[A]\r\n\r\nA_LONG_NAME.TXT;1\r\n   2/3  5-MAR-2021 14:05:09 [G,O] (RWED,RE,,)\r\n"
     "SECRET.TXT;1 No privilege for attempted operation\r\nSUB.DIR;1 7 15-DEC-1999 01:02 [O] (RWE,,,)\r\nTotal of 3 "
     "files\r\n",
     "A_LONG_NAME.TXT;1|f|1536|2021-03-05 14:05:09|(RWED,RE,,)|[G,O]\nSUB.DIR;1|d|3584|1999-12-15 "
     "01:02|(RWE,,,)|[O]\n"},
    {4, "-C--E-----FTP B BOX 18128 41 Feb 12 13:56 my  batch\r\nTotal number of batches listed: 1\r\n",
     "my batch.18128|f|41|2024-02-12 13:56|-C--E-----|18128\n"},
    {5, "Control # St Type Sender ID Size Date Name\r\n0012 N X12 ACME 900 1115/1405 order\r\n",
     "order.0012|f|900|2024-11-15 14:05||ACME\n"},
    {6, "QSYS 77 06/30/21 14:05:09 *STMF my  file\r\nQSYS 8 30.06.75 01:02:03 *LIB lib/\r\nANN *MEM F.FILE/M.MBR\r\n",
     "my file|f|77|2021-06-30 14:05:09||QSYS\nlib|d|8|1975-06-30 01:02:03||QSYS\nF.FILE/M.MBR|f|0|2024-03-15||ANN\n"},
    {7, "Filename (MSGKEY) Sender Class Size Date Time\r\nK1 ACME EDI x 55 991231 235958\r\n250 a b c d e f\r\n",
     "K1|f|55|1999-12-31 23:59:58||ACME|EDI\n"},
    {8,
     "Volume Unit Referred Ext Used Recfm Lrecl BlkSz Dsorg Dsname\r\nV1 3390 2021/06/30 1 15 FB 80 27920 PS A.B\r\n"
     "Migrated  OLD.SET\r\na b c d e f g\r\n",
     "A.B|f|27920|2021-06-30\nOLD.SET|f|0|2024-03-15\n"},
    {9, "-ARTE----- 1 ann 300 0 Dec 24 18:30 gift\r\n226 Transfer complete\r\n",
     "gift|f|300|2024-12-24 18:30|-ARTE-----|ann\n"},
    {10,
     "  size  date  time  name\r\n12 Jun-30-2021 14:05:09 a\r\n13 Jun-30-2021 14:05:09 a\r\n14 Jul-01-2021 00:00:01 "
     "A\r\n",
     "a|f|12|2021-06-30 14:05:09\nA|f|14|2021-07-01 00:00:01\n"},
    {12, "BOX #1 CT=1 BID=FIRST\r\nBOX #2 CT=20 BID=ORDER.210630140509 x\r\n",
     "ORDER.210630140509|f|0|2021-06-30 14:05:09\n"},
    {13, "ANN X 99 05.03 2021 14.05.09 doc\r\n", "doc|f|99|2021-03-05 14:05:09||ANN\n"},
    {14, "File Code EOF Last Modification Owner RWEP\r\nAB 101 16 30-Jun-51 14:05:09 255,255 \"NUNU\"\r\n",
     "AB|f|0|1951-06-30 14:05:09\n"},
    {14, "Sender      ILOG\r\nTHE SHOP    0001 0002 30JUN21-14:05 note\r\nshort\r\n",
     "note|f|0|2021-06-30 14:05:00||THE SHOP\n"},
    {15, "inbox/a-long-name\r\n\r\nb\r\n", "inbox/a-long-name|?|0|2024-03-15 12:00:00\nb|?|0|2024-03-15 12:00:00\n"},
    {16, "Type  Name\r\ndir   the folder\r\nfile  a\r\n",
     "the folder|d|0|2024-03-15 12:00:00\na|f|0|2024-03-15 12:00:00\n"},
    {FtpListing::kMlsd,
     "type=cdir;modify=20200101000000; .\r\nPerm=adfr;TYPE=File;size=9;modify=20210630140509.123;UNIX.owner=5;  a \r\n"
     "type=dir;size=4096;modify=20200101000000; d\r\ntype=OS.unix=slink:/x;size=2; l\r\ntype=file; "
     "bare\r\ntype=OS.x=y; z\r\n",
     " a |f|9|2021-06-30 14:05:09|adfr|5\nd|d|0|2020-01-01 00:00:00\nl|l|2\nbare|f|0\n"},
    {FtpListing::kNlst, "a\r\n\r\nlast", "a|?|0\nlast|?|0\n"},
};

TEST(FtpListing, ReadsEveryFormat) {
    for (const Sample& sample : kSamples) {
        // A new listing for each sample, so that neither entries nor the format found are left
        // from the one before.
        FtpListing listing;
        EXPECT_TRUE(parse(sample.format, sample.text, listing));
        // The only check that the format was recognised and not merely that some parser coped with
        // the text.
        EXPECT_EQ(listing.m_format, sample.format) << sample.text;
        EXPECT_EQ(describe(listing), sample.entries);
    }
}

TEST(FtpListing, AServerMayBeInTheNewYearAlready) {
    FtpListing listing;
    // "Now" is noon on 31 December 2023. 00:30 on January 1 is twelve and a half hours ahead and
    // thus belongs to 2024; 00:30 on January 2 is beyond the next day and must be almost a year
    // old, so it gets 2023.
    parse(0, "-rw-r--r-- 1 a b 1 Jan 1 00:30 new\n-rw-r--r-- 1 a b 1 Jan 2 00:30 old\n", listing,
          localNoon(2023, 12, 31));
    EXPECT_EQ(describe(listing), "new|f|1|2024-01-01 00:30|-rw-r--r--|a|b\nold|f|1|2023-01-02 00:30|-rw-r--r--|a|b\n");
}

TEST(FtpListing, FindsNamesAndEscapesThem) {
    FtpListing listing;
    // The names differ only in case, one is a directory, and the last has characters that XML
    // can't hold as they are. Their indexes are 0 to 3 in this order.
    parse(FtpListing::kMlsd, "type=file; ABC\ntype=file; abc\ntype=dir; D\ntype=file; <&\x01\n", listing);
    EXPECT_EQ(listing.dirHashLookup("ABC"), 0);
    // An exact match goes first, which is why "ABC" gives 0. Without one, case is ignored, and of
    // the two candidates the later one is found.
    EXPECT_EQ(listing.dirHashLookup("Abc"), 1);
    EXPECT_EQ(listing.dirHashLookup("d"), 2);
    EXPECT_EQ(listing.findFilenameUtf8("Abc"), -1);
    // "D" is listed in just this spelling, but as a directory, and this lookup finds files only.
    // "Abc" fails above because here case counts.
    EXPECT_EQ(listing.findFilenameUtf8("D"), -1);
    StringBuffer xml;
    appendNlstXml(listing, xml);
    // XML 1.0 has no way to write the character 1, not even escaped, so U+FFFD (the bytes EF BF
    // BD) takes its place. The other two become entities.
    EXPECT_TRUE(xml.endsWith("<e>&lt;&amp;\xEF\xBF\xBD</e>\r\n</nlst>\r\n")) << xml.getString();
}

TEST(FtpListing, SurvivesMutations) {
    Mutations damaged(12000, " \n;:-/.9\")[\xFF");
    while (damaged.next()) {
        const Sample& sample = damaged.anyOf(kSamples);
        // Kept in a variable of its own, so that a failure below can print the very text that
        // caused it.
        const std::string text = damaged.copyOf(sample.text);
        FtpListing listing;
        // However damaged, a text still counts as parsed; lines that make no sense just yield no
        // entry.
        ASSERT_TRUE(parse(sample.format, text, listing));
        // What callers may rely on for any input: no entry without a name, and no size below -1,
        // which means unknown.
        for (int i = 0; i < listing.size(); ++i) ASSERT_TRUE(*listing.name(i) && listing.entry(i)->size >= -1) << text;
    }
}

TEST(FtpReplies, PassiveAddresses) {
    // The last two numbers are the port's high and low byte: 19 * 256 + 137 = 5001. A number above
    // 255, port 0 or a missing sixth number makes the reply invalid. The extended reply has only a
    // port, so its address stays empty here. Its separator may be any character, but it must also
    // stand behind the port, and 65535 is the highest.
    const std::pair<const char*, const char*> cases[] = {
        {"227 Entering Passive Mode (192,168,1,10,19,137).", "192.168.1.10:5001"},
        {"227 Entering Passive Mode 10,0,0,5,4,1", "10.0.0.5:1025"},
        {"227 =10,0,0,5, 4,1", "10.0.0.5:1025"},
        {"227 (10,0,0,5,256,1)", ""},
        {"227 (10,0,0,5,0,0)", ""},
        {"227 (10,0,0,5,4", ""},
        {"229 Extended (|||6446|)", ":6446"},
        {"229 Extended (!2!::1!65535!)", ":65535"},
        {"229 Extended (|||65536|)", ""},
        {"229 Extended (|||6446|", ""},
        {"229 Extended (|abcde)", ""},
    };
    for (const auto& [reply, expected] : cases) {
        LogNull log;
        StringBuffer address;
        int port = 0;
        // The third digit, 7 or 9, picks the parser.
        const bool ok = reply[2] == '7' ? parsePasvReply(reply, address, port, log) : parseEpsvReply(reply, port, log);
        // On failure the outputs are ignored, so a parser may have filled in part of them before
        // it gave up.
        EXPECT_EQ(ok ? address.getString() + (":" + std::to_string(port)) : "", expected) << reply;
    }
}

TEST(FtpReplies, CurrentDirectory) {
    // The path stands in quotes, and a quote within it is doubled. Some servers don't double them,
    // so single ones inside are accepted where the text behind shows that the path goes on. What
    // follows the closing quote isn't part of the path, even if it has quotes, too. Without a
    // closing quote there is no path.
    const std::pair<const char*, const char*> cases[] = {
        {"257 \"/a\" is it, \"b\"", "/a"},
        {"257 \"/a \"\"b\"\"\" is it", "/a \"b\""},
        {"257 \"/a \"b\"\" is it", "/a \"b\""},
        {"257 \"/a \"b\" c\"", "/a \"b\" c"},
        {"257 \"/a", "(none)"},
        {"257 /a", "(none)"},
    };
    for (const auto& [reply, expected] : cases) {
        StringBuffer path;
        EXPECT_STREQ(parsePwdReply(reply, path) ? path.getString() : "(none)", expected) << reply;
    }
}

TEST(FtpReplies, AnnouncedSizes) {
    const struct {
        // The name that was asked for goes in as well, since it may itself contain something like
        // "(0 bytes)" or "(2)". That must not pass for the size; only what the server adds to the
        // name counts.
        const char *reply, *path;
        // -1 where the reply announces no size that can be used.
        int64_t bytes;
        // False where the number was rounded: "33.5 kbytes" gives 33500, taking a thousand bytes
        // for one kbyte, and the real size may be a little different.
        bool isExact;
    } cases[] = {
        {"150 Opening for big.iso (2147483648 bytes).", "big.iso", 2147483648, true},
        {"150 Opening (1024 Bytes)", "a", 1024, true},
        {"150 Opening for a (0 bytes).txt (13 bytes)", "a (0 bytes).txt", 13, true},
        {"150 Opening for a (0 bytes)", "dir/a (0 bytes)", -1, false},
        {"150 Opening for copy (2)", "copy (2)", -1, false},
        {"150 Opening (unknown bytes)", "a", -1, true},
        {"150 33.5 kbytes to download", "a", 33500, false},
        {"150 Sending (file.txt)", "a", -1, false},
        {"150 Sending (77)", "a", 77, true},
        {"150 Opening data connection for A.TXT;1 (512 bytes)", "a.txt", -1, false},
    };
    for (const auto& c : cases) {
        const AnnouncedSize size = parseIntermediateRetrReply(c.reply, c.path);
        EXPECT_EQ(size.bytes, c.bytes) << c.reply;
        // Without a size it means nothing whether it is exact, so the flag is compared only where
        // bytes were found.
        EXPECT_TRUE(size.bytes < 0 || size.isExact == c.isExact) << c.reply;
    }
}

}  // namespace
