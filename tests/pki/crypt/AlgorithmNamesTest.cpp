// What a name means here is what it means to OpenSSL, or it is refused.
#include <map>

#include "core/log/LogNull.h"
#include "crypto/CryptDefs.h"
#include "crypto/hash/_zvHash.h"
#include "pki/crypt/CryptTest.h"

namespace {

// Two digits make a byte, so this is 32 bytes, as many as AES-256 takes. Shorter keys are cut from
// its front.
const string kKey = "000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f";
const string kIv = "f0f1f2f3f4f5f6f7f8f9fafbfcfdfeff";
// Once a provider is named, OpenSSL no longer loads the default one by itself, so both are named.
// The legacy one is needed for MD4, RC4, single DES and Blowfish.
const string kProviders = " -provider legacy -provider default";

// The digits at the start of what a command prints.
string hexOf(const string& command) {
    // Feeds the four bytes "data", without a line break, to the command and keeps the leading run
    // of hex digits in lower case. Colons are skipped because openssl kdf prints them between
    // bytes: "AB:CD" and a line break give "abcd".
    string printed, digits;
    runCommand("printf data | openssl " + command, &printed);
    for (const char c : printed) {
        if (isxdigit(c)) digits += static_cast<char>(tolower(c));
        if (!isxdigit(c) && c != ':') break;
    }
    return digits;
}

// The HMAC, in hex.
string opensslHmac(const string& name) {
    // 6b6579 is "key" in hex, the same key that ourHmac sets as text.
    return hexOf("mac -digest " + name + " -macopt hexkey:6b6579" + kProviders + " HMAC");
}

// Puts the name through three ways in: the hash property, once for a digest and once for an HMAC,
// and the argument of Pbkdf2. Only the HMAC is returned for comparison; the other two results
// count towards a refusal.
string ourHmac(const Crypt& crypt, const char* name) {
    XString digest, mac, key;
    crypt->put_HashAlgorithm(Text(name));
    crypt->SetMacKeyString("key"_x);
    const bool hashed = crypt->HashStringENC("data"_x, digest);
    const bool maced = crypt->HmacStringENC("data"_x, mac);
    const bool derived = crypt->Pbkdf2("pw"_x, "utf-8"_x, Text(name), "73616c74"_x, 2, 400, "hexlower"_x, key);
    // A name counts as refused only if all three fail. If just some do, the HMAC's text is
    // returned, which can't equal "refused", so a case that expects a refusal doesn't pass by
    // halves.
    if (!hashed && !maced && !derived) {
        EXPECT_TRUE(
            crypt.logged((string("\"") + name + "\" names no hash algorithm that is known here. Taken are").c_str()));
        return "refused";
    }
    return mac.getUtf8();
}

}  // namespace

