#include "ssh/auth/SshUserAuth.h"

#include "core/base/_clsOwner.h"
#include "core/base/MethodCall.h"
#include "core/containers/ExtPtrArraySb.h"
#include "core/progress/SocketParams.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/formats/SshKeyFormats.h"
#include "ssh/kex/SshSignature.h"
#include "ssh/transport/SshTransport.h"
#include "xml/ClsXml.h"

using Msg = SshMessage;

static void beginRequest(const char* login, const char* method, DataBuffer& out) {
    Msg::pack_byte(Msg::kUserAuthRequest, out);
    Msg::pack_string(login, out);
    Msg::pack_string("ssh-connection", out);
    Msg::pack_string(method, out);
}

bool SshUserAuth::requestService(SocketParams& params, LogBase& log) {
    if (m_hasService) return true;
    DataBuffer request;
    Msg::pack_byte(Msg::kServiceRequest, request);
    Msg::pack_string("ssh-userauth", request);
    m_hasService = m_transport.exchangeLoginMessage(request, m_reply, params, log);
    return m_hasService || failWith(log, "Failed to start the authentication service.");
}

SshUserAuth::Result SshUserAuth::ask(const DataBuffer& request, SocketParams& params, LogBase& log) {
    m_numPrompts = kNoQuestion;
    if (!requestService(params, log) || !m_transport.exchangeLoginMessage(request, m_reply, params, log))
        return kNoAnswer;
    Msg::Reader fields(m_reply);
    unsigned char type;
    fields.parseByte(type);
    if (type == Msg::kUserAuthInfoRequest) return kMoreWanted;
    if (type != Msg::kUserAuthSuccess) return noteRefusal(fields, log);
    log.updateLastJsonData("authResult", "success");
    return kSuccess;
}

SshUserAuth::Result SshUserAuth::noteRefusal(Msg::Reader& fields, LogBase& log) {
    bool isPartial = false;
    if (fields.parseString(m_methods)) fields.parseBool(isPartial);
    m_wasRefused = true;
    if (isPartial)
        log.LogInfo("Partial success; another method must follow.");
    else
        log.LogError("The server has refused the login.");
    Msg::logPeerText("methodsThatCanContinue", m_methods, log);

    log.updateLastJsonData("authResult", isPartial ? "partialSuccess" : "failure");
    ExtPtrArraySb methods;
    methods.m_ownsObjects = true;
    methods.splitAndAppend(m_methods.getString(), ",");
    for (int i = 0; i < methods.getSize(); ++i) {
        log.setLastJsonI(i);
        log.updateLastJsonData("authMethods.method[i]", methods.strAt(i));
    }
    return isPartial ? kPartialSuccess : kRefused;
}

bool SshUserAuth::canContinue(const char* method) const {
    return Msg::listContains({m_methods.getString(), m_methods.getSize()}, method);
}

// Answers whether the login is done.
bool SshUserAuth::endsWith(Result result, LogBase& log) const {
    if (result == kPartialSuccess) {
        StringBuffer cause("The server has accepted this, but wants more: ");
        cause.append(m_methods);
        cause.append(canContinue("password") || canContinue("publickey")
                         ? ".  AuthenticatePwPk sends a password and a key."
                         : ".  StartKeyboardAuth goes on with keyboard-interactive.");
        Msg::logPeerText("cause", cause, log);
    }
    return result == kSuccess;
}

bool SshUserAuth::getLastMethods(StringBuffer& out) const {
    CritSecExitor lock(&m_lock);
    return m_wasRefused && out.setString(m_methods);
}

bool SshUserAuth::askMethods(const char* login, StringBuffer& out, SocketParams& params, LogBase& log) {
    CritSecExitor lock(&m_lock);
    DataBuffer request;
    beginRequest(login, "none", request);
    const Result result = ask(request, params, log);
    if (result == kSuccess) return out.setString("none");
    return result != kNoAnswer && getLastMethods(out);
}

