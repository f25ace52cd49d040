
/*
 * Feeds the PDF code files that are built to exhaust time or memory, or are damaged at random, and
 * expects it to give up or answer within bounds. Most checks are simply that the calls return. The
 * last test also compares the bytes covered by a signature that still verifies with those of the
 * undamaged file.
 */
#include "PdfTest.h"
#include "support/Mutations.h"

using namespace std::string_literals;

namespace {

void useAll(Pdf& pdf) {
    Json out;
    pdf.get_NumPages();
    pdf.GetDss(out);
    pdf.GetUnsignedSigFields(out);
    pdf.sign(R"({"appearance":{"y":"under","text":[]}})");
}

string ref(int objNum) { return to_string(objNum) + " 0 R "; }

// Each would take years, or all memory, if it were believed.
TEST(SlowPdfHostile, LoopsAndBombs) {
    Objects pages, lengths, nested;
    // Each of 100 levels names the next one twice, which makes 2^100 paths from 100 small objects,
    // and no page at their end.
    for (int i = 10; i < 110; ++i) pages[i] = "<</Type/Pages/Kids[" + ref(i + 1) + ref(i + 1) + "]>>";
    pages[2] = "<</Type/Pages/Kids[10 0 R]>>";
    EXPECT_EQ(Pdf(document(pages)).get_NumPages(), 0);

    // The length of each stream is the next object, so reading object 10 leads through nearly
    // 20000 others.
    for (int i = 10; i < 20000; ++i) lengths[i] = "<</Length " + ref(i + 1) + ">>stream\n\nendstream";
    EXPECT_EQ(Pdf(document(lengths)).data(10), "none");

    Pdf selfish(document({{3, "<</Type/Page/Parent 3 0 R>>"},
                          {5, "[" + repeated(ref(6), 10) + "]"},
                          {6, "[" + repeated(ref(5), 10) + "]"}},
                         "/DSS<</VRI 5 0 R>>"));
    useAll(selfish);
    Objects shared;
    // 25 levels of ten references each: 10^25 paths, though no object refers back to itself.
    for (int i = 10; i < 35; ++i) shared[i] = "[" + repeated(ref(i + 1), 10) + "]";
    Json store;
    EXPECT_TRUE(Pdf(document(shared, "/DSS<</VRI 10 0 R>>")).GetDss(store));

    string fields;
    for (int i = 10; i < 60000; ++i) {
        // A string that is never closed. Read to the end of the file for each object, the work
        // would grow with the square of their number.
        nested[i] = "(";
        fields += ref(i);
    }
    Pdf overlapping(document(nested, "/AcroForm<</Fields[" + fields + "]>>"));
    useAll(overlapping);

    const string bomb = deflated(string(300 << 20, '\0'));
    // Inflating it once is costly already, and the list of certificates names it 1000 times.
    Pdf exploding(document({{5, stream("/Filter/FlateDecode", bomb)}},
                           "/Metadata 5 0 R/DSS<</Certs[" + repeated(ref(5), 1000) + "]>>"));
    EXPECT_EQ(exploding.data(5), "none");
    useAll(exploding);

    const string rows = deflated(string(8000000, '\0'));
    string file = "%PDF-1.5\n", prev;
    for (int i = 0; i < 100; ++i) {
        const string at = to_string(file.size());
        // One byte per entry, so a small compressed stream stands for 8 million entries. /Prev
        // links all 100 sections together, 800 million entries in all.
        file += "1 0 obj" + stream("/Type/XRef/W[1 0 0]/Size 8000000/Filter/FlateDecode" + prev, rows) +
                " endobj\nstartxref\n" + at + "\n";
        prev = "/Prev " + at;
    }
    EXPECT_FALSE(exploding.load(file));
}

// Each would take gigabytes as a dictionary and as JSON, if it were a little larger.
TEST(SlowPdfHostile, ValuesOfTwoBytes) {
    const string field = document({{5, "<</FT/Sig/V 8 0 R>>"}}, "/AcroForm<</Fields[5 0 R]>>");
    // Every two slashes are an empty name as key and another as value: 8 million entries from 16
    // MiB.
    EXPECT_EQ(Pdf(withObjectStream(field, "8 0 ", "<<" + string(16 << 20, '/') + ">>", 1)).get_NumSignatures(), 0);

    Pdf pdf(document({{5, "<</FT/Sig/V 8 0 R>>"}, {8, "[" + string(5000000, '/') + "]"}},
                     "/AcroForm<</Fields[5 0 R]>>/DSS<</VRI 8 0 R>>"));
    EXPECT_EQ(pdf.verdicts(), "0");
    EXPECT_EQ(pdf.findings.at("validated"), "false");
    EXPECT_LT(pdf.findings.SizeOfArray(XString("signatureDictionary")), 5000000);
    EXPECT_FALSE(pdf.GetDss(pdf.findings));
}

TEST(SlowPdfHostile, WhatVerifiesWholeIsUnchanged) {
    const string options = R"({"appearance":{"text":[]}})";
    const string seeds[] = {Pdf(Pdf(document()).sign(options)).sign(options), Pdf(fixture("pdftex.pdf")).sign(options),
                            fixture("ghostscript.pdf"), Pdf(fixture("encrypted.pdf")).sign(options)};
    Mutations damaged(1500, "0129 R<>[]()/\\%-\n\0"s);
    damaged.m_mostlyInPlace = true;
    damaged.m_most = 3;
    Pdf pdf;
    int numValid = 0;
    while (damaged.next()) {
        const string& seed = damaged.anyOf(seeds);
        const string file = damaged.copyOf(seed);
        if (!pdf.load(file)) continue;
        for (int i = 0; i < pdf.get_NumSignatures(); ++i) {
            if (!pdf.VerifySignature(i, pdf.findings)) continue;
            auto range = [&](int n) {
                return std::stoul(pdf.findings.at("signatureDictionary./ByteRange[" + to_string(n) + "]"));
            };
            // The byte range holds two pairs of offset and length. Damage is allowed only outside
            // of them.
            ASSERT_EQ(file.substr(0, range(1)) + file.substr(range(2), range(3)),
                      seed.substr(0, range(1)) + seed.substr(range(2), range(3)));
            ++numValid;
        }
        useAll(pdf);
        pdf.info("AllObjectsInfo");
    }
    // Without this the test would pass even if no damaged file ever verified.
    EXPECT_GT(numValid, 0);
}

}  // namespace
