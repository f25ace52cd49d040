// TLS through the socket object on loopback, beside libssl: bulk transfer, full handshakes in both roles, and the
// memory of an idle connection. Nobody checks the certificate.
#include <arpa/inet.h>
#include <malloc.h>
#include <netinet/tcp.h>
#include <openssl/ssl.h>
#include <unistd.h>

#include <csignal>
#include <future>
#include <memory>
#include <string>

#include "Beside.h"
#include "net/socket/ClsSocket.h"
#include "pki/cert/ClsCert.h"

namespace {

// key is pasted into the openssl command line after -newkey, so it may carry further options. The
// two suites name the same cipher in two spellings, ours and libssl's, and version caps what the
// libssl side will speak.
struct Setup {
    const char *key, *ourSuite, *theirSuite;
    int version = TLS1_2_VERSION;
};
const Setup kAes{"ec -pkeyopt ec_paramgen_curve:P-256", "TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256",
                 "ECDHE-ECDSA-AES128-GCM-SHA256"};
const Setup kChaCha{kAes.key, "TLS_ECDHE_ECDSA_WITH_CHACHA20_POLY1305_SHA256", "ECDHE-ECDSA-CHACHA20-POLY1305"};
const Setup kRsa{"rsa:2048", "TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256", "ECDHE-RSA-AES128-GCM-SHA256"};
const Setup kTls13{kAes.key, "", "ALL", TLS1_3_VERSION};

void require(bool worked) {
    if (!worked) abort();  // the other end would wait for ever
}

// Makes a self-signed certificate and its key as files, which are removed at the end. The paths
// are initialized before the constructor's body uses them, although they are declared last. For
// process 4711 they are /tmp/bench-tls-4711 and /tmp/bench-tls-4711.crt, so two processes do not
// collide, but two objects alive in one process would share the files.
struct Identity {
    explicit Identity(const Setup& setup) {
        // -nodes leaves the key unencrypted, so that both sides can load it without a passphrase.
        const std::string command = "openssl req -x509 -nodes -subj /CN=localhost -newkey " + std::string(setup.key) +
                                    " -keyout " + key + " -out " + cert + " 2>/dev/null";
        require(system(command.c_str()) == 0);
    }
    ~Identity() {
        remove(key.c_str());
        remove(cert.c_str());
    }
    const std::string key = "/tmp/bench-tls-" + std::to_string(getpid()), cert = key + ".crt";
};

// Each side has `port`, and `connect` and `accept`, which answer a connection with `send` and `receive`.
struct Ours {
    struct Connection {
        ~Connection() { socket->deleteSelf(); }
        bool send(const std::string& bytes) {
            DataBuffer buffer;
            buffer.borrowData(bytes.data(), static_cast<unsigned int>(bytes.size()));
            return socket->SendBytes(buffer, nullptr);
        }
        bool receive(unsigned int size) {
            // out is kept between calls and emptied here, so after a call it holds the bytes of
            // that call.
            out.clear();
            return socket->ReceiveBytesN(size, out, nullptr);
        }
        ClsSocket* socket = nullptr;
        DataBuffer out;
    };

    Ours(const Setup& setup, const Identity& identity) : setup(setup) {
        ClsCert* const cert = ClsCert::createNewCls();
        // Reads at most 16383 of the 16384 zero bytes over, so a zero is left behind the text and
        // c_str() ends where the file does.
        std::string pem(1 << 14, 0);
        FILE* const file = fopen(identity.key.c_str(), "r");
        require(fread(pem.data(), 1, pem.size() - 1, file) > 0);
        fclose(file);
        require(cert->LoadFromFile(XString(identity.cert.c_str())) && cert->SetPrivateKeyPem(XString(pem.c_str())));
        listener->put_ClientIpAddress(here);
        // The certificate must have its key before it is given to the listener. Port 0 lets the
        // system choose a free one, which is read back below.
        require(listener->InitSslServer(*cert) && listener->BindAndListen(0, 8, nullptr));
        cert->deleteSelf();
        port = listener->get_ListenPort();
    }
    ~Ours() { listener->deleteSelf(); }

    auto connect(int toPort) {
        auto connection = std::make_unique<Connection>();
        connection->socket = ClsSocket::createNewCls();
        // The certificate is self-signed, so checking it would fail.
        connection->socket->put_RequireSslCertVerify(false);
        connection->socket->put_SslAllowedCiphers(XString(setup.ourSuite));
        require(connection->socket->Connect(here, toPort, true, 0, nullptr));
        return connection;
    }
    auto accept() {
        auto connection = std::make_unique<Connection>();
        // The inner parentheses hold an assignment; a null socket then counts as failure.
        require((connection->socket = listener->AcceptNextConnection(0, nullptr)));
        return connection;
    }