// ---- Password and key ----

SshUserAuth::Result SshUserAuth::tryPassword(const char* login, const char* password, SocketParams& params,
                                             LogBase& log) {
    LogContextExitor context(log, "passwordAuth");
    SecretBytes request;
    beginRequest(login, "password", request);
    Msg::pack_bool(false, request);
    Msg::pack_string(password, request);
    const Result result = ask(request, params, log);
    if (result == kMoreWanted) {
        log.LogError("The server demands that the password be changed.");
        log.updateLastJsonData("authResult", "failure");
    } else if (result == kRefused && !canContinue("password")) {
        StringBuffer cause("The server takes no password in this way, but only: ");
        cause.append(m_methods);
        if (canContinue("keyboard-interactive")) cause.append(".  StartKeyboardAuth begins keyboard-interactive.");
        Msg::logPeerText("cause", cause, log);
    }
    return result;
}

bool SshUserAuth::byPassword(const char* login, const char* password, bool& changeRequested, SocketParams& params,
                             LogBase& log) {
    CritSecExitor lock(&m_lock);
    const Result result = tryPassword(login, password, params, log);
    changeRequested = result == kMoreWanted;
    return endsWith(result, log);
}

SshUserAuth::Result SshUserAuth::tryKey(const char* login, const _zvPublicKey& key, SocketParams& params,
                                        LogBase& log) {
    LogContextExitor context(log, "publicKeyAuth");
    // The server's list of signatures comes before it accepts the service.
    if (!requestService(params, log)) return kNoAnswer;
    const SshSignatureMethod* const method = SshAlgorithms::findSignatureMethod(
        key.isRsa() ? m_transport.chooseRsaSignature() : SshKeyFormats::keyName(key, log));
    DataBuffer blob, request, covered, signature;
    if (!method || !key.toSshPublicBlob(blob, log)) return kNoAnswer;
    log.LogData("signatureAlg", method->name);
    beginRequest(login, "publickey", request);
    Msg::pack_bool(true, request);
    Msg::pack_string(method->name, request);
    Msg::pack_db(blob, request);
    Msg::pack_db(m_transport.getSessionId(), covered);
    if (!covered.append(request) || !SshSignature::sign(*method, key, covered, signature, log)) return kNoAnswer;
    Msg::pack_db(signature, request);
    return ask(request, params, log);
}

bool SshUserAuth::byKey(const char* login, const char* password, const _zvPublicKey& key, SocketParams& params,
                        LogBase& log) {
    CritSecExitor lock(&m_lock);
    if (!key.isPrivateKey()) return failWith(log, "Requires a private key, not a public key.");
    Result result = tryKey(login, key, params, log);
    if ((result == kRefused || result == kPartialSuccess) && password && canContinue("password")) {
        result = tryPassword(login, password, params, log);
        if (result == kPartialSuccess && canContinue("publickey")) result = tryKey(login, key, params, log);
    }
    return endsWith(result, log);
}

// ---- Questions and answers ----

static constexpr char kXmlDeclaration[] = "<?xml version=\"1.0\" encoding=\"utf-8\"?>\r\n";

// Always false.
static bool describeError(const char* text, XString& xml) {
    emptiedText(xml).append3("<error>", text, "</error>");
    return false;
}

static void appendElement(const StringBuffer& tag, const char* attributes, StringBuffer& text, StringBuffer& xml) {
    text.encodePreDefinedXmlEntities(0);
    xml.append3("  <", tag.getString(), attributes);
    xml.append3(">", text.getString(), "</");
    xml.append2(tag.getString(), ">\r\n");
}

