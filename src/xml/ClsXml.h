#pragma once

#include "core/base/ClsBase.h"

class ClsBinData;
class ClsStringBuilder;
class ExtPtrArray;
class ExtPtrArrayRc;
class StringBuffer;
class TreeNode;

// An XML object: a handle on one element of an XML document. Applications, and most of the library, read and build XML
// with it.
//
// - Many handles may point into one document, also from several threads. It lives until the last of them goes. What is
//   removed from a document lives on as a document of its own while a handle points into it.
// - Members whose names end in 2 move the handle and answer whether they did. Those without the 2 return a new handle,
//   the caller's, or null.
// - Loading never fails on bad markup: look at the root's tag.
// - Content is decoded and encoded on the way, unless a comment says that a member works on the stored form, in which
//   "<" is "&lt;".
// - In patterns "*" stands for any run of characters. Tags of the form "*:name" find any prefix, or none.
//
// Tag paths lead from the handle's element to another one, in steps separated by "|":
//
//     name             the first child with that tag     ..  ++  --         the parent, the next and previous sibling
//     name[2]          the third child with that tag     /T/name            the first element below with that tag,
//     [2]  or  2       the third child                   /C/name,pattern    with that tag and content,
//     {text}           the child with that content       /A/name,attribute,pattern    with that tag and attribute
//
// "[i]", "[j]" and "[k]" stand for the properties I, J and K. Where a member creates what a path doesn't find,
// "name[2]" makes one element. A tag "a,b" for a new element makes a b right after the first a, and "*,b" one before
// all others.
//
// Engines use the members with small initials. They report to the caller's log, if they take one, and leave the
// object's own alone.
class ClsXml : public ClsBase {
  public:
    ClsXml();
    ~ClsXml() override;
    static ClsXml* createNewCls();  // on a new document, whose root is tagged "unnamed"
    bool _toString(XString& out) const override;

    // ---- The document ----
    void get_DocType(XString& out) const;
    void put_DocType(const XString& text);
    bool get_EmitBom() const;
    void put_EmitBom(bool on);
    bool get_EmitCompact() const;  // no line breaks, no indentation
    void put_EmitCompact(bool on);
    void get_Encoding(XString& out) const;
    void put_Encoding(const XString& name);
    void put_EncodingUtf8(const char* name);
    bool get_Standalone() const;
    void put_Standalone(bool on);
    int get_TreeId() const;
    void AddStyleSheet(const XString& instruction);  // a whole processing instruction
    // All that have name="value"; "*" stands for any. Answers how many.
    int RemoveStyleSheet(const XString& name, const XString& value);

    // ---- The handle ----
    bool get_EmitXmlDecl() const { return m_emitXmlDecl; }
    void put_EmitXmlDecl(bool on);
    bool get_SortCaseInsensitive() const { return m_sortCaseInsensitive; }
    void put_SortCaseInsensitive(bool on);
    int get_I() const { return m_i; }
    int get_J() const { return m_j; }
    int get_K() const { return m_k; }
    void put_I(int i) { m_i = i; }
    void put_J(int j) { m_j = j; }
    void put_K(int k) { m_k = k; }
    bool Clear();
    void CopyRef(const ClsXml& other);  // this handle moves to the other's element
    // Takes over what the other handle points at. The other can then only be released.
    void takeXml(ClsXml& other);

    // ---- Loading: the handle moves to the root of a new document, which keeps EmitBom and EmitCompact. `trim` drops
    // white space around texts. A failure changes nothing. ----
    bool LoadXml(const XString& textOrPath);  // a short text without "<" that ends in ".xml" names a file
    bool LoadXml2(const XString& textOrPath, bool trim);
    bool LoadSb(const ClsStringBuilder& textOrPath, bool trim);
    bool LoadBd(const ClsBinData& bytes, bool trim);  // in any charset
    bool LoadXmlFile(const XString& path);
    bool LoadXmlFile2(const XString& path, bool trim);
    // Never opens a file. The log gets a "warning" of each fault.
    bool loadXml(const StringBuffer& text, bool trim, LogBase* faults = nullptr);
    bool loadXmlFile(const char* path, bool trim, LogBase& log);
    bool loadDb(const DataBuffer& bytes, LogBase& log);
    // For formats of which half would pass for the whole: false when the XML ends inside or before the root.
    bool loadWhole(const DataBuffer& bytes, LogBase& log);
    bool loadWhole(const StringBuffer& text, bool trim, LogBase& log);

