/*
 * Loads, edits and saves XMP packets in made-up TIFF and JPEG files through ClsXmp. makeTiff()
 * builds a file with or without packets, saved() returns the result as a string, and TiffReading
 * turns both the saved file and a freshly made one into text, so pictures, tags and page order are
 * compared but not offsets. Other tests feed in files with false counts and offsets, with very
 * many parts or with damage, and check for a refusal, a short log or a bounded result.
 */
#include <gtest/gtest.h>

#include "support/Mutations.h"
#include "xml/XmlObjects.h"
#include "xml/xmp/Images.h"

namespace {

enum Type { kByte = 1, kAscii = 2, kShort = 3, kLong = 4 };

// Two pages, the first in strips and with Exif, GPS and interoperability directories, the second in tiles, one of them
// left out. Tables are of either type, inside entries and outside.
std::string makeTiff(bool littleEndian, bool shortTables, const std::string& xmp1, const std::string& xmp2) {
    TiffMaker tiff(littleEndian);
    const unsigned int type = shortTables ? kShort : kLong;
    tiff.put("\1");  // odd offsets

    uint32_t interop = tiff.directory({tiff.text(1, "R98")});
    uint32_t exif = tiff.directory({tiff.text(36864, "0230 and more"), tiff.field(40965, kLong, {interop})});
    uint32_t gps = tiff.directory({tiff.text(1, "N"), tiff.text(2, "24 bytes of coordinates.")});
    uint32_t strip1 = tiff.put("first"), strip2 = tiff.put("second");
    uint32_t tile1 = tiff.put("tile1"), tile2 = tiff.put("tile2!");

    std::vector<TiffMaker::Field> page2 = {tiff.field(256, kShort, {7}), tiff.field(324, type, {tile1, 0, tile2}),
                                           tiff.field(325, type, {5, 0, 6})};
    if (!xmp2.empty()) page2.push_back(tiff.text(700, xmp2));
    uint32_t second = tiff.directory(page2);
    // As shorts the two strip offsets take four bytes and stay in the entry, as longs they take
    // eight and go outside. The three tile offsets need six or twelve and are outside either way.
    // The packet is pushed between 279 and 34665, so the tags ascend.
    std::vector<TiffMaker::Field> page1 = {tiff.field(256, kShort, {7, 8}), tiff.text(270, "a description"),
                                           tiff.field(273, type, {strip1, strip2}), tiff.field(279, type, {5, 6})};
    if (!xmp1.empty()) page1.push_back(tiff.text(700, xmp1));
    page1.push_back(tiff.field(34665, kLong, {exif}));
    page1.push_back(tiff.field(34853, kLong, {gps}));
    return tiff.finish(tiff.directory(page1, second));
}

std::string saved(ClsXmp& xmp) {
    Image out;
    return xmp.SaveToBuffer(out) ? out.bytes() : "(failed)";
}

TEST(XmpTiff, KeepsAllButItsPackets) {
    for (int i = 0; i < 4; ++i) {
        const bool littleEndian = i & 1, shortTables = i & 2;
        auto expected = [=](const std::string& xmp1, const std::string& xmp2) {
            return TiffReading(makeTiff(littleEndian, shortTables, xmp1, xmp2)).all();
        };
        const std::string original = makeTiff(littleEndian, shortTables, packet("one"), packet("two"));
        ClsXmp xmp;
        ASSERT_TRUE(xmp.LoadFromBuffer(Image(original), X("jpg")));
        ASSERT_EQ(xmp.get_NumEmbedded(), 2);
        const std::string same = saved(xmp);
        EXPECT_EQ(TiffReading(same).all(), expected(packet("one"), packet("two")));
        EXPECT_TRUE(same.substr(0, 2) == original.substr(0, 2) && saved(xmp) == same);

        XmlHandle two(xmp.GetEmbedded(1));
        // The handle is taken while the packet has index 1, and the title set through it must show
        // up in the saved file. Removing packet 0 must leave the other one on page two.
        EXPECT_TRUE(xmp.AddSimpleStr(*two, X("dc:title"), X("a longer title")) && xmp.RemoveEmbedded(0));
        for (int time = 0; time < 2; ++time) {
            EXPECT_EQ(TiffReading(saved(xmp)).all(), expected("", packet("a longer title")));
        }
        // A new one doesn't change which page the others are on, also when it is saved again.
        EXPECT_TRUE(xmp.Append(*XmlHandle(xmp.NewXmp())));
        const std::string once = saved(xmp);
        // Page one has no packet left, so the first 700 has to stand on page two. A new packet put
        // on page one would move it forward.
        EXPECT_EQ(TiffReading(once).all().find("700:"), expected("", packet("a longer title")).find("700:"));
        EXPECT_TRUE(saved(xmp) == once);
        // The place of a removed packet is free for a new one.
        ClsXmp other;
        ASSERT_TRUE(other.LoadFromBuffer(Image(original), X("")));
        EXPECT_TRUE(other.RemoveAllEmbedded() && other.Append(*two));
        const std::string replaced = TiffReading(saved(other)).all();
        EXPECT_EQ(replaced.find("700:"), expected(packet("one"), "").find("700:"));
        EXPECT_EQ(replaced.find("700:"), replaced.rfind("700:"));
    }
}

TEST(XmpTiff, PutsNewPacketsOnTheLastPage) {
    ClsXmp xmp;
    ASSERT_TRUE(xmp.LoadFromBuffer(Image(makeTiff(true, false, "", "")), X("tif")));
    XmlHandle xml(xmp.NewXmp());
    EXPECT_TRUE(xmp.Append(*xml));
    const std::string all = TiffReading(saved(xmp)).all();
    const std::string before = TiffReading(makeTiff(true, false, "", "")).all();
    // The text ends with a newline for the last page. Everything before it must stay, and the new
    // entry begins exactly where it stood.
    EXPECT_EQ(all.substr(0, before.size() - 1), before.substr(0, before.size() - 1));
    EXPECT_EQ(all.find("700:<?xpacket"), before.size() - 1);
}

// Files that lead astray, and those whose data can't be moved.
TEST(XmpTiff, RefusesWhatItCannotKeep) {
    // Unless a value needs more than four bytes, nothing is put before these directories, so they
    // begin at offset 8, right behind the header. That is why a next offset or an Exif offset of 8
    // leads a directory to itself.
    static const struct {
        const char* name;
        bool loads;
        const char* reason;  // in the log of the load, or else of the save
        std::string (*make)(TiffMaker&);
    } cases[] = {
        {"a chain that comes back", false, "overlap, or lead back",
         [](TiffMaker& tiff) { return tiff.finish(tiff.directory({tiff.field(256, kShort, {1})}, 8)); }},
        {"a huge packet", false, "Invalid XMP byte count",
         [](TiffMaker& tiff) {
             return tiff.finish(tiff.directory({{700, kByte, 5000001, tiff.number(8, 4)}}));
         }},
        {"a packet beyond the end", false, "Failed to read XMP data.",
         [](TiffMaker& tiff) {
             return tiff.finish(tiff.directory({{700, kByte, 4000, tiff.number(8, 4)}}));
         }},
        {"a huge value", true, "TIFF read failure (29)",
         [](TiffMaker& tiff) {
             // Type 12 has eight bytes a value, so the size in bytes doesn't fit into 32 bits. The
             // load still succeeds, and it is the save that runs into this.
             return tiff.finish(tiff.directory({{270, 12, 0xFFFFFFFF, tiff.number(8, 4)}}));
         }},
        {"a strip beyond the end", true, "TIFF read failure (13)",
         [](TiffMaker& tiff) {
             return tiff.finish(tiff.directory({tiff.field(273, kLong, {20}), tiff.field(279, kLong, {1000})}));
         }},
        {"a directory that is cut off", false, "Failed to count in IFD",
         [](TiffMaker& tiff) {
             const std::string file = tiff.finish(tiff.directory({tiff.field(256, kShort, {1})}));
             return file.substr(0, file.size() - 10);
         }},
        {"strips without sizes", true, "TIFF strip counts do not match!",
         [](TiffMaker& tiff) { return tiff.finish(tiff.directory({tiff.field(273, kLong, {8})})); }},
        {"too few sizes", true, "TIFF strip counts do not match!",
         [](TiffMaker& tiff) {
             return tiff.finish(tiff.directory({tiff.field(273, kLong, {8, 8}), tiff.field(279, kLong, {1})}));
         }},
        {"strips that overlap", true, "overlap, or lead back",
         [](TiffMaker& tiff) {
             // Each strip lies inside the file, whose 438 bytes are mostly these two tables, but
             // together they claim 5000.
             return tiff.finish(tiff.directory({tiff.field(273, kLong, std::vector<uint32_t>(50, 8)),
                                                tiff.field(279, kLong, std::vector<uint32_t>(50, 100))}));
         }},
        {"an Exif directory in itself", true, "Failed to write EXIF IFD.",
         [](TiffMaker& tiff) { return tiff.finish(tiff.directory({tiff.field(34665, kLong, {8})})); }},
        {"other pictures", true, "cannot be moved",
         [](TiffMaker& tiff) { return tiff.finish(tiff.directory({tiff.field(330, kLong, {8})})); }},
        {"an old JPEG stream", true, "cannot be moved",
         [](TiffMaker& tiff) { return tiff.finish(tiff.directory({tiff.field(513, kLong, {8})})); }},
    };
    for (const auto& c : cases) {
        for (bool littleEndian : {false, true}) {
            TiffMaker tiff(littleEndian);
            ClsXmp xmp;
            EXPECT_EQ(xmp.LoadFromBuffer(Image(c.make(tiff)), X("tif")), c.loads) << c.name;
            std::string log = lastErrorText(xmp);
            EXPECT_EQ(saved(xmp), "(failed)") << c.name;
            // The log of the load was taken before saving. It counts only if the load failed,
            // otherwise the save has to give the reason.
            if (c.loads) log = lastErrorText(xmp);
            EXPECT_NE(log.find(c.reason), std::string::npos) << c.name << "\n" << log;
        }
    }
}

// However many parts a file has, the log stays short.
TEST(XmpImages, ManyPartsLeaveAShortLog) {
    constexpr int kMany = 5000;
    std::string jpeg = kJpegStart;
    // Each round adds stray bytes, a foreign APP1, an empty one and a segment whose length of 0 is
    // below the least possible 2.
    for (int i = 0; i < kMany; ++i)
        jpeg += "junk" + app1("a", "b") + segment(0xE1, "") + std::string("\xFF\xE0\0\0", 4);
    TiffMaker tiff(true);
    const TiffMaker::Field xmp = tiff.text(700, packet("1"));
    const std::string pages = tiff.finish(tiff.directory(std::vector<TiffMaker::Field>(kMany, xmp)));
    // All entries share one packet. The spaces make the file longer than 5000 such packets, so
    // what the entries claim in sum isn't more than it holds.
    for (const std::string& file : {jpeg + kPicture, pages + std::string(kMany * packet("1").size(), ' ')}) {
        ClsXmp image;
        image.put_VerboseLogging(true);
        EXPECT_TRUE(image.LoadFromBuffer(Image(file), X("jpg")));
        // Fewer than 30000 characters for 5000 rounds leaves under six for each, so there is no
        // room for a line per part.
        EXPECT_LT(lastErrorText(image).size(), 30000u);
        image.RemoveEmbedded(1);
        EXPECT_NE(saved(image), "(failed)");
        EXPECT_LT(lastErrorText(image).size(), 30000u);
    }
}

TEST(XmpImages, SurviveMutations) {
    TiffMaker pictures(true);
    const uint32_t entries = pictures.put(std::string(32, '\1'));
    const std::string list = pictures.finish(pictures.directory({{0xB002, 7, 32, pictures.number(entries, 4)}}));
    const std::string originals[] = {
        makeTiff(true, false, packet("1"), packet("2")),
        makeTiff(false, true, packet("1"), ""),
        kJpegStart + app1("Exif", "x") + app1(kXmpId, packet("one")) + segment(0xE2, std::string("MPF\0", 4) + list) +
            kPicture,
    };
    Mutations damaged(5000);
    damaged.m_mostlyInPlace = true;
    while (damaged.next()) {
        const std::string file = damaged.copyOf(damaged.anyOf(originals));
        ClsXmp xmp;
        // Damage may make the load fail, so its result doesn't count, and the calls below must
        // cope with an xmp that has no packets.
        xmp.LoadFromBuffer(Image(file), X("jpg"));
        XmlHandle xml(xmp.GetEmbedded(0));
        if (xml) xmp.AddSimpleStr(*xml, X("dc:title"), X("changed"));
        const std::string result = saved(xmp);
        // A failed save passes as well. The limit catches damaged counts that would blow up the
        // output.
        ASSERT_LT(result.size(), 3 * file.size() + 1000);
    }
}

}  // namespace
