// The SMTP session.
#include "mail/common/MailProviders.h"
#include "mail/manager/ClsRadiZivCall.h"

void ClsRadiZiv::autoFixSmtpSettings(LogBase& log) {
    if (m_smtp.m_smtpSsl) m_smtp.m_onlyServerAsked = false;  // however the TLS will begin
    if (!m_autoFix) return;
    int& port = m_smtp.m_smtpPort;
    bool &ssl = m_smtp.m_smtpSsl, &startTls = m_smtp.m_startTls;
    if (port == 110 || port == 143) {
        logAutoFix(port == 110 ? "AutoFix: Port 110 is for POP3.  Using port 25 for SMTP."
                               : "AutoFix: Port 143 is for IMAP.  Using port 25 for SMTP.",
                   log);
        port = 25;
    }
    const char* const host = m_smtp.m_smtpHost.getString();
    if (port == 25 && (ssl || MailProviders::isGmail(host))) {
        if (ssl) logAutoFix("AutoFix: SMTP port 25 is typically for unencrypted or explicit SSL/TLS.", log);
        ssl = false;
        startTls = true;  // who has asked for TLS gets it
    } else if (port == 465 && (startTls || !ssl)) {
        logAutoFix("AutoFix: SMTP port 465 is typically for implicit SSL/TLS.", log);
        ssl = true;
        startTls = false;
    } else if (port == 587 && (ssl || !startTls) && MailProviders::needsStartTlsOnPort587(host)) {
        logAutoFix("AutoFix: SMTP port 587 requires explicit SSL/TLS for this mail server.", log);
        ssl = false;
        startTls = true;
    }
}

void ClsRadiZiv::chooseOneKindOfSmtpTls() {
    if (m_autoFix && m_smtp.m_startTls && m_smtp.m_smtpSsl)
        (m_smtp.m_smtpPort == 465 ? m_smtp.m_startTls : m_smtp.m_smtpSsl) = false;
}

bool ClsRadiZiv::ensureSmtpConnection(SocketParams& params) {
    LogContextExitor context(m_log, "ensureSmtpConnection");
    autoFixSmtpSettings(m_log);
    chooseOneKindOfSmtpTls();
    m_log.LogDataX("SmtpUsername", m_smtp.m_smtpUsername);
    m_log.LogDataLong("SmtpSsl", m_smtp.m_smtpSsl);
    m_log.LogDataLong("StartTLS", m_smtp.m_startTls);
    if (m_smtp.m_smtpPort == 443)
        m_log.LogError(
            "Warning: Port 443 is the HTTPS port.  RadiZiv expects to be talking to an SMTP server using the SMTP "
            "protocol, not an HTTP server using the HTTP protocol.");
    if (m_smtp.m_smtpPort == 587 && m_smtp.m_smtpSsl)
        m_log.LogInfo(
            "Port 587 is the customary explicit SSL/TLS SMTP port.  For explicit SSL/TLS, set SmtpSsl equal to "
            "0/false, and set StartTLS equal to 1/true");
    const bool ok = m_smtp.smtpConnect(*this, params, m_log);
    m_connectFailReason = params.m_connectFailReason;
    return ok;
}

bool ClsRadiZiv::ensureSmtpSession(SocketParams& params) {
    if (!ensureSmtpConnection(params)) return failWith(m_log, "Failed to connect to SMTP server");
    if (!m_smtp.isAuthenticated() && !m_smtp.smtpAuthenticate(*this, params, m_log))
        return failWith(m_log, "The SMTP server hasn't accepted the login.");
    if (m_smtp.hasCredentials() && !m_smtp.wasLoginAccepted())
        m_log.LogData("warning", "There was no login: nobody has checked the password.");
    return true;
}

bool ClsRadiZiv::SmtpConnect(ProgressEvent* event) {
    return smtpCall("SmtpConnect", event, [&](SocketParams& params) { return ensureSmtpConnection(params); });
}

bool ClsRadiZiv::SmtpAuthenticate(ProgressEvent* event) {
    return smtpCall("SmtpAuthenticate", event, [&](SocketParams& params) {
        // The settings may have changed since connecting: the password is for the server that they name.
        return m_smtp.connection().isNullSocketPtr() ? m_smtp.smtpAuthenticate(*this, params, m_log)
                                                     : ensureSmtpSession(params);
    });
}

bool ClsRadiZiv::OpenSmtpConnection(ProgressEvent* event) {
    return smtpCall("OpenSmtpConnection", event, [&](SocketParams& params) { return ensureSmtpSession(params); });
}

bool ClsRadiZiv::SmtpReset(ProgressEvent* event) {
    return smtpCall("SmtpReset", event,
                    [&](SocketParams& params) { return ensureSmtpSession(params) && m_smtp.smtpRset(params, m_log); });
}

bool ClsRadiZiv::SmtpNoop(ProgressEvent* event) {
    return smtpCall("SmtpNoop", event,
                    [&](SocketParams& params) { return ensureSmtpSession(params) && m_smtp.smtpNoop(params, m_log); });
}

bool ClsRadiZiv::SmtpSendRawCommand(const XString& command, const XString& charset, bool toBase64, XString& out,
                                    ProgressEvent* event) {
    return smtpCall("SmtpSendRawCommand", event, [&](SocketParams& params) {
        out.clear();
        if (!ensureSmtpSession(params) ||
            !m_smtp.smtpRawCommand(secret(command), charset.getUtf8(), toBase64, out, params, m_log))
            return false;
        m_log.LogDataLong("smtpStatus", m_smtp.m_lastSmtpStatus);
        m_log.LogDataX("smtpResponse", out);
        return true;
    });
}

bool ClsRadiZiv::CloseSmtpConnection(ProgressEvent* event) {
    return smtpCall("CloseSmtpConnection", event, [&](SocketParams& params) {
        m_smtp.smtpQuit(params, m_log);
        return true;
    });
}

bool ClsRadiZiv::IsSmtpDsnCapable(ProgressEvent* event) {
    return smtpCall("IsSmtpDsnCapable", event, [&](SocketParams& params) { return ensureSmtpConnection(params); }) &&
           m_smtp.isDsnCapable();
}

// With an engine of its own, so that the object's session stays as it is.
bool ClsRadiZiv::verifySmtp(const char* method, bool connectOnly, ProgressEvent* event) {
    Call call(*this, method, event);
    autoFixSmtpSettings(m_log);
    chooseOneKindOfSmtpTls();
    SmtpConnImpl engine;
    engine.copyConnectionSettings(m_smtp);
    bool ok = engine.smtpConnect(*this, call.params, m_log);
    m_connectFailReason = call.params.m_connectFailReason;
    if (ok && !connectOnly) {
        ok = engine.smtpAuthenticate(*this, call.params, m_log) &&
             (engine.wasLoginAccepted() || !engine.hasCredentials() ||
              failWith(m_log, "The server offers no way to log in that fits."));
    }
    engine.updateFinalError(ok);
    m_smtp.m_failReason = engine.m_failReason;
    if (!ok) call.params.logSocketResults("initSmtp", m_log);
    return call.ends(ok);
}

bool ClsRadiZiv::VerifySmtpConnection(ProgressEvent* event) { return verifySmtp("VerifySmtpConnection", true, event); }
bool ClsRadiZiv::VerifySmtpLogin(ProgressEvent* event) { return verifySmtp("VerifySmtpLogin", false, event); }
