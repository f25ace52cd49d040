#pragma once

#include "mail/pop3/Pop3.h"
#include "mail/smtp/SmtpConnImpl.h"
#include "net/options/_clsTls.h"
#include "pki/cms/_clsCades.h"

class ClsBinData;
class ClsCert;
class ClsEmail;
class ClsEmailBundle;
class ClsPrivateKey;
class ClsSecureString;
class ClsSocket;
class ClsSsh;
class ClsSshKey;
class ClsStringArray;
class ClsStringBuilder;
class ClsXmlCertVault;
class MimeHeader;
class MimeMessage2;

// The mail manager: an SMTP client and a POP3 client, each with a connection that is kept between calls, and the
// settings and certificates for both.
//
// - Members that return an object give the caller a reference; null means failure. Events may be null.
// - Methods hold the object's lock, and that of an e-mail after it. Numbers and switches are read and set without it.
class ClsRadiZiv : public _clsCades, public _clsTls {
  public:
    ClsRadiZiv();
    static ClsRadiZiv* createNewCls();
    void dotNetDispose() override;  // drops both connections without a word
    void put_SoSndBuf(int size) override;
    void put_SoRcvBuf(int size) override;

    // ---- Both protocols ----
    bool get_AutoFix() const { return m_autoFix; }
    void put_AutoFix(bool on) { m_autoFix = on; }
    int get_ReadTimeout();
    void put_ReadTimeout(int value);
    void get_OAuth2AccessToken(XString& out);
    void put_OAuth2AccessToken(const XString& text);
    bool SetPassword(const XString& protocol, ClsSecureString& password);
    bool SshOpenTunnel(const XString& host, int port, ProgressEvent* event);
    bool SshAuthenticatePw(const XString& username, const XString& password, ProgressEvent* event);
    bool SshAuthenticatePk(const XString& username, ClsSshKey& privateKey, ProgressEvent* event);
    bool SshCloseTunnel(ProgressEvent* event);
    bool UseSsh(ClsSsh& ssh);
    bool UseSshTunnel(ClsSocket& socket);
    bool MxLookup(const XString& address, XString& out);
    ClsStringArray* MxLookupAll(const XString& address);

    // ---- S/MIME ----
    bool get_AutoUnwrapSecurity() const { return m_autoUnwrapSecurity; }
    void put_AutoUnwrapSecurity(bool on) { m_autoUnwrapSecurity = on; }
    bool get_OpaqueSigning() const { return m_opaqueSigning; }
    void put_OpaqueSigning(bool on) { m_opaqueSigning = on; }
    bool get_EmbedCertChain() const { return m_embedCertChain; }
    void put_EmbedCertChain(bool on) { m_embedCertChain = on; }
    bool get_IncludeRootCert() const { return m_includeRootCert; }
    void put_IncludeRootCert(bool on) { m_includeRootCert = on; }
    void get_P7mEncryptAttachFilename(XString& out) const { getText(m_p7mEncryptFilename, out); }
    void put_P7mEncryptAttachFilename(const XString& text) { putText(text, m_p7mEncryptFilename); }
    void get_P7mSigAttachFilename(XString& out) const { getText(m_p7mSigFilename, out); }
    void put_P7mSigAttachFilename(const XString& text) { putText(text, m_p7mSigFilename); }
    void get_P7sSigAttachFilename(XString& out) const { getText(m_p7sSigFilename, out); }
    void put_P7sSigAttachFilename(const XString& text) { putText(text, m_p7sSigFilename); }
    bool AddPfxSourceData(const DataBuffer& data, const XString& password);
    bool AddPfxSourceFile(const XString& path, const XString& password);
    bool SetDecryptCert(ClsCert& cert);
    bool SetDecryptCert2(ClsCert& cert, ClsPrivateKey& privateKey);
    bool UseCertVault(ClsXmlCertVault& vault);

