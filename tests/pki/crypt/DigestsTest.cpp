#include "pki/crypt/CryptTest.h"

TEST(CryptDigests, WholeInPiecesAndOfFiles) {
    const struct {
        const char *name, *start;
        size_t size;
    } cases[] = {{"", "a9993e36", 20},
                 {"SHA-256", "ba7816bf", 32},
                 {"sha384", "cb00753f", 48},
                 {"sha512", "ddaf35a1", 64},
                 {"sha3", "3a985da7", 32},
                 {"md2", "da853b0d", 16},
                 {"md4", "a448017a", 16},
                 {"md5", "90015098", 16},
                 {"ripemd128", "c14a1219", 16},
                 {"ripemd160", "8eb208f7", 20},
                 {"ripemd256", "afbd6e22", 32},
                 {"ripemd320", "de4c01b3", 40},
                 {"haval", "", 24},
                 {"blake2b-512", "ba80a53f", 64}};
    const TempDir dir;
    const Text path(dir.write("file", "abc"));
    Crypt crypt;
    crypt->put_KeyLength(200);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        crypt->put_HashAlgorithm(Text(c.name));
        XString whole, other;
        ASSERT_TRUE(crypt->HashStringENC("abc"_x, whole));
        EXPECT_EQ(string(whole.getUtf8()).find(c.start), 0u);
        EXPECT_EQ(whole.getSizeUtf8(), 2 * c.size);
        EXPECT_TRUE(crypt->HashMoreString("dropped"_x));
        EXPECT_TRUE(crypt->HashBeginString("a"_x));
        EXPECT_TRUE(crypt->HashMoreBytes(Bytes("bc")));
        EXPECT_TRUE(crypt->HashFinalENC(other));
        EXPECT_STREQ(other.getUtf8(), whole.getUtf8());
        const bool ofFile = crypt->HashFileENC(path, other, nullptr);
        EXPECT_STREQ(other.getUtf8(), ofFile ? whole.getUtf8() : "");
        EXPECT_TRUE(ofFile);
    }
    XString keyed, ofFile;
    crypt->put_SecretKey(Bytes("key"));
    EXPECT_TRUE(crypt->HashStringENC("abc"_x, keyed));
    EXPECT_TRUE(crypt->HashFileENC(path, ofFile, nullptr));
    EXPECT_STREQ(ofFile.getUtf8(), keyed.getUtf8());
    DataBuffer out;
    crypt->put_SecretKey(Bytes(string(65, 'k')));
    EXPECT_FALSE(crypt->HashBytes(Bytes("abc"), out));
    crypt->put_HashAlgorithm("gost"_x);
    EXPECT_FALSE(crypt->HashBytes(Bytes("abc"), out));
    EXPECT_FALSE(crypt->HashFinal(out));
}

TEST(CryptDigests, MacsAndCrcs) {
    Crypt crypt;
    XString out;
    crypt->put_HashAlgorithm("md5"_x);
    crypt->SetHmacKeyString("Jefe"_x);
    EXPECT_TRUE(crypt->MacStringENC("what do ya want for nothing?"_x, out));
    EXPECT_STREQ(out.getUtf8(), "750c783e6ab0b503eaa86e310a5db738");
    crypt->put_MacAlgorithm("Poly-1305"_x);
    EXPECT_FALSE(crypt->MacStringENC("a"_x, out));
    crypt->SetMacKeyEncoded("85d6be7857556d337f4452fe42d506a80103808afb0db2fd4abff6af4149f51b"_x, "hex"_x);
    EXPECT_TRUE(crypt->MacStringENC("Cryptographic Forum Research Group"_x, out));
    EXPECT_STREQ(out.getUtf8(), "a8061dc1305136c6c22b8baf0c0127a9");
    EXPECT_FALSE(crypt->SetMacKeyEncoded("xyz"_x, "hex"_x));

    const TempDir dir;
    const Text path(dir.write("file", "123456789"));
    for (const char* other : {"crc16", "CRC-32C", "crc32-mpeg2", "bzip2"})
        EXPECT_EQ(crypt->CrcBytes(Text(other), Bytes("123456789")), 0u) << other;
    for (const char* zip : {"CRC-32/ISO-HDLC", "crc32-ieee", "IEEE", "zip", "pkzip", "gzip", "png"})
        EXPECT_EQ(crypt->CrcBytes(Text(zip), Bytes("123456789")), 0xCBF43926u) << zip;
    for (const auto& [name, check] : {std::pair{"CRC-8", 0xF4u}, {"CRC 32", 0xCBF43926u}, {"crc32b", 0xCBF43926u}}) {
        EXPECT_EQ(crypt->CrcBytes(Text(name), Bytes("123456789")), check);
        EXPECT_EQ(crypt->CrcFile(Text(name), path, nullptr), check);
        EXPECT_EQ(crypt->CrcFile(Text(name), Text(dir.path("none")), nullptr), 0u);
        EXPECT_EQ(crypt->CrcFile(Text(name), Text(dir.dir()), nullptr), 0u);
    }
}

