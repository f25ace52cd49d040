/*
 * Sets up Dovecot in a folder of its own and gives a test direct access to its mail. The
 * constructor asks the program for its version, joins the settings for that version with the
 * common ones, and starts it in a mount namespace. With the newer settings, tokens are checked by
 * judgeToken, which answers for m_tokens. deliver() and messages() bypass the server's protocols
 * and work on its Maildir on the disk.
 */
#include "peers/Dovecot.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <map>

#include "peers/TestCa.h"
#include "support/Command.h"
#include "support/Skip.h"

namespace fs = std::filesystem;

// Version 2.4 has other names for these.
static constexpr char kOlderSettings[] = R"(
mail_location = maildir:{dir}/mail
ssl_cert = <{dir}/cert.pem
ssl_key = <{dir}/key.pem
disable_plaintext_auth = no
passdb {
  driver = passwd-file
  args = {dir}/passwd
}
userdb {
  driver = static
  args = uid={uid} gid={gid} home={dir}/home
}
mail_plugins = quota
protocol imap {
  mail_plugins = quota imap_quota
}
plugin {
  quota = maildir:User quota
  quota_rule = *:storage=1G
}
)";
// dovecot_config_version has to be the first setting of the file, so this text begins without a
// line break and goes before kSettings.
static constexpr char kNewerSettings[] = R"(dovecot_config_version = 2.4.0
dovecot_storage_version = 2.4.0
mail_driver = maildir
mail_path = {dir}/mail
ssl_server_cert_file = {dir}/cert.pem
ssl_server_key_file = {dir}/key.pem
auth_allow_cleartext = yes
oauth2_introspection_mode = post
oauth2_active_attribute = active
oauth2_active_value = true
passdb passwd-file {
  passwd_file_path = {dir}/passwd
}
userdb static {
  fields {
    uid = {uid}
    gid = {gid}
    home = {dir}/home
  }
}
mail_plugins {
  quota = yes
}
protocol imap {
  mail_plugins {
    imap_quota = yes
  }
}
quota "User quota" {
  storage_size = 1G
}
)";

// The chroots are emptied because the server runs without root's rights, and mode 0 on
// anvil-auth-penalty turns off the growing delay after failed logins.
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
mail_fsync = never
auth_failure_delay = 0
auth_mechanisms = plain login cram-md5 digest-md5 apop xoauth2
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

// The status is 200 either way; the verdict is in `active`, which kNewerSettings compares with
// "true".
static void judgeToken(Conversation& client) {
    const bool isRight = client.readHttpMessage().find(Dovecot::kPassword) != std::string::npos;
    const std::string answer = std::string(R"({"email":"user","active":)") + (isRight ? "true}" : "false}");
    client.send("HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: " + std::to_string(answer.size()) +
                "\r\n\r\n" + answer);
}

Dovecot::Dovecot() : m_tokens(judgeToken) {
    // The quote after `sh -c` stays open here, and each command that is appended closes it. `;
    // true` hides the exit status of dovecot, so a failure below means that the namespace or the
    // mount was refused.
    const std::string overlay = "unshare -rm sh -c 'mount -t overlay overlay -o lowerdir={unpacked}/usr:/usr /usr";
    std::string version;
    if (runCommand(m_server.expand(overlay + " && (/usr/sbin/dovecot --version; true)'"), &version) != 0)
        skipTest("This machine allows no overlay in a user namespace.");
    const TestCert& cert = TestCa::shared().rsaLeaf();
    m_server.write("cert.pem", TempDir::read(cert.chainFile));
    m_server.write("key.pem", cert.keyPem());
    m_server.write("passwd", std::string(kUser) + ":{PLAIN}" + kPassword + "\n");
    const std::string newer = kNewerSettings + ("oauth2_introspection_url = " + m_tokens.url("/")) + "\n";
    // The versions are compared as text: "2.3.21" sorts before "2.4", and "2.4.1" after it.
    m_server.write("dovecot.conf", (version < "2.4" ? kOlderSettings : newer) + kSettings);
    for (const char* folder : {"home", "mail/cur", "mail/new", "mail/tmp"})
        fs::create_directories(m_server.path(folder));
    // The mount needs the root that `unshare -r` maps; the inner unshare then changes to the
    // account's ids for Dovecot.
    EXPECT_TRUE(m_server.startUnprivileged(
        overlay + " && exec unshare --map-user={uid} --map-group={gid} /usr/sbin/dovecot -F -c {dir}/dovecot.conf'",
        "starting up"));
}

void Dovecot::deliver(const std::string& message) {
    const std::string name = std::to_string(1700000000 + ++m_numDelivered) + ".test";
    // Maildir readers don't look for mail in tmp, so the rename makes the message appear whole.
    const std::string draft = m_server.folder().write("mail/tmp/" + name, message);
    // When the tests run as root, the new file is root's, while the server runs as another account
    // and has to read it.
    fs::permissions(draft, fs::perms::others_read, fs::perm_options::add);
    fs::rename(draft, m_server.path("mail/new/" + name));
}

std::vector<std::string> Dovecot::messages() const {
    // Sorting by name gives the order of delivery, from 1700000001.test on. It survives the move
    // to cur, where flags are only added at the end, as in 1700000001.test:2,S.
    std::map<std::string, std::string> byName;
    for (const char* folder : {"mail/new", "mail/cur"}) {
        for (const auto& file : fs::directory_iterator(m_server.path(folder)))
            byName[file.path().filename().string()] = TempDir::read(file.path().string());
    }
    std::vector<std::string> all;
    for (const auto& [name, message] : byName) all.push_back(message);
    return all;
}
