#include <gtest/gtest.h>

#include <string>

#include "core/log/LogNull.h"
#include "http/TestClient.h"
#include "net/options/_clsHttpProxyClient.h"
#include "windows/platform/Registry.h"
#include "windows/platform/WindowsVersion.h"

namespace {

// Both roots lead to keys of the test's own, in this process.
class Registry : public testing::Test {
  protected:
    void SetUp() override {
        RegDeleteTreeW(HKEY_CURRENT_USER, kOwn);
        const RegKeyOwner user(regOpenOrCreateKeyCurrentUser("Software/RegistryTest/user"));
        const RegKeyOwner machine(regOpenOrCreateKeyCurrentUser("Software/RegistryTest/machine"));
        ASSERT_EQ(RegOverridePredefKey(HKEY_CURRENT_USER, user), ERROR_SUCCESS);
        ASSERT_EQ(RegOverridePredefKey(HKEY_LOCAL_MACHINE, machine), ERROR_SUCCESS);
    }
    void TearDown() override {
        for (const HKEY root : {HKEY_CURRENT_USER, HKEY_LOCAL_MACHINE}) RegOverridePredefKey(root, nullptr);
        RegDeleteTreeW(HKEY_CURRENT_USER, kOwn);
    }
    static void set(HKEY key, const wchar_t* name, DWORD type, const void* bytes, size_t size) {
        ASSERT_EQ(RegSetValueExW(key, name, 0, type, static_cast<const BYTE*>(bytes), size), ERROR_SUCCESS);
    }