    const Setup& setup;
    const XString here{"127.0.0.1"};
    ClsSocket* const listener = ClsSocket::createNewCls();
    int port;
};

struct Theirs {
    struct Connection {
        Connection(SSL_CTX* context, int fd) : ssl(SSL_new(context)) {
            const int on = 1;
            // Turns off Nagle's algorithm, so that small messages are sent at once.
            setsockopt(fd, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
            SSL_set_fd(ssl, fd);
        }
        ~Connection() {
            // Sends the closing alert and does not wait for the peer's. The descriptor must be
            // read from ssl before that is freed, and closed by hand, since SSL_set_fd does not
            // take it over.
            SSL_shutdown(ssl);
            close(SSL_get_fd(ssl));
            SSL_free(ssl);
        }
        // On a blocking socket with default modes SSL_write returns success after all the bytes
        // are written, so a positive result means the whole block.
        bool send(const std::string& bytes) { return SSL_write(ssl, bytes.data(), static_cast<int>(bytes.size())) > 0; }
        bool receive(unsigned int size) {
            out.resize(size);
            // One read yields at most one record of 16 KB, so a block of 1 MB takes at least 64
            // rounds.
            for (size_t at = 0, got = 0; at < size; at += got) {
                if (!SSL_read_ex(ssl, out.data() + at, size - at, &got)) return false;
            }
            return true;
        }
        SSL* const ssl;
        std::string out;
    };

    Theirs(const Setup& setup, const Identity& identity) {
        // Writing to a connection that the other end has closed would otherwise end the process.
        // This holds for the whole process, our side included.
        signal(SIGPIPE, SIG_IGN);
        SSL_CTX_use_certificate_file(context, identity.cert.c_str(), SSL_FILETYPE_PEM);
        SSL_CTX_use_PrivateKey_file(context, identity.key.c_str(), SSL_FILETYPE_PEM);
        SSL_CTX_set_max_proto_version(context, setup.version);
        SSL_CTX_set_cipher_list(context, setup.theirSuite);
        // As our server: no tickets, no sessions, and up to TLS 1.2 no X25519.
        SSL_CTX_set_options(context, SSL_OP_NO_TICKET);
        SSL_CTX_set_num_tickets(context, 0);
        SSL_CTX_set_session_cache_mode(context, SSL_SESS_CACHE_OFF);
        // One group for each version, so that the key exchange does not depend on what the peer
        // would prefer.
        SSL_CTX_set1_groups_list(context, setup.version == TLS1_2_VERSION ? "P-256" : "X25519");
        socklen_t size = sizeof address;
        // The calls return 0 on success and run in this order. bind gets port 0, and getsockname
        // then writes the port that the system chose into address.
        require(!bind(listener, name(), size) && !listen(listener, 8) && !getsockname(listener, name(), &size));
        port = ntohs(address.sin_port);
    }
    ~Theirs() {
        close(listener);
        SSL_CTX_free(context);
    }

    auto connect(int toPort) {
        const int fd = socket(AF_INET, SOCK_STREAM, 0);
        // Overwrites the listener's address, which is no longer needed: port was saved in the
        // constructor. accept passes no address, so it can run in another thread of the same
        // object meanwhile.
        address.sin_port = htons(static_cast<uint16_t>(toPort));
        auto connection = std::make_unique<Connection>(context, fd);
        // The colons pick the system's connect instead of this method.
        require(::connect(fd, name(), sizeof address) == 0 && SSL_connect(connection->ssl) == 1);
        return connection;
    }
    auto accept() {
        auto connection = std::make_unique<Connection>(context, ::accept(listener, nullptr, nullptr));
        require(SSL_accept(connection->ssl) == 1);
        return connection;
    }
    sockaddr* name() { return reinterpret_cast<sockaddr*>(&address); }

