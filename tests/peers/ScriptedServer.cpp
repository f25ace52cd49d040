/*
 * Plays scripts to clients over loopback TCP, with one thread that accepts and one for each
 * connection. acceptConnections wraps a new socket in a Conversation, and play runs the script
 * chosen by its number, ends the sending, reads what the client still says and closes. A
 * Conversation keeps what it has received and only counts how much the script has taken, so a test
 * can look at the record meanwhile. On destruction the acceptor stops first; then the
 * conversations are interrupted, which wakes blocked calls and stalls, and their threads are
 * joined.
 */
#include "peers/ScriptedServer.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <mutex>
#include <thread>

#include "peers/PeerSystem.h"

struct Conversation::State {
    int number = 0;
    // Never more than the size of received. Only the thread that plays the conversation uses it,
    // so it needs no lock.
    size_t taken = 0;  // of `received`

    // The script's thread changes these, under the mutex; the test's thread only sets `interrupted`.
    std::mutex mutex;
    std::condition_variable changed;
    int socket = -1;
    std::string received;
    bool interrupted = false;

    // Sets -1 under the mutex, so that a later interrupt can't hit a new socket with the same
    // number. Closing again, as play does after reset, does nothing.
    void close() {
        const std::lock_guard lock(mutex);
        PeerSystem::closeHandle(socket);
        socket = -1;
    }

    // The shutdown wakes a blocked read or send, the notification a stall. Setting the flag under
    // the mutex keeps stall from missing it between its check and its wait.
    void interrupt() {
        const std::lock_guard lock(mutex);
        PeerSystem::interrupt(socket);
        interrupted = true;
        changed.notify_all();
    }
};

std::unique_ptr<Conversation> Conversation::connectTo(int port) {
    const int socket = PeerSystem::connectToLoopback(port);
    return socket < 0 ? nullptr : std::make_unique<Conversation>(socket, 0);
}

// Takes over the socket, which the destructor closes.
Conversation::Conversation(int socket, int number) : m_state(new State) {
    m_state->socket = socket;
    m_state->number = number;
}

Conversation::~Conversation() { m_state->close(); }

int Conversation::number() const { return m_state->number; }

bool Conversation::send(const std::string& bytes) {
    for (size_t sent = 0; sent < bytes.size();) {
        // One call may take only a part, so the rest is offered again until all is gone.
        const int count = PeerSystem::sendSome(m_state->socket, bytes.data() + sent, bytes.size() - sent);
        if (count <= 0) return false;
        sent += count;
    }
    return true;
}

bool Conversation::trickle(const std::string& bytes, int pauseMs) {
    for (const char byte : bytes) {
        if (!send(std::string(1, byte))) return false;
        stall(pauseMs);
    }
    return true;
}

bool Conversation::receiveMore() {
    char buffer[16384];
    // Waits without the mutex; holding it here would block interrupt, and with it the server's
    // destructor, as well as received.
    const int count = PeerSystem::receiveSome(m_state->socket, buffer, sizeof buffer);
    if (count <= 0) return false;
    const std::lock_guard lock(m_state->mutex);
    m_state->received.append(buffer, count);
    return true;
}

std::string Conversation::take(size_t count) {
    std::string bytes = m_state->received.substr(m_state->taken, count);
    m_state->taken += bytes.size();
    return bytes;
}

std::string Conversation::read(size_t count) {
    // Subtracting avoids an overflow: with npos, as from readToEnd, taken + count would wrap,
    // while this keeps reading until the connection ends. The result is then shorter than count.
    while (m_state->received.size() - m_state->taken < count && receiveMore()) {
    }
    return take(count);
}

std::string Conversation::readSome() {
    if (m_state->taken == m_state->received.size()) receiveMore();
    return take(std::string::npos);
}

std::string Conversation::readUntil(const std::string& end) {
    const std::string& received = m_state->received;
    for (size_t from = m_state->taken;;) {
        const size_t at = received.find(end, from);
        // With 10 bytes taken and a 4-byte end found at 20, this takes 14 bytes, the end included.
        if (at != std::string::npos) return take(at + end.size() - m_state->taken);
        // The next search goes back by the length of the end, which may arrive in pieces. If 100
        // bytes stop after "\r\n\r", it resumes at 96 and finds "\r\n\r\n" at 97. The max keeps it
        // from going back into what was taken.
        from = std::max(from, received.size() - std::min(received.size(), end.size()));
        if (!receiveMore()) return take(std::string::npos);
    }
}

std::string Conversation::readToEnd() { return read(std::string::npos); }

std::string Conversation::readHttpMessage() {
    const std::string head = readUntil("\r\n\r\n");
    std::string lower = head;
    for (char& c : lower) c = static_cast<char>(std::tolower(static_cast<unsigned char>(c)));
    // The line break in front keeps out names that merely end like this, such as X-Content-Length.
    // The lowered copy is as long as the head, so its positions hold for both.
    const std::string field = "\r\ncontent-length:";
    const size_t at = lower.find(field);
    return at == std::string::npos ? head : head + read(std::strtoull(&head[at + field.size()], nullptr, 10));
}

