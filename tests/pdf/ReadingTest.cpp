/*
 * Tests how files are read: values, stream filters, cross-reference sections, loading, reports and
 * the text of a page. Most tests put one odd object or section into an otherwise good file from
 * document() and compare what Pdf returns, where "none" stands for a refusal. The last test works
 * below that class: it feeds content streams to PdfContentStream with a character map it has
 * placed in the document itself.
 */
#include "objects/ClsStringBuilder.h"
#include "pdf/document/_zvPdfPage.h"
#include "pdf/text/_zvPdfCmap.h"
#include "pdf/text/PdfContentStream.h"
#include "PdfTest.h"

using namespace std::string_literals;

namespace {

TEST(PdfValues, AsJson) {
    // The octal escapes 101 and 60 are "A" and "0", an unknown escape loses its backslash, and a
    // backslash before a line break joins the lines. An odd hex digit is filled up with a 0, so
    // "414" reads as 4140. Numbers such as 007 stay texts to keep their form. A ">>" within a
    // comment ends nothing. An object that refers to itself is opened once and then left as a
    // reference. Of 52 nested arrays the innermost turns into null, while 257 are refused.
    const string cases[][2] = {
        {"[(a(b)c)(a\\)b)(\\101\\60\\q)(a\\\r\nb)]", R"j({"pdfArray":["a(b)c","a)b","A0q","ab"]})j"},
        {"<4 1\n4>", R"({"hexString":"<4140>"})"},
        {"<" + string(258, 'a') + ">", R"({"hexString":"<hex_data>"})"},
        {"[-3 0.5 007 - 12 0 R 12 0 /LOWER true null]",
         R"({"pdfArray":[-3,"0.5","007","-","12 0 R",12,0,"/LOWER",true,null]})"},
        {"<</A\0 1\f%>>\n/B<</C[1]>>/Cert(abc)>>"s, R"({"/A":1,"/B":{"/C":[1]},"/Cert":"YWJj"})"},
        // Nothing can end a JSON string early: not UTF-16, a key, or an overlong quote.
        {"<</K\"(\xFE\xFF\0\"\0,\x04\x16)/L(\xC0\xA2\x80)>>"s, R"({"/K\"":"\",Ж","/L":"À¢•"})"},
        {"<</V 5 0 R/W<</V 99 0 R>>>>",
         R"({"/V":{"/V":"5 0 R","/W":{"/V":"99 0 R nonexist"}},"/W":{"/V":"99 0 R nonexist"}})"},
        {repeated("[", 52) + repeated("]", 52),
         "{\"pdfArray\":" + repeated("[", 51) + "null" + repeated("]", 51) + "}"},
        {repeated("[", 257) + repeated("]", 257), "none"},
        {"(open", "none"},
        {"[1 2", "none"},
    };
    for (const auto& [token, json] : cases) EXPECT_EQ(Pdf(document({{5, token}})).json(5), json) << token;
}

TEST(PdfStreams, Filters) {
    const string text = repeated("some text, ", 20) + "the end", packed = deflated(text);
    // Rows of a filter byte and two columns, where filter 2 adds the row above: 10 20, then 5+10
    // and 254+20, which wraps to 18. That gives 12 24 17 22 in octal. The lone filter byte at the
    // end yields nothing.
    const string rows = deflated("\2\12\24\2\5\376\2"), up = "<</Predictor 12/Columns 2>>";
    // What can be unpacked is kept when the end is lost: the last four bytes may be absent, and a
    // stored block that promises 9 bytes but has 3 gives "cut". An invalid block type, row filter
    // 5, predictor 2, a filter or parameters that can't be resolved give nothing at all. With
    // three colours, filter 1 adds the byte three places back: 4+1, 1+2, 1+3. A /Length must fit
    // the data, may stand in another object, and can't refer to its own stream.
    const string cases[][2] = {
        {stream("/Filter[ /FlateDecode ]/DecodeParms[null]", packed), text},
        {stream("/Filter/FlateDecode/DecodeParms<<>>", packed.substr(0, packed.size() - 4)), text},
        {stream("/Filter/FlateDecode", "xx\x01\x09\0\xF6\xFF"s + "cut"), "cut"},
        {stream("/Filter/FlateDecode", "xx\xFF\xFF"), "none"},
        {stream("/Filter/FlateDecode/DecodeParms 6 0 R", rows), "\12\24\17\22"},
        {stream("/Filter/FlateDecode/DecodeParms[" + up + "]", deflated("\2ab\5cd")), "none"},
        {stream("/Filter/FlateDecode/DecodeParms<</Predictor 15/Columns 3>>",
                deflated("\0\12\24\36\1\1\2\3\2\1\1\1\3\1\1\1\4\11\1\1"s)),
         "\12\24\36\1\3\6\2\4\7\2\4\6\13\14\15"},
        {stream("/Filter/FlateDecode/DecodeParms<</Predictor 10/Columns 2/Colors 3>>", deflated("\1\1\2\3\4\1\1")),
         "\1\2\3\5\3\4"},
        {stream("/Filter/FlateDecode/DecodeParms<</Predictor 2>>", packed), "none"},
        {stream("/Filter/FlateDecode/DecodeParms 99 0 R", packed), "none"},
        {stream("/Filter[/ASCII85Decode/FlateDecode]", packed), "none"},
        {"<</Length 7 0 R>>stream \r\n endobj \nendstream", " endobj "},
        {"<</Length 2>>stream\nabc\nendstream", "none"},
        {"<</Length 5 0 R>>stream\nabc\nendstream", "none"},
    };
    // Objects 6 and 7 serve the cases that refer to their parameters or their length.
    for (const auto& [object, data] : cases)
        EXPECT_EQ(Pdf(document({{5, object}, {6, up}, {7, "8"}})).data(5), data) << object;
}

