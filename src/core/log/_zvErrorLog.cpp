/*
 * Keeps the log of method calls in one growing block of memory and renders it as text, XML or
 * HTML. Entries lie one after another in the order they came; each holds its size, which leads to
 * the next, and the offset of its context, which makes the sequence a tree. Offsets are used
 * because the block may move when it grows. OpenContext and CloseContext move m_current through
 * that tree, and new entries go under it. reason() searches the same entries for what best
 * explains a failure, or for a warning after a success.
 */
#include "core/log/_zvErrorLog.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "core/base/ClsBase.h"
#include "core/platform/Psdk.h"
#include "core/strings/StringBuffer.h"

// The texts follow it, each with its terminator.
struct _zvErrorLog::Entry {
    size_t parent;  // the offset of the context that it stands in
    size_t size;    // with its texts, rounded up
    // Counted from name(), so it equals the size of the name with its terminator.
    unsigned int valueAt;
    union {
        unsigned int time;  // of a context: the tick when it was opened, then the elapsed milliseconds; 0 if not timed
        int progLang;       // of a header
    };
    // Counts what stands directly in a context. It enforces the limit per context and tells
    // CloseContext whether the context stayed empty.
    unsigned int numEntries;
    Kind kind;
    // Tells which meaning the time of a context has. While it is false, the time is a start tick,
    // and elapsed() answers 0 instead of showing it as a duration.
    bool elapsedKnown;

    const char* name() const { return reinterpret_cast<const char*>(this + 1); }
    const char* value() const { return name() + valueAt; }
    unsigned int elapsed() const { return elapsedKnown ? time : 0; }

    bool isData(const char* wanted) const { return kind == kData && !strcmp(name(), wanted); }
    bool isSkipped() const { return kind == kData && StringBuffer(name()).beginsWith("skipped"); }
    bool isSuccess() const { return kind == kText && !strncmp(value(), "Success.", 8); }  // may say how
    // A bare "Failed." doesn't count, since it gives no reason.
    bool isError() const { return kind == kText && !strcmp(name(), "error") && strcmp(value(), "Failed.") != 0; }
};

_zvErrorLog::_zvErrorLog(const char* rootName) { ClearLog(rootName); }
_zvErrorLog::~_zvErrorLog() { free(m_block); }

// An ordinary block is kept for the next call; only a large one is given back. The size must be 0
// before the root is added, because that is how addEntry recognises the root.
void _zvErrorLog::ClearLog(const char* rootName) {
    if (isLarge()) {
        free(m_block);
        m_block = nullptr;
        m_capacity = 0;
    }
    m_size = 0;
    m_current = 0;
    m_depth = 0;
    m_numDropped = 0;
    m_wentOnAt = 0;
    addEntry(kContext, rootName, nullptr);
}

bool _zvErrorLog::reserve(size_t size) {
    static constexpr size_t kFirstBlock = 512;
    // The subtraction can't underflow, as m_size never exceeds m_capacity, whereas adding size to
    // m_size might overflow. With 500 of 512 bytes used, a request for 100 doubles the block to
    // 1024.
    if (size <= m_capacity - m_size) return true;
    size_t capacity = m_capacity ? m_capacity : kFirstBlock;
    while (capacity - m_size < size) capacity *= 2;
    void* block = realloc(m_block, capacity);
    // A failed realloc leaves the old block intact, so the log keeps what it has and loses just
    // the new entry.
    if (!block) return false;
    m_block = static_cast<char*>(block);
    m_capacity = capacity;
    return true;
}

// Returns null when the context is full or memory runs out. The pointer holds only until the next
// entry is added, since that may move the block.
_zvErrorLog::Entry* _zvErrorLog::addEntry(Kind kind, const char* name, const char* value) {
    bool isRoot = m_size == 0;
    if (isRoot && kind != kContext) return nullptr;  // the root itself found no memory
    if (!isRoot && at(m_current)->numEntries >= kMaxEntries) return nullptr;

    size_t nameSize = name ? strlen(name) + 1 : 1;
    size_t valueSize = value ? strlen(value) + 1 : 1;
    // Rounded up so that the next Entry is aligned: with an alignment of 8, 61 bytes become 64.
    size_t size = (sizeof(Entry) + nameSize + valueSize + alignof(Entry) - 1) & ~(alignof(Entry) - 1);
    if (!reserve(size)) return nullptr;
    // Counted only after reserve succeeded, so a lost entry takes no place. The context is looked
    // up anew because reserve may have moved the block.
    if (!isRoot) ++at(m_current)->numEntries;

    Entry* entry = at(m_size);
    *entry = {m_current, size, static_cast<unsigned int>(nameSize), {0}, 0, kind, false};
    char* texts = reinterpret_cast<char*>(entry + 1);
    memcpy(texts, name ? name : "", nameSize);
    memcpy(texts + nameSize, value ? value : "", valueSize);
    m_size += size;
    return entry;
}