void Conversation::stall(int ms) {
    std::unique_lock lock(m_state->mutex);
    // A wait instead of a sleep, so that interrupt can end it; if that has already happened, it
    // returns at once.
    m_state->changed.wait_for(lock, std::chrono::milliseconds(ms), [&] { return m_state->interrupted; });
}

void Conversation::endSending() { PeerSystem::endSending(m_state->socket); }

void Conversation::reset() {
    // Must come before the close, which it turns into a reset.
    PeerSystem::resetOnClose(m_state->socket);
    m_state->close();
}

struct ScriptedServer::State {
    struct Connection {
        // Behind a pointer, since the vector moves its elements as it grows while the threads keep
        // using their conversations.
        std::unique_ptr<Conversation> conversation;
        std::thread thread;
        bool ended = false;
    };

    std::vector<Script> scripts;
    int port = 0;
    int listener = -1;
    std::thread acceptor;

    std::mutex mutex;
    std::condition_variable changed;
    std::vector<Connection> connections;
};

ScriptedServer::ScriptedServer(Script forEveryConnection)
    : ScriptedServer(std::vector<Script>{std::move(forEveryConnection)}) {}

ScriptedServer::ScriptedServer(std::vector<Script> scripts) : m_state(new State) {
    m_state->scripts = std::move(scripts);
    m_state->listener = PeerSystem::listenOnLoopback(&m_state->port);
    // Started last, since the thread uses the listener and the scripts at once.
    m_state->acceptor = std::thread([this] { acceptConnections(); });
}

ScriptedServer::~ScriptedServer() {
    PeerSystem::interrupt(m_state->listener);
    // After this join no connection is added, so the loops below need no lock. They mustn't hold
    // it either: play takes it before its thread ends.
    m_state->acceptor.join();
    PeerSystem::closeHandle(m_state->listener);
    for (auto& connection : m_state->connections) connection.conversation->m_state->interrupt();
    for (auto& connection : m_state->connections) connection.thread.join();
}

void ScriptedServer::acceptConnections() {
    for (int number = 0, socket; (socket = PeerSystem::acceptFrom(m_state->listener)) >= 0; ++number) {
        // Held until the thread is stored, so that even a very short script marks a complete entry
        // as ended.
        const std::lock_guard lock(m_state->mutex);
        auto& connection = m_state->connections.emplace_back();
        connection.conversation = std::make_unique<Conversation>(socket, number);
        connection.thread = std::thread([this, conversation = connection.conversation.get()] { play(*conversation); });
    }
}

void ScriptedServer::play(Conversation& conversation) {
    const size_t number = conversation.number();
    // With two scripts, connection 5 gets min(5, 1), the second. There must be at least one
    // script, or size() - 1 would wrap. Several threads may run the same script at once, so what
    // it shares needs a lock of its own.
    m_state->scripts[std::min(number, m_state->scripts.size() - 1)](conversation);
    // Closing with unread bytes would reset the connection, and the client might lose the last that we sent.
    conversation.endSending();
    // Also completes the record for receivedInAll, which is why ended is set only afterwards.
    conversation.readToEnd();
    conversation.m_state->close();

    const std::lock_guard lock(m_state->mutex);
    m_state->connections[number].ended = true;
    m_state->changed.notify_all();
}

ScriptedServer::Script ScriptedServer::lines(std::vector<std::string> texts) {
    return [texts = std::move(texts)](Conversation& conversation) {
        // An empty line from the client still holds "\n"; only the end of the connection gives ""
        // and stops the loop.
        for (size_t i = 0; i < texts.size() && (i == 0 || !conversation.readLine().empty()); ++i)
            conversation.send(texts[i]);
    };
}

ScriptedServer::Script ScriptedServer::httpResponses(std::vector<std::string> texts) {
    return [texts = std::move(texts)](Conversation& conversation) {
        for (size_t i = 0; i < texts.size() && !conversation.readHttpMessage().empty(); ++i)
            conversation.send(texts[i]);
    };
}

int ScriptedServer::port() const { return m_state->port; }

int ScriptedServer::connectionCount() const {
    const std::lock_guard lock(m_state->mutex);
    return static_cast<int>(m_state->connections.size());
}

std::string ScriptedServer::received(int connection) const {
    const std::lock_guard lock(m_state->mutex);
    // The cast turns a negative number into a huge one, so that it answers "" too.
    if (static_cast<size_t>(connection) >= m_state->connections.size()) return "";
    Conversation::State& state = *m_state->connections[connection].conversation->m_state;
    const std::lock_guard conversationLock(state.mutex);
    return state.received;
}

std::string ScriptedServer::receivedInAll(int connection) const {
    std::unique_lock lock(m_state->mutex);
    m_state->changed.wait_for(lock, std::chrono::minutes(1), [&] {
        return static_cast<size_t>(connection) < m_state->connections.size() && m_state->connections[connection].ended;
    });
    // received locks the same mutex, which can't be taken twice. After a minute without an end, it
    // answers what has come so far.
    lock.unlock();
    return received(connection);
}
