/*
 * Builds small PDF files as strings and drives the PDF classes with plain strings, so that a test
 * can compare one value. Objects map a number to its text; document() fills in a one-page file
 * around them and withSection() appends them with a table and trailer, counting offsets as it
 * goes. withObjectStream() appends a compressed section in the same way, and the result can be fed
 * to either function again. Json and Pdf turn a failed lookup into "none", and Pdf::sign() a
 * failed signing into an empty text.
 */
#pragma once

#include <gtest/gtest.h>

#include <map>
#include <string>

#include "codec/deflate/ZelvaneDeflate.h"
#include "json/ClsJsonObject.h"
#include "objects/ClsBinData.h"
#include "pdf/ClsPdf.h"
#include "pki/cert/ClsCert.h"
#include "support/Certs.h"
#include "support/TempDir.h"
#include "support/Texts.h"

using std::string;
using std::to_string;
using Objects = std::map<int, string>;  // an empty text is a free entry

inline string fixture(const string& name) { return TempDir::read(TEST_DATA_DIR "/pdf/" + name); }

inline string repeated(const string& text, size_t count) {
    string all;
    while (count--) all += text;
    return all;
}

inline string deflated(const string& plain) {
    DataBuffer in, out;
    LogNull quiet;
    in.borrowData(plain.data(), static_cast<unsigned int>(plain.size()));
    ZelvaneDeflate::deflateDb(true, in, out, 6, nullptr, quiet);
    return stringOf(out);
}

// The length is counted here, so it is right for whatever data is given; tests that need a wrong
// one write the stream out by hand.
inline string stream(const string& entries, const string& data) {
    return "<<" + entries + "/Length " + to_string(data.size()) + ">>stream\n" + data + "\nendstream";
}

// Skips the nine letters of the last "startxref"; stoul passes over the line break and stops at
// the first character after the number. The file must have such an entry.
inline string startXref(const string& file) { return to_string(std::stoul(file.substr(file.rfind("startxref") + 9))); }

// The file with one more section, a table.
inline string withSection(string file, const Objects& objects, const string& trailer = "/Root 1 0 R") {
    // Read before the file grows, so it names the section that was the newest until now. The first
    // section has no /Prev.
    const string prev = has(file, "startxref") ? "/Prev " + startXref(file) : "";
    string table = "xref\n0 1\n0000000000 65535 f \n";
    // Each object gets a subsection of its own, so the numbers may have gaps.
    for (const auto& [number, text] : objects) {
        // The row has to be made before the object is appended, as the file's size is where the
        // object will begin. In a new file the first one begins at 9, the length of "%PDF-1.4\n",
        // and its row reads "0000000009 00000 n ".
        const string offset = to_string(text.empty() ? 0 : file.size());
        table += to_string(number) + " 1\n" + string(10 - offset.size(), '0') + offset +
                 (text.empty() ? " 00001 f \n" : " 00000 n \n");
        if (!text.empty()) file += to_string(number) + " 0 obj\n" + text + "\nendobj\n";
    }
    // The highest number of this section plus one, so an update with few objects may give a
    // smaller /Size than the section before it.
    const string size = to_string(objects.empty() ? 1 : objects.rbegin()->first + 1);
    return file + table + "trailer\n<<" + trailer + "/Size " + size + prev + ">>\nstartxref\n" +
           to_string(file.size()) + "\n%%EOF\n";
}

// One page in the objects 1 to 4, unless they are given.
inline string document(Objects objects = {}, const string& inCatalog = "", const string& trailer = "/Root 1 0 R") {
    // insert() keeps what is already in the map, so a caller's own objects 1 to 4 win. With an own
    // object 1, `inCatalog` has no effect.
    objects.insert({{1, "<</Type/Catalog/Pages 2 0 R" + inCatalog + ">>"},
                    {2, "<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 612 792]>>"},
                    {3, "<</Type/Page/Parent 2 0 R/Resources<<>>/Contents 4 0 R>>"},
                    {4, stream("", "100 300 200 50 re f")}});
    return withSection("%PDF-1.4\n", objects, trailer);
}

