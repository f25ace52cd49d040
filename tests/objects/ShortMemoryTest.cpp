/*
 * Runs each entry of kCalls under a ShortMemory guard again and again, with a number that rises by
 * one, until a run is no longer short of memory. A run without the guard gives the expected result
 * first; each guarded run then has to give the same or report failure. An entry finds its inputs
 * in a fresh Data, leaves its output in out or outBytes and returns whether it worked. A new entry
 * in the table is tested without further code.
 */
#include <gtest/gtest.h>

#include <filesystem>
#include <string>

#include "archive/tar/ClsTar.h"
#include "asn1/Asn1.h"
#include "codec/ClsCompression.h"
#include "codec/gzip/ClsGzip.h"
#include "core/log/LogNull.h"
#include "core/platform/Portable.h"
#include "objects/ClsCharset.h"
#include "objects/ClsSecureString.h"
#include "objects/ClsStringArray.h"
#include "objects/ClsStringBuilder.h"
#include "objects/ClsStringTable.h"
#include "objects/csv/ClsCsv.h"
#include "objects/files/ClsFileAccess.h"
#include "publickey/_zvPublicKey.h"
#include "support/Owned.h"
#include "support/ShortMemory.h"
#include "support/TempDir.h"
#include "xml/ClsXml.h"

namespace {

// What a call works on and gives: new for each, so that nothing has been converted before.
struct Data {
    explicit Data(const TempDir& dir) : file(dir.path("file").c_str()), tree(dir.path("tree").c_str()) {
        std::string lines, csv = "a,b\n";
        for (int i = 0; i < 400; ++i) {
            // 7919 and 400 share no factor, so the numbers are 0 to 399, each once and out of
            // order (0, 319, 238, ...): sorting has real work to do.
            lines += "line \xCE\xB1 " + std::to_string(i * 7919 % 400) + "\n";
            // The second cell reads x "y" once its doubled quotes are undone.
            csv += std::to_string(i) + ",\"x \"\"y\"\"\"\n";
        }
        text.setFromUtf8(lines.c_str());
        table.setFromUtf8(csv.c_str());
        // n = 3233, e = 17, and d = 2753 behind so many zeros that it needs memory of its own.
        const std::string d = std::string(400, 'A') + "AArB";
        rsaJwk.append3(R"({"kty":"RSA","n":"DKE","e":"EQ","p":"PQ","q":"NQ","d":")", d.c_str(), "\"}");
        rsaXml.append3("<RSAKeyValue><Modulus>DKE=</Modulus><Exponent>EQ==</Exponent><P>PQ==</P><Q>NQ==</Q><D>",
                       d.c_str(), "</D></RSAKeyValue>");
        bytes.append(lines.data(), static_cast<unsigned int>(lines.size()));
    }
    // An entry fills one of the two outputs; joined, they can be compared without knowing which.
    std::string result() const {
        return out.getUtf8() + std::string(reinterpret_cast<const char*>(outBytes.getDataSafe4()), outBytes.getSize());
    }

    const XString file, tree, utf8{"utf-8"}, utf16{"utf-16"}, iso2022Jp{"iso-2022-jp"}, lineEnd{"\n"},
        xml{"<?xml version=\"1.0\" encoding=\"utf-8\"?><a b=\"c\">d</a>"};
    XString text, table, out;
    DataBuffer bytes, outBytes;
    const StringBuffer ecJwk{R"({"kty":"EC","crv":"P-384","d":"ya-p2EW6dRZrXCFXZ7HWk05Qw9s26JsSe4piKxIPZyE"})"};
    StringBuffer rsaJwk, rsaXml;
};

// Takes the loader as a member pointer, so JWK and XML share the check. If d got lost while
// loading still succeeded, the word would be public instead of private.
bool loadRsa(bool (_zvPublicKey::*load)(const StringBuffer&, LogBase&), const StringBuffer& text, Data& d) {
    LogNull log;
    _zvPublicKey key;
    return (key.*load)(text, log) && d.out.appendUtf8(key.isPrivateKey() ? "private" : "public");
}

