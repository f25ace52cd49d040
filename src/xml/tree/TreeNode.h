#pragma once

#include <atomic>
#include <cstdint>
#include <cstring>

#include "xml/tree/TreeAttributes.h"
#include "xml/tree/TreeInfo.h"

class DataBuffer;
class LogBase;
class StringBuffer;
class StringPair;

// An element of an XML document: its tag, attributes, text content and children. All text is UTF-8; a null text counts
// as empty.
//
// - Nodes live and die with their document (TreeInfo). To delete one, detach it: it then has a document of its own.
// - Content is kept in its stored form: escaped, with every reference as it was written, or literally when the node is
//   CDATA. Attribute values are kept decoded.
// - Tags given to lookups may have the form "*:name": any prefix, or none.
// - Results of type bool are false when memory is short or when there is nothing of that kind; those of type int are
//   -1.
// - Strings named `out` are appended to; those of attributes are replaced.
// - Whoever shares the document holds its lock (TreeLock) while reading, too: lookups remember where they were.
// - Nothing recurses, however deep a tree is.
class TreeNode {
  public:
    TreeNode(const TreeNode&) = delete;
    TreeNode& operator=(const TreeNode&) = delete;

    // ---- Creating. A tag loses the bytes that no tag may have. Without a parent a new document begins, whose owner is
    // the caller (TreeOwner, TreeInfo::destroy) until the first handle is there. Null when memory is short. ----
    static TreeNode* createRoot(const char* tag) { return createRoot2(tag, nullptr); }
    static TreeNode* createRoot2(const char* tag, const char* content);
    static TreeNode* createNode(TreeNode* parent, const char* tag);
    // A tag "a,b" puts b right after the first a, and "*,b" before all others.
    static TreeNode* createNode2(TreeNode* parent, const char* tag, const char* content);
    static TreeNode* createNode2i(TreeNode* parent, int index, const char* tag, const char* content);
    // Before the first child whose tag, or content under the same tag, is greater.
    TreeNode* insertAscending(const char* tag, const char* content);
    // The child with that tag and attribute, which is made when there is none.
    TreeNode* checkInsertAscending(const char* tag, const StringPair& attribute);

    // ---- Parsing: the root of a new document, whose owner is the caller. Bad markup is no failure: the tree holds
    // what could be understood, at least a root tagged "empty". Null when memory is short, for an empty string and for
    // a file that cannot be read. `trim` drops white space around texts. ----
    struct ParseOptions {
        bool trim = true;
        bool noDuplicateAttributes = false;  // the last of a name stays
        bool lowercaseAttributeNames = false;
        bool refusesCutOff = false;  // a text that ends inside or before its root has no tree
        LogBase* faults = nullptr;   // gets a "warning" with the place of the first one
    };
    static TreeNode* customParse(const char* text, size_t size, const ParseOptions& options);
    static TreeNode* customParseString(const StringBuffer& text, const ParseOptions& options);
    static TreeNode* customParseDb(const DataBuffer& utf8, const ParseOptions& options);
    // Converts from the charset that the file names.
    static TreeNode* customParseFile(const char* path, const ParseOptions& options, LogBase& log);
    static bool loadToUtf8(const char* path, DataBuffer& out, LogBase& log);

    // ---- Writing: the element with all below it. For the root, what stands before it comes first; the declaration may
    // be left out. The layout that isn't compact has lines, and four blanks a level. ----
    bool createXML(bool compact, StringBuffer& out, bool skipDeclaration = false) const;

    // ---- Tag ----
    const char* getTag() const { return m_tag; }
    bool setTnTag(const char* tag);
    bool tagEquals(const char* tag) const;
    bool tagMatches(const char* tag, bool ignoreCase) const;  // accepts "*:name"
    static bool hasAnyPrefix(const char* tag) { return tag[0] == '*' && tag[1] == ':'; }
    void toLowercaseTag();
    bool ensureLegalTag();  // one that other programs read, as replaceXmlName makes it
    void renameChildTag(const char* oldTag, const char* newTag);

