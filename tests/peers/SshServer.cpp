/*
 * Writes the configuration, account files and keys of an sshd into the peer's folder and runs it
 * there as an unprivileged user. The account exists only in the passwd and group files that the
 * preloaded nss_wrapper shows to the server, with the ids that the server runs under. Host keys
 * gather in m_hostKeyLines until startWithSubsystem writes them out, so they must be added before;
 * authorized keys go to their file at once.
 */
#include "peers/SshServer.h"

#include <filesystem>

#include "support/Command.h"

namespace {

// Newer versions start programs of their own, and would look for them where they were to be installed. They also turn
// away who connects often without logging in.
std::string settingsOfNewerVersions() {
    std::string lines;
    for (const auto& [name, option] : {std::pair{"sshd-session", "SshdSessionPath"}, {"sshd-auth", "SshdAuthPath"}}) {
        const std::string path = PeerServer::unpacked() + "/usr/lib/openssh/" + name;
        // An sshd refuses to start on an option that it doesn't know, so these lines, and the one
        // about penalties, appear only where the helper programs exist.
        if (std::filesystem::exists(path)) lines += option + (" " + path) + "\n";
    }
    return lines.empty() ? "" : lines + "PerSourcePenalties no\n";
}

}  // namespace

SshServer::SshServer() { std::filesystem::create_directories(home()); }

std::string SshServer::addHostKey(const std::string& type) {
    const std::string path = m_server.path("host" + std::to_string(++m_numHostKeys));
    // The type stands unquoted, so "ecdsa -b 384" becomes a type and a further option. The counter
    // gives the files separate names: host1, host2.
    runCommand("ssh-keygen -q -N '' -t " + type + " -f " + path);
    m_hostKeyLines += "HostKey " + path + "\n";
    return path;
}

void SshServer::authorize(const std::string& publicKeyLine) {
    // The file is rewritten with all the keys given so far.
    m_server.folder().write("authorized", m_authorizedKeys += publicKeyLine + "\n");
}

std::string SshServer::write(const std::string& name, const std::string& content) const {
    std::filesystem::create_directories(std::filesystem::path(home(name)).parent_path());
    m_server.folder().write("home/" + name, content);
    // Covers the folders just made as well; when root runs the tests, they would otherwise belong
    // to root and not to the account.
    runCommand(m_server.expand("chown -R {uid} ") + home());
    return home(name);
}

bool SshServer::start(const std::string& config) { return startWithSubsystem("internal-sftp", config); }

bool SshServer::startWithSubsystem(const std::string& command, const std::string& config) {
    // A later start finds the lines in place, so the server keeps its host keys when it is started
    // again.
    if (m_hostKeyLines.empty()) addHostKey("ed25519");
    // The hash is that of kPassword, by "openssl passwd -1".
    m_server.write("passwd", std::string(kUser) + ":$1$salt$F/1p4euZe7FzHhgkm6r8e0:{uid}:{gid}::{dir}/home:/bin/sh\n");
    m_server.write("group", "testers:x:{gid}:\n");
    m_server.write("pam.db", std::string(kUser) + ":" + kPassword + ":sshd\n");
    m_server.write("pam/other", "");
    m_server.write("pam/sshd",
                   "auth required {dir}/pam_matrix.so passdb={dir}/pam.db\n"
                   "account required pam_permit.so\nsession required pam_permit.so\npassword required pam_permit.so\n");
    // For most keywords sshd takes the first value, hence config in front. It must end with a line
    // break, and not within a Match block, which would swallow the lines that follow.
    m_server.write("sshd.conf", config + m_hostKeyLines + settingsOfNewerVersions() + "Subsystem sftp " + command +
                                    "\nListenAddress 127.0.0.1:{port}\nPidFile none\nStrictModes no\nUsePAM no\n"
                                    "AuthorizedKeysFile {dir}/authorized\nPermitRootLogin yes\nMaxStartups 200:30:200\n"
                                    "MaxSessions 50\nPrintMotd no\nPrintLastLog no\nAcceptEnv TEST_*\n");
    // Looks for exactly this spelling; it decides whether the PAM wrapper is loaded along with the
    // server.
    const bool usesPam = config.find("UsePAM yes") != std::string::npos;
    // LD_PRELOAD stands before exec, so it reaches sshd but not cp. The module is copied because
    // pam/sshd needs a fixed path, while the unpacked one is found by a pattern. With -D and -e
    // the server stays in the foreground and logs to its standard error, where the peer collects
    // it.
    return m_server.startUnprivileged(
        std::string("export NSS_WRAPPER_PASSWD={dir}/passwd NSS_WRAPPER_GROUP={dir}/group\n") +
        (usesPam ? "cp {unpacked}/usr/lib/*/pam_wrapper/pam_matrix.so .\n"
                   "PAM_WRAPPER=1 PAM_WRAPPER_SERVICE_DIR={dir}/pam LD_PRELOAD=libpam_wrapper.so:libnss_wrapper.so"
                 : "LD_PRELOAD=libnss_wrapper.so") +
        " exec {unpacked}/usr/sbin/sshd -D -e -f {dir}/sshd.conf");
}
