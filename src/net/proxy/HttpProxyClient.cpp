#include "net/proxy/HttpProxyClient.h"

#include <algorithm>
#include <initializer_list>
#include <string_view>

#include "core/streams/ReadUntilMatchSrc.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/chars/HexDigit.h"
#include "net/options/_clsTcp.h"
#include "net/proxy/LoginChallenges.h"
#include "net/proxy/ProxyDigest.h"
#include "net/proxy/ProxyExchange.h"
#include "net/proxy/ProxyNtlm.h"
#include "net/url/ZelvaneUrl.h"

using std::string_view;

namespace {

constexpr int kOk = 200, kProxyLoginNeeded = 407;
constexpr char kChallengeField[] = "Proxy-Authenticate:";
constexpr char kWantsNewConnection[] = "ISA Server requires authorization";

// With its line end.
string_view takeLine(string_view& text) {
    const string_view line = text.substr(0, std::min(text.find('\n'), text.size() - 1) + 1);
    text.remove_prefix(line.size());
    return line;
}

bool begins(string_view text, string_view prefix) {
    return text.size() >= prefix.size() && zvStrNICmp(text.data(), prefix.data(), prefix.size()) == 0;
}

void assign(StringBuffer& out, string_view text) {
    out.clear();
    out.appendN(text.data(), static_cast<unsigned int>(text.size()));
    out.trim2();
}

// The value of the first field of that name that begins with the word, without the word.
bool findField(const StringBuffer& header, string_view name, const char* word, StringBuffer& value) {
    for (string_view rest = header.getString(); !rest.empty();) {
        const string_view line = takeLine(rest);
        if (!begins(line, name)) continue;
        assign(value, line.substr(name.size()));
        if (!begins(value.getString(), word)) continue;
        value.removeChunk(0, zvStrLen(word));
        value.trim2();
        return true;
    }
    return false;
}

void logMasked(const char* name, const StringBuffer& header, string_view secretField, LogBase& log) {
    StringBuffer masked;
    for (string_view rest = header.getString(); !rest.empty();) {
        const string_view line = takeLine(rest);
        const bool isSecret = begins(line, secretField);
        masked.appendN(line.data(), static_cast<unsigned int>(isSecret ? secretField.size() : line.size()));
        if (isSecret) masked.append(" ****\r\n");
    }
    log.LogDataSb(name, masked);
}

// 0 for what isn't an HTTP response.
int statusOf(const StringBuffer& header) {
    string_view text = header.getString();
    const string_view line = takeLine(text);
    const size_t start = line.find_first_not_of(' ', line.find(' '));
    if (!begins(line, "HTTP/") || start == string_view::npos || strspn(&line[start], "0123456789") != 3) return 0;
    return zvIntValue(&line[start]);
}

class ConnectExchange : public ProxyExchange {
  public:
    ConnectExchange(ZelvaneSocket& socket, const StringBuffer& host, int port, unsigned int maxWaitMs,
                    const _clsTcp& options, SocketParams& params, LogBase& log)
        : ProxyExchange(socket, maxWaitMs, params, log),
          m_options(options),
          m_header(params.m_httpProxyResponseHeader),
          m_port(port) {
        ZelvaneUrl::appendHost(host, m_host);
    }

    bool run(bool tlsTarget);
    void logRefusal() const;  // after a failure, if the proxy has answered at all

  private:
    bool connectToProxy();
    bool sendRequest(const StringBuffer& login);
    bool receiveResponse(const char* failure);
    bool discard(int64_t n);
    bool consumeChunkedResponse();
    bool ask(bool withBasic);
    bool askWithDigest(const StringBuffer& challenge);
    bool isOpen();
    void getChallenges(LoginChallenges& offered) const;
    void logChallenges(const LoginChallenges& offered) const;
    bool proxyConnectNtlm(bool& wantsNewConnection);
    bool mentions(const char* text) const { return m_header.containsSubstring(text) || m_body.containsSubstring(text); }