TEST(PdfSections, TheNewestEntryDecides) {
    const string first = document({{5, "(old)"}, {8, "(old)"}});
    // The new trailer has no /Root, so the older section's must still be found.
    EXPECT_EQ(Pdf(withSection(first, {{5, "(new)"}}, "")).json(5), R"({"string":"new"})");
    // A freed or damaged newest entry doesn't bring the old text back, and neither does an offset
    // where an object with another number begins.
    EXPECT_EQ(Pdf(withSection(first, {{5, ""}})).json(5), "none");
    EXPECT_EQ(Pdf(withSection(first, {{5, "(damaged"}})).json(5), "none");
    EXPECT_EQ(Pdf(replaced(first, "5 0 obj", "4 0 obj")).json(5), "none");

    // Three sections: a table, a stream that moves object 8 into object 6, and a table again. The
    // reported type is that of the newest.
    Pdf mixed(withSection(withObjectStream(first, "8 0 9 3 ", "(a)12", 2), {{5, "1"}}));
    EXPECT_EQ(mixed.json(8) + mixed.json(9), R"({"string":"a"}{"numeric":12})");
    EXPECT_EQ(mixed.info("CrossReferenceType"), "standard");
    // The row calls object 8 member 0, but the stream's header lists 9 first. In the next case two
    // members claim the same offset.
    EXPECT_EQ(Pdf(withObjectStream(first, "9 0 8 3 ", "(a)12", 2)).json(8), "none");
    EXPECT_EQ(Pdf(withObjectStream(first, "8 0 9 0 ", "(a)12", 2)).json(9), "none");
}

TEST(PdfSections, AHybridFileKeepsItsCompressedObjects) {
    const string streams = withObjectStream(document(), "8 0 9 3 ", "(a)12", 2);
    const string hybrid = withSection(streams, {{8, ""}, {9, "13"}}, "/Root 1 0 R/XRefStm " + startXref(streams));
    // With /Prev led past the stream's section, /XRefStm is the one way to it. The table calls
    // object 8 free, yet the stream supplies it; for object 9 the table's own entry wins. The
    // trailer lies behind the table, so this change moves no offset.
    const string file = replaced(hybrid, "/Prev " + startXref(streams), "/Prev " + startXref(document()));
    for (const string& bytes : {file, Pdf(file).sign()}) {
        Pdf pdf(bytes);
        EXPECT_EQ(pdf.json(8) + pdf.json(9), R"({"string":"a"}{"numeric":13})");
    }
    // Signing writes this file anew, without the hybrid entry and with a cross-reference stream.
    EXPECT_FALSE(has(Pdf(file).sign(), "XRefStm"));
    EXPECT_EQ(Pdf(Pdf(file).sign()).info("CrossReferenceType"), "stream");
}

TEST(PdfLoading, WhatIsRefusedAndWhatIsNot) {
    const string good = document();
    // The /Prev that loads points at its own table, since a trailer's length doesn't move the
    // table before it. A one-part /ID, and a page with a font that doesn't exist, load as well.
    const std::pair<string, bool> cases[] = {
        {"", false},
        {"x" + good, false},
        {replaced(good, startXref(good), "20"), false},
        {replaced(good, startXref(good), "99999"), false},
        {replaced(good, "4 1\n", "8388608 1\n"), false},
        {document({}, "", "/Root 9 0 R"), false},
        {document({}, "", "/Root 1 0 R/Encrypt<</V 1>>"), false},
        {document({}, "", "/Root 1 0 R/Prev " + startXref(good)), true},
        {document({}, "", "/Root 1 0 R/ID[<00>]"), true},
        {document({{3, "<</Type/Page/Resources<</Font<</F1 99 0 R>>>>>>"}}), true},
    };
    const TempDir folder;
    Pdf pdf;
    for (const auto& [file, loads] : cases) {
        // A good document is loaded first, so a page count of 0 shows that a failed load empties
        // the object instead of leaving the old file in it.
        ASSERT_TRUE(pdf.load(good));
        EXPECT_EQ(pdf.LoadFile(XString(folder.write("a.pdf", file).c_str())), loads) << file;
        EXPECT_EQ(pdf.get_NumPages(), loads);
    }
    ClsBinData upload;
    appendText(upload.m_data, good);
    EXPECT_TRUE(pdf.LoadBd(upload));
    // Loading must leave the caller's bytes as they were.
    EXPECT_EQ(stringOf(upload.m_data), good);
}

