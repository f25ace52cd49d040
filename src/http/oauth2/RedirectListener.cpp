/*
 * Runs a small HTTP server that waits for a browser's redirect, takes the parameters out of it and
 * sends one page back. After open has bound the port, poll is called repeatedly; each call waits
 * in one select for new connections and for data. Bytes gather separately for each client until a
 * request is whole, so a connection that stays silent doesn't hold up the others. Once poll
 * returns kRequest, the parameters are in m_parameters, everything but the browser's socket is
 * closed, and answer can be called once. Nothing here locks, so one thread at a time may use the
 * object.
 */
#include "http/oauth2/RedirectListener.h"

#include "core/log/LogNull.h"
#include "core/platform/Portable.h"
#include "http/HttpText.h"
#include "net/socket/ClsSocket.h"
#include "net/tcp/ZelvaneFdSet.h"

namespace {

constexpr int kBacklog = 5;
constexpr size_t kMostClients = 8;
// A client that sends more than kMostOfARequest bytes is dropped, while a body announced as longer
// than kMostOfABody is treated as no body.
constexpr unsigned int kMostOfARequest = 65536, kMostOfABody = 19999, kSendTimeoutMs = 5000, kShortWaitMs = 100;
// One transparent pixel.
constexpr char kIcon[] =
    "AAABAAEAAQEAAAEAIAAwAAAAFgAAACgAAAABAAAAAgAAAAEAIAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA==";

// Empty for all addresses.
const char* addressToBind(const StringBuffer& host) {
    if (host.getSize() == 0 || host.equals("localhost") || host.endsWith(".localhost")) return "127.0.0.1";
    return host.equals("::1") || (host.beginsWith("127.") && host.isIpAddr()) ? host.getString() : "";
}

int sendResponse(Socket2& socket, const char* label, const char* fields, const StringBuffer& body, LogBase& debugLog) {
    StringBuffer text;
    text.append3("HTTP/1.1 200 OK\r\n", fields, "Content-Length: ");
    text.append(body.getSize());
    text.append("\r\n\r\n");
    // Logged before the body is appended, so the debug log gets the header only.
    debugLog.DbgLogData(label, text.getString());
    text.append(body);
    LogNull quiet;
    SocketParams params(nullptr);
    if (socket.s2_sendFewBytes(text.getString(), text.getSize(), kSendTimeoutMs, quiet, params)) return 0;
    // 0 means sent. For the rest, the timeout is tested first, and kFatalError is what remains.
    return params.m_timedOut           ? ClsSocket::kTimedOut
           : params.m_connectionClosed ? ClsSocket::kClosed
                                       : ClsSocket::kFatalError;
}

void logRequest(StringBuffer header, LogBase& debugLog) {
    StringBuffer startLine;
    header.getBefore("\r\n", true, startLine);
    // The query can carry the code, so "GET /cb?code=x HTTP/1.1" is logged as "GET /cb".
    startLine.chopAtFirstChar('?');
    for (const char* name : {"Cookie", "Authorization", "Referer"}) removeHeaderLines(header, name);
    debugLog.DbgLogData("receivedStartLine", startLine.getString());
    debugLog.DbgLogData("receivedRequestHeader", header.getString());
}

// 0 for a body that isn't to be read.
unsigned int announcedSize(const StringBuffer& header, LogBase& debugLog) {
    // The leading line break ties the name to the start of a line, so "X-Content-Length:" isn't
    // found.
    constexpr char kField[] = "\r\nContent-Length:";
    const int at = header.indexOfNoCase(kField);
    if (at < 0) {
        debugLog.DbgLogInfo("No Content-Length header found.");
        return 0;
    }
    StringBuffer value(header.getString() + at + strlen(kField));
    value.trim2();
    // Read in 64 bits, so that 4294967297 is seen as too large and doesn't wrap round to 1.
    const int64_t size = value.int64Value();
    debugLog.DbgLogInt("ContentLength", value.intValue());
    return size > 0 && size <= kMostOfABody ? static_cast<unsigned int>(size) : 0;
}

}  // namespace

bool RedirectListener::open(const StringBuffer& redirectHost, int port, int rangeEnd, LogBase& log) {
    m_listener = ClsRef<Socket2>::sharing(Socket2::createNewSocket2());
    if (!m_listener) return false;
    m_options.m_clientIpAddress.setString(addressToBind(redirectHost));
    m_options.m_preferIpv6 = m_options.m_clientIpAddress.containsChar(':');
    // The port of the last login is free at once. On Windows it always is, and the option would share a port in use.
    m_listener->put_SoReuseAddr(!kIsWindows);
    m_port = port;
    SocketParams params(nullptr);
    // A range needs an end above its start: 3017 with an end of 3017 binds that one port, while
    // 3017 with 3020 tries a range and leaves the port it got in m_port.
    if (port <= 0 || port >= rangeEnd) return m_listener->bindAndListen(m_options, m_port, kBacklog, params, log);

    const bool ok = m_listener->NewSocketAndListenAtPortRange(m_options, port, rangeEnd, kBacklog, m_port, log);
    log.LogDataLong("boundPort", m_port);
    if (ok) log.LogInfo("Successfully bound to a port, continuing...");
    return ok;
}

void RedirectListener::close() {
    m_listener.reset();
    m_clients.clear();
    m_browser.reset();
}

