/*
 * Turns a tree, or one element with all that is below it, into XML text at the end of a string.
 * TreeNode::createXML puts the prolog before a whole document and lets TreeWriter walk the nodes;
 * TreeXml feeds the same writeStart and writeEnd with one element at a time, as a TreeStream goes
 * through a growing document. The text of elements passes through Appender, which writes straight
 * into room in the string, so a put needs an earlier reserve that covers it. The string learns its
 * new size only when the Appender flushes, at the latest when the writer is destroyed.
 */
#include <algorithm>
#include <cstring>
#include <new>

#include "core/platform/Portable.h"
#include "core/strings/Indentation.h"
#include "xml/text/XmlMarkup.h"
#include "xml/tree/TreeNode.h"
#include "xml/tree/TreeStream.h"

namespace {

// What stands for a byte inside a quoted value; size 0: the byte itself.
struct ValueEscape {
    char text[7];
    uint8_t size;
};
struct ValueEscapes {
    ValueEscape of[256] = {};
    constexpr ValueEscapes() {
        set('\t', "&#x9;");
        set('\n', "&#xA;");
        set('\r', "&#xD;");
        set('"', "&quot;");
        set('&', "&amp;");
        set('\'', "&apos;");
        set('<', "&lt;");
        set('>', "&gt;");
    }
    constexpr void set(unsigned char c, const char* text) {
        ValueEscape& escape = of[c];
        // size is 0 at first and serves as the index, so it ends as the length without a
        // terminator.
        for (; text[escape.size]; ++escape.size) escape.text[escape.size] = text[escape.size];
    }
};
constexpr ValueEscapes kValueEscapes;
// The longest escape, as for a quotation mark. A value may consist of nothing else, so
// writeAttributes reserves this much for each byte.
constexpr size_t kMaxValueEscape = 6;

// Appends to a string with one check for each piece instead of one for each byte. What is put was reserved before.
class Appender {
  public:
    explicit Appender(StringBuffer& out) : m_out(out) {}
    ~Appender() { flush(); }

    // Before the first makeRoom the pointers are null and their difference is 0, so any wish for
    // room goes there.
    bool reserve(uint64_t size) { return size <= static_cast<uint64_t>(m_end - m_to) || makeRoom(size); }
    void put(const char* text, size_t size) {
        memcpy(m_to, text, size);
        m_to += size;
    }
    template <size_t N>
    void put(const char (&text)[N]) {
        // N counts the terminating zero, which must not get into the text.
        put(text, N - 1);
    }
    void put(char c) { *m_to++ = c; }
    uint64_t size() const { return m_out.getSize() + static_cast<uint64_t>(m_to - m_begin); }
    void putBlanks(size_t count) {  // mostly few, which take no call
        constexpr size_t kFew = 16;
        // This writes 16 blanks even when count is 0, so that much room has to be there. Those
        // beyond count are overwritten by what follows.
        memset(m_to, ' ', kFew);
        if (count > kFew) memset(m_to + kFew, ' ', count - kFew);
        m_to += count;
    }
    // With six times the room.
    void putValue(const char* text, size_t size) {
        for (const char* end = text + size; text != end; ++text) {
            const ValueEscape& escape = kValueEscapes.of[static_cast<unsigned char>(*text)];
            if (escape.size) {
                put(escape.text, escape.size);
            } else {
                *m_to++ = *text;
            }
        }
    }

  private:
    bool makeRoom(uint64_t size) {
        constexpr uint64_t kMinStep = 256, kMaxStep = 65536;
        // What was put so far has to count first, as the new room begins behind it.
        flush();
        // The step grows with the string, so that many small pieces take few calls: with 1000
        // bytes in the string a wish for 240 gets 1000, with a million it gets 65536.
        size = std::max(size, std::clamp<uint64_t>(m_out.getSize(), kMinStep, kMaxStep));
        // A size beyond 32 bits is treated like a lack of memory: the pointers stay null and
        // nothing may be put.
        m_begin = size < UINT32_MAX ? m_out.getAppendPtr(static_cast<unsigned int>(size)) : nullptr;
        m_to = m_begin;
        m_end = m_begin ? m_begin + size : nullptr;
        return m_begin != nullptr;
    }
    void flush() {
        if (m_begin) m_out.addToSize(static_cast<unsigned int>(m_to - m_begin));
        m_begin = m_to = m_end = nullptr;
    }

