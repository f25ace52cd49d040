/*
 * Tests ClsSCard and the card loading of ClsCert against a real pcscd whose virtual readers take
 * cards over TCP. An EchoCard connects to a reader, answers commands on its thread and is pulled
 * out by its destructor. The test runs itself again in namespaces of its own, starts the service
 * there and goes through empty readers, a cancelled wait, two cards at once, sharing, transmission
 * and removal. The service notices cards late, so later steps first wait for the new state.
 */
#include <arpa/inet.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <thread>

#include "json/ClsJsonObject.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringTable.h"
#include "peers/PeerServer.h"
#include "pki/cert/ClsCert.h"
#include "pki/keys/KeyTest.h"
#include "pki/smartcard/ClsSCard.h"
#include "support/Waiting.h"

using std::string;

namespace {

const string kAtr("\x3B\x98\x13\x40\x0A\xA5\x03\x01\x01\x01\xAD\x13\x11");
constexpr char kAtrHex[] = "3B9813400AA503010101AD1311", kReader[] = "Virtual 00 00";
constexpr char kKeyAtrHex[] = "3BFD1300008131FE158073C021C057597562694B657940";  // of one that stays plugged in

// A card in a virtual reader, for as long as it lives. It answers a command with the command and 90 00.
class EchoCard {
  public:
    explicit EchoCard(int port, const string& atr = kAtr) : m_atr(atr) {
        const sockaddr_in address{AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}};
        EXPECT_EQ(connect(m_socket, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
        m_thread = std::thread([this] { serve(); });
    }
    // The shutdown ends the recv that the thread is blocked in, or join would wait for ever. Only
    // then is the socket closed, so the thread never reads from a descriptor number that was given
    // out again.
    ~EchoCard() {
        shutdown(m_socket, SHUT_RDWR);
        m_thread.join();
        close(m_socket);
    }

  private:
    // Messages have their length in front. Those of one byte switch the power, or with 4 ask for the ATR.
    void serve() {
        for (uint16_t length; recv(m_socket, &length, 2, MSG_WAITALL) == 2;) {
            string message(ntohs(length), 0);
            recv(m_socket, message.data(), message.size(), MSG_WAITALL);
            if (message.size() == 1 && message[0] != 4) continue;
            // The command 00 84 00 00 08 becomes 7 bytes, sent with 00 07 in front. The length of
            // 2 is needed because the literal would otherwise end at its zero.
            message = message.size() == 1 ? m_atr : message + string("\x90\0", 2);
            message.insert(0, {char(message.size() >> 8), char(message.size())});
            send(m_socket, message.data(), message.size(), MSG_NOSIGNAL);
        }
    }

    const string m_atr;
    const int m_socket = socket(AF_INET, SOCK_STREAM, 0);
    std::thread m_thread;
};

string textAt(ClsJsonObject& json, const string& path) {
    Text value;
    json.StringOf(Text(path), value);
    return value.str();
}

// The service insists on /run and its reader on all addresses, so the test runs itself again with both of its own.
TEST(SlowSCardPeer, TalksToACardThroughTheService) {
    if (!getenv("ZV_TEST_OWN_RUN")) {
        if (runCommand("unshare -rmn mount -t tmpfs none /run") != 0)
            GTEST_SKIP() << "This machine refuses unshare -rmn.";
        string output;
        // Read here, since in the shell below the link would lead to the shell.
        const string self = std::filesystem::read_symlink("/proc/self/exe");
        // A new network namespace starts with its loopback down, and the reader is reached through
        // that. The single quotes leave $PATH to the inner shell. The exit status of the inner run
        // decides whether this one passes.
        EXPECT_EQ(runCommand("ZV_TEST_OWN_RUN=1 unshare -rmn sh -c 'PATH=$PATH:/usr/sbin:/sbin; ip link set lo up && "
                             "mount -t tmpfs none /run && \"" +
                                 self + "\" --gtest_filter=SlowSCardPeer.*' 2>&1",
                             &output),
                  0)
            << output;
        return;
    }
    PeerServer service;
    // The driver opens {port} for its first reader and the port after it for the second.
    service.write("readers/virtual",
                  "FRIENDLYNAME \"Virtual\"\nDEVICENAME /dev/null:{port}\nCHANNELID {port}\n"
                  "LIBPATH {unpacked}/usr/lib/pcsc/drivers/serial/libifdvpcd.so\n");
    // Newer versions ask polkit, which isn't there.
    ASSERT_TRUE(
        service.start("exec {unpacked}/usr/sbin/pcscd -f -i -c {dir}/readers "
                      "$({unpacked}/usr/sbin/pcscd --help | grep -o -e --disable-polkit)",
                      "daemon ready"));

    Owned<ClsSCard> card(ClsSCard::createNewCls());
    Owned<ClsStringTable> readers(ClsStringTable::createNewCls());
    Owned<ClsJsonObject> json(ClsJsonObject::createNewCls());
    Owned<ClsBinData> response(ClsBinData::createNewCls());
    const auto property = [&](void (ClsSCard::*get)(XString&)) {
        Text value;
        (*card.*get)(value);
        return value.str();
    };
    // Asks up to 300 times and sleeps at most 200 ms between, about a minute in all. The status
    // change only shortens the sleep; what counts is FindSmartcards, which leaves the state found
    // in json for the checks that follow. A failing FindSmartcards ends it at once.
    const auto waitForState = [&](const string& word, const string& reader = "reader[0]") {
        for (int i = 0; i < 300 && card->FindSmartcards(*json); i++) {
            if (has(textAt(*json, reader + ".state"), word)) return true;
            card->GetStatusChange(200, *readers, *json, nullptr);
        }
        return false;
    };
    EXPECT_FALSE(card->ListReaders(*readers));
    // The service says that it is ready before it listens.
    EXPECT_TRUE(waitUntil([&] { return card->EstablishContext(Text("user")); }));
    EXPECT_TRUE(card->ListReaderGroups(*readers));
    ASSERT_TRUE(card->ListReaders(*readers));
    EXPECT_EQ(readers->get_Count(), 2);
    EXPECT_FALSE(card->Connect(Text(kReader), Text("shared"), Text()));
    EXPECT_EQ(property(&ClsSCard::get_ScardError), "SCARD_E_NO_SMARTCARD");

    EXPECT_FALSE(card->GetStatusChangeCancel());
    std::atomic<bool> ended{false};
    // A single cancel could come before the wait has begun and be lost, so it is repeated until
    // the wait is over. The timeout of 0 must not run out by itself, for the error expected is the
    // cancel.
    std::thread canceller([&] {
        for (; !ended; std::this_thread::sleep_for(std::chrono::milliseconds(50))) card->GetStatusChangeCancel();
    });
    EXPECT_FALSE(card->GetStatusChange(0, *readers, *json, nullptr));
    ended = true;
    canceller.join();
    EXPECT_EQ(property(&ClsSCard::get_ScardError), "SCARD_E_CANCELLED");

    Owned<ClsCert> cert(ClsCert::createNewCls());
    cert->put_SmartCardPin(Text("1234"));
    {
        const EchoCard key(service.port(), fromHex(kKeyAtrHex)), beside(service.port() + 1);
        ASSERT_TRUE(waitForState("present") && waitForState("present", "reader[1]")) << lastErrorText(*card);
        EXPECT_FALSE(cert->LoadFromSmartcard(Text()));
        const string log = lastErrorText(*cert);
        // The card with the other ATR sits in the second reader and still comes first in the log.
        // If its ATR were missing, find would give npos, which is greater than any position.
        EXPECT_TRUE(has(log, kKeyAtrHex) && log.find(kAtrHex) < log.find(kKeyAtrHex)) << log;
    }
    ASSERT_TRUE(waitForState("empty") && waitForState("empty", "reader[1]"));

    auto inserted = std::make_unique<EchoCard>(service.port());
    ASSERT_TRUE(waitForState("present")) << lastErrorText(*card);
    EXPECT_EQ(textAt(*json, "reader[0].card.atr"), kAtrHex);
    EXPECT_EQ(textAt(*json, "reader[0].card.pkcs11_driver.possible[2]"), "/usr/lib/libbeidpkcs11.so");
    EXPECT_EQ(textAt(*json, "reader[1].state"), "empty");

    EXPECT_FALSE(cert->LoadFromSmartcard(Text("CN=Somebody")));  // the card's module isn't installed
    EXPECT_TRUE(has(lastErrorText(*cert), "sharedLibPath: libbeidpkcs11.so")) << lastErrorText(*cert);

    EXPECT_FALSE(card->Connect(Text("another reader"), Text("shared"), Text()));
    EXPECT_EQ(property(&ClsSCard::get_ScardError), "SCARD_E_UNKNOWN_READER");
    Owned<ClsSCard> holder(ClsSCard::createNewCls());
    ASSERT_TRUE(holder->EstablishContext(Text()));
    ASSERT_TRUE(holder->Connect(Text(kReader), Text("Exclusive"), Text()));
    EXPECT_FALSE(card->Connect(Text(kReader), Text("shared"), Text()));
    holder.reset();
    ASSERT_TRUE(card->Connect(Text(kReader), Text("shared"), Text())) << lastErrorText(*card);
    EXPECT_EQ(property(&ClsSCard::get_CardAtr), kAtrHex);
    EXPECT_EQ(property(&ClsSCard::get_ConnectedReader), kReader);

    const Text protocol(property(&ClsSCard::get_ActiveProtocol));
    EXPECT_TRUE(card->BeginTransaction());
    EXPECT_TRUE(card->TransmitHex(protocol, Text("0084000008"), *response, INT32_MAX)) << lastErrorText(*card);
    // The 7 bytes of the last answer are now the command and come back as 9, in the object they
    // were read from.
    EXPECT_TRUE(card->Transmit(protocol, *response, *response, 100));
    EXPECT_TRUE(response->m_data.equals2("\0\x84\0\0\x08\x90\0\x90\0", 9));
    // An answer of 7 bytes doesn't fit into 3. It is dropped as a whole, and nothing of the answer
    // before stays either.
    EXPECT_FALSE(card->TransmitHex(protocol, Text("0084000008"), *response, 3));
    EXPECT_EQ(response->get_NumBytes(), 0);
    EXPECT_TRUE(card->EndTransaction(Text("leave")));
    EXPECT_TRUE(card->Reconnect(Text("shared"), Text(), Text(" RESET ")));
    EXPECT_EQ(property(&ClsSCard::get_ActiveProtocol) + property(&ClsSCard::get_ConnectedReader),
              string("T0") + kReader);

    std::thread remover([&] { inserted.reset(); });
    if (card->GetStatusChange(3000, *readers, *json, nullptr)) {  // unless it was gone before the wait
        EXPECT_EQ(textAt(*json, "numChanged") + textAt(*json, "reader[0].changed"), "1true");
    }
    remover.join();
    ASSERT_TRUE(waitForState("empty"));
    // The connection was never closed, but its card is gone.
    EXPECT_FALSE(card->CheckStatus());
    EXPECT_TRUE(card->ReleaseContext());
    EXPECT_EQ(property(&ClsSCard::get_CardAtr), "");
}

}  // namespace