void _zvErrorLog::OpenContext(const char* name, bool timed) {
    // Once a context has been dropped, those opened inside it are dropped as well. CloseContext
    // can then match them by count alone: after two dropped ones, the next two closes only lower
    // the counter, and the third closes a real context.
    bool hasRoom = m_numDropped == 0 && m_depth < kMaxDepth;
    Entry* context = hasRoom ? addEntry(kContext, name, nullptr) : nullptr;
    if (!context) {
        ++m_numDropped;
        return;
    }
    // The new context is the last entry, so it begins its own size before the end.
    m_current = m_size - context->size;
    ++m_depth;
    if (timed) context->time = Psdk::getTickCount();
}

void _zvErrorLog::LogHeader(int progLang) {
    // Only the language is stored; render() produces the header's lines.
    if (Entry* header = addEntry(kHeader, nullptr, nullptr)) header->progLang = progLang;
}

unsigned int _zvErrorLog::CloseContext(bool computeElapsed) {
    if (m_numDropped) {
        --m_numDropped;
        return 0;
    }
    // The root stays open, so surplus calls do no harm to the tree.
    if (m_current == 0) return 0;

    size_t closed = m_current;
    Entry* context = at(closed);
    if (computeElapsed && context->time) {
        unsigned int now = Psdk::getTickCount();
        // When the tick counter has wrapped since the start, the time is given as 0.
        context->time = now > context->time ? now - context->time : 0;
        context->elapsedKnown = true;
    }
    unsigned int elapsed = context->elapsed();
    m_current = context->parent;
    --m_depth;
    // An empty context is removed, unless it stands directly in the root. Nothing follows it in
    // the block, so cutting the block at its offset is enough. Its parent gets the place back and
    // may in turn be removed as empty when it closes.
    if (m_current != 0 && context->numEntries == 0) {
        --at(m_current)->numEntries;
        m_size = closed;
        // Keeps the mark from pointing past the end, where the next entries would be written
        // before it.
        m_wentOnAt = std::min(m_wentOnAt, m_size);
    }
    return elapsed;
}

// ---- The reason ----

_zvErrorLog::Reason _zvErrorLog::reason() const {
    const Entry* last = at(m_current);
    for (size_t i = m_current; i < m_size; i += at(i)->size) last = at(i);
    if (last->isSuccess()) return warning();
    const Reason found = cause(last);
    // The pointers are compared, not the texts, to see whether the cause is the last entry itself.
    // Standing directly in the current context, it is plain to see there, and an empty reason
    // avoids repeating it.
    const bool standsLast = found.text == last->value() && last->parent == m_current;
    return standsLast ? Reason() : found;
}

// The loop runs to the end, so the latest entry wins. A warning is preferred to anything skipped,
// even if the skipped entry came later.
_zvErrorLog::Reason _zvErrorLog::warning() const {
    const Entry *warning = nullptr, *skipped = nullptr;
    for (size_t i = m_current; i < m_size; i += at(i)->size) {
        if (at(i)->isData("warning")) warning = at(i);
        if (at(i)->isSkipped()) skipped = at(i);
    }
    if (warning) return {"warning", warning->value()};
    if (!skipped) return {};
    return {"warning", "This was left out, with all else that the log names as skipped.", skipped->value()};
}

// The first "cause" entry wins, even over errors before it; without one, the first error does.
// From error A, cause B and error C, it returns B.
const _zvErrorLog::Entry* _zvErrorLog::causeFrom(size_t offset) const {
    const Entry* error = nullptr;
    for (size_t i = offset; i < m_size; i += at(i)->size) {
        if (at(i)->isData("cause")) return at(i);
        if (!error && at(i)->isError()) error = at(i);
    }
    return error;
}

