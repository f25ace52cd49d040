#include "mime/entity/SourceText.h"

#include <new>

#include "core/text/_zvCharset.h"
#include "mime/header/_zvContentType.h"

std::unique_ptr<SourceText> SourceText::create(DataBuffer& bytes, const StringBuffer& charset, const DataBuffer& utf8) {
    std::unique_ptr<SourceText> source(new (std::nothrow) SourceText);
    if (!source || !source->m_utf8.append(utf8) || !source->m_charset.append(charset)) return nullptr;
    source->m_bytes.takeData(bytes);
    return source;
}

std::unique_ptr<SourceText> SourceText::clone() const {
    DataBuffer bytes;
    return bytes.append(m_bytes) ? create(bytes, m_charset, m_utf8) : nullptr;
}

bool SourceText::buildTypeField(const _zvContentType& type, StringBuffer& out) const {
    if (m_charset.getSize() == 0) return false;
    _zvContentType own;
    own.copyFrom(type);
    own.m_params.addParam("charset", m_charset.getString(), false);
    out.weakClear();
    own.buildMimeHeaderValue(out, _zvCharset(), false, false);
    return true;
}