// Object 6 holds `members`; the stream that lists them is object 7, and its offset is the last "startxref".
inline string withObjectStream(string file, const string& header, const string& members, int count) {
    using namespace std::string_literals;
    // Goes into two bytes of the row below, so the file must be shorter than 65536 bytes here.
    const size_t at = file.size();
    const string prev = "/Prev " + startXref(file);
    file += "6 0 obj" +
            stream("/Type/ObjStm/Filter/FlateDecode/N " + to_string(count) + "/First " + to_string(header.size()),
                   deflated(header + members)) +
            " endobj\n";
    // Rows of 1, 2 and 1 bytes: object 6 lies at the offset `at`, while 8 and 9 are the members 0
    // and 1 of object 6.
    const string rows = "\1"s + char(at >> 8) + char(at) + "\0\2\0\6\0\2\0\6\1"s;
    return file + "7 0 obj" + stream("/Type/XRef/Root 1 0 R/Size 10/W[1 2 1]/Index[6 1 8 2]" + prev, rows) +
           " endobj\nstartxref\n" + to_string(file.size()) + "\n%%EOF\n";
}

struct Json : ClsJsonObject {
    explicit Json(const string& text = "{}") { Load(XString(text.c_str())); }
    string at(const string& path) {
        XString value;
        return StringOf(XString(path.c_str()), value) ? value.getUtf8() : "none";
    }
    string text() {
        XString all;
        Emit(all);
        return all.getUtf8();
    }
};

struct Pdf : ClsPdf {
    Pdf() = default;
    // A failed load fails the test but doesn't end it.
    explicit Pdf(const string& file) { EXPECT_TRUE(load(file)) << log(); }

    bool load(const string& file) {
        ClsBinData bytes;
        appendText(bytes.m_data, file);
        return LoadBd(bytes);
    }
    string log() const { return lastErrorText(*this); }

    void signWith(const string& pem) {
        ClsCert cert;
        DataBuffer bytes;
        EXPECT_TRUE(appendText(bytes, pem));
        EXPECT_TRUE(cert.LoadFromBinary(bytes));
        EXPECT_TRUE(SetSigningCert(cert));
        m_hasSigner = true;
    }
    // Empty after a failure.
    string sign(const string& options = "{}") {
        // The signer is set at the first signing, and one set earlier by signWith() is kept.
        if (!m_hasSigner) signWith(fixture("signer.pem"));
        // The signed file is read back while the folder still exists. The document in memory isn't
        // replaced by it, so a test can sign from the same state again.
        const TempDir folder;
        Json json(options);
        return SignPdf(json, XString(folder.path("signed.pdf").c_str()), nullptr)
                   ? TempDir::read(folder.path("signed.pdf"))
                   : "";
    }

    // A digit for each signature.
    string verdicts() {
        string all;
        for (int i = 0; i < get_NumSignatures(); ++i) all += VerifySignature(i, findings) ? '1' : '0';
        return all;
    }
    string signer(int index) {
        ClsCert cert;
        return GetSignerCert(index, cert) ? commonName(cert.getCertificateDoNotDelete()) : "none";
    }
    string json(int objNum) {
        Json out;
        return GetObjectJson(objNum, 0, out) ? out.text() : "none";
    }
    string data(int objNum) {
        ClsBinData out;
        return GetStreamData(objNum, 0, out) ? stringOf(out.m_data) : "none";
    }
    string info(const char* key) {
        XString out;
        return GetPdfInfo(XString(key), out) ? out.getUtf8() : "none";
    }
    // Of a signature's field, which has its dictionary under "/V".
    string field(int index, const string& path) {
        Json out;
        GetSignaturesJson(out);
        return out.at("signatures[" + to_string(index) + "]." + path);
    }

    // Shared by the calls that report something, so read it before the next one writes to it.
    Json findings;

  private:
    bool m_hasSigner = false;
};
