#pragma once

#include <cstddef>
#include <string>

// All that the peers of the tests ask of the operating system. Handles are -1 where there is none.
namespace PeerSystem {

// ---- Ports of 127.0.0.1

// Finds a port that nobody uses, and that no other test gets until `*claim` is closed.
int claimPort(int* claim);
// Answers without connecting, since some servers serve only one connection.
bool isListenedOn(int port);

// ---- Connections

// Listens on a port of the system's choice.
int listenOnLoopback(int* port);
int connectToLoopback(int port);
int acceptFrom(int listener);
// The count of bytes that went or came; 0 or less at the end of the connection.
int sendSome(int socket, const char* bytes, size_t size);
int receiveSome(int socket, char* bytes, size_t size);
void endSending(int socket);
// Ends both directions, and wakes whoever waits in one of the calls above.
void interrupt(int socket);
void resetOnClose(int socket);
void closeHandle(int handle);

// ---- Programs

struct Process {
    int id = -1;
    int input = -1;  // a socket: what is sent there is the program's standard input
    int guardId = -1;
    int guardInput = -1;
};

// Runs a shell command in `folder`. All that it starts is killed when this program ends, even by a crash.
Process spawn(const std::string& command, const std::string& folder, const std::string& outputFile, bool unprivileged);
bool hasEnded(const Process& process);
// Ends the command with all that it started, and waits for that.
void terminate(Process* process);

// Who an unprivileged program runs as: we ourselves, or "nobody" in place of root.
struct Account {
    std::string user, group;
    int uid = 0, gid = 0;
};
Account unprivilegedAccount();
bool isRoot();

}  // namespace PeerSystem
