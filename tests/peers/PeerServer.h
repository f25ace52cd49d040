#pragma once

#include <string>
#include <vector>

#include "peers/PeerSystem.h"
#include "support/TempDir.h"

// Any real server, run from a temporary folder on a free port of 127.0.0.1 until the end of the scope. What it has
// printed is shown when the test has failed.
//
//     PeerServer server;
//     server.write("server.conf", "listen 127.0.0.1:{port}\nroot {dir}\n");
//     ASSERT_TRUE(server.start("{unpacked}/usr/sbin/serverd --foreground -f server.conf"));
//
// In files and commands these stand for:
//     {port}, {port2}, {port3}, …        port(), port(2), port(3), …
//     {dir}                              the folder, in which the command runs
//     {unpacked}                         the root of the packages of tools/packages/unpacked.txt; the libraries that
//                                        came with them are on the command's LD_LIBRARY_PATH
//     {user}, {group}, {uid}, {gid}      the account of startUnprivileged
class PeerServer {
  public:
    PeerServer() = default;
    PeerServer(const PeerServer&) = delete;
    ~PeerServer();

    // Ports that no other test gets, counted from 1. Nothing listens on one that the server wasn't told.
    int port(int number = 1) const;
    std::string address(int number = 1) const { return "127.0.0.1:" + std::to_string(port(number)); }

    const TempDir& folder() const { return m_folder; }
    std::string path(const std::string& name) const { return m_folder.path(name); }
    std::string expand(const std::string& text) const;
    // Writes the expanded text, makes the folders on its way, and answers its path.
    std::string write(const std::string& name, const std::string& text) const;

    // Runs a shell command that stays in the foreground, and waits until it listens on port(), or, if `readyText` is
    // given, until it has printed that. If it ends instead, the test fails.
    bool start(const std::string& command, const std::string& readyText = "");
    // The same for a server that mustn't run as root: root hands the folder to "nobody" and runs it as that user.
    bool startUnprivileged(const std::string& command, const std::string& readyText = "");
    bool isRunning() const { return !PeerSystem::hasEnded(m_process); }
    // Ends all that the command started. The server may then be started again.
    void stop() { PeerSystem::terminate(&m_process); }

    // What it has printed on its standard output and error since it was started.
    std::string output() const;
    // These are false when the server ends first, or after a minute.
    bool waitForOutput(const std::string& text) const;
    bool waitForPort(int number) const;
    // Writes to its standard input, which stays open.
    void type(const std::string& text) const;

    // What {unpacked} stands for.
    static std::string unpacked();

  private:
    struct Port {
        int number, claim;
    };

    bool launch(const std::string& command, const std::string& readyText, bool unprivileged);

    TempDir m_folder;
    mutable std::vector<Port> m_ports;
    PeerSystem::Process m_process;
};
