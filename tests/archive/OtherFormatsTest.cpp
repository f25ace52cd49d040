/*
 * Makes one small text file in six formats with the system's own tools and gives the results to
 * readers of other formats, along with cut, empty and HTML files. Each of them must be refused,
 * and the last cause in the reader's error text must name the real format or the damage. The
 * readers are shared by the cases, so the text is fetched right after each call.
 */
#include <gtest/gtest.h>

#include <functional>

#include "archive/ClsUnixCompress.h"
#include "archive/tar/ClsTar.h"
#include "archive/zip/ClsZip.h"
#include "codec/ClsBz2.h"
#include "codec/gzip/ClsGzip.h"
#include "support/Command.h"
#include "support/TempDir.h"

// Who opens a file of another format, or what is left of one, is told what it is.
TEST(OtherFormats, PeersFilesAreNamedWhenTheyAreRefused) {
    const TempDir temp;
    // The options -k and -c leave a in place for the tools that follow. As a has 48888 bytes,
    // cut.tar ends amid its data, with 9999 - 512 = 9487 of them. A ZIP archive has its directory
    // at the end, so the first 999 bytes lack it.
    ASSERT_EQ(
        runCommand("cd " + temp.dir() +
                   " && seq 9999 >a && gzip -k a && bzip2 -k a && compress -c a >a.Z && xz -k a && tar cf a.tar a"
                   " && bsdtar --format zip -cf a.zip a && head -c 999 a.zip >cut.zip && head -c 9999 a.tar >cut.tar"
                   " && printf '\\r\\n<!DOCTYPE html><p>Not found' >page && : >empty"),
        0);
    const XString out(temp.path("out").c_str()), file(temp.path("file").c_str());
    ClsZip* const zip = ClsZip::createNewCls();
    ClsTar* const tar = ClsTar::createNewCls();
    ClsGzip* const gzip = ClsGzip::createNewCls();
    ClsBz2* const bzip2 = ClsBz2::createNewCls();
    ClsUnixCompress* const z = ClsUnixCompress::createNewCls();
    tar->put_UntarFromDir(out);
    using Open = std::function<bool(const XString&)>;
    // Untar returns a count, where 0 is a success too and a negative number a failure; the
    // comparison makes it a bool like the others.
    const Open openZip = [&](const XString&path) { return zip->OpenZip(path, nullptr); },
               untar = [&](const XString&path) { return tar->Untar(path, nullptr) >= 0; },
               untarGz = [&](const XString&path) { return tar->UntarGz(path, nullptr); },
               gunzip = [&](const XString&path) { return gzip->UncompressFile(path, file, nullptr); },
               bunzip = [&](const XString&path) { return bzip2->UncompressFile(path, file, nullptr); },
               untarZ = [&](const XString&path) { return z->UnTarZ(path, out, false, nullptr); };
    const struct {
        ClsBase* object;
        const Open& open;
        const char *file, *logged;
    } cases[] = {{zip, openZip, "a.gz", "a gzip file"},
                 {zip, openZip, "a.tar", "a TAR archive"},
                 {zip, openZip, "page", "an HTML page"},
                 {zip, openZip, "empty", "There are no data."},
                 {zip, openZip, "cut.zip", "The end of the archive is missing."},
                 {tar, untar, "a.xz", "an xz file"},
                 {tar, untar, "cut.tar", "Unexpected end of archive file."},
                 {tar, untarGz, "a.bz2", "a bzip2 file"},
                 {gzip, gunzip, "a.Z", "a Unix-compress file"},
                 {gzip, gunzip, "page", "an HTML page"},
                 {bzip2, bunzip, "a.zip", "a ZIP archive"},
                 {z, untarZ, "a.gz", "a gzip file"}};
    for (const auto& c : cases) {
        // EXPECT and not ASSERT, as a return from here would pass over the deleteSelf calls below.
        EXPECT_FALSE(c.open(XString(temp.path(c.file).c_str()))) << c.file;
        XString log;
        c.object->get_LastErrorText(log);
        // Without a cause rfind gives npos, for which substr would throw. The smaller number is
        // then the length of the text, so cause is empty and the check below fails with the whole
        // text shown.
        const std::string text = log.getUtf8(), cause = text.substr(std::min(text.rfind("cause: "), text.size()));
        EXPECT_NE(cause.find(c.logged), cause.npos) << c.file << '\n' << text;
    }
    for (ClsBase* object : {static_cast<ClsBase*>(zip), static_cast<ClsBase*>(tar), static_cast<ClsBase*>(gzip),
                            static_cast<ClsBase*>(bzip2), static_cast<ClsBase*>(z)})
        object->deleteSelf();
}