    // ---- Writing: the element with all below it; at the root the whole document ----
    bool GetXml(XString& out);
    bool GetXmlSb(ClsStringBuilder& out);                // appends, as does the next
    bool GetXmlBd(ClsBinData& out);                      // in the document's encoding
    bool SaveXml(const XString& path);                   // likewise
    bool getXml(bool compact, StringBuffer& out) const;  // appends
    bool getXml2(StringBuffer& out) const;               // appends, without the declaration
    bool saveXml(const char* path, LogBase& log) const;

    // ---- The tag; a prefix ends at the first ":" ----
    void get_Tag(XString& out) const;
    void get_Tag(StringBuffer& out) const;  // replaces `out`
    void put_Tag(const XString& tag);
    void put_TagUtf8(const char* tag);
    void get_TagNsPrefix(XString& out) const;
    void put_TagNsPrefix(const XString& prefix);
    void get_TagUnprefixed(XString& out) const;
    void put_TagUnprefixed(const XString& tag);
    void get_TagPath(XString& out) const;           // from the root to this element
    void getTagNamespace(StringBuffer& out) const;  // the prefix with its ":"; replaces `out`
    bool TagEquals(const XString& tag);
    bool TagUnpEquals(const XString& tag);
    bool TagNsEquals(const XString& prefix);
    bool tagEquals(const char* tag) const;
    bool tagMatches(const char* tag, bool ignoreCase) const;

    // ---- The content ----
    void get_Content(XString& out) const;
    void put_Content(const XString& text);
    int get_ContentInt() const;
    void put_ContentInt(int value);
    bool get_Cdata() const;
    void put_Cdata(bool on);
    bool get_IsBase64() const;
    bool AppendToContent(const XString& text);
    bool AddToContent(int value);  // to the number there
    bool ContentMatches(const XString& pattern, bool caseSensitive);
    bool TagContent(const XString& tag, XString& out);       // of the first element with that tag, this one included
    bool DecodeEntities(const XString& text, XString& out);  // of any text
    bool get_Content(StringBuffer& out) const;               // replaces `out`
    bool getContentSb(StringBuffer& out) const;              // appends
    bool put_ContentUtf8(const char* text);
    bool contentEquals(const char* text) const;
    // The stored form; good until the document changes.
    const char* getContentPtr_careful() const;
    unsigned int getContentSize() const;

    // ---- Contents in other forms ----
    // An encoded word, as in mail headers; false without bytes. An empty charset name means utf-8 in the first.
    bool QEncodeContent(const XString& charset, const DataBuffer& bytes);
    bool BEncodeContent(const XString& charset, const DataBuffer& bytes);
    bool DecodeContent(DataBuffer& out);  // appends: the bytes of encoded words, or the content as it is
    // AES-128 with a key that follows from the password alone: it keeps contents from being read in passing, no more.
    bool EncryptContent(const XString& password);
    bool DecryptContent(const XString& password);
    bool ZipContent();
    bool UnzipContent();
    bool ZipTree();  // the element with all below it becomes its content
    bool UnzipTree();
    // Bytes in base64, deflated and then encrypted on request.
    bool SetBinaryContent(const DataBuffer& bytes, bool compress, bool encrypt, const XString& password);
    bool SetBinaryContent2(const DataBuffer& bytes, bool compress, bool encrypt, const XString& password);
    bool SetBinaryContentFromFile(const XString& path, bool compress, bool encrypt, const XString& password);
    bool GetBinaryContent(bool decompress, bool decrypt, const XString& password, DataBuffer& out);
    bool SaveBinaryContent(const XString& path, bool decompress, bool decrypt, const XString& password);
    bool setBinaryContent(const DataBuffer& bytes, bool compress, bool encrypt, const char* password, LogBase& log);
    bool getBinaryContent(bool decompress, bool decrypt, const char* password, DataBuffer& out, LogBase& log) const;

    // ---- Attributes, in order. A name may stand there twice; then the first one is read. ----
    int get_NumAttributes() const;
    bool AddAttribute(const XString& name, const XString& value);
    bool AddAttributeInt(const XString& name, int value);
    bool UpdateAttribute(const XString& name, const XString& value);  // takes the place of all of that name, at the end
    bool UpdateAttributeInt(const XString& name, int value);
    bool AddOrUpdateAttribute(const XString& name, const XString& value);
    bool AddOrUpdateAttributeI(const XString& name, int value);
    bool AddToAttribute(const XString& name, int value);  // to the number there
    bool RemoveAttribute(const XString& name);            // true also when there was none
    bool RemoveAllAttributes();
    bool HasAttribute(const XString& name);
    bool HasAttrWithValue(const XString& name, const XString& value);
    bool GetAttrValue(const XString& name, XString& out);
    int GetAttrValueInt(const XString& name);
    bool GetAttributeName(int index, XString& out);  // true also when there is none
    bool GetAttributeValue(int index, XString& out);
    int GetAttributeValueInt(int index);
    bool addAttribute(const char* name, const char* value);
    bool updateAttribute(const char* name, const char* value);
    bool updateAttributeInt(const char* name, int value);
    bool removeAttribute(const char* name);
    bool hasAttribute(const char* name) const;
    bool hasAttrWithValue(const char* name, const char* value) const;
    bool getAttrValue(const char* name, StringBuffer& out) const;  // appends
    int getAttrValueInt(const char* name) const;
    bool getAttributeName(int index, StringBuffer& out) const;  // replaces `out`, as the next
    bool getAttributeValue(int index, StringBuffer& out) const;

