#pragma once

#include "ftp/engine/FtpIo.h"

class Socket2;

// The connection of one transfer or listing, with the replies to its command.
class FtpDataConnection {
  public:
    FtpDataConnection() = default;
    ~FtpDataConnection() { drop(); }
    FtpDataConnection(const FtpDataConnection&) = delete;
    FtpDataConnection& operator=(const FtpDataConnection&) = delete;

    void adopt(Socket2* connection);  // with the caller's reference; null is fine
    // Says farewell, and waits until the server has closed too. Answers how it has.
    enum End {
        kOrderly,  // also when it took too long
        kEarly,    // before we did, who may have had more to say
        kBroken
    };
    End close(unsigned int maxWaitMs, const FtpIo& io);
    // Of one that was closed, once the server's reply is there: whether the end of our data found nobody who read it.
    bool wasUnheard(const FtpIo& io);
    void drop();   // at once
    void reset();  // so that the server can't take it for the end of the data

    void noteReply(const FtpReply& reply);
    const FtpReply& latestReply() const { return finalReply.code ? finalReply : firstReply; }

    Socket2* socket = nullptr;  // in active mode, null until the server has connected
    bool isProtected = false;
    bool portRefused = false;  // the server forbade active mode
    FtpReply firstReply;
    FtpReply finalReply;  // may be the first one, too
};