    const _clsTcp& m_options;
    StringBuffer& m_header;
    DataBuffer m_body;  // only a chunked one is kept
    StringBuffer m_host;
    int m_port;
};

bool ConnectExchange::connectToProxy() {
    m_header.clear();
    return m_socket.connectSocket(m_options.m_httpProxyHostname.getUtf8Sb(), m_options.m_httpProxyPort, m_options,
                                  m_params, m_log) ||
           fail("Failed to connect to HTTP proxy server.");
}

// With an empty login it carries none.
bool ConnectExchange::sendRequest(const StringBuffer& login) {
    StringBuffer request, loginLine;
    request.setSecureBuf(true);
    loginLine.setSecureBuf(true);
    if (login.getSize() > 0) loginLine.append3("Proxy-Authorization: ", login.getString(), "\r\n");
    const bool isNtlm = login.beginsWith("NTLM ");

    request.append3("CONNECT ", m_host.getString(), ":");
    request.append(m_port);
    request.append(" HTTP/1.1\r\nConnection: Keep-Alive\r\nProxy-Connection: Keep-Alive\r\n");
    if (!isNtlm) request.append(loginLine);
    request.append3("Host: ", m_host.getString(), "\r\n");
    if (isNtlm) request.append(loginLine);
    request.append("\r\n");
    logMasked(isNtlm ? "ConnectRequest" : "connectRequest", request, "Proxy-Authorization:", m_log);
    return send(request.getString(), request.getSize(), "Failed to send CONNECT request.");
}

bool ConnectExchange::discard(int64_t n) {
    char dropped[4096];
    while (n > 0) {
        const auto piece = static_cast<unsigned int>(std::min<int64_t>(n, sizeof dropped));
        m_params.m_aborted = m_params.spAbortCheck(m_log);
        if (m_params.m_aborted || !receive(dropped, piece, "Failed to read the body of the CONNECT response."))
            return false;
        n -= piece;
    }
    return true;
}

bool ConnectExchange::consumeChunkedResponse() {
    constexpr unsigned int kMost = ReadUntilMatchSrc::kMostOfAHeader;
    while (true) {
        StringBuffer line;
        if (!m_socket.ReadToNextCRLF(line, m_maxWaitMs, m_log, m_params) || hexDigitValue(line.charAt(0)) < 0)
            return fail("Failed to get chunked HTTP proxy response (1)");
        unsigned int size = 0;
        for (const char* p = line.getString(); hexDigitValue(*p) >= 0 && size <= kMost; ++p)
            size = size * 16 + static_cast<unsigned int>(hexDigitValue(*p));
        if (size == 0) return m_socket.ReadToDoubleCRLF(line, m_maxWaitMs, m_log, m_params);  // with any trailer

        unsigned char* const room = size <= kMost - m_body.getSize() ? m_body.getAppendPtr(size) : nullptr;
        if (!room) return fail("The chunked HTTP proxy response is too large.");
        char lineEnd[2];
        if (!receive(room, size, "Failed to get chunked HTTP proxy response (2)") ||
            !receive(lineEnd, sizeof lineEnd, "Failed to get chunked HTTP proxy response (3)"))
            return false;
        m_body.addToSize(size);
    }
}

bool ConnectExchange::receiveResponse(const char* failure) {
    m_header.clear();
    m_body.clear();
    if (!m_socket.ReadToDoubleCRLF(m_header, m_maxWaitMs, m_log, m_params)) return failToTalk(failure);
    logMasked("connectResponseHeader", m_header, kChallengeField, m_log);

    StringBuffer value;
    if (findField(m_header, "Transfer-Encoding:", "chunked", value)) {
        m_log.LogInfo("Reading chunked HTTP proxy response...");
        return consumeChunkedResponse() || fail("Failed to read chunked response.");
    }
    // Also of a success: some proxies send a page with it, which isn't the server's.
    return !findField(m_header, "Content-Length:", "", value) || discard(value.int64Value());
}

bool ConnectExchange::ask(bool withBasic) {
    StringBuffer login;
    login.setSecureBuf(true);
    if (withBasic && !m_options.m_httpProxyUsername.isEmpty())
        appendBasicLogin(m_options.m_httpProxyUsername.getUtf8(), m_options.m_httpProxyPassword.getUtf8(), login);
    return connectToProxy() && sendRequest(login) && receiveResponse("Failed to read CONNECT response.");
}

bool ConnectExchange::isOpen() {
    StringBuffer firstLine;
    string_view header = m_header.getString();
    assign(firstLine, takeLine(header));
    m_log.LogDataSb("firstLine", firstLine);
    const int status = statusOf(m_header);
    if (status == kProxyLoginNeeded) {
        m_params.m_connectFailReason = kConnectProxyLoginFailed;
        m_log.LogInfo("Proxy authentication is required.");
        return false;
    }
    return status == kOk || fail("Non-success CONNECT response.", "firstResponseLine", firstLine);
}

void ConnectExchange::logRefusal() const {
    const int status = statusOf(m_header);
    if (status == kProxyLoginNeeded) {
        LoginChallenges offered;
        getChallenges(offered);
        offered.logRefusal("The HTTP proxy", m_log);
    } else if (status != 0 && status != kOk) {
        string_view header = m_header.getString();
        StringBuffer answer, cause("The HTTP proxy doesn't connect to the server: ");
        assign(answer, takeLine(header));
        cause.append(answer);
        m_log.LogDataSb("cause", cause);
    }
}

bool ConnectExchange::askWithDigest(const StringBuffer& challenge) {
    StringBuffer target, answer;
    target.append2(m_host.getString(), ":");
    target.append(m_port);
    return answerProxyDigest(m_options, challenge, "CONNECT", target.getString(), 1, answer, m_log) &&
           connectToProxy() && sendRequest(answer) && receiveResponse("Failed to read CONNECT response.") && isOpen();
}

void ConnectExchange::getChallenges(LoginChallenges& offered) const {
    for (string_view rest = m_header.getString(); !rest.empty();) {
        const string_view line = takeLine(rest);
        if (!begins(line, kChallengeField)) continue;
        StringBuffer value;
        assign(value, line.substr(strlen(kChallengeField)));
        offered.addField(value.getString());
    }
}

void ConnectExchange::logChallenges(const LoginChallenges& offered) const {
    for (const char* scheme : {"Basic", "Digest", "NTLM"}) {
        if (!offered.has(scheme)) continue;
        StringBuffer text;
        text.append3("The server supports the ", scheme, " proxy authentication method.");
        m_log.LogInfo(text.getString());
    }
}

bool ConnectExchange::proxyConnectNtlm(bool& wantsNewConnection) {
    LogContextExitor context(m_log, "proxyConnectNtlm");
    StringBuffer message, challenge;
    if (!makeProxyNtlm(m_options, nullptr, message, m_log) || !connectToProxy()) return false;
    m_log.LogInfo("Sending CONNECT with NTLM Type1 message to proxy...");
    if (!sendRequest(message)) return false;
    m_log.LogInfo("Receiving NTLM TYPE2 message from proxy...");
    if (!receiveResponse("Failed to read CONNECT NTLM TYPE1 response.")) return false;
    if (statusOf(m_header) == kOk) return true;
    if (mentions("WinGate Engine") || mentions(kWantsNewConnection)) wantsNewConnection = true;

    m_params.m_connectFailReason = kConnectProxyLoginFailed;
    LoginChallenges offered;
    getChallenges(offered);
    logChallenges(offered);
    if (!offered.getToken("NTLM", challenge))
        return fail("Error response from CONNECT request. (2)", "ConnectResponse", m_header);
    m_log.LogDataSb("NtlmChallenge", challenge);
    if (!makeProxyNtlm(m_options, challenge.getString(), message, m_log))
        return fail("Failed to generate NTLM Type 3 message.");
    m_log.LogInfo("Sending CONNECT with NTLM Type3 message to proxy...");
    return sendRequest(message) && receiveResponse("Failed to read CONNECT response.") && isOpen();
}

bool ConnectExchange::run(bool tlsTarget) {
    const StringBuffer method(m_options.chosenHttpProxyLogin());
    if (method.getSize() == 0) {
        m_log.LogInfo("No proxy authentication method specified.");
    } else {
        m_log.LogDataSb("proxyAuthMethod", method);
    }
    const bool hasUser = !m_options.m_httpProxyUsername.isEmpty();
    if (hasUser) m_log.LogDataX("proxyUsername", m_options.m_httpProxyUsername);
    const bool wantsNtlm = method.equals("ntlm");
    if (!m_options.checkHttpProxy(m_log)) return false;

    bool wantsNewConnection = false;
    if (!wantsNtlm || !hasUser) {
        if (!ask(method.equals("basic"))) return false;
        if (isOpen()) return true;
        if (statusOf(m_header) != kProxyLoginNeeded) return false;
        LoginChallenges offered;
        getChallenges(offered);
        logChallenges(offered);
        // A method that was set stays, whatever is offered.
        const bool isFree = method.getSize() == 0;
        const StringBuffer* const digest = findProxyDigest(offered);
        if (hasUser && digest && (isFree || method.equals("digest"))) {
            m_log.LogInfo("Re-sending with an answer to the Digest challenge...");
            return askWithDigest(*digest);
        }
        if (hasUser && !isFree) return false;
        if (offered.has("Basic") && !wantsNtlm) {
            if (!hasUser) return false;
            m_log.LogInfo("Re-sending with Basic Authorization header...");
            return ask(true) && isOpen();
        }
        wantsNewConnection = mentions(kWantsNewConnection);
        m_log.LogInfo("Re-trying with NTLM proxy authentication...");
    }
    const bool loggedIn = proxyConnectNtlm(wantsNewConnection);
    m_log.LogInfo(loggedIn ? "NTLM proxy connect success" : "NTLM proxy connect failed");
    if (!loggedIn || !tlsTarget || !wantsNewConnection) return loggedIn;

    // These proxies remember the login, and open a tunnel for TLS only on the next connection.
    if (!ask(false)) return false;
    return isOpen() || (statusOf(m_header) == kProxyLoginNeeded && proxyConnectNtlm(wantsNewConnection));
}

}  // namespace

bool HttpProxyClient::httpProxyConnect(bool tlsTarget, ZelvaneSocket& socket, const StringBuffer& host, int port,
                                       unsigned int maxWaitMs, const _clsTcp& options, SocketParams& params,
                                       LogBase& log) {
    LogContextExitor context(log, "httpProxyConnect");
    params.initFlags();
    log.LogDataX("proxyHostname", options.m_httpProxyHostname);
    log.LogDataLong("proxyPort", options.m_httpProxyPort);
    if (!options.hasHttpProxy()) return failWith(log, "No HTTP proxy hostname and/or port");
    if (!ZelvaneSocket::checkDestination(host, port, params, log)) return false;
    ConnectExchange exchange(socket, host, port, maxWaitMs, options, params, log);
    if (exchange.run(tlsTarget)) {
        log.LogInfo("HTTP proxy connect success");
        return true;
    }
    exchange.logRefusal();
    log.LogError("HTTP proxy connect failed");
    socket.ensureSocketClosed();
    return false;
}