_zvErrorLog::Reason _zvErrorLog::cause(const Entry* last) const {
    // What came after m_wentOnAt is searched first. The whole current context is searched only if
    // nothing is found there, or nothing but the last entry.
    const Entry* cause = causeFrom(std::max(m_wentOnAt, m_current));
    if (!cause || cause == last) cause = causeFrom(m_current);
    if (!cause) return {};
    Reason reason{"cause", cause->value()};
    // Starts at the cause, so a path that was logged before it is not taken for its own. The first
    // one after it ends the loop.
    for (size_t i = reinterpret_cast<const char*>(cause) - m_block; i < m_size && !reason.path; i += at(i)->size)
        if (at(i)->isData("failedPath")) reason.path = at(i)->value();
    return reason;
}

// ---- The three forms ----

class _zvErrorLog::Renderer {
  public:
    explicit Renderer(StringBuffer& out) : m_out(out) {}
    virtual void beginContext(const Entry& context) = 0;
    virtual void endContext(const Entry& context) = 0;
    virtual void text(Kind kind, const char* name, const char* value) = 0;

    // Changed by render() alone; the renderers read it to indent.
    unsigned int m_depth = 0;

  protected:
    // Not virtual, but protected, so that nobody can delete a renderer through this base.
    ~Renderer() = default;

    void indent() { m_out.appendCharN(' ', 2 * m_depth); }
    void endLine() { m_out.appendChar2('\r', '\n'); }
    void appendNameAndTime(const Entry& context) {
        m_out.append(context.name());
        if (!context.elapsed()) return;
        m_out.appendChar('(');
        m_out.append(context.elapsed());
        m_out.append("ms)");
    }

    StringBuffer& m_out;
};

// Lets ClsBase write a method's header as if to a log, while each name and value goes straight to
// the renderer.
class _zvErrorLog::HeaderLines final : public LogBase {
  public:
    explicit HeaderLines(Renderer& renderer) : m_renderer(renderer) {}
    bool LogData(const char* name, const char* value) override {
        m_renderer.text(kData, name, value);
        return true;
    }

  private:
    Renderer& m_renderer;
};

void _zvErrorLog::render(Renderer& renderer) const {
    if (m_size == 0) return;
    size_t open = 0;
    auto close = [&] {
        // Lowered first, so that the end of a context is indented like its beginning.
        --renderer.m_depth;
        renderer.endContext(*at(open));
    };
    renderer.beginContext(*at(0));
    ++renderer.m_depth;
    for (size_t i = at(0)->size; i < m_size; i += at(i)->size) {
        const Entry& entry = *at(i);
        // Contexts have no end entry; that they ended shows when an entry has another parent. If A
        // in the root is open and the next entry stands in the root, A is closed before that entry
        // is rendered.
        for (; open != entry.parent; open = at(open)->parent) close();
        if (entry.kind == kContext) {
            renderer.beginContext(entry);
            ++renderer.m_depth;
            open = i;
        } else if (entry.kind == kHeader) {
            HeaderLines lines(renderer);
            ClsBase::logMethodHeader(entry.progLang, lines);
        } else {
            renderer.text(entry.kind, entry.name(), entry.value());
        }
    }
    // Also ends the contexts that are still open in the log, so a log can be rendered in the
    // middle of a method. The root is its own parent and would keep this loop from ending, so it
    // is closed separately.
    for (; open != 0; open = at(open)->parent) close();
    close();
}

class _zvErrorLog::TextRenderer final : public Renderer {
  public:
    using Renderer::Renderer;
    void beginContext(const Entry& context) override {
        indent();
        appendNameAndTime(context);
        m_out.appendChar(':');
        endLine();
    }
    void endContext(const Entry& context) override {
        indent();
        m_out.append2("--", context.name());
        endLine();
    }
    void text(Kind kind, const char* name, const char* value) override {
        indent();
        if (kind == kData) m_out.append2(name, ": ");
        m_out.append(value);
        endLine();
    }
};

class _zvErrorLog::XmlRenderer final : public Renderer {
  public:
    using Renderer::Renderer;
    void beginContext(const Entry& context) override {
        indent();
        m_out.appendChar('<');
        appendName(context.name());
        if (context.elapsed()) {
            m_out.append(" ms=\"");
            m_out.append(context.elapsed());
            m_out.appendChar('"');
        }
        m_out.appendChar('>');
        endLine();
    }
    void endContext(const Entry& context) override {
        indent();
        endTag(context.name());
        endLine();
    }
    void text(Kind kind, const char* name, const char* value) override {
        indent();
        if (kind == kXml) {
            m_out.append(value);
        } else {
            m_out.appendChar('<');
            appendName(name);
            m_out.appendChar('>');
            appendValue(value);
            endTag(name);
        }
        endLine();
    }

