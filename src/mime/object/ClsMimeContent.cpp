// The entity's own header fields and body.
#include "asn1/Der.h"
#include "core/files/FileSys.h"
#include "mime/header/MimeText.h"
#include "mime/object/ClsMimeCall.h"
#include "objects/ClsBinData.h"

using namespace mimetext;

// ---- Header fields ----

bool ClsMime::GetHeaderField(const XString& name, XString& out) {
    StringBuffer value;
    const bool found = withEntity("GetHeaderField", [&](Entity& entity) {
        m_log.LogDataX("fieldName", name);
        if (!entity->getHeaderFieldUtf8(name.getUtf8(), value, m_log))
            return notFound(m_log, "header field", name.getUtf8());
        StringBuffer shown;
        // The log gets the masked form, built in a buffer of its own; the caller gets the value
        // unmasked. Log value directly and whatever appendMaskedValue hides would end up in the
        // log.
        MimeField::appendMaskedValue(name.getUtf8(), value.getString(), shown);
        m_log.LogDataSb("fieldValue", shown);
        return true;
    });
    // The hand-over stands left of the && so that it runs whether or not the field was found.
    // Swapped, a failed lookup would leave the caller's old text in out.
    return out.takeFromUtf8Sb(value) && found;
}

bool ClsMime::GetHeaderFieldAttribute(const XString& name, const XString& attribute, XString& out) {
    StringBuffer value;
    const bool found = withEntity("GetHeaderFieldAttribute", [&](Entity& entity) {
        // One message covers both an absent field and an absent attribute, and it names only the
        // attribute.
        return entity->getSubFieldUtf8(name.getUtf8(), attribute.getUtf8(), value) ||
               notFound(m_log, "such header field with an attribute", attribute.getUtf8());
    });
    return out.takeFromUtf8Sb(value) && found;
}

// The index is passed on as it is, and the lambda returns true whatever it was. So the result
// tells that the entity was reached, not that a field stands at that index; GetHeaderFieldValue
// does the same.
bool ClsMime::GetHeaderFieldName(int index, XString& out) {
    out.clear();
    return withEntity("GetHeaderFieldName", [&](Entity& entity) {
        entity->getHeaderFieldName(index, out.getUtf8Sb_rw());
        return true;
    });
}

bool ClsMime::GetHeaderFieldValue(int index, XString& out) {
    out.clear();
    return withEntity("GetHeaderFieldValue", [&](Entity& entity) {
        entity->getHeaderFieldValue(index, true, out.getUtf8Sb_rw(), m_log);
        return true;
    });
}

bool ClsMime::SetHeaderField(const XString& name, const XString& value) {
    return changeEntity("SetHeaderField", [&](Entity& entity) {
        entity->addReplaceHeaderFieldUtf8(name.getUtf8(), value.getUtf8(), m_log);
        return true;
    });
}

bool ClsMime::AddHeaderField(const XString& name, const XString& value) {
    return changeEntity("AddHeaderField", [&](Entity& entity) {
        entity->addHeaderFieldUtf8(name.getUtf8(), value.getUtf8(), m_log);
        return true;
    });
}

bool ClsMime::RemoveHeaderField(const XString& name, bool all) {
    return changeEntity("RemoveHeaderField", [&](Entity& entity) {
        m_log.LogDataX("fieldName", name);
        m_log.LogDataLong("allOccurances", all);
        entity->removeHeaderField(name.getUtf8(), all, m_log);
        return true;
    });
}

// Stores the size of the body as getMimeBodyAll delivers it, so it has to be called again after
// the body changes. A body of 120 bytes gives a Content-Length of 120.
bool ClsMime::AddContentLength() {
    return changeEntity("AddContentLength", [&](Entity& entity) {
        DataBuffer body;
        StringBuffer length;
        // Both steps that can fail come before the header is touched, so a failure leaves an
        // earlier Content-Length in place.
        if (!entity->getMimeBodyAll(body, m_log) || !length.append(body.getSize())) return false;
        // Passing true removes every field of that name. The add that follows then leaves exactly
        // one, even if the message came with duplicates.
        entity->removeHeaderField("Content-Length", true, m_log);
        entity->addHeaderFieldUtf8("Content-Length", length.getString(), m_log);
        return true;
    });
}

// ---- Setting the body ----

bool ClsMime::SetBody(const XString& text) {
    return changeEntity("SetBody", [&](Entity& entity) { return entity->setMimeBodyString_UnencodedX(text); });
}

bool ClsMime::SetBodyFromPlainText(const XString& text) {
    return changeEntity("SetBodyFromPlainText",
                        [&](Entity& entity) { return entity->setBodyFromPlainText(text, m_log); });
}

bool ClsMime::SetBodyFromHtml(const XString& html) {
    return changeEntity("SetBodyFromHtml",
                        [&](Entity& entity) { return entity->setBodyFromText(html, "text/html", m_log); });
}