    StringBuffer& m_out;
    char* m_begin = nullptr;  // the room in the string, and how far it is used
    char* m_to = nullptr;
    char* m_end = nullptr;
};

}  // namespace

// Writes elements. All results are false when memory is short.
class TreeWriter {
  public:
    TreeWriter(bool compact, StringBuffer& out) : m_compact(compact), m_sizeBefore(out.getSize()), m_out(out) {}

    // Walks without recursion, so the depth of a document costs no stack. For an element a with
    // the children b and c it writes the start of a, then b and c, climbs from c to a, writes its
    // end and stops.
    bool write(const TreeNode* top) {
        const TreeNode* node = top;
        unsigned int depth = 0;
        bool isFirst = top->m_parent != nullptr;  // an element alone begins like the first of its siblings
        while (writeStart(node, depth, isFirst)) {
            if (node->m_firstChild) {
                node = node->m_firstChild;
                isFirst = true;
                ++depth;
                continue;
            }
            for (; node != top && !node->m_next; --depth) {
                node = node->m_parent;
                // depth is still that of the child here, so its parent is one level less.
                if (!writeEnd(node, depth - 1)) return false;
            }
            // This comes before the step to the next sibling, as the siblings of top don't belong
            // to the text.
            if (node == top) return true;
            node = node->m_next;
            isFirst = false;
        }
        return false;
    }

    // Everything up to the first child; the whole element when it has none.
    bool writeStart(const TreeNode* node, unsigned int depth, bool isFirst) {
        size_t tagSize = node->tagSize();
        // Covers the line end, the indentation, the tag and the end of an empty element.
        // Attributes and content reserve their own room.
        if (!m_out.reserve(kMaxIndent + tagSize + kMaxMarkup)) return false;
        // A start tag that is followed by children has no line end of its own, so the first child
        // brings it. Later siblings find the one that ended the element before them.
        if (isFirst) putLineEnd();
        putIndent(depth);
        m_out.put('<');
        putTag(node, tagSize);
        if (node->m_attributes && !writeAttributes(*node->m_attributes)) return false;
        // The form depends on the children, so an element may be written only when it is certain
        // whether it has some. TreeStream waits for that.
        if (!node->m_contentSize && !node->m_firstChild) {
            m_out.put("/>");
            putLineEnd();
            return true;
        }
        m_out.put('>');
        if (node->getCdata() && node->m_contentSize) {
            if (!writeCdata(node->m_content, node->m_contentSize)) return false;
        } else if (node->m_contentSize) {
            if (!writeContent(node->m_content, node->m_contentSize)) return false;
        }
        // Depth 0 gives no indentation, as the end tag follows the content on the same line.
        return node->m_firstChild || writeEnd(node, 0);
    }

    bool writeEnd(const TreeNode* node, unsigned int depth) {
        size_t tagSize = node->tagSize();
        if (!m_out.reserve(kMaxIndent + tagSize + kMaxMarkup)) return false;
        putIndent(depth);
        m_out.put("</");
        putTag(node, tagSize);
        m_out.put('>');
        putLineEnd();
        return true;
    }

  private:
    static constexpr size_t kMaxIndent = 200;
    static constexpr size_t kMaxMarkup = 32;  // beside names, values and blanks