    static constexpr const wchar_t* kOwn = L"Software\\RegistryTest";
    LogNull log;
};

TEST_F(Registry, ValuesAreReadAsText) {
    const RegKeyOwner key(regOpenOrCreateKeyCurrentUser("/a//ключ/"));
    const struct {
        DWORD type;
        const void* bytes;
        size_t size;
        const char* text;
    } cases[] = {
        {REG_DWORD, "\xFF\xFF\xFF\xFF", 4, "4294967295"},
        {REG_BINARY, "\x01\xAB\xFF", 3, "01AB FF"},
        {REG_EXPAND_SZ, L"%TEMP%\0x", 16, "%TEMP%"},
        {REG_SZ, L"без конца", 6, "без"},
        {REG_BINARY, "", 0, "failed"},
    };
    for (const auto& c : cases) {
        set(key, L"value", c.type, c.bytes, c.size);
        StringBuffer text;
        EXPECT_STREQ(readCurrentUserValue("a/ключ", "value", text, log) ? text.getString() : "failed", c.text);
    }
    StringBuffer text;
    EXPECT_FALSE(readCurrentUserValue("a/ключ", "other", text, log));
    EXPECT_FALSE(readCurrentUserValue("a/other/ключ", "value", text, log));
    EXPECT_FALSE(readLocalMachineValue("a/ключ", "value", text, log));
}

TEST_F(Registry, OnlyAKeyOpenedForWritingTakesValues) {
    regCloseKeyIfOpened(regOpenOrCreateKeyCurrentUser("a/b"));
    for (const bool readOnly : {true, false}) {
        const RegKeyOwner key(regOpenKeyCurrentUser("a/b/", readOnly, &log));
        EXPECT_EQ(RegSetValueExW(key, L"v", 0, REG_BINARY, nullptr, 0), readOnly ? ERROR_ACCESS_DENIED : ERROR_SUCCESS);
    }
}

TEST_F(Registry, KeysAreListedUntilTheCallbackStops) {
    struct : ZV_RegistryCb {
        void onSubKey(const char* name, bool& stop, LogBase&) override { stop = (seen += name) == last; }
        std::string seen, last;
    } lister;
    for (const char* path : {"top/a", "top/b/below", "top/ц"})
        regCloseKeyIfOpened(regOpenOrCreateKeyLocalMachine(path));
    const RegKeyOwner top(regOpenKeyLocalMachine("top", true, nullptr, false));
    EXPECT_TRUE(regEnumSubKeys(top, lister, log));
    lister.last = "abцab";
    EXPECT_TRUE(regEnumSubKeys(top, lister, log));
    EXPECT_EQ(lister.seen, lister.last);
}

TEST_F(Registry, ReadingAProductsValueMakesItsKey) {
    regCloseKeyIfOpened(regOpenOrCreateKeyLocalMachine("Software"));
    StringBuffer text("old");
    EXPECT_FALSE(readProductValue("Company", "Product", "Dir", text, log));
    set(RegKeyOwner(regOpenKeyLocalMachine("Software/Company/Product", false, nullptr, false)), L"Dir", REG_SZ, L"d",
        4);
    EXPECT_TRUE(readProductValue("Company", "Product", "Dir", text, log));
    EXPECT_STREQ(text.getString(), "d");
}

TEST_F(Registry, TheSystemsProxyServesWhoHasNone) {
    const char* const path = "Software/Microsoft/Windows/CurrentVersion/Internet Settings";
    const RegKeyOwner user(regOpenOrCreateKeyCurrentUser(path)), machine(regOpenOrCreateKeyLocalMachine(path));
    const struct {
        HKEY key;
        std::wstring servers;
        DWORD enable;
        bool tls;
        const char *own, *taken;
    } cases[] = {
        {machine, L"all", 1, false, "", "all:80"},
        {user, L"http=a:8080;https=b:8443", 1, false, "", "a:8080"},
        {user, L"http=a:8080;https=b:8443", 1, true, "", "b:8443"},
        {user, L"http://c:3128/", 1, true, "", "c:3128"},
        {user, L"http=a:8080", 1, true, "", ":80"},
        {user, L"a:8080", 0, false, "", ":80"},
        {user, L"a:8080", 1, false, "own", "own:80"},
    };
    for (const auto& c : cases) {
        set(c.key, L"ProxyServer", REG_SZ, c.servers.c_str(), 2 * c.servers.size() + 2);
        set(c.key, L"ProxyEnable", REG_DWORD, &c.enable, sizeof c.enable);
        _clsHttpProxyClient client;
        client.adoptSystemProxy(c.tls, log);
        EXPECT_FALSE(client.hasHttpProxy());
        client.put_UseIEProxy(true);
        client.put_HttpProxyHostname(XString(c.own));
        client.adoptSystemProxy(c.tls, log);
        EXPECT_EQ(client.m_httpProxyHostname.getUtf8() + (":" + std::to_string(client.m_httpProxyPort)), c.taken);
    }
}

TEST_F(Registry, RequestsGoThroughTheSystemsProxy) {
    const char* const path = "Software/Microsoft/Windows/CurrentVersion/Internet Settings";
    const ScriptedServer proxy(ScriptedServer::httpResponses({response("200 OK", "", "page")}));
    const ScriptedServer tlsProxy(ScriptedServer::httpResponses({response("502 No")}));
    const std::wstring servers = Win32::toWide(("https=" + tlsProxy.address() + ";http=" + proxy.address()).c_str());
    const DWORD on = 1;
    const RegKeyOwner key(regOpenOrCreateKeyCurrentUser(path));
    set(key, L"ProxyServer", REG_SZ, servers.c_str(), 2 * servers.size() + 2);
    set(key, L"ProxyEnable", REG_DWORD, &on, sizeof on);
    TestClient client, tlsClient;
    client.put_UseIEProxy(true);
    tlsClient.put_UseIEProxy(true);
    EXPECT_TRUE(client.get("http://far.test/a")) << client.logText();
    EXPECT_EQ(client.body, "page");
    EXPECT_EQ(proxy.received().rfind("GET http://far.test/a HTTP/1.1\r\n", 0), 0u) << proxy.received();
    EXPECT_FALSE(tlsClient.get("https://far.test/a"));
    EXPECT_EQ(tlsProxy.received().rfind("CONNECT far.test:443 HTTP/1.1\r\n", 0), 0u) << tlsProxy.received();
}

TEST(WindowsVersion, OfTheTestsIsARecentOne) { EXPECT_FALSE(WindowsVersion().isBeforeWindows8()); }

}  // namespace
