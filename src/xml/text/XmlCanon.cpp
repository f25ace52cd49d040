/*
 * Turns XML text into its canonical form in one pass, reading text and markup by turns and handing
 * start tags to the `XmlCanonWriter`. Elements that aren't selected are parsed and opened all the
 * same, so that the declarations around a selected one are known when it begins; `m_emitting`
 * keeps them out of the output. The text of an entity becomes the current source while the outer
 * ones wait on a stack. The writer's depth tells when a selected element, or an entity's share of
 * the elements, is complete.
 */
#include "xml/text/XmlCanon.h"

#include <cstdlib>

#include "core/log/LogContextExitor.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/chars/Utf8Char.h"
#include "xml/GrowArray.h"
#include "xml/text/XmlCanonWriter.h"
#include "xml/text/XmlMarkup.h"

namespace {

// What a decoded character becomes in text; null: itself.
constexpr const char* escapeInText(uint32_t c) {
    return c == '&' ? "&amp;" : c == '<' ? "&lt;" : c == '>' ? "&gt;" : c == '\r' ? "&#xD;" : nullptr;
}

// Made from `escapeInText`, so the loops that skip plain text stop at just the bytes that it
// replaces. Bytes from 0x80 on aren't among them, so UTF-8 sequences pass as they are.
struct SpecialBytes {
    bool is[256] = {};
    constexpr SpecialBytes() {
        for (uint32_t c = 0; c < 256; ++c) is[c] = escapeInText(c) != nullptr;
    }
    bool operator[](char c) const { return is[static_cast<unsigned char>(c)]; }
};
constexpr SpecialBytes kIsSpecial;

// One run of xmlCanonicalize. Results are false after an error, which is in the log.
class Canonicalizer {
  public:
    Canonicalizer(XmlCanon& settings, const StringBuffer& xml, const char* fragmentId, unsigned int fragmentOffset,
                  StringBuffer& out, LogBase& log);
    ~Canonicalizer() { free(m_outerSources); }

    bool run();

  private:
    // A text that is being read: the document, or what stands for an entity in it.
    struct Source {
        const char* p;
        const char* end;
        size_t depth;  // of open elements at its beginning
    };

    bool failed(const char* reason) { return failWith(m_log, reason); }

    bool readDocument();
    bool readElement();
    bool readContent();
    bool readText();
    bool readReference();
    bool readCdata();
    bool readCarriageReturn(const char*& p);
    bool readMisc(bool isOutside);
    bool readStartTag();
    bool readEndTag();
    void closeElement();
    bool endSource();
    bool skipLeftOut();
    void drain();

    bool isSelected(const char* tag);
    bool hasAttribute(const char* name, const XmlSlice& value) const;
    // Nothing more can be selected.
    bool isDone() const { return m_numFinished > 0 && (m_byOffset || m_settings.m_authenticateMode); }

    void put(const XmlSlice& text) {
        if (m_emitting) m_writer.put(text);
    }
    // `m_out` may hold text from before this run, so its size is compared with that at the
    // beginning and not with 0.
    void separate() {
        if (m_out.getSize() > m_sizeBefore) m_writer.put("\n");
    }

    XmlCanon& m_settings;
    const XmlSlice m_id;
    const unsigned int m_offset;
    StringBuffer& m_out;
    const unsigned int m_sizeBefore;
    LogBase& m_log;
    _zvXmlDtd m_dtd;
    XmlExpander m_expander;
    XmlCanonWriter m_writer;

    // Stands before `m_source`, whose initialiser reads it. Offsets from the caller count from
    // here, before any byte order mark is skipped.
    const char* const m_begin;
    Source m_source;
    Source* m_outerSources = nullptr;  // those that go on when this one ends, the innermost last
    size_t m_numOuter = 0;
    size_t m_outerCapacity = 0;