    // ---- All below, this element included ----
    // The contents of the elements with that tag (empty or "*": all), without what is below the skipped ones ("a|b").
    bool AccumulateTagContent(const XString& tag, const XString& skipTags, XString& out);
    bool accumulateTagContent(const char* tag, const char* skipTags, StringBuffer& out, const LogBase& log) const;
    // Decodes Base64. Short contents of elements with src="ext" are indexes of `parts` (DataBuffers), which may be
    // null.
    bool accumulateBase64Content(DataBuffer& out, const ExtPtrArray* parts) const;
    int PruneTag(const XString& tag);  // answers how many elements had it, as does the next
    int PruneAttribute(const XString& name);
    // Keywords in any case and order: ContentTrimEnds, ContentTrimInside, RemoveCtrl, AttrTrimEnds, AttrTrimInside,
    // LowerCaseAttrs, LowerCaseTags.
    void Scrub(const XString& keywords);

    // ---- Searching all below, this element included, level by level. With `after`, from behind that handle's element:
    // so the last result leads to the next one. ----
    ClsXml* SearchForTag(const ClsXml* after, const XString& tag);
    bool SearchForTag2(const ClsXml* after, const XString& tag);
    ClsXml* SearchForAttribute(const ClsXml* after, const XString& tag, const XString& name, const XString& pattern);
    bool SearchForAttribute2(const ClsXml* after, const XString& tag, const XString& name, const XString& pattern);
    ClsXml* SearchForContent(const ClsXml* after, const XString& tag, const XString& pattern);
    bool SearchForContent2(const ClsXml* after, const XString& tag, const XString& pattern);
    ClsXml* SearchAllForContent(const ClsXml* after, const XString& pattern);
    bool SearchAllForContent2(const ClsXml* after, const XString& pattern);
    ClsXml* searchForTag(const ClsXml* after, const char* tag) const;
    ClsXml* searchForAttribute(const ClsXml* after, const char* tag, const char* name, bool caseSensitiveName,
                               const char* pattern) const;
    bool findSignatures(ExtPtrArrayRc& out, LogBase& log) const;  // appends a new handle on each XML signature

    // ---- Relatives ----
    int get_NumChildren() const;
    ClsXml* GetChild(int index);
    ClsXml* FirstChild();
    ClsXml* LastChild();
    ClsXml* NextSibling();
    ClsXml* PreviousSibling();
    ClsXml* GetParent();
    ClsXml* GetRoot();
    ClsXml* GetSelf();
    bool GetChild2(int index);
    bool FirstChild2();
    bool LastChild2();
    bool NextSibling2();
    bool PreviousSibling2();
    bool GetParent2();
    void GetRoot2();
    // Visits all below in document order. The walk's state begins as an empty text; after the last element it is empty
    // again and the handle back at the start.
    bool NextInTraversal2(ClsStringBuilder& state);
    ClsXml* getChild(int index) const;
    bool getChild2(int index);
    bool getParent2();

