// The REST object's connection, and what its requests carry.
#include "http/rest/ClsRest.h"

#include <new>

#include "core/log/LogNull.h"
#include "http/connection/HttpConnectionRc.h"
#include "http/EventCall.h"
#include "http/HttpText.h"
#include "net/socket/ClsSocket.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"
#include "objects/stream/ClsStream.h"

ClsRest::ClsRest() : m_connection(ClsRef<HttpConnectionRc>::sharing(HttpConnectionRc::createNewObject())) {
    constexpr int kClassId = 41, kIdleTimeoutMs = 30000;
    m_clsType = kClassId;
    m_control.ReadTimeoutMs = kIdleTimeoutMs;
    m_control.timeoutProperty = "IdleTimeoutMs";
    m_fields.m_control.m_httpHeader = true;
}

ClsRest::~ClsRest() {
    if (!m_lender && m_stage == Stage::kIdle && m_connection) m_connection->closeIdle();
}

ClsRest* ClsRest::createNewCls() {
    auto* const rest = new (std::nothrow) ClsRest;
    if (!rest || rest->m_connection) return rest;
    rest->deleteSelf();
    return nullptr;
}

// ---- The connection ----

void ClsRest::forgetServer(ProgressMonitor* monitor, LogBase& log) {
    if (!m_lender) m_connection->quickCloseHttpConnection(monitor, log);
    m_lender = nullptr;
    m_connection->adoptSocket(nullptr);
    m_server.clear();
    m_stage = Stage::kIdle;
}

bool ClsRest::adoptBorrowed(LogBase& log) {
    const ClsRef<Socket2> connection(m_lender->getSocket2());
    const bool isOpen = connection && connection->isSock2Connected(true, log);
    if (isOpen) m_connection->adoptSocket(connection.get());
    return isOpen || failWith(log, "The socket object has no connection.");
}

bool ClsRest::connect(SocketParams& params, LogBase& log) {
    bool ok = false;
    if (m_lender) {
        m_connection->adoptSocket(nullptr);
        ok = m_lender->clsSocketConnect(XString(m_server.host.getString()), m_server.port, m_server.tls,
                                        m_lender->get_ConnectTimeoutMs(), params, log) &&
             adoptBorrowed(log);
    } else {
        ok = checkHostName(m_server.host, log) &&
             m_connection->openHttpConnection(m_control, *this, m_server, params, log);
    }
    m_connectFailReason = ok ? 0 : params.m_connectFailReason;
    return ok;
}

bool ClsRest::restConnect(const XString& host, int port, bool tls, bool autoReconnect, ProgressEvent* event,
                          LogBase& log) {
    CritSecExitor lock(this);
    ProgressMonitorPtr monitor(event, m_heartbeatMs, m_percentDoneScale, 0);
    SocketParams params(monitor.getPm());
    forgetServer(monitor.getPm(), log);
    m_server = HttpOrigin(host.getUtf8(), port, tls);
    m_autoReconnect = autoReconnect;
    return m_debugMode || connect(params, log);
}

bool ClsRest::Connect(const XString& host, int port, bool tls, bool autoReconnect, ProgressEvent* event) {
    EventCall call(*this, "Connect");
    return call.end(restConnect(host, port, tls, autoReconnect, event, call.log));
}

bool ClsRest::useConnection(ClsSocket& socket, bool autoReconnect, LogBase& log) {
    CritSecExitor lock(this);
    forgetServer(nullptr, log);
    m_lender = ClsRef<ClsSocket>::sharing(&socket);
    m_autoReconnect = autoReconnect;
    if (!adoptBorrowed(log)) {
        forgetServer(nullptr, log);
        return false;
    }
    m_server = m_connection->origin;
    return true;
}

bool ClsRest::UseConnection(ClsSocket& socket, bool autoReconnect) {
    EventCall call(*this, "UseConnection");
    return call.end(useConnection(socket, autoReconnect, call.log));
}

bool ClsRest::Disconnect(int maxWaitMs, ProgressEvent* event) {
    EventCall call(*this, "Disconnect", event);
    if (!m_connection->isNonConnectedHttp()) {
        m_connection->cleanCloseHttpConnection(maxWaitMs > 0, static_cast<unsigned int>(maxWaitMs), call.monitor(),
                                               call.log);
        m_fields.removeMimeField("Host", true);
    }
    forgetServer(call.monitor(), call.log);
    return call.end(true);
}

