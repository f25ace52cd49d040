#include <gtest/gtest.h>

#include <string>

#include "core/base/RefCountedObjectOwner.h"
#include "core/containers/ScoredStrings.h"
#include "core/log/_zvLogger.h"
#include "core/progress/SocketParams.h"
#include "net/connection/Socket2.h"
#include "net/dns/DnsCache.h"
#include "net/dns/ZelvaneResolve.h"
#include "net/options/_clsTls.h"
#include "net/tcp/ZelvaneSocket.h"
#include "support/SystemStandIns.h"
// clang-format off
#include "core/platform/Win32.h"
#include <windns.h>
// clang-format on

namespace {

int openLists = 0;

// With room for more strings than the one that is declared.
struct Record : DNS_RECORDA {
    PSTR more[2];
};

DNS_RECORDA* newRecord(WORD type, std::initializer_list<const char*> texts, WORD preference, DNS_RECORDA* next) {
    Record* const record = new Record{};
    record->pNext = next;
    record->wType = type;
    if (type == DNS_TYPE_TEXT) {
        record->Data.TXT.dwStringCount = texts.size();
        memcpy(record->Data.TXT.pStringArray, texts.begin(), texts.size() * sizeof(PSTR));
    } else {
        record->Data.MX = {const_cast<PSTR>(*texts.begin()), preference, 0};
    }
    return record;
}

DNS_STATUS WINAPI query(PCSTR name, WORD type, DWORD, void*, DNS_RECORDA** records, void*) {
    if (strcmp(name, "none.test") == 0) return DNS_INFO_NO_RECORDS;
    DNS_RECORDA* list = nullptr;
    if (strcmp(name, "full.test") == 0 && type == DNS_TYPE_TEXT)
        list = newRecord(type, {"A", "B"}, 0, newRecord(type, {"C"}, 0, nullptr));
    if (strcmp(name, "full.test") == 0 && type == DNS_TYPE_MX)
        list = newRecord(type, {"far"}, 20, newRecord(type, {"first"}, 10, newRecord(type, {"second"}, 10, nullptr)));
    *records = newRecord(DNS_TYPE_CNAME, {"alias"}, 0, list);
    ++openLists;
    return 0;
}

void WINAPI freeRecords(DNS_RECORDA* record, DNS_FREE_TYPE) {
    --openLists;
    while (record) delete static_cast<Record*>(std::exchange(record, record->pNext));
}

const StandInFunction standIns[] = {{"DnsQuery_A", query}, {"DnsRecordListFree", freeRecords}};

TEST(WindowsDns, AnswersAreReadInOrderAndFreed) {
    const struct {
        const char *domain, *best, *text, *logged;
    } cases[] = {
        {"full.test", "first", "ABC", "DnsText: ABC"},
        {"alias.test", "", "failed", "domain: alias.test"},
        {"none.test", "failed", "failed", "No records found for DNS query."},
    };
    for (const auto& c : cases) {
        _zvLogger log;
        StringBuffer best, text, logged;
        const std::string address = std::string("bob@") + c.domain;
        EXPECT_STREQ(ZelvaneResolve::bestMxLookup(address.c_str(), best, log) ? best.getString() : "failed", c.best);
        EXPECT_STREQ(ZelvaneResolve::dkimLookup(c.domain, text, log) ? text.getString() : "failed", c.text);
        log.getText(logged);
        EXPECT_TRUE(logged.containsSubstring(c.logged)) << logged.getString();
        EXPECT_EQ(openLists, 0);
    }
}

TEST(WindowsDns, ConnectsAndLookupsShareTheirWays) {
    _zvLogger log;
    SocketParams params(nullptr);
    _clsTcp options;
    ZelvaneSocket listener, socket;
    int port = 0;
    options.m_clientIpAddress.setString("127.0.0.1");
    ASSERT_TRUE(listener.listenOnPort(options, port, 5, params, log));
    for (const char* local : {"'localhost'", "'localhost':80"})
        EXPECT_TRUE(socket.connectSocket(local, port, options, params, log)) << local;
    EXPECT_TRUE(socket.connectSocket("::ffff:127.0.0.1%1", port, _clsTcp(), params, log));
    Socket2* const connection = Socket2::createNewSocket2();
    const RefCountedObjectOwner held(connection);
    _clsTls tls;
    for (const char* local : {"http:///localhost", "localhost:80"})
        EXPECT_TRUE(connection->socket2Connect(local, port, false, tls, 5000, params, log)) << local;
    EXPECT_STREQ(connection->getLastConnectedHost().getString(), "localhost") << "which a certificate has to name";
    EXPECT_FALSE(socket.connectSocket(":80", port, options, params, log));
    EXPECT_EQ(params.m_connectFailReason, kConnectDnsFailed);

    DnsCache::m_dnsCachingEnabled = true;
    XString ip;
    DnsCache::dnsCacheInsert("cached.test", "10.9.8.7");
    EXPECT_TRUE(ZelvaneSocket::dnsLookup("cached.test", 0, params, log, ip));
    EXPECT_STREQ(ip.getUtf8(), "10.9.8.7");
    for (const char* local :
         {"localhost:80", "HTTP://localhost:80/a:b/", "https://localhost/?u=http://a.test", "////localhost"})
        EXPECT_TRUE(ZelvaneSocket::dnsLookup(local, 0, params, log, ip) && ip.equalsUtf8("127.0.0.1")) << local;
    for (const char* none : {"http://", "https:///localhost", ":80", "::1"})
        EXPECT_FALSE(ZelvaneSocket::dnsLookup(none, 0, params, log, ip)) << none;
    StringBuffer cached;
    EXPECT_TRUE(ZelvaneSocket::dnsLookup("<localhost>", 0, params, log, ip));
    EXPECT_TRUE(DnsCache::dnsCacheLookup("<localhost>", cached));
    EXPECT_STREQ(cached.getString(), "127.0.0.1");
    DnsCache::m_dnsCachingEnabled = false;
}

}  // namespace