    // ---- Content ----
    bool setTnContentUtf8(const char* text);
    bool setTnContentN(const char* text, unsigned int size);
    bool setTnContentUtf8Data(const DataBuffer& text);  // false, too, when it isn't text
    bool appendTnContent(const char* text);
    bool appendTnContentN(const char* text, unsigned int size);
    bool ensureContentObj();  // empty content differs from none in searches
    bool hasContent() const { return m_contentSize != 0; }
    unsigned int getContentSize() const { return m_contentSize; }
    const char* getContentPtr() const { return m_content ? m_content : ""; }  // the stored form
    bool copyExactContent(StringBuffer& out) const;                           // the stored form
    bool copyDecodeContent(StringBuffer& out) const;
    bool contentIsPlain() const {  // the stored form is the decoded one, too
        return getCdata() || !m_contentSize || !memchr(m_content, '&', m_contentSize);
    }
    int getContentIntValue() const;
    bool contentIsBase64() const;
    bool decodeContentBase64(DataBuffer& out) const;  // appends
    bool transferTnContent_sc(StringBuffer& out);     // moves the stored form, and wipes it here
    bool cloneContent(const TreeNode& other);
    bool getCdata() const { return (m_flags & kCdata) != 0; }
    bool setCdata(bool on);  // converts the stored form
    // These compare with the text as it would be stored. In the pattern "*" stands for any run of bytes.
    bool contentEquals(const char* text, bool caseSensitive) const;
    bool contentMatches(const char* pattern, bool caseSensitive) const;

    // ---- Attributes, in order. The two flags hold from a node's first attribute on. A new one goes to the end, and
    // takes the place of all of its name. ----
    bool addAttributeSb(const StringBuffer& name, const char* value, unsigned int size, bool noDuplicates = false,
                        bool lowercaseNames = false);
    bool addAttribute2(const char* name, unsigned int nameSize, const char* value, unsigned int size,
                       bool noDuplicates = false, bool lowercaseNames = false);
    // Without an "A" before a name that begins with a digit.
    bool updateAttribute2(const char* name, unsigned int nameSize, const char* value, unsigned int size,
                          bool noDuplicates = false, bool lowercaseNames = false);
    bool removeAttribute(const char* name);  // all of that name
    void removeAllAttributes();
    bool copyAttributes(const TreeNode& other);
    int getNumAttributes() const;
    bool hasAttribute(const char* name) const;
    bool hasAttributeWithValue(const char* name, const char* value) const;
    // A name "*:x" finds x with any prefix or none; in the pattern "*" stands for any run of bytes, and case counts.
    bool hasMatchingAttribute(const char* name, bool caseSensitive, const char* pattern) const;
    bool getAttributeName(int i, StringBuffer& out) const;
    bool getAttributeValue(int i, StringBuffer& out) const;
    bool getAttributeValue(const char* name, StringBuffer& out) const;
    bool getAttributePair(int i, StringBuffer& name, StringBuffer& value) const;
    // In place: null when there is none. Good until the node's attributes change.
    const char* attributeValue(const char* name) const;

    // ---- Relatives; null when there is none ----
    TreeNode* getParent() const { return m_parent; }
    TreeNode* getRoot() const { return info()->m_root; }
    TreeNode* getFirstChild() const { return m_firstChild; }
    TreeNode* getLastChild() const { return m_firstChild ? m_firstChild->m_previous : nullptr; }
    TreeNode* getNextSibling() const { return m_next; }
    TreeNode* getPrevSibling() const { return m_parent && m_parent->m_firstChild != this ? m_previous : nullptr; }
    // In document order, below `top`; null at the end.
    TreeNode* nextBelow(const TreeNode* top) const { return m_firstChild ? m_firstChild : nextAfterSubtree(top); }
    int getNumChildren() const { return static_cast<int>(m_numChildren); }
    TreeNode* getChild(int index) const;
    int indexOf(const TreeNode* child) const;
    int getMyIndex() const;                          // 0 for a root
    bool isPredecessor(const TreeNode* node) const;  // an ancestor of it

    // ---- Finding a child: the first that fits. When none has a tag as it is given, the one counts that it becomes
    // when an application creates an element: "A_b" for "*,A b!", or else "Ab". ----
    TreeNode* getChild(const char* tag) const;
    TreeNode* getChild(const char* tag, const StringPair& attribute) const;
    TreeNode* getChildWithAttr(const char* tag, const char* name, const char* pattern) const;
    bool hasChildWithTag(const char* tag) const { return getChild(tag) != nullptr; }
    int numChildrenHavingTag(const char* tag) const;
    TreeNode* getNthChildWithTag(int n, const char* tag) const;  // n counts from 0
    int getIndexOfNthChildWithTag(int n, const char* tag) const;
    // Content is compared with case; tags beside a content exactly.
    TreeNode* getNthChildExact(int n, const char* tag, const char* content) const;
    TreeNode* getNthChildWithContent(int n, const char* content) const;
    bool hasChildWithContent(const char* content) const { return getNthChildWithContent(0, content) != nullptr; }
    bool hasChildWithTagAndContent(const char* tag, const char* content) const {
        return getNthChildExact(0, tag, content) != nullptr;
    }
    // This node or the next sibling whose first child with that tag has a matching content.
    TreeNode* nextMatchingRecord(const char* tag, const char* pattern);

