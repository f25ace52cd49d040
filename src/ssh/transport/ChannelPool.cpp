#include "ssh/transport/ChannelPool.h"

#include <atomic>

static int nextChannelNum() {
    constexpr uint64_t kFirst = 100, kCount = (uint64_t{1} << 31) - kFirst;
    static std::atomic<uint64_t> s_numGiven{0};
    return static_cast<int>(kFirst + s_numGiven++ % kCount);
}

SshChannel& ChannelPool::add(std::unique_ptr<SshChannel> channel, bool wantsZero) {
    int number = wantsZero ? 0 : nextChannelNum();
    while (find(number)) number = nextChannelNum();
    channel->m_clientChannelNum = number;
    return *(m_channels[number] = std::move(channel));
}

SshChannel* ChannelPool::find(int channelNum) const {
    const auto found = m_channels.find(channelNum);
    return found == m_channels.end() ? nullptr : found->second.get();
}

SshChannel* ChannelPool::findOwned(int channelNum) const {
    SshChannel* const channel = find(channelNum);
    return channel && channel->m_state == SshChannel::kOpen && !channel->m_isReleased ? channel : nullptr;
}
