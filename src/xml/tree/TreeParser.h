#pragma once

#include "core/strings/TextFault.h"
#include "xml/text/XmlSlice.h"
#include "xml/tree/TreeNode.h"

class _zvXmlDtd;

// Turns a text into a tree in one pass. It takes everything for markup that may be meant so, and goes on until the
// document element ends: an end tag closes the open element whatever its name is, and what is still open at the end of
// the text closes there.
class TreeParser {
  public:
    // Reads up to the first zero byte.
    TreeParser(const char* text, size_t size, const TreeNode::ParseOptions& options);
    ~TreeParser();

    TreeParser(const TreeParser&) = delete;
    TreeParser& operator=(const TreeParser&) = delete;

    TreeNode* parse();  // the root of a new document; null when memory is short

  private:
    // The text up to the next markup, with the white space around it.
    struct Run {
        const char* begin;
        XmlSlice text;
        const char* end;
    };

    // Of what is taken otherwise than it stands there.
    __attribute__((cold)) void note(const char* at, bool isLoss = false) {
        m_fault.note(static_cast<size_t>(at - m_begin), isLoss);
    }
    void tellFaults(bool isRefused);

    // These answer false at the end of the document.
    bool readText();
    void skipToMarkup();
    bool readMarkup();
    bool skipDocType(_zvXmlDtd& dtd);
    void resolveEntities(_zvXmlDtd& dtd);
    bool readDeclaration();
    bool readInstruction();
    bool readXmlDeclaration(AttributeSet& declaration);
    bool readStartTag();
    bool cleanTag(XmlSlice& name);
    bool readEndTag();
    bool closeElement();
    bool isCutOff() const;
    bool hasRest() const;

    bool readAttributes();  // answers whether the tag ends the element, too
    void readAttribute();
    void addAttribute(const XmlSlice& name, const XmlSlice& value);
    void dropDuplicates();

    Run nextRun();
    XmlSlice readFirstText();
    void readContent();
    void addRun(const Run& run);
    void readCdata();
    void addContent(const char* text, size_t size);
    void addDecoded(const XmlSlice& text);
    void addSpace() { addContent(" ", 1); }
    bool isAtCdata() const;
    void forgetText() { m_afterText = m_afterCdata = m_spacePassed = false; }

    void addElement(const XmlSlice& name, const XmlSlice& content);
    void append(TreeNode* node);
    const char* internTag(const XmlSlice& name);
    bool newChunk(size_t size);

    const TreeNode::ParseOptions m_options;
    const char* m_begin;
    const char* m_end;
    const char* m_p;
    bool m_failed = false;          // memory is short
    bool m_instructionsEnd = true;  // a "?>" may follow
    bool m_docTypesEnd = true;      // likewise

    bool m_endsAtZero;  // though text follows
    TextFault m_fault;

    StringBuffer m_resolved;  // the text, when it had entities
    StringBuffer m_cleaned;   // the tag that is being read, when it had bytes that no tag may have

    TreeInfo* m_info = nullptr;
    TreeNode* m_open = nullptr;              // the innermost open element
    TreeAttributes* m_attributes = nullptr;  // of the start tag that is being read; owned

    // What stands between the open element's last text and the cursor: no tag; the end of a CDATA section, at most
    // white space; white space that isn't part of the content.
    bool m_afterText = false;
    bool m_afterCdata = false;
    bool m_spacePassed = false;

    // The current chunk, and the rest of it.
    TreeChunk* m_chunk = nullptr;
    char* m_next = nullptr;
    char* m_limit = nullptr;
    size_t m_memory = 0;  // of all chunks

    // Tags in the current chunk that further elements may share; those in other chunks don't count.
    static constexpr size_t kNumTags = 256;
    static constexpr size_t kTagHeader = sizeof(uint32_t);
    const char* m_tags[kNumTags] = {};
};
