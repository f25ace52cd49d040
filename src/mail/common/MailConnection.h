#pragma once

#include "core/progress/PercentPause.h"
#include "net/connection/LoggedSocket2.h"

class Certificate;
class SystemCerts;

// The connection of an SMTP or POP3 client, with the transcript of what was said on it. An SSH tunnel, once it has one,
// outlasts closing, and later connections go through it or fail, until sshCloseTunnel.
class MailConnection : public LoggedSocket2 {
  public:
    // Drops the one that is there without a word.
    bool open(const StringBuffer& host, int port, bool useTls, _clsTls& options, SocketParams& params, LogBase& log);
    void close();
    bool isConnected();
    // The server has said more than it was asked: what is read next would be taken for the wrong answer.
    bool hasUnreadBytes() const;

    bool sendCommand(const StringBuffer& text, SocketParams& params, LogBase& log);
    // Replaces `out` by a line with its CR LF.
    bool readLine(StringBuffer& out, unsigned int mostBytes, SocketParams& params, LogBase& log);
    // A line that the caller has made of somebody's text must be one command: it has no line end but the last.
    static bool isOneLine(const StringBuffer& line);

    TunnelTransport* getSshTransport() const;    // lent; null without a tunnel
    void useSshTunnel(TunnelTransport& tunnel);  // takes a reference of its own
    void useTunnelOf(const MailConnection& other);
    bool sshCloseTunnel(SocketParams& params, LogBase& log);
    bool isEncrypted() const;                                    // by TLS or by a tunnel
    Certificate* getRemoteServerCert(SystemCerts* certs) const;  // lent; null without TLS
    bool getRemoteServerCertVerified() const;

    void record(const char* prefix, const StringBuffer& text);  // the oldest part goes when it grows too long
    // A progress info and an entry in the log.
    static void report(const char* name, const StringBuffer& text, SocketParams& params, LogBase& log);

    unsigned int m_readTimeoutMs = 30000;  // for sending, too
    StringBuffer m_sessionLog;

  private:
    bool m_wantsTunnel = false;  // whatever has become of it
};

// Asks the application whether to stop, and notes the answer in the parameters.
bool isAborted(SocketParams& params, LogBase& log);