    // ---- Finding children. A tag path of one step is the tag of a child. ----
    ClsXml* FindChild(const XString& tagPath);
    ClsXml* GetChildWithTag(const XString& tagPath) { return FindChild(tagPath); }
    bool FindChild2(const XString& tagPath);
    ClsXml* FindOrAddNewChild(const XString& tagPath);
    ClsXml* GetNthChildWithTag(const XString& tagPath, int index);
    bool GetNthChildWithTag2(const XString& tag, int index);
    ClsXml* GetChildWithContent(const XString& content);
    ClsXml* GetChildExact(const XString& tag, const XString& content);
    ClsXml* GetChildWithAttr(const XString& tagPath, const XString& name, const XString& pattern);
    // The first element, from the path's last but one on, that has a child with the last tag and a matching content.
    ClsXml* FindNextRecord(const XString& tagPath, const XString& pattern);
    int NumChildrenHavingTag(const XString& tagPath);
    bool HasChildWithTag(const XString& tagPath);
    bool HasChildWithContent(const XString& content);
    bool HasChildWithTagAndContent(const XString& tagPath, const XString& content);
    bool ChildContentMatches(const XString& tagPath, const XString& pattern, bool caseSensitive);
    int TagIndex(const XString& tagPath);  // among all children of its parent; -1 when there is none
    ClsXml* findChild(const char* tagPath) const;
    ClsXml* getChildWithTagUtf8(const char* tagPath) const { return findChild(tagPath); }
    bool findChild2(const char* tagPath);
    ClsXml* getNthChildWithTagUtf8(const char* tagPath, int index) const;
    ClsXml* getChildWithContent(const char* content) const;
    ClsXml* getChildWithAttr(const char* tagPath, const char* name, const char* pattern) const;
    int numChildrenHavingTagUtf8(const char* tagPath) const;
    int numChildrenHavingTag(const char* tagPath, LogBase& log) const;
    bool hasChildWithTag(const char* tag) const;  // a plain tag
    bool childContentEquals(const char* tag, const char* text) const;

    // ---- Reading children by index ----
    bool GetChildTag(int index, XString& out);  // true also when there is none
    bool GetChildTagByIndex(int index, XString& out) { return GetChildTag(index, out); }
    bool GetChildContentByIndex(int index, XString& out);
    bool getChildContentByIndex(int index, StringBuffer& out) const;  // appends
    // Good until the document changes; empty when there is no such child.
    const char* getChildTagPtr(int index) const;
    const char* getChildContentPtr_careful(int index) const;  // the stored form

    // ---- Reading by tag path ----
    bool GetChildContent(const XString& tagPath, XString& out);
    bool GetChildContentSb(const XString& tagPath, ClsStringBuilder& out);  // appends
    int GetChildIntValue(const XString& tagPath);
    bool GetChildBoolValue(const XString& tagPath);  // "true", or a number that isn't 0
    bool GetChildAttrValue(const XString& tagPath, const XString& name, XString& out);
    int NumChildrenAt(const XString& tagPath);  // -1 when there is no such element
    bool getChildContentUtf8(const char* tagPath, StringBuffer& out, bool append) const;
    int getChildIntValue(const char* tagPath) const;
    bool getChildBoolValue(const char* tagPath) const;
    // These take a plain tag.
    bool getChildAttrValue(const char* tag, const char* name, StringBuffer& out) const;  // appends
    int getChildContentI(const char* tag) const;
    bool transferChildContentUtf8_sc(const char* tag, StringBuffer& out);  // moves the stored form, and wipes it here

    // ---- Writing by tag path: what the path doesn't find is created ----
    void UpdateChildContent(const XString& tagPath, const XString& content);
    void UpdateChildContentInt(const XString& tagPath, int value);
    void AddToChildContent(const XString& tag, int value);  // a plain tag; to the number there
    bool UpdateAt(const XString& tagPath, bool create, const XString& content);
    bool UpdateAttrAt(const XString& tagPath, bool create, const XString& name, const XString& value);
    bool updateChildContent(const char* tagPath, const char* content);
    bool updateChildContentInt(const char* tagPath, int value);
    bool updateChildContentBool(const char* tagPath, bool value);  // as 1 or 0
    bool updateAttrAt(const char* tagPath, bool create, const char* name, const char* value, LogBase& log);
    bool updateAttrAt_noLog(const char* tagPath, bool create, const char* name, const char* value);

    // ---- Tag paths whose last step says what to do at the element that the others lead to: "*" returns its content,
    // "(name)" that attribute, and "$" moves the handle there ----
    bool ZelvanePath(const XString& path, XString& out);
    bool zelvanePath(const char* path, StringBuffer& out, LogBase& log);  // replaces `out`

    // ---- New children. The path's last step is always a new element, with "_" for blanks. ----
    ClsXml* NewChild(const XString& tagPath, const XString& content);
    bool NewChild2(const XString& tagPath, const XString& content);
    bool NewChildInt2(const XString& tagPath, int value);
    ClsXml* NewChildBefore(int index, const XString& tag, const XString& content);
    ClsXml* NewChildAfter(int index, const XString& tag, const XString& content);
    ClsXml* newChild(const char* tagPath, const char* content);
    bool appendNewChild2(const char* tagPath, const char* content);
    ClsXml* createChildAtUtf8(int index, const char* tag, const char* content);

