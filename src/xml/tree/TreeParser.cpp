/*
 * Builds a tree of nodes from XML text in one forward pass of a single cursor, m_p. parse()
 * alternates readText, which stops behind the next "<", with readMarkup, which handles what stands
 * there, until one answers false or m_failed is set. A start tag first collects its attributes and
 * first text, and only then does addElement lay the node, attributes, tag and content side by side
 * in the current chunk. Later text goes through addRun and readCdata to addContent, guided by
 * three flags on what lies before the cursor. The customParse functions at the end lead into all
 * this.
 */
#include "xml/tree/TreeParser.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/strings/chars/CStrings.h"
#include "xml/text/_zvXmlDtd.h"
#include "xml/text/XmlEntities.h"
#include "xml/text/XmlMarkup.h"
#include "xml/tree/TreeChunk.h"
#include "xml/XmlText.h"

using Item = TreeAttributes::Item;

static const char kCdataBegin[] = "<![CDATA[";
static const char kCdataEnd[] = "]]>";

// ---- Scanning ----

static const char* skipSpaces(const char* p, const char* end) {
    while (p != end && isXmlSpace(*p)) ++p;
    return p;
}

// These go through a variable of their own: a member would be written for each byte, as a text might overlap it.
static const char* skipName(const char* p, const char* end) {
    while (p != end && isXmlNameByte(*p)) ++p;
    return p;
}

__attribute__((always_inline)) static inline bool isNameEnd(const char* p, const char* end) {
    return p == end || *p == '>' || isXmlSpace(*p) || *p == '/';
}

// Where a "<" stands for itself. Stored cookies have tags that begin like a number; these end before the next "<".
static bool isLessThan(const char* p, const char* end) {
    // A "<" as the very last byte isn't text; readText ends the document there.
    if (end - p < 2) return false;
    const char first = p[1];
    if (!isXmlNameByte(first)) return first != '/' && first != '!' && first != '?';
    // In "<5 and <b>" the name "5" ends at a blank and the search meets "<" before ">", so the
    // first "<" is text. In "<5>" it meets ">", so that is a tag.
    if (!needsXmlNamePrefix(first)) return false;
    p = skipName(p + 1, end);
    if (!isNameEnd(p, end)) return true;
    while (p != end && *p != '<' && *p != '>') ++p;
    return p == end || *p == '<';
}

// strchr also finds the zero that ends the set, so a zero byte stops this as well.
static const char* findAny(const char* p, const char* end, const char* set) {
    while (p != end && !strchr(set, *p)) ++p;
    return p;
}

// The length is tested first, so the comparison can't run beyond the end.
static bool isAt(const char* p, const char* end, const char* text, size_t size) {
    return static_cast<size_t>(end - p) >= size && zvStrNICmp(p, text, size) == 0;
}

// ---- The document ----

TreeParser::TreeParser(const char* text, size_t size, const TreeNode::ParseOptions& options)
    : m_options(options), m_begin(text), m_end(text + strnlen(text, size)), m_p(text) {
    // Zeros that merely pad the end don't count: "<a/>" with two zeros behind it gives false, with
    // a zero and an "x" it gives true.
    m_endsAtZero = std::any_of(m_end, text + size, [](char c) { return c != 0; });
}

TreeParser::~TreeParser() { free(m_attributes); }

TreeNode* TreeParser::parse() {
    m_info = TreeInfo::create();
    if (!m_info) return nullptr;
    m_info->m_textSize = static_cast<unsigned int>(std::min<size_t>(m_end - m_p, UINT32_MAX / 2));
    // The order matters: readMarkup expects the cursor directly behind the "<" that readText
    // found.
    while (!m_failed && readText() && readMarkup()) {
    }
    m_info->m_isCutOff = isCutOff();
    const bool isRefused = m_options.refusesCutOff && (!m_info->m_root || m_info->m_isCutOff);
    // A lack of memory isn't a fault of the text, so nothing is told of it here.
    if (m_options.faults && !m_failed) tellFaults(isRefused);
    m_failed |= isRefused;
    // A text without any element still gives a document, whose root is called "empty", unless
    // refusesCutOff is set. addElement can fail too, so m_failed is tested again behind it.
    if (!m_info->m_root && !m_failed) addElement("empty", {});
    if (!m_failed) return m_info->m_root;
    m_info->destroy();
    return nullptr;
}

