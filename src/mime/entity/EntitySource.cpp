#include "mime/entity/EntitySource.h"

#include <new>

#include "core/log/LogNull.h"
#include "mime/entity/HeaderEnd.h"
#include "mime/entity/MimeMessage2.h"

using namespace mimetext;

EntitySource::Ptr EntitySource::create(DataBuffer& entity) {
    const auto source = std::make_shared<EntitySource>();
    source->m_bytes.takeData(entity);
    source->m_bodyStart = findBody(textOf(source->m_bytes));
    return source;
}

EntitySource::Ptr EntitySource::createText(const StringBuffer& charset, DataBuffer& bytes) {
    StringBuffer type("Content-Type: text/plain; charset=");
    appendQuotedLine(type, textOf(charset));
    type.append("\r\n\r\n");
    return bytes.prepend(type.getString(), type.getSize()) ? create(bytes) : nullptr;
}

bool EntitySource::readText(DataBuffer& bytes, StringBuffer& charset) const {
    LogNull log;
    MimeMessage2 decoder;
    decoder.m_header.loadWholeText(header().data(), sizeOf(header()), 0, nullptr, log);
    decoder.refreshCaches(log);
    decoder.getSubFieldUtf8("Content-Type", "charset", charset);
    const StringBuffer encoding(decoder.getContentEncoding());
    if (!decoder.setMimeBodyByEncoding(encoding.getString(), body().data(), sizeOf(body()), _zvCharset(), false, false,
                                       nullptr, log))
        return false;
    decoder.extractMimeBody(bytes);
    return true;
}
