#include <gtest/gtest.h>

#include <cstdint>
#include <memory>

#include "peers/ScriptedServer.h"
#include "zelvane/ZvEmailU.h"
#include "zelvane/ZvRadiZivU.h"

namespace {

const uint16_t* u(const char16_t* text) { return reinterpret_cast<const uint16_t*>(text); }

TEST(RadiZiv, SendsWhatItHasLoaded) {
    ScriptedServer server([](Conversation& c) {
        c.send("220 hi\r\n");
        for (const char* reply : {"250 hi\r\n", "250 ok\r\n", "250 ok\r\n", "354 go\r\n"})
            !c.readLine().empty() && c.send(reply);
        c.readUntil("\r\n.\r\n");
        c.send("250 taken\r\n");
    });
    ZvRadiZivU manager;
    manager.put_SmtpHost(u(u"127.0.0.1"));
    manager.put_SmtpPort(server.port());
    const std::unique_ptr<ZvEmailU> email(manager.LoadMime(u(u"From: a@x.test\r\nTo: b@x.test\r\n\r\n.text")));
    ASSERT_TRUE(email && manager.SendEmail(*email));
    EXPECT_EQ(manager.get_LastSmtpStatus(), 250);
    EXPECT_NE(server.received().find("\r\n..text"), std::string::npos);
}

}  // namespace