    // ---- Searching all below: level by level, beginning with this node. Only nodes after `after` count, which is a
    // node of that walk, as the last one found; null: all. ----
    TreeNode* searchForTag(const TreeNode* after, const char* tag);  // where there is no "4711", "A4711" is meant
    // A null tag stands for any.
    TreeNode* searchForAttribute(const TreeNode* after, const char* tag, const char* name, bool caseSensitiveName,
                                 const char* pattern);
    TreeNode* searchForMatchingNode(const TreeNode* after, const char* tag, const char* pattern);  // the exact tag
    TreeNode* searchAllForMatchingNode(const TreeNode* after, const char* pattern);
    TreeNode* searchExactAttrAndContent(const TreeNode* after, const char* tag, const char* name, const char* value,
                                        const char* content);
    TreeNode* searchForSignature(const TreeNode* after);
    bool isXmlDSig() const;

    // ---- Collecting and cleaning all below ----
    bool getAllContent(StringBuffer& out, char separator);
    // The decoded contents of the elements with that tag (empty or "*": all), a blank between them. Nothing below the
    // skipped tags ("a|b") counts. The first goes in document order and leaves out the blank when the log's object has
    // the option "AccumNoAddSpace"; the second goes level by level.
    bool accumulateTagContent(const char* tag, StringBuffer& out, const char* skipTags, const LogBase& log);
    bool accumulateTagContent_bf(const char* tag, StringBuffer& out, const char* skipTags);
    // Decodes Base64. Short contents of elements with src="ext" are indexes of `parts` (DataBuffers), which may be
    // null.
    bool accumulateBase64Content(DataBuffer& out, const ExtPtrArray* parts);
    int pruneTag(const char* tag);         // answers how many elements had the tag
    int pruneAttribute(const char* name);  // answers how many elements had it
    // Keywords in any case and order: ContentTrimEnds, ContentTrimInside, RemoveCtrl, AttrTrimEnds, AttrTrimInside,
    // LowerCaseAttrs, LowerCaseTags.
    bool scrubXml(const char* directives);

    // ---- Sorting the children. What lacks the key has an empty one, or 0. ----
    bool sortByTag(bool ascending, bool ignoreCase);
    bool sortByContent(bool ascending, bool ignoreCase);
    bool sortByAttribute(const char* name, bool ascending, bool ignoreCase);
    bool sortByAttributeInt(const char* name, bool ascending);  // ascending: the largest comes first, as callers expect
    // By the first child with that tag.
    bool sortRecordsByContent(const char* tag, bool ascending, bool ignoreCase);
    bool sortRecordsByContentInt(const char* tag, bool ascending);
    bool sortRecordsByAttribute(const char* tag, const char* name, bool ascending, bool ignoreCase);

    // ---- Moving. The caller holds the locks of both documents. A detached node is the root of a new document without
    // a prolog, whose lock nobody holds: to go on with it, have a handle on it from before, and take a TreeLock. ----
    // Answers the old document; null when it went, because its last handle left with the node (only on request), when
    // the node is a root, and when memory is short.
    TreeInfo* removeFromTree(bool freeOld);
    // Takes a node, with all below it, from wherever it is. False for this node itself and for its ancestors. The other
    // document goes when no handle is left in it. An index outside the children means that end.
    bool moveHere(int index, TreeNode* node);
    // Take the root of another document, which is gone then.
    bool insertChildTree(int index, TreeInfo* document);
    bool appendChildTree(TreeInfo* document);
    // These delete what no handle points into; the rest lives on in documents of its own.
    bool removeChild(const char* tag);  // all with exactly that tag, or else with an "A" before it
    bool removeChildWithContent(const char* content);
    bool removeChildByIndex(int index);
    bool removeAllChildren();
    bool removeAndDrop();  // the node itself, unless it is a root
    // Exchange tags, contents and attributes; the second the children too, unless one node is above the other.
    bool swapNode(TreeNode& other);
    bool swapTree(TreeNode& other);

    // ---- Handles ----
    bool checkTreeNodeValidity() const;
    bool incTreeRefCount();
    bool decTreeRefCount();
    // Ends a handle; the document goes with its last one.
    void releaseHandle();
    int getTreeRefCount() const { return info()->m_handleCount; }  // of the document
    int localRefcountSum() const;                                  // of this node and all below
    bool verifyRefCounts() const;

