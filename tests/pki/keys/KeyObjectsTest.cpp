#include <vector>

#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"
#include "pki/keys/ClsPrivateKey.h"
#include "pki/keys/ClsPublicKey.h"
#include "pki/keys/KeyTest.h"
#include "support/AnsiCodePage.h"

namespace {

std::string pkcs8Of(ClsPrivateKey& key) {
    Bytes der;
    return key.GetPkcs8(der) ? der.str() : "no key";
}

bool loadAny(ClsPrivateKey& key, const std::string& bytes, const std::string& password = "") {
    ClsBinData data;
    data.LoadBinary(Bytes(bytes));
    return key.LoadAnyFormat(data, Text(password));
}

const char kAsPkcs8[] = "openssl pkcs8 -topk8 -nocrypt -outform DER -passin pass:пароль ";

TEST(SlowPrivateKey, LoadsEveryFormOfPeer) {
    const AnsiCodePage codePage(1252);
    for (const KeyKind& kind : kKeyKinds) {
        Workshop shop;
        shop.run(kind.generate);
        const std::string expected = shop.run(kAsPkcs8 + std::string("-in key.pem"));
        std::vector<std::string> forms = {"", "-outform DER", "-outform DER | base64", "-aes256"};
        if (strcmp(kind.type, "ed25519") != 0) {
            for (const char* cipher : {"", "-des3", "-des-ede3-cfb", "-aes128", "-aes192", "-aes256", "-des"})
                forms.push_back("-traditional " + std::string(cipher));
        }
        for (const std::string& form : forms) {
            SCOPED_TRACE(kind.type + (" " + form));
            const std::string file =
                shop.run("openssl pkey -provider legacy -provider default -in key.pem " +
                         std::string(has(form, "-aes") || has(form, "-des") ? "-passout pass:пароль " : "") + form);
            ClsPrivateKey key;
            key.put_VerboseLogging(true);
            ASSERT_TRUE(loadAny(key, file, "пароль")) << lastErrorText(key);
            EXPECT_FALSE(has(lastErrorText(key), "пароль"));
            EXPECT_EQ(pkcs8Of(key), expected);
            EXPECT_EQ(key.get_BitLength(), kind.bits);
            EXPECT_EQ(loadAny(key, file, "ключ"), !has(file, "ENCRYPTED"));
            EXPECT_EQ(key.get_IsLoaded(), !has(file, "ENCRYPTED"));
        }
        const std::pair<const char*, const char*> refused[] = {
            {"openssl pkcs8 -topk8 -scrypt -passout pass:x -in key.pem",
             "cause: The password's key is made with scrypt."},
            {"openssl req -x509 -subj /CN=x -outform DER -key key.pem", "cause: The data have no private key"}};
        for (const auto& [command, cause] : refused) {
            ClsPrivateKey key;
            EXPECT_FALSE(loadAny(key, shop.run(command), "x"));
            EXPECT_TRUE(has(lastErrorText(key), cause)) << lastErrorText(key);
        }
    }
}

TEST(SlowPrivateKey, PeerReadsEveryForm) {
    const AnsiCodePage codePage(1252);
    for (const KeyKind& kind : kKeyKinds) {
        SCOPED_TRACE(kind.type);
        Workshop shop;
        shop.run(kind.generate);
        ClsPrivateKey key, again;
        ASSERT_TRUE(key.LoadPemFile(Text(shop.path("key.pem"))));
        const std::string expected = pkcs8Of(key);
        key.put_Pkcs8EncryptAlg(Text("AES256 "));
        ASSERT_TRUE(key.SavePemFile(Text(shop.path("8.pem"))));
        ASSERT_TRUE(key.SavePkcs8PemFile(Text(shop.path("1.pem"))));
        ASSERT_TRUE(key.SavePkcs1File(Text(shop.path("1.der"))));
        ASSERT_TRUE(key.SaveXmlFile(Text(shop.path("xml"))));
        ASSERT_TRUE(key.SavePkcs8EncryptedPemFile(Text("пароль"), Text(shop.path("secret.pem"))));
        for (const char* file : {"8.pem", "1.pem", "1.der", "secret.pem"})
            EXPECT_EQ(shop.run(kAsPkcs8 + std::string("-in ") + file), expected) << file;
        EXPECT_EQ(shop.run("cat 1.pem"), shop.run("cat 8.pem"));
        EXPECT_TRUE(has(shop.run("openssl asn1parse -in secret.pem"), "aes-256-cbc"));
        EXPECT_EQ(shop.run("stat -c %a 8.pem 1.der xml"), "600\n600\n600\n");
        Text jwk;
        EXPECT_TRUE(again.LoadXmlFile(Text(shop.path("xml"))));
        EXPECT_TRUE(again.GetJwk(jwk));
        EXPECT_TRUE(again.LoadJwk(jwk));
        EXPECT_EQ(pkcs8Of(again), expected);

        const Owned<ClsPublicKey> half(key.GetPublicKey());
        ASSERT_TRUE(half && half->SavePemFile(strcmp(kind.type, "rsa") != 0, Text(shop.path("public.pem"))));
        EXPECT_EQ(shop.run("tr -d '\\r' < public.pem"), shop.run("openssl pkey -in key.pem -pubout"));
        EXPECT_EQ(half->get_KeySize(), (kind.bits + 7) / 8 * 8);
    }
}

TEST(PrivateKey, SavingKeepsTheModeOfAnExistingFileForPeer) {
    Workshop shop;
    shop.run("head -c 999 /dev/zero > key && chmod 640 key");
    ClsPrivateKey key;
    ASSERT_TRUE(key.LoadPkcs8(Bytes(kEdPkcs8)));
    ASSERT_TRUE(key.SavePkcs8File(Text(shop.path("key"))));
    EXPECT_EQ(shop.run("stat -c %a key"), "640\n");
    EXPECT_EQ(shop.file("key"), kEdPkcs8);
}

TEST(PrivateKey, OnlyTheApplicationMayPassAPathForAKey) {
    TempDir dir;
    const std::string path = dir.write("k", kEdPkcs8);
    if (path.size() > 99) GTEST_SKIP() << "the temporary folder's name is too long";
    ClsPrivateKey key;
    EXPECT_TRUE(key.LoadPem(Text(path)));
    EXPECT_FALSE(key.loadPem(StringBuffer(path.c_str()), key.mlog()));
    EXPECT_FALSE(key.LoadPemFile(Text(dir.write("link", path))));
}

TEST(PrivateKey, BareValuesAreNoPemXmlOrJwk) {
    const std::string name = "/no/such/folder/and/no/key.pem..";
    ASSERT_EQ(name.size(), 32u);
    ClsPrivateKey key;
    EXPECT_FALSE(key.LoadPem(Text(name)));
    EXPECT_FALSE(key.LoadXml(Text(name)));
    EXPECT_FALSE(key.LoadJwk(Text(name)));
    EXPECT_FALSE(
        key.LoadPem(Text("-----BEGIN PRIVATE KEY-----\n" + std::string(43, 'B') + "=\n-----END PRIVATE KEY-----")));

    const struct {
        size_t size;
        const char *password, *curve;
    } cases[] = {{32, "", "P-256"}, {32, "BITCOIN", "secp256k1"}, {48, "", "P-384"}, {66, "", "P-521"}};
    for (const auto& c : cases) {
        Text jwk;
        ASSERT_TRUE(loadAny(key, '\1' + std::string(c.size - 1, '\x81'), c.password));
        ASSERT_TRUE(key.GetJwk(jwk));
        EXPECT_TRUE(has(jwk.str(), c.curve));
    }
    ASSERT_TRUE(loadAny(key, kEdPkcs8));  // 48 bytes too
    EXPECT_EQ(key.get_BitLength(), 256);
}

TEST(PrivateKey, Ed25519FromHex) {
    ClsPrivateKey key;
    ClsStringBuilder half;
    Text seed, thumbprint;
    ASSERT_TRUE(key.LoadEd25519(Text(" 0420" + kEdSeed), Text()));
    EXPECT_FALSE(key.LoadEd25519(Text(kEdSeed + "00"), Text()));
    EXPECT_FALSE(key.LoadEd25519(Text(kEdSeed), Text("00")));
    ASSERT_TRUE(key.GetRawHex(half, seed));
    EXPECT_EQ(seed.str(), kEdSeed);
    EXPECT_EQ(half.m_str.getUtf8(), kEdPublic);
    ASSERT_TRUE(key.GetJwkThumbprint(Text("sha256"), thumbprint));
    EXPECT_EQ(thumbprint.str(), "kPrK_qmxVWaYVA9wwBF6Iuo3vVzz7TxHCTwXBygrS4k");  // RFC 8037

    ClsPublicKey given;
    _zvPublicKey container;
    ASSERT_TRUE(given.LoadEd25519(Text(kEdPublic)));
    ASSERT_TRUE(given.copyTo(container, key.mlog()));
    EXPECT_TRUE(key.matchesPubKey(container, key.mlog()));
    ASSERT_TRUE(key.LoadEd25519(Text(kEdSeed), Text("ff" + kEdSeed)));
    EXPECT_FALSE(key.matchesPubKey(container, key.mlog()));
}

TEST(PublicKey, PointInEveryText) {
    const std::string x = "6b17d1f2e12c4247f8bce6e563a440f277037d812deb33a0f4a13945d898c296",
                      y = "4fe342e2fe1a7f9b8ee7eb4a7c0f9e162bce33576b315ececbb6406837bf51f5";
    ClsPublicKey key;
    ASSERT_TRUE(key.LoadEcdsa(Text("prime256v1"), Text(x), Text(y)));
    Text texts[6];
    Bytes expected;
    ASSERT_TRUE(key.GetDer(true, expected));
    ASSERT_TRUE(key.GetPem(false, texts[0]));
    ASSERT_TRUE(key.GetXml(texts[1]));
    ASSERT_TRUE(key.GetJwk(texts[2]));
    ASSERT_TRUE(key.GetPkcs8ENC(Text("base64"), texts[3]));
    Bytes(fromHex("04" + x + y)).encodeDB("base64", texts[4].getUtf8Sb_rw());
    texts[5].appendUtf8("no-pty ecdsa-sha2-nistp256 ");
    Bytes(fromHex("00000013") + "ecdsa-sha2-nistp256" + fromHex("00000008") + "nistp256" +
          fromHex("00000041 04" + x + y))
        .encodeDB("base64", texts[5].getUtf8Sb_rw());
    for (const Text& text : texts) {
        Bytes der;
        EXPECT_TRUE(key.LoadFromString(text)) << text.str();
        EXPECT_TRUE(key.GetDer(true, der)) << text.str();
        EXPECT_EQ(der.str(), expected.str());
    }
    EXPECT_FALSE(key.LoadFromString(Text(replaced(texts[5].str(), "nistp256", "nistp384"))));
    EXPECT_FALSE(key.LoadEcdsa(Text("P-256"), Text(y), Text(x)));
    EXPECT_TRUE(key.get_Empty());
}

// ---- The files of SSH programs ----

std::string publicDerOf(const std::string& text) {
    ClsPublicKey key;
    Bytes der;
    EXPECT_TRUE(key.LoadFromString(Text(text))) << lastErrorText(key);
    key.GetDer(true, der);
    return der.str();
}

TEST(SlowSshKeys, FilesOfPeers) {
    for (const char* type : {"rsa -b 1024", "dsa", "ecdsa -b 521", "ed25519"}) {
        if (strcmp(type, "dsa") == 0 && !openSshKnowsDsa()) continue;
        SCOPED_TRACE(type);
        Workshop shop;
        shop.run("ssh-keygen -q -N '' -C 'a comment' -f key -t " + std::string(type));
        shop.write("password", "пароль");
        ClsPrivateKey key;
        ASSERT_TRUE(key.LoadPemFile(Text(shop.path("key")))) << lastErrorText(key);
        const std::string expected = pkcs8Of(key), expectedPublic = publicDerOf(shop.file("key"));
        if (strcmp(type, "ed25519") != 0) {
            ASSERT_TRUE(
                loadAny(key, shop.run("cp key copy && ssh-keygen -q -p -N '' -m PKCS8 -f copy >&2 && cat copy")));
            EXPECT_EQ(pkcs8Of(key), expected);
        }
        EXPECT_EQ(publicDerOf(shop.file("key.pub")), expectedPublic);
        EXPECT_EQ(publicDerOf(shop.run("ssh-keygen -e -f key")), expectedPublic);

        const std::string encrypt = "cp key copy && ssh-keygen -q -p -a 1 -N пароль -f copy >&2 -Z ",
                          convert = "puttygen key -O private -o copy --ppk-param ",
                          lock = " -P --new-passphrase password";
        const std::pair<std::string, bool> forms[] = {
            {encrypt + "aes256-ctr", true},
            {encrypt + "aes128-cbc", true},
            {convert + "version=2", false},
            {convert + "version=3", false},
            {convert + "version=2" + lock, true},
            {convert + "kdf=argon2id,memory=1100,passes=2,parallelism=2" + lock, true},
            {convert + "kdf=argon2i,memory=2048,passes=1" + lock, true},
        };
        for (const auto& [command, isEncrypted] : forms) {
            SCOPED_TRACE(command);
            const std::string file = shop.run("rm -f copy; " + command + " && cat copy");
            ASSERT_TRUE(loadAny(key, file, "пароль")) << lastErrorText(key);
            EXPECT_EQ(pkcs8Of(key), expected);
            EXPECT_EQ(loadAny(key, file, "other"), !isEncrypted);
            if (has(file, "PuTTY")) {
                EXPECT_FALSE(loadAny(key, replaced(file, "a comment", "another"), "пароль"));
            }
        }
    }
}

}  // namespace
