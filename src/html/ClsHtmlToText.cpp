#include "html/ClsHtmlToText.h"

#include <algorithm>
#include <new>
#include <vector>

#include "core/base/MethodCall.h"
#include "core/platform/Psdk.h"
#include "core/text/CodePages.h"
#include "html/_zvHtmlHelp.h"
#include "html/_zvHtmlParse.h"
#include "html/HtmlCharacters.h"
#include "html/HtmlTag.h"
#include "html/HtmlTagType.h"
#include "html/TextLayout.h"
#include "xml/tree/TreeNode.h"
#include "xml/XmlText.h"

namespace {

// Stands for an "&" that has been decoded already, until the end. The parser drops such bytes from its input.
constexpr char kDecodedAmpersand = '\1';

// What an element means for the text.
enum Role { kText, kLink, kPhrase, kOther, kHidden, kBreak, kRule, kPre, kBlock, kQuote, kLines, kItem, kRow, kCell };
bool partsWords(Role role) { return role >= kOther; }

Role roleOf(const TreeNode& element) {
    static constexpr struct {
        const char* tag;
        Role role;
    } kRoles[] = {{"text", kText},    {"a", kLink},   {"p", kBlock},    {"div", kLines},   {"li", kItem},
                  {"td", kCell},      {"th", kCell},  {"tr", kRow},     {"br", kBreak},    {"ul", kLines},
                  {"ol", kLines},     {"dl", kBlock}, {"dt", kBlock},   {"dd", kBlock},    {"blockquote", kQuote},
                  {"pre", kPre},      {"hr", kRule},  {"html", kOther}, {"head", kHidden}, {"style", kHidden},
                  {"script", kHidden}};
    const char* const tag = element.getTag();
    for (const auto& known : kRoles)
        if (*known.tag == *tag && strcmp(known.tag, tag) == 0)
            return known.role == kText && element.getFirstChild() ? kOther : known.role;  // that of a picture
    if (*tag == 'h') return kBlock;  // headings, "header" among them
    return isPartOfText(tag) ? kPhrase : kOther;
}

class Renderer : public TreeStream::Reader {
  public:
    Renderer(int margin, bool showsLinks) : m_layout(margin), m_margin(margin), m_showsLinks(showsLinks) {}

    bool open(TreeNode& element) override;
    void close(const TreeNode& element) override;
    // Null when memory was short.
    StringBuffer* text() { return m_layout.isComplete() && !m_text.isIncomplete() ? &m_layout.text() : nullptr; }

  private:
    static constexpr unsigned int kIndentStep = 4, kMostIndent = 100;  // or deep lists fill the memory with blanks

    struct Level {
        Role role;
        unsigned int start;  // of its text
    };

    void write();
    void writeTarget(const TreeNode& link, unsigned int start);
    bool hasWritten(const char* target, unsigned int start);
    unsigned int indent() const { return std::min(m_indent, +kMostIndent); }