TEST(AlgorithmNamesPeer, HashesAreEqualOrRefused) {
    // The second is the digest's name in OpenSSL, or null where a refusal is expected. An empty
    // name means SHA-1. A relative such as SHA-512/256 has to be refused and not taken for
    // SHA-512, and so has a misspelling like sha265.
    const std::pair<const char*, const char*> cases[] = {
        {"sha1", "sha1"},
        {"", "sha1"},
        {"SHA", "sha1"},
        {"SHA1Managed", "sha1"},
        {"SHA1CryptoServiceProvider", "sha1"},
        {"sha-224", "sha224"},
        {"SHA2-256", "sha256"},
        {" SHA_256 ", "sha256"},
        {"hmacWithSHA256", "sha256"},
        {"rsa-sha256", "sha256"},
        {"SHA256withRSA", "sha256"},
        {"2.16.840.1.101.3.4.2.1", "sha256"},
        {"http://www.w3.org/2001/04/xmlenc#sha256", "sha256"},
        {"sha384WithRSAEncryption", "sha384"},
        {"SHA-512", "sha512"},
        {"sha3-224", "sha3-224"},
        {"sha3", "sha3-256"},
        {"SHA3_384", "sha3-384"},
        {"sha3-512", "sha3-512"},
        {"BLAKE2b512", "blake2b512"},
        {"md4", "md4"},
        {"MD5", "md5"},
        {"ripemd160", "ripemd160"},
        {"RMD160", "ripemd160"},
        {"sha512256", nullptr},
        {"SHA-512/256", nullptr},
        {"sha2", nullptr},
        {"sha265", nullptr},
        {"whirlpool", nullptr},
        {"blake2s256", nullptr},
        {"shake256", nullptr},
        {"sm3", nullptr},
        {"md5-sha1", nullptr},
        {"none", nullptr},
        {"1.3.6.1.4.1.1722.12.2.2.8", nullptr},
    };
    const Crypt crypt;
    std::map<string, string> theirs;
    for (const auto& [name, peer] : cases) {
        // Runs openssl once for a digest and not once for a name: the seven names of sha256 share
        // one result.
        if (peer && theirs[peer].empty()) theirs[peer] = opensslHmac(peer);
        EXPECT_EQ(ourHmac(crypt, name), peer ? theirs[peer] : "refused") << name;
    }
    XString key;
    // 400 bits are the 50 bytes of -keylen. RIPEMD-160 yields 20 at a time, so the key is made of
    // three blocks, the last cut to 10.
    ASSERT_TRUE(crypt->Pbkdf2("pw"_x, "utf-8"_x, "ripemd160"_x, "73616c74"_x, 2, 400, "hexlower"_x, key));
    EXPECT_EQ(key.getUtf8(),
              hexOf("kdf -keylen 50 -kdfopt digest:ripemd160 -kdfopt pass:pw -kdfopt salt:salt -kdfopt iter:2" +
                    kProviders + " PBKDF2"));
}

TEST(AlgorithmNamesPeer, CiphersAndModesAreEqualOrRefused) {
    // keyBits counts bits but ivSize counts bytes. What a name says beyond the cipher has to agree
    // with the other settings: "aes-256" is refused with a 128-bit key and "aes-256-gcm" in cbc,
    // while "AES/CTR/NoPadding" is taken in ctr, which has no padding anyway.
    const struct {
        const char *cipher, *mode;
        int keyBits, ivSize;
        const char* peer;
    } cases[] = {
        {"AES", "CBC", 256, 16, "aes-256-cbc"},
        {"aes-128", "cbc", 128, 16, "aes-128-cbc"},
        {"rijndael", " e-c-b ", 192, 0, "aes-192-ecb"},
        {"aes256", "cfb", 256, 16, "aes-256-cfb"},
        {"aes-256-cbc", "CBC/PKCS7", 256, 16, "aes-256-cbc"},
        {"AES/CBC/PKCS5Padding", "cbc", 128, 16, "aes-128-cbc"},
        {"RijndaelManaged", "cbc", 256, 16, "aes-256-cbc"},
        {"AesManaged", "cbc", 256, 16, "aes-256-cbc"},
        {"AES/CTR/NoPadding", "ctr", 256, 16, "aes-256-ctr"},
        {"AES/CFB/NoPadding", "cfb", 128, 16, "aes-128-cfb"},
        {"aes", "ofb", 256, 16, "aes-256-ofb"},
        {"aes", "ctr", 256, 16, "aes-256-ctr"},
        {"chacha20", "xts", 256, 12, "chacha20"},  // it has no mode to look at
        {"Triple-DES", "cbc", 192, 8, "des-ede3-cbc"},
        {"des", "cbc", 64, 8, "des-cbc"},
        {"blowfish2", "cbc", 128, 8, "bf-cbc"},
        {"RC4", "cbc", 128, 0, "rc4"},
        {"RC4-128", "cbc", 128, 0, "rc4"},
        {"aes-256", "cbc", 128, 16, nullptr},
        {"aes-256-gcm", "cbc", 256, 16, nullptr},
        {"AES/CBC/NoPadding", "cbc", 256, 16, nullptr},
        {"DES-EDE3", "cbc", 192, 8, nullptr},  // was AES
        {"triple des", "cbc", 192, 8, nullptr},
        {"aes", "cfb128", 256, 16, nullptr},  // was ECB
        {"aes", "xts", 256, 16, nullptr},
        {"aes", "cts", 256, 16, nullptr},
        {"aes", "cfb8", 256, 16, nullptr},
        {"aes", "", 256, 16, nullptr},
        {"chacha20-poly1305", "cbc", 256, 16, nullptr},
        {"camellia", "cbc", 256, 16, nullptr},
        {"rijndael-256", "cbc", 256, 16, nullptr},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(string(c.cipher) + " " + c.mode);
        Crypt crypt;
        crypt->put_CryptAlgorithm(Text(c.cipher));
        crypt->put_CipherMode(Text(c.mode));
        // A digit holds 4 bits, so 192 bits are 48 digits.
        const string key = kKey.substr(0, static_cast<size_t>(c.keyBits) / 4);
        crypt->SetEncodedKey(Text(key), "hex"_x);
        // All 16 bytes are set even where the cipher takes 8 or none. The peer gets only the first
        // ivSize bytes, so equal output shows that the rest has no effect. For chacha20 it gets 8
        // zeros and 24 digits, which are 16 bytes again.
        crypt->SetEncodedIV(Text(kIv), "hex"_x);
        // Theirs begins with the counter.
        const string iv = (c.ivSize == 12 ? "00000000" : "") + kIv.substr(0, static_cast<size_t>(c.ivSize) * 2);
        EXPECT_EQ(
            crypt.encrypt("data"),
            c.peer
                ? openssl(string("enc -") + c.peer + " -K " + key + (c.ivSize ? " -iv " + iv : "") + kProviders, "data")
                : "failed");
    }
    // The refusal also has to tell which name was at fault.
    Crypt crypt;
    crypt->put_CryptAlgorithm("camellia"_x);
    EXPECT_EQ(crypt.encrypt("data"), "failed");
    EXPECT_TRUE(crypt.logged("\"camellia\" names no cipher"));
}