TEST(CryptEncodings, Conversions) {
    Crypt crypt;
    XString out, packed;
    const auto got = [&](bool ok) { return ok ? string(out.getUtf8()) : "failed"; };
    EXPECT_EQ(got(crypt->EncodeInt(-1, 8, false, "hex"_x, out)), "00000000FFFFFFFF");
    EXPECT_EQ(got(crypt->EncodeInt(0x10203, 2, true, "hex"_x, out)), "0302");
    EXPECT_EQ(got(crypt->EncodeInt(5, 0, true, "hex"_x, out)), "failed");
    EXPECT_EQ(got(crypt->ReEncode("414243"_x, "hex"_x, "base64"_x, out)), "QUJD");
    EXPECT_EQ(got(crypt->ReEncode("300"_x, "declist"_x, "hex"_x, out)), "failed");
    EXPECT_EQ(got(crypt->ReEncode(""_x, "hex"_x, "base64"_x, out)), "");
    EXPECT_EQ(got(crypt->BytesToString(Bytes(string("\xE9\0b", 3)), "iso-8859-1"_x, out)), "\xC3\xA9");
    EXPECT_EQ(got(crypt->TrimEndingWith("abcxyzxyz"_x, "xyz"_x, out)), "abc");
    EXPECT_EQ(got(crypt->TrimEndingWith("abc"_x, ""_x, out)), "abc");
    EXPECT_EQ(got(crypt->CompressStringENC("\xC3\xA9"_x, packed) && crypt->InflateStringENC(packed, out)), "\xC3\xA9");
    EXPECT_EQ(string(packed.getUtf8()).substr(0, 16), "e1a794b302000000");
    EXPECT_EQ(got(crypt->InflateString(Bytes("not compressed"), out)), "failed");
    EXPECT_EQ(got(crypt->InflateString(Bytes("cut off"), out)), "failed");
}

TEST(CryptEncodings, Invoices) {
    Crypt crypt;
    const auto canonical = [&](const string& json) {
        XString out;
        return crypt->Encode(Bytes(json), "CanonicalizeITIDA"_x, out) ? string(out.getUtf8()) : "failed";
    };
    EXPECT_EQ(canonical(R"({"name":"a\"","items":[1.50,[2,3],{"x":"b"}],"e":[],"o":{}})"),
              R"("NAME""a\"""ITEMS""ITEMS""1.50""ITEMS""2""3""ITEMS""X""b""E""O")");
    EXPECT_EQ(canonical("no json"), "failed");
    crypt->put_UncommonOptions("ItidaCanonFirstDoc"_x);
    EXPECT_EQ(canonical(R"({"documents":[{"a":1},{"b":2}]})"), R"("A""1")");
    EXPECT_EQ(canonical(R"({"documents":[]})"), "failed");
}
