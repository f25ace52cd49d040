// A tree as XML, and back. Bodies are in their transfer encoding, but text isn't converted: it is UTF-8.
#include <algorithm>
#include <memory>
#include <vector>

#include "core/base/ClsRef.h"
#include "core/codings/ContentCoding.h"
#include "core/log/LogContextExitor.h"
#include "mime/entity/MimeMessage2.h"
#include "mime/header/MimeText.h"
#include "xml/ClsXml.h"

using namespace mimetext;

namespace {

constexpr char kEntityTag[] = "mime_message";

using Element = ClsRef<ClsXml>;

}  // namespace

// ---- Writing ----

bool MimeMessage2::getMimeXmlR(ClsXml& element, LogBase& log) const {
    const bool isQuotedPrintable = m_encoding.equalsIgnoreCase("quoted-printable");
    const bool isRaw = !isQuotedPrintable && !m_encoding.equalsIgnoreCase("base64");
    const bool becomesBase64 = isRaw && !isUnicodeText(textOf(m_body));
    MimeHeader changed;
    if (becomesBase64) {
        if (!changed.cloneMimeHeader(m_header)) return false;
        changed.replaceMimeFieldUtf8("Content-Transfer-Encoding", "base64", log);
    }
    if (!(becomesBase64 ? changed : m_header).mimeHeaderToXml(element, getCharsetCodePage(), nullptr, log))
        return false;

    const Element body(element.newChild("body", ""));
    if (!body) return false;
    for (int i = 0; i < getNumParts(); i++) {
        const Element subpart(body->newChild("subpart", ""));
        const Element inner(subpart ? subpart->newChild(kEntityTag, "") : nullptr);
        if (!inner || !getPart(i)->getMimeXmlR(*inner, log)) return false;
    }
    if (m_body.empty()) return true;

    StringBuffer text;
    const bool staysRaw = isRaw && !becomesBase64;
    body->put_Cdata(staysRaw);
    bool ok;
    if (staysRaw) {
        ok = text.append(m_body);
    } else if (isQuotedPrintable) {
        ok = getMimeBodyQP(text, 0, log);
    } else {
        ok = getMimeBodyBase64(text, 0, log);
    }
    return ok && body->put_ContentUtf8(text.getString());
}

bool MimeMessage2::getMimeXml(StringBuffer& out, LogBase& log) const {
    LogContextExitor context(log, "getMimeXml", log.m_verboseLogging);
    const Element root(ClsXml::createNewCls());
    if (!root) return false;
    root->put_TagUtf8(kEntityTag);
    return getMimeXmlR(*root, log) && root->getXml(false, out);
}

// ---- Reading ----

namespace {

// Words in the charset "8bit" stand for bytes whose charset nobody knew.
void restoreRawBytes(StringBuffer& text) {
    if (!text.containsSubstringNoCase("?8bit?")) return;
    DataBuffer bytes;
    ContentCoding::QB_Decode(text, bytes);
    assign(text, textOf(bytes));
}

bool isEncodedWord(Text word) {
    return word.size() > 4 && beginsWith(word, "=?") && endsWith(word, "?=") && hasQBIndicators(word) &&
           word.find_first_of("\"<>()[],;:\\") == npos;
}

// In quotes, but for its encoded words: there they would be plain text.
void appendName(StringBuffer& line, Text name) {
    StringBuffer quoted;
    const auto flush = [&] {
        if (quoted.getSize() == 0) return;
        quoted.replaceAllOccurances("\\", "\\\\");
        quoted.replaceAllOccurances("\"", "\\\"");
        line.append3("\"", quoted.getString(), "\" ");
        quoted.weakClear();
    };
    for (size_t end = 0; !name.empty(); name.remove_prefix(end)) {
        end = std::min(name.find(' '), name.size() - 1) + 1;  // behind the blank
        const Text word = trimmed(name.substr(0, end));
        if (!isEncodedWord(word)) {
            append(quoted, name.substr(0, end));
            continue;
        }
        quoted.trimRight2();
        flush();
        append(line, word);
        line.appendChar(' ');
    }
    flush();
}

void appendAddresses(const ClsXml& field, StringBuffer& line) {
    const char* separator = "";
    for (int i = 0; i < field.get_NumChildren(); i++) {
        const Element mailbox(field.getChild(i));
        StringBuffer address, name;
        if (!mailbox || !mailbox->hasChildWithTag("addr") || !mailbox->hasChildWithTag("name")) continue;
        mailbox->getChildContentUtf8("addr", address, false);
        mailbox->getChildContentUtf8("name", name, false);
        address.trim2();
        name.trim2();
        restoreRawBytes(name);
        line.append(separator);
        appendName(line, textOf(name));
        line.append3("<", address.getString(), ">");
        separator = ",\t";
    }
}

void appendValueAndAttributes(const ClsXml& field, StringBuffer& line) {
    StringBuffer name, value;
    field.getContentSb(value);
    restoreRawBytes(value);
    append(line, trimmed(textOf(value)));
    for (int i = 0; i < field.get_NumAttributes(); i++) {
        if (!field.getAttributeName(i, name) || !field.getAttributeValue(i, value)) continue;
        if (name.getSize() == 0 || value.getSize() == 0) continue;
        name.replaceAllOccurances("__ASTERISK__", "*");
        line.append3("; ", name.getString(), "=");
        appendQuotedLine(line, textOf(value));
    }
}

// One line for each element, whatever its text holds.
void headerToText(const ClsXml& header, StringBuffer& text) {
    for (int i = 0; i < header.get_NumChildren(); i++) {
        const Element field(header.getChild(i));
        if (!field) continue;
        StringBuffer line;
        field->get_Tag(line);
        const bool hasAddresses = isOneOf(textOf(line), {"from", "return-path", "zvx-bounce-address", "sender",
                                                         "reply-to", "to", "cc", "bcc", "x-rcpt-to"});
        line.append(": ");
        if (hasAddresses) {
            appendAddresses(*field, line);
        } else {
            appendValueAndAttributes(*field, line);
        }
        appendOneLine(text, textOf(line));
        text.append("\r\n");
    }
}

class XmlReader {
  public:
    XmlReader(bool withPreamble, LogBase& log) : m_withPreamble(withPreamble), m_log(log) {}

