#pragma once

#include "mail/imap/engine/_zvImap.h"
#include "net/options/_clsTls.h"

class ClsBinData;
class ClsEmail;
class ClsEmailBundle;
class ClsJsonObject;
class ClsMailboxes;
class ClsMessageSet;
class ClsPrivateKey;
class ClsSecureString;
class ClsSocket;
class ClsSsh;
class ClsSshKey;
class ClsStringArray;
class ClsStringBuilder;
class ClsXmlCertVault;
class ImapFlags;
class ProgressEvent;
class ZelvaneSysTime;

// The IMAP client. api/interface/ZvImapU.api says what each member does; the protocol is _zvImap's.
//
// - Outputs are replaced. Members that return an object give the caller a reference; null means failure.
// - Ids are unsigned; an int holds the same 32 bits.
// - What the server knows of a fetched e-mail is in its header, in fields that begin with "zvx-imap-" (ImapFields.h).
class ClsImap : public _clsTls {
  public:
    static ClsImap* createNewCls();
    void dotNetDispose() override;

    // ---- The connection ----

    int get_Port() const { return m_port; }
    void put_Port(int value) { m_port = value ? value : get_Port(); }
    bool get_Ssl() const { return m_imap.m_ssl; }
    void put_Ssl(bool on) { m_imap.m_ssl = on; }
    bool get_StartTls() const { return m_imap.m_startTls; }
    void put_StartTls(bool on) { m_imap.m_startTls = on; }
    bool get_AutoFix() const { return m_autoFix; }
    void put_AutoFix(bool on) { m_autoFix = on; }
    int get_ReadTimeout() const { return static_cast<int>(m_imap.m_readTimeoutMs / 1000); }
    void put_ReadTimeout(int seconds);
    int get_SendBufferSize() const { return m_sendBufferSize; }  // only stored
    void put_SendBufferSize(int size);
    void put_SoSndBuf(int size) override;
    void put_SoRcvBuf(int size) override;
    void get_ConnectedToHost(XString& out) const { getText(m_connectedToHost, out); }

    bool Connect(const XString& host, ProgressEvent* event);
    bool Disconnect(ProgressEvent* event);
    bool IsConnected();  // never waits for another call
    bool CheckConnection();
    bool get_SslServerCertVerified();
    ClsCert* GetSslServerCert();

    bool SshOpenTunnel(const XString& host, int port, ProgressEvent* event);
    bool SshAuthenticatePw(const XString& user, const XString& password, ProgressEvent* event);
    bool SshAuthenticatePk(const XString& user, ClsSshKey& key, ProgressEvent* event);
    bool SshCloseTunnel(ProgressEvent* event);
    bool UseSsh(ClsSsh& ssh);
    bool UseSshTunnel(ClsSocket& socket);

    // ---- The login ----

    void get_AuthMethod(XString& out) const { getText(m_authMethod, out); }
    void put_AuthMethod(const XString& text);
    void get_AuthzId(XString& out) const { getText(m_authzId, out); }
    void put_AuthzId(const XString& text) { putText(text, m_authzId); }
    void get_Domain(XString& out) const { getText(m_domain, out); }
    void put_Domain(const XString& text) { putText(text, m_domain); }
    void get_LoggedInUser(XString& out) const { getText(m_loggedInUser, out); }
    bool Login(const XString& user, const XString& password, ProgressEvent* event);
    bool LoginSecure(ClsSecureString& user, ClsSecureString& password, ProgressEvent* event);
    bool IsLoggedIn() const;
    bool Logout(ProgressEvent* event);

    // ---- Any command ----

    bool Noop(ProgressEvent* event);
    bool Capability(XString& out, ProgressEvent* event);
    bool HasCapability(const XString& name, const XString& capability);
    bool SendRawCommand(const XString& command, XString& out, ProgressEvent* event);
    bool SendRawCommandB(const XString& command, DataBuffer& out, ProgressEvent* event);
    bool SendRawCommandC(const DataBuffer& command, DataBuffer& out, ProgressEvent* event);

    void get_LastCommand(XString& out) const { getText(m_imap.m_lastCommand, out); }
    void get_LastResponse(XString& out) const { getText(m_lastResponse, out); }
    void get_LastResponseCode(XString& out) const;
    bool get_KeepSessionLog() const { return m_imap.m_keepSessionLog; }
    void put_KeepSessionLog(bool on) { m_imap.m_keepSessionLog = on; }
    void get_SessionLog(XString& out) const { getText(m_imap.m_sessionLog, out); }
    void ClearSessionLog();

