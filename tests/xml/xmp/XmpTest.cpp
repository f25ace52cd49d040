#include <gtest/gtest.h>

#include <random>

#include "core/log/_zvLogger.h"
#include "core/log/LogNull.h"
#include "core/streams/_zvMemoryDataSource.h"
#include "core/time/ZelvaneSysTime.h"
#include "objects/ClsStringArray.h"
#include "support/TempDir.h"
#include "xml/XmlObjects.h"
#include "xml/xmp/_zvJpeg.h"
#include "xml/xmp/Images.h"

namespace {

std::string saved(ClsXmp& xmp) {
    Image out;
    return xmp.SaveToBuffer(out) ? out.bytes() : "(failed)";
}

// Sets the title in a packet.
void setTitle(ClsXmp& xmp, int index, const char* title) {
    XmlHandle xml(xmp.GetEmbedded(index));
    ASSERT_TRUE(xml);
    EXPECT_TRUE(xmp.AddSimpleStr(*xml, X("dc:title"), X(title)));
}

// ---- JPEG ----

TEST(XmpJpeg, RewritesOnlyItsPackets) {
    const std::string before = kJpegStart + segment(0xE0, "JFIF") + app1("Exif", "x:xmpmeta \x80");
    const std::string between = "\xFF\xFF" + segment(0xE1, "no name").substr(1) + segment(0xFE, "comment");
    const std::string original = before + app1(kXmpId, packet("one")) + between + app1("other", packet("two"));
    ClsXmp xmp;
    ASSERT_TRUE(xmp.LoadFromBuffer(Image(original + kPicture), X(" JPEG ")));
    ASSERT_EQ(xmp.get_NumEmbedded(), 2);
    EXPECT_TRUE(saved(xmp) == original + kPicture);
    setTitle(xmp, 1, "2");
    const std::string changed = before + app1(kXmpId, packet("one")) + between + app1("other", packet("2")) + kPicture;
    EXPECT_TRUE(saved(xmp) == changed);

    // What is removed goes; what is new comes right before the picture. Saving again changes nothing.
    EXPECT_TRUE(xmp.RemoveEmbedded(0));
    XmlHandle added(xmp.NewXmp());
    EXPECT_TRUE(xmp.AddSimpleStr(*added, X("pdf:Producer"), X("p")) && xmp.Append(*added));
    const std::string once = saved(xmp);
    EXPECT_EQ(xmp.get_NumEmbedded(), 3);
    EXPECT_TRUE(saved(xmp) == once);
    const std::string newPacket =
        "<?xpacket begin='' id='W5M0MpCehiHzreSzNTczkc9d'?><x:xmpmeta xmlns:x=\"adobe:ns:meta/\"><rdf:RDF "
        "xmlns:rdf=\"http://www.w3.org/1999/02/22-rdf-syntax-ns#\"><rdf:Description rdf:about=\"\" "
        "xmlns:pdf=\"http://ns.adobe.com/pdf/1.3/\"><pdf:Producer>p</pdf:Producer></rdf:Description></rdf:RDF>"
        "</x:xmpmeta>";
    const std::string start = before + between + app1("other", packet("2")) + "\xFF\xE1";
    EXPECT_TRUE(once.substr(0, start.size()) == start);
    EXPECT_TRUE(once.substr(start.size() + 2, 29 + newPacket.size()) == kXmpId + std::string(1, '\0') + newPacket);
    const std::string end = "<?xpacket end='w'?>" + kPicture;
    EXPECT_TRUE(once.substr(once.size() - end.size()) == end);
    EXPECT_EQ(once.size(), start.size() + 2 + 29 + newPacket.size() + 4040 + end.size());

    EXPECT_TRUE(xmp.RemoveAllEmbedded());
    EXPECT_TRUE(saved(xmp) == before + between + kPicture);
}

TEST(XmpJpeg, DamagedFiles) {
    const std::string cutOff = kJpegStart + segment(0xE0, "a long body").substr(0, 8);
    const std::string noSize = kJpegStart + std::string("\xFF\xE0\0\1", 4) + kPicture;
    const struct {
        std::string file;
        bool loads;
        std::string saved;
        const char* loadLog;  // lines
        const char* copyLog;
    } cases[] = {
        {"", false, "", "JPEG parse error 1", "JPEG parse error 1b"},
        {"\xFF", false, "", "JPEG parse error 3", "JPEG parse error 3b"},
        {kJpegStart + segment(0xE0, "a"), false, "", "The JPEG file is cut off.", "JPEG parse error 1b"},
        {"<html>", false, "", "This isn't a JPEG file.", "JPEG parse error 1c"},
        {kJpegStart + "junk" + segment(0xE0, "a") + kPicture, true, kJpegStart + segment(0xE0, "a") + kPicture,
         "skipCount: 4", "skipCount: 4"},
        {cutOff, true, cutOff, "numReceived: 4", "JPEG parse error 5b"},
        {noSize, true, noSize, "Segment size is too small.", ""},
        {kJpegStart + "\xFF\xD9 behind", true, kJpegStart + "\xFF\xD9 behind", "M_SOI.", ""},
    };
    for (const auto& c : cases) {
        ClsXmp xmp;
        EXPECT_EQ(xmp.LoadFromBuffer(Image(c.file), X("jpg")), c.loads) << c.file.size();
        EXPECT_NE(lastErrorText(xmp).find(c.loadLog + std::string("\n")), std::string::npos) << lastErrorText(xmp);
        EXPECT_TRUE(saved(xmp) == (c.loads ? c.saved : "(failed)")) << c.file.size();

        _zvMemoryDataSource source;
        source.initializeMemSource(c.file.data(), static_cast<unsigned int>(c.file.size()));
        _zvLogger log;
        StringBuffer text;
        Image out;
        EXPECT_EQ(_zvJpeg::writeJpegWithoutMetaData(source, out, log), c.loads);
        log.getText(text);
        EXPECT_TRUE(text.containsSubstring((c.copyLog + std::string("\n")).c_str())) << text.getString();
    }
}

TEST(XmpJpeg, NothingNewIsLost) {
    const std::string start = kJpegStart + segment(0xE0, "a");
    for (const std::string& end : {kPicture, std::string("\xFF\xD9"), segment(0xFE, "cut off").substr(0, 8)}) {
        ClsXmp xmp;
        ASSERT_TRUE(xmp.LoadFromBuffer(Image(start + end), X("jpg")));
        EXPECT_TRUE(xmp.Append(*XmlHandle(xmp.NewXmp())));
        const std::string result = saved(xmp);
        const bool isCutOff = end.find("\xFF\xD9") == std::string::npos;
        EXPECT_EQ(result == "(failed)", isCutOff);
        EXPECT_EQ(result.find("<x:xmpmeta") == std::string::npos, isCutOff);
    }
}

TEST(XmpJpeg, FurtherPicturesAreFoundAgain) {
    for (const bool littleEndian : {false, true}) {
        const auto listWith = [&](uint32_t firstSize, uint32_t place) {
            TiffMaker list(littleEndian);
            const auto n = [&](uint32_t value) { return list.number(value, 4); };
            const uint32_t entries = list.put(n(0) + n(firstSize) + n(0) + n(0) + n(0) + n(6) + n(place) + n(0));
            return list.finish(list.directory({list.text(0xB000, "0100"), {0xB002, 7, 32, n(entries)}}));
        };
        const auto file = [&](const std::string& xmp, uint32_t firstSize, uint32_t place) {
            return kJpegStart + app1(kXmpId, xmp) +
                   segment(0xE2, std::string("MPF\0", 4) + listWith(firstSize, place)) + app1(kXmpId, xmp) + kPicture;
        };
        ClsXmp xmp;
        ASSERT_TRUE(xmp.LoadFromBuffer(Image(file(packet("a"), 1000, 500)), X("jpg")));
        setTitle(xmp, 0, "longer");
        setTitle(xmp, 1, "longer");
        EXPECT_TRUE(saved(xmp) == file(packet("longer"), 1010, 505));
    }
}

// The packet has the digest of what found no room in it.
TEST(XmpJpeg, ExtendedXmpStaysWhole) {
    const std::string id = "http://ns.adobe.com/xmp/extension/", more = app1(id, "a long text");
    const std::string extension = app1(id, "guid <x:xmpmeta>\n<rdf:RDF><a  b='c'/></rdf:RDF></x:xmpmeta>") + more;
    const std::string original = kJpegStart + app1(kXmpId, packet("one")) + extension + kPicture;
    ClsXmp xmp;
    ASSERT_TRUE(xmp.LoadFromBuffer(Image(original), X("jpg")));
    XmlHandle read(xmp.GetEmbedded(1));
    EXPECT_TRUE(saved(xmp) == original);
    setTitle(xmp, 0, "2");
    EXPECT_TRUE(saved(xmp) == kJpegStart + app1(kXmpId, packet("2")) + extension + kPicture);
    read->AddAttribute(X("d"), X("e"));
    EXPECT_EQ(saved(xmp), "(failed)");
    EXPECT_TRUE(xmp.RemoveAllEmbedded());
    EXPECT_TRUE(saved(xmp) == kJpegStart + kPicture);
}

TEST(XmpJpeg, PacketsFitIntoASegment) {
    const size_t rest = 0xFFFF - 2 - std::string(kXmpId).size() - 1 - packet("").size();
    for (size_t excess : {0, 1}) {
        ClsXmp xmp;
        ASSERT_TRUE(xmp.LoadFromBuffer(Image(kJpegStart + app1(kXmpId, packet("")) + kPicture), X("jpg")));
        const std::string title(rest + excess, 'x');
        setTitle(xmp, 0, title.c_str());
        const std::string fits = kJpegStart + app1(kXmpId, packet(title)) + kPicture;
        EXPECT_TRUE(saved(xmp) == (excess ? "(failed)" : fits));
    }
}

TEST(XmpJpeg, InfoAndStripping) {
    LogNull log;
    unsigned int width, height, bits, components;
    const std::string header("\x08\x01\x02\x03\x04\x03", 6);
    for (int marker = 0xC0; marker <= 0xCF; ++marker) {
        const std::string file = kJpegStart + segment(0xE0, "a") + segment(marker, header) + kPicture;
        _zvMemoryDataSource source;
        source.initializeMemSource(file.data(), static_cast<unsigned int>(file.size()));
        EXPECT_TRUE(_zvJpeg::getJpegInfo(source, width, height, bits, components, log));
        const bool isTable = marker == 0xC4 || marker == 0xC8 || marker == 0xCC;
        EXPECT_EQ(width, isTable ? 0 : 0x304u) << marker;
        EXPECT_EQ(height, isTable ? 0 : 0x102u) << marker;
        EXPECT_EQ(bits + components, isTable ? 0 : 11u) << marker;
    }
    const std::string kept = segment(0xE0, "a") + app1("other", "b") + segment(0xED, "c");
    const std::string file =
        kJpegStart + app1("Exif", "d") + kept + app1(kXmpId, "e") + app1("", packet("f")) + kPicture;
    _zvMemoryDataSource source;
    source.initializeMemSource(file.data(), static_cast<unsigned int>(file.size()));
    Image out;
    EXPECT_TRUE(_zvJpeg::writeJpegWithoutMetaData(source, out, log));
    EXPECT_TRUE(out.bytes() == kJpegStart + kept + kPicture);
}

// ---- Packets ----

TEST(XmpPacket, KeepsWhatIsAroundTheXml) {
    const std::string rdf = "<rdf:RDF xmlns:rdf=\"r\"><rdf:Description xmlns:dc=\"d\"/></rdf:RDF>";
    const std::string newRdf =
        "<rdf:RDF xmlns:rdf=\"r\"><rdf:Description xmlns:dc=\"d\"><dc:title>t</dc:title></rdf:Description></rdf:RDF>";
    static const struct {
        const char* before;
        const char* after;
    } cases[] = {
        {"<?xpacket ?> ", " <?xpacket ?>"},
        {"<?xpacket ?><x:xapmeta xmlns:x='a'>", "</x:xapmeta>"},
        {"<?xpacket ?><x:xmpmeta xmlns:x=\"a>\" x:n=\"/>\">", "</x:xmpmeta>\n\n"},
    };
    for (const auto& c : cases) {
        ClsXmp xmp;
        const std::string original = kJpegStart + app1(kXmpId, c.before + rdf + c.after) + kPicture;
        ASSERT_TRUE(xmp.LoadFromBuffer(Image(original), X("jpg")));
        setTitle(xmp, 0, "t");
        std::string before = c.before;
        if (size_t quote = before.find("a>"); quote != std::string::npos)
            before = "<?xpacket ?><x:xmpmeta xmlns:x=\"a&gt;\" x:n=\"/&gt;\">";
        EXPECT_EQ(saved(xmp).substr(2, 200), (app1(kXmpId, before + newRdf + c.after) + kPicture).substr(0, 200));
    }
}

TEST(XmpPacket, TextMayLookLikeItsEnd) {
    ClsXmp xmp;
    ASSERT_TRUE(xmp.LoadFromBuffer(Image(kJpegStart + app1(kXmpId, packet("one")) + kPicture), X("jpg")));
    XmlHandle title(xmp.GetEmbedded(0));
    ASSERT_TRUE(title->findChild2("rdf:RDF|rdf:Description|dc:title"));
    title->put_Cdata(true);
    title->put_Content(X("</x:xmpmeta>"));
    const std::string once = saved(xmp);
    EXPECT_TRUE(saved(xmp) == once);
    ASSERT_TRUE(xmp.LoadFromBuffer(Image(once), X("jpg")));
    XString text;
    EXPECT_TRUE(xmp.GetSimpleStr(*XmlHandle(xmp.GetEmbedded(0)), X("dc:title"), text));
    EXPECT_STREQ(text.getUtf8(), "</x:xmpmeta>");
}

// Documents that can't stand in a packet aren't lost silently.
TEST(XmpPacket, RefusesOtherDocuments) {
    ClsXmp xmp;
    ASSERT_TRUE(xmp.LoadFromBuffer(Image(kJpegStart + kPicture), X("jpg")));
    EXPECT_TRUE(xmp.Append(*load("<other/>")));
    EXPECT_EQ(saved(xmp), "(failed)");
    EXPECT_TRUE(xmp.RemoveEmbedded(0) && !xmp.RemoveEmbedded(1));
    EXPECT_TRUE(saved(xmp) == kJpegStart + kPicture);
}

TEST(Xmp, LoadsAndSavesFiles) {
    TempDir dir;
    const std::string original =
        kJpegStart + app1(kXmpId, packet("one")) + segment(0xE0, "a") + app1(kXmpId, packet("two")) + kPicture;
    const std::string path = dir.write("a.JPG", original);
    ClsXmp xmp;
    EXPECT_FALSE(xmp.LoadAppFile(X(dir.write("a.png", original).c_str())) || xmp.LoadAppFile(X("/no/such.jpg")));
    EXPECT_FALSE(xmp.SaveAppFile(X(dir.path("b.jpg").c_str())));
    ASSERT_TRUE(xmp.LoadAppFile(X(path.c_str())));
    EXPECT_TRUE(xmp.RemoveEmbedded(0));
    setTitle(xmp, 1, "2");
    const std::string changed = kJpegStart + segment(0xE0, "a") + app1(kXmpId, packet("2")) + kPicture;
    // First to another file, then twice over the original.
    for (const std::string& target : {dir.path("b"), path, dir.dir() + "/./a.JPG"}) {
        EXPECT_TRUE(xmp.SaveAppFile(X(target.c_str())));
        EXPECT_TRUE(TempDir::read(target) == changed) << target;
    }
}

// ---- Properties ----

ClsStringArray* strings(const std::vector<const char*>& values) {
    ClsStringArray* array = ClsStringArray::createNewCls();
    for (const char* value : values) array->appendUtf8(value);
    return array;
}

TEST(XmpProperties, Edits) {
#define DC "xmlns:dc=\"http://purl.org/dc/elements/1.1/\""
    static const struct {
        bool (*edit)(ClsXmp&, ClsXml&);
        const char* before;  // between the tags of rdf:RDF
        const char* after;
    } cases[] = {
        {[](ClsXmp& xmp, ClsXml& xml) { return xmp.AddSimpleStr(xml, X("dc:format"), X("<&")); }, "",
         "<rdf:Description rdf:about=\"\" " DC "><dc:format>&lt;&amp;</dc:format></rdf:Description>"},
        {[](ClsXmp& xmp, ClsXml& xml) { return xmp.AddSimpleInt(xml, X("dc:n"), -7); },
         "<rdf:Description " DC " dc:n=\"1\"/>", "<rdf:Description " DC " dc:n=\"-7\"/>"},
        {[](ClsXmp& xmp, ClsXml& xml) { return xmp.AddSimpleInt(xml, X("dc:n"), 2); },
         "<rdf:Description " DC "><dc:n>1</dc:n></rdf:Description>",
         "<rdf:Description " DC "><dc:n>2</dc:n></rdf:Description>"},
        {[](ClsXmp& xmp, ClsXml& xml) { return xmp.AddSimpleStr(xml, X("dc:s"), X("b")); },
         "<rdf:Description " DC "><dc:s><rdf:Bag><rdf:li>a</rdf:li></rdf:Bag></dc:s></rdf:Description>",
         "<rdf:Description " DC "><dc:s><rdf:Bag><rdf:li>a</rdf:li><rdf:li>b</rdf:li></rdf:Bag></dc:s>"
         "</rdf:Description>"},
        {[](ClsXmp& xmp, ClsXml& xml) {
             return xmp.AddSimpleStr(xml, X("dc:s"), X("b")) && xmp.RemoveSimple(xml, X("dc:t"));
         },
         "<rdf:Description " DC "/><rdf:Description><dc:s>a</dc:s></rdf:Description><rdf:Description dc:t=\"a\"/>",
         "<rdf:Description " DC "/><rdf:Description><dc:s>b</dc:s></rdf:Description><rdf:Description/>"},
        {[](ClsXmp& xmp, ClsXml& xml) { return xmp.AddSimpleStr(xml, X("my:x"), X("b")); }, "",
         "<rdf:Description rdf:about=\"\" xmlns:my=\"urn:my\"><my:x>b</my:x></rdf:Description>"},
        {[](ClsXmp& xmp, ClsXml& xml) { return xmp.AddSimpleStr(xml, X("unknown:x"), X("b")); }, "",
         "<rdf:Description rdf:about=\"\" xmlns:unknown=\"\"><unknown:x>b</unknown:x></rdf:Description>"},
        {[](ClsXmp& xmp, ClsXml& xml) {
             ClsStringArray* values = strings({"1", "2"});
             bool ok = xmp.AddArray(xml, X("RDF:seq"), X("dc:s"), *values);
             values->deleteSelf();
             return ok;
         },
         "<rdf:Description " DC " dc:s=\"old\"><dc:s>old</dc:s><dc:t/></rdf:Description>",
         "<rdf:Description " DC "><dc:t/><dc:s><rdf:Seq><rdf:li>1</rdf:li><rdf:li>2</rdf:li></rdf:Seq></dc:s>"
         "</rdf:Description>"},
        {[](ClsXmp& xmp, ClsXml& xml) {
             xmp.put_StructInnerDescrip(false);
             return xmp.AddStructProp(xml, X("dc:s"), X("dc:a"), X("1")) &&
                    xmp.AddStructProp(xml, X("dc:s"), X("dc:a"), X("2")) &&
                    xmp.AddStructProp(xml, X("dc:s"), X("rdf:b"), X("3"));
         },
         "<rdf:Description " DC "/>",
         "<rdf:Description " DC "><dc:s rdf:parseType=\"Resource\"><dc:a>2</dc:a><rdf:b>3</rdf:b></dc:s>"
         "</rdf:Description>"},
        {[](ClsXmp& xmp, ClsXml& xml) { return xmp.AddStructProp(xml, X("dc:s"), X("stRef:id"), X("1")); },
         "<rdf:Description " DC "/>",
         "<rdf:Description " DC "><dc:s><rdf:Description><stRef:id "
         "xmlns:stRef=\"http://ns.adobe.com/xap/1.0/sType/ResourceRef#\">1</stRef:id></rdf:Description></dc:s>"
         "</rdf:Description>"},
        {[](ClsXmp& xmp, ClsXml& xml) { return xmp.RemoveStructProp(xml, X("dc:s"), X("dc:a")); },
         "<rdf:Description " DC "><dc:s><rdf:Description><dc:a/><dc:b/></rdf:Description></dc:s></rdf:Description>",
         "<rdf:Description " DC "><dc:s><rdf:Description><dc:b/></rdf:Description></dc:s></rdf:Description>"},
        {[](ClsXmp& xmp, ClsXml& xml) { return xmp.RemoveArray(xml, X("dc:s")); },
         "<rdf:Description rdf:about=\"\" " DC "><dc:s/></rdf:Description>", ""},
        {[](ClsXmp& xmp, ClsXml& xml) { return xmp.RemoveSimple(xml, X("dc:s")); },
         "<rdf:Description " DC " dc:t=\"1\"><dc:s/></rdf:Description>", "<rdf:Description " DC " dc:t=\"1\"/>"},
        {[](ClsXmp& xmp, ClsXml& xml) { return xmp.RemoveSimple(xml, X("dc:t")) && xmp.RemoveStruct(xml, X("pdf:t")); },
         "<rdf:Description " DC " dc:t=\"1\"/>", "<rdf:Description " DC "/>"},
    };
#undef DC
    for (const auto& c : cases) {
        for (const char* outer : {"x:xmpmeta", ""}) {
            ClsXmp xmp;
            xmp.AddNsMapping(X(" xmlns:my"), X("urn:my"));
            xmp.AddNsMapping(X("dc"), X("urn:not-dc"));
            const std::string begin = *outer ? "<x:xmpmeta><rdf:RDF xmlns:rdf=\"r\">" : "<rdf:RDF xmlns:rdf=\"r\">";
            const std::string end = *outer ? "</rdf:RDF></x:xmpmeta>" : "</rdf:RDF>";
            XmlHandle xml = load((begin + c.before + end).c_str());
            XmlHandle inner(xml->GetSelf());
            inner->FirstChild2();
            EXPECT_TRUE(c.edit(xmp, *inner)) << c.after;
            std::string expected = begin + c.after + end;
            if (!*c.after) expected.replace(begin.size() - 1, 11, "/>");
            EXPECT_EQ(written(xml), expected);
        }
    }
}

TEST(XmpProperties, ForgetsNamespaces) {
    static const struct {
        const char* prefix;
        const char* logged;  // where it stood among the others: the newest are the last
    } cases[] = {{"xmlns:a", "idx: -1"}, {"a", "idx: 1"}, {"b", "idx: 0"}, {"b", "idx: -1"}};
    ClsXmp xmp;
    for (const char* prefix : {"a", "b", "xmlns:a"}) xmp.AddNsMapping(X(prefix), X("urn:x"));
    for (const auto& c : cases) {
        xmp.RemoveNsMapping(X(c.prefix));
        EXPECT_NE(lastErrorText(xmp).find(c.logged), std::string::npos) << c.prefix << lastErrorText(xmp);
    }
    XmlHandle xml(xmp.NewXmp());
    EXPECT_TRUE(xmp.AddSimpleStr(*xml, X("a:x"), X("1")));
    EXPECT_NE(written(xml).find("xmlns:a=\"\""), std::string::npos);
}

TEST(XmpProperties, NeedNames) {
    const char* const empty = "<x:xmpmeta><rdf:RDF/></x:xmpmeta>";
    XmlHandle xml = load(empty);
    ClsXmp xmp;
    for (const char* name : {"", ":a"}) {
        EXPECT_FALSE(xmp.AddSimpleStr(*xml, X(name), X("1")) || xmp.AddStructProp(*xml, X("dc:s"), X(name), X("1")));
    }
    EXPECT_EQ(written(xml), empty);
}

TEST(XmpProperties, Reads) {
    XmlHandle xml = load(
        "<x:xmpmeta><rdf:RDF><rdf:Description xmlns:pdf='p'/><rdf:Description xmlns:dc='d' dc:n='5x'>"
        "<dc:d>2024-02-03T03:04:05+02:00</dc:d><dc:a><rdf:Bag><rdf:li>a&amp;b</rdf:li><rdf:li/></rdf:Bag></dc:a>"
        "<dc:s><rdf:Description><x:f>1</x:f><x:g/></rdf:Description></dc:s></rdf:Description></rdf:RDF></x:xmpmeta>");
    ClsXmp xmp;
    XString text("old");
    EXPECT_EQ(xmp.GetSimpleInt(*xml, X("dc:n")), 5);
    for (const char* missing : {"dc:x", "pdf:n", "xmp:n"}) {
        EXPECT_EQ(xmp.GetSimpleInt(*xml, X(missing)), -1);
        EXPECT_TRUE(!xmp.GetSimpleStr(*xml, X(missing), text) && text.isEmpty());
        EXPECT_FALSE(xmp.GetArray(*xml, X(missing)) || xmp.GetProperty(*xml, X(missing)) ||
                     xmp.GetStructPropNames(*xml, X(missing)) || xmp.GetStructValue(*xml, X(missing), X("x:f"), text));
    }
    const auto says = [&](const char* sentence, bool succeeded) {
        EXPECT_FALSE(succeeded) << sentence;
        EXPECT_NE(lastErrorText(xmp).find(sentence), std::string::npos) << sentence << lastErrorText(xmp);
    };
    says("No prop name or attribute exists.", xmp.GetSimpleStr(*xml, X("dc:x"), text));
    says("Array not found.", xmp.GetArray(*xml, X("dc:x")));
    says("Failed to find XML child with prop name.", xmp.GetProperty(*xml, X("dc:x")));
    says("Failed to get child content", xmp.GetStructValue(*xml, X("dc:s"), X("x:no"), text));
    says("Struct does not exist.", xmp.GetStructValue(*xml, X("dc:x"), X("x:f"), text));
    says("Failed to find Descrip\n", xmp.GetStructValue(*xml, X("tiff:x"), X("x:f"), text));
    says("struct does not exist.", xmp.GetStructPropNames(*xml, X("dc:x")));
    says("struct not found.", xmp.RemoveStructProp(*xml, X("dc:x"), X("x:f")));
    ZelvaneSysTime date;
    EXPECT_TRUE(xmp.GetSimpleDate(*xml, X("dc:d"), date) && xmp.DateToString(date, text));
    EXPECT_STREQ(text.getUtf8(), "2024-02-03T01:04:05Z");
    EXPECT_TRUE(xmp.GetStructValue(*xml, X("dc:s"), X("x:f"), text) && text.equalsUtf8("1"));
    EXPECT_EQ(written(xmp.GetProperty(*xml, X("dc:s"))),
              "<dc:s><rdf:Description><x:f>1</x:f><x:g/></rdf:Description></dc:s>");
    ClsStringArray* values = xmp.GetArray(*xml, X("dc:a"));
    ASSERT_TRUE(values && values->get_Count() == 2);
    EXPECT_STREQ(values->getStringUtf8(0), "a&b");
    values->deleteSelf();
    ClsStringArray* names = xmp.GetStructPropNames(*xml, X("dc:s"));
    ASSERT_TRUE(names && names->get_Count() == 2);
    EXPECT_STREQ(names->getStringUtf8(1), "x:g");
    names->deleteSelf();
}

}  // namespace
