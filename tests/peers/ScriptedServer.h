#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

// One end of a connection, as a script plays it. Calls wait as long as it takes; once the other end is gone, or the
// server is being destroyed, reading answers what is left, then "", and sending answers false.
class Conversation {
  public:
    // Connects to a port of 127.0.0.1, for a test that plays a client. Null if nothing listens there.
    static std::unique_ptr<Conversation> connectTo(int port);
    Conversation(int socket, int number);
    ~Conversation();

    // Which of the server's connections this is, from 0.
    int number() const;

    bool send(const std::string& bytes);
    // Sends a byte at a time, with a pause behind each.
    bool trickle(const std::string& bytes, int pauseMs = 1);

    std::string read(size_t count);
    // Whatever has come, at least one byte.
    std::string readSome();
    // The result ends with `end`, unless the connection has ended.
    std::string readUntil(const std::string& end);
    std::string readLine() { return readUntil("\n"); }
    // Says nothing more until the other end closes.
    std::string readToEnd();
    // The head of an HTTP request or response, and as much body as its Content-Length says.
    std::string readHttpMessage();

    // Neither reads nor sends, for that time or until the server is destroyed.
    void stall(int ms = kForever);
    static constexpr int kForever = 24 * 3600 * 1000;

    void endSending();
    // Breaks the connection off with a TCP reset.
    void reset();

  private:
    friend class ScriptedServer;
    struct State;

    bool receiveMore();
    std::string take(size_t count);

    std::unique_ptr<State> m_state;
};

// A server inside the test, for a peer that lies, stalls or breaks off. It listens on 127.0.0.1 until the end of the
// scope and plays a script for each connection, each on a thread of its own. When a script returns, the client reads
// all that was sent and then the end.
//
//     ScriptedServer server([](Conversation& c) { c.send("220 hi\r\n"); c.readLine(); c.reset(); });
//     ScriptedServer server(ScriptedServer::lines({"220 hi\r\n", "250 ok\r\n"}));
class ScriptedServer {
  public:
    using Script = std::function<void(Conversation&)>;

    explicit ScriptedServer(Script forEveryConnection);
    // The first script for the first connection, and so on; the last one for all further ones too.
    explicit ScriptedServer(std::vector<Script> scripts);
    ~ScriptedServer();

    // Sends the first text at once and each further one after a line of the client's.
    static Script lines(std::vector<std::string> texts);
    // Sends each text, as it stands, after an HTTP request.
    static Script httpResponses(std::vector<std::string> texts);

    int port() const;
    std::string address() const { return "127.0.0.1:" + std::to_string(port()); }
    std::string url(const std::string& path = "/") const { return "http://" + address() + path; }

    int connectionCount() const;
    // What has been received on a connection so far: at least what its script has read.
    std::string received(int connection = 0) const;
    // Waits until both the script and the client have ended that connection (at most a minute), then answers all
    // that the client sent.
    std::string receivedInAll(int connection = 0) const;

  private:
    struct State;

    void acceptConnections();
    void play(Conversation& conversation);

    std::unique_ptr<State> m_state;
};
