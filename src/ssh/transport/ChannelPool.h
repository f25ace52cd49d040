#pragma once

#include <memory>
#include <unordered_map>

#include "ssh/transport/SshChannel.h"

// The channels of one transport by their numbers, under that one's lock.
class ChannelPool {
  public:
    // Gives the channel its number, which in one process is no other transport's either. With wantsZero that is 0, if
    // it is free.
    SshChannel& add(std::unique_ptr<SshChannel> channel, bool wantsZero);
    void remove(int channelNum) { m_channels.erase(channelNum); }

    SshChannel* find(int channelNum) const;
    // Only one that is confirmed and not released.
    SshChannel* findOwned(int channelNum) const;

  private:
    std::unordered_map<int, std::unique_ptr<SshChannel>> m_channels;
};