TEST(PdfReports, Structure) {
    // Nothing refers to object 5, and the second section frees object 6.
    Pdf pdf(withSection(document({{5, "<</Type/Page>>"}, {6, "1"}}), {{6, ""}}));
    EXPECT_EQ(pdf.info("FindUnusedObjects"), "5 0, type=dictionary, szEstimate=1\n\n");
    EXPECT_TRUE(has(pdf.info("crossreferencesections"),
                    "1 objects, first object number = 1\n1, (n), offset = 9, genNum = 0, type=dictionary"));
    ClsStringBuilder text;
    ASSERT_TRUE(pdf.ToJsonSb(text));
    Json all(text.m_str.getUtf8());
    // The version, the type of object 5, the mark of a free entry, and a /Size of 6+1.
    EXPECT_EQ(
        all.at("pdfVersion") + all.at("objects.5 0./Type") + all.at("crossRef[1][0][2]") + all.at("trailers[1]./Size"),
        "1.4/Pagef7");

    ClsBinData rewritten;
    pdf.put_UncommonOptions(XString("WriteStandardXref"));
    ASSERT_TRUE(pdf.WriteOptimizedBd(all, rewritten));
    // The update is merged into a single section, and the freed object is gone.
    EXPECT_FALSE(has(stringOf(rewritten.m_data), "/Prev"));
    EXPECT_FALSE(has(stringOf(rewritten.m_data), "6 0 obj"));
    EXPECT_EQ(Pdf(stringOf(rewritten.m_data)).data(4), pdf.data(4));
}

TEST(PdfTextExtraction, LinesAndParagraphs) {
    // A "|" ends a paragraph. A shift of -250 within TJ becomes a space and one of -150 doesn't.
    // At size 12, a step of 14 down starts a line and one of 24 a paragraph, as does a shape drawn
    // between two texts. Text read before an error is kept.
    const string cases[][2] = {
        {"q 1 0 0 1 0 0 cm BT /F1 12 Tf 72 700 Td (Hello) Tj ET Q", "Hello|"},
        {"BT /F1 12 Tf [(a)-250(b)-150(c)] TJ <0102> Tj ET", "a bc😀fi|"},
        {"BT /F1 12 Tf (a ) Tj 0 -14 Td (b) Tj 0 -24 Td (c) Tj ET", "a\nb|c|"},
        {"BT /F1 12 Tf (a) Tj ET 0 0 5 5 re BT (b) Tj ET", "a|b|"},
        {"BT /F1 12 Tf (a) Tj %", "a|failed"},
        {"BT /F1 12 Tf (\\377) Tj ET", "failed"},
        {"BT /F2 12 Tf (a) Tj ET", "failed"},
        {repeated("1 ", 13), "failed"},
    };
    LogNull quiet;
    DataBuffer file, map;
    appendText(file, document({{3, "<</Type/Page/Resources<</Font<</F1 5 0 R>>>>>>"}, {5, "<</ToUnicode 6 0 R>>"}}));
    // Code 1 maps to a surrogate pair and code 2 to two letters; FF is within the code space but
    // has no mapping, so text that uses it fails.
    map.appendStr(
        "1 begincodespacerange <00> <FF> endcodespacerange 1 beginbfchar <01> <D83DDE00> endbfchar\n"
        "2 beginbfrange <20> <7E> <0020>\n<02> <02> [<00660069>] endbfrange");
    _zvPdf doc;
    _zvPdfPage page;
    ASSERT_TRUE(doc.initFromBuffer(file, quiet));
    ASSERT_TRUE(doc.getPage({3, 0}, page, quiet));
    // The font names object 6, which the file doesn't have, so the map is found just because it is
    // stored under that object's key.
    auto* cmap = new _zvPdfCmap;
    cmap->incRefCount();
    ASSERT_TRUE(doc.m_cmaps.hashInsert("6.0", cmap));
    ASSERT_TRUE(cmap->loadPdfCmap(map, quiet));
    for (const auto& [content, expected] : cases) {
        // Each case gets its own extractor, as the paragraphs gather in it.
        PdfContentStream extractor(doc, page, quiet);
        const bool ok = extractor.loadContentStream(content);
        string all;
        for (int i = 0; i < extractor.m_paragraphs.getSize(); ++i) all += extractor.m_paragraphs.strAt(i) + "|"s;
        EXPECT_EQ(all + (ok ? "" : "failed"), expected) << content;
    }
}

}  // namespace
