#include "core/log/LogContextExitor.h"
#include "core/platform/SharedLibrary.h"
#include "core/strings/XString.h"
// The system's header comes last.
#include "windows/sspi/MsSspi.h"

// Null on a system without them. Their library stays loaded.
static const SecurityFunctionTableW* securityFunctions() {
    static const SecurityFunctionTableW* const functions = []() -> SecurityFunctionTableW* {
        SharedLibrary library;
        StringBuffer reason;
        INIT_SECURITY_INTERFACE_W start = nullptr;
        const bool isThere =
            (library.loadFromSystem("secur32.dll", reason) || library.loadFromSystem("security.dll", reason)) &&
            library.bind("InitSecurityInterfaceW", start);
        library.abandon();
        return isThere ? start() : nullptr;
    }();
    return functions;
}

MsSspi::~MsSspi() {
    if (m_haveContext) m_functions->DeleteSecurityContext(&m_context);
    if (m_haveCredentials) m_functions->FreeCredentialsHandle(&m_credentials);
}

bool MsSspi::selectPackage(const char* package, const char* target) {
    m_functions = securityFunctions();
    m_package = Win32::toWide(package);
    m_target = Win32::toWide(target);
    SecPkgInfoW* info = nullptr;
    if (!m_functions || m_functions->QuerySecurityPackageInfoW(m_package.data(), &info) != SEC_E_OK) return false;
    m_largestToken = info->cbMaxToken;
    m_functions->FreeContextBuffer(info);
    return true;
}

// ---- Credentials ----

#define NAMED(status) \
    case status:      \
        return #status

static const char* nameOfCredentialsFailure(SECURITY_STATUS status) {
    switch (status) {
        NAMED(SEC_E_UNKNOWN_CREDENTIALS);
        NAMED(SEC_E_NO_CREDENTIALS);
        NAMED(SEC_E_NOT_OWNER);
        NAMED(SEC_E_INSUFFICIENT_MEMORY);
        NAMED(SEC_E_INTERNAL_ERROR);
        NAMED(SEC_E_SECPKG_NOT_FOUND);
    }
    return nullptr;
}

static void pointAt(const XString& text, unsigned short*& units, unsigned long& length) {
    units = const_cast<unsigned short*>(text.getUtf16i_xe());
    length = text.getSizeUtf16() / sizeof *units;
}

bool MsSspi::acquireCredentials(const ZelvaneSSPI::Identity& identity, LogBase& log) {
    const bool isLoggedOnUser =
        identity.user.isEmpty() || (identity.user.equalsUtf8("default") && identity.password.equalsUtf8("default"));
    if (isLoggedOnUser) log.LogInfo("Using default NTLM credentials.");
    XBurnAfterUsing password;
    password.copyFromX(identity.password);
    SEC_WINNT_AUTH_IDENTITY_W given{};
    given.Flags = SEC_WINNT_AUTH_IDENTITY_UNICODE;
    pointAt(identity.user, given.User, given.UserLength);
    pointAt(password, given.Password, given.PasswordLength);
    if (!identity.domain.isEmpty()) pointAt(identity.domain, given.Domain, given.DomainLength);

    TimeStamp expiry;
    const SECURITY_STATUS status = m_functions->AcquireCredentialsHandleW(
        nullptr, m_package.data(), SECPKG_CRED_OUTBOUND, nullptr, isLoggedOnUser ? nullptr : &given, nullptr, nullptr,
        &m_credentials, &expiry);
    m_haveCredentials = status == SEC_E_OK;
    if (!m_haveCredentials) log.LogError("Failed to acquire credentials handle");
    if (!m_haveCredentials || log.m_verboseLogging) {
        log.LogDataX("sspi_domain", identity.domain);
        log.LogDataX("sspi_username", identity.user);
    }
    if (m_haveCredentials) return true;
    if (const char* const name = nameOfCredentialsFailure(status))
        log.LogData("status_code", name);
    else
        log.LogDataLong("status_code", status);
    return false;
}

// ---- Steps ----

static const char* nameOfRareStep(SECURITY_STATUS status) {
    switch (status) {
        NAMED(SEC_E_INVALID_HANDLE);
        NAMED(SEC_E_TARGET_UNKNOWN);
        NAMED(SEC_E_INTERNAL_ERROR);
        NAMED(SEC_E_NO_CREDENTIALS);
        NAMED(SEC_E_NO_AUTHENTICATING_AUTHORITY);
        NAMED(SEC_I_COMPLETE_NEEDED);
        NAMED(SEC_I_COMPLETE_AND_CONTINUE);
    }
    return nullptr;
}

static bool stepFailed(SECURITY_STATUS status, LogBase& log) {
    if (status == SEC_E_INVALID_TOKEN) return failWith(log, "MS SSPI authentication failed.");
    log.LogHex("statusCode", status);
    return failWith(log, "Finished and NOT authenticated");
}

bool MsSspi::prepareOutboundPackage(const DataBuffer& serverToken, DataBuffer& token, bool& isFinished, LogBase& log) {
    LogContextExitor context(log, "prepareOutboundPackage");
    isFinished = true;
    token.clear();
    SecBuffer in{serverToken.getSize(), SECBUFFER_TOKEN, const_cast<unsigned char*>(serverToken.getData2())};
    SecBuffer out{m_largestToken, SECBUFFER_TOKEN, token.getAppendPtr(m_largestToken)};
    if (!out.pvBuffer) return failWith(log, "Failed to prepare outbound buffer.");
    SecBufferDesc input{SECBUFFER_VERSION, 1, &in}, output{SECBUFFER_VERSION, 1, &out};
    ULONG attributes = 0;
    TimeStamp expiry;
    const SECURITY_STATUS status = m_functions->InitializeSecurityContextW(
        &m_credentials, m_haveContext ? &m_context : nullptr, m_target.empty() ? nullptr : m_target.data(),
        ISC_REQ_REPLAY_DETECT, 0, SECURITY_NATIVE_DREP, serverToken.empty() ? nullptr : &input, 0, &m_context, &output,
        &attributes, &expiry);
    if (SUCCEEDED(status)) m_haveContext = true;
    if (const char* const name = nameOfRareStep(status))
        log.LogError((std::string("ZelvaneSSPI.prepareOutboundPackage: ") + name).c_str());

    if (status == SEC_E_LOGON_DENIED) {
        log.LogError("LOGON_DENIED");
        log.LogError("SEC_E_LOGON_DENIED");
        return true;
    }
    if (status == SEC_I_COMPLETE_NEEDED || status == SEC_I_COMPLETE_AND_CONTINUE) {
        const SECURITY_STATUS completed = m_functions->CompleteAuthToken(&m_context, &output);
        if (FAILED(completed)) return stepFailed(completed, log);
    } else if (status != SEC_E_OK && status != SEC_I_CONTINUE_NEEDED) {
        return stepFailed(status, log);
    }
    isFinished = status == SEC_E_OK || status == SEC_I_COMPLETE_NEEDED;
    log.LogInfo(isFinished ? "SSPI finished." : "SSPI not finished yet...");
    token.addToSize(out.cbBuffer);
    return true;
}