    TextLayout m_layout;
    const int m_margin;
    const bool m_showsLinks;
    std::vector<Level> m_levels;
    unsigned int m_indent = 0;
    int m_preDepth = 0;
    bool m_endsInWord = false;  // the last text had no white space at its end, and nothing that parts words came since
    StringBuffer m_text;
};

bool Renderer::open(TreeNode& element) {
    if (!text()) return false;
    const Role role = roleOf(element);
    if (role == kText) {
        m_text.weakClear();
        if (element.copyDecodeContent(m_text) && m_text.getSize() > 0) write();
    } else if (partsWords(role)) {
        m_endsInWord = false;
    }
    if (role == kBreak) m_layout.breakLine();
    if (role == kBreak || role == kHidden) return false;

    m_levels.push_back({role, m_layout.text().getSize()});
    if (role == kBlock || role == kQuote) m_layout.ensureBlankLine();
    if (role == kLines || role == kItem) m_layout.ensureLineEnd();
    if (role == kItem || role == kQuote) m_indent += kIndentStep;
    if (role == kPre && m_preDepth++ == 0) m_layout.beginPreformatted();
    return true;
}

void Renderer::close(const TreeNode& element) {
    const auto [role, start] = m_levels.back();
    m_levels.pop_back();
    if (role == kItem || role == kQuote) m_indent -= kIndentStep;
    if (role == kPre) --m_preDepth;
    if (role == kBlock || role == kQuote || role == kRow) m_layout.ensureBlankLine();
    if (role == kLines || role == kItem || role == kCell) m_layout.ensureLineEnd();
    if (role == kRule) m_layout.drawRule(indent());
    if (role == kLink && m_showsLinks) writeTarget(element, start);
    if (partsWords(role)) m_endsInWord = false;
}

// Elements part words, but for links and phrases: at their two ends only the document's own white space does.
void Renderer::write() {
    if (m_preDepth > 0) return m_layout.writePreformatted(m_text, indent());
    m_layout.writeRunning(m_text, indent(), m_endsInWord ? TextLayout::Join::kDirectly : TextLayout::Join::kAfterBlank);
    m_endsInWord = !isXmlSpace(m_text.lastChar());
}

// Whether the text from `start` on is the target itself.
bool Renderer::hasWritten(const char* target, unsigned int start) {
    const StringBuffer& out = m_layout.text();
    if (out.getSize() <= start) return false;
    const char* p = out.getString() + start;
    const auto plain = [](char c) { return c == kDecodedAmpersand ? '&' : c; };
    while (isXmlSpace(*p)) ++p;
    for (; *target && plain(*target) == plain(*p); ++p) ++target;
    while (!*target && isXmlSpace(*p)) ++p;
    return !*target && !*p;
}

void Renderer::writeTarget(const TreeNode& link, unsigned int start) {
    static constexpr char kMailto[] = "mailto:";
    const char* const target = link.attributeValue("href");
    if (!target) return;
    m_text.setString(target);
    m_text.trim2();
    if (m_text.beginsWith(kMailto)) m_text.removeChunk(0, strlen(kMailto));
    if (m_text.getSize() == 0 || hasWritten(m_text.getString(), start)) return;

    m_text.prepend("<");
    m_text.append(m_margin != 0 ? ">\r\n" : ">");
    if (m_margin != 0) m_layout.trimAndBreakLine();
    if (m_preDepth > 0)
        m_layout.writePreformatted(m_text, indent());
    else
        m_layout.writeRunning(m_text, indent(), TextLayout::Join::kAfterBlank, false);
    if (!link.getFirstChild() || !link.getLastChild()->tagEquals("text")) m_endsInWord = true;
}

bool render(const StringBuffer& html, Renderer& renderer, LogBase& log) {
    LogContextExitor outer(log, "xmlToText");
    LogContextExitor inner(log, "recursiveToText");
    _zvHtmlParse parser;
    parser.undropTagType("br");
    parser.undropTagType("center");
    parser.dropTagType("span");
    parser.dropTagType("comment");
    parser.put_Nbsp(_zvHtmlParse::kAsWritten);
    parser.m_ampersand = kDecodedAmpersand;
    parser.m_decodesPre = false;

    // The parser leaves out text in front of the first tag.
    const char* const first = html.getString() + strspn(html.getString(), " \t\r");
    StringBuffer whole(*first && !HtmlTag::beginsMarkup(first) ? "<html>" : "");
    if (!whole.append(html)) return false;
    _zvHtmlHelp::mendBareAnchors(whole);
    return parser.streamHtml(whole.getString(), kUtf8, renderer, log);
}

}  // namespace

ClsHtmlToText* ClsHtmlToText::createNewCls() { return new (std::nothrow) ClsHtmlToText; }

bool ClsHtmlToText::toText(const XString& html, XString& out, LogBase& log) const {
    const StringBuffer& utf8 = html.getUtf8Sb();
    if (log.m_verboseLogging) log.LogDataSize("inQP_utf8", utf8.getSize());
    const unsigned int start = Psdk::getTickCount();
    Renderer renderer(m_rightMargin, !m_suppressLinks);
    const bool isRead = (utf8.getSize() > 0 || html.isEmpty()) && render(utf8, renderer, log);
    const StringBuffer* const rendered = isRead ? renderer.text() : nullptr;
    log.LogElapsedMs("toTextTime", start);
    out.clear();

    HtmlReferences references;
    references.set = m_decodeHtmlEntities ? HtmlReferences::kAll : HtmlReferences::kXmlNames;
    StringBuffer text;
    if (!rendered || !references.decode(rendered->getString(), rendered->getSize(), text)) {
        return failWith(log, "HTML to text conversion failed.");
    }
    text.replaceCharAnsi(kDecodedAmpersand, '&');
    return out.takeFromUtf8Sb(text);
}

bool ClsHtmlToText::ToText(const XString& html, XString& out) {
    MethodCall call(*this, "ToText");
    m_log.LogDataBool("decodeHtmlEntities", m_decodeHtmlEntities);
    return call.ends(toText(html, out, m_log));
}

bool ClsHtmlToText::ReadFileToString(const XString& path, const XString& charset, XString& out) {
    MethodCall call(*this, "ReadFileToString");
    out.clear();
    return call.ends(out.readFile(path.getUtf8(), charset.getUtf8(), &m_log));
}

bool ClsHtmlToText::WriteStringToFile(const XString& text, const XString& path, const XString& charset) {
    MethodCall call(*this, "WriteStringToFile");
    return text.writeToFile(path, charset, &m_log);
}