    // ---- Mailboxes ----

    void get_SeparatorChar(XString& out) const;
    void put_SeparatorChar(const XString& text);
    void get_SelectedMailbox(XString& out) const { getText(m_selectedMailbox, out); }
    void get_HighestModSeq(XString& out) const { getText(m_highestModSeq, out); }
    int get_NumMessages() const { return static_cast<int>(m_imap.m_numEmailsInMailbox); }
    int get_UidNext() const { return static_cast<int>(m_uidNext); }
    int get_UidValidity() const { return static_cast<int>(m_uidValidity); }

    bool SelectMailbox(const XString& mailbox, ProgressEvent* event);
    bool ExamineMailbox(const XString& mailbox, ProgressEvent* event);
    bool CloseMailbox(const XString& mailbox, ProgressEvent* event);
    bool CreateMailbox(const XString& mailbox, ProgressEvent* event);
    bool DeleteMailbox(const XString& mailbox, ProgressEvent* event);
    bool Subscribe(const XString& mailbox, ProgressEvent* event);
    bool Unsubscribe(const XString& mailbox, ProgressEvent* event);
    bool RenameMailbox(const XString& mailbox, const XString& newName, ProgressEvent* event);
    bool ExpungeAndClose(ProgressEvent* event);
    bool GetMailboxStatus(const XString& mailbox, XString& out, ProgressEvent* event);
    ClsMailboxes* ListMailboxes(const XString& reference, const XString& pattern, ProgressEvent* event);
    ClsMailboxes* ListSubscribed(const XString& reference, const XString& pattern, ProgressEvent* event);
    bool GetQuotaRoot(const XString& mailbox, XString& out, ProgressEvent* event);
    bool GetQuota(const XString& root, XString& out, ProgressEvent* event);
    bool SetQuota(const XString& root, const XString& resource, int limit, ProgressEvent* event);

    // ---- Finding messages ----

    void get_SearchCharset(XString& out) const { getText(m_searchCharset, out); }
    void put_SearchCharset(const XString& text);
    ClsMessageSet* Search(const XString& criteria, bool asUids, ProgressEvent* event);
    ClsMessageSet* Sort(const XString& order, const XString& charset, const XString& criteria, bool asUids,
                        ProgressEvent* event);
    ClsJsonObject* ThreadCmd(const XString& algorithm, const XString& charset, const XString& criteria, bool asUids,
                             ProgressEvent* event);
    ClsMessageSet* GetAllUids(ProgressEvent* event);
    ClsMessageSet* CheckForNewEmail(ProgressEvent* event);
    bool IdleStart(ProgressEvent* event);
    bool IdleCheck(int maxWaitMs, XString& out, ProgressEvent* event);
    bool IdleDone(ProgressEvent* event);

    // ---- Fetching ----

    bool get_PeekMode() const { return m_imap.m_peekMode; }
    void put_PeekMode(bool on) { m_imap.m_peekMode = on || m_imap.m_mailboxExamined; }
    bool get_AutoDownloadAttachments() const { return m_imap.m_autoDownloadAttachments; }
    void put_AutoDownloadAttachments(bool on) { m_imap.m_autoDownloadAttachments = on; }

    ClsEmail* FetchSingle(int id, bool isUid, ProgressEvent* event);
    bool FetchSingleAsMime(int id, bool isUid, XString& out, ProgressEvent* event);
    bool FetchSingleAsMimeSb(int id, bool isUid, ClsStringBuilder& out, ProgressEvent* event);
    bool FetchSingleBd(int id, bool isUid, ClsBinData& out, ProgressEvent* event);
    ClsEmail* FetchSingleHeader(int id, bool isUid, ProgressEvent* event);
    bool FetchSingleHeaderAsMime(int id, bool isUid, XString& out, ProgressEvent* event);
    ClsEmailBundle* FetchSequence(int first, int count, ProgressEvent* event);
    ClsEmailBundle* FetchChunk(int first, int count, ClsMessageSet& failed, ClsMessageSet& fetched,
                               ProgressEvent* event);
    ClsStringArray* FetchSequenceAsMime(int first, int count, ProgressEvent* event);
    ClsEmailBundle* FetchBundle(ClsMessageSet& messages, ProgressEvent* event);
    ClsStringArray* FetchBundleAsMime(ClsMessageSet& messages, ProgressEvent* event);
    ClsEmailBundle* FetchSequenceHeaders(int first, int count, ProgressEvent* event);
    ClsEmailBundle* FetchHeaders(ClsMessageSet& messages, ProgressEvent* event);

