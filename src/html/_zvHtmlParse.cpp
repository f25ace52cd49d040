/*
 * Builds a tree of elements, texts, comments and doctypes from HTML. parse first makes the input
 * UTF-8 and fit for XML, then a Run goes through it from front to back. Each round takes raw
 * script or style content, one piece of markup and the text behind it, and m_at moves on past what
 * was read. The nesting says which element is the parent of the next node, and the settings say
 * which tags and comments leave no node. With a reader, a stream is advanced now and then while
 * the tree grows. When memory is short the unfinished tree is destroyed and the result is null.
 */
#include "html/_zvHtmlParse.h"

#include <algorithm>
#include <optional>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogContextExitor.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/ConvertText.h"
#include "core/text/CodePages.h"
#include "html/HtmlCharacters.h"
#include "html/HtmlNesting.h"
#include "xml/tree/TreeNode.h"
#include "xml/XmlText.h"

// ---- Settings ----

void _zvHtmlParse::setDropped(const char* name, bool drop) {
    StringBuffer plain(name);
    // Blanks and case in the name don't count, so " BR" means br.
    plain.removeCharOccurances(' ');
    plain.toLowerCase();
    const HtmlTagType type = htmlTagTypeOf(plain.getString());
    // Comments have a flag of their own outside m_isDropped. A request for kHtml or kCustom
    // changes nothing.
    if (plain.equals("comment"))
        m_dropsComments = drop;
    else if (type != HtmlTagType::kHtml && type != HtmlTagType::kCustom)
        m_isDropped[static_cast<int>(type)] = drop;
}

// Overwrites what setDropped chose for these types before; a later setDropped can change a single
// one again.
void _zvHtmlParse::setFormattingDropped(bool drop) {
    for (int type = 0; type < kNumHtmlTagTypes; ++type)
        if (isTextFormatting(static_cast<HtmlTagType>(type))) m_isDropped[type] = drop;
}

// ---- One parse. Results are false when memory is short ----

class _zvHtmlParse::Run {
  public:
    Run(const _zvHtmlParse& settings, const char* html, TreeNode& root);
    bool parse(TreeStream* stream);

  private:
    bool readRawContent();
    bool readMarkup();
    bool readDeclaration();
    bool readTag();
    bool addAttributes(HtmlTag& tag, TreeNode& element);
    bool readText();
    const char* findTextEnd();
    bool addText(const char* end, bool isBehindBlanks);
    bool stop();

    // Neither the settings nor the text behind m_at is copied, so both must outlive the run.
    const _zvHtmlParse& m_settings;
    const char* m_at;
    HtmlNesting m_nesting;
    // Text and attribute values are decoded by different rules, which the constructor sets. Only
    // the ampersand setting is shared.
    HtmlReferences m_textReferences, m_valueReferences;
    bool m_keepsBlanks = false;    // behind the last tag
    bool m_partsWords = false;     // a tag that begins a line was dropped since the last text
    bool m_hasCommentEnds = true;  // or else a text full of "<!--" would be searched again and again
    bool m_hasPlainEnds = true;    // the same of "<title>"
    // Used again from tag to tag. addAttributes overwrites m_name, so readTag must be done with
    // the tag's name before it calls it.
    StringBuffer m_name, m_text, m_value;
};

_zvHtmlParse::Run::Run(const _zvHtmlParse& settings, const char* html, TreeNode& root)
    : m_settings(settings), m_at(html), m_nesting(root) {
    const int nbsp = settings.m_nbsp;
    // C2 A0 is the no-break space U+00A0 in UTF-8.
    m_textReferences.nbsp = nbsp == kSpace ? " " : nbsp == kNoBreakSpace ? "\xC2\xA0" : nbsp == kRemoved ? "" : nullptr;
    m_valueReferences.set = HtmlReferences::kOfAttribute;
    m_textReferences.ampersand = m_valueReferences.ampersand = settings.m_ampersand;
}