    // ---- SMTP: settings ----
    void get_SmtpHost(XString& out);
    void put_SmtpHost(const XString& text);
    int get_SmtpPort();
    void put_SmtpPort(int value);
    bool get_SmtpSsl() const { return m_smtp.m_smtpSsl; }
    void put_SmtpSsl(bool on) { m_smtp.m_smtpSsl = on; }
    bool get_StartTLS() const { return m_smtp.m_startTls; }
    void put_StartTLS(bool on) {
        m_smtp.m_startTls = on;
        m_smtp.m_onlyServerAsked = false;
    }
    bool get_StartTLSifPossible() const { return m_smtp.m_startTlsIfPossible; }
    void put_StartTLSifPossible(bool on) { m_smtp.m_startTlsIfPossible = on; }
    void get_HeloHostname(XString& out) const { getText(m_smtp.m_heloHostname, out); }
    void put_HeloHostname(const XString& text) { putText(text, m_smtp.m_heloHostname); }
    void get_SmtpUsername(XString& out) const { getText(m_smtp.m_smtpUsername, out); }
    void put_SmtpUsername(const XString& text) { putText(text, m_smtp.m_smtpUsername); }
    void get_SmtpPassword(XString& out);
    void put_SmtpPassword(const XString& text);
    void get_SmtpLoginDomain(XString& out) const { getText(m_smtp.m_smtpLoginDomain, out); }
    void put_SmtpLoginDomain(const XString& text) { putText(text, m_smtp.m_smtpLoginDomain); }
    void get_SmtpAuthMethod(XString& out);
    void put_SmtpAuthMethod(const XString& text);
    bool get_AutoSmtpRset() const { return m_smtp.m_autoSmtpRset; }
    void put_AutoSmtpRset(bool on) { m_smtp.m_autoSmtpRset = on; }
    bool get_SmtpPipelining() const { return m_smtpPipelining; }
    void put_SmtpPipelining(bool on) { m_smtpPipelining = on; }
    int get_SendBufferSize();
    void put_SendBufferSize(int value);
    bool get_AllOrNone() const { return m_smtp.m_allOrNone; }
    void put_AllOrNone(bool on) { m_smtp.m_allOrNone = on; }
    bool get_AutoGenMessageId() const { return m_autoGenMessageId; }
    void put_AutoGenMessageId(bool on) { m_autoGenMessageId = on; }
    bool get_SendIndividual() const { return m_sendIndividual; }
    void put_SendIndividual(bool on) { m_sendIndividual = on; }
    void get_DsnEnvid(XString& out) const { getText(m_smtp.m_dsnEnvid, out); }
    void put_DsnEnvid(const XString& text) { putText(text, m_smtp.m_dsnEnvid); }
    void get_DsnNotify(XString& out) const { getText(m_smtp.m_dsnNotify, out); }
    void put_DsnNotify(const XString& text) { putText(text, m_smtp.m_dsnNotify); }
    void get_DsnRet(XString& out) const { getText(m_smtp.m_dsnRet, out); }
    void put_DsnRet(const XString& text) { putText(text, m_smtp.m_dsnRet); }
    void get_LogMailSentFilename(XString& out) const { getText(m_smtp.m_logMailSentFilename, out); }
    void put_LogMailSentFilename(const XString& text) { putText(text, m_smtp.m_logMailSentFilename); }

    // ---- SMTP: the session ----
    bool get_IsSmtpConnected();
    void get_SmtpFailReason(XString& out);
    int get_LastSmtpStatus() const { return m_smtp.m_lastSmtpStatus; }
    void get_LastSmtpStatusMsg(XString& out) const { getText(m_smtp.m_lastSmtpStatusMsg, out); }
    void get_SmtpSessionLog(XString& out);
    void ClearSmtpSessionLog();
    bool get_SmtpSslServerCertVerified();
    ClsCert* GetSmtpSslServerCert();
    bool SmtpConnect(ProgressEvent* event);
    bool SmtpAuthenticate(ProgressEvent* event);
    bool OpenSmtpConnection(ProgressEvent* event);
    bool CloseSmtpConnection(ProgressEvent* event);
    bool SmtpNoop(ProgressEvent* event);
    bool SmtpReset(ProgressEvent* event);
    bool SmtpSendRawCommand(const XString& command, const XString& charset, bool toBase64, XString& out,
                            ProgressEvent* event);
    bool IsSmtpDsnCapable(ProgressEvent* event);
    bool VerifySmtpConnection(ProgressEvent* event);
    bool VerifySmtpLogin(ProgressEvent* event);

