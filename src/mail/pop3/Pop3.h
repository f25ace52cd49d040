#pragma once

#include "core/buffers/StoredPassword.h"
#include "core/containers/_zvHashMap.h"
#include "core/containers/ExtIntArray.h"
#include "core/containers/ExtPtrArraySb.h"
#include "mail/common/MailConnection.h"

class ClsEmail;

// The POP3 client: one connection, and what its session has learnt of the mailbox.
//
// - Messages are numbered from 1, for one session. They are removed only by popQuit: every other end of a session
//   leaves them on the server, on purpose.
// - Failure is false, null or -1, with the reason in the log. When an answer wasn't read to its end, the connection is
//   closed: the rest would be taken for the next one.
// - Passwords, tokens and what is made of them reach no log, transcript, file or event.
// - It has no lock: its owner's covers it.
class Pop3 {
  public:
    Pop3() {
        m_oauth2AccessToken.setSecureX(true);
        m_uidlsByMsgNum.m_ownsObjects = true;
    }

    // ---- Settings. Another host or user ends the session at its next use; all others wait for the next connect. ----
    void setHostname(const char* host) { setAccount(m_hostname, host); }
    void setUsername(const char* name) { setAccount(m_username, name); }
    const StringBuffer& getHostname() const { return m_hostname; }
    const StringBuffer& getUsername() const { return m_username; }
    StoredPassword m_password;
    XString m_oauth2AccessToken;
    int m_port = 110;
    bool m_implicitTls = false;
    bool m_useStls = false;  // a server that wants it before a login switches it on
    bool m_useApop = false;
    bool m_useSpa = false;      // NTLM
    int m_progressPerStep = 0;  // the units that sending a command counts for, and reading its answer

    // ---- The session ----
    bool openPopConnection(_clsTls& options, SocketParams& params, LogBase& log);  // greeted, with TLS as set
    // `response` gets the server's last line.
    bool pop_authenticate(StringBuffer& response, SocketParams& params, LogBase& log);
    // Both, unless there is a session with this host and user.
    bool ensureTransactionState(_clsTls& options, SocketParams& params, LogBase& log);
    bool inTransactionState() const { return m_inTransaction; }
    int get_Pop3SessionId() const { return m_inTransaction ? m_sessionId : 0; }
    bool noop(SocketParams& params, LogBase& log);
    bool rset(SocketParams& params, LogBase& log);
    // Replaces `response` by the whole answer, however many lines it has.
    bool sendRawCommand(const XString& command, const char* charset, XString& response, SocketParams& params,
                        LogBase& log);
    bool popQuit(SocketParams& params, LogBase& log);  // and closes, whatever the answer
    void closePopConnection();
    MailConnection& connection() { return m_connection; }

    // ---- Asking about the mailbox; these need a session, as all below ----
    bool popStat(SocketParams& params, LogBase& log);
    bool listAll(SocketParams& params, LogBase& log);
    bool listOne(int msgNum, SocketParams& params, LogBase& log);
    bool getAllUidls(SocketParams& params, LogBase& log);
    bool uidlOne(int msgNum, SocketParams& params, LogBase& log);
    // These ask only for what isn't known.
    int lookupSizeWithPossibleRefetch(int msgNum, SocketParams& params, LogBase& log);
    // `refetched`: the server's list was read just now.
    int lookupMsgNumWithPossibleRefetchAll(const char* uidl, bool& refetched, SocketParams& params, LogBase& log);

    // ---- What is known of it ----
    bool get_NeedsStats() const { return m_statMsgCount < 0; }
    bool get_NeedsSizes() const { return !m_haveSizes; }
    bool get_NeedsUidls() const { return !m_haveUidls && !m_uidlNotSupported; }
    bool isUidlSupported() const { return !m_uidlNotSupported; }
    int getMailboxCount() const { return m_statMsgCount; }  // without those that were marked by then
    unsigned int getMailboxSize() const { return m_statMailboxSize; }
    int getLastMsgNum() const { return m_lastMsgNum; }  // as of STAT
    int lookupSize(int msgNum) const { return m_sizesPlusOne.elementAt(msgNum) - 1; }
    const char* lookupUidl(int msgNum) const { return m_uidlsByMsgNum.strAt(msgNum); }  // or null
    int getLastMsgNumWithUidl() const { return m_uidlsByMsgNum.getSize() - 1; }
    int lookupMsgNum(const char* uidl) const;