// An element that nobody closes takes the root's end tag for its own: such a text is whole all the same.
bool TreeParser::isCutOff() const {
    // Nothing is open when the root was closed or when there was none; parse() tests for the
    // latter itself.
    if (!m_open) return false;
    const char* end = m_end;
    while (end != m_begin && isXmlSpace(end[-1])) --end;
    // In "<a><b></a>" the end tag closes b and leaves a open, but the text ends in "</a>" and so
    // isn't cut off. White space behind that tag is passed over first.
    StringBuffer last;
    last.append3("</", m_info->m_root->m_tag, ">");
    const size_t size = last.getSize();
    return static_cast<size_t>(end - m_begin) < size || memcmp(end - size, last.getString(), size) != 0;
}

// Comments are dropped everywhere.
bool TreeParser::hasRest() const {
    const char* p = skipSpaces(m_p, m_end);
    // A comment without its end makes p null, which counts as no rest.
    while (p && xmlIsAt(p, m_end, "<!--")) {
        p = xmlSkipPast(p, m_end, "-->");
        if (p) p = skipSpaces(p, m_end);
    }
    return p && p != m_end;
}

// ---- What is told of the text's faults ----

void TreeParser::tellFaults(bool isRefused) {
    if (isRefused) {
        m_options.faults->LogError("The XML is cut off within its root element, or there is none.");
        return;
    }
    if (!m_info->m_root) {
        m_options.faults->LogData("warning",
                                  "There is no XML element in what was loaded. The document has an empty one.");
        return;
    }
    // The cursor stands where reading stopped, so that is the place given for what was lost behind
    // it.
    if (m_info->m_isCutOff || m_endsAtZero || hasRest()) note(m_p, true);
    m_fault.warn("XML", {m_begin, static_cast<size_t>(m_end - m_begin)}, *m_options.faults);
}

void TreeParser::skipToMarkup() {
    // A byte order mark is passed over only at the very beginning. Other text outside the root is
    // dropped and noted as a loss, white space silently.
    const char* const begin = skipSpaces(m_p == m_begin ? xmlSkipBom(m_p, m_end) : m_p, m_end);
    m_p = xmlFind(begin, m_end, '<');
    if (m_p != begin) note(begin, true);
}

// Leaves the cursor behind the "<" of what comes next; false at the end.
bool TreeParser::readText() {
    if (m_open) {
        readContent();
    } else {
        skipToMarkup();
    }
    return m_p != m_end && ++m_p != m_end;
}

// False at the end of the document.
bool TreeParser::readMarkup() {
    char kind = *m_p;
    if (kind == '/') return readEndTag();
    if (kind == '!') return readDeclaration();
    if (kind == '?') return readInstruction();
    // Within an element, readContent has already taken "< a" for text; so this helps only before
    // the root.
    m_p = skipSpaces(m_p, m_end);
    return m_p != m_end && readStartTag();
}

// ---- What isn't an element ----

// It ends where it does for the canonicaliser, or a signature would cover another document than the one that is read.
// Only of a broken one, which no signature covers, the brackets are counted.
bool TreeParser::skipDocType(_zvXmlDtd& dtd) {
    // Once a DOCTYPE couldn't be loaded, m_docTypesEnd sends later ones straight to the counting
    // of brackets.
    if (m_docTypesEnd && xmlIsAt(m_p, m_end, "!DOCTYPE")) {
        LogNull quiet;
        const char* behind = dtd.loadDtd(m_p - 1, m_end, quiet);
        m_docTypesEnd = behind != nullptr;
        if (behind) {
            m_p = behind;
            return true;
        }
    }
    // Depth starts at 1 for the "<" that the cursor has passed. With one declaration in the
    // internal subset it goes 1, 2, 1, 0, and the cursor ends up behind the last ">".
    for (int depth = 1; depth > 0; ++m_p) {
        if (m_p == m_end) return false;
        if (*m_p == '<') ++depth;
        if (*m_p == '>') --depth;
    }
    return true;
}

bool TreeParser::readDeclaration() {
    if (isAt(m_p, m_end, "!--", 3)) {
        const char* behind = xmlSkipPast(m_p + 3, m_end, "-->");
        m_p = behind ? behind : m_end;
        return behind != nullptr;
    }
    // Other declarations are dropped up to their ">". A CDATA section comes here only outside the
    // root, since readContent takes those within an element.
    if (!isAt(m_p, m_end, "!DOCTYPE", 8)) {
        note(m_p - 1, true);
        m_p = xmlFind(m_p, m_end, '>');
        if (m_p == m_end) return false;
        ++m_p;
        return true;
    }
    const char* begin = m_p - 1;
    _zvXmlDtd dtd;
    if (!skipDocType(dtd)) return false;
    TreeProlog* prolog = m_info->prolog();
    m_failed = !prolog || !prolog->m_docType.appendN(begin, static_cast<unsigned int>(m_p - begin)) ||
               !prolog->m_docType.appendChar('\n');
    // The text is copied only if a reference can still follow.
    if (dtd.hasEntities() && xmlFind(m_p, m_end, '&') != m_end) resolveEntities(dtd);
    return true;
}

