/*
 * Checks the SASL answers against the worked examples of RFC 2195 and RFC 2831, and which host
 * names count as Gmail. In the digest test one login object serves from challenge to server check,
 * because checkRspauth gets no names or nonces and must rely on what digestMd5 left in it.
 */
#include <gtest/gtest.h>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "mail/common/_zvCramMD5.h"
#include "mail/common/_zvDigestMD5.h"
#include "mail/common/MailProviders.h"
#include "mime/MimeTest.h"

static std::string base64(const std::string& text) {
    StringBuffer out;
    out.appendBase64(reinterpret_cast<const unsigned char*>(text.data()), static_cast<unsigned int>(text.size()));
    return out.getString();
}

TEST(Sasl, CramMd5GivesTheExampleOfItsRfc) {
    DataBuffer challenge;
    challenge.appendStr("<1896.697170952@postoffice.reston.mci.net>");
    StringBuffer out;
    _zvCramMD5::generateData("tim", "tanstaaftanstaaf", challenge, out);
    EXPECT_STREQ(out.getString(), "tim b913a602c7eda7a495b4e6e7334d3890");
}

TEST(Sasl, DigestMd5GivesTheExampleOfItsRfcAndChecksTheServer) {
    LogNull log;
    _zvDigestMD5 login;
    // Fixed beforehand to the cnonce of the RFC's example, as the response is hashed over it and
    // could not be predicted otherwise.
    login.m_cnonce.setString("OA6MHXh6VqTrRk");
    StringBuffer out;
    const auto answers = [&](const std::string& rest) {
        const std::string challenge = base64("realm=\"elwood.innosoft.com\",nonce=\"OA6MG9tEQGm2hh\"," + rest);
        return login.digestMd5("chris", "secret", "AUTHENTICATE", "imap", challenge.c_str(), out, log);
    };
    // The list names auth-int first and has a blank after the comma, yet auth must be picked.
    ASSERT_TRUE(answers("qop=\"auth-int, auth\",algorithm=md5-sess,charset=utf-8"));
    EXPECT_STREQ(out.getString(),
                 "charset=utf-8,username=\"chris\",realm=\"elwood.innosoft.com\",nonce=\"OA6MG9tEQGm2hh\",nc=00000001,"
                 "cnonce=\"OA6MHXh6VqTrRk\",digest-uri=\"imap/elwood.innosoft.com\","
                 "response=d388dad90d4bbd760a152321f2143af7,qop=auth");
    EXPECT_TRUE(login.checkRspauth(base64("rspauth=ea40f60335c427b5527b84dbabcdfffd").c_str(), log));
    // The client's own response, merely echoed, proves nothing: the server's value is hashed
    // without the word AUTHENTICATE and so differs.
    EXPECT_FALSE(login.checkRspauth(base64("rspauth=d388dad90d4bbd760a152321f2143af7").c_str(), log));
    EXPECT_FALSE(answers("qop=\"auth-int\",algorithm=md5-sess"));
    EXPECT_FALSE(answers("qop=\"auth\",algorithm=sha1"));
}

TEST(MailProviders, AreKnownByWholeLabels) {
    EXPECT_TRUE(MailProviders::isGmail("SMTP.Gmail.com"));
    // The right ending, but no dot before it.
    EXPECT_FALSE(MailProviders::isGmail("notgmail.com"));
    EXPECT_FALSE(MailProviders::isGmail("gmail.com.example"));
}