  private:
    // Setting bit 0x20 turns capital ASCII letters into small ones. Bytes from 0x80 on are
    // accepted, which keeps UTF-8 letters whole.
    static bool beginsName(char c) { return ((c | 0x20) >= 'a' && (c | 0x20) <= 'z') || c == '_' || c & 0x80; }
    static bool isInName(char c) { return beginsName(c) || (c >= '0' && c <= '9') || c == '-' || c == '.'; }

    // Applications choose names, too, and what can't stand in a tag becomes '_'.
    void appendName(const char* name) {
        // Digits may stand in a tag name but not begin it: "2nd try" becomes "_2nd_try". An empty
        // name becomes "_".
        if (!beginsName(*name)) m_out.appendChar('_');
        for (const char* end = name; *name; name = end) {
            while (isInName(*end)) ++end;
            m_out.appendN(name, static_cast<unsigned int>(end - name));
            if (!*end) return;
            m_out.appendChar('_');
            ++end;
        }
    }
    void endTag(const char* name) {
        m_out.append("</");
        appendName(name);
        m_out.appendChar('>');
    }

    // The size of a character at p that XML has no place for, escaped or not; 0 when there is none.
    static size_t forbiddenAt(const char* p) {
        // The bool becomes size 1 or 0. The terminating zero gives 0, so it isn't replaced.
        if (static_cast<unsigned char>(*p) < ' ') return *p && !strchr("\t\n\r", *p);
        return strncmp(p, "\xEF\xBF\xBE", 3) == 0 || strncmp(p, "\xEF\xBF\xBF", 3) == 0 ? 3 : 0;
    }

    void appendValue(const char* value) {
        static const char kBegin[] = "<![CDATA[";
        static const char kEnd[] = "]]>";
        static const char kReplacement[] = "\xEF\xBF\xBD";
        StringBuffer readable;
        for (const char* p = value; *p; ++p) {
            const size_t forbidden = forbiddenAt(p);
            if (!forbidden) continue;
            readable.appendN(value, static_cast<unsigned int>(p - value));
            readable.append(kReplacement);
            value = p + forbidden;
            // The loop's own step then leads to the first byte after the forbidden character.
            p = value - 1;
        }
        // Without forbidden characters the value is used as it is, with no copy. Otherwise what
        // follows the last replacement is still missing and is added here.
        if (readable.getSize() > 0) {
            readable.append(value);
            value = readable.getString();
        }
        if (!strpbrk(value, "\n\t&<>")) {
            m_out.append(value);
            return;
        }
        m_out.append(kBegin);
        while (const char* end = strstr(value, kEnd)) {  // an end mark in the value is split over two sections
            // The two brackets stay in this section and the '>' opens the next one, so "a]]>b"
            // becomes "<![CDATA[a]]]]><![CDATA[>b]]>" and reads back unchanged.
            m_out.appendN(value, static_cast<unsigned int>(end - value) + 2);
            m_out.append2(kEnd, kBegin);
            value = end + 2;
        }
        m_out.append2(value, kEnd);
    }
};

// Needs no indentation, because nested blockquotes show the depth. XML entries are escaped like
// other values and appear as their source.
class _zvErrorLog::HtmlRenderer final : public Renderer {
  public:
    using Renderer::Renderer;
    void beginContext(const Entry& context) override {
        appendNameAndTime(context);
        m_out.append(":<blockquote>");
        endLine();
    }
    void endContext(const Entry&) override {
        m_out.append("</blockquote>");
        endLine();
    }
    void text(Kind kind, const char* name, const char* value) override {
        if (kind == kData) m_out.append2(name, ": ");
        StringBuffer escaped(value);
        escaped.replaceHTMLSpecial();
        m_out.append(escaped);
        m_out.append("<br>");
        endLine();
    }
};

// Appends to what out already holds and leaves the log unchanged, as the other two forms do.
void _zvErrorLog::GetText(StringBuffer& out) const {
    TextRenderer renderer(out);
    render(renderer);
}

void _zvErrorLog::GetXml(StringBuffer& out) const {
    XmlRenderer renderer(out);
    render(renderer);
}

void _zvErrorLog::GetHtml(StringBuffer& out) const {
    HtmlRenderer renderer(out);
    render(renderer);
}
