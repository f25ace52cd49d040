#pragma once

class LogBase;
class SocketParams;

// Takes what the peer sends while a send is still running, such as a server's early refusal of an upload. Installed in
// SocketParams::m_dataReceiver.
class SocketDataReceiver {
  public:
    virtual ~SocketDataReceiver() = default;

    // Setting `abort` ends the send as a failure.
    virtual bool handleReceivedData(const unsigned char* /*data*/, unsigned int /*n*/, bool& abort, SocketParams&,
                                    LogBase&) {
        abort = false;
        return true;
    }
};