bool _zvHtmlParse::Run::parse(TreeStream* stream) {
    // With a script's tag dropped, its text becomes that of an earlier element.
    if (m_settings.isDropped(HtmlTagType::kScript) || m_settings.isDropped(HtmlTagType::kStyle)) stream = nullptr;
    const char* const first = HtmlTag::findMarkup(m_at);
    static constexpr char kMark[] = "\xEF\xBB\xBF";
    // The byte order mark must not become the first text of the page.
    if (strncmp(m_at, kMark, strlen(kMark)) == 0) m_at += strlen(kMark);
    // Blanks before the first markup are passed over. A page without markup gets its text node in
    // any case, even when it is blank or empty.
    if (!*first || !std::all_of(m_at, first, isXmlSpace)) {
        if (!addText(first, false)) return false;
    }
    constexpr size_t kPieces = 256;
    size_t piecesLeft = kPieces;
    for (m_at = first; *m_at;) {
        m_nesting.limitDepth();
        // The stream has its turn in round 256. Its answer says how many rounds to wait for the
        // next turn, but fewer than 256 are raised to that.
        if (stream && --piecesLeft == 0) piecesLeft = std::max(kPieces, stream->advance(m_nesting.current()));
        // Raw content may reach the end of the text, so m_at is tested again before markup is
        // read.
        if (!readRawContent() || (*m_at && !readMarkup()) || !readText()) return false;
    }
    return true;
}

// Gives up the rest of the text, for markup that has no end. On the final zero the loop in parse
// ends, and the tree built so far is a valid result, hence true.
bool _zvHtmlParse::Run::stop() {
    m_at += strlen(m_at);
    return true;
}

// ---- Markup ----

bool _zvHtmlParse::Run::readMarkup() { return m_at[1] == '!' ? readDeclaration() : readTag(); }

bool _zvHtmlParse::Run::readDeclaration() {
    static constexpr char kDoctype[] = "<!DOCTYPE", kComment[] = "<!--", kCommentEnd[] = "-->";
    const bool isDoctype = zvStrNICmp(m_at, kDoctype, strlen(kDoctype)) == 0;
    const bool isComment = strncmp(m_at, kComment, strlen(kComment)) == 0;
    const char* close = nullptr;
    if (isComment && m_hasCommentEnds) {
        close = strstr(m_at + 2, kCommentEnd);  // "<!-->" is a whole comment
        m_hasCommentEnds = close != nullptr;
    }
    // Without its proper end a comment lasts only to the next closing bracket, like other
    // declarations.
    close = strchr(close ? close : m_at, '>');
    if (!close) return stop();

    const char* begin = m_at;
    const char* end = m_at = close + 1;
    if (isDoctype) {
        // Only the upper-case opening is cut off. A doctype in another case keeps its opening as
        // part of the content.
        if (strncmp(begin, kDoctype, strlen(kDoctype)) == 0) begin += strlen(kDoctype);
        end = close;
    } else {
        // m_at is behind the declaration by now, so a dropped comment is simply passed.
        if (m_settings.m_dropsComments) return true;
        begin += isComment ? strlen(kComment) : 2;
        if (close[-1] == '-' && close[-2] == '-') end = close - 2;
    }
    m_text.weakClear();
    // In the shortest comment, five characters long, begin is 4 and end is 2. Without the
    // comparison the length would be negative.
    if (end > begin && !m_text.appendN(begin, static_cast<unsigned int>(end - begin))) return false;
    m_text.trim2();
    TreeNode* const node = TreeNode::createNode(&m_nesting.current(), isDoctype ? "doctype" : "comment");
    return node && node->setCdata(m_text.containsAnyOf("\n&")) &&
           node->setTnContentN(m_text.getString(), m_text.getSize());
}