void ClsRest::dropUnreadResponse(SocketParams& params, LogBase& log) {
    constexpr int64_t kMostDropped = 1 << 20;
    const HttpResponseHeader& header = m_result.responseHeader;
    const int status = header.getStatusCode();
    if (m_stage == Stage::kIdle) return;
    const bool isSmall =
        m_isHead || status == 204 || status == 304 ||
        (!header.isChunked() && header.hasContentLength() && header.getContentLength() <= kMostDropped);
    _zvOutput nowhere;
    const bool isDropped =
        m_stage == Stage::kAwaitsBody && isSmall &&
        (m_isHead || m_connection->readResponseBody(m_control, m_result, nowhere, true, params, log));
    if (!isDropped && m_stage != Stage::kUpgraded)
        log.LogInfo("Nobody read the last response, so its connection is closed.");
    m_connection->checkCloseConnection(!isDropped, m_result, params.m_progressMonitor, log);
    m_stage = Stage::kIdle;
}

bool ClsRest::ensureConnection(SocketParams& params, LogBase& log) {
    if (m_connection->isUsable(params, log)) return true;
    m_mayRepeat = false;
    m_connection->quickCloseHttpConnection(params.m_progressMonitor, log);
    if (!m_autoReconnect) return failWith(log, "The connection to the server is lost.");
    log.LogInfo("Connecting to the server again.");
    return connect(params, log);
}

Socket2* ClsRest::releaseUpgradedConnection() {
    if (m_result.getStatusCode() != 101 || m_connection->isNonConnectedHttp()) return nullptr;
    m_stage = Stage::kIdle;
    return m_connection->releaseSocket();
}

// ---- Fields ----

static bool addField(MimeHeader& fields, const char* name, const char* value, bool allowDuplicates, LogBase& log) {
    StringBuffer checked(value);
    if (!isHttpToken(name)) return failWith(log, "The name of a header field has a character that HTTP doesn't allow.");
    if (!checkFieldValue(name, checked, log)) return false;
    if (allowDuplicates) {
        fields.addMimeField(name, checked.getString(), false, log);
    } else {
        fields.replaceMimeFieldUtf8_a(name, checked.getString(), false, true, log);
    }
    return true;
}

bool ClsRest::addHeader(const char* name, const char* value, bool allowDuplicates) {
    CritSecExitor lock(this);
    LogNull quiet;
    return addField(m_fields, name, value, allowDuplicates, quiet);
}

void ClsRest::removeHeader(const char* name) {
    CritSecExitor lock(this);
    m_fields.removeMimeField(name, true);
}

bool ClsRest::AddHeader(const XString& name, const XString& value) {
    EventCall call(*this, "AddHeader");
    MimeHeader* fields = &m_fields;
    if (m_partSelector.getSize() > 0) {
        RestPart* const part = selectedPart(call.log);
        fields = part ? &part->fields : nullptr;
    }
    return call.end(fields && addField(*fields, name.getUtf8(), value.getUtf8(), false, call.log));
}

bool ClsRest::RemoveHeader(const XString& name) {
    EventCall call(*this, "RemoveHeader");
    int number = 0;
    if (m_partSelector.getSize() == 0) {
        removeHeader(name.getUtf8());
    } else if (!selectedPartNumber(number, call.log)) {
        return call.end(false);
    } else if (RestPart* const part = m_parts.find(number)) {
        part->fields.removeMimeField(name.getUtf8(), true);
    }
    return call.end(true);
}

bool ClsRest::ClearAllHeaders() {
    EventCall call(*this, "ClearAllHeaders");
    m_fields.clear();
    return call.end(true);
}

void ClsRest::setField(const char* name, const XString& value) {
    CritSecExitor lock(this);
    LogNull quiet;
    m_fields.replaceMimeFieldUtf8(name, value.getUtf8(), quiet);
}

void ClsRest::get_Host(XString& out) const {
    CritSecExitor lock(this);
    out.clear();
    m_fields.getMimeFieldUtf8("Host", out.getUtf8Sb_rw());
    if (out.isEmpty() && !m_server.isEmpty()) m_server.appendHostValue(out.getUtf8Sb_rw());
}

void ClsRest::get_Authorization(XString& out) const {
    CritSecExitor lock(this);
    out.clear();
    m_fields.getMimeFieldUtf8("Authorization", out.getUtf8Sb_rw());
}

// ---- Parameters ----

bool ClsRest::addQueryParam(const char* name, const char* value, bool allowDuplicates) {
    CritSecExitor lock(this);
    return m_queryParams.addParam(name, value, allowDuplicates);
}

