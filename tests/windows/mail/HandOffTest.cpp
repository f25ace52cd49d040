#include <filesystem>
#include <regex>

#include "mail/manager/ManagerTest.h"
#include "support/TempDir.h"
// The system's header comes last.
#include "windows/platform/Registry.h"

namespace {

// The machine's keys are the test's own, in this process.
class HandOff : public testing::Test {
  protected:
    void SetUp() override {
        RegDeleteTreeW(HKEY_CURRENT_USER, L"Software\\HandOffTest");
        ASSERT_EQ(RegOverridePredefKey(HKEY_LOCAL_MACHINE,
                                       RegKeyOwner(regOpenOrCreateKeyCurrentUser("Software/HandOffTest"))),
                  0);
        const RegKeyOwner key(regOpenOrCreateKeyLocalMachine("Software/Zelvane Software, Inc./Sendquay"));
        const std::wstring path = Win32::toWide(dir.dir().c_str());
        RegSetValueExW(key, L"QueueDir", 0, REG_SZ, reinterpret_cast<const BYTE*>(path.c_str()), 2 * path.size());
        email->put_From(Text("Ann <a@x.test>"));
        email->put_Subject(Text("queued"));
    }
    void TearDown() override {
        RegOverridePredefKey(HKEY_LOCAL_MACHINE, nullptr);
        RegDeleteTreeW(HKEY_CURRENT_USER, L"Software\\HandOffTest");
    }
    std::string lastPath() {
        XString path;
        manager->get_LastSendQFilename(path);
        return path.getUtf8();
    }
    size_t numFiles() const { return std::distance(std::filesystem::directory_iterator(dir.dir()), {}); }

    const TempDir dir;
    const Ref<Manager> manager = managerFor(587, "user", "secret");
    const Ref<ClsEmail> email{ClsEmail::createNewCls()};
};

TEST_F(HandOff, AQueuedEmailComesBackWithAllItsRecipientsAndSettings) {
    EXPECT_FALSE(manager->SendQ(*email));
    for (int i = 0; i < 1000; ++i) email->AddBcc(Text(""), Text("r" + std::to_string(i) + "@x.test"));
    manager->put_UncommonOptions(Text("sendq"));
    manager->put_AutoFix(false);
    manager->put_StartTLS(true);
    manager->put_SmtpSsl(true);
    ASSERT_TRUE(manager->SendEmail(*email, nullptr)) << allLogsOf(manager);
    EXPECT_TRUE(std::regex_search(lastPath(), std::regex(R"(\d\\e_\d{8}_\d{6}_\w{17}\.eml$)"))) << lastPath();
    EXPECT_EQ(numFiles(), 1u);
    const std::string log = allLogsOf(manager), file = TempDir::read(lastPath());
    EXPECT_TRUE(log.find("x-smtpHost") != log.npos);
    EXPECT_EQ(log.find("x-smtpPassword"), log.npos);
    EXPECT_EQ(file.rfind("x-sendMime: yes\r\nx-from: a@x.test\r\nx-bounceAddr: a@x.test\r\nx-recipients:", 0), 0u);
    EXPECT_EQ(file.find("r999@", file.find("x-SENDQUAY-Version")), file.npos);

    const Ref<Manager> service(Manager::createNewCls());
    const Ref<ClsEmail> loaded(service->LoadQueuedEmail(Text(lastPath())));
    ASSERT_TRUE(loaded);
    EXPECT_EQ(got(loaded, &ClsEmail::get_Subject) + " " + got(service, &Manager::get_SmtpPassword), "queued secret");
    EXPECT_TRUE(service->get_StartTLS());
    EXPECT_TRUE(service->get_SmtpSsl());
    ASSERT_EQ(loaded->get_NumBcc(), 1000);
    for (int i = 0; i < 1000; ++i) {
        XString address;
        loaded->GetBccAddr(i, address);
        ASSERT_EQ(address.getUtf8(), "r" + std::to_string(i) + "@x.test");
    }
}

TEST_F(HandOff, AnAddressCannotAddAField) {
    ASSERT_TRUE(manager->SendMimeQ(Text("a@x.test\r\nx-socksVersion: 5"), Text("b@x.test\nx-dsnRet: 1"),
                                   Text("A: b\r\n\r\nc")));
    const std::string file = TempDir::read(lastPath());
    EXPECT_FALSE(std::regex_search(file, std::regex("\n(x-socksVersion|x-dsnRet)"))) << file;
    EXPECT_TRUE(std::regex_search(file, std::regex("\r\nx-SENDQUAY-Version: [0-9.]+\r\nA: b\r\n\r\nc$"))) << file;
}

TEST_F(HandOff, TheTargetIsADirectoryAFileOrNothing) {
    email->AddTo(Text(""), Text("b@x.test"));
    EXPECT_TRUE(manager->SendQ2(*email, Text(dir.dir() + "/ ")));
    EXPECT_TRUE(manager->SendQ2(*email, Text(dir.write("named", "old"))));
    EXPECT_EQ(TempDir::read(dir.path("named")).substr(0, 10), "x-sendMime");
    EXPECT_FALSE(manager->SendQ2(*email, Text(dir.path("missing/"))));
    EXPECT_NE(lastPath(), "");
    EXPECT_FALSE(manager->SendQ2(*email, Text("")));
    EXPECT_EQ(lastPath(), "");

    RegDeleteTreeW(HKEY_LOCAL_MACHINE, L"Software\\Zelvane Software, Inc.");
    EXPECT_FALSE(manager->SendMimeBytesQ(Text("a@x.test"), Text("b@x.test"), Bytes("mime")));
    EXPECT_NE(allLogsOf(manager).find("Sendquay may not be installed"), std::string::npos);
    EXPECT_EQ(numFiles(), 2u);
}

}  // namespace
