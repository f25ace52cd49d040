#pragma once

class LogBase;
class SocketParams;

// Is called after each chunk of a long send, for instance to keep a second connection alive.
class _zvSendOnSocketCb {
  public:
    virtual ~_zvSendOnSocketCb() = default;

    // False ends the send as a failure.
    virtual bool _sendOnSock_cb(SocketParams& params, LogBase& log) = 0;
};