    // ---- SMTP: sending. A mail that only some recipients have got is a success. ----
    bool SendEmail(ClsEmail& email, ProgressEvent* event);
    bool SendBundle(ClsEmailBundle& bundle, ProgressEvent* event);
    bool QuickSend(const XString& from, const XString& to, const XString& subject, const XString& body,
                   const XString& smtpHost, ProgressEvent* event);
    bool SendMime(const XString& from, const XString& recipients, const XString& mime, ProgressEvent* event);
    bool SendMimeBytes(const XString& from, const XString& recipients, const DataBuffer& mime, ProgressEvent* event);
    bool SendMimeBd(const XString& from, const XString& recipients, ClsBinData& mime, ProgressEvent* event);
    bool SendToDistributionList(ClsEmail& email, ClsStringArray& recipients, ProgressEvent* event);
    bool SendMimeToList(const XString& from, const XString& path, const XString& mime, ProgressEvent* event);
    bool VerifyRecips(ClsEmail& email, ClsStringArray& out, ProgressEvent* event);
    ClsStringArray* GetBadEmailAddrs();
    ClsStringArray* GetSentToEmailAddrs();
    void ClearBadEmailAddresses();
    bool RenderToMime(ClsEmail& email, XString& out);
    bool RenderToMimeSb(ClsEmail& email, ClsStringBuilder& out);
    bool RenderToMimeBytes(ClsEmail& email, DataBuffer& out);
    bool RenderToMimeBd(ClsEmail& email, ClsBinData& out);

    // ---- POP3: settings ----
    void get_MailHost(XString& out);
    void put_MailHost(const XString& text);
    int get_MailPort();
    void put_MailPort(int value);
    bool get_PopSsl() const { return m_pop3.m_implicitTls; }
    void put_PopSsl(bool on) { m_pop3.m_implicitTls = on; }
    bool get_Pop3Stls() const { return m_pop3.m_useStls; }
    void put_Pop3Stls(bool on) { m_pop3.m_useStls = on; }
    void get_PopUsername(XString& out);
    void put_PopUsername(const XString& text);
    void get_PopPassword(XString& out);
    void put_PopPassword(const XString& text);
    void get_PopPasswordBase64(XString& out);
    void put_PopPasswordBase64(const XString& text);
    bool get_UseApop() const { return m_pop3.m_useApop; }
    void put_UseApop(bool on) { m_pop3.m_useApop = on; }
    bool get_Pop3SPA() const { return m_pop3.m_useSpa; }
    void put_Pop3SPA(bool on) { m_pop3.m_useSpa = on; }
    bool get_ImmediateDelete() const { return m_immediateDelete; }
    void put_ImmediateDelete(bool on) { m_immediateDelete = on; }
    int get_MaxCount() const { return m_maxCount; }
    void put_MaxCount(int value) { m_maxCount = value; }
    int get_SizeLimit() const { return m_sizeLimit; }
    void put_SizeLimit(int value) { m_sizeLimit = value; }
    void get_Filter(XString& out) const { getText(m_filter, out); }
    void put_Filter(const XString& text) { putText(text, m_filter); }
    void get_LogMailReceivedFilename(XString& out);
    void put_LogMailReceivedFilename(const XString& text);

    // ---- POP3: the session ----
    bool get_IsPop3Connected();
    int get_Pop3SessionId();
    void get_Pop3SessionLog(XString& out);
    void ClearPop3SessionLog();
    bool get_Pop3SslServerCertVerified();
    ClsCert* GetPop3SslServerCert();
    bool Pop3Connect(ProgressEvent* event);
    bool Pop3Authenticate(ProgressEvent* event);
    bool Pop3BeginSession(ProgressEvent* event);
    bool Pop3EndSession(ProgressEvent* event);
    bool Pop3EndSessionNoQuit(ProgressEvent* event);
    bool Pop3Noop(ProgressEvent* event);
    bool Pop3Reset(ProgressEvent* event);
    bool Pop3SendRawCommand(const XString& command, const XString& charset, XString& out, ProgressEvent* event);
    bool VerifyPopConnection(ProgressEvent* event);
    bool VerifyPopLogin(ProgressEvent* event);

    // ---- POP3: the mailbox, and single messages ----
    int CheckMail(ProgressEvent* event);
    int GetMailboxCount(ProgressEvent* event);
    unsigned int GetMailboxSize(ProgressEvent* event, bool* succeeded = nullptr);
    bool GetMailboxInfoXml(XString& out, ProgressEvent* event);
    ClsStringArray* GetUidls(ProgressEvent* event);
    int GetSizeByUidl(const XString& uidl, ProgressEvent* event);
    ClsEmail* FetchEmail(const XString& uidl, ProgressEvent* event);
    ClsEmail* GetFullEmail(ClsEmail& email, ProgressEvent* event);
    ClsEmail* FetchByMsgnum(int msgNum, ProgressEvent* event);
    bool FetchMime(const XString& uidl, DataBuffer& out, ProgressEvent* event);
    bool FetchMimeBd(const XString& uidl, ClsBinData& out, ProgressEvent* event);
    bool FetchMimeByMsgnum(int msgNum, DataBuffer& out, ProgressEvent* event);
    ClsEmail* FetchSingleHeader(int numBodyLines, int msgNum, ProgressEvent* event);
    ClsEmail* FetchSingleHeaderByUidl(int numBodyLines, const XString& uidl, ProgressEvent* event);
    bool DeleteEmail(ClsEmail& email, ProgressEvent* event);
    bool DeleteByUidl(const XString& uidl, ProgressEvent* event);
    bool DeleteByMsgnum(int msgNum, ProgressEvent* event);
    bool DeleteBundle(ClsEmailBundle& bundle, ProgressEvent* event);
    bool DeleteMultiple(ClsStringArray& uidls, ProgressEvent* event);