    _zvXmlTag m_tag;
    // Also the index of the next extent in `m_leftOut`.
    size_t m_numSkipped = 0;
    // When this and `m_isWhole` are both false, attributes select. An id of nothing but white
    // space counts as none.
    const bool m_byOffset;
    const bool m_isWhole;
    bool m_emitting = false;
    size_t m_depthAround = 0;  // of the elements around the one that is being written
    int m_numFinished = 0;     // elements that were selected, or all of the document
};

Canonicalizer::Canonicalizer(XmlCanon& settings, const StringBuffer& xml, const char* fragmentId,
                             unsigned int fragmentOffset, StringBuffer& out, LogBase& log)
    : m_settings(settings),
      m_id(fragmentId ? fragmentId : ""),
      m_offset(fragmentOffset),
      m_out(out),
      m_sizeBefore(out.getSize()),
      m_log(log),
      m_expander(m_dtd, log, xml.getSize()),
      m_writer(settings, m_dtd, m_expander, xml.getSize(), out, log),
      m_begin(xml.getString()),
      m_source{m_begin, m_begin + strlen(m_begin), 0},
      m_byOffset(m_id.trimmed().empty() && fragmentOffset > 0),
      m_isWhole(m_id.trimmed().empty() && fragmentOffset == 0) {}

bool Canonicalizer::run() {
    m_source.p = xmlSkipBom(m_source.p, m_source.end);
    bool ok = readDocument();
    // What comes behind the selected element doesn't matter.
    if (!ok && (m_isWhole || m_emitting || m_numFinished == 0)) return false;
    // Writing reports no lack of memory at the single calls, so it is asked for once, before the
    // output counts as a result.
    if (!m_writer.isComplete()) return failed("Out of memory.");
    if (m_out.getSize() > m_sizeBefore) return true;
    if (m_isWhole) {
        m_log.LogInfo("Output was empty.");
        return true;
    }
    // With an index above 0, finding nothing is an answer and no error, so it isn't logged: a
    // caller can count up until it gets false.
    bool isExpected = m_settings.m_authenticateMode && m_settings.m_authenticateIndex > 0;
    if (isExpected) return false;
    if (m_byOffset) return failed("No element at or after the offset.");
    m_log.LogError("Fragment Id was not found.");
    m_log.LogData("failedPath", m_id.begin);
    return false;
}

// ---- Outside the elements ----

bool Canonicalizer::readDocument() {
    // Text between the top-level nodes is skipped. By id the search goes on after a match, since
    // several elements may have it; by offset or in authenticate mode it ends with the first.
    while (!isDone()) {
        m_source.p = xmlFind(m_source.p, m_source.end, '<');
        if (m_source.p == m_source.end) return true;
        // Has to be asked before "<!", which would send the DTD to `readMisc`, and its entities
        // and default attributes would be unknown.
        if (xmlIsAt(m_source.p, m_source.end, "<!DOCTYPE")) {
            m_source.p = m_dtd.loadDtd(m_source.p, m_source.end, m_log);
            if (!m_source.p) return false;
            continue;
        }
        bool isMisc = xmlIsAt(m_source.p, m_source.end, "<?") || xmlIsAt(m_source.p, m_source.end, "<!");
        if (!(isMisc ? readMisc(true) : readElement())) return false;
    }
    return true;
}

// Leaves one blank between target and data, and none without data: "<?a   b?>" becomes "<?a b?>",
// and "<?a ?>" becomes "<?a?>".
static void appendInstruction(const XmlSlice& instruction, StringBuffer& out) {
    StringBuffer text;
    xmlAppendLines(instruction, text);
    const char* target = text.getString() + strlen("<?");
    const char* data = target + strcspn(target, " \t\n?");
    out.append("<?");
    out.appendN(target, static_cast<unsigned int>(data - target));
    data += strspn(data, " \t\n");
    if (strcmp(data, "?>") != 0) out.appendChar(' ');
    out.append(data);
}

// A comment or an instruction.
bool Canonicalizer::readMisc(bool isOutside) {
    const char* end = xmlSkipMisc(m_source.p, m_source.end, m_log);
    if (!end) return false;
    const XmlSlice text{m_source.p, end};
    // Moves on before anything is decided, so that what isn't wanted is skipped as well.
    m_source.p = end;
    bool isComment = text.begin[1] == '!';
    bool isDeclaration = xmlIsDeclaration(text.begin, text.end);
    // Documents put whole into others leave their declaration there, and the line end behind it.
    while (isDeclaration && m_source.p != m_source.end && isXmlSpace(*m_source.p)) ++m_source.p;

    bool isWanted = isOutside ? m_isWhole : m_emitting;
    if (isDeclaration || (isComment && !m_settings.m_withComments)) isWanted = false;
    if (!isComment && isOutside && !m_settings.m_emitPis) isWanted = false;
    if (!isWanted) return true;
    if (isOutside) separate();
    StringBuffer written;
    if (!isComment) {
        appendInstruction(text, written);
    } else if (m_settings.m_formerForm) {
        text.appendTo(written);
    } else {
        xmlAppendLines(text, written);
    }
    m_writer.put(XmlSlice(written.getString()));
    return true;
}

// ---- Elements ----

bool Canonicalizer::readElement() {
    LogContextExitor context(m_log, "canonicalizeDocTree");
    if (m_isWhole) separate();
    // A whole document is written from its first tag on, with a depth of 0 around it, so
    // `closeElement` counts it as finished like a selected element.
    m_emitting = m_isWhole;
    m_depthAround = 0;
    bool ok = readStartTag();
    while (ok && m_writer.depth() > 0 && !isDone()) {
        ok = readContent();
        if (m_settings.m_drain) drain();
    }
    return ok;
}

// The last byte stays, as a sign that something was written.
void Canonicalizer::drain() {
    constexpr unsigned int kPieceSize = 32768;
    const unsigned int size = m_out.getSize() - m_sizeBefore;
    // With 40000 bytes of output, 39999 go to the drain and one stays. `separate` and the look at
    // the last character in `readCarriageReturn` rely on that one, too.
    if (size < kPieceSize || !m_writer.isComplete()) return;
    m_settings.m_drain->take(m_out.getString() + m_sizeBefore, size - 1);
    m_out.removeChunk(m_sizeBefore, size - 1);
}

bool Canonicalizer::skipLeftOut() {
    // The extents are in order, so comparing with the next one is enough; but one whose beginning
    // isn't met as a start tag holds up all behind it. Within an entity the positions don't refer
    // to the document, so nothing is skipped there.
    if (m_numSkipped == m_settings.m_numLeftOut || m_numOuter > 0) return false;
    const XmlCanon::Extent& next = m_settings.m_leftOut[m_numSkipped];
    if (m_source.p != m_begin + next.begin) return false;
    m_source.p = m_begin + next.end;
    ++m_numSkipped;
    return true;
}

// Text, and the markup behind it.
bool Canonicalizer::readContent() {
    // `readText` stops at the end of the source or at a "<" that begins no CDATA section, so one
    // of the cases below applies. Left-out elements are skipped before the writer opens them, and
    // its depth stays right.
    if (!readText()) return failed("Error emitting text node.");
    if (m_source.p == m_source.end) return endSource();
    if (xmlIsAt(m_source.p, m_source.end, "</")) return readEndTag();
    if (xmlIsAt(m_source.p, m_source.end, "<?") || xmlIsAt(m_source.p, m_source.end, "<!")) return readMisc(false);
    return skipLeftOut() || readStartTag();
}

// An entity ends in the element in which it began.
bool Canonicalizer::endSource() {
    if (m_numOuter == 0) return failed("The text ends inside an element.");
    // What began in the entity must be closed by now. `readEndTag` guards the other direction,
    // where an entity would close an element that was open before it.
    if (m_source.depth != m_writer.depth()) return failed("An element begins in an entity and ends elsewhere.");
    m_source = m_outerSources[--m_numOuter];
    m_expander.leaveEntity();
    return true;
}

bool Canonicalizer::readStartTag() {
    const char* begin = m_source.p;
    m_source.p = m_tag.captureElementTag(begin, m_source.end, m_log);
    if (!m_source.p) {
        return failed(m_writer.depth() ? "Failed to capture inner element node.."
                                       : "Failed to capture initial doc node..");
    }
    // Asked before `openElement` adds the default attributes of the DTD, so only attributes that
    // stand in the tag select. While an element is being written nothing is asked, so those inside
    // it don't raise the count of authenticate mode.
    bool begins = !m_emitting && isSelected(begin);
    if (!m_writer.openElement(m_tag)) return false;
    if (begins) {
        m_emitting = true;
        // The new element is open already and counts in the depth, hence the 1. `beginHere` must
        // run before `startTag`, because it may add attributes from the elements around; a
        // document element has none around it.
        m_depthAround = m_writer.depth() - 1;
        if (m_depthAround > 0 && !m_writer.beginHere(m_tag)) return false;
    }
    if (m_emitting && !m_writer.startTag(m_tag)) return false;
    if (!m_tag.m_isEmpty) return true;
    // An empty element is written as a pair of tags. It is closed after that, since `closeElement`
    // may end the output.
    put("</");
    put(m_tag.m_name);
    put(">");
    closeElement();
    return true;
}

bool Canonicalizer::readEndTag() {
    const char* last = xmlFind(m_source.p, m_source.end, '>');
    if (last == m_source.end) return failed("Unterminated end tag.");
    if (m_numOuter > 0 && m_writer.depth() == m_source.depth) {
        return failed("An element begins in an entity and ends elsewhere.");
    }
    const XmlSlice tag{m_source.p, last};
    // Without the former form "</a >" becomes "</a>".
    put(m_settings.m_formerForm ? tag : tag.trimmed());
    put(">");
    m_source.p = last + 1;
    closeElement();
    return true;
}

void Canonicalizer::closeElement() {
    m_writer.closeElement();
    // An element selected at depth 3 has 2 around it, so the return to 2 ends it, while the ends
    // of those inside it don't.
    if (!m_emitting || m_writer.depth() != m_depthAround) return;
    m_emitting = false;
    ++m_numFinished;
}

// ---- Selection ----

bool Canonicalizer::isSelected(const char* tag) {
    // Pointers into the text of an entity can't be compared with the beginning of the document.
    if (m_byOffset) return m_numOuter == 0 && tag - m_begin >= static_cast<ptrdiff_t>(m_offset);
    if (!m_settings.m_authenticateMode) return hasAttribute("id", m_id) || hasAttribute("AssertionID", m_id);
    if (!hasAttribute("authenticate", "true")) return false;
    // The index counts from 0: with index 2 the first two matches raise the count to 2, and the
    // third is selected.
    if (m_settings.m_authenticateIndex <= m_settings.m_authenticateCount) return true;
    ++m_settings.m_authenticateCount;
    return false;
}

// The name in any case, with any prefix; the value as it is written.
bool Canonicalizer::hasAttribute(const char* name, const XmlSlice& value) const {
    size_t size = strlen(name);
    for (const _zvXmlTag::Attribute& attribute : m_tag.m_attributes) {
        XmlSlice local = attribute.name.localName();
        if (local.size() == size && zvStrNICmp(local.begin, name, size) == 0 && attribute.value.equals(value))
            return true;
    }
    return false;
}

// ---- Text ----

// Up to the next markup or the end of the source.
bool Canonicalizer::readText() {
    // A reference to the member, not a copy: when `readReference` puts an entity in place of
    // `m_source`, this loop goes on in the entity's text with its end.
    const char*& p = m_source.p;
    while (p != m_source.end) {
        const char* plain = p;
        while (p != m_source.end && !kIsSpecial[*p]) ++p;
        put({plain, p});
        if (p == m_source.end) break;
        if (*p == '&') {
            if (!readReference()) return false;
        } else if (*p == '\r') {
            if (!readCarriageReturn(p)) return false;
        } else if (*p == '>') {
            put("&gt;");
            ++p;
        } else if (xmlIsAt(p, m_source.end, "<![CDATA[")) {
            if (!readCdata()) return false;
        } else {
            break;
        }
    }
    return true;
}

// It ends a line, with or without a line feed behind it. In the text of an entity a reference stood for it.
bool Canonicalizer::readCarriageReturn(const char*& p) {
    ++p;
    if (m_numOuter > 0) {
        put("&#xD;");
    } else if (!m_settings.m_formerForm) {
        // A line feed behind it is written later as plain text, so "a\r\nb" and "a\rb" both give
        // "a", one line feed and "b".
        if (*p != '\n') put("\n");
    } else if (m_emitting) {
        // Here it vanishes, but it mustn't cut a signed word in two.
        while (*p == '\r') ++p;
        const char before = m_out.lastChar();
        // Comments, instructions and CDATA sections don't count as tags, since the word may go on
        // behind them. So "ab\rcd" fails, while "ab \rcd" passes.
        const bool isBesideTag = before == '>' || (*p == '<' && p[1] != '!' && p[1] != '?');
        return isBesideTag || isXmlSpace(before) || isXmlSpace(*p) || failed("A carriage return stands in a word.");
    }
    return true;
}

// The content is written as escaped text without the section's marks, and references in it aren't
// read: "&lt;" there becomes "&amp;lt;". Without an end mark it reaches to the end of the source.
bool Canonicalizer::readCdata() {
    const char* p = m_source.p + strlen("<![CDATA[");
    const char* behind = xmlSkipPast(p, m_source.end, "]]>");
    const char* end = behind ? behind - strlen("]]>") : m_source.end;
    m_source.p = behind ? behind : end;
    while (p != end) {
        const char* plain = p;
        while (p != end && !kIsSpecial[*p]) ++p;
        put({plain, p});
        if (p == end) break;
        if (*p == '\r') {
            if (!readCarriageReturn(p)) return false;
        } else {
            put(escapeInText(static_cast<unsigned char>(*p++)));
        }
    }
    return true;
}

// The text of an entity is read in its place, since it may hold elements.
bool Canonicalizer::readReference() {
    XmlExpander::Result reference;
    if (!m_expander.read(m_source.p, m_source.end, reference)) return false;
    // Must be set before the source is put on the stack, or the outer text would go on at the same
    // reference again.
    m_source.p = reference.end;
    if (reference.entity) {
        if (!growArray(m_outerSources, m_numOuter, m_outerCapacity)) return failed("Out of memory.");
        m_outerSources[m_numOuter++] = m_source;
        const StringBuffer& text = reference.entity->m_text;
        // The depth is noted for `endSource` and `readEndTag`, which compare the elements that are
        // open with it.
        m_source = {text.getString(), text.getString() + text.getSize(), m_writer.depth()};
        m_expander.enterEntity(*reference.entity);
        return true;
    }
    // What a reference stands for is escaped again where needed: "&#60;" becomes "&lt;", and
    // "&#13;" becomes "&#xD;" and not a line end.
    const char* escaped = escapeInText(reference.character);
    if (escaped) {
        put(escaped);
    } else if (m_emitting) {
        m_writer.putCharacter(reference.character);
    }
    return true;
}

}  // namespace

bool XmlCanon::xmlCanonicalize(const StringBuffer& xml, const char* fragmentId, unsigned int fragmentOffset,
                               StringBuffer& out, LogBase& log) {
    // In the order of `Method`, which begins with 1. The method is a plain int, so its range is
    // checked before it serves as an index.
    static const char* const kNames[] = {"XML_CANON_C14N", "XML_CANON_EXCL_C14N", "XML_CANON_C14N11"};
    LogContextExitor context(log, "xmlCanonicalize");
    if (log.m_verboseLogging && m_method >= kInclusive && m_method <= kInclusive11) log.LogInfo(kNames[m_method - 1]);
    return Canonicalizer(*this, xml, fragmentId, fragmentOffset, out, log).run();
}
