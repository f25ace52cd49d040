// AUTH: the choice of a mechanism, and its exchange.
#include "core/codings/ContentCoding.h"
#include "core/log/LogContextExitor.h"
#include "core/platform/Portable.h"
#include "core/platform/Psdk.h"
#include "http/drivers/HttpNtlm.h"
#include "mail/common/_zvCramMD5.h"
#include "mail/common/MailProviders.h"
#include "mail/common/SecretText.h"
#include "mail/common/XOAuth2.h"
#include "mail/smtp/SmtpConnImpl.h"
#include "mime/header/MimeText.h"
#include "net/options/_clsTls.h"
#include "net/system/ZelvaneSSPI.h"
#include "zelvane/ZvSettings.h"

using namespace mimetext;

// One login on the engine's connection. chooseAuthMethod answers with a set of Offer bits,
// useOneOf picks a mechanism from it, and attempt runs the exchange. Exchanges send their lines
// with say, which leaves the server's answer in m_reply for isChallenged, challenge and conclude.
// For the mechanisms of Windows, ZelvaneSSPI calls back through PackageExchange3. The object holds
// references, so it must not outlive the call to smtpAuthenticate that makes it.
class SmtpConnImpl::Login : private PackageExchange3 {
  public:
    Login(SmtpConnImpl& engine, _clsTls& options, SocketParams& params, LogBase& log);

    bool run() { return useOneOf(chooseAuthMethod()); }

  private:
    using Exchange = bool (Login::*)();

    unsigned int chooseAuthMethod();
    bool useOneOf(unsigned int usable);
    bool tryCramMd5First(unsigned int usable);
    bool attempt(const char* name, Exchange exchange);
    bool auth_login();
    bool auth_plain();
    bool auth_cram_md5();
    bool auth_xoauth2();
    bool auth_ntlm();
    bool attemptBySystem(const char* package, Exchange exchange);
    bool auth_ntlm_sspi();
    bool auth_msn();
    bool sspiAuthenticate(const char* package);
    bool exchangePackage(DataBuffer& serverToken, const DataBuffer& clientToken) override;
    bool sendFinal(const DataBuffer& clientToken) override;
    void giveUp() override;
    bool say(const StringBuffer& text, bool hide);
    bool sayInBase64(const char* start, Text bytes, bool hide);
    bool isChallenged(const char* error);
    StringBuffer challenge() const;
    bool conclude();

    SmtpConnImpl& m_engine;
    _clsTls& m_options;
    SocketParams& m_params;
    LogBase& m_log;
    XString m_user, m_password, m_domain;
    SmtpResponse m_reply;
    // Lines sent since attempt began, counted even when no reply came. After a failure, 1 means
    // that nothing was sent beyond the AUTH command.
    int m_numReplies = 0;
};

SmtpConnImpl::Login::Login(SmtpConnImpl& engine, _clsTls& options, SocketParams& params, LogBase& log)
    : m_engine(engine), m_options(options), m_params(params), m_log(log) {
    m_user.copyFromX(engine.m_smtpUsername);
    engine.m_smtpPassword.get(m_password);
    m_domain.copyFromX(engine.m_smtpLoginDomain);
    // Programs hand on what was pasted or read from a file, with blanks or a line end around it.
    for (XString* text : {&m_user, &m_password, &m_domain}) text->trim2();
}

// ---- Steps ----

bool SmtpConnImpl::Login::say(const StringBuffer& text, bool hide) {
    StringBuffer line;
    line.setSecureBuf(hide);
    m_numReplies++;
    return line.append2(text.getString(), "\r\n") && m_engine.smtpSendGet2(line, hide, m_reply, m_params, m_log);
}

bool SmtpConnImpl::Login::sayInBase64(const char* start, Text bytes, bool hide) {
    SecretText text(start);
    return ContentCoding::encodeBase64_noCrLf(bytes.data(), sizeOf(bytes), text) && say(text, hide);
}

// Only then is what we send next taken for an answer, and not for a command.
bool SmtpConnImpl::Login::isChallenged(const char* error) {
    if (m_reply.statusCode == 334) return true;
    m_reply.logAsCause("The server has refused the login: ", m_log);
    return m_engine.fail("AuthFailure", error, m_log);
}

StringBuffer SmtpConnImpl::Login::challenge() const {
    StringBuffer text;
    // Drops the code and the blank behind it: "334 abcd" gives "abcd". Callers have made sure of a
    // 334 before.
    append(text, trimmed(textOf(m_reply.lines).substr(4)));
    return text;
}