    MimeMessage2* read(const ClsXml& element, int level);

  private:
    void readParts(const ClsXml& body, ExtPtrArray& parts, int level);
    // Not inlined: the frames of the recursion stay small.
    [[gnu::noinline]] MimeMessage2* build(const ClsXml& header, const ClsXml& body, ExtPtrArray& parts);

    const bool m_withPreamble;
    LogBase& m_log;
    bool m_failed = false;  // unlike an element that is no entity, this spoils the whole
};

void XmlReader::readParts(const ClsXml& body, ExtPtrArray& parts, int level) {
    for (int i = 0; i < body.get_NumChildren() && !m_failed; i++) {
        const Element subpart(body.getChild(i));
        const Element inner(subpart && subpart->tagEquals("subpart") ? subpart->getChild(0) : nullptr);
        MimeMessage2* part = inner ? read(*inner, level) : nullptr;
        if (!part || parts.appendPtr(part)) continue;
        delete part;
        m_failed = true;
    }
}

MimeMessage2* XmlReader::read(const ClsXml& element, int level) {
    if (level > MimeMessage2::kMostLevels) {
        m_log.LogError("MIME is nested too deeply.");
        m_failed = true;
        return nullptr;
    }
    const Element header(element.findChild("header")), body(element.findChild("body"));
    if (!header || !body) return nullptr;
    ExtPtrArray parts;
    parts.m_ownsObjects = true;
    readParts(*body, parts, level + 1);
    return m_failed ? nullptr : build(*header, *body, parts);
}

MimeMessage2* XmlReader::build(const ClsXml& header, const ClsXml& body, ExtPtrArray& parts) {
    StringBuffer headerText, bodyText;
    headerToText(header, headerText);
    if (body.get_NumChildren() == 0) body.getContentSb(bodyText);
    if (parts.getSize() && m_withPreamble) bodyText.append(MimeMessage2::kPreamble);
    std::unique_ptr<MimeMessage2> entity(MimeMessage2::createNewObject());
    m_failed = !entity || !entity->loadMime(headerText, bodyText.getString(), bodyText.getSize(), parts, true, m_log);
    return m_failed ? nullptr : entity.release();
}

Element load(const StringBuffer& xml, LogBase& log) {
    Element root(ClsXml::createNewCls());
    if (root && !root->loadWhole(xml, false, log)) root.reset();
    return root;
}

}  // namespace

MimeMessage2* MimeMessage2::createMimeFromTree(const ClsXml& element, bool withPreamble, LogBase& log) {
    return XmlReader(withPreamble, log).read(element, 0);
}

MimeMessage2* MimeMessage2::createMimeFromXml(const StringBuffer& xml, const char* tag, bool withPreamble,
                                              LogBase& log) {
    const Element root = load(xml, log);
    const Element element(root ? root->searchForTag(nullptr, tag ? tag : kEntityTag) : nullptr);
    return element ? createMimeFromTree(*element, withPreamble, log) : nullptr;
}

bool MimeMessage2::createMultipleFromXml(const StringBuffer& xml, const char* tag, ExtPtrArray& list, bool withPreamble,
                                         LogBase& log) {
    const Element cursor = load(xml, log);
    if (!cursor) return false;
    std::vector<int> nextChild{0};  // of each element from the root down to the cursor
    while (!nextChild.empty()) {
        const bool isEntity = nextChild.back() == 0 && cursor->tagEquals(tag ? tag : kEntityTag);
        MimeMessage2* entity = isEntity ? createMimeFromTree(*cursor, withPreamble, log) : nullptr;
        if (entity && !list.appendPtr(entity)) {
            delete entity;
            return false;
        }
        if (!isEntity && cursor->getChild2(nextChild.back()++)) {
            nextChild.push_back(0);
        } else {
            nextChild.pop_back();
            cursor->getParent2();
        }
    }
    return true;
}