bool RedirectListener::accept(LogBase& debugLog) {
    LogNull quiet;
    SocketParams params(nullptr);
    ClsRef<Socket2> socket(m_listener->acceptNextConnectionHB(false, m_options, false, kShortWaitMs, params, quiet));
    // A timeout alone isn't a failure of the listener, so poll goes on; other errors return false
    // and become kAcceptFailed.
    if (!socket) return params.hasOnlyTimeout();  // the client has gone again
    debugLog.DbgLogInfo(".. received the connection from the localhost browser ..");
    // The newest connection is the likeliest to bring the redirect, so the oldest client makes
    // room for it.
    if (m_clients.size() == kMostClients) m_clients.erase(m_clients.begin());
    m_clients.push_back(std::make_unique<Client>());
    m_clients.back()->socket = std::move(socket);
    return true;
}

bool RedirectListener::hasWholeRequest(Client& client, LogBase& debugLog) {
    // A headerSize of 0 means that the end of the header hasn't been seen yet. Once it is set,
    // later calls only compare sizes, so a request is logged once.
    if (client.headerSize == 0) {
        const int end = client.received.indexOf("\r\n\r\n");
        if (end < 0) return false;
        // The 4 is the blank line's "\r\n\r\n": found at 120, it makes a header of 124 bytes, and
        // the body starts there.
        client.headerSize = static_cast<unsigned int>(end) + 4;
        StringBuffer header;
        header.appendN(client.received.getString(), client.headerSize);
        logRequest(header, debugLog);
        client.bodySize = header.beginsWith("POST") ? announcedSize(header, debugLog) : 0;
    }
    return client.received.getSize() >= client.headerSize + client.bodySize;
}

RedirectListener::Progress RedirectListener::receive(Client& client, LogBase& debugLog) {
    LogNull quiet;
    SocketParams params(nullptr);
    DataBuffer bytes;
    const bool ok = client.socket->receiveBytes2a(bytes, kMostOfARequest, kShortWaitMs, params, quiet);
    // A timeout only means that nothing more has come yet. Other errors, a failed append and too
    // long a request drop the client.
    if ((!ok && !params.hasOnlyTimeout()) || !client.received.append(bytes) ||
        client.received.getSize() > kMostOfARequest)
        return kDrop;
    // One read can bring the icon request together with the one after it, so the loop goes on with
    // what is left in the buffer.
    while (hasWholeRequest(client, debugLog)) {
        if (!client.received.beginsWith("GET /favicon.ico")) return kWhole;
        debugLog.DbgLogInfo(
            "Received a GET /favicon.ico, will respond with 200 response and will read the next incoming request..");
        if (sendResponse(
                *client.socket, "sendingFavIconResponse",
                "Content-Type: image/x-icon\r\nConnection: Keep-Alive\r\nContent-Transfer-Encoding: base64\r\n", kIcon,
                debugLog) != 0)
            return kDrop;
        client.received.removeChunk(0, client.headerSize);
        // Makes hasWholeRequest look for the next header. bodySize needs no reset, because it is
        // set along with each new header.
        client.headerSize = 0;
    }
    return kIncomplete;
}

void RedirectListener::takeRequest(Client& client) {
    const char* const text = client.received.getString();
    if (client.received.beginsWith("POST")) {
        m_parameters.appendN(text + client.headerSize, client.bodySize);
    } else if (const char* const mark = text + strcspn(text, "?\r"); *mark == '?') {
        m_parameters.appendN(mark + 1, static_cast<unsigned int>(strcspn(mark + 1, " #\r")));
    }
    // close destroys the clients and resets m_browser, so the socket is moved out before it and
    // stored after it. client and text are gone afterwards, and poll has to return without
    // touching its iterator.
    ClsRef<Socket2> browser = std::move(client.socket);
    close();
    m_browser = std::move(browser);
}

RedirectListener::Outcome RedirectListener::poll(unsigned int maxWaitMs, LogBase& debugLog) {
    LogNull quiet;
    ZelvaneFdSet sockets;
    m_listener->addToFdSet(sockets, 0);
    for (const auto& client : m_clients) client->socket->addToFdSet(sockets, 0);
    int numReady = 0;
    if (!sockets.fdSetSelect(maxWaitMs, true, quiet, numReady, nullptr)) return kAcceptFailed;

    for (auto client = m_clients.begin(); client != m_clients.end();) {
        const Progress progress = (*client)->socket->isFdSet(sockets) ? receive(**client, debugLog) : kIncomplete;
        if (progress == kWhole) {
            takeRequest(**client);
            return kRequest;
        }
        client = progress == kDrop ? m_clients.erase(client) : client + 1;
    }
    // New connections come after the loop, because accept changes m_clients and a new client isn't
    // in this set of sockets yet.
    return !m_listener->isFdSet(sockets) || accept(debugLog) ? kNothingYet : kAcceptFailed;
}

int RedirectListener::answer(const StringBuffer& html, LogBase& debugLog) {
    const int reason = sendResponse(*m_browser, "sendingResponseHeader",
                                    "Content-Type: text/html\r\nConnection: close\r\n", html, debugLog);
    // The browser's socket is closed whether or not the page went out; the caller learns which
    // from reason.
    m_browser->sockCloseNoLogging(Farewell::kTcp, kShortWaitMs);
    m_browser.reset();
    return reason;
}