    // ---- POP3: many messages. After a failure the result is what had come; null when that is nothing. ----
    ClsEmailBundle* GetHeaders(int numBodyLines, int startIndex, int endIndex, ProgressEvent* event);
    ClsEmailBundle* GetAllHeaders(int numBodyLines, ProgressEvent* event);
    ClsEmailBundle* FetchMultipleHeaders(ClsStringArray& uidls, int numBodyLines, ProgressEvent* event);
    ClsEmailBundle* CopyMail(ProgressEvent* event);
    ClsEmailBundle* TransferMail(ProgressEvent* event);
    ClsEmailBundle* FetchMultiple(ClsStringArray& uidls, ProgressEvent* event);
    ClsStringArray* FetchMultipleMime(ClsStringArray& uidls, ProgressEvent* event);
    ClsStringArray* TransferMultipleMime(ClsStringArray& uidls, ProgressEvent* event);

    // ---- Stored e-mails ----
    bool get_ResetDateOnLoad() const { return m_resetDateOnLoad; }
    void put_ResetDateOnLoad(bool on) { m_resetDateOnLoad = on; }
    ClsEmail* LoadEml(const XString& path);
    ClsEmail* LoadMime(const XString& mime);
    ClsEmailBundle* LoadMbx(const XString& path);
    ClsEmail* LoadXmlEmail(const XString& path);
    ClsEmail* LoadXmlEmailString(const XString& xml);
    ClsEmailBundle* LoadXmlFile(const XString& path);
    ClsEmailBundle* LoadXmlString(const XString& xml);
    ClsEmail* LoadQueuedEmail(const XString& path);
    void get_LastSendQFilename(XString& out) const { getText(m_lastSendQFilename, out); }

#ifdef _WIN32
    // ---- Handing mail to the queue's service, in windows/mail ----
    bool SendQ(ClsEmail& email);
    bool SendQ2(ClsEmail& email, const XString& dir);
    bool SendMimeQ(const XString& from, const XString& recipients, const XString& mime);
    bool SendMimeBytesQ(const XString& from, const XString& recipients, const DataBuffer& mime);
#endif

    // ---- For the writer of queue files; the caller holds the lock ----
    bool sendEmail(ClsEmail& email, ProgressEvent* event);  // all of SendEmail
    // As it is sent: merged, signed and encrypted. It is the caller's, and borrows from the e-mail: hold that one's
    // lock until it is deleted. Null on failure.
    Email2* createEmailForSending(ClsEmail& email, LogBase& log);
    void autoFixSmtpSettings(LogBase& log);
    void chooseOneKindOfSmtpTls();  // when both are asked for
    // All fields of a queue file but the first four.
    void addSendquayHeadersM(MimeMessage2& header, LogBase& log);

  private:
    class Call;
    class Download;
    class QueueFields;

#ifdef _WIN32
    // Without a directory it is the one in the registry.
    struct Envelope;
    bool sendQ(ClsEmail& email, const XString* dir);
    bool queueMime(const char* method, const XString& from, const XString& recipients, const DataBuffer& mime);
    bool sendMimeBytesQ(const Envelope& envelope, const XString* dir, const DataBuffer& mime);
    bool renderQueueFields(const Envelope& envelope, StringBuffer& out);
    static bool systemCanPipeline();
#else
    static bool systemCanPipeline() { return true; }
#endif

    void getText(const StringBuffer& setting, XString& out) const;
    void getText(const XString& setting, XString& out) const;
    void putText(const XString& text, StringBuffer& setting);
    void putText(const XString& text, XString& setting);
    ClsCert* newServerCert(const char* method, const MailConnection& connection);
    bool addDecryptCert(ClsCert& cert, ClsPrivateKey* key);
    bool useTunnel(TunnelTransport& tunnel);
    Socket2* findTunnelConnection();