    // ---- The document ----
    TreeInfo* getInfo() const { return info(); }
    int getTreeId() const { return info()->m_treeId; }
    bool getEmitBom() const { return info()->m_emitBom; }
    void setEmitBom(bool on) { info()->m_emitBom = on; }
    bool getEmitCompact() const { return info()->m_emitCompact; }
    void setEmitCompact(bool on) { info()->m_emitCompact = on; }
    bool ensureDocVersion();
    bool setDocEncoding(const char* name);  // null: none
    bool checkSetDocEncoding(const char* name);
    bool getDocEncoding(StringBuffer& out, bool& found) const;  // replaces `out`, as the next one does
    bool getDocStandalone(StringBuffer& out, bool& found) const;
    bool setDocStandalone(const char* value);  // null: none
    bool getDocType(StringBuffer& out) const;
    bool setDocType(const char* text);
    bool addStyleSheet(const char* instruction);
    // All that have name="value"; "*" stands for any. Answers how many.
    int removeStyleSheet(const char* name, const char* value);

  private:
    friend class LevelWalk;
    friend class TreeIndex;
    friend class TreeInfo;
    friend class TreeLock;
    friend class TreeParser;
    friend class TreeSorter;
    friend class TreeWriter;

    TreeNode* findChild(const char* tag) const;
    const char* tagOfChildren(const char* tag, StringBuffer& asCreated) const;

    // Flags
    static constexpr uint8_t kCdata = 1;
    static constexpr uint8_t kOwnsTag = 2;  // each text has a heap block of its own, or lies in the node's memory
    static constexpr uint8_t kOwnsContent = 4;
    static constexpr uint8_t kOwnsAttributes = 8;
    static constexpr uint8_t kNoDuplicates = 16;
    static constexpr uint8_t kLowercaseNames = 32;
    static constexpr uint8_t kAlive = 0xCE;
    static constexpr uint8_t kDead = 0x31;

    TreeNode() = default;
    ~TreeNode() = default;
    TreeInfo* info() const { return m_info.load(std::memory_order_relaxed); }

    static TreeNode* create(TreeInfo* info, const char* tag, size_t tagSize, const char* content);
    static TreeNode* createAt(TreeNode* parent, TreeNode* next, const char* tag, size_t tagSize, const char* content);
    static void destroyAll(TreeNode* root);
    void releaseTexts();

    static unsigned int tagSize(const char* tag) {  // of one that a node has
        uint32_t size;
        memcpy(&size, tag - sizeof size, sizeof size);
        return size;
    }
    unsigned int tagSize() const { return tagSize(m_tag); }
    bool hasTag(const char* tag, size_t size) const { return tagSize() == size && memcmp(m_tag, tag, size) == 0; }
    bool setTag(const char* tag, size_t size);
    size_t contentCapacity() const;
    bool storeContent(const char* text, size_t size, bool append, bool escape);
    void dropContent();
    bool ownTexts();  // puts them into blocks of their own
    const char* asStored(const char* text, StringBuffer& escaped) const;
    bool cleanAttributeName(const char* name, size_t size, StringBuffer& out) const;
    void setAttributeFlags(bool noDuplicates, bool lowercaseNames);
    bool replaceAttribute(const StringBuffer& name, const char* value, unsigned int size);
    bool addAttribute(const StringBuffer& name, const char* value, size_t size);
    TreeAttributes::Item* appendAttribute(size_t nameSize, size_t valueSize);
    const TreeAttributes::Item* findAttribute(const char* name) const;

    // The document's lookups learn of these. A null `next` means the end.
    void link(TreeNode* parent, TreeNode* next);
    void unlink();
    int moveSubtreeTo(TreeInfo* info);  // answers the sum of its handle counts
    TreeNode* nextAfterSubtree(const TreeNode* top) const;
    int takeOverChildren();
    bool setDeclared(const char* name, const char* value);
    bool getDeclared(const char* name, StringBuffer& out, bool& found) const;

    std::atomic<TreeInfo*> m_info{nullptr};
    TreeNode* m_parent = nullptr;
    TreeNode* m_next = nullptr;
    TreeNode* m_previous = nullptr;  // of a first child: the last one
    TreeNode* m_firstChild = nullptr;
    const char* m_tag = nullptr;  // its length stands before it
    char* m_content = nullptr;
    TreeAttributes* m_attributes = nullptr;
    uint32_t m_contentSize = 0;
    uint32_t m_numChildren = 0;
    int m_handleCount = 0;
    uint16_t m_chunkOffset = 0;  // where the node lies in its chunk; 0: it has a heap block of its own
    uint8_t m_flags = 0;
    volatile uint8_t m_validity = kAlive;
};