// && ends an entry at its first failing step, and o is tested before it is used, since making the
// object can fail as well.
const struct {
    const char* name;
    bool (*call)(Data& d);
} kCalls[] = {
    {"upper case",
     [](Data& d) {
         auto o = make<ClsStringBuilder>();
         return o && o->SetString(d.text) && o->ToUppercase() && o->GetAsString(d.out);
     }},
    {"line ends",
     [](Data& d) {
         auto o = make<ClsStringBuilder>();
         // The size is enough as a result: each of the 400 line ends grows by one byte.
         return o && o->SetString(d.text) && o->ToCRLF() && d.out.appendInt(o->m_str.getSizeUtf8());
     }},
    {"ASN.1",
     [](Data& d) {
         // A sequence of 10 bytes, holding a sequence of two integers (6 bytes) and a null. Two
         // parts inside and two outside give 2 * 10 + 2 = 22.
         static const unsigned char der[] = {0x30, 10, 0x30, 6, 2, 1, 1, 2, 1, 2, 5, 0};
         LogNull log;
         unsigned int consumed;
         Asn1* const root = Asn1::DecodeToAsn(der, sizeof der, consumed, log);
         if (!root) return false;
         const Asn1* const inner = root->getAsnPart(0);
         // A lost inner part gives 0 instead of 22, so an incomplete tree can't pass as whole.
         d.out.appendInt(inner ? inner->numAsnParts() * 10 + root->numAsnParts() : 0);
         // The root's reference is given back here; inner belongs to the tree and isn't released
         // on its own.
         root->decRefCount();
         return true;
     }},
    {"an EC key as JWK",
     [](Data& d) {
         LogNull log;
         _zvPublicKey key;
         return key.loadAnyJwk(d.ecJwk, log) && key.toPrivKeyJwk(d.out.getUtf8Sb_rw(), log);
     }},
    {"an RSA key from JWK", [](Data& d) { return loadRsa(&_zvPublicKey::loadAnyJwk, d.rsaJwk, d); }},
    {"an RSA key from XML", [](Data& d) { return loadRsa(&_zvPublicKey::loadAnyXml, d.rsaXml, d); }},
    {"a range",
     [](Data& d) {
         auto o = make<ClsStringBuilder>();
         // Cuts 500 characters out from position 5, then 9 off the end, so the last text depends
         // on both.
         return o && o->SetString(d.text) && o->GetRange(5, 500, true, d.out) && o->Shorten(9) && o->GetAsString(d.out);
     }},
    {"packed text",
     [](Data& d) {
         XString packed;
         auto o = make<ClsCompression>();
         if (o && kIsWindows) o->put_Algorithm(XString("bz2"));  // it lacks the first choice
         if (o && kIsWindows) o->put_Charset(XString("utf-8"));  // and its ANSI code page lacks Greek
         return o && o->CompressStringENC(d.text, packed, nullptr) && o->DecompressStringENC(packed, d.out, nullptr);
     }},
    {"gzip text",
     [](Data& d) {
         DataBuffer packed;
         auto o = make<ClsGzip>();
         return o && o->CompressString(d.text, d.utf16, packed, nullptr) &&
                o->UncompressString(packed, d.utf16, d.out, nullptr);
     }},
    {"to UTF-16",
     [](Data& d) {
         auto o = make<ClsCharset>();
         return o && o->put_FromCharset(d.utf8) && o->put_ToCharset(d.utf16) && o->ConvertData(d.bytes, d.outBytes);
     }},
    {"to ISO-2022-JP",
     [](Data& d) {
         auto o = make<ClsCharset>();
         return o && o->put_FromCharset(d.utf8) && o->put_ToCharset(d.iso2022Jp) && o->ConvertData(d.bytes, d.outBytes);
     }},
    {"HTML",
     [](Data& d) {
         auto o = make<ClsCharset>();
         return o && o->put_ToCharset(d.utf16) && o->ConvertHtml(d.bytes, d.outBytes);
     }},
    {"a list",
     [](Data& d) {
         auto o = make<ClsStringArray>();
         return o && o->LoadFromText(d.text) && o->SaveToText(d.out);
     }},
    {"a sorted table",
     [](Data& d) {
         auto o = make<ClsStringTable>();
         return o && o->SplitAndAppend(d.text, d.lineEnd, false, false) && o->Sort(true, true) &&
                o->GetStrings(0, 0, false, d.out);
     }},
    {"a secret",
     [](Data& d) {
         auto o = make<ClsSecureString>();
         // Append empties d.text, so this entry can't run twice on the same Data.
         return o && o->Append(d.text) && o->Access(d.out);
     }},
    {"CSV",
     [](Data& d) {
         auto o = make<ClsCsv>();
         return o && o->LoadFromString(d.table) && o->DeleteColumn(0) && o->SaveToString(d.out);
     }},
    {"XML",
     [](Data& d) {
         auto o = make<ClsXml>();
         return o && o->LoadXml(d.xml) && o->GetXml(d.out);
     }},
    {"a text file",
     [](Data& d) {
         auto o = make<ClsFileAccess>();
         return o && o->WriteEntireTextFile(d.file, d.text, d.utf16, true) &&
                o->ReadEntireTextFile(d.file, d.utf16, d.out);
     }},
    {"an archive",
     [](Data& d) {
         auto o = make<ClsTar>();
         return o && o->AddDirRoot(d.tree) && o->WriteTar(d.file, nullptr) && o->ListXml(d.file, d.out, nullptr);
     }},
};

// Whenever memory becomes short, a call fails or does all of its work; nothing is lost in silence.
TEST(ShortMemory, IsNeverMistakenForSuccess) {
    const TempDir dir;
    std::filesystem::create_directories(dir.path("tree/a/b"));
    dir.write("tree/a/one", "1");
    dir.write("tree/a/b/two", "2");
    for (const auto& c : kCalls) {
        Data whole(dir);
        ASSERT_TRUE(c.call(whole)) << c.name;
        // An empty result couldn't be told from one that was lost.
        ASSERT_NE(whole.result(), "") << c.name;
        bool isShort = true;
        for (int n = 0; isShort; ++n) {
            // Built before the guard exists, so its own memory plays no part in the count.
            Data d(dir);
            bool ok;
            {
                // The guard lives only for the call: result() and the messages below need memory
                // themselves.
                const ShortMemory memory(n);
                ok = c.call(d);
                isShort = memory.wasShort();
            }
            // If even the first run isn't short, the entry tests nothing.
            ASSERT_TRUE(isShort || n > 0) << c.name << " took no memory";
            // Success must come with the full result, even if memory was short and the call found
            // a way around it. Failure is excused only by a shortage, so the last run has to
            // succeed.
            EXPECT_TRUE(ok ? d.result() == whole.result() : isShort) << c.name << ", after " << n;
        }
    }
}

}  // namespace
