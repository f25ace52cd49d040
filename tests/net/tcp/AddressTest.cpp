/*
 * Checks how textual settings turn into values: addresses are parsed and written back in one
 * standard form, hosts are sorted into private and public, and setters tidy proxy, bind address
 * and cipher texts. The option checks share one object, so a later setter works on what earlier
 * ones left.
 */
#include "net/NetTest.h"

TEST(Address, TextFormsAreReadAndWritten) {
    // The longest run of zero groups becomes the double colon, and of equal runs the first:
    // 1:0:0:2:0:0:3:4 gives 1::2:0:0:3:4. A single zero group is shortened too.
    const std::pair<const char*, const char*> cases[] = {
        {"010.0.0.1", "10.0.0.1"},
        {"2001:DB8:0:0:0:0:0:1", "2001:db8::1"},
        {"1:0:2:3:4:5:6:7", "1::2:3:4:5:6:7"},
        {"1:0:0:2:0:0:3:4", "1::2:0:0:3:4"},
        {"1:0:2:0:0:0:0:0", "1:0:2::"},
        {"::ffff:102:304", "::ffff:1.2.3.4"},
        {"::1.2.3.4", "::1.2.3.4"},
        {"1:2:3:4:5:6:1.2.3.4", "1:2:3:4:5:6:102:304"},
        {"::", "::"},
        {"::1", "::1"},
    };
    for (const auto& [given, expected] : cases) {
        NetAddress address;
        StringBuffer written;
        EXPECT_TRUE(address.parse(given)) << given;
        address.appendText(written);
        EXPECT_EQ(text(written), expected);
    }
    for (const char* bad : {"", "1.2.3", "1.2.3.4.5", "1..2.3", "256.1.1.1", "1.2.3.4 ", ":1", "1::2::3", "1:2",
                            "10000::", "1:2:3:4:5:6:7:8:9", "1:2:3:4:5:6:7:1.2.3.4", ":::", "beef"})
        EXPECT_FALSE(NetAddress().parse(bad)) << bad;
}

TEST(Address, PrivateNetworksAreKnown) {
    for (const char* address : {"127.0.0.1", "10.9.9.9", "192.168.0.1", "172.16.0.1", "172.31.255.255"})
        EXPECT_TRUE(ZelvaneSocket::isNonRoutableAddress(address)) << address;
    // The private block ends at 172.31 and begins at 172.16, and 10.test is a name despite its
    // start.
    for (const char* address : {"172.32.0.1", "172.15.0.1", "100.1.1.1", "10.test"})
        EXPECT_FALSE(ZelvaneSocket::isNonRoutableAddress(address)) << address;
}

TEST(Options, TextsAreNormalised) {
    _clsTls options;
    XString out;
    options.put_HttpProxyHostname(XString("HTTPS://Proxy.Test:3128/"));
    EXPECT_EQ(text(options.m_httpProxyHostname), "proxy.test:3128");
    // This setter splits off the port and keeps the case; the one above lowers the case and leaves
    // the port in the name.
    options.setProxyHostnameAndPort("Proxy.Test:3128");
    EXPECT_EQ(text(options.m_httpProxyHostname) + std::to_string(options.m_httpProxyPort), "Proxy.Test3128");
    options.setProxyHostnameAndPort("p:abc");
    EXPECT_EQ(options.m_httpProxyPort, 80);
    options.put_ClientIpAddress(XString(" http://192.168.1.5/ "));
    EXPECT_EQ(text(options.m_clientIpAddress), "192.168.1.5");

    for (const auto& [words, bits] :
         {std::pair{"RSA2048, rsa1024", 1024}, {"aes256, RSA2048", 2048}, {"aes256", 2048}}) {
        // The smallest RSA size named wins, whatever its place or case. As the object is reused,
        // the second row must also raise the 1024 of the first.
        options.put_SslAllowedCiphers(XString(words));
        EXPECT_EQ(options.m_minRsaKeyBits, bits) << words;
    }
}