bool SmtpConnImpl::Login::conclude() {
    m_log.updateLastJsonInt("smtpAuth.statusCode", m_reply.statusCode);
    if (m_reply.isSuccess()) return true;
    m_log.updateLastJsonData("smtpAuth.error", "AuthFailure");
    m_reply.logAsCause("The server has refused the login: ", m_log);
    if (m_reply.statusCode == 334) m_engine.closeSmtpConnection();  // it would take the next command for an answer
    return m_engine.fail("AuthFailure");
}

// ---- Mechanisms ----

bool SmtpConnImpl::Login::auth_login() {
    if (m_log.hasOption("ShowPasswordInLastErrorText")) {
        m_log.LogBracketed("login", m_user.getUtf8());
        m_log.LogBracketed("password", "{PasswordOrCredentials}");
    }
    if (!say("AUTH LOGIN", false) || !isChallenged("AUTH LOGIN failed") || !sayInBase64("", m_user.getUtf8(), false))
        return false;
    // A refused name ends the exchange before the password is sent, but still reaches the hints
    // below, as does a refused password. When a line can't be sent or answered, the method returns
    // without them.
    if (isChallenged("SMTP authentication failed after sending username.")) {
        if (!sayInBase64("", m_password.getUtf8(), true)) return false;
        if (conclude()) return true;
        m_log.LogError("SMTP authentication failed after sending password.");
    }
    if (MailProviders::isOffice365(m_engine.m_smtpHost.getString())) {
        LogContextExitor context(m_log, "office365_tips");
        m_log.LogError("Your office365 account might be requiring MFA (multi-factor authentication).");
        m_log.LogError(
            "Change your office365 account settings to allow single-factor authentication (allow legacy "
            "authentication).");
        m_log.LogError("Also, you may need to create an App password.");
    }
    return failWith(m_log, "Check your username/password or your SMTP server's auth settings");
}

bool SmtpConnImpl::Login::auth_plain() {
    // For user "joe" and password "pw" the message is joe, NUL, joe, NUL, pw: 10 bytes, sent in
    // one line with the command. No 334 is expected in between, so conclude follows directly.
    DataBuffer message;
    message.m_secure = true;
    // The name is also that of whom to act for. Left empty, that would mean the same, but some servers want it.
    for (int i = 0; i < 2; i++) message.append(m_user.getUtf8Sb()) && message.appendChar(0);
    return message.append(m_password.getUtf8Sb()) && sayInBase64("AUTH PLAIN ", textOf(message), true) && conclude();
}

bool SmtpConnImpl::Login::auth_cram_md5() {
    if (!say("AUTH CRAM-MD5", false) || !isChallenged("AUTH CRAM-MD5 failed")) return false;
    DataBuffer bytes;
    bytes.appendEncoded(challenge().getString(), "base64");
    SecretText answer;
    _zvCramMD5::generateData(m_user.getUtf8Sb(), m_password.getUtf8Sb(), bytes, answer);
    return sayInBase64("", textOf(answer), true) && conclude();
}

bool SmtpConnImpl::Login::auth_xoauth2() {
    SecretText command("AUTH XOAUTH2 ");
    if (!appendXOAuth2Response(m_user.getUtf8(), m_engine.m_oauth2AccessToken.getUtf8(), command) ||
        !say(command, true))
        return false;
    // A 334 here is no request for more, but carries the server's account of why it refuses.
    if (m_reply.statusCode != 334) return conclude();
    logXOAuth2Refusal(challenge().getString(), m_log);
    return say("", false) && conclude();  // the refusal itself comes only when the challenge is answered
}

bool SmtpConnImpl::Login::auth_ntlm() {
    StringBuffer computer, type1;
    Psdk::getComputerName(computer);
    m_log.updateLastJsonData("smtpAuth.domain", m_domain.getUtf8());
    m_log.updateLastJsonData("smtpAuth.ntlmImpl", "zelvane");
    m_log.updateLastJsonInt("smtpAuth.ntlmVersion", ZvSettings::m_defaultNtlmVersion);
    m_log.updateLastJsonData("smtpAuth.computerName", computer.getString());
    // Made before AUTH NTLM is sent, so that a failure here leaves the server outside any
    // exchange. There is no challenge yet, hence the nullptr.
    if (!appendNtlmMessage(m_user, m_password, m_domain, nullptr, type1, m_log)) return m_engine.fail("AuthFailure");
    if (!say("AUTH NTLM", false) || !isChallenged("AUTH NTLM failed") || !say(type1, false) ||
        !isChallenged("Failed to get NTLM successful TYPE1 response from SMTP server.")) {
        return false;
    }
    m_log.LogDataSb("NtlmChallenge", challenge());
    SecretText type3;
    // When no answer can be made, nothing is sent and m_reply is still the 334. conclude then
    // closes the connection, because the server goes on waiting. Only a failed send returns here.
    if (appendNtlmMessage(m_user, m_password, m_domain, challenge().getString(), type3, m_log) && !say(type3, true))
        return false;
    if (!conclude()) return failWith(m_log, "Logon denied.  Check username, password, and domain");
    m_log.LogInfo("NTLM authentication succeeded.");
    return true;
}

