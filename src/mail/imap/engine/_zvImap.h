#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <string_view>

#include "core/buffers/DataBuffer.h"
#include "core/strings/StringBuffer.h"

class _clsTcp;
class _clsTls;
class ImapMsgSummary;
class ImapResultSet;
class LogBase;
class Socket2;
class SocketParams;
class TunnelTransport;
class XString;
struct ImapCommandText;
struct ImapMessageRef;

// What every operation of the IMAP engine gets from the public call that it works for.
struct ImapIo {
    SocketParams& params;
    LogBase& log;
    ImapResultSet& response;  // each command replaces it, and leaves in it what has come even after a failure
};

struct ImapLogin {
    const XString& user;
    const XString& password;  // or the access token
    const XString& authzId;
    const XString& domain;
};

// The IMAP protocol (RFC 3501) on one connection.
//
// - Where nothing else is said, true means that the command went out and its tagged line came back; whether that says
//   OK is the caller's question.
// - When a command ends before its tagged line, the connection is closed: no response is ever taken for another's.
// - It has no lock; its owner's holds.
class _zvImap {
  public:
    _zvImap() = default;
    ~_zvImap();  // closes without LOGOUT
    _zvImap(const _zvImap&) = delete;
    _zvImap& operator=(const _zvImap&) = delete;

    // ---- The connection ----

    // Reads the greeting. With m_startTls there is TLS afterwards, or no connection.
    bool connectToImapServer(const StringBuffer& host, int port, StringBuffer& greeting, _clsTls& options,
                             const ImapIo& io);
    void imapDisconnect(const ImapIo& io);  // a tunnel stays
    void closeImapSocket();                 // a tunnel too
    bool isImapConnected(LogBase& log);
    Socket2* socket() const { return m_socket; }  // lent; may be null
    // In the place of the connection there is then a new socket, for a tunnel. Null when memory is short.
    Socket2* renewSocket();

    // ---- Commands, without tag and line end ----

    bool command(std::string_view text, const ImapIo& io);  // refuses one with a line break
    bool command(const ImapCommandText& text, const ImapIo& io);
    bool sendRawCommand(std::string_view text, const ImapIo& io);
    bool logout(const ImapIo& io);  // reads only the first line
    bool appendMime(const std::string& arguments, std::string_view mime, const ImapIo& io);

    bool idleStart(const ImapIo& io);  // true when the server has agreed
    bool idleCheck(int maxWaitMs, std::string& xml, const ImapIo& io);
    bool idleDone(const ImapIo& io);
    bool isIdling() const { return m_idleTag.getSize() > 0; }

    // ---- Logins. True means logged in. ----

    bool loginImap(const ImapLogin& login, const ImapIo& io);
    bool authenticatePlain(const ImapLogin& login, const ImapIo& io);
    bool authenticateCramMd5(const ImapLogin& login, const ImapIo& io);
    bool authenticateDigestMd5(const ImapLogin& login, const ImapIo& io);
    bool authenticateNTLM(const ImapLogin& login, const ImapIo& io);
    bool authenticateNtlmSspi(const ImapLogin& login, const ImapIo& io);  // by the system, which only Windows can
    bool xoauth2Imap(const ImapLogin& login, const ImapIo& io);

    // ---- Fetches. True means that the server has said OK, and sent what was asked for. ----

    bool fetch(std::string_view set, bool isUid, std::string_view items, const ImapIo& io);  // as any command
    bool fetchMsgSummary_u(ImapMessageRef message, const char* items, ImapMsgSummary& summary, const ImapIo& io);
    // `facts` gets the flags and the date. Without m_autoDownloadAttachments, attachments may be left out; `structure`
    // lists them, and is fetched when it has none yet.
    bool fetchComplete_u(ImapMessageRef message, ImapMsgSummary& structure, ImapMsgSummary& facts, DataBuffer& mime,
                         const ImapIo& io);
    // Many whole messages by one command, which leaves them unseen. Each goes to `take` as soon as it has come, with
    // its facts: they are never in memory all at once.
    using TakeMessage = std::function<void(ImapMsgSummary& facts, DataBuffer& mime)>;
    bool fetchWholeMessages(std::string_view set, bool isUid, const TakeMessage& take, const ImapIo& io);
    // The bytes are still in their transfer encoding.
    bool fetchAttachment_u(ImapMessageRef message, const std::string& part, DataBuffer& bytes, const ImapIo& io);

    // ---- Settings, and what the application reads ----

    std::atomic<bool> m_ssl{false};
    std::atomic<bool> m_startTls{false};
    std::atomic<bool> m_peekMode{false};
    std::atomic<bool> m_mailboxExamined{false};
    std::atomic<bool> m_autoDownloadAttachments{true};
    std::atomic<bool> m_keepSessionLog{false};
    std::atomic<unsigned int> m_readTimeoutMs{60000};
    std::atomic<unsigned int> m_numEmailsInMailbox{0};
    std::atomic<bool> m_seemsConnected{false};  // without a look at the socket

    DataBuffer m_sessionLog;
    StringBuffer m_lastCommand;
    StringBuffer m_lastIntermediateResponse;
    DataBuffer m_lastAppendedMime;

  private:
    enum Answer { kNoAnswer, kContinuation, kTagged };

    void logSession(const char* heading, std::string_view text);  // the heading may be null
    bool fail(const char* error, LogBase& log);
    void handleSocketFailure();
    bool negotiateTls(const StringBuffer& host, _clsTls& options, const ImapIo& io);

    const char* getNextTag();
    // Each ends the line. `shown` is what logs and events get.
    bool beginCommand(std::string_view text, std::string_view shown, const ImapIo& io);
    bool sendLine(std::string_view text, std::string_view shown, const ImapIo& io);
    bool sendBytes(std::string_view bytes, const ImapIo& io);

    bool getServerResponseLine2(DataBuffer& line, unsigned int timeoutMs, const ImapIo& io);
    void showResponse(std::string_view text, const ImapIo& io);
    bool readEntry(DataBuffer& line, const ImapIo& io);
    bool getNResponseBytes(int64_t n, const ImapIo& io);
    // Reads on to the tagged line, or to one that begins with "+". Nothing else permits sending a literal. `hear` gets
    // the number of each entry before that.
    using Hear = std::function<void(int entry)>;
    Answer awaitContinuation(const ImapIo& io, const Hear& hear = {});
    bool getCompleteResponse(const ImapIo& io, const Hear& hear = {});

    // SASL. Tokens are base64.
    bool beginAuthenticate(const char* mechanism, StringBuffer& challenge, const ImapIo& io);
    bool refuses(const char* mechanism, const ImapIo& io);
    bool sendToken(const StringBuffer& token, const ImapIo& io);
    bool readToken(StringBuffer& token, const ImapIo& io);  // false for anything but a continuation
    bool endAuthenticate(const ImapIo& io);
    bool cancelAuthenticate(const ImapIo& io);  // always false

    bool fetchSections(ImapMessageRef message, const char* otherItems, std::initializer_list<std::string> sections,
                       ImapMsgSummary& found, const ImapIo& io);

    Socket2* m_socket = nullptr;  // one reference
    char m_tagLetters[5] = "aaaa";
    StringBuffer m_idleTag;
    bool m_isQuiet = false;  // what is received isn't shown
};
