/*
 * Checks how OCSP replies are parsed into a JSON object. One reply is produced by the openssl
 * command with a fresh CA and a small index, and its fields are read back by path. The others are
 * short hex strings that carry an error status or are malformed. All parsing in a test goes into
 * the same JSON object, so at and all show what the latest call to parse has left there.
 */
#include <gtest/gtest.h>

#include "asn1/Der.h"
#include "core/base/_clsOwner.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "json/ClsJsonObject.h"
#include "support/Command.h"
#include "support/Hex.h"
#include "support/TempDir.h"

namespace {

class OcspReply : public testing::Test {
  protected:
    void SetUp() override { m_owner.m_object = m_json = ClsJsonObject::createNewCls(); }
    int parse(const std::string& bytes) {
        DataBuffer reply;
        reply.append(bytes.data(), static_cast<unsigned int>(bytes.size()));
        return Der::parseOcspReply(reply, *m_json, m_log);
    }
    std::string at(const char* path) {
        StringBuffer value;
        m_json->sbOfPathUtf8(path, value, m_log);
        return value.getString();
    }
    std::string all() {
        StringBuffer value;
        m_json->emitToSb(value, m_log);
        return value.getString();
    }

    LogNull m_log;
    _clsOwner m_owner;
    ClsJsonObject* m_json = nullptr;
};

TEST_F(OcspReply, OfPeer) {
    const TempDir dir;
    // The serial numbers are hex, like those on the command line below. 1001 is valid, 1002 is
    // revoked, and 1003 isn't listed, so the responder reports it as unknown.
    dir.write("index",
              "V\t491231235959Z\t\t1001\tunknown\t/CN=good\n"
              "R\t491231235959Z\t240102030405Z,keyCompromise\t1002\tunknown\t/CN=revoked\n");
    std::string output;
    ASSERT_EQ(
        runCommand("cd " + dir.dir() +
                       " && (openssl req -x509 -newkey rsa:1024 -nodes -keyout key -out ca -subj /CN=ca -days 9 && "
                       "openssl ocsp -issuer ca -serial 0x1001 -serial 0x1002 -serial 0x1003 -reqout request && "
                       "openssl ocsp -index index -CA ca -rsigner ca -rkey key -resp_key_id -reqin request "
                       "-respout reply -ndays 1) 2>&1",
                   &output),
        0)
        << output;
    ASSERT_EQ(parse(TempDir::read(dir.path("reply"))), 0);
    EXPECT_EQ(at("responseStatus"), "0");
    EXPECT_EQ(at("responseTypeName"), "ocspBasic");
    EXPECT_EQ(at("response.responderIdChoice"), "KeyHash");
    // The CA signs the reply itself, and -resp_key_id names the signer by the hash of its key, so
    // both hashes come from the same key.
    EXPECT_EQ(at("response.responderKeyHash"), at("response.cert[0].issuerKeyHash"));
    // 15 is the length of a time such as 20240102030405Z.
    EXPECT_EQ(at("response.dateTime").size(), 15u);
    // The columns are status, serial number, time and reason of the revocation. The two-digit year
    // of the index comes back with four digits, and keyCompromise is reason 1.
    const char* const expected[][4] = {
        {"0", "1001", "", ""}, {"1", "1002", "20240102030405Z", "1"}, {"2", "1003", "", ""}};
    for (int i = 0; i < 3; ++i) {
        // Gives the i in the paths below its value, so the same path reads another entry in each
        // round.
        m_json->put_I(i);
        EXPECT_EQ(at("response.cert[i].status"), expected[i][0]);
        EXPECT_EQ(at("response.cert[i].serialNumber"), expected[i][1]);
        EXPECT_EQ(at("response.cert[i].revocationTime"), expected[i][2]);
        EXPECT_EQ(at("response.cert[i].revocationReason"), expected[i][3]);
        EXPECT_EQ(at("response.cert[i].hashAlg"), "SHA-1");
        EXPECT_EQ(at("response.cert[i].thisUpdate").size(), 15u);
        // Comparing the times as strings works because they have a fixed length and run from the
        // year down to the second.
        EXPECT_GT(at("response.cert[i].nextUpdate"), at("response.cert[i].thisUpdate"));
    }
}

TEST_F(OcspReply, WithoutResponse) {
    EXPECT_EQ(parse(fromHex("30030a0106")), 6);
    EXPECT_EQ(all(), "{\"responseStatus\":6}");
    // The return value isn't simply the status: 6 is returned as it is, while 3 gives -1 but is
    // still recorded in the JSON.
    EXPECT_EQ(parse(fromHex("30030a0103")), -1);
    EXPECT_EQ(all(), "{\"responseStatus\":3}");
    // Nothing, a cut header, an empty sequence, a status of two bytes, a status without its outer
    // sequence, and a status 0 with no readable reply behind it.
    for (const char* bad : {"", "30", "3000", "30040a020001", "0a0100", "300b0a0100a00630040601000500"})
        EXPECT_EQ(parse(fromHex(bad)), -1) << bad;
}

}  // namespace
