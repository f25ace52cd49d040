#include <map>
#include <sstream>

#include "Jose.h"
#include "peers/TestCa.h"
#include "support/Command.h"

namespace {

// Gathers tokens of ours, and gets for each what the judge read in it and a token of the judge's with the same header.
class SlowJosePeer : public testing::Test {
  protected:
    struct Job {
        std::string header, keyFile, secret, theirs;
    };

    std::string keyFile(const std::string& kind) {
        if (kind == "RSA") return TestCa::shared().rsaLeaf().keyFile;
        if (!keys.count(kind)) {
            keys[kind] = dir.path(kind);
            const std::string how = kind == "ED25519" ? kind : "EC -pkeyopt ec_paramgen_curve:" + kind;
            EXPECT_EQ(runCommand("openssl genpkey -algorithm " + how + " -out " + keys[kind]), 0);
        }
        return keys[kind];
    }

    void add(const Job& job, const XString& token, bool compact) {
        const std::string ours = token.getUtf8();
        lines += "{\"header\":" + job.header + ",\"compact\":" + (compact ? "true" : "false") +
                 ",\"token\":" + (ours[0] == '{' ? ours : '"' + ours + '"') +
                 (job.secret.empty() ? ",\"pem\":\"" + job.keyFile : ",\"secret\":\"" + base64url(job.secret)) +
                 "\"}\n";
        jobs.push_back(job);
        expected.push_back(ours.empty() ? "" : "{}");
    }

    void judge() {
        std::string output, read;
        ASSERT_EQ(
            runCommand("/usr/bin/python3 -W ignore '" TEST_DATA_DIR "/jose/judge.py' < " + dir.write("jobs", lines),
                       &output),
            0)
            << output;
        std::istringstream answers(output);
        for (size_t i = 0; i < jobs.size(); ++i) {
            std::getline(std::getline(answers, read, '\t'), jobs[i].theirs);
            EXPECT_EQ(read, expected[i]) << jobs[i].header;
        }
    }

