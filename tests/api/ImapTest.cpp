#include <gtest/gtest.h>

#include <memory>

#include "peers/ScriptedServer.h"
#include "zelvane/ZvEmailU.h"
#include "zelvane/ZvImapU.h"
#include "zelvane/ZvMailboxesU.h"
#include "zelvane/ZvMessageSetU.h"
#include "zelvane/ZvString.h"
#include "zelvane/ZvTaskU.h"

namespace {

const uint16_t* u(const char16_t* text) { return reinterpret_cast<const uint16_t*>(text); }

TEST(ExportedImapPeer, ListsSearchesAndFetchesInATask) {
    const ScriptedServer server(ScriptedServer::lines(
        {"* OK [CAPABILITY IMAP4rev1] hi\r\n", "aaab OK\r\n", "* LIST (\\Marked) \"/\" gr&APw-n\r\naaac OK\r\n",
         "aaad OK\r\n", "* SEARCH 7\r\naaae OK\r\n",
         "* 1 FETCH (UID 7 BODY[] {15}\r\nSubject: hi\r\n\r\n)\r\naaaf OK\r\n"}));
    ZvImapU imap;
    imap.put_Port(server.port());
    ASSERT_TRUE(imap.Connect(u(u"127.0.0.1")) && imap.Login(u(u"user"), u(u"pw")));
    const std::unique_ptr<ZvMailboxesU> mailboxes(imap.ListMailboxes(u(u""), u(u"*")));
    ASSERT_TRUE(mailboxes && mailboxes->IsMarked(0) && mailboxes->GetMailboxIndex(u(u"grün")) == 0);
    ASSERT_TRUE(imap.SelectMailbox(u(u"grün")));

    const std::unique_ptr<ZvTaskU> task(imap.SearchAsync(u(u"ALL"), true));
    ZvMessageSetU found;
    ASSERT_TRUE(task && task->Run() && task->Wait(0) && found.LoadTaskResult(*task));
    const std::unique_ptr<ZvEmailU> email(imap.FetchSingle(found.GetId(0), found.get_HasUids()));
    ASSERT_TRUE(email);
    ZvString subject;
    email->get_Subject(subject);
    EXPECT_STREQ(subject.getUtf8(), "hi");
}

}  // namespace
