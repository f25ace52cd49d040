#pragma once

#include "core/buffers/StoredPassword.h"
#include "mail/common/MailConnection.h"
#include "mail/smtp/SmtpResponse.h"
#include "mail/smtp/SmtpSend.h"

// The SMTP client: one connection, which is kept between mails while the settings that it was made with still hold.
//
// - Failure is false, with the reason in the log and mostly as a word in m_failReason. Whenever it isn't certain which
//   reply comes next, the connection is closed.
// - Passwords and tokens reach no log, transcript or event.
// - It has no lock: its owner's covers it.
class SmtpConnImpl {
  public:
    SmtpConnImpl() { m_oauth2AccessToken.setSecureX(true); }
    ~SmtpConnImpl();  // says QUIT

    // ---- Settings. Those of the connection count from the next smtpConnect on. ----
    StringBuffer m_smtpHost{"localhost"};
    int m_smtpPort = 25;
    bool m_smtpSsl = false;
    bool m_startTls = false;         // required. A server that wants it before a login switches it on,
    bool m_onlyServerAsked = false;  // and this, too: nobody else has asked for it.
    bool m_startTlsIfPossible = true;
    bool m_autoSmtpRset = false;
    StringBuffer m_heloHostname;
    XString m_smtpUsername;
    StoredPassword m_smtpPassword;
    XString m_oauth2AccessToken;
    XString m_smtpLoginDomain;
    StringBuffer m_smtpAuthMethod;  // in upper case
    bool m_allOrNone = false;
    StringBuffer m_dsnNotify, m_dsnEnvid, m_dsnRet;
    unsigned int m_sendBufferSize = 32767;
    StringBuffer m_logMailSentFilename;
    // For a second engine that is to reach the same server in the same way, through the same tunnel too.
    void copyConnectionSettings(const SmtpConnImpl& other);

    // ---- The session ----
    // Greeted, with TLS as the settings say. After a failure there is no connection.
    bool smtpConnect(_clsTls& options, SocketParams& params, LogBase& log);
    // True also when there is nothing to log in with, or no way to: servers admit clients by their address.
    bool smtpAuthenticate(_clsTls& options, SocketParams& params, LogBase& log);
    bool isAuthenticated() const { return m_authenticated; }
    bool hasCredentials() const;                               // that are to be used
    bool wasLoginAccepted() const { return m_loginAccepted; }  // by an AUTH command
    bool isDsnCapable() const { return offers(kDsn); }
    bool smtpRset(SocketParams& params, LogBase& log);  // leaves the last status as it is
    bool smtpNoop(SocketParams& params, LogBase& log);
    // True when there is a reply, whatever it says; it replaces `response`.
    bool smtpRawCommand(const XString& command, const char* charset, bool base64, XString& response,
                        SocketParams& params, LogBase& log);
    void smtpQuit(SocketParams& params, LogBase& log);  // and closes
    void closeSmtpConnection();
    MailConnection& connection() { return m_connection; }

    // What a computer's name leaves to greet with: letters that host names can't have go, and what then isn't one, as
    // remains of Japanese names, becomes "localhost".
    static void makeHeloName(StringBuffer& name);

    // ---- One mail. True when the server has taken it for at least one recipient. ----
    bool sendSmtpEmail(SmtpSend& send, SocketParams& params, LogBase& log);

    // ---- Commands, for the ways of logging in ----
    // One line with its CR LF. `hide` keeps it out of transcript, log and events.
    bool sendCmdToSmtp(const StringBuffer& command, bool hide, SocketParams& params, LogBase& log);
    bool readSmtpResponse(SmtpResponse& reply, SocketParams& params, LogBase& log);
    // Both; true when a reply was read.
    bool smtpSendGet2(const StringBuffer& command, bool hide, SmtpResponse& reply, SocketParams& params, LogBase& log) {
        reply = {};
        return sendCmdToSmtp(command, hide, params, log) && readSmtpResponse(reply, params, log);
    }

    // ---- How it went ----
    void initSuccess() { m_failReason = "Success"; }
    bool fail(const char* reason);  // a literal; both answer false
    bool fail(const char* reason, const char* error, LogBase& log);
    void updateFinalError(bool success);
    bool failedFor(const char* reason) const { return strcmp(m_failReason, reason) == 0; }
    const char* m_failReason = "Success";
    int m_lastSmtpStatus = 0;
    StringBuffer m_lastSmtpStatusMsg;

  private:
    class Login;
    class Transaction;
    // What the reply to EHLO has listed.
    enum Offer : unsigned int {
        kStartTls = 1 << 0,
        kPipelining = 1 << 1,
        kDsn = 1 << 2,
        kEightBitMime = 1 << 3,
        kAuthWithoutList = 1 << 4,
        kLogin = 1 << 5,
        kPlain = 1 << 6,
        kCramMd5 = 1 << 7,
        kNtlm = 1 << 8,
        kXOAuth2 = 1 << 9,
        kMsn = 1 << 10,
        kDigestMd5 = 1 << 11,
        kGssapi = 1 << 12,
        kKerberosV4 = 1 << 13,
        kAnonymous = 1 << 14,
        kAnyMechanism = ~0u << 5,
    };
    enum class TlsStart { Done, Refused, Failed };

    bool offers(unsigned int what) const { return (m_offers & what) != 0; }
    static unsigned int mechanismNamed(const char* name);
    void forgetLastReply();
    bool sendLines(const StringBuffer& lines, const StringBuffer& shown, SocketParams& params, LogBase& log);
    bool loseConnection(const SocketParams& params);
    void logHints(LogBase& log) const;
    StringBuffer describeServer() const;
    void getCredentials(XString& out) const;
    bool connectionIsReady(const _clsTls& options, SocketParams& params, LogBase& log);
    bool openSession(_clsTls& options, SocketParams& params, LogBase& log);
    bool connectAndReadGreeting(_clsTls& options, SocketParams& params, LogBase& log);
    bool ehloCommand(bool helo, SmtpResponse& reply, SocketParams& params, LogBase& log);
    bool greet(SocketParams& params, LogBase& log);
    void noteOffers(const SmtpResponse& reply);
    TlsStart doStartTls(bool isAskedFor, _clsTls& options, SocketParams& params, LogBase& log);
    bool autoStartTls(_clsTls& options, SocketParams& params, LogBase& log);

    MailConnection m_connection;
    StringBuffer m_connServer;         // describeServer, as it was when connecting
    StoredPassword m_connCredentials;  // getCredentials, as they were when logging in
    StringBuffer m_ownName;            // this computer's, when connecting without m_heloHostname
    unsigned int m_offers = 0;
    unsigned int m_lastUseTick = 0;
    bool m_authenticated = false;
    bool m_loginAccepted = false;
    bool m_awaitsCredentials = false;  // the last reply was a challenge
};