    // For S/MIME, which is unwrapped on arrival.
    bool UseCertVault(ClsXmlCertVault& vault);
    bool AddPfxSourceFile(const XString& path, const XString& password);
    bool AddPfxSourceData(const DataBuffer& pfx, const XString& password);
    bool SetDecryptCert(ClsCert& cert);
    bool SetDecryptCert2(ClsCert& cert, ClsPrivateKey& key);

    // ---- What a fetched e-mail was fetched without ----

    int GetMailSize(ClsEmail& email);
    int GetMailNumAttach(ClsEmail& email);
    int GetMailAttachSize(ClsEmail& email, int index);
    bool GetMailAttachFilename(ClsEmail& email, int index, XString& out);
    bool FetchAttachment(ClsEmail& email, int index, const XString& path, ProgressEvent* event);
    bool FetchAttachmentBytes(ClsEmail& email, int index, DataBuffer& out, ProgressEvent* event);
    bool FetchAttachmentBd(ClsEmail& email, int index, ClsBinData& out, ProgressEvent* event);
    bool FetchAttachmentString(ClsEmail& email, int index, const XString& charset, XString& out, ProgressEvent* event);
    bool FetchAttachmentSb(ClsEmail& email, int index, const XString& charset, ClsStringBuilder& out,
                           ProgressEvent* event);

    // ---- Flags, copies and moves ----

    bool FetchFlags(int id, bool isUid, XString& out, ProgressEvent* event);
    bool SetFlag(int id, bool isUid, const XString& flag, int value, ProgressEvent* event);
    bool SetFlags(ClsMessageSet& messages, const XString& flag, int value, ProgressEvent* event);
    bool StoreFlags(int id, bool isUid, const XString& flags, int value, ProgressEvent* event);
    bool SetMailFlag(ClsEmail& email, const XString& flag, int value, ProgressEvent* event);
    int GetMailFlag(ClsEmail& email, const XString& flag);
    bool RefetchMailFlags(ClsEmail& email, ProgressEvent* event);
    bool Copy(int id, bool isUid, const XString& mailbox, ProgressEvent* event);
    bool CopyMultiple(ClsMessageSet& messages, const XString& mailbox, ProgressEvent* event);
    bool CopySequence(int first, int count, const XString& mailbox, ProgressEvent* event);
    bool MoveMessages(ClsMessageSet& messages, const XString& mailbox, ProgressEvent* event);
    bool Expunge(ProgressEvent* event);

    // ---- Appending ----

    bool get_AppendSeen() const { return m_appendSeen; }
    void put_AppendSeen(bool on) { m_appendSeen = on; }
    int get_AppendUid() const { return static_cast<int>(m_appendUid); }
    void get_LastAppendedMime(XString& out) const;
    void get_LastIntermediateResponse(XString& out) const { getText(m_imap.m_lastIntermediateResponse, out); }
    bool AppendMail(const XString& mailbox, ClsEmail& email, ProgressEvent* event);
    bool AppendMime(const XString& mailbox, const XString& mime, ProgressEvent* event);
    bool AppendMimeWithFlags(const XString& mailbox, const XString& mime, bool seen, bool flagged, bool answered,
                             bool draft, ProgressEvent* event);
    bool AppendMimeWithFlagsSb(const XString& mailbox, ClsStringBuilder& mime, bool seen, bool flagged, bool answered,
                               bool draft, ProgressEvent* event);
    bool AppendMimeWithDate(const XString& mailbox, const XString& mime, const ZelvaneSysTime& time,
                            ProgressEvent* event);
    bool AppendMimeWithDateStr(const XString& mailbox, const XString& mime, const XString& time, ProgressEvent* event);

  private:
    class Call;
    class Batch;
    struct AppendFlags;
    struct Paths;

    ClsImap();
    void getText(const StringBuffer& text, XString& out) const;
    void getText(const DataBuffer& text, XString& out) const;
    void putText(const XString& text, StringBuffer& field);

    void autoFixConnectSettings(const char* host, LogBase& log);
    bool connectInner(Call& call, const StringBuffer& host);
    void forgetMailbox();
    void forgetSession();
    bool useSshTunnel(TunnelTransport& tunnel);
    bool isPreauthenticated() const;
    bool chooseAuthMethod(Call& call, bool mayUseCramMd5, StringBuffer& method);
    bool loginX(Call& call, const XString& user, const XString& password);
    bool authenticateNTLM(const ImapLogin& login, const ImapIo& io);
    bool sendRawCommandInner(Call& call, const XString& command);
    // A question of our own, beside the command that LastResponse is about. True for OK.
    bool ask(Call& call, const std::string& command, ImapResultSet& answer);
    bool isAnyMessage(Call& call, const std::string& criteria);