// GCM is named by both the cipher and the mode here, and the two agree, so the first failure can
// only be due to the IV.
TEST(AlgorithmNames, GcmNeedsAnIv) {
    Crypt crypt;
    crypt->SetEncodedKey(Text(kKey), "hex"_x);
    crypt->put_CryptAlgorithm("AES/GCM/NoPadding"_x);
    crypt->put_CipherMode("aes-gcm"_x);
    EXPECT_EQ(crypt.encrypt("data"), "failed");
    EXPECT_TRUE(crypt.logged("needs an IV"));
    crypt->RandomizeIV();
    const string sealed = crypt.encrypt("data");
    // GCM doesn't pad, and the tag stays in the object instead of the output: four bytes in, four
    // bytes out. The decryption below relies on that tag, so it has to follow the encryption on
    // the same object.
    EXPECT_EQ(sealed.size(), 4u);
    EXPECT_EQ(crypt.decrypt(sealed), "data");
    // It has the right length but doesn't fit the tag.
    EXPECT_EQ(crypt.decrypt("date"), "failed");
    // These are 17 bytes, one more than the 16 that are taken elsewhere.
    crypt->SetEncodedIV("000102030405060708090a0b0c0d0e0f01"_x, "hex"_x);
    EXPECT_EQ(crypt.encrypt("data"), "failed") << "its end would be left out";
}

