// The socket object on loopback, beside the system's own calls: bulk transfer, and short lines beside getline.
#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdio>
#include <future>
#include <string>

#include "Beside.h"
#include "net/socket/ClsSocket.h"

namespace {

// Sends data over loopback TCP through the library's socket and through plain system calls, and
// times both. Each pair type makes a connected sender and receiver in its constructor and offers
// the same send method, so one transfer template drives either. It sends from a second thread and
// receives on the calling one, and the number of receives must match what is sent.
struct OurPair {
    OurPair() {
        const XString here("127.0.0.1");
        ClsSocket* const listener = ClsSocket::createNewCls();
        listener->put_ClientIpAddress(here);
        listener->BindAndListen(0, 1, nullptr);
        // Connecting before accepting works on one thread, since the system completes the
        // connection in the listener's queue.
        sender->Connect(here, listener->get_ListenPort(), false, 0, nullptr);
        receiver = listener->AcceptNextConnection(0, nullptr);
        listener->deleteSelf();
    }
    ~OurPair() {
        sender->deleteSelf();
        receiver->deleteSelf();
    }
    bool send(const std::string& bytes) {
        DataBuffer buffer;
        buffer.borrowData(bytes.data(), static_cast<unsigned int>(bytes.size()));
        return sender->SendBytes(buffer, nullptr);
    }

    // Made by its initializer, as the constructor's body already uses it.
    ClsSocket* const sender = ClsSocket::createNewCls();
    ClsSocket* receiver;
};

struct PlainPair {
    PlainPair() {
        sockaddr_in address{AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
        auto* const name = reinterpret_cast<sockaddr*>(&address);
        socklen_t size = sizeof address;
        const int listener = socket(AF_INET, SOCK_STREAM, 0);
        // The port in address is zero, so bind picks a free one and getsockname writes it back for
        // connect; the order of the chain matters.
        if (bind(listener, name, size) || listen(listener, 1) || getsockname(listener, name, &size) ||
            connect(sender, name, size))
            abort();
        receiver = accept(listener, nullptr, nullptr);
        close(listener);
    }
    ~PlainPair() {
        close(sender);
        close(receiver);
    }
    bool send(const std::string& bytes) {
        return ::send(sender, bytes.data(), bytes.size(), 0) == static_cast<ssize_t>(bytes.size());
    }

    const int sender = socket(AF_INET, SOCK_STREAM, 0);
    int receiver;
};

// One thread sends the bytes so many times, while this one calls `receive` so many times.
template <typename Pair, typename Receive>
bool transfer(Pair& pair, const std::string& bytes, int sends, int receives, Receive receive) {
    // A socket's buffers hold far less than is sent, so sending everything before receiving on one
    // thread would block for ever.
    auto sent = std::async(std::launch::async, [&] {
        while (sends-- > 0) {
            if (!pair.send(bytes)) return false;
        }
        return true;
    });
    while (receives-- > 0) {
        if (!receive()) abort();  // the sender would wait for ever
    }
    return sent.get();
}

void bulk256Mb(benchmark::State& state) {
    constexpr unsigned int kBlock = 1 << 20, kBlocks = 256;
    const std::string block(kBlock, 'x');
    OurPair ours;
    PlainPair plain;
    DataBuffer out;
    std::string room = block;
    const auto ourReceive = [&] {
        out.clear();
        return ours.receiver->ReceiveBytesN(kBlock, out, nullptr);
    };
    // MSG_WAITALL holds recv until the whole block is there, so that one receive answers one send.
    const auto plainReceive = [&] { return recv(plain.receiver, room.data(), kBlock, MSG_WAITALL) == kBlock; };
    beside(
        state, [&] { return transfer(ours, block, kBlocks, kBlocks, ourReceive); },
        [&] { return transfer(plain, block, kBlocks, kBlocks, plainReceive); });
}

void aMillionLines(benchmark::State& state) {
    constexpr int kLinesInBlock = 10000, kBlocks = 100;
    std::string block;
    // Each line has 32 bytes, so a block has 320,000, and a run of 100 blocks gives a million
    // lines.
    for (int i = 0; i < kLinesInBlock; ++i) block += "250-a line of a server's reply\r\n";
    OurPair ours;
    PlainPair plain;
    XString out;
    // The stream gets a duplicate descriptor, because fclose closes it and the pair's destructor
    // closes the original.
    FILE* const stream = fdopen(dup(plain.receiver), "r");
    char* line = nullptr;
    size_t room = 0;
    const auto ourReceive = [&] { return ours.receiver->ReceiveToCRLF(out, nullptr); };
    const auto plainReceive = [&] { return getline(&line, &room, stream) > 0; };
    beside(
        state, [&] { return transfer(ours, block, kBlocks, kBlocks * kLinesInBlock, ourReceive); },
        [&] { return transfer(plain, block, kBlocks, kBlocks * kLinesInBlock, plainReceive); });
    free(line);
    fclose(stream);
}

}  // namespace

BENCHMARK(bulk256Mb)->UseManualTime()->Iterations(9)->Unit(benchmark::kMillisecond);
BENCHMARK(aMillionLines)->UseManualTime()->Iterations(5)->Unit(benchmark::kMillisecond);
