#include "peers/Dovecot.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <map>

#include "peers/TestCa.h"
#include "support/Command.h"
#include "support/Skip.h"

namespace fs = std::filesystem;

static constexpr char kSettings[] = R"(
protocols = pop3 imap
listen = 127.0.0.1
base_dir = {dir}/run
state_dir = {dir}/state
log_path = /dev/stderr
default_login_user = {user}
default_internal_user = {user}
default_internal_group = {group}
first_valid_uid = 1
mail_location = maildir:{dir}/mail
mail_fsync = never
ssl_cert = <{dir}/cert.pem
ssl_key = <{dir}/key.pem
disable_plaintext_auth = no
auth_failure_delay = 0
auth_mechanisms = plain login cram-md5 digest-md5 apop xoauth2
passdb {
  driver = passwd-file
  args = {dir}/passwd
}
userdb {
  driver = static
  args = uid={uid} gid={gid} home={dir}/home
}
service anvil {
  chroot =
  unix_listener anvil-auth-penalty {
    mode = 0
  }
}
service pop3-login {
  chroot =
  inet_listener pop3 {
    port = {port}
  }
  inet_listener pop3s {
    port = {port2}
  }
}
service imap-login {
  chroot =
  inet_listener imap {
    port = {port3}
  }
  inet_listener imaps {
    port = {port4}
  }
}
)";

Dovecot::Dovecot(const std::string& moreSettings) {
    const std::string overlay = "unshare -rm sh -c 'mount -t overlay overlay -o lowerdir={unpacked}/usr:/usr /usr";
    if (runCommand(m_server.expand(overlay + "'")) != 0)
        skipTest("This machine allows no overlay in a user namespace.");
    const TestCert& cert = TestCa::shared().rsaLeaf();
    m_server.write("cert.pem", TempDir::read(cert.chainFile));
    m_server.write("key.pem", cert.keyPem());
    m_server.write("passwd", std::string(kUser) + ":{PLAIN}" + kPassword + "\n");
    m_server.write("dovecot.conf", kSettings + moreSettings + "\n");
    for (const char* folder : {"home", "mail/cur", "mail/new", "mail/tmp"})
        fs::create_directories(m_server.path(folder));
    EXPECT_TRUE(m_server.startUnprivileged(
        overlay + " && exec unshare --map-user={uid} --map-group={gid} /usr/sbin/dovecot -F -c {dir}/dovecot.conf'",
        "starting up"));
}

void Dovecot::deliver(const std::string& message) {
    const std::string name = std::to_string(1700000000 + ++m_numDelivered) + ".test";
    const std::string draft = m_server.folder().write("mail/tmp/" + name, message);
    fs::permissions(draft, fs::perms::others_read, fs::perm_options::add);
    fs::rename(draft, m_server.path("mail/new/" + name));
}

std::vector<std::string> Dovecot::messages() const {
    std::map<std::string, std::string> byName;
    for (const char* folder : {"mail/new", "mail/cur"}) {
        for (const auto& file : fs::directory_iterator(m_server.path(folder)))
            byName[file.path().filename().string()] = TempDir::read(file.path().string());
    }
    std::vector<std::string> all;
    for (const auto& [name, message] : byName) all.push_back(message);
    return all;
}