    TempDir dir;
    std::map<std::string, std::string> keys;
    std::vector<Job> jobs;
    std::vector<std::string> expected;
    std::string lines;
};

TEST_F(SlowJosePeer, SignaturesGoBothWays) {
    const std::string secret(64, 'k');
    for (const std::string family : {"HS", "RS", "PS", "ES"}) {
        for (const std::string bits : {"256", "384", "512"}) {
            const Job job{"{\"alg\":\"" + family + bits + "\"}",
                          keyFile(family != "ES"  ? "RSA"
                                  : bits == "512" ? "P-521"
                                                  : "P-" + bits),
                          family == "HS" ? secret : "", ""};
            const KeyPair key(TempDir::read(job.keyFile));
            ClsJws jws;
            jws.SetPayload(X("{}"), X("utf-8"), false);
            jws.SetProtectedHeader(0, *json(job.header));
            jws.SetMacKey(0, X(secret), X("utf-8"));
            jws.SetPrivateKey(0, *key.secret);
            XString token;
            for (int form = 0; form < 3; ++form) {
                jws.put_PreferCompact(form == 0);
                jws.put_PreferFlattened(form == 1);
                ASSERT_TRUE(jws.CreateJws(token));
                add(job, token, form == 0);
            }
            if (family == "PS") continue;
            ClsJwt jwt;
            ASSERT_TRUE(family == "HS" ? jwt.CreateJwt(X(family + bits), X("{}"), X(secret), token)
                                       : jwt.CreateJwtPk(X(family + bits), X("{}"), *key.secret, token));
            add(job, token, true);
        }
    }
    add({R"({"alg":"EdDSA"})", keyFile("ED25519"), "", ""}, XString(), true);
    judge();
    for (const Job& job : jobs) {
        const KeyPair key(TempDir::read(job.keyFile));
        ClsJws jws;
        jws.SetMacKey(0, X(secret), X("utf-8"));
        jws.SetPublicKey(0, *key.open);
        EXPECT_TRUE(job.header[9] == 'd' || (jws.LoadJws(X(job.theirs)) && jws.Validate(0) == 1)) << job.header;
        if (job.theirs[0] == '{' || job.header[8] == 'P') continue;
        ClsJwt jwt;
        EXPECT_TRUE(job.secret.empty() ? jwt.VerifyJwtPk(X(job.theirs), *key.open)
                                       : jwt.VerifyJwt(X(job.theirs), X(secret)))
            << job.header;
    }
}

TEST_F(SlowJosePeer, EncryptionsGoBothWays) {
    const std::pair<std::string, size_t> encs[] = {{"A128CBC-HS256", 32}, {"A192CBC-HS384", 48}, {"A256CBC-HS512", 64},
                                                   {"A128GCM", 16},       {"A192GCM", 24},       {"A256GCM", 32}};
    const std::pair<std::string, std::string> algs[] = {{"RSA1_5", "RSA"},
                                                        {"RSA-OAEP", "RSA"},
                                                        {"RSA-OAEP-256", "RSA"},
                                                        {"ECDH-ES", "P-256"},
                                                        {"ECDH-ES+A128KW", "P-521"},
                                                        {"ECDH-ES+A192KW", "P-384"},
                                                        {"ECDH-ES+A256KW", "P-256"},
                                                        {"dir", "0"},
                                                        {"A128KW", "16"},
                                                        {"A192KW", "24"},
                                                        {"A256KW", "32"},
                                                        {"A128GCMKW", "16"},
                                                        {"A192GCMKW", "24"},
                                                        {"A256GCMKW", "32"},
                                                        {"PBES2-HS256+A128KW", "5"},
                                                        {"PBES2-HS384+A192KW", "5"},
                                                        {"PBES2-HS512+A256KW", "5"}};
    const auto giveKeys = [](ClsJwe& jwe, const Job& job) {
        if (!job.secret.empty())
            return jwe.SetWrappingKey(0, X(job.secret), X("utf-8")) && jwe.SetPassword(0, X(job.secret));
        const KeyPair key(TempDir::read(job.keyFile));
        return jwe.SetPublicKey(0, *key.open) && jwe.SetPrivateKey(0, *key.secret);
    };
    int round = 0;
    for (const auto& [alg, kind] : algs) {
        for (const auto& [enc, cekSize] : encs) {
            const std::string start = "{\"alg\":\"" + alg + "\",\"enc\":\"" + enc +
                                      (++round % 5 ? "\",\"apu\":\"QWxpY2U\"" : "\",\"zip\":\"DEF\"");
            Job job{start + "}", "", "", ""};
            if (isdigit(kind[0]))
                job.secret.assign(kind == "0" ? cekSize : stoi(kind), 'k');
            else
                job.keyFile = keyFile(kind);
            ClsJwe jwe;
            ASSERT_TRUE(giveKeys(jwe, job));
            jwe.SetProtectedHeader(*json(start + R"(,"iv":"AAAAAAAAAAAAAAAA","p2s":"c2FsdHNhbHQ","p2c":1000})"));
            jwe.put_PreferCompact(round % 3 == 0);
            jwe.put_PreferFlattened(round % 3 == 1);
            if (round % 2) jwe.SetAad(X("seen"), X("utf-8"));
            XString token;
            ASSERT_TRUE(jwe.Encrypt(X("{}"), X("utf-8"), token)) << lastErrorText(jwe);
            add(job, token, round % 2);
        }
    }
    judge();
    for (const Job& job : jobs) {
        ClsJwe jwe;
        giveKeys(jwe, job);
        EXPECT_EQ(decrypted(jwe, job.theirs), "from the judge") << job.header << lastErrorText(jwe);
    }

    // A bad RSA block must look like any other wrong key.
    const Job& rsa = jobs[0];
    ClsJwe jwe;
    giveKeys(jwe, rsa);
    std::string damaged = rsa.theirs;
    char& inKey = damaged[damaged.find('.') + 20];
    inKey = inKey == 'A' ? 'B' : 'A';
    EXPECT_EQ(decrypted(jwe, damaged), "refused");
    EXPECT_TRUE(logs(jwe, "tag does not match"));
    EXPECT_FALSE(logs(jwe, "PKCS"));
}

}  // namespace
