#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "core/buffers/DataBufferView.h"
#include "core/log/LogNull.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/ReadUntilMatchSrc.h"
#include "core/strings/StringBuffer.h"

namespace {

// Delivers the pieces one by one; the peer closes after the last.
struct Peer : ReadUntilMatchSrc {
    explicit Peer(std::vector<std::string> p) : pieces(std::move(p)) {}
    DataBufferView* rumGetBuffer() override { return &buffer; }
    bool rumIsConnected(LogBase&) override { return true; }
    bool rumReceiveBytes(DataBuffer& out, unsigned int, unsigned int waitMs, bool& eof, _zvIoParams&,
                         LogBase&) override {
        lastWait = waitMs;
        if (next < pieces.size()) out.append(pieces[next].data(), static_cast<unsigned int>(pieces[next].size()));
        eof = ++next >= pieces.size();
        return true;
    }
    DataBufferView buffer;
    std::vector<std::string> pieces;
    size_t next = 0;
    unsigned int lastWait = 1;
};

class Receive : public testing::Test {
  protected:
    std::string line(Peer& peer, bool& ok, unsigned int most = 0) {
        StringBuffer out;
        ok = ReadUntilMatchSrc::rumReceiveUntilMatchSb(peer, StringBuffer("\r\n"), out, 100, 0, most, eof, params, log);
        return out.getString();
    }
    LogNull log;
    _zvIoParams params;
    bool eof = false;
};

TEST_F(Receive, LinesHoweverTheyArrive) {
    Peer peer({"one\r", "\ntwo\r\nthr", "ee\r\n", "rest"});
    bool ok;
    for (const char* expected : {"one\r\n", "two\r\n", "three\r\n"}) {
        EXPECT_EQ(line(peer, ok), expected);
        EXPECT_TRUE(ok);
    }
    EXPECT_EQ(peer.lastWait, 21600000u);
    EXPECT_EQ(line(peer, ok), "rest");
    EXPECT_FALSE(ok);
    EXPECT_TRUE(eof);
}

TEST_F(Receive, APeerThatSendsNoLineEndCantFillTheMemory) {
    Peer peer(std::vector<std::string>(1000, std::string(1000, 'x')));
    bool ok;
    EXPECT_EQ(line(peer, ok, 50000), "");
    EXPECT_FALSE(ok);
    EXPECT_LT(peer.next, 60u);
}

TEST_F(Receive, ExactlyNKeepsTheSurplus) {
    Peer peer({"0123", "456789abc"});
    DataBuffer out;
    ASSERT_TRUE(ReadUntilMatchSrc::rumReceiveN(peer, 6, out, 100, 0, params, log));
    EXPECT_EQ(out.getSize(), 6u);
    EXPECT_EQ(peer.buffer.getViewSize(), 7u);
    EXPECT_FALSE(ReadUntilMatchSrc::rumReceiveN(peer, 8, out, 100, ReadUntilMatchSrc::kNoWait, params, log));
    EXPECT_EQ(peer.lastWait, 0u);
}

}  // namespace