bool SshUserAuth::describeQuestion(StringBuffer& xml) {
    constexpr unsigned int kMostPrompts = 100;
    Msg::Reader fields(m_reply);
    StringBuffer name, instruction, text;
    unsigned int count;
    if (!fields.skip(1) || !fields.parseString(name) || !fields.parseString(instruction) || !fields.parseString(text) ||
        !fields.parseUint32(count) || count > kMostPrompts)
        return false;
    xml.append2(kXmlDeclaration, "<infoRequest numPrompts=\"");
    xml.append(count);
    xml.append("\">\r\n");
    appendElement("name", "", name, xml);
    appendElement("instruction", "", instruction, xml);
    for (unsigned int i = 1; i <= count; ++i) {
        bool echoes;
        if (!fields.parseString(text) || !fields.parseBool(echoes)) return false;
        StringBuffer tag("prompt");
        tag.append(i);
        appendElement(tag, echoes ? " echo=\"1\"" : " echo=\"0\"", text, xml);
    }
    m_numPrompts = static_cast<int>(count);
    return xml.append("</infoRequest>\r\n");
}

bool SshUserAuth::converse(DataBuffer& request, XString& xml, SocketParams& params, LogBase& log) {
    constexpr int kMostEmptyQuestions = 16;
    for (int numEmpty = 0; numEmpty <= kMostEmptyQuestions; ++numEmpty) {
        const Result result = ask(request, params, log);
        if (result == kSuccess) return xml.setFromUtf8("<success>USERAUTH success</success>");
        if (result == kNoAnswer) return describeError("Error reading response", xml);
        if (result != kMoreWanted) return endsWith(result, log) || describeError("USERAUTH failure", xml);
        if (!describeQuestion(emptiedText(xml))) return describeError("Unable to parse info request", xml);
        if (m_numPrompts > 0) return true;
        request.secureClear();
        Msg::pack_byte(Msg::kUserAuthInfoResponse, request);
        Msg::pack_uint32(0, request);
    }
    log.LogError("The server keeps sending requests without prompts.");
    return describeError("USERAUTH failure", xml);
}

bool SshUserAuth::startKeyboard(const char* login, XString& xml, SocketParams& params, LogBase& log) {
    CritSecExitor lock(&m_lock);
    if (!requestService(params, log)) return describeError("USERAUTH Service failure", xml);
    DataBuffer request;
    beginRequest(login, "keyboard-interactive", request);
    Msg::pack_string("", request);  // language
    Msg::pack_string("", request);  // submethods
    return converse(request, xml, params, log);
}

bool SshUserAuth::packAnswers(const XString& response, DataBuffer& out, LogBase& log) const {
    constexpr char kMiscounted[] = "The number of answers is not that of the prompts.";
    if (m_numPrompts <= 0) return failWith(log, "The server has asked no question.");
    Msg::pack_byte(Msg::kUserAuthInfoResponse, out);
    Msg::pack_uint32(static_cast<unsigned int>(m_numPrompts), out);
    if (!response.containsSubstringUtf8("<response")) {
        Msg::pack_sb(response.getUtf8Sb(), out);
        return m_numPrompts == 1 || failWith(log, kMiscounted);
    }
    _clsOwner owner;
    ClsXml* const answers = ClsXml::createNewCls();
    owner.m_object = answers;
    if (!answers || !answers->loadXml(response.getUtf8Sb(), false) || answers->get_NumChildren() != m_numPrompts)
        return failWith(log, kMiscounted);
    for (int i = 1; i <= m_numPrompts; ++i) {
        StringBuffer tag("response"), answer;
        answer.setSecureBuf(true);
        tag.append(i);
        if (!answers->getChildContentUtf8(tag.getString(), answer, false)) return failWith(log, kMiscounted);
        Msg::pack_sb(answer, out);
    }
    return true;
}

bool SshUserAuth::continueKeyboard(const XString& response, XString& xml, SocketParams& params, LogBase& log) {
    CritSecExitor lock(&m_lock);
    SecretBytes request;
    if (!packAnswers(response, request, log)) return describeError("Error sending request", xml);
    return converse(request, xml, params, log);
}