    // Leaves room for the end of the tag.
    bool writeAttributes(const TreeAttributes& attributes) {
        constexpr size_t kMaxSlice = 65536;
        for (const TreeAttributes::Item* item = attributes.begin(); item != attributes.end(); item = item->next()) {
            if (!m_out.reserve(item->nameSize + kMaxMarkup)) return false;
            m_out.put(' ');
            m_out.put(item->name(), item->nameSize);
            m_out.put("=\"");
            // Slices keep the sixfold room small for long values: 100000 bytes go as 65536 and
            // 34464. An empty value skips the loop and leaves just the two quotation marks.
            for (size_t done = 0; done < item->valueSize;) {
                size_t slice = std::min(item->valueSize - done, kMaxSlice);
                if (!m_out.reserve(slice * kMaxValueEscape)) return false;
                m_out.putValue(item->value() + done, slice);
                done += slice;
            }
            // The last slice may have used its room to the end, if each byte needed the longest
            // escape.
            if (!m_out.reserve(kMaxMarkup)) return false;
            m_out.put('"');
        }
        return m_out.reserve(kMaxMarkup);
    }

    // "]]>" may stand only where it ends a CDATA section.
    bool writeContent(const char* text, size_t size) {
        const char* const end = text + size;
        for (const char* p = text; (p = static_cast<const char*>(memchr(p, ']', static_cast<size_t>(end - p)))); ++p) {
            // In "]]]>" the first bracket fails here and the second one matches.
            if (end - p < 3 || p[1] != ']' || p[2] != '>') continue;
            // Of "a]]>b" this writes "a]]". The reference for ">" fits into the room that
            // writeText leaves, and the rest begins at "b".
            if (!writeText(text, static_cast<size_t>(p + 2 - text))) return false;
            m_out.put("&gt;");
            text = p + 3;
            p += 2;
        }
        return writeText(text, static_cast<size_t>(end - text));
    }

    // References stay; any other "&" becomes one. Line ends stay, too: texts from Windows would be full of references.
    // Leaves room for one more.
    bool writeText(const char* text, size_t size) {
        const char* const end = text + size;
        for (const char* p = text;; ++p) {
            p = xmlFind(p, end, '&');
            // In "a & b &lt; c" the first "&" is replaced and the second stays. The form alone
            // decides; whether the name is declared isn't looked up.
            if (p != end && isReference(p + 1, end)) continue;
            const size_t pieceSize = static_cast<size_t>(p - text);
            if (!m_out.reserve(uint64_t{pieceSize} + kMaxMarkup)) return false;
            m_out.put(text, pieceSize);
            if (p == end) return true;
            m_out.put("&amp;");
            text = p + 1;
        }
    }
    static bool isReference(const char* p, const char* end) {
        if (p != end && *p == '#') ++p;
        const char* const name = p;
        while (p != end && isXmlNameByte(*p)) ++p;
        // The byte before the name is the "#" or the "&", so name[-1] is within the text. After
        // "#" a digit may come first, which a name doesn't allow.
        return p != name && p != end && *p == ';' && (name[-1] == '#' || !needsXmlNamePrefix(*name));
    }

    // "]]>" would end the section, so it is divided between two.
    bool writeCdata(const char* text, size_t size) {
        static const char kBegin[] = "<![CDATA[";
        static const char kEnd[] = "]]>";
        const char* end = text + size;
        while (true) {
            const void* found = findBytes(text, static_cast<size_t>(end - text), kEnd, 3);
            // The brackets stay in this section and ">" begins the next: "a]]>b" becomes "a]]" and
            // ">b". The search goes on from the ">", so it can't find the same place again.
            const char* last = found ? static_cast<const char*>(found) + 2 : end;
            size_t pieceSize = static_cast<size_t>(last - text);
            if (!m_out.reserve(uint64_t{pieceSize} + kMaxMarkup)) return false;
            m_out.put(kBegin);
            m_out.put(text, pieceSize);
            m_out.put(kEnd);
            text = last;
            if (!found) return true;
        }
    }