// ---- Mechanisms of Windows ----

bool SmtpConnImpl::Login::exchangePackage(DataBuffer& serverToken, const DataBuffer& clientToken) {
    if (!sayInBase64("", textOf(clientToken), true))
        return failWith(m_log, "exchangePackage: failed to send package on socket");
    if (!isChallenged("exchangePackage: failed to get success response")) return false;
    serverToken.appendEncoded(challenge().getString(), "base64");
    return true;
}

bool SmtpConnImpl::Login::sendFinal(const DataBuffer& clientToken) {
    if (!sayInBase64("", textOf(clientToken), true))
        return failWith(m_log, "sendFinal: failed to send package on socket");
    if (conclude()) return true;
    m_log.LogDataTrimmed("response", m_reply.lines);
    return failWith(m_log, "Logon denied.  Check username, password, and domain");
}

// A lone "*" cancels an AUTH exchange. A server that answers it with another 334 is still inside
// the exchange and would read the next command as an answer, so the connection is closed.
void SmtpConnImpl::Login::giveUp() {
    if (say("*", false) && m_reply.statusCode == 334) m_engine.closeSmtpConnection();
}

// The server must agree to the mechanism with a 334 before ZelvaneSSPI starts. From then on the
// tokens travel through exchangePackage and sendFinal, with giveUp to leave the exchange early.
bool SmtpConnImpl::Login::sspiAuthenticate(const char* package) {
    const auto around = [package](const char* before, const char* after) {
        StringBuffer text;
        text.append3(before, package, after);
        return text;
    };
    m_log.updateLastJsonData("smtpAuth.domain", m_domain.getUtf8());
    if (!say(around("AUTH ", ""), false) || !isChallenged(around("AUTH ", " failed").getString())) return false;
    LogContextExitor context(m_log, "sspiAuthenticate");
    // As it was given: with blanks around it, "default" is a name like any other.
    const XString& given = m_engine.m_smtpUsername;
    // When the given name is empty or blank, only m_user has the "default" that chooseAuthMethod
    // may have put there.
    const XString& user = trimmed(given.getUtf8()).empty() ? m_user : given;
    return ZelvaneSSPI::authenticate(package, {m_domain, user, m_password}, *this, m_log) ||
           m_engine.fail("AuthFailure", around("", " authentication failed").getString(), m_log);
}

bool SmtpConnImpl::Login::auth_ntlm_sspi() {
    m_log.LogInfo("Using Microsoft SSPI NTLM.");
    m_log.updateLastJsonData("smtpAuth.ntlmImpl", "microsoftSspi");
    return sspiAuthenticate("NTLM");
}

bool SmtpConnImpl::Login::auth_msn() { return sspiAuthenticate("MSN"); }

bool SmtpConnImpl::Login::attemptBySystem(const char* package, Exchange exchange) {
    if (ZelvaneSSPI::hasPackage(package)) return attempt(package, exchange);
    // A method that the application has set isn't swapped for another. With none set, LOGIN stands
    // in when the package is missing.
    if (m_engine.m_smtpAuthMethod.getSize()) return failWithName(m_log, package, "security package");
    m_log.LogData("alt_login_method", "LOGIN");
    LogContextExitor context(m_log, "auth_login_3", exchange == &Login::auth_msn);
    return attempt("LOGIN", &Login::auth_login);
}

// ---- The choice ----

bool SmtpConnImpl::Login::attempt(const char* name, Exchange exchange) {
    StringBuffer text(name);
    text.toLowerCase();
    m_log.LogData("login_method", exchange == &Login::auth_cram_md5 ? "CRAM_MD5" : name);
    m_log.updateLastJsonData("smtpAuth.user", m_user.getUtf8());
    m_log.updateLastJsonData("smtpAuth.method", text.getString());
    m_numReplies = 0;
    bool ok = (this->*exchange)();
    // A refusal of the very first line that mentions STARTTLS, such as "530 Must issue a STARTTLS
    // command first", means that the server wants TLS before a login. Once autoStartTls has
    // succeeded, the same exchange runs again, and a second refusal is final.
    const bool wantsTls = !ok && m_numReplies == 1 && m_reply.lines.containsSubstringNoCase("STARTTLS");
    if (wantsTls && m_engine.autoStartTls(m_options, m_params, m_log)) ok = (this->*exchange)();
    text.clear();
    if (!ok && text.append3("Failed to login using ", name, " method")) m_log.LogInfo(text.getString());
    // useOneOf can answer true without any attempt, so its result alone doesn't show that the
    // server has accepted a login.
    m_engine.m_loginAccepted = ok;
    return ok;
}