bool _zvHtmlParse::Run::readTag() {
    HtmlTag tag;
    if (!tag.read(m_at)) return stop();
    m_at = tag.end();
    // An instruction such as <?xml … ?> makes no element.
    const HtmlTag::Piece name = tag.name();
    const bool isInstruction = *name.begin == '?' || *name.begin == '!';
    // An instruction is given a name of size 0, and the test of m_name below then creates no
    // element.
    if (!makeXmlName(name.begin, isInstruction ? 0 : name.size(), m_name)) return false;

    const HtmlTagType type = htmlTagTypeOf(m_name.getString());
    // Set before the return for dropped tags, so that readText keeps the blanks behind a dropped
    // inline tag as well.
    m_keepsBlanks = isInline(type) || isPartOfText(m_name.getString());
    const bool isDropped = m_settings.isDropped(type);
    // Without this the words around a dropped line break would run together. With it "one", br,
    // "two" becomes "one two", as addText puts a space in between.
    m_partsWords = m_partsWords || (isDropped && (type == HtmlTagType::kBr || type == HtmlTagType::kCenter));
    // The nesting learns of dropped tags and end tags too, so this has to stand before the return.
    if (!m_nesting.meet(type, m_name.getString(), tag.kind(), isDropped)) return false;
    if (isDropped || tag.kind() == HtmlTag::kEnd) return true;

    TreeNode* element = nullptr;
    if (m_name.getSize() > 0) {
        element = TreeNode::createNode(&m_nesting.current(), m_name.getString());
        if (!element || !addAttributes(tag, *element)) return false;
    }
    // Only an opening tag becomes the parent of what follows. It is entered last, when its element
    // has its attributes.
    if (tag.kind() == HtmlTag::kOpening) m_nesting.enter(type, element);
    return true;
}

// Of two with the same name the first counts.
bool _zvHtmlParse::Run::addAttributes(HtmlTag& tag, TreeNode& element) {
    constexpr int kMostAttributes = 101;
    HtmlTag::Piece name, value;
    // Each attribute read counts, also one that is skipped for its name, so from the 102nd on they
    // are ignored.
    for (int count = 0; count < kMostAttributes && tag.nextAttribute(name, value); ++count) {
        if (!makeXmlName(name.begin, name.size(), m_name)) return false;
        if (m_name.getSize() == 0 || (count > 0 && element.hasAttribute(m_name.getString()))) continue;
        m_text.weakClear();
        if (!m_text.appendN(value.begin, static_cast<unsigned int>(value.size()))) return false;
        const StringBuffer* plain = &m_text;
        // A value with none of these four characters is stored as it was read. In others a, CR,
        // LF, b becomes "a b".
        if (m_text.containsAnyOf("\r\n\\&")) {
            m_text.removeCharOccurances('\r');
            m_text.replaceCharAnsi('\n', ' ');
            // Has to come before decoding. Otherwise a backslash followed by a reference to a
            // quote would turn into an escaped quote and lose its backslash.
            m_text.replaceAllWithUchar("\\\"", '"');
            m_value.weakClear();
            if (!m_valueReferences.decode(m_text.getString(), m_text.getSize(), m_value)) return false;
            plain = &m_value;
        }
        if (!element.addAttributeSb(m_name, plain->getString(), plain->getSize())) return false;
    }
    return true;
}

// ---- Text ----

const char* _zvHtmlParse::Run::findTextEnd() {
    // In a script or style only its own end tag ends the text, so a comparison such as a<b doesn't
    // cut it.
    const char* const rawEnd = m_nesting.isInScript() ? "</script" : m_nesting.isInStyle() ? "</style" : nullptr;
    const char* const endTag = rawEnd ? rawEnd : m_hasPlainEnds ? m_nesting.endOfPlainText() : nullptr;
    if (!endTag) return HtmlTag::findMarkup(m_at);
    const char* p = m_at;
    const size_t n = strlen(endTag);
    while (*(p += strcspn(p, "<")) && (zvStrNICmp(p, endTag, n) != 0 || !strchr(" \t\r\n\f/>", p[n]))) ++p;
    // At the end of the text *p is zero. A script or style that nobody closes then takes all the
    // rest, while for other elements the text ends at the next markup after all.
    if (*p || rawEnd) return p;
    m_hasPlainEnds = false;  // what nobody closes holds the page
    return HtmlTag::findMarkup(m_at);
}

