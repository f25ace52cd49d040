/*
 * Writes the files and settings for either of two FTP servers and starts it. Both starts first
 * call prepare(), which puts the certificate, the key and the directory root/ in place, and then
 * write a configuration that ends with the caller's settings. vsftpd stays with the user who
 * launches it, while ProFTPD goes through startUnprivileged().
 */
#include "peers/FtpServer.h"

#include <filesystem>

#include "peers/TestCa.h"

void FtpServer::serve(const std::string& name, const std::string& content) const {
    // A name like "a/b.txt" needs its directory first. folder().write() keeps the content as it
    // is, where write() would replace a {port} in it.
    std::filesystem::create_directories(std::filesystem::path(served(name)).parent_path());
    folder().write("root/" + name, content);
}

static void prepare(const FtpServer& server) {
    const TestCert& cert = TestCa::shared().ecLeaf();
    server.folder().write("chain.pem", TempDir::read(cert.chainFile));
    server.folder().write("key.pem", cert.keyPem());
    std::filesystem::create_directories(server.served());
}

bool FtpServer::startVsftpd(const std::string& settings) {
    prepare(*this);
    write("vsftpd.conf", R"(listen=YES
listen_address=127.0.0.1
listen_port={port}
run_as_launching_user=YES
ftp_username=nobody
seccomp_sandbox=NO
isolate=NO
isolate_network=NO
anonymous_enable=YES
anon_root={dir}/root
anon_world_readable_only=NO
anon_umask=022
write_enable=YES
anon_upload_enable=YES
anon_mkdir_write_enable=YES
anon_other_write_enable=YES
ssl_enable=YES
allow_anon_ssl=YES
ssl_ciphers=HIGH
strict_ssl_read_eof=YES
rsa_cert_file={dir}/chain.pem
rsa_private_key_file={dir}/key.pem
)" + settings);
    return start("{unpacked}/usr/sbin/vsftpd vsftpd.conf");
}

bool FtpServer::startProftpd(const std::string& settings) {
    prepare(*this);
    m_user = "tester";
    // Of kPassword, by `openssl passwd -1 -salt s`.
    write("users", "tester:$1$s$WnDD5kqo1jIWknGsXq5q50:{uid}:{gid}::{dir}/root:/bin/sh\n");
    // ProFTPD refuses a user file or a private key that everyone can read. As root,
    // startUnprivileged() later makes the server's account the owner, so that it can still read
    // them.
    for (const char* secret : {"users", "key.pem"})
        std::filesystem::permissions(path(secret), std::filesystem::perms::owner_read);
    // mod_xfer and mod_ls are loaded only where mod_xfer isn't built in.
    write("proftpd.conf", R"(DefaultAddress 127.0.0.1
SocketBindTight on
UseIPv6 off
UseReverseDNS off
Port {port}
User {user}
Group {group}
PidFile {dir}/pid
ScoreboardFile {dir}/scoreboard
WtmpLog off
TransferLog none
<IfModule mod_delay.c>
DelayTable none
</IfModule>
ControlsEngine off
ModulePath {unpacked}/usr/lib/proftpd
<IfModule !mod_xfer.c>
LoadModule mod_xfer.c
LoadModule mod_ls.c
</IfModule>
LoadModule mod_tls.c
LoadModule mod_deflate.c
LoadModule mod_digest.c
AuthUserFile {dir}/users
AuthOrder mod_auth_file.c
RequireValidShell off
UseFtpUsers off
AllowOverwrite on
AllowStoreRestart on
DeflateEngine on
DigestCache off
TLSEngine on
TLSECCertificateFile {dir}/chain.pem
TLSECCertificateKeyFile {dir}/key.pem
TLSCertificateChainFile {dir}/chain.pem
)" + settings);
    return startUnprivileged("{unpacked}/usr/sbin/proftpd -n -c {dir}/proftpd.conf");
}