// The mechanisms that may be used: the one that the application has named, even if the server hasn't.
unsigned int SmtpConnImpl::Login::chooseAuthMethod() {
    const StringBuffer& method = m_engine.m_smtpAuthMethod;
    if (method.equals("NTLM")) {
        // With NTLM named, a missing name or password becomes "default". If both are missing, that
        // leads to the default/default case below instead of to no login.
        for (XString* text : {&m_user, &m_password}) text->isEmpty() && text->setFromUtf8("default");
    }
    const bool hasSecret = !m_password.isEmpty() || !m_engine.m_oauth2AccessToken.isEmpty();
    if (m_user.isEmpty()) m_log.LogInfo("No SMTP login provided.");
    if (!hasSecret) m_log.LogInfo("No SMTP password or OAuth2 access token provided.");
    if (m_user.isEmpty() || !hasSecret) {
        m_log.LogInfo("Skipping SMTP authentication because no login/password provided.");
        // An empty set: useOneOf finds nothing in it to try and answers true.
        return 0;
    }
    m_log.LogDataX("smtp_user", m_user);
    if (!m_domain.isEmpty()) m_log.LogDataX("domain", m_domain);
    if (method.getSize()) m_log.LogDataSb("smtpAuthMethod", method);
    // Comes before the named method, so default/default means NTLM even if the method is LOGIN.
    if (m_user.equalsUtf8("default") && m_password.equalsUtf8("default")) {
        m_log.LogInfo("Username/password is default/default, therefore using NTLM.");
        return kNtlm;
    }
    const unsigned int named = method.equals("OAUTH2") ? kXOAuth2 : mechanismNamed(method.getString());
    // Only mechanisms with an exchange in this class are taken by name. Any other name, DIGEST-MD5
    // for instance, leaves the choice to the server's list.
    if (named & (kLogin | kPlain | kCramMd5 | kNtlm | kXOAuth2 | kMsn)) return named;
    // The bit of kAuthWithoutList lies below those of kAnyMechanism, so alone it doesn't pass for
    // a mechanism. Where it is set, the list counts only if the application has set a method.
    if (m_engine.offers(kAnyMechanism) && !(m_engine.offers(kAuthWithoutList) && method.getSize() == 0))
        return m_engine.m_offers;

    m_log.LogInfo("This SMTP server did not list authentication methods.");
    if (m_log.hasOption("SmtpForceLoginMethod")) {
        m_log.LogInfo("Defaulting to LOGIN authentication method.");
        return kLogin;
    }
    m_log.LogInfo("Perhaps this server controls access by IP address.");
    m_log.LogInfo("Defaulting to no explicit authentication...");
    return 0;
}

// A server that has only hashes of the passwords can't check it, though it may be on its list.
bool SmtpConnImpl::Login::tryCramMd5First(unsigned int usable) {
    if (attempt("CRAM-MD5", &Login::auth_cram_md5)) return true;
    // A second try needs a connection that conclude hasn't closed. CRAM-MD5 is gone from the set,
    // so the call can't come back here. If CRAM-MD5 was the only one usable, the set is empty and
    // the failure stands.
    const unsigned int others = usable & (kLogin | kNtlm | kPlain);
    return others && m_engine.m_connection.isConnected() && useOneOf(others);
}

