#include "http/feeds/AtomMarkup.h"

#include <vector>

#include "core/log/LogNull.h"
#include "html/HtmlCharacters.h"
#include "xml/text/_zvXmlDtd.h"
#include "xml/text/_zvXmlSax.h"

namespace atommarkup {

namespace {

// References to the mark go too, since the tree decodes those in attributes.
void copyWithoutMarks(const char* text, StringBuffer& out) {
    StringBuffer plain(text);
    plain.removeCharOccurances(kMark);
    const char *rest = plain.getString(), *const end = rest + plain.getSize();
    for (const char* at = rest; (at = strstr(at, "&#")); ++at) {
        uint32_t codePoint = 0;
        const char* const behind = xmlReference(at, end, XmlReferences::kAll, codePoint);
        if (!behind || codePoint != kMark) continue;
        XmlSlice(rest, at).appendTo(out);
        out.appendChar(' ');
        rest = behind;
    }
    XmlSlice(rest, end).appendTo(out);
}

class Protector : public _zvXmlSax {
  public:
    Protector(const StringBuffer& text, StringBuffer& out) : m_text(text.getString()), m_out(out) {}

    bool startElement(unsigned int, const _zvXmlTag& tag, LogBase&) override {
        ++m_depth;
        m_hasChildren = m_contentDepth != 0;
        const _zvXmlTag::Attribute* const type = tag.m_attributes.find("type");
        if (m_contentDepth == 0 && m_depth > 1 && type &&
            (type->value.contains("xml") || type->value.contains("xhtml"))) {
            m_contentDepth = m_depth;
            m_contentStart = 0;
        }
        return true;
    }
    bool characters(unsigned int offset, const char*, unsigned int, LogBase&) override {
        if (m_contentStart == 0) m_contentStart = offset;
        return true;
    }
    bool endElement(unsigned int start, unsigned int, const char*, LogBase&) override {
        const bool endsContent = m_depth == m_contentDepth;
        --m_depth;
        if (!endsContent) return true;
        m_contentDepth = 0;
        return !m_hasChildren || replaceContent(start);
    }
    bool endElement2(unsigned int, unsigned int, const char*, LogBase&) override {
        if (m_depth == m_contentDepth) m_contentDepth = 0;
        --m_depth;
        return true;
    }
    bool finish() { return m_out.append(m_text + m_numCopied) && !m_failed; }

  private:
    bool replaceContent(unsigned int end) {
        const char* const content = m_text + m_contentStart;
        const size_t size = xmlEscapedSize(content, end - m_contentStart);
        const bool isReady = size < UINT32_MAX && m_out.appendN(m_text + m_numCopied, m_contentStart - m_numCopied) &&
                             m_out.appendChar(kMark);
        char* const to = isReady ? m_out.getAppendPtr(static_cast<unsigned int>(size)) : nullptr;
        m_failed = !to;
        if (m_failed) return false;
        xmlEscape(content, end - m_contentStart, to);
        m_out.addToSize(static_cast<unsigned int>(size));
        m_numCopied = end;
        return true;
    }

    const char* const m_text;
    StringBuffer& m_out;
    unsigned int m_numCopied = 0, m_depth = 0;
    unsigned int m_contentDepth = 0, m_contentStart = 0;  // of the element whose inside is markup; 0: none yet
    bool m_hasChildren = false, m_failed = false;
};

class FirstElementFinder : public _zvXmlSax {
  public:
    bool startElement(unsigned int offset, const _zvXmlTag& tag, LogBase&) override {
        if (m_open.empty()) start = offset;
        m_open.push_back(tag.m_name);
        return true;
    }
    bool endElement(unsigned int first, unsigned int last, const char* tag, LogBase& log) override {
        return XmlSlice(tag + 2, tag + (last - first)).trimmed().equals(m_open.back()) &&
               endElement2(first, last, tag, log);
    }
    bool endElement2(unsigned int, unsigned int last, const char*, LogBase&) override {
        m_open.pop_back();
        if (m_open.empty()) end = last + 1;
        return end == 0;
    }

    unsigned int start = 0, end = 0;

  private:
    std::vector<XmlSlice> m_open;
};

}  // namespace

bool protect(const char* document, StringBuffer& out) {
    StringBuffer text;
    copyWithoutMarks(document, text);
    out.clear();
    LogNull quiet;
    _zvXmlDtd dtd;
    Protector protector(text, out);
    protector.saxParse(text, dtd, quiet);
    return protector.finish() && !text.isIncomplete();
}

void restore(StringBuffer& document) {
    char* const begin = document.pCharAt(0);
    char* to = begin;
    for (const char* from = begin; *from;) {
        if (*from != kMark) {
            *to++ = *from++;
            continue;
        }
        const size_t length = strcspn(++from, "<");
        memmove(to, from, length);
        to = xmlDecode(to, length, XmlReferences::kNamed, to);
        from += length;
    }
    document.rollback(static_cast<unsigned int>(to - begin));
}

bool markFirstElement(const char* text, StringBuffer& out, LogBase& log) {
    StringBuffer allowed;
    appendAsXmlText(text, strlen(text), allowed);
    _zvXmlDtd dtd;
    FirstElementFinder finder;
    finder.saxParse(allowed, dtd, log);
    if (finder.end == 0) return failWith(log, "The markup has no complete element.");
    out.clear();
    return out.appendChar(kMark) && out.appendN(allowed.getString() + finder.start, finder.end - finder.start);
}

}  // namespace atommarkup