    template <typename Work>
    bool smtpCall(const char* method, ProgressEvent* event, Work work);
    bool ensureSmtpConnection(SocketParams& params);
    bool ensureSmtpSession(SocketParams& params);
    bool verifySmtp(const char* method, bool connectOnly, ProgressEvent* event);
    Email2* createSecureEmail(const ClsEmail& settings, Email2& email, LogBase& log);
    Email2* renderToMime_pt1(ClsEmail& email);
    bool renderToMime(ClsEmail& email, StringBuffer& out);
    bool renderToText(ClsEmail& email, XString& out);
    bool renderToBytes(ClsEmail& email, DataBuffer& out);
    void clearGoodBadAddrs();
    void updateGoodBadAddrs(SmtpSend& send);  // takes its lists
    bool sendMimeInner(SmtpSend& send, SocketParams& params);
    bool sendOne(SmtpSend& send, bool setsProgressTotal, SocketParams& params);
    bool sendEmailInner(ClsEmail& email, bool setsProgressTotal, SocketParams& params);
    // isText: for SendMime, whose sentences in the log are others.
    bool sendMimeBytes(const char* from, const char* recipients, const void* mime, unsigned int size, bool isText,
                       SocketParams& params);
    bool sendMimeOrQueued(const XString& from, const XString& recipients, const DataBuffer& mime, SocketParams& params);
    void applySmtpAccount(const QueueFields& fields);
    void applyRoute(const QueueFields& fields);
    template <typename Prepare>
    bool sendBatches(SmtpSend& send, int numBatches, bool goesOnAfterRefusal, SocketParams& params, Prepare prepare);
    bool sendToDL(const ClsStringArray& list, ClsEmail& email, SocketParams& params);
    bool sendToFileDistList(const StringBuffer& path, ClsEmail& email, SocketParams& params);

    template <typename Result, typename Work>
    Result popCall(const char* method, ProgressEvent* event, Result failure, Work work);
    void autoFixPopSettings();
    bool ensurePopSession(SocketParams& params);
    bool requirePopSession();
    void warnOfMarkedMessages();
    bool endPopSession(const char* method, bool quits, ProgressEvent* event);
    int getMailboxCount(const char* method, ProgressEvent* event);
    SystemCerts* certsToUnwrapWith() const { return m_autoUnwrapSecurity ? getSystemCertsPtr() : nullptr; }
    void planCommands(int count, SocketParams& params);  // for progress
    bool loadSizesAndUidls(SocketParams& params);
    int findMsgNum(const char* uidl, SocketParams& params);
    bool prepareFetch(int msgNum, SocketParams& params);
    ClsEmail* fetchSingleByUidlUtf8(const char* uidl, SocketParams& params);
    ClsEmail* fetchHeader(int numBodyLines, int msgNum, SocketParams& params);
    bool fetchMime(const char* method, const XString& uidl, DataBuffer& out, ProgressEvent* event);
    bool deleteByUidl(const char* uidl, bool absentIsDone, SocketParams& params);
    bool deleteMultiple(const ClsStringArray& uidls, SocketParams& params);
    ClsEmailBundle* fetchAll(const char* method, bool transfers, ProgressEvent* event);
    ClsStringArray* fetchMultipleMime(const char* method, const ClsStringArray& uidls, bool transfers,
                                      ProgressEvent* event);

    bool passesFilter(Email2& email);
    bool loadMbx(const XString& path, ClsEmailBundle& bundle);
    bool addMbxMessage(StringBuffer& mime, ClsEmailBundle& bundle);
    ClsEmail* loadEml(const XString& path);

    SmtpConnImpl m_smtp;
    Pop3 m_pop3;
    bool m_autoFix = true;
    bool m_autoGenMessageId = true;
    bool m_autoUnwrapSecurity = true;
    bool m_embedCertChain = true;
    bool m_includeRootCert = true;
    bool m_opaqueSigning = false;
    bool m_smtpPipelining = true;
    bool m_sendIndividual = true;
    bool m_immediateDelete = true;
    bool m_resetDateOnLoad = false;
    int m_maxCount = 0;
    int m_sizeLimit = 0;
    StringBuffer m_filter;
    StringBuffer m_p7mEncryptFilename{"smime.p7m"}, m_p7mSigFilename{"smime.p7m"}, m_p7sSigFilename{"smime.p7s"};
    StringBuffer m_lastSendQFilename;
    ExtPtrArraySb m_badAddrs, m_sentToAddrs;  // of the last send
};
