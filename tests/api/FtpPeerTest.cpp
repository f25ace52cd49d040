#include <gtest/gtest.h>

#include <memory>

#include "peers/FtpServer.h"
#include "peers/TestCa.h"
#include "zelvane/ZvFtp2ProgressU.h"
#include "zelvane/ZvFtp2U.h"
#include "zelvane/ZvStreamU.h"
#include "zelvane/ZvString.h"
#include "zelvane/ZvTaskU.h"

namespace {

const uint16_t* u(const char16_t* text) { return reinterpret_cast<const uint16_t*>(text); }

TEST(ExportedFtpPeer, UploadsAndDownloadsInATask) {
    struct Listener : ZvFtp2ProgressU {
        void EndUploadFile(const uint16_t*, int64_t numBytes) override { uploaded = numBytes; }
        int64_t uploaded = 0;
    } listener;
    const ActiveRoot trusted;
    FtpServer server;
    ASSERT_TRUE(server.startVsftpd());
    ZvFtp2U ftp;
    ftp.put_EventCallbackObject(&listener);
    ftp.put_Hostname(u(u"127.0.0.1"));
    ftp.put_Port(server.port());
    ftp.put_AuthTls(true);
    ASSERT_TRUE(ftp.Connect() && ftp.PutFileFromTextData(u(u"a.txt"), u(u"grün"), u(u"utf-8")));
    EXPECT_EQ(listener.uploaded, 5);

    const std::unique_ptr<ZvTaskU> task(ftp.GetRemoteFileTextCAsync(u(u"a.txt"), u(u"utf-8")));
    ZvString text;
    ASSERT_TRUE(task && task->Run() && task->Wait(0) && task->GetResultString(text));
    EXPECT_STREQ(text.getUtf8(), "grün");

    // Read while the worker is on its way.
    ZvStreamU stream;
    const std::unique_ptr<ZvTaskU> download(ftp.GetFileToStreamAsync(u(u"a.txt"), stream));
    ASSERT_TRUE(download && download->Run());
    std::string all;
    while (!stream.get_EndOfStream() && stream.ReadString(text)) all += text.getUtf8();
    EXPECT_EQ(all, "grün");
    EXPECT_TRUE(download->Wait(0) && download->get_TaskSuccess());
}

}  // namespace