    // ---- Removing ----
    void RemoveChild(const XString& tagPath);  // all with the last tag; with "name[2]" that one
    void RemoveChildByIndex(int index);
    void RemoveChildWithContent(const XString& content);
    void RemoveAllChildren();
    void RemoveFromTree();  // this element, which becomes the root of a document of its own
    ClsXml* ExtractChildByIndex(int index);
    // The first element below with the path's last tag and that attribute; without a name the first child.
    ClsXml* ExtractChildByName(const XString& tagPath, const XString& name, const XString& pattern);
    bool removeChild(const char* tag);
    bool removeAllChildren();

    // ---- Moving elements with all below them, also between documents. False for this element and those above it. ----
    bool AddChildTree(ClsXml& tree);
    bool InsertChildTreeBefore(int index, ClsXml& tree);  // a negative index means the end
    bool InsertChildTreeAfter(int index, ClsXml& tree);
    bool addChildTree(int index, ClsXml& tree);  // a negative index means the end
    // Exchange tags, contents and attributes; the second the children too.
    bool SwapNode(ClsXml& other);
    bool SwapTree(ClsXml& other);
    void Copy(const ClsXml& other);  // tag, content and attributes

    // ---- Sorting the children, by a key of their own or of the child with recordTag. What lacks it comes first. ----
    void SortByTag(bool ascending);
    void SortByContent(bool ascending);
    void SortByAttribute(const XString& name, bool ascending);
    void SortByAttributeInt(const XString& name, bool ascending);  // ascending: the largest first, as callers expect
    void SortRecordsByContent(const XString& recordTag, bool ascending);
    void SortRecordsByContentInt(const XString& recordTag, bool ascending);
    void SortRecordsByAttribute(const XString& recordTag, const XString& name, bool ascending);

    // ---- Values as new children, and back. The texts and bytes are replaced; a flag that isn't there stays. ----
    bool serializeSb(const char* tagPath, const StringBuffer& text);
    bool serializeDb(const char* tagPath, const DataBuffer& bytes);
    void serializeBool(const char* tagPath, bool flag);
    bool unserializeSb(const char* tagPath, StringBuffer& out) const;
    bool unserializeDb(const char* tagPath, DataBuffer& out) const;
    bool unserializeBool(const char* tagPath, bool& flag) const;

  private:
    friend class ClsHtmlToXml;  // lists links and forms
    friend class ClsXmp;        // works on the elements of XMP documents
    friend struct ClsXmlTestAccess;

    // How members begin; in ClsXmlCall.h.
    class Frame;
    class Call;
    class RemovingCall;
    class PairCall;

    ClsXml(TreeNode& node, const ClsXml& settings);

    // False, and the reason in the log, without an element. One that is dead gives way to a new document.
    bool assert_m_tree(LogBase* log) const;

    // For these the caller holds the locks of the handle and of its document, and of the new element's.
    ClsXml* createFromTn(TreeNode* node) const;  // null for null
    bool moveTo(TreeNode* node);                 // false for null
    ClsXml* extract(TreeNode* node) const;       // null for null

    // The handle's lock is held.
    void removeTree();
    bool replaceDocument(TreeNode* root);                 // false for null
    bool emitXml(StringBuffer& out, LogBase& log) const;  // in the document's layout
    bool toBytes(DataBuffer& out, LogBase& log) const;

    // What several public methods do.
    bool loadTextOrFile(const char* methodName, const XString& text, bool trim);
    bool loadFile(const char* methodName, const XString& path, bool trim);

    // Tag paths, with the document's lock. They answer null when a path leads nowhere. With a `lastStep`, that one
    // isn't taken but handed over.
    class PathWalker;
    struct PathEnd;
    TreeNode* navigatePath(const char* path, bool create, StringBuffer* lastStep, LogBase& log) const;
    const TreeNode* findAtPath(const char* path) const;  // the same without a log
    void logNoElement(const XString& tagPath);
    TreeNode* getAtTagPath(const char* path, LogBase& log) const;
    bool dereferenceTagPath(const char* path, PathEnd& out, LogBase& log) const;
    TreeNode* appendAtTagPath(const char* path, const char* content, LogBase& log, bool unlessThere = false);
    TreeNode* nthChildWithTag(const char* tagPath, int index, LogBase& log) const;
    TreeNode* childWithAttr(const char* tagPath, const char* name, const char* pattern, LogBase& log) const;
    TreeNode* insertChild(int index, const char* tag, const char* content, LogBase& log);

    mutable TreeNode* m_tree = nullptr;  // one handle of it; null only when it was taken over, or memory is short
    int m_i = 0;
    int m_j = 0;
    int m_k = 0;
    bool m_emitXmlDecl = true;
    bool m_sortCaseInsensitive = false;
};