// A script or style that begins with "<" becomes its element's own content, any other one a "text" child. That is where
// programs look for them.
bool _zvHtmlParse::Run::readRawContent() {
    if (!m_nesting.isInScript() && !m_nesting.isInStyle()) return true;
    const char* const begin = m_at;
    m_at = findTextEnd();
    // m_at stands on the end tag already, which is left to readMarkup.
    if (m_at == begin) return true;
    TreeNode& element = m_nesting.current();
    return element.setCdata(true) && (!element.hasContent() || element.appendTnContent(" ")) &&
           element.appendTnContentN(begin, static_cast<unsigned int>(m_at - begin));
}

bool _zvHtmlParse::Run::readText() {
    const char* const start = m_at;
    if (!m_keepsBlanks && !m_nesting.isInPre())
        while (isXmlSpace(*m_at)) ++m_at;
    // Raw content that begins with this character is left to readRawContent in the next round.
    if (*m_at == '<' && (m_nesting.isInScript() || m_nesting.isInStyle())) return true;
    const char* const end = findTextEnd();
    // If blanks were passed over, addText learns of it and puts one space in their place when it
    // joins two texts.
    return end == m_at || addText(end, m_at != start);
}

// It joins a text that stands right before it, as where a tag was dropped.
bool _zvHtmlParse::Run::addText(const char* end, bool isBehindBlanks) {
    const char* const text = m_at;
    const auto size = static_cast<unsigned int>(end - text);
    m_at = end;
    // Has to come before current() is asked, because leaving the head can change the parent of the
    // text.
    if (!std::all_of(text, end, isXmlSpace)) m_nesting.leaveHead();
    TreeNode* node = m_nesting.current().getLastChild();
    const bool isApart = isBehindBlanks || m_partsWords;
    m_partsWords = false;
    // A tag that is itself named text makes an element that looks the same, so one with children
    // isn't joined.
    if (node && node->tagEquals("text") && !node->getFirstChild()) {
        if (isApart && !node->appendTnContent(" ")) return false;
    } else {
        node = TreeNode::createNode(&m_nesting.current(), "text");
        if (!node || !node->setCdata(m_nesting.isInScript() || m_nesting.isInStyle() || m_nesting.isInPre()))
            return false;
    }
    const bool isRaw =
        m_nesting.isInScript() || m_nesting.isInStyle() || (m_nesting.isInPre() && !m_settings.m_decodesPre);
    // The search is limited by size, because text isn't terminated at its end. Without an
    // ampersand there is nothing to decode, and the text is appended without a detour through
    // m_text.
    if (isRaw || !memchr(text, '&', size)) return node->appendTnContentN(text, size);
    m_text.weakClear();
    return m_textReferences.decode(text, size, m_text) && node->appendTnContentN(m_text.getString(), m_text.getSize());
}

TreeNode* _zvHtmlParse::parse(const char* html, int codePage, TreeStream::Reader* reader, LogBase& log) const {
    LogContextExitor context(log, "parseHtml");
    if (!html) html = "";
    unsigned int size = zvStrLen(html);
    // html may point into either of these from here on, so both must live until the run is over.
    StringBuffer converted, cleaned;
    if (codePage != kUtf8) {
        DataBuffer utf8;
        convertWebText(codePage, html, size, utf8, log);
        if (utf8.isIncomplete() || !converted.takeFromDb(utf8)) return nullptr;
        html = converted.getString();
        size = converted.getSize();
    }
    if (!isXmlText(html, size)) {
        if (!appendAsXmlText(html, size, cleaned)) return nullptr;
        html = cleaned.getString();
    }
    TreeNode* const root = TreeNode::createRoot("root");
    if (!root) return nullptr;
    std::optional<TreeStream> stream;
    // The stream refers to the root, and only exists when there is a reader.
    if (reader) stream.emplace(*root, *reader);
    if (Run(*this, html, *root).parse(stream ? &*stream : nullptr)) {
        if (stream) stream->finish();
        return root;
    }
    root->getInfo()->destroy();
    return nullptr;
}

// The tree stays in here, held by owner, and the caller only learns whether the parse came
// through. What the reader wants to keep it must take during the call.
bool _zvHtmlParse::streamHtml(const char* html, int codePage, TreeStream::Reader& reader, LogBase& log) const {
    TreeNode* const root = parse(html, codePage, &reader, log);
    const TreeOwner owner(root);
    return root != nullptr;
}
