#include <gtest/gtest.h>

#include <memory>

#include "peers/SshServer.h"
#include "zelvane/ZvScpU.h"
#include "zelvane/ZvSFtpDirU.h"
#include "zelvane/ZvSFtpFileU.h"
#include "zelvane/ZvSFtpU.h"
#include "zelvane/ZvSshKeyU.h"
#include "zelvane/ZvSshTunnelU.h"
#include "zelvane/ZvSshU.h"
#include "zelvane/ZvString.h"

namespace {

struct Wide : ZvString {
    Wide(const char* text) : ZvString(text) {}
    operator const uint16_t*() { return getUtf16(); }
};

TEST(SshPeer, KeyTunnelCommandCopyAndListing) {
    SshServer server;
    ZvSshKeyU key;
    ZvString text;
    ASSERT_TRUE(key.GenerateEd25519Key() && key.ToOpenSshPublicKey(text));
    server.authorize(text.getAnsi());
    ASSERT_TRUE(server.start());

    ZvSshTunnelU tunnel;
    tunnel.put_DestHostname(Wide("127.0.0.1"));
    tunnel.put_DestPort(server.port());
    ASSERT_TRUE(tunnel.Connect(Wide("127.0.0.1"), server.port()) &&
                tunnel.AuthenticatePk(Wide(SshServer::kUser), key) && tunnel.BeginAccepting(0));
    ZvSshU ssh;
    ASSERT_TRUE(ssh.Connect(Wide("127.0.0.1"), tunnel.get_ListenPort()) &&
                ssh.AuthenticatePk(Wide(SshServer::kUser), key));
    ZvScpU scp;
    ASSERT_TRUE(scp.UseSsh(ssh) && scp.UploadString(Wide("f"), Wide("copied"), Wide("utf-8")));
    ASSERT_TRUE(ssh.QuickCommand(Wide("cat f"), Wide("utf-8"), text));
    EXPECT_STREQ(text.getAnsi(), "copied");

    ZvSFtpU sftp;
    ASSERT_TRUE(sftp.ConnectThroughSsh(ssh, Wide("127.0.0.1"), server.port()) &&
                sftp.AuthenticatePk(Wide(SshServer::kUser), key) && sftp.InitializeSftp() &&
                sftp.OpenDir(Wide("."), text));
    const std::unique_ptr<ZvSFtpDirU> dir(sftp.ReadDir(text.getUtf16()));
    ASSERT_TRUE(dir && dir->get_NumFilesAndDirs() == 1);
    EXPECT_EQ(std::unique_ptr<ZvSFtpFileU>(dir->GetFileObject(0))->get_Size64(), 6);
}

}  // namespace