// The order of the tests is the order of preference. With a password, no token, and LOGIN, PLAIN
// and CRAM-MD5 usable, an ordinary user gets LOGIN inside TLS; without TLS, CRAM-MD5 comes first,
// and LOGIN follows if that fails and the connection is still open.
bool SmtpConnImpl::Login::useOneOf(unsigned int usable) {
    // A token goes before a password. LOGIN on the list is enough to try XOAUTH2, and the password
    // isn't used then, even if the login fails.
    if (!m_engine.m_oauth2AccessToken.isEmpty() && (usable & (kLogin | kXOAuth2)))
        return attempt("XOAUTH2", &Login::auth_xoauth2);
    if (!m_password.isEmpty()) {
        // Without TLS, others can read what LOGIN and PLAIN send.
        const bool hides = (usable & kCramMd5) && !m_engine.m_connection.isEncrypted();
        if (hides && !ZelvaneSSPI::isMeantBy(m_user)) return tryCramMd5First(usable);
        // Inside TLS nobody can. A server that has only hashes of the passwords can check LOGIN, but not CRAM-MD5.
        if (usable & kLogin) return attempt("LOGIN", &Login::auth_login);
        if ((usable & kNtlm) && ZelvaneSSPI::isMeantBy(m_user)) return attemptBySystem("NTLM", &Login::auth_ntlm_sspi);
        if (usable & kNtlm) return attempt("NTLM", &Login::auth_ntlm);
        if ((usable & kMsn) && kIsWindows) return attemptBySystem("MSN", &Login::auth_msn);
        if (usable & kCramMd5) return tryCramMd5First(usable);
        if (usable & kPlain) return attempt("PLAIN", &Login::auth_plain);
        // Reached only when no mechanism with an exchange is usable: DIGEST-MD5 next to PLAIN
        // still means PLAIN.
        if (usable & kDigestMd5) return failWith(m_log, "DIGEST-MD5 login method not supported");
        if (usable & kGssapi) return failWith(m_log, "GSSAPI login method not supported");
        if (usable & kKerberosV4) return failWith(m_log, "Kerberos v4 login method not supported");
        if (usable & kAnonymous) return failWith(m_log, "Anonymous login method not supported");
    }
    // An exact comparison, so this is for a set with XOAUTH2 alone, as when the application has
    // named it and given a password but no token.
    if (usable == kXOAuth2) m_log.LogError("XOAUTH2 needs a token. The password isn't taken for it.");
    m_log.LogData("login_method", "NONE or already authenticated");
    return true;
}

// ---- The engine's members ----

bool SmtpConnImpl::hasCredentials() const {
    return !m_smtpAuthMethod.equals("NONE") && !trimmed(m_smtpUsername.getUtf8()).empty() &&
           (!m_smtpPassword.isEmpty() || !m_oauth2AccessToken.isEmpty());
}

// As one text, to tell whether they have changed.
void SmtpConnImpl::getCredentials(XString& out) const {
    out.setSecureX(true);
    out.clear();
    if (m_smtpAuthMethod.equals("NONE")) return;
    XString password;
    m_smtpPassword.get(password);
    StringBuffer& text = out.getUtf8Sb_rw();
    // Each part ends in a line feed, so that text moving from one part to the next shows: "ab" and
    // "c" give "ab\nc\n", while "a" and "bc" give "a\nbc\n".
    for (const XString* part :
         std::initializer_list<const XString*>{&m_smtpUsername, &password, &m_oauth2AccessToken, &m_smtpLoginDomain}) {
        append(text, trimmed(part->getUtf8()));
        text.appendChar('\n');
    }
}

bool SmtpConnImpl::smtpAuthenticate(_clsTls& options, SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "smtpAuthenticate");
    if (m_smtpAuthMethod.equals("NONE")) {
        log.LogInfo("Not authenticating because SmtpAuthMethod is NONE");
        log.updateLastJsonData("smtpAuth.method", "none");
        return true;
    }
    if (m_connServer.getSize() == 0 || !m_connection.isConnected()) return failWith(log, "Not connected.");
    const PercentPause pause(params);
    forgetLastReply();
    m_authenticated = Login(*this, options, params, log).run();
    // Some failures only write to the log, like that of DIGEST-MD5 in useOneOf, and would leave
    // "Success" as the reason.
    if (!m_authenticated && failedFor("Success")) fail("AuthFailure");
    // Asks what the settings insist on, not whether TLS is on now. STARTTLS that only the server
    // has asked for doesn't count by itself, so the warning can come on an encrypted connection,
    // too.
    const bool mustBeVerified =
        m_smtpSsl || (m_startTls && !m_onlyServerAsked) ||
        (options.m_requireSslCertVerify == _clsTls::Choice::kYes && m_connection.getRemoteServerCert(nullptr));
    if (m_loginAccepted && !mustBeVerified)
        log.LogData("warning", "Only StartTLS or SmtpSsl protect the password, and neither is set.");
    log.updateLastJsonBool("smtpAuth.success", m_authenticated);
    XString credentials;
    getCredentials(credentials);
    // Noted after a failed login as well, so the stored text tells what was last tried and not
    // what was accepted.
    m_connCredentials.set(credentials.getUtf8());
    return m_authenticated;
}