    void putTag(const TreeNode* node, size_t tagSize) {
        if (tagSize) {
            m_out.put(node->m_tag, tagSize);
        } else {
            m_out.put("nothing");
        }
    }
    void putIndent(size_t depth) {
        if (m_compact || depth > InputLimits::kIndentedLevels) return;
        // Four blanks for each level, but no more than the callers have reserved: the limit of 200
        // is reached at level 50. Text that the string held before this writer isn't counted.
        m_out.putBlanks(m_indentation.take(std::min(4 * depth, kMaxIndent), m_out.size() - m_sizeBefore));
    }
    void putLineEnd() {
        if (!m_compact) m_out.put("\r\n");
    }

    const bool m_compact;
    const uint64_t m_sizeBefore;
    Indentation m_indentation;
    Appender m_out;
};

static bool writeProlog(TreeInfo& document, bool compact, bool skipDeclaration, StringBuffer& out) {
    const char* lineEnd = compact ? "" : "\r\n";
    TreeProlog* prolog = document.prolog();
    // Nothing has been appended yet at this point, so createXML can return without a rollback.
    if (!prolog) return false;
    if (!skipDeclaration) {
        // It has to be the last one there.
        StringBuffer standalone;
        AttributeSet& declaration = prolog->m_declaration;
        if (declaration.getAttributeValue("standalone", standalone)) {
            // This reorders the declaration that the document keeps, not just the text.
            declaration.removeAttribute("standalone");
            declaration.addAttribute2("standalone", 10, standalone.getString(), standalone.getSize());
        }
        out.append("<?xml");
        declaration.appendXml(out);
        out.append("?>\r\n");  // also in the compact layout: callers compare and sign such texts
    }
    document.appendStyleInfoToString(out);
    if (prolog->m_docType.getSize()) out.append2(prolog->m_docType.getString(), lineEnd);
    if (prolog->m_processingInstructions.getSize()) {
        out.append2(prolog->m_processingInstructions.getString(), lineEnd);
    }
    return true;
}

bool TreeNode::createXML(bool compact, StringBuffer& out, bool skipDeclaration) const {
    // The string may hold earlier text, which has to survive a failure.
    unsigned int sizeBefore = out.getSize();
    TreeInfo& document = *info();
    if (!m_parent) {
        // The text mostly becomes about as long as last time.
        out.expectNumBytes(document.m_textSize + document.m_textSize / 8);
        if (!writeProlog(document, compact, skipDeclaration, out)) return false;
    }
    // The temporary writer is destroyed at the end of this statement and flushes. Only then is the
    // size of the string right for the lines below.
    bool ok = TreeWriter(compact, out).write(this);
    if (!ok) out.rollback(sizeBefore);
    if (ok && !m_parent) document.m_textSize = out.getSize() - sizeBefore;
    return ok;
}

// ---- Of a document that is being built ----

TreeXml::TreeXml(StringBuffer& out) : m_out(out) {}
TreeXml::~TreeXml() = default;

bool TreeXml::open(TreeNode& element) {
    // TreeStream removes the previous sibling only after this call. If it did so earlier, each
    // element would look like a first child and get an extra line end.
    const bool isFirst = element.getParent() && !element.getPrevSibling();
    if (!m_writer) {
        // The prolog is appended to the string directly, so it has to be there before the writer
        // takes room behind it.
        m_isComplete = writeProlog(*element.getInfo(), false, false, m_out);
        m_writer.reset(new (std::nothrow) TreeWriter(false, m_out));
    }
    // After a failure the result is false, and TreeStream then skips the element with all that is
    // in it.
    m_isComplete = m_isComplete && m_writer && m_writer->writeStart(&element, m_depth++, isFirst);
    return m_isComplete;
}

void TreeXml::close(const TreeNode& element) {
    --m_depth;
    // writeStart has already ended an element without children. TreeStream leaves the last child
    // in place, so this can still be told here.
    if (element.getFirstChild()) m_isComplete = m_isComplete && m_writer->writeEnd(&element, m_depth);
    if (m_depth == 0) m_writer.reset();  // which may hold back some text
}