// Earlier versions encrypted in ECB under many names of modes, with AES under those of ciphers, and made keys with
// SHA-1 under those of hashes.
TEST(AlgorithmNames, WhatTheyMeantStillDecrypts) {
    const string plain = "what was encrypted so";
    // One object encrypts in plain ECB, the other has to open that while set to the name. Neither
    // has an IV.
    for (const char* name : {"aes-gcm", "aes-cbc", "xts", "cfb-128", "ofb128"}) {
        Crypt former, crypt;
        for (const Crypt* c : {&former, &crypt}) (*c)->SetEncodedKey(Text(kKey), "hex"_x);
        former->put_CipherMode("ecb"_x);
        crypt->put_CipherMode(Text(name));
        EXPECT_EQ(crypt.decrypt(former.encrypt(plain)), plain) << name;
    }
    // Now only the cipher's name differs. The first object keeps the cipher and mode it starts
    // with.
    for (const char* name : {"desede", "triple des", "aes-256-gcm"}) {
        Crypt former, crypt;
        for (const Crypt* c : {&former, &crypt}) (*c)->SetEncodedKey(Text(kKey), "hex"_x);
        crypt->put_CryptAlgorithm(Text(name));
        EXPECT_EQ(crypt.decrypt(former.encrypt(plain)), plain) << name;
    }

    Crypt pbes1;  // "blake2b-512" was SHA-1, filled up with zeros
    pbes1->put_CryptAlgorithm("pbes1"_x);
    pbes1->put_HashAlgorithm("blake2b-512"_x);
    pbes1->put_PbesPassword("pw"_x);
    pbes1->SetEncodedSalt("0102030405060708"_x, "hex"_x);
    // 24 bytes: the 21 of the text and 3 of padding, up to the next multiple of 8.
    EXPECT_EQ(pbes1.decrypt(fromHex("37FF898C005F5F7D92190F907EB1AB559D1EDB2526B485E4")), plain);

    const Bytes salt("salt"), iv(string(16, 'i'));
    for (const char* name : {"sha224", "SHA2-256", "ripemd160", "blake2b-512", "whirlpool"}) {
        SCOPED_TRACE(name);
        // One object gets the hash's name, the other keeps the hash it starts with. All else is
        // the same for both, so only the derived key can differ.
        Crypt crypt, former;
        crypt->put_HashAlgorithm(Text(name));
        for (const Crypt* c : {&former, &crypt}) {
            (*c)->put_CryptAlgorithm("pbes2"_x);
            (*c)->put_PbesAlgorithm("aes"_x);
            (*c)->put_PbesPassword("pw"_x);
            (*c)->put_Salt(salt);
            (*c)->put_IterationCount(2);
            (*c)->put_IV(iv);
        }
        // One byte of padding, as behind 31, may fit both keys.
        for (size_t size = 1; size < 31; ++size) {
            const string text = string(size, 't');
            // What was made with the starting hash has to open under the name, at each length of
            // padding from 2 to 16 bytes.
            EXPECT_EQ(crypt.decrypt(former.encrypt(text)), text);
            const string sealed = crypt.encrypt(text);
            // A refused encryption compares the text with itself and so passes here; the next
            // check settles which name may be refused.
            EXPECT_EQ(sealed == "failed" ? text : crypt.decrypt(sealed), text);
            // Only whirlpool, which isn't known, refuses to encrypt. It still decrypts, as checked
            // above.
            EXPECT_EQ(sealed == "failed", string(name) == "whirlpool");
        }
    }
}

TEST(AlgorithmNames, MacsAndSignaturesGoWithTheirHash) {
    LogNull log;
    constexpr int kSha256 = _zvHash::idSha256, kSha1 = _zvHash::idSha1;
    for (const char* name : {"hmac-sha256", "HmacSHA256"}) {
        const int mac = CryptDefs::macAlg_strToInt(name);
        EXPECT_TRUE(CryptDefs::isMac(mac, kSha256, log)) << name;
        EXPECT_FALSE(CryptDefs::isMac(mac, kSha1, log)) << name;
    }
    // A name without a hash, such as "PSS", fits both hashes. One that contains a hash fits that
    // one alone, and an unknown name fits none.
    const struct {
        const char* name;
        bool isPss, fitsSha256, fitsSha1;
    } cases[] = {
        {"pkcs-v1_5", false, true, true}, {"rsaEncryption", false, true, true}, {"SHA256withRSA", false, true, false},
        {"RS256", false, true, false},    {"ecdsa-sha256", false, true, false}, {"rsa-pss-sha256", true, true, false},
        {"PSS", true, true, true},        {"PS256", false, false, false},       {"x", false, false, false},
    };
    for (const auto& c : cases) {
        const int id = CryptDefs::signingAlg_strToInt(c.name);
        EXPECT_EQ(CryptDefs::isPss(id), c.isPss) << c.name;
        EXPECT_EQ(CryptDefs::isSigningAlg(id, kSha256, log), c.fitsSha256) << c.name;
        EXPECT_EQ(CryptDefs::isSigningAlg(id, kSha1, log), c.fitsSha1) << c.name;
    }
}