// An element may be written without the DOCTYPE, or go to another document.
void TreeParser::resolveEntities(_zvXmlDtd& dtd) {
    StringBuffer resolved;
    // What has been read is copied unchanged, so the cursor and the offsets given to note() keep
    // their meaning in the new text.
    const auto done = static_cast<unsigned int>(m_p - m_begin);
    m_failed = m_failed || !resolved.appendN(m_begin, done) ||
               !xmlResolveEntities(dtd, static_cast<size_t>(m_end - m_begin), {m_p, m_end}, resolved);
    if (m_failed && m_options.faults) m_options.faults->LogError("The entities of the XML stand for too much text.");
    // After an earlier DOCTYPE, m_begin may already point into m_resolved. So the new text is
    // completed in a local buffer before it replaces the old one, and the three pointers are set
    // anew right away.
    m_resolved.takeSb(resolved);
    m_begin = m_resolved.getString();
    m_end = m_begin + m_resolved.getSize();
    m_p = m_failed ? m_end : m_begin + done;
}

// Some lack the "?" before their ">".
static const char* skipStyleSheet(const char* p, const char* end) {
    // The "?>" has to come before the next "<"; otherwise a style sheet without its "?" would
    // swallow the markup up to the end of some later instruction.
    const char* behind = xmlSkipPast(p, xmlFind(p, end, '<'), "?>");
    if (behind) return behind;
    p = xmlFind(p, end, '>');
    return p == end ? nullptr : p + 1;
}

bool TreeParser::readInstruction() {
    const char* begin = m_p - 1;
    TreeProlog* prolog = m_info->prolog();
    // Plain assignment loses no earlier failure, because parse() reads no further markup once
    // m_failed is set.
    m_failed = !prolog;
    if (m_failed) return false;
    // The white space tells the declaration from names that merely begin with "?xml", such as
    // "?xml-stylesheet".
    if (isAt(m_p, m_end, "?xml", 4) && m_end - m_p > 4 && isXmlSpace(m_p[4])) {
        m_p += 4;
        return readXmlDeclaration(prolog->m_declaration);
    }
    if (isAt(m_p, m_end, "?xml-stylesheet", 15)) {
        const char* end = skipStyleSheet(m_p, m_end);
        if (!end) return false;
        m_p = end;
        StringBuffer instruction;
        m_failed = !instruction.appendN(begin, static_cast<unsigned int>(end - begin)) ||
                   !prolog->m_styleSheets.appendString(instruction.getString());
        return true;
    }
    ++m_p;
    // A search that fails has gone through the whole rest, so m_instructionsEnd spares later
    // instructions another one. Without an end, the cursor stays behind the "?" and what follows
    // is read as text. Instructions within elements are collected in the prolog, too.
    const char* end = m_instructionsEnd ? xmlSkipPast(m_p, m_end, "?>") : nullptr;
    m_instructionsEnd = end != nullptr;
    if (!end) return true;
    m_p = end;
    m_failed = !prolog->m_processingInstructions.appendN(begin, static_cast<unsigned int>(end - begin)) ||
               !prolog->m_processingInstructions.appendChar('\n');
    return true;
}

bool TreeParser::readXmlDeclaration(AttributeSet& declaration) {
    StringBuffer name, value;
    m_p = skipSpaces(m_p, m_end);
    if (m_p != m_end && *m_p == '/') ++m_p;
    // Each pass takes one name with its value, if it has one, and leaves at the ">", with or
    // without a "?" before it.
    while (true) {
        m_p = skipSpaces(m_p, m_end);
        const char* begin = m_p;
        m_p = findAny(m_p, m_end, " \t\r\n=?>");
        name.weakClear();
        name.appendN(begin, static_cast<unsigned int>(m_p - begin));
        name.removeCharOccurances('"');

        value.weakClear();
        m_p = skipSpaces(m_p, m_end);
        if (m_p != m_end && *m_p == '=') {
            m_p = skipSpaces(m_p + 1, m_end);
            char quote = m_p != m_end && (*m_p == '"' || *m_p == '\'') ? *m_p++ : 0;
            begin = m_p;
            // A quoted value ends at the end of its line at the latest, so a missing quote can't
            // take the rest of the document.
            m_p = findAny(m_p, m_end, quote == '"' ? "\"\r\n" : quote ? "'\r\n" : " \t\r\n\"'?>");
            value.appendN(begin, static_cast<unsigned int>(m_p - begin));
            value.decodePreDefinedXmlEntities(0);
            if (quote && m_p != m_end && *m_p == quote) ++m_p;
        }
        m_failed = name.getSize() && !declaration.addAttributeSb(name, value.getString(), value.getSize());
        if (m_failed) return false;

        m_p = skipSpaces(m_p, m_end);
        if (m_p != m_end && *m_p == '?') m_p = skipSpaces(m_p + 1, m_end);
        if (m_p == m_end) return false;
        if (*m_p != '>') continue;
        ++m_p;
        return true;
    }
}