bool ClsRest::AddQueryParam(const XString& name, const XString& value) {
    EventCall call(*this, "AddQueryParam");
    return call.end(addQueryParam(name.getUtf8(), value.getUtf8()));
}

bool ClsRest::AddQueryParamSb(const XString& name, const ClsStringBuilder& value) {
    EventCall call(*this, "AddQueryParamSb");
    return call.end(addQueryParam(name.getUtf8(), value.m_str.getUtf8()));
}

bool ClsRest::AddQueryParams(const XString& query) {
    EventCall call(*this, "AddQueryParams");
    const char* text = query.getUtf8();
    if (*text == '?') ++text;
    _zvParamSet added;
    bool ok = added.loadUrlQueryParamString(text, false);
    for (int i = 0; ok && i < added.getNumParams(); ++i) {
        StringBuffer name, value;
        added.getParamByIndex(i, name, value);
        const bool isRepeat = added.hasParam(name.getString()) < i;
        ok = addQueryParam(name.getString(), value.getString(), isRepeat);
    }
    return call.end(ok);
}

bool ClsRest::RemoveQueryParam(const XString& name) {
    EventCall call(*this, "RemoveQueryParam");
    m_queryParams.removeParam(name.getUtf8(), true);
    return call.end(true);
}

bool ClsRest::ClearAllQueryParams() {
    EventCall call(*this, "ClearAllQueryParams");
    m_queryParams.clearAllParams();
    return call.end(true);
}

bool ClsRest::AddPathParam(const XString& name, const XString& value) {
    EventCall call(*this, "AddPathParam");
    if (name.isEmpty()) return call.end(failWith(call.log, "The name of the path parameter is empty."));
    StringBuffer encoded(value.getUtf8());
    encoded.awsNormalizeUriUtf8();
    return call.end(m_pathParams.addParam(name.getUtf8(), encoded.getString(), false));
}

bool ClsRest::ClearAllPathParams() {
    EventCall call(*this, "ClearAllPathParams");
    m_pathParams.clearAllParams();
    return call.end(true);
}

// ---- Parts ----

void ClsRest::get_PartSelector(XString& out) const {
    CritSecExitor lock(this);
    out.setFromSbUtf8(m_partSelector);
}

void ClsRest::put_PartSelector(const XString& number) {
    CritSecExitor lock(this);
    m_partSelector.setString(number.getUtf8());
}

bool ClsRest::selectedPartNumber(int& number, LogBase& log) const {
    constexpr int kMostParts = 1000;
    const unsigned int length = m_partSelector.getSize();
    number = length < 9 && strspn(m_partSelector.getString(), "0123456789") == length ? m_partSelector.intValue() : 0;
    if (number >= 1 && number <= kMostParts) return true;
    log.LogDataSb("PartSelector", m_partSelector);
    return failWith(log, "PartSelector must be the number of a part, from 1 to 1000.");
}

RestPart* ClsRest::selectedPart(LogBase& log) {
    int number = 0;
    return selectedPartNumber(number, log) ? m_parts.findOrAdd(number) : nullptr;
}

bool ClsRest::SetMultipartBodyBd(const ClsBinData& data) {
    EventCall call(*this, "SetMultipartBodyBd");
    RestPart* const part = selectedPart(call.log);
    return call.end(part && part->setBytes(data.m_data));
}

bool ClsRest::SetMultipartBodyBinary(const DataBuffer& data) {
    EventCall call(*this, "SetMultipartBodyBinary");
    RestPart* const part = selectedPart(call.log);
    return call.end(part && part->setBytes(data));
}

bool ClsRest::SetMultipartBodySb(const ClsStringBuilder& text) {
    EventCall call(*this, "SetMultipartBodySb");
    RestPart* const part = selectedPart(call.log);
    return call.end(part && part->setText(text.m_str));
}

bool ClsRest::SetMultipartBodyString(const XString& text) {
    EventCall call(*this, "SetMultipartBodyString");
    RestPart* const part = selectedPart(call.log);
    return call.end(part && part->setText(text));
}

bool ClsRest::SetMultipartBodyStream(ClsStream& stream) {
    EventCall call(*this, "SetMultipartBodyStream");
    RestPart* const part = selectedPart(call.log);
    if (part) part->setStream(stream);
    return call.end(part != nullptr);
}

bool ClsRest::ClearAllParts() {
    EventCall call(*this, "ClearAllParts");
    m_parts.clear();
    return call.end(true);
}
