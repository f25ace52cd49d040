/*
 * Copies the text to the output in one pass, putting the texts of declared entities in place of
 * the references. run() cuts it into plain stretches, references and markup; comments, CDATA
 * sections and processing instructions pass unchanged, and in tags only quoted values are searched
 * for references. Entities may refer to further ones, so appendText() and appendCharacter() call
 * each other, while one XmlExpander keeps count of depth and size for the whole run.
 */
#include "xml/text/XmlEntities.h"

#include "core/log/LogNull.h"
#include "xml/text/XmlExpander.h"
#include "xml/text/XmlMarkup.h"

namespace {

class Resolver {
  public:
    Resolver(_zvXmlDtd& dtd, size_t textSize, StringBuffer& out) : m_expander(dtd, m_log, textSize), m_out(out) {}

    bool run(const XmlSlice& text) {
        for (const char* p = text.begin; p != text.end && !m_expander.isTooMuch();) {
            const char* plain = p;
            while (p != text.end && *p != '&' && *p != '<') ++p;
            XmlSlice(plain, p).appendTo(m_out);
            if (p != text.end) p = *p == '&' ? copyReference(p, text.end, false) : copyMarkup(p, text.end);
        }
        return !m_expander.isTooMuch() && !m_out.isIncomplete();
    }

  private:
    const char* copyMarkup(const char* p, const char* end) {
        static constexpr struct {
            const char *begin, *end;
        } kOpaque[] = {{"<!--", "-->"}, {"<![CDATA[", "]]>"}, {"<?", "?>"}};
        for (const auto& kind : kOpaque) {
            if (!xmlIsAt(p, end, kind.begin)) continue;
            const char* behind = xmlSkipPast(p, end, kind.end);
            XmlSlice(p, behind ? behind : end).appendTo(m_out);
            return behind ? behind : end;
        }
        return copyTag(p, end);
    }

    const char* copyTag(const char* p, const char* end) {
        // The quote that is open, or 0. A > within quotes doesn't end the tag, and a value in
        // double quotes may hold single ones.
        char quote = 0;
        while (p != end) {
            if (quote && *p == '&') {
                p = copyReference(p, end, true);
                continue;
            }
            const char c = *p++;
            m_out.appendChar(c);
            if (!quote && c == '>') break;
            if (c == quote) {
                quote = 0;
            } else if (!quote && (c == '"' || c == '\'')) {
                quote = c;
            }
        }
        return p;
    }

    const char* copyReference(const char* p, const char* end, bool isQuoted) {
        XmlExpander::Result reference;
        // When it can't be resolved, only the & is copied here, and the caller goes on right
        // behind it.
        if (!m_expander.read(p, end, reference)) reference = {p + 1, 0, nullptr};
        // In a buffer of its own, as markup may turn up after some of the text: that part is then
        // dropped and the reference copied instead.
        StringBuffer text;
        if (!reference.entity || !appendText(*reference.entity, isQuoted, text)) {
            XmlSlice(p, reference.end).appendTo(m_out);
        } else {
            m_out.append(text);
        }
        return reference.end;
    }

    // False when that isn't all text.
    bool appendText(_zvXmlDtd::Entity& entity, bool isQuoted, StringBuffer& out) {
        // Marked as open while its text is read, so that read() refuses a reference back to it.
        m_expander.enterEntity(entity);
        const XmlSlice text(entity.m_text.getString());
        const char* p = text.begin;
        while (p && p != text.end && *p != '<') p = appendCharacter(p, text.end, isQuoted, out);
        m_expander.leaveEntity();
        return p == text.end;
    }

    const char* appendCharacter(const char* p, const char* end, bool isQuoted, StringBuffer& out) {
        XmlExpander::Result reference;
        if (*p == '&') {
            if (!m_expander.read(p, end, reference)) return nullptr;
            if (reference.entity) return appendText(*reference.entity, isQuoted, out) ? reference.end : nullptr;
            // A reference to a character stays as it is: a plain < in its place would begin a tag.
            XmlSlice(p, reference.end).appendTo(out);
            return reference.end;
        }
        if (isQuoted && isXmlSpace(*p)) {
            out.appendChar(' ');
        } else if (*p == '\r') {
            // As a plain character it would be read back as a line feed.
            out.append("&#xD;");
        } else if (isQuoted && (*p == '"' || *p == '\'')) {
            // A plain quote could end the value that the text is put into.
            out.append(*p == '"' ? "&quot;" : "&apos;");
        } else {
            out.appendChar(*p);
        }
        return p + 1;
    }

    LogNull m_log;
    XmlExpander m_expander;
    StringBuffer& m_out;
};

}  // namespace

bool xmlResolveEntities(_zvXmlDtd& dtd, size_t documentSize, const XmlSlice& text, StringBuffer& out) {
    return Resolver(dtd, documentSize, out).run(text);
}