// ---- Tags ----

bool TreeParser::readStartTag() {
    XmlSlice name{m_p, skipName(m_p, m_end)};
    m_p = name.end;
    if (!isNameEnd(m_p, m_end) && !cleanTag(name)) return false;
    if (m_p == m_end) return false;
    // The attributes come before the node, since addElement has to know their size to reserve one
    // piece of memory for everything.
    bool isEmpty = readAttributes();
    XmlSlice content{};
    // The flags still describe the parent's text. They have to be cleared before readFirstText
    // sets them for the new element.
    forgetText();
    if (!isEmpty) content = readFirstText();
    addElement(name, content);
    // For a root such as "<a/>" closeElement answers false, which ends the parsing.
    return !m_failed && (!isEmpty || closeElement());
}

// Of one with bytes that no tag may have.
bool TreeParser::cleanTag(XmlSlice& name) {
    const char* p = name.end;
    while (!isNameEnd(p, m_end)) ++p;
    m_p = p;
    note(name.begin, true);
    // The cleaned name lies in m_cleaned only until the next such tag; addElement copies it into
    // the chunk before that.
    m_cleaned.weakClear();
    char* to = m_cleaned.getAppendPtr(static_cast<unsigned int>(p - name.begin));
    m_failed = !to;
    if (to) name = {to, cleanXmlName(name.begin, static_cast<size_t>(p - name.begin), to)};
    return to != nullptr;
}

// Any closes the open element.
bool TreeParser::readEndTag() {
    const XmlSlice name{m_p + 1, skipName(m_p + 1, m_end)};
    const char* p = skipSpaces(name.end, m_end);
    // An end tag that doesn't fit is noted, but it closes the open element like any other. If a
    // "<" comes before its ">", the cursor stays on that "<", so the next markup isn't lost.
    if (p == m_end || *p != '>' || !m_open || !m_open->hasTag(name.begin, name.size())) {
        note(m_p - 1);
        while (p != m_end && *p != '>' && *p != '<') ++p;
    }
    m_p = p;
    if (p == m_end) return false;
    if (*p == '>') ++m_p;
    // What follows belongs to the parent, whose earlier text lies before a child now.
    forgetText();
    // An end tag before the root has nothing to close and is passed over.
    return !m_open || closeElement();
}

bool TreeParser::closeElement() {
    TreeNode* closed = m_open;
    // Without trimming, white space was kept until it was known whether children would come. With
    // children, " x " becomes "x" and blank content goes away; an element without any keeps its
    // white space.
    if (!m_options.trim && closed->m_firstChild && closed->m_contentSize) {
        XmlSlice rest{closed->m_content, closed->m_content + closed->m_contentSize};
        rest.begin = skipSpaces(rest.begin, rest.end);
        while (rest.end != rest.begin && isXmlSpace(rest.end[-1])) --rest.end;
        if (rest.size() == 0) {
            closed->dropContent();
        } else if (rest.size() != closed->m_contentSize) {
            m_failed = !closed->storeContent(rest.begin, rest.size(), false, false);
        }
    }
    m_open = closed->m_parent;
    return m_open != nullptr;
}

// ---- Attributes: they collect in m_attributes until the element has its memory ----

bool TreeParser::readAttributes() {
    // The memory is kept from tag to tag; only the counts start again.
    if (m_attributes) m_attributes->used = m_attributes->count = 0;
    bool isEmpty = false;
    while (!m_failed) {
        m_p = skipSpaces(m_p, m_end);
        if (m_p == m_end) return isEmpty;
        if (*m_p == '>') {
            ++m_p;
            break;
        }
        // A "/" anywhere between the attributes makes the element empty, and reading goes on to
        // the ">".
        if (*m_p == '/') {
            isEmpty = true;
            ++m_p;
        } else {
            readAttribute();
        }
    }
    if (m_options.noDuplicateAttributes && m_attributes && m_attributes->count > 1) dropDuplicates();
    return isEmpty;
}

