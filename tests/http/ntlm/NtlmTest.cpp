#include "core/log/LogNull.h"
#include "http/ClientSupport.h"
#include "http/ntlm/ClsNtlm.h"
#include "http/ntlm/NtlmHashes.h"
#include "http/ntlm/NtlmMessage.h"
#include "support/Hex.h"

namespace {

// The example of MS-NLMP 4.2.
struct Example : ClsNtlm {
    explicit Example(const char* flags = "ABCHMQ", const char* encoding = "hex") {
        put_EncodingMode("hex");
        put_ServerChallenge(X("0123456789abcdef"));
        put_ClientChallenge(X("aaaaaaaaaaaaaaaa"));
        put_EncodingMode(encoding);
        put_Flags(X(flags));
        put_UserName(X("User"));
        put_Domain(X("Domain"));
        put_Password(X("Password"));
        put_TargetName(X("Server"));
        put_NetBiosDomainName(X("Domain"));
        put_NetBiosComputerName(X("Server"));
        EXPECT_TRUE(GenType1(type1)) << lastErrorText(*this);
        EXPECT_TRUE(GenType2(type1, type2)) << lastErrorText(*this);
        EXPECT_TRUE(GenType3(type2, type3)) << lastErrorText(*this);
    }
    X type1, type2, type3;
};

TEST(Ntlm, PublishedValues) {
    const struct {
        const char *flags, *lm, *nt;
    } cases[] = {
        {"AH", "98DEF7B87F88AA5DAFE2DF779688A172DEF11C7D5CCDEF13", "67C43011F30298A2AD35ECE64F16331C44BDBED927841F94"},
        {"BHI", "67C43011F30298A2AD35ECE64F16331C44BDBED927841F94", "67C43011F30298A2AD35ECE64F16331C44BDBED927841F94"},
        {"AHIQU", "AAAAAAAAAAAAAAAA00000000000000000000000000000000",
         "7537F803AE367128CA458204BDE7CAF81E97ED2683267232"},
    };
    for (const auto& c : cases) {
        Example ntlm(c.flags);
        EXPECT_FALSE(has(lastErrorText(ntlm), c.nt));
        X xml;
        EXPECT_TRUE(ntlm.ParseType3(ntlm.type3, xml));
        EXPECT_TRUE(has(xml.str(), "\t<username>User</username>\r\n"));
        EXPECT_EQ(between(xml.str(), "<lmChallengeResponse>", "<"), c.lm);
        EXPECT_EQ(between(xml.str(), "<ntChallengeResponse>", "<"), c.nt);
    }
    LogNull log;
    NtlmMessage type2;
    DataBuffer key, nt, lm;
    ASSERT_TRUE(type2.readType2(Bytes(fromHex(Example().type2.str())), log));
    NtlmHashes::NTOWFv2(X("Password"), X("User"), X("Domain"), key, log);
    NtlmHashes::computeNtlmV2Response(key, {type2.serverChallenge, Bytes(string(8, '\xaa'))}, Bytes(string(8, 0)),
                                      type2.targetInfo, nt, lm);
    EXPECT_EQ(toHex(lm), "86c35097ac9cec102554764a57cccc19aaaaaaaaaaaaaaaa");
    EXPECT_EQ(toHex(nt).substr(0, 32), "68cd0ab851e51c96aabc927bebef6a1c");
}

TEST(Ntlm, LayoutAndTheServersSide) {
    ClsNtlm plain;
    X message;
    plain.put_EncodingMode("hex");
    plain.put_Domain(X("DOM"));
    plain.put_Workstation(X("<S"));
    EXPECT_TRUE(plain.GenType1(message));
    EXPECT_EQ(message.str(), "4E544C4D535350000100000007B2080003000300200000000200020023000000444F4D3C53");
    X xml;
    EXPECT_TRUE(plain.ParseType1(message, xml));
    EXPECT_TRUE(has(xml.str(), "<workstation>&lt;S</workstation>\r\n</ntmlType1>"));
    EXPECT_FALSE(plain.GenType2(message, xml));  // it asks for a target name

    Example client;
    for (const char* password : {"Password", "password"}) {
        ClsNtlm server;
        server.put_EncodingMode("hex");
        server.put_Password(X(password));
        EXPECT_TRUE(server.LoadType3(client.type3));
        EXPECT_TRUE(server.GenType3(client.type2, message));
        EXPECT_EQ(server.CompareType3(client.type3, message), *password == 'P');
    }
    const X withoutProof("4E544C4D5353500003" + string(110, '0'));
    EXPECT_TRUE(plain.ParseType3(withoutProof, xml));
    EXPECT_FALSE(plain.CompareType3(withoutProof, withoutProof));
    client.put_UserName(X(string(32768, 'u')));
    EXPECT_FALSE(client.GenType3(client.type2, message));
}

TEST(Ntlm, DamagedMessages) {
    Example ntlm;
    X out;
    for (const string& whole : {ntlm.type1.str(), ntlm.type2.str(), ntlm.type3.str()}) {
        for (size_t at = 0; at < whole.size(); at += 2) {
            const X cut(whole.substr(0, at)), changed(string(whole).replace(at, 2, "FF"));
            EXPECT_FALSE(ntlm.ParseType1(cut, out) || ntlm.ParseType3(cut, out) ||
                         (at < 64 && ntlm.GenType3(cut, out)));
            const bool read =
                ntlm.ParseType1(changed, out) || ntlm.ParseType2(changed, out) || ntlm.ParseType3(changed, out);
            EXPECT_FALSE(read && at < 14);
        }
    }
    EXPECT_FALSE(ntlm.ParseType3(X(ntlm.type3.str().replace(32, 8, "F0FFFFFF")), out));
}

// Lets the client in whose NTLMv2 proof is right, on the connection that was challenged.
ScriptedServer::Script askingForNtlm(const string& refusal, const string& challengeField, const string& answerField) {
    return [=](Conversation& c) {
        const Example server("ABCHMQ", "base64");
        const auto refuse = [&](const string& value) {
            c.send(response(refusal, challengeField + ": " + value + "\r\n"));
        };
        for (string request; !(request = c.readHttpMessage()).empty();) {
            DataBuffer bytes, key, nt, lm;
            bytes.appendEncoded(between(request, "\n" + answerField + ": NTLM ", "\r").c_str(), "base64");
            LogNull log;
            NtlmMessage message;
            if (!message.readType3(bytes, 437, log)) {
                refuse(message.readType1(bytes, log) ? "NTLM " + server.type2.str() : "NTLM");
                continue;
            }
            const string blob = stringOf(message.ntResponse);
            NtlmHashes::NTOWFv2(X("Password"), X("User"), X("Domain"), key, log);
            NtlmHashes::computeNtlmV2Response(key, {Bytes(fromHex("0123456789abcdef")), Bytes(blob.substr(32, 8))},
                                              Bytes(blob.substr(24, 8)), Bytes(blob.substr(44, blob.size() - 48)), nt,
                                              lm);
            if (!nt.equals(message.ntResponse)) {
                refuse("NTLM");
                continue;
            }
            if (request.rfind("CONNECT", 0) == 0 && c.send("HTTP/1.1 200 OK\r\n\r\n")) request = c.readHttpMessage();
            c.send(response("200 OK", "", "in:" + payloadOf(request)));
        }
    };
}

TEST(Ntlm, LogsInToServersAndProxies) {
    ScriptedServer server(askingForNtlm("401 No", "WWW-Authenticate", "Authorization"));
    ScriptedServer proxy(askingForNtlm("407 No", "Proxy-Authenticate", "Proxy-Authorization"));
    for (const char* password : {"Password", "wrong"}) {
        const bool isRight = *password == 'P';
        X text;
        ClsHttp direct, indirect;
        direct.put_Login(X("User"));
        direct.put_LoginDomain(X("Domain"));
        direct.put_Password(X(password));
        EXPECT_EQ(bodyOf(direct.PostJson(X(server.url()), X("{}"), nullptr)), isRight ? "in:{}" : "");
        direct.CloseAllConnections(nullptr);
        EXPECT_EQ(direct.QuickGetStr(X(server.url()), text, nullptr), isRight);
        const int connections = server.connectionCount();
        direct.put_Password(X("another"));  // who doesn't get the connection that has logged in
        EXPECT_FALSE(direct.QuickGetStr(X(server.url()), text, nullptr));
        EXPECT_GT(server.connectionCount(), connections);
        indirect.setProxyHostnameAndPort(proxy.address().c_str());
        indirect.put_ProxyAuthMethod(X("NTLM"));
        indirect.put_ProxyLogin(X("User"));
        indirect.put_ProxyLoginDomain(X("Domain"));
        indirect.put_ProxyPassword(X(password));
        EXPECT_EQ(indirect.QuickGetStr(X("http://far.test/"), text, nullptr), isRight) << lastErrorText(indirect);
    }
}

}  // namespace
