/*
 * Runs the DER decoders over the root certificates of the system, first as they are and then
 * damaged. Intact ones must come back byte for byte from the Asn1 tree, and nearly always from the
 * XML form. Damaged ones go through the full decoder, the one-step decoder, Der::DecodeAsn and the
 * XML conversion, where no result is expected but output and log must stay within limits.
 * LogLength measures the log for that.
 */
#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

#include "asn1/Asn1.h"
#include "asn1/AsnItem.h"
#include "asn1/Der.h"
#include "core/base/ObjectOwner.h"
#include "core/codings/ContentCoding.h"
#include "core/log/LogBase.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "support/Certs.h"
#include "support/Hex.h"
#include "support/Mutations.h"
#include "support/TempDir.h"

using namespace std::string_literals;

namespace {

TEST(DerInput, CertificatesComeOutAsTheyWentIn) {
    LogNull log;
    const std::vector<std::string> all = systemRoots();
    // An empty list would pass all that follows without testing anything, and a short one would
    // make the share at the end meaningless.
    ASSERT_GT(all.size(), 50u);
    size_t identical = 0;
    for (const std::string& der : all) {
        const auto n = static_cast<unsigned int>(der.size());
        unsigned int consumed = 0;
        Asn1* tree = Asn1::DecodeToAsn(bytesOf(der), n, consumed, log);
        ASSERT_TRUE(tree);
        EXPECT_EQ(consumed, n);
        DataBuffer out, given;
        EXPECT_TRUE(tree->EncodeToDer(out, false, log));
        EXPECT_TRUE(out.equals2(der.data(), n));
        tree->decRefCount();

        StringBuffer xml;
        given.append(der.data(), n);
        ASSERT_TRUE(Der::der_to_xml(given, true, false, xml, nullptr, log));
        EXPECT_TRUE(xml.beginsWith("<sequence><sequence>"));
        EXPECT_TRUE(xml.endsWith("</bits></sequence>")) << "the signature is the last element";
        DataBuffer back;
        EXPECT_TRUE(Der::xmlStrToDer(xml, back, log));
        // A difference after the way through XML is counted here and not reported. The limit
        // behind the loop decides: of 140 certificates, 126 have to be identical.
        identical += back.equals2(der.data(), n);
    }
    // What the XML form can't tell apart is rare: T61 texts in another code page, booleans other than FF.
    EXPECT_GE(identical, all.size() * 9 / 10);
}

// Counts what would be written.
class LogLength : public LogBase {
  public:
    bool LogError(const char* text) override {
        length += strlen(text);
        return true;
    }
    bool LogData(const char* name, const char* value) override {
        length += strlen(name) + strlen(value);
        return true;
    }
    // Covers one round only, since the mutation test makes a new log for each input.
    size_t length = 0;
};

// The sanitizers see what the decoders touch, and what comes of the input stays in proportion to it.
TEST(DerInput, SurvivesMutation) {
    const std::vector<std::string> seeds = systemRoots();
    Mutations damaged(6000, "\x30\x80\x00\xFF\x84\x24\x0C\x06\xA0\x03"s);
    damaged.m_most = 8;
    while (damaged.next()) {
        std::string data = damaged.anyOf(seeds);
        // Some rounds take a short piece from anywhere in the certificate, so that decoding also
        // starts in the middle of an element. Near the end of the seed substr returns less than
        // asked for.
        if (damaged.below(2)) data = data.substr(damaged.below(data.size()), 8 + damaged.below(200));
        data = damaged.copyOf(data);
        // On the heap and no longer than it must be, so that reading past the end is noticed.
        const auto n = static_cast<unsigned int>(data.size());
        const std::unique_ptr<unsigned char[]> exact(new unsigned char[n]);
        memcpy(exact.get(), data.data(), n);
        LogLength log;
        unsigned int consumed;
        // Refusing the input is a valid outcome. Only a tree that was made has to encode, and for
        // an input of 100 bytes to no more than 102.
        if (Asn1* tree = Asn1::DecodeToAsn(exact.get(), n, consumed, log)) {
            DataBuffer out, again;
            ASSERT_TRUE(tree->EncodeToDer(out, true, log));
            ASSERT_LE(out.getSize(), n + 2);
            tree->decRefCount();
            // What is written once reads and writes the same.
            tree = Asn1::DecodeToAsn(out.getData2(), out.getSize(), consumed, log);
            ASSERT_TRUE(tree && tree->EncodeToDer(again, true, log) && again.equals(out));
            tree->decRefCount();
        }
        if (Asn1* tree = Asn1::DecodeToAsn_1Step(exact.get(), n, log)) {
            // The result doesn't matter here; the call is made for the memory it touches and the
            // log it writes.
            tree->DecodeInner(damaged.below(2), log);
            tree->decRefCount();
        }
        ObjectOwner item;
        item.m_object = Der::DecodeAsn(exact.get(), n, consumed, log);
        DataBuffer borrowed;
        // Borrowing instead of copying keeps the XML conversion on the block of exact size. That
        // block is declared earlier, so it outlives this buffer.
        borrowed.borrowData(exact.get(), n);
        StringBuffer xml;
        Der::der_to_xml(borrowed, damaged.below(2), damaged.below(2), xml, nullptr, log);
        // For an input of 100 bytes this allows 2600 bytes of XML and 23000 of log. The fixed
        // parts leave room for tiny inputs, whose messages are longer than they are.
        ASSERT_LE(xml.getSize(), 25 * n + 100);
        ASSERT_LE(log.length, 30 * n + 20000);
    }
}

}  // namespace