void TreeParser::readAttribute() {
    const char* p = skipName(m_p, m_end);
    // Bytes that no name may have are taken along up to the "=" or the end of the name;
    // addAttribute cleans them out.
    if (p != m_end && *p != '=' && !isNameEnd(p, m_end)) {
        while (!isNameEnd(p, m_end) && *p != '=') ++p;
        note(m_p, true);
    }
    const XmlSlice name{m_p, p};
    XmlSlice value{};
    p = skipSpaces(p, m_end);
    if (p != m_end && *p == '=') {
        p = skipSpaces(p + 1, m_end);
        char quote = p != m_end && (*p == '"' || *p == '\'') ? *p++ : 0;
        if (!quote) note(p);
        value.begin = p;
        p = quote ? xmlFind(p, m_end, quote) : findAny(p, m_end, "\"'");
        value.end = p;
        if (p != m_end) ++p;
    } else {
        // Without a "=" the attribute gets an empty value.
        note(m_p);
    }
    m_p = p;
    addAttribute(name, value);
}

// White space means blanks, unless references stand for it; an end of line is one.
static char* copyValue(const XmlSlice& value, char* to) {
    bool isPlain = true;
    // Copies and tests in one go, which suffices for most values. One with a control character or
    // a "&" is written again from the source.
    for (const char* p = value.begin; p != value.end; ++p) {
        isPlain = isPlain && static_cast<unsigned char>(*p) >= ' ' && *p != '&';
        to[p - value.begin] = *p;
    }
    if (isPlain) return to + value.size();
    char* end = to;
    for (const char* p = value.begin; p != value.end; ++p) {
        // A carriage return with its line feed gives one blank, not two. References are decoded
        // only afterwards, so the tab from "&#9;" stays a tab.
        if (*p == '\r' && value.end - p > 1 && p[1] == '\n') ++p;
        *end++ = isXmlSpace(*p) ? ' ' : *p;
    }
    return xmlDecode(to, static_cast<size_t>(end - to), XmlReferences::kAll, to);
}

void TreeParser::addAttribute(const XmlSlice& name, const XmlSlice& value) {
    constexpr size_t kFirstCapacity = 1000;
    size_t used = m_attributes ? m_attributes->used : 0;
    // The extra byte is for the "A" that may have to go before the name.
    size_t needed = used + TreeAttributes::itemSize(name.size() + 1, value.size());
    if (!m_attributes || needed > m_attributes->capacity) {
        // A first need of 60 bytes gives 1000; a later one of 1200 gives 2400. The capacity is
        // kept in 32 bits, hence the limit below.
        size_t capacity = std::max(2 * needed, kFirstCapacity);
        void* grown = capacity < UINT32_MAX ? realloc(m_attributes, sizeof(TreeAttributes) + capacity) : nullptr;
        // When realloc fails, the old block is still in m_attributes, and the destructor frees it.
        m_failed = !grown;
        if (m_failed) return;
        if (!m_attributes) new (grown) TreeAttributes{};
        m_attributes = static_cast<TreeAttributes*>(grown);
        m_attributes->capacity = static_cast<uint32_t>(capacity);
    }

    // Taken only now, since realloc may have moved the items. The new item is written behind the
    // used part and doesn't count until the end of this method, so a name with nothing left after
    // cleaning can simply be abandoned.
    Item* item = m_attributes->end();
    char* to = const_cast<char*>(item->name());
    char* nameEnd = cleanXmlName(name.begin, name.size(), to);
    if (nameEnd == to) return;
    if (needsXmlNamePrefix(*to)) {
        // The post-increment moves the old length and leaves nameEnd behind the longer name.
        memmove(to + 1, to, static_cast<size_t>(nameEnd++ - to));
        *to = 'A';
    }
    *nameEnd = 0;
    item->nameSize = static_cast<uint32_t>(nameEnd - to);
    if (m_options.lowercaseAttributeNames) xmlToLower(to, item->nameSize);

    to = nameEnd + 1;
    char* valueEnd = copyValue(value, to);
    *valueEnd = 0;
    item->valueSize = static_cast<uint32_t>(valueEnd - to);
    // Cleaning and decoding may have shortened the item, so its actual size is added, which needs
    // both sizes to be set already.
    m_attributes->used += static_cast<uint32_t>(item->size());
    ++m_attributes->count;
}

