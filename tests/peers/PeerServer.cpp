/*
 * Runs a server program for a test in a folder of its own, on ports claimed for it. Texts for
 * files and commands pass through expand(), which fills in placeholders and claims ports as they
 * are named. Both kinds of start end in launch(), which spawns the command and waits for a text in
 * its output or for the first port. The destructor stops the process before it reads the output
 * and gives up the ports.
 */
#include "peers/PeerServer.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <functional>
#include <iostream>

#include "support/Command.h"
#include "support/Waiting.h"

namespace fs = std::filesystem;

namespace {

constexpr char kOutputFile[] = "peer-output.txt";
constexpr int kMostNamedPorts = 9;

// `value` is called only where the name occurs, so {port3} claims nothing for texts without it.
// The search goes on behind the replacement, so a value that contains its own name can't loop.
void replaceAll(std::string& text, const std::string& name, const std::function<std::string()>& value) {
    for (size_t at = 0; (at = text.find(name, at)) != std::string::npos;) {
        const std::string replacement = value();
        text.replace(at, name.size(), replacement);
        at += replacement.size();
    }
}

bool waitFor(const PeerServer& server, const std::function<bool()>& condition) {
    bool holds = false;
    waitUntil([&] { return (holds = condition()) || !server.isRunning(); });
    // The server may have met the condition and ended between the two checks above, so a last look
    // decides.
    return holds || condition();
}

// Goes up to the root: below a /root of mode 700, a folder fails even if its own mode is 755.
bool isOpenToAll(const fs::path& folder) {
    const bool open = (fs::status(folder).permissions() & fs::perms::others_exec) != fs::perms::none;
    return open && (!folder.has_relative_path() || isOpenToAll(folder.parent_path()));
}

std::string libraryPath() {
    std::string folders = PeerServer::unpacked() + "/usr/lib";
    for (const char* parent : {"/lib", "/usr/lib"}) {
        // With an error code, a parent that doesn't exist gives an empty loop and no exception.
        std::error_code absent;
        for (const auto& entry : fs::directory_iterator(PeerServer::unpacked() + parent, absent))
            if (entry.path().filename().string().find("-linux-") != std::string::npos)
                folders += ":" + entry.path().string();
    }
    return folders;
}

}  // namespace

PeerServer::~PeerServer() {
    stop();
    if (testing::Test::HasFailure() && !output().empty()) std::cerr << "The server printed:\n" << output() << "\n";
    for (const Port& port : m_ports) PeerSystem::closeHandle(port.claim);
}

int PeerServer::port(int number) const {
    // Numbers count from 1, and lower ones are claimed on the way: port(3) on a new server claims
    // three. Each keeps its port when the server is started again.
    while (static_cast<int>(m_ports.size()) < number) {
        Port port;
        port.number = PeerSystem::claimPort(&port.claim);
        m_ports.push_back(port);
    }
    return m_ports[number - 1].number;
}

std::string PeerServer::unpacked() {
    static const std::string root = [] {
        const fs::path built = fs::weakly_canonical(TEST_DATA_DIR "/../../build/unpacked");
        const bool isReached = !PeerSystem::isRoot() || isOpenToAll(built);
        if (isReached && built.string().find(' ') == std::string::npos) return built.string();
        // "nobody" can't reach a checkout in root's home, and settings name the folder without quotes.
        static const TempDir other;
        // A space in the path needs only a link. A folder that others can't enter needs a copy,
        // since a link would lead through the same closed folders.
        const std::string path = other.path("unpacked");
        runCommand((isReached ? "ln -s '" : "cp -a '") + built.string() + "' " + path + " && chmod 755 " + other.dir());
        return path;
    }();
    return root;
}

std::string PeerServer::expand(const std::string& text) const {
    std::string result = text;
    replaceAll(result, "{port}", [&] { return std::to_string(port()); });
    // The first port is {port}, so {port1} stays as it is, like other braces that match no name.
    for (int n = 2; n <= kMostNamedPorts; ++n)
        replaceAll(result, "{port" + std::to_string(n) + "}", [&] { return std::to_string(port(n)); });
    replaceAll(result, "{dir}", [&] { return m_folder.dir(); });
    replaceAll(result, "{unpacked}", unpacked);
    const PeerSystem::Account account = PeerSystem::unprivilegedAccount();
    replaceAll(result, "{user}", [&] { return account.user; });
    replaceAll(result, "{group}", [&] { return account.group; });
    replaceAll(result, "{uid}", [&] { return std::to_string(account.uid); });
    replaceAll(result, "{gid}", [&] { return std::to_string(account.gid); });
    return result;
}

std::string PeerServer::write(const std::string& name, const std::string& text) const {
    fs::create_directories(fs::path(path(name)).parent_path());
    return m_folder.write(name, expand(text));
}

bool PeerServer::start(const std::string& command, const std::string& readyText) {
    return launch(command, readyText, false);
}

bool PeerServer::startUnprivileged(const std::string& command, const std::string& readyText) {
    // Only files that exist by now change hands; what is written later belongs to root.
    if (PeerSystem::isRoot()) runCommand(expand("chown -hR {uid}:{gid} {dir}"));
    return launch(command, readyText, true);
}

bool PeerServer::launch(const std::string& command, const std::string& readyText, bool unprivileged) {
    stop();
    // Emptied so that waitForOutput() can't find the ready text of an earlier run.
    m_folder.write(kOutputFile, "");
    // Python would hold back what it prints to a file, and a wait for that text would miss it.
    const std::string environment = "export LD_LIBRARY_PATH='" + libraryPath() + "' PYTHONUNBUFFERED=1\n";
    m_process = PeerSystem::spawn(environment + expand(command), m_folder.dir(), path(kOutputFile), unprivileged);
    if (readyText.empty() ? waitForPort(1) : waitForOutput(readyText)) return true;
    stop();
    ADD_FAILURE() << "This server didn't start: " << expand(command);
    return false;
}

std::string PeerServer::output() const { return TempDir::read(path(kOutputFile)); }

bool PeerServer::waitForOutput(const std::string& text) const {
    return waitFor(*this, [&] { return output().find(text) != std::string::npos; });
}

bool PeerServer::waitForPort(int number) const {
    return waitFor(*this, [&] { return PeerSystem::isListenedOn(port(number)); });
}

void PeerServer::type(const std::string& text) const {
    PeerSystem::sendSome(m_process.input, text.data(), text.size());
}