    SSL_CTX* const context = SSL_CTX_new(TLS_method());
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address{AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
    int port;
};

// The order of the members matters: the files must exist before either side loads them, and they
// are removed last.
struct Both {
    explicit Both(const Setup& setup) : identity(setup), ours(setup, identity), theirs(setup, identity) {}
    Identity identity;
    Ours ours;
    Theirs theirs;
};

// Both ends must take part in a handshake, so accept runs in a thread of its own while this one
// connects; in one thread the first call would wait for ever. In the result, first is the client's
// end and second the server's. Client and server may be the same object.
template <typename Client, typename Server>
auto connectedPair(Client& client, Server& server) {
    auto accepted = std::async(std::launch::async, [&] { return server.accept(); });
    auto connection = client.connect(server.port);
    return std::make_pair(std::move(connection), accepted.get());
}

template <typename Pair>
bool transfer256Mb(Pair& pair) {
    static const std::string block(1 << 20, 'x');
    // The sender needs its own thread, as the socket buffers hold far less than 256 MB and it
    // would block with nobody reading. The future's destructor waits for it before the function
    // returns.
    auto sent = std::async(std::launch::async, [&] {
        for (int i = 0; i < 256; ++i) require(pair.first->send(block));
    });
    for (int i = 0; i < 256; ++i) require(pair.second->receive(1 << 20));
    return true;
}

void bulk256Mb(benchmark::State& state, const Setup& setup) {
    Both both(setup);
    // The handshakes are done before the timing starts, so the transfers alone are compared.
    auto ours = connectedPair(both.ours, both.ours);
    auto theirs = connectedPair(both.theirs, both.theirs);
    beside(
        state, [&] { return transfer256Mb(ours); }, [&] { return transfer256Mb(theirs); });
}

template <typename Client, typename Server>
bool shakeHands100Times(Client& client, Server& server) {
    auto served = std::async(std::launch::async, [&] {
        // The connection returned is dropped at once, so closing is part of each round on both
        // ends.
        for (int i = 0; i < 100; ++i) server.accept();
    });
    for (int i = 0; i < 100; ++i) client.connect(server.port);
    return true;
}

// libssl is the server in both runs, so the difference comes from the client.
void client100Handshakes(benchmark::State& state, const Setup& setup) {
    Both both(setup);
    beside(
        state, [&] { return shakeHands100Times(both.ours, both.theirs); },
        [&] { return shakeHands100Times(both.theirs, both.theirs); });
}

// The reverse: libssl is the client in both runs.
void server100Handshakes(benchmark::State& state, const Setup& setup) {
    Both both(setup);
    beside(
        state, [&] { return shakeHands100Times(both.theirs, both.ours); },
        [&] { return shakeHands100Times(both.theirs, both.theirs); });
}

// Of one end, after a line has gone each way.
template <typename Side>
double idleKb(Side& side) {
    constexpr int kPairs = 200;
    std::vector<decltype(connectedPair(side, side))> pairs;
    // The first pair is made before the heap is read, so that what is allocated once and then
    // shared does not count.
    pairs.push_back(connectedPair(side, side));
    const size_t before = mallinfo2().uordblks;
    // Goes from 1 pair to 201, which makes 200 that count. If the heap grew by 81,920,000 bytes,
    // that is 80,000 KB, 400 for a pair and 200 for one end.
    while (pairs.size() <= kPairs) {
        auto& [client, server] = pairs.emplace_back(connectedPair(side, side));
        require(client->send("ping") && server->receive(4) && server->send("pong") && client->receive(4));
    }
    const size_t used = mallinfo2().uordblks - before;
    for (auto& pair : pairs) {
        // The future is destroyed at the end of each round, which waits until both ends are
        // closed.
        const auto closed = std::async(std::launch::async, [&] { pair.first.reset(); });  // waits for the other end
        pair.second.reset();
    }
    return static_cast<double>(used) / 1024 / kPairs / 2;
}

void idleConnection(benchmark::State& state) {
    Both both(kAes);
    for (auto _ : state) {
        state.counters["our_kb"] = idleKb(both.ours);
        state.counters["peer_kb"] = idleKb(both.theirs);
    }
}

}  // namespace

// setup is passed on twice, as the benchmark's name and as its argument, which gives names such as
// bulk256Mb/kAes.
#define MEASURE(function, setup) \
    BENCHMARK_CAPTURE(function, setup, setup)->UseManualTime()->Iterations(9)->Unit(benchmark::kMillisecond)
MEASURE(bulk256Mb, kAes);
MEASURE(bulk256Mb, kChaCha);
MEASURE(client100Handshakes, kAes);
MEASURE(client100Handshakes, kRsa);
MEASURE(client100Handshakes, kTls13);
MEASURE(server100Handshakes, kAes);
MEASURE(server100Handshakes, kRsa);
// The result is in the counters, which each iteration would overwrite, so there is one.
BENCHMARK(idleConnection)->Iterations(1)->Unit(benchmark::kMillisecond);