// Keeps the last one of each name, in its place.
void TreeParser::dropDuplicates() {
    uint32_t count = m_attributes->count;
    auto** items = static_cast<Item**>(malloc(2 * count * sizeof(Item*)));
    m_failed = !items;
    if (m_failed) return;
    Item* item = m_attributes->begin();
    for (uint32_t i = 0; i < count; ++i, item = item->next()) items[i] = item;
    // Items lie in memory in the order of the text, so among equal names the highest address is
    // the last one written. For a=1 b=2 a=3 this gives a=1, a=3, b=2.
    std::sort(items, items + count, [](const Item* a, const Item* b) {
        int order = strcmp(a->name(), b->name());
        return order < 0 || (order == 0 && a < b);
    });
    Item** last = items;
    for (uint32_t i = 0; i < count; ++i) {
        // Only the end of each group of equal names stays, here a=3 and b=2. The target never gets
        // ahead of i, so nothing unread is overwritten.
        if (i + 1 == count || strcmp(items[i]->name(), items[i + 1]->name()) != 0) *last++ = items[i];
    }
    // Back to the order of the text: b=2, a=3.
    std::sort(items, last);
    char* to = reinterpret_cast<char*>(m_attributes->begin());
    for (Item** kept = items; kept != last; ++kept) {
        size_t size = (*kept)->size();
        // Going upwards, each item moves to its own place or a lower one, so it can't overwrite
        // one that is still to be moved; the areas may overlap, though.
        memmove(to, *kept, size);
        to += size;
    }
    m_attributes->setEnd(to);
    m_attributes->count = static_cast<uint32_t>(last - items);
    free(items);
}

// ---- Text ----

// Nearly all markup is something else.
inline bool TreeParser::isAtCdata() const {
    return m_end - m_p > 1 && m_p[1] == '!' && xmlIsAt(m_p, m_end, kCdataBegin);
}

// The cursor goes to the markup behind the text.
inline TreeParser::Run TreeParser::nextRun() {
    Run run{m_p, {m_p, m_p}, m_p};
    // For a blank run the text is empty and lies at its end.
    run.text.begin = skipSpaces(m_p, m_end);
    run.end = m_p = xmlFind(run.text.begin, m_end, '<');
    run.text.end = run.end;
    while (run.text.end != run.text.begin && isXmlSpace(run.text.end[-1])) --run.text.end;
    return run;
}

// What an element begins with; so its content mostly lies beside it.
XmlSlice TreeParser::readFirstText() {
    Run run = nextRun();
    bool isBlank = run.text.size() == 0;
    // Blank text before a CDATA section or the end of the document isn't content even without
    // trimming. That it was there is remembered, for the text that may follow.
    if (isBlank && (m_options.trim || m_p == m_end || isAtCdata())) {
        m_spacePassed = run.begin != run.end;
        return {};
    }
    m_afterText = true;
    if (!m_options.trim) return {run.begin, run.end};
    m_spacePassed = run.text.end != run.end;
    return run.text;
}

void TreeParser::readContent() {
    while (m_p != m_end && !m_failed) {
        if (*m_p != '<') addRun(nextRun());
        if (isAtCdata()) {
            readCdata();
        } else if (isLessThan(m_p, m_end)) {
            note(m_p);
            // Content outside CDATA keeps its references as written, so the sign goes in as one;
            // addRun decodes it where the element has CDATA. "a < b" becomes "a &lt; b".
            static const char kReference[] = "&lt;";
            const char* const end = kReference + strlen(kReference);
            addRun({kReference, {kReference, end}, end});
            ++m_p;
        } else {
            return;
        }
    }
}

void TreeParser::addRun(const Run& run) {
    bool spaceBefore = run.text.begin != run.begin;
    if (run.text.size() == 0) {
        // White space alone counts only without trimming, before the first child, and away from
        // CDATA and the end. Otherwise it just may separate the texts around it.
        bool counts = !m_options.trim && !m_open->m_firstChild && !m_afterCdata && m_p != m_end && !isAtCdata();
        if (counts) {
            addContent(run.begin, static_cast<size_t>(run.end - run.begin));
            m_afterText = true;
        } else {
            m_spacePassed = true;
        }
        return;
    }
    bool bringsItsSpace = !m_options.trim && spaceBefore;
    // A child or white space between two texts gives one blank, a comment alone none: "x<b/>y"
    // becomes "x y", but "x<!-- c -->y" becomes "xy".
    bool needsSpace = !m_afterText || m_spacePassed || spaceBefore;
    if (needsSpace && !bringsItsSpace && m_open->m_contentSize) addSpace();
    XmlSlice text = m_options.trim ? run.text : XmlSlice{run.begin, run.end};
    // CDATA content is literal, so ordinary text that joins it has to lose its references first.
    if (m_open->getCdata()) {
        addDecoded(text);
    } else {
        addContent(text.begin, text.size());
    }
    m_afterText = true;
    m_afterCdata = false;
    m_spacePassed = m_options.trim && run.text.end != run.end;
}

