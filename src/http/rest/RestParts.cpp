#include "http/rest/RestParts.h"

#include <new>

#include "http/rest/RestBody.h"
#include "objects/stream/ClsStream.h"

void RestPart::clearBody() {
    m_bytes.clearWithDeallocate();
    m_text.clear();
    if (m_stream) m_stream->decRefCount();
    m_stream = nullptr;
}

bool RestPart::setBytes(const DataBuffer& bytes) {
    clearBody();
    return m_bytes.append(bytes);
}

bool RestPart::setText(const XString& text) {
    clearBody();
    return m_text.copyFromX(text);
}

void RestPart::setStream(ClsStream& stream) {
    stream.incRefCount();
    clearBody();
    m_stream = &stream;
}

bool RestPart::appendTo(RestBody& body, LogBase& log) const {
    StringBuffer header;
    fields.getMimeHeaderHttp2(header, 0, MimeHeader::kSkipNothing, log);
    if (!header.append("\r\n") || !body.append(header.getString(), header.getSize())) return false;
    if (m_stream) return body.appendStream(*m_stream, log);
    return m_text.isEmpty() ? body.append(m_bytes.getData2(), m_bytes.getSize()) : body.appendText(m_text, fields, log);
}

int RestParts::placeOf(int number) const {
    int place = 0;
    while (place < m_parts.getSize() && partAt(place)->number < number) ++place;
    return place;
}

RestPart* RestParts::find(int number) const {
    RestPart* const part = partAt(placeOf(number));
    return part && part->number == number ? part : nullptr;
}

RestPart* RestParts::findOrAdd(int number) {
    if (RestPart* const part = find(number)) return part;
    auto* const part = new (std::nothrow) RestPart(number);
    if (part && m_parts.insertAt(placeOf(number), part)) return part;
    delete part;
    return nullptr;
}

bool RestParts::compose(MimeHeader& requestFields, RestBody& body, LogBase& log) const {
    if (m_parts.getSize() == 0) return failWith(log, "The multipart request has no parts.");
    if (!requestFields.hasHeaderMatchingUtf8("Content-Type", "multipart/*", true))
        requestFields.replaceMimeFieldUtf8("Content-Type", "multipart/form-data", log);
    StringBuffer delimiter;
    if (!requestFields.getAddBoundary(delimiter, log) || !delimiter.prepend("--")) return false;
    const auto appendDelimiter = [&] { return body.append(delimiter.getString(), delimiter.getSize()); };
    for (int i = 0; i < m_parts.getSize(); ++i) {
        if (!appendDelimiter() || !body.append("\r\n", 2) || !partAt(i)->appendTo(body, log) || !body.append("\r\n", 2))
            return false;
    }
    return appendDelimiter() && body.append("--\r\n", 4);
}
