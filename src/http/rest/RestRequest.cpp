#include "http/rest/RestRequest.h"

#include "core/codings/_zvUrlEncode.h"
#include "core/containers/_zvParamSet.h"
#include "core/log/LogNull.h"
#include "core/text/CodePages.h"

void RestRequest::setTarget(const char* pathAndQuery) {
    path.setString(*pathAndQuery == '/' ? "" : "/");
    _zvUrlEncode::urlEncodeWritten(pathAndQuery, path);
    const char* const mark = path.findFirstChar('?');
    query.setString(mark ? mark + 1 : "");
    path.chopAtFirstChar('?');
}

void RestRequest::appendEncoded(const _zvParamSet& params, StringBuffer& query) {
    for (int i = 0; i < params.getNumParams(); ++i) {
        StringBuffer name, value;
        params.getParamByIndex(i, name, value);
        if (query.getSize() > 0) query.appendChar('&');
        _zvUrlEncode::urlEncodeName(name.getString(), name.getSize(), query);
        query.appendChar('=');
        _zvUrlEncode::urlEncodeOAuth1(value.getString(), value.getSize(), query);
    }
}

void RestRequest::appendTarget(StringBuffer& out) const {
    out.append3(path.getString(), query.getSize() > 0 ? "?" : "", query.getString());
}

HttpOrigin RestRequest::addressee() const {
    StringBuffer host;
    getField("Host", host);
    return {host.getString(), origin.port, origin.tls};
}

void RestRequest::getField(const char* name, StringBuffer& out) const {
    LogNull quiet;
    StringBuffer value;
    if (const MimeField* const field = fields.getMimeFieldByName(name))
        field->emitMfEncodedValue(value, kUtf8, fields.m_control, quiet);
    out.append(value);
}

void RestRequest::setFraming(bool prefersChunks, LogBase& log) {
    fields.removeMimeField("Content-Length", true);
    fields.removeMimeField("Transfer-Encoding", true);
    const int64_t size = body.size();
    body.chunked = size < 0 || (prefersChunks && body.hasStream());
    if (body.chunked) return fields.addMimeField("Transfer-Encoding", "chunked", false, log);
    if (!body.isPresent() && !verb.equalsIgnoreCase("POST") && !verb.equalsIgnoreCase("PUT") &&
        !verb.equalsIgnoreCase("PATCH"))
        return;
    StringBuffer length;
    length.appendInt64(size);
    fields.addMimeField("Content-Length", length.getString(), false, log);
}

bool RestRequest::forceLength(SocketParams& params, LogBase& log) {
    if (body.size() < 0 && !body.loadIntoMemory(params, log)) return false;
    setFraming(false, log);
    return true;
}

void RestRequest::forbidFolding() {
    for (int i = 0; i < fields.getNumFields(); ++i) fields.getMimeField(i)->m_allowFolding = false;
}