// Sections with at most white space between them are one.
void TreeParser::readCdata() {
    const char* begin = m_p + strlen(kCdataBegin);
    const char* behind = xmlSkipPast(begin, m_end, kCdataEnd);
    // A section without its end takes the rest of the document.
    const char* end = behind ? behind - strlen(kCdataEnd) : m_end;
    m_p = behind ? behind : m_end;
    m_failed = !m_open->setCdata(true);
    if (m_failed) return;
    // Text before the section may have had its trailing white space trimmed; the blank makes up
    // for it, so "x <![CDATA[y]]>" gives "x y".
    if (m_afterText && !m_afterCdata && m_spacePassed && m_open->m_contentSize) addSpace();
    addContent(begin, static_cast<size_t>(end - begin));
    m_afterText = m_afterCdata = true;
    m_spacePassed = false;
}

void TreeParser::addDecoded(const XmlSlice& text) {
    StringBuffer decoded;
    char* to = decoded.getAppendPtr(static_cast<unsigned int>(text.size()));
    m_failed = !to;
    if (m_failed) return;
    const char* end = xmlDecode(text.begin, text.size(), XmlReferences::kAll, to);
    addContent(to, static_cast<size_t>(end - to));
}

// Into the chunk where the element lies, if it can be.
void TreeParser::addContent(const char* text, size_t size) {
    TreeNode* node = m_open;
    // Less than, not equal: one byte has to remain for the zero when the content begins here.
    bool fits = size < static_cast<size_t>(m_limit - m_next);
    // Content can begin in the chunk only if the node lies in this one; a parent from an earlier
    // chunk gets it through storeContent.
    if (fits && !node->m_content && m_chunk->begin() <= reinterpret_cast<char*>(node) &&
        reinterpret_cast<char*>(node) < m_next) {
        node->m_content = m_next++;
    }
    // It can grow in place only while it is the last thing in the chunk, which a child ends. With
    // "ab" at 100, the zero is at 102 and m_next is 103; adding "cd" overwrites that zero, puts a
    // new one at 104 and leaves m_next at 105.
    if (!fits || !node->m_content || node->m_content + node->m_contentSize + 1 != m_next) {
        m_failed = !node->storeContent(text, size, true, false);
        return;
    }
    memcpy(m_next - 1, text, size);
    m_next += size;
    m_next[-1] = 0;
    node->m_contentSize += static_cast<uint32_t>(size);
}

// ---- Memory ----

// The node comes first, since it has to lie near the beginning of its chunk, and the content last, since it may grow.
void TreeParser::addElement(const XmlSlice& name, const XmlSlice& content) {
    size_t attributesSize = m_attributes && m_attributes->count ? sizeof(TreeAttributes) + m_attributes->used : 0;
    // An upper bound: it includes the largest padding and a tag that may turn out to be shared. So
    // nothing below has to test for room again.
    size_t size =
        TreeChunk::kAlign + sizeof(TreeNode) + attributesSize + kTagHeader + name.size() + 1 + content.size() + 1;
    if (size > static_cast<size_t>(m_limit - m_next) && !newChunk(size)) {
        m_failed = true;
        return;
    }
    // Rounds up relative to the chunk. If kAlign were 8, 21 would become 28 and then 24.
    size_t offset = static_cast<size_t>(m_next - reinterpret_cast<char*>(m_chunk)) + TreeChunk::kAlign - 1;
    offset -= offset % TreeChunk::kAlign;
    char* to = reinterpret_cast<char*>(m_chunk) + offset;
    auto* node = new (to) TreeNode;
    to += sizeof(TreeNode);
    node->m_info.store(m_info, std::memory_order_relaxed);
    // Counted in steps of kAlign, so that 16 bits reach further.
    node->m_chunkOffset = static_cast<uint16_t>(offset / TreeChunk::kAlign);
    // Nobody else can reach the chunk during parsing, so a separate load and store are enough.
    m_chunk->numNodes.store(m_chunk->numNodes.load(std::memory_order_relaxed) + 1, std::memory_order_relaxed);
    if (attributesSize) {
        node->setAttributeFlags(m_options.noDuplicateAttributes, m_options.lowercaseAttributeNames);
        memcpy(to, m_attributes, attributesSize);
        node->m_attributes = reinterpret_cast<TreeAttributes*>(to);
        // Only the used part was copied, so the copy has no room to spare.
        node->m_attributes->capacity = node->m_attributes->used;
        to += attributesSize;
    }
    // internTag writes at m_next, so it has to be up to date before the call.
    m_next = to;
    node->m_tag = internTag(name);
    if (content.size()) {
        memcpy(m_next, content.begin, content.size());
        node->m_content = m_next;
        node->m_contentSize = static_cast<uint32_t>(content.size());
        m_next += content.size();
        *m_next++ = 0;
    }
    if (m_open) {
        append(node);
    } else {
        m_info->m_root = node;
    }
    m_open = node;
}