    // ---- Messages. An e-mail has its UIDL in "X-UIDL", no private fields of the sender, and is the caller's ----
    bool fetchSingleMime(int msgNum, DataBuffer& out, SocketParams& params, LogBase& log);
    ClsEmail* fetchSingleFull(int msgNum, SystemCerts* unwrapWith, SocketParams& params, LogBase& log);
    ClsEmail* fetchSingleHeader(int numBodyLines, int msgNum, SocketParams& params, LogBase& log);
    bool markForDelete(int msgNum, SocketParams& params, LogBase& log);
    bool alreadyMarkedForDelete(int msgNum) const { return m_isMarked.elementAt(msgNum) != 0; }
    bool hasMarkedForDelete() const { return m_numMarked > 0; }
    // Comes first in each call of the application's: of the marks that stand by then it has heard true.
    void beginCall() { m_hasPromised = hasMarkedForDelete(); }
    bool m_hasLostMarks = false;  // a connection broke off with such ones

  private:
    static constexpr int kLastMsgNum = 4999999;  // the lists are indexed by what the server says
    enum class Lines { Complete, Stalled, Lost };

    void setAccount(StringBuffer& setting, const char* value);
    void forgetMailbox();
    bool lose(const char* error, SocketParams& params, LogBase& log);
    bool countStep(SocketParams& params, LogBase& log);
    bool sendLine(const StringBuffer& line, const char* shown, SocketParams& params, LogBase& log);
    bool readStatusLine(StringBuffer& line, SocketParams& params, LogBase& log);
    bool ask(const StringBuffer& command, const char* shown, StringBuffer& line, SocketParams& params, LogBase& log);
    bool cmdOneLineResponse(const StringBuffer& command, StringBuffer& line, SocketParams& params, LogBase& log,
                            const char* shown = nullptr);
    bool cmdMultiLineResponse(const StringBuffer& command, StringBuffer& line, SocketParams& params, LogBase& log);
    static bool isSuccess(const StringBuffer& line, LogBase& log);
    Lines readLines(DataBuffer& out, unsigned int mostBytes, SocketParams& params, LogBase& log);
    bool readListing(DataBuffer& out, SocketParams& params, LogBase& log);
    bool popStls(_clsTls& options, SocketParams& params, LogBase& log);
    bool connectAndLogIn(_clsTls& options, StringBuffer& response, SocketParams& params, LogBase& log);
    bool pop_login(StringBuffer& response, SocketParams& params, LogBase& log);
    bool pop_xoauth2(StringBuffer& response, SocketParams& params, LogBase& log);
    bool spaLoginUsingZelvane(StringBuffer& response, SocketParams& params, LogBase& log);
    void parseListAllResponse(const DataBuffer& listing);
    bool noteUidl(int msgNum, const StringBuffer& uidl);
    bool retrInner2(int msgNum, int numBodyLines, DataBuffer& out, SocketParams& params, LogBase& log);
    ClsEmail* fetchEmail(int msgNum, int numBodyLines, SystemCerts* unwrapWith, SocketParams& params, LogBase& log);

    MailConnection m_connection;
    StringBuffer m_hostname, m_username;
    StringBuffer m_connHostname, m_greeting;  // of the connection
    bool m_accountChanged = false;
    bool m_inTransaction = false;
    bool m_awaitsCredentials = false;  // the last line was a challenge
    int m_sessionId = 0;

    int m_statMsgCount = -1;
    unsigned int m_statMailboxSize = 0;
    int m_lastMsgNum = 0;
    bool m_haveSizes = false, m_haveUidls = false, m_uidlNotSupported = false;
    ExtIntArray m_sizesPlusOne;  // by number, as the next two; 0 where it isn't known
    ExtIntArray m_isMarked;
    ExtPtrArraySb m_uidlsByMsgNum;
    _zvHashMap m_uidlMap;  // to ZelvaneInts
    int m_numMarked = 0;
    bool m_hasPromised = false;
};