TEST(AlgorithmNames, KeysThatWereDerivedWithSha1StillDecrypt) {
    // 384 bits are 96 digits: the first 64 are a key of 32 bytes, the other 32 an IV of 16. Key
    // and IV go to the same object that derived them.
    const auto deriveKeyAndIv = [](const Crypt& crypt, const char* hash) {
        XString both;
        EXPECT_TRUE(crypt->Pbkdf2("pw"_x, "utf-8"_x, Text(hash), "73616c74"_x, 2, 384, "hex"_x, both));
        const string hex = both.getUtf8();
        crypt->SetEncodedKey(Text(hex.substr(0, 64)), "hex"_x);
        crypt->SetEncodedIV(Text(hex.substr(64)), "hex"_x);
    };
    for (const char* mode : {"cbc", "gcm"}) {
        for (const char* hash : {"ripemd160", "sha224", "blake2b-512"}) {
            SCOPED_TRACE(hash);
            Crypt former, crypt;
            former->put_CipherMode(Text(mode));
            crypt->put_CipherMode(Text(mode));
            deriveKeyAndIv(former, "sha1");
            deriveKeyAndIv(crypt, hash);
            const string sealed = former.encrypt("data"), resealed = crypt.encrypt("data");
            // The named hash must really have been used for new data; if SHA-1 were still behind
            // it, both would be equal.
            EXPECT_NE(sealed, resealed);
            EXPECT_EQ(crypt.decrypt(resealed), "data");
            XString tag;
            former->GetEncodedAuthTag("hex"_x, tag);
            // Until here crypt holds the tag of its own encryption, which the decryption of
            // resealed needed. To open former's data in gcm it has to be given former's tag first.
            crypt->SetEncodedAuthTag(tag, "hex"_x);
            EXPECT_EQ(crypt.decrypt(sealed), "data");
        }
    }
}

TEST(AlgorithmNames, EncodingsThatDontExist) {
    Crypt crypt;
    XString out;
    // "a2V5" is "key" in base64. utf-8 is a charset and no encoding of bytes, so no key comes of
    // it.
    crypt->SetHmacKeyEncoded("a2V5"_x, "utf-8"_x);
    EXPECT_FALSE(crypt->HmacStringENC("data"_x, out));
    EXPECT_TRUE(crypt.logged("or in an unknown one"));
    crypt->SetHmacKeyEncoded("a2V5"_x, "base64"_x);
    EXPECT_TRUE(crypt->HmacStringENC("data"_x, out));
    crypt->SetHmacKeyEncoded("xyz"_x, "hex"_x);
    EXPECT_FALSE(crypt->HmacStringENC("data"_x, out)) << "under an empty key";

    crypt->SetEncodedKey(Text(kKey), "hex"_x);
    const string sealed = crypt.encrypt("data");
    // Under an unknown encoding the text still gives a key that opens what was sealed with kKey,
    // but nothing new may be encrypted with it.
    crypt->SetEncodedKey("AAECAwQFBgcICQoLDA0ODxAREhMUFRYXGBkaGxwdHh8="_x, "base-sixty-four"_x);
    EXPECT_EQ(crypt.decrypt(sealed), "data");
    EXPECT_EQ(crypt.encrypt("data"), "failed");
    crypt->put_EncodingMode("hax"_x);
    // Sets a good key again, so that the refusal can only come from the encoding of the output.
    crypt->SetEncodedKey(Text(kKey), "hex"_x);
    EXPECT_FALSE(crypt->EncryptStringENC("data"_x, out));
}