// Nobody has looked anything up yet, so there is nobody to tell.
inline void TreeParser::append(TreeNode* node) {
    // The first child's m_previous is the last child, so appending needs no walk along the
    // siblings. It is read for the last child's m_next before the line below changes it; a first
    // child is its own previous.
    TreeNode* first = m_open->m_firstChild;
    node->m_parent = m_open;
    node->m_previous = first ? first->m_previous : node;
    (first ? first->m_previous->m_next : m_open->m_firstChild) = node;
    if (first) first->m_previous = node;
    ++m_open->m_numChildren;
}

// Documents use few tags; so each stands once in a chunk, most of the time.
const char* TreeParser::internTag(const XmlSlice& name) {
    size_t size = name.size();
    size_t hash = size;
    if (size)
        hash += 7u * static_cast<unsigned char>(name.begin[0]) + 31u * static_cast<unsigned char>(name.end[-1]) +
                3u * static_cast<unsigned char>(name.begin[size / 2]);
    // For "abc" the sum is 3 + 679 + 3069 + 294 = 4045, which gives slot 205. Two tags in one slot
    // merely displace each other and are stored again.
    const char*& known = m_tags[hash % kNumTags];
    // The range test rejects empty slots and those from earlier chunks, so the table needn't be
    // cleared for a new one. It has to come before tagSize, which needs a valid tag.
    if (known >= m_chunk->begin() && known < m_next && TreeNode::tagSize(known) == size &&
        memcmp(known, name.begin, size) == 0) {
        return known;
    }
    auto storedSize = static_cast<uint32_t>(size);
    // Copied bytewise, since the place needn't be aligned for a number.
    memcpy(m_next, &storedSize, kTagHeader);
    known = m_next + kTagHeader;
    memcpy(m_next + kTagHeader, name.begin, size);
    m_next += kTagHeader + size;
    *m_next++ = 0;
    return known;
}

// As large as the rest of the document will need, judging by what came so far.
bool TreeParser::newChunk(size_t size) {
    constexpr size_t kMinChunkSize = 256;
    constexpr size_t kMaxChunkSize = 65536 - 64;
    constexpr double kUsualRatio = 3;
    auto rest = static_cast<double>(m_end - m_p);
    auto done = static_cast<double>(m_p - m_begin);
    // The first chunk assumes 3 bytes of memory for each byte of text: 1000 bytes left give 3300.
    // Later ones use the ratio so far; done isn't zero then, because a tag has been read.
    double expected = rest * 1.1 * (m_chunk ? static_cast<double>(m_memory) / done : kUsualRatio);
    expected = std::clamp<double>(expected, kMinChunkSize, kMaxChunkSize);
    // An element that needs more than the usual maximum still gets a chunk that holds it.
    size = std::max(size, static_cast<size_t>(expected));
    TreeChunk* chunk = TreeChunk::create(size);
    if (!chunk) return false;
    if (!m_chunk || m_info->m_chunks) {
        chunk->next = m_info->m_chunks;
        m_info->m_chunks = chunk;
    }
    m_memory += size;
    m_chunk = chunk;
    // What was left of the previous chunk isn't used any more.
    m_next = chunk->begin();
    m_limit = m_next + size;
    return true;
}

// ---- Entry points ----

TreeNode* TreeNode::customParse(const char* text, size_t size, const ParseOptions& options) {
    // Sizes and offsets are kept in 32 bits throughout, so longer texts are refused.
    if (!text || size >= UINT32_MAX) return nullptr;
    return TreeParser(text, size, options).parse();
}

TreeNode* TreeNode::customParseString(const StringBuffer& text, const ParseOptions& options) {
    return text.getSize() ? customParse(text.getString(), text.getSize(), options) : nullptr;
}

TreeNode* TreeNode::customParseDb(const DataBuffer& utf8, const ParseOptions& options) {
    const void* data = utf8.getData2();
    // Without data an empty text is parsed, which gives the "empty" root or a refusal, whereas
    // customParseString answers null for an empty text.
    return customParse(data ? static_cast<const char*>(data) : "", utf8.getSize(), options);
}

TreeNode* TreeNode::customParseFile(const char* path, const ParseOptions& options, LogBase& log) {
    DataBuffer text;
    // The buffer goes away on return; the tree can outlive it because addElement copies names,
    // attributes and content.
    return loadToUtf8(path, text, log) ? customParseDb(text, options) : nullptr;
}

bool TreeNode::loadToUtf8(const char* path, DataBuffer& out, LogBase& log) {
    if (!out.loadFileUtf8(path, &log)) return false;
    // An empty file is an error here and never reaches the parser.
    return out.empty() ? failWith(log, "The file is empty.") : out.convertXmlToUtf8(log);
}