    template <class Attempt>
    bool withSeparatorRetries(Call& call, const Paths& paths, Attempt attempt);
    bool isListed(Call& call, const XString& mailbox);
    bool selectOrExamineMailbox(Call& call, const XString& mailbox, bool examine);
    bool closeMailbox(Call& call, const char* logName);
    bool mailboxCommand(Call& call, const char* command, const XString& mailbox, const char* failure,
                        const char* logName);
    ClsMailboxes* listMailboxes(Call& call, const char* command, const XString& reference, const XString& pattern);
    bool getQuota(Call& call, const std::string& command, XString& out);

    bool searchOrSort(Call& call, const std::string& start, const std::string& charset, const XString& criteria,
                      const char* logName);
    bool sortOrThread(Call& call, const std::string& start, const XString& charset, const XString& criteria,
                      const char* logName);
    ClsMessageSet* search2(Call& call, const XString& criteria, bool asUids, uint32_t leastId = 0);

    bool expectSizeOf(Call& call, const std::vector<std::string>& sets, bool isUid);
    bool fetchSingleToDb_u(Call& call, ImapMessageRef message, DataBuffer& out);
    bool fetchSingleAsMime_u(Call& call, ImapMessageRef message, XString& out);
    // As FetchSingle gives it, of what the server has sent.
    ClsEmail* makeEmail(Call& call, ImapMessageRef message, const ImapMsgSummary& structure,
                        const ImapMsgSummary& facts, DataBuffer& mime);
    bool fetchSummary_u(Call& call, ImapMessageRef message, ImapMsgSummary& summary);
    bool addDecryptCert(ClsCert& cert, ClsPrivateKey* key, LogBase& log);
    ClsEmailBundle* fetchChunk_u(Call& call, int first, int count, ClsMessageSet* failed, ClsMessageSet* fetched);

    bool downloadAttachment(Call& call, ClsEmail& email, int index, DataBuffer& out);
    bool fetchAttachmentToDb(Call& call, ClsEmail& email, int index, DataBuffer& out);
    bool fetchAttachmentToXs(Call& call, ClsEmail& email, int index, const XString& charset, XString& out);

    // Elsewhere its id is that of another message. True for an e-mail that names no mailbox.
    bool isOfSelectedMailbox(const ClsEmail& email, LogBase& log) const;
    bool fetchFlags_u(Call& call, ImapMessageRef message, ImapFlags& flags);
    bool store(Call& call, const std::string& set, bool isUid, bool add, std::string_view flags);
    bool changeFlags(Call& call, const std::string& set, bool isUid, bool add, std::string_view flags);
    bool appendText(Call& call, const XString& mailbox, const XString& text, const AppendFlags& flags,
                    const char* date);
    bool appendBytes(Call& call, const XString& mailbox, std::string_view mime, const AppendFlags& flags,
                     const char* date);

    int m_numCallsInLog = 0;  // that have left there what they found
    _zvImap m_imap;
    std::atomic<int> m_port{143};
    std::atomic<int> m_sendBufferSize{32767};
    std::atomic<bool> m_autoFix{true};
    bool m_wantsTunnel = false;  // until the application closes it, whatever has become of it
    StringBuffer m_connectedToHost;
    StringBuffer m_greeting;
    DataBuffer m_lastResponse;

    StringBuffer m_authMethod{"LOGIN"};
    bool m_choosesAuthMethod = true;  // until the application names one
    StringBuffer m_authzId;
    StringBuffer m_domain;
    StringBuffer m_loggedInUser;
    bool m_authenticatedWithoutUser = false;

    StringBuffer m_separatorChar{"."};
    StringBuffer m_searchCharset{"UTF-8"};
    bool m_mailboxSelected = false;
    StringBuffer m_selectedMailbox;
    StringBuffer m_mailboxId;  // its path, and the UIDVALIDITY that SELECT told: APPEND changes the property
    StringBuffer m_highestModSeq;
    StringBuffer m_permanentFlags;  // "(\Seen \*)": those that the server promises to keep; empty when it hasn't said
    std::atomic<uint32_t> m_uidNext{0};
    std::atomic<uint32_t> m_uidValidity{0};

    std::atomic<bool> m_appendSeen{true};
    std::atomic<uint32_t> m_appendUid{0};
};