bool ClsMime::SetBodyFromXml(const XString& xml) {
    return changeEntity("SetBodyFromXml",
                        [&](Entity& entity) { return entity->setBodyFromText(xml, "text/xml", m_log); });
}

bool ClsMime::SetBodyFromBinary(const DataBuffer& bytes) {
    return changeEntity("SetBodyFromBinary", [&](Entity& entity) {
        // The label goes in before the bytes. Base64 can carry any byte value, so nothing about
        // the content has to be checked first.
        entity->setContentEncoding("base64", m_log);
        return entity->setMimeBodyBinary2(bytes.getData2(), bytes.getSize());
    });
}

// Takes text that is already encoded and stores the body it stands for. The steps build on each
// other: check the name, label the entity, settle its type, then set the body by the label.
bool ClsMime::SetBodyFromEncoded(const XString& encoding, const XString& text) {
    return changeEntity("SetBodyFromEncoded", [&](Entity& entity) {
        // Has to come before the first setter, so that a refused name leaves the entity unchanged.
        if (!isBodyEncoding(encoding, m_log)) return false;
        entity->setContentEncoding(encoding.getUtf8(), m_log);
        if (entity->hasType("")) {
            // Reads the encoding back from the entity instead of using the argument, and compares
            // it without regard to case. With "Base64" stored the type becomes
            // application/octet-stream, with "quoted-printable" it becomes text/plain.
            const bool isBase64 = equalsNoCase(entity->getContentEncoding(), "base64");
            entity->setContentType(isBase64 ? "application/octet-stream" : "text/plain", true, m_log);
        }
        return entity->setMimeBodyByEncoding_Careful(entity->getContentEncoding(), text.getUtf8Sb(), _zvCharset(),
                                                     false, m_log);
    });
}

bool ClsMime::UrlEncodeBody(const XString& charset) {
    return changeEntity("UrlEncodeBody", [&](Entity& entity) {
        m_log.LogDataX("charset", charset);
        entity->urlEncodeBody(charset.getUtf8(), m_log);
        return true;
    });
}

bool ClsMime::Convert8Bit() {
    return withEntity("Convert8Bit", [&](Entity& entity) {
        entity->convert8Bit(m_log);
        return true;
    });
}

// ---- Getting the body ----

bool ClsMime::GetBodyBinary(DataBuffer& out) {
    out.clear();
    return withEntity("GetBodyBinary", [&](Entity& entity) { return out.append(entity->getMimeBodyDb()); });
}

// Appends to what the caller's object already holds, whereas GetBodyBinary clears its buffer
// first. Reusing one ClsBinData for two calls puts the two bodies one after the other.
bool ClsMime::GetBodyBd(ClsBinData& out) {
    return withEntity("GetBodyBd", [&](Entity& entity) { return out.m_data.append(entity->getMimeBodyDb()); });
}

bool ClsMime::GetBodyDecoded(XString& out) {
    out.clear();
    return withEntity("GetBodyDecoded", [&](Entity& entity) {
        m_log.LogData("contentType", entity->getContentType());
        DataBuffer text;
        if (!entity->getMimeBodyAsUtf8(text)) return false;
        // A zero byte would end the text early for code that reads it as a C string, so in text
        // types each becomes a space: the bytes 61 00 62 come out as "a b". Bodies of other types
        // keep their zeros.
        if (entity->typeBeginsWith("text/")) text.replaceChar(0, ' ');
        return out.takeFromUtf8Db(text);
    });
}

bool ClsMime::GetBodyEncoded(XString& out) {
    out.clear();
    return withEntity("GetBodyEncoded", [&](Entity& entity) {
        StringBuffer text;
        // The text is built in a local buffer and handed over only on success, so after a failed
        // encoding out is still empty from the clear above.
        return entity->getMimeBodyEncodedUtf8(text, m_log) && out.takeFromUtf8Sb(text);
    });
}

bool ClsMime::SaveBody(const XString& path) {
    return withEntity("SaveBody", [&](Entity& entity) {
        m_log.LogDataQP("destPathUtf8_QP", path.getUtf8());
        DataBuffer bytes;
        // The bytes are complete in memory before the file is opened for writing, so a body that
        // can't be fetched leaves an existing file alone.
        return entity->getMimeBodyForFile(bytes) && FileSys::writeFileUtf8(path.getUtf8(), bytes, &m_log);
    });
}

bool ClsMime::AsnBodyToXml(XString& out) {
    out.clear();
    return withEntity("AsnBodyToXml", [&](Entity& entity) {
        StringBuffer xml;
        // Needs the raw DER bytes of the body. On failure the half-made XML stays in the local
        // buffer and out remains empty.
        if (Der::der_to_xml(entity->getMimeBodyDb(), true, true, xml, nullptr, m_log)) return out.takeFromUtf8Sb(xml);
        m_log.LogError("Failed to convert MIME body from ASN.1 to XML");
        m_log.LogInfo("Make sure body is actually ASN.1 data.");
        return false;
    });
}
