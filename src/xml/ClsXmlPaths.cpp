/*
 * Resolves tag paths, whose steps are separated by "|", and reads or writes at the element they
 * lead to. navigatePath cuts the path into steps and a PathWalker, which holds the current node,
 * takes them one by one from m_tree, creating missing elements if asked. getAtTagPath, findAtPath,
 * dereferenceTagPath and appendAtTagPath build on it and differ in how they treat single tags,
 * blanks and the last step. zelvanePath keeps the last step back as a command. The remaining
 * methods resolve a path and then work on the node, with null meaning that the path led nowhere.
 */
#include <cstring>

#include "core/log/LogNull.h"
#include "core/platform/Portable.h"
#include "core/strings/chars/CStrings.h"
#include "objects/ClsStringBuilder.h"
#include "xml/ClsXmlCall.h"

// ---- Walking along a tag path ----

// Takes one step after the other. What goes wrong is in the log, if that is verbose.
class ClsXml::PathWalker {
  public:
    // Starts at the element of the handle. The walker keeps references to the handle and the log,
    // so it must not outlive them; navigatePath has it as a local.
    PathWalker(const ClsXml& xml, bool create, LogBase& log)
        : m_xml(xml), m_create(create), m_log(log), m_node(xml.m_tree) {}

    TreeNode* node() const { return m_node; }

    // False when the step leads nowhere.
    bool take(const char* step) {
        // An empty step stays where it is, so "a||b" leads to the same element as "a|b".
        if (!*step) return true;
        note("cmd", step);
        if (strcmp(step, "..") == 0) return moveTo(m_node->getParent(), "no parent element.");
        if (strcmp(step, "++") == 0) return moveTo(m_node->getNextSibling(), "no next sibling.");
        if (strcmp(step, "--") == 0) return moveTo(m_node->getPrevSibling(), "no previous sibling.");
        // The searches are tested before the brackets and braces, so a "[" or "{" in their
        // patterns is not mistaken for an index or a content. The 3 skips the prefix, such as
        // "/T/".
        if (isAt(step, "/T/")) return searchForTag(step + 3);
        if (isAt(step, "/C/")) return searchForContent(step + 3);
        if (isAt(step, "/A/")) return searchForAttribute(step + 3);
        if (const char* bracket = strchr(step, '[')) return takeIndexed(step, bracket);
        if (const char* brace = strchr(step, '{')) return takeByContent(step, brace);
        int index = 0;
        // "2" means the third child, whatever its tag. No XML name begins with a digit, so no
        // legal tag is lost to this. An index that has no child fails even when creating is
        // allowed, because there is no tag to create.
        const bool isIndex = *step >= '0' && *step <= '9' && zvReadIndex(step, step + strlen(step), index);
        return moveToChild(isIndex ? m_node->getChild(index) : childWithTag(step, 0));
    }

  private:
    static bool isAt(const char* text, const char* what) { return strncmp(text, what, strlen(what)) == 0; }

    void note(const char* name, const char* value) {
        // The steps are written down only in verbose mode, since paths are walked often.
        if (m_log.m_verboseLogging) m_log.LogData(name, value);
    }

    bool moveTo(TreeNode* node, const char* messageIfNone) {
        // On failure m_node keeps the last element reached, and the step reports false.
        if (node) m_node = node;
        if (!node && m_log.m_verboseLogging) m_log.LogError(messageIfNone);
        return node != nullptr;
    }
    bool moveToChild(TreeNode* child) { return moveTo(child, "No child with this tag."); }

    // Whatever the index, one element is created when there is none. Its tag loses blanks, for which
    // NewChild has "_": documents that applications have stored are like that.
    TreeNode* childWithTag(const char* text, int index) {
        StringBuffer tag(text);
        tag.trim2();
        // Index 0 is the plain lookup by tag; other indexes count only the children with this tag.
        // With two items, "item[5]" finds none, and in create mode one third item is added, not
        // four.
        TreeNode* const child =
            index == 0 ? m_node->getChild(tag.getString()) : m_node->getNthChildWithTag(index, tag.getString());
        if (child || !m_create) return child;
        // If blanks were removed, the shorter tag is looked up before anything is created: "my
        // tag" finds a "mytag" that an earlier call has made. The second round has no blanks left,
        // so it goes no deeper.
        return tag.removeCharOccurances(' ') ? childWithTag(tag.getString(), index)
                                             : TreeNode::createNode2(m_node, tag.getString(), "");
    }

    bool searchForTag(const char* tag) {
        note("tag", tag);
        return moveTo(m_node->searchForTag(nullptr, tag), "No descendent with this tag.");
    }

    bool searchForContent(const char* tagAndPattern) {
        StringBuffer tag, pattern;
        // "/C/item,abc" gives the tag "item" and the pattern "abc". Without a comma all of it is
        // the tag and the pattern stays empty.
        if (!StringBuffer(tagAndPattern).separate(',', tag, pattern)) tag.setString(tagAndPattern);
        note("tag", tag.getString());
        note("content", pattern.getString());
        return moveTo(m_node->searchForMatchingNode(nullptr, tag.getString(), pattern.getString()),
                      "No descendent with this tag and content.");
    }

    bool searchForAttribute(const char* tagNamePattern) {
        StringBuffer tag, rest, name, pattern;
        // Both commas are required: "/A/item,id,7" splits into "item" and "id,7", then into "id"
        // and "7".
        if (!StringBuffer(tagNamePattern).separate(',', tag, rest) || !rest.separate(',', name, pattern)) {
            // Steps back over the prefix to log the whole step. This holds only because take
            // passes a pointer just behind "/A/" in the same text. The message is logged even when
            // the log is not verbose.
            m_log.LogData("InvalidCmd", tagNamePattern - strlen("/A/"));
            return false;
        }
        note("tag", tag.getString());
        note("attrName", name.getString());
        note("attrValue", pattern.getString());
        return moveTo(m_node->searchForAttribute(nullptr, tag.getString(), name.getString(), true, pattern.getString()),
                      "No descendent with this tag and attribute + value.");
    }

    bool takeIndexed(const char* step, const char* bracket) {
        int index = 0;
        if (!readIndex(bracket + 1, index)) return false;
        StringBuffer tag;
        // For "item[2]" the tag is "item" and the index 2; for "[2]" the tag is empty and the
        // index counts all children.
        tag.appendN(step, static_cast<unsigned int>(bracket - step));
        tag.trim2();
        if (m_log.m_verboseLogging) {
            m_log.LogDataSb("cmdWithoutIndex", tag);
            m_log.LogDataLong("idx", index);
        }
        // There cannot be more children with the tag than children in all, so the lookup is
        // spared. When creating, the walk has to go on, because childWithTag may still add the
        // element.
        if (index >= m_node->getNumChildren() && !m_create) return false;
        return moveToChild(tag.getSize() ? childWithTag(tag.getString(), index) : m_node->getChild(index));
    }

    // "*" stands for the first one, and is only for paths that may create it. Of a word the first letter counts:
    // callers write "[index]", too.
    bool readIndex(const char* text, int& index) {
        switch (*text) {
            case 'i':
            case 'I':
                // The value comes from the handle at the time of the walk, so the same path can
                // lead elsewhere after m_i has changed.
                index = m_xml.m_i;
                return true;
            case 'j':
            case 'J':
                index = m_xml.m_j;
                return true;
            case 'k':
            case 'K':
                index = m_xml.m_k;
                return true;
            case '*':
                // index is still 0 from takeIndexed, which is the first one. In a path that must
                // not create, the step fails.
                return m_create;
            default:
                break;
        }
        // The number runs up to "]" or, if that is missing, to the end of the step.
        const bool isNumber = zvReadIndex(text, findCharOrEnd(text, ']'), index);
        if (!isNumber && m_log.m_verboseLogging) m_log.LogError("Invalid array index.");
        return isNumber;
    }

    // Whatever tag stands before the brace, the first child with that content is meant: paths in use rely on it.
    bool takeByContent(const char* step, const char* brace) {
        const char* text = brace + 1;
        // The content ends at the first "}", and without one the step fails. It cannot contain
        // "|", where navigatePath cuts, nor "[", for which take looks first.
        const char* end = strchr(text, '}');
        StringBuffer unused, content;
        unused.appendN(step, static_cast<unsigned int>(brace - step));
        if (end) content.appendN(text, static_cast<unsigned int>(end - text));
        note("cmdWithoutContent", unused.getString());
        note("cmdContent", content.getString());
        return moveTo(end ? m_node->getNthChildWithContent(0, content.getString()) : nullptr,
                      "No child with this content.");
    }

    const ClsXml& m_xml;
    // Decides whether childWithTag may add elements and whether "[*]" is allowed.
    const bool m_create;
    LogBase& m_log;
    // The element reached so far. The steps use it without a check, so it must never become null;
    // moveTo sees to that.
    TreeNode* m_node;
};

TreeNode* ClsXml::navigatePath(const char* path, bool create, StringBuffer* lastStep, LogBase& log) const {
    LogContextExitor context(log, "navigatePath", log.m_verboseLogging);
    if (log.m_verboseLogging) log.LogData("path", path);
    PathWalker walker(*this, create, log);
    StringBuffer step;
    // A null or empty path takes no step and gives the element of the handle itself.
    while (path && *path) {
        const char* end = findCharOrEnd(path, '|');
        step.weakClear();
        if (!step.appendN(path, static_cast<unsigned int>(end - path))) return nullptr;
        // The caller wants the last step unwalked: for "a|b|*" the walk ends at b and lastStep
        // gets "*". For "a|" the loop ends after a, and lastStep is not set.
        if (lastStep && !*end) {
            lastStep->takeSb(step);
            break;
        }
        // Elements that earlier steps have created stay in the tree when a later step fails.
        if (!walker.take(step.getString())) return nullptr;
        // Skips the bar, or stays on the end of the text so that the loop stops.
        path = *end ? end + 1 : end;
    }
    return walker.node();
}

// Whether a path is just the tag of a child, as most are.
static bool isOneTag(const char* path) {
    // A first digit may be an index, and "." or "-" may begin ".." or "--", so these paths have to
    // be walked.
    if (!path || (*path >= '0' && *path <= '9') || *path == '.' || *path == '-') return false;
    const char* p = path;
    while (isXmlNameByte(*p)) ++p;
    // At least one byte, and nothing left over: a bar, bracket, brace, slash or blank sends the
    // path to the walker.
    return p != path && !*p;
}

const TreeNode* ClsXml::findAtPath(const char* path) const {
    // A shortcut for the common case: the walker would end in the same getChild, but only after
    // copying the step and testing it for every other form.
    if (isOneTag(path)) return m_tree->getChild(path);
    LogNull log;
    return navigatePath(path, false, nullptr, log);
}

TreeNode* ClsXml::getAtTagPath(const char* path, LogBase& log) const {
    StringBuffer steps(path);
    steps.trim2();
    // Without a bar or bracket the whole text is one tag, so "..", "2" and "/T/x" have no special
    // meaning here. In "..|" the bar makes it a path that leads to the parent.
    bool isTag = !strpbrk(steps.getString(), "|[");
    return isTag ? m_tree->getChild(steps.getString()) : navigatePath(steps.getString(), false, nullptr, log);
}

bool ClsXml::dereferenceTagPath(const char* path, PathEnd& out, LogBase& log) const {
    StringBuffer steps(path);
    steps.trim2();
    // A path that ends with "]" or "|" names one element and is followed whole; out.tag is then
    // not set.
    out.isElement = steps.lastChar() == ']' || steps.lastChar() == '|';
    // For "a|b" the tag is "b" and the node is a. For "b" alone there is nothing to pop, so the
    // tag is "b" and the node is the handle's own element.
    if (out.isElement || steps.pop('|', out.tag)) {
        out.node = getAtTagPath(steps.getString(), log);
    } else {
        out.tag.takeSb(steps);
        out.node = m_tree;
    }
    return out.node != nullptr;
}

TreeNode* ClsXml::appendAtTagPath(const char* path, const char* content, LogBase& log, bool unlessThere) {
    StringBuffer steps(path), tag;
    steps.trim2();
    TreeNode* parent = m_tree;
    // Only the steps before the last are walked; the last is the tag of the new child, so "[" or
    // ".." has no meaning in it.
    if (steps.pop('|', tag)) {
        // Others who create elements leave blanks out.
        parent = steps.containsChar(' ') ? navigatePath(steps.getString(), false, nullptr, log) : nullptr;
        steps.replaceCharAnsi(' ', '_');
        // The path as written is tried first, without creating, so "my rec|n" uses an existing "my
        // rec". Only if that fails are the steps walked with "_" and missing ones created.
        if (!parent) parent = navigatePath(steps.getString(), true, nullptr, log);
    } else {
        tag.takeSb(steps);
    }
    if (!parent) return nullptr;
    TreeNode* const found = unlessThere ? parent->getChild(tag.getString()) : nullptr;
    tag.replaceCharAnsi(' ', '_');
    // Without unlessThere a new child is added even if one with the same tag exists, so a repeated
    // call gives a second one. Null content is stored as empty.
    return found ? found : TreeNode::createNode2(parent, tag.getString(), content ? content : "");
}

// ---- Paths that say what to do at their end ----

bool ClsXml::zelvanePath(const char* path, StringBuffer& out, LogBase& log) {
    Call call(*this);
    // Cleared before the path is followed, so out is empty after a failure and after "$".
    out.clear();
    if (!call || !path) return false;
    LogContextExitor context(log, "zelvanePath", log.m_verboseLogging);
    StringBuffer command;
    TreeNode* node = navigatePath(path, false, &command, log);
    if (!node) return false;
    switch (command.charAt(0)) {
        // There is no command when the path is empty or ends with "|". That it leads to an element
        // is enough for success, and out stays empty.
        case '\0':
            return true;
        case '*':
            if (log.m_verboseLogging) log.LogInfo("Return content.");
            return node->copyDecodeContent(out);
        case '$':
            if (log.m_verboseLogging) log.LogInfo("Navigate.");
            // From here on the handle points at the element found, which is why this method is not
            // const.
            return moveTo(node);
        case '(':
            break;
        default:
            return failWith(log, "Invalid return command in Zelvane XML path.");
    }
    // "(id)" is cut to "(id", and the name begins after the bracket: "id". name points into
    // command, which must not change while it is in use.
    command.chopAtFirstChar(')');
    const char* name = command.getString() + 1;
    if (log.m_verboseLogging) log.LogData("ReturnAttribute", name);
    const char* value = node->attributeValue(name);
    if (!value && log.m_verboseLogging) {
        log.LogError("Attribute not found");
        log.LogData("attrName", name);
    }
    return value && out.append(value);
}

bool ClsXml::ZelvanePath(const XString& path, XString& out) {
    Frame frame(*this, "ZelvanePath");
    StringBuffer result;
    bool ok = frame && orNotFound(zelvanePath(path.getUtf8(), result, m_log), m_log);
    // out takes the result before ok is tested, so it holds no old text after a failure.
    return out.takeFromUtf8Sb(result) && ok;
}

// ---- Reading ----

bool ClsXml::getChildContentUtf8(const char* tagPath, StringBuffer& out, bool append) const {
    Call call(*this);
    // copyDecodeContent appends, so this clearing is all that append decides. It happens before
    // the lookup, so a missing element leaves out empty.
    if (!append) out.clear();
    const TreeNode* node = call ? findAtPath(tagPath) : nullptr;
    return node && node->copyDecodeContent(out);
}

bool ClsXml::GetChildContent(const XString& tagPath, XString& out) {
    Call call(*this, "GetChildContent");
    const TreeNode* node = call ? orNotFound(findAtPath(tagPath.getUtf8()), m_log) : nullptr;
    // Plain content needs no decoding and goes to out straight from the node, without the buffer
    // below. A missing element takes the way below, which leaves out empty.
    if (node && node->contentIsPlain())
        return out.setFromUtf8N(node->getContentPtr(), static_cast<int>(node->getContentSize()));
    StringBuffer text;
    const bool found = node && node->copyDecodeContent(text);
    return out.takeFromUtf8Sb(text) && found;
}

bool ClsXml::GetChildContentSb(const XString& tagPath, ClsStringBuilder& out) {
    Frame frame(*this, "GetChildContentSb");
    StringBuffer text;
    // The text is added to what the builder holds, and if the element is missing the builder is
    // not touched.
    return frame && orNotFound(getChildContentUtf8(tagPath.getUtf8(), text, true), m_log) &&
           out.m_str.appendSbUtf8(text);
}

int ClsXml::getChildIntValue(const char* tagPath) const {
    Call call(*this);
    // -1 tells a call that could not start from a missing element, which gives 0. GetChildIntValue
    // gives 0 when its Frame fails.
    if (!call) return -1;
    const TreeNode* node = findAtPath(tagPath);
    return node ? node->getContentIntValue() : 0;
}

int ClsXml::GetChildIntValue(const XString& tagPath) {
    Frame frame(*this, "GetChildIntValue");
    return frame ? getChildIntValue(tagPath.getUtf8()) : 0;
}

bool ClsXml::getChildBoolValue(const char* tagPath) const {
    StringBuffer text;
    // "True" and "2" count as true, "0" as false. The buffer is new, so appending needs no
    // clearing.
    return getChildContentUtf8(tagPath, text, true) && (text.equalsIgnoreCase("true") || text.intValue() != 0);
}

bool ClsXml::GetChildBoolValue(const XString& tagPath) {
    Frame frame(*this, "GetChildBoolValue");
    return frame && getChildBoolValue(tagPath.getUtf8());
}

bool ClsXml::GetChildAttrValue(const XString& tagPath, const XString& name, XString& out) {
    Call call(*this, "GetChildAttrValue");
    const TreeNode* node = call ? findAtPath(tagPath.getUtf8()) : nullptr;
    // value is null for a missing element as well as for a missing attribute, and out is set from
    // it before the check that reports it.
    const char* value = node ? node->attributeValue(name.getUtf8()) : nullptr;
    return out.setFromUtf8(value) && orNotFound(value, m_log);
}

int ClsXml::NumChildrenAt(const XString& tagPath) {
    Call call(*this, "NumChildrenAt");
    // -1 means that nothing is there, 0 an element without children. An empty path counts the
    // children of this element.
    const TreeNode* node = call ? navigatePath(tagPath.getUtf8(), false, nullptr, m_log) : nullptr;
    return node ? node->getNumChildren() : -1;
}

// ---- Writing ----

bool ClsXml::updateChildContent(const char* tagPath, const char* content) {
    Call call(*this);
    LogNull log;
    // Missing elements on the way are created, so "a|b" works on an empty element. An empty path
    // sets the content of the element itself.
    TreeNode* node = call ? navigatePath(tagPath, true, nullptr, log) : nullptr;
    return node && node->setTnContentUtf8(content);
}

bool ClsXml::updateChildContentInt(const char* tagPath, int value) {
    return updateChildContent(tagPath, decimal(value).getString());
}

bool ClsXml::updateChildContentBool(const char* tagPath, bool value) {
    // getChildBoolValue reads "1" back as true and "0" as false.
    return updateChildContent(tagPath, value ? "1" : "0");
}

void ClsXml::UpdateChildContent(const XString& tagPath, const XString& content) {
    Call call(*this, "UpdateChildContent");
    // withLegalTags comes between walking and writing, because the walk may have created elements
    // from tags in the caller's path.
    TreeNode* node = call ? withLegalTags(navigatePath(tagPath.getUtf8(), true, nullptr, m_log), m_tree) : nullptr;
    if (node) node->setTnContentUtf8(content.getUtf8());
}

void ClsXml::UpdateChildContentInt(const XString& tagPath, int value) {
    Call call(*this, "UpdateChildContentInt");
    TreeNode* node = call ? withLegalTags(navigatePath(tagPath.getUtf8(), true, nullptr, m_log), m_tree) : nullptr;
    if (node) node->setTnContentUtf8(decimal(value).getString());
}

void ClsXml::logNoElement(const XString& tagPath) {
    m_log.LogDataX("tagPath", tagPath);
    m_log.LogError("No element found at tagPath");
}

bool ClsXml::UpdateAt(const XString& tagPath, bool create, const XString& content) {
    Call call(*this, "UpdateAt");
    if (!call) return false;
    TreeNode* node = withLegalTags(navigatePath(tagPath.getUtf8(), create, nullptr, m_log), m_tree);
    // Without create a missing step ends up here, so the path is logged before the failure.
    if (!node) logNoElement(tagPath);
    bool ok = node && node->setTnContentUtf8(content.getUtf8());
    if (!ok) logSuccessFailure(false);
    return ok;
}

bool ClsXml::updateAttrAt(const char* tagPath, bool create, const char* name, const char* value, LogBase& log) {
    Call call(*this);
    TreeNode* node = call ? navigatePath(tagPath, create, nullptr, log) : nullptr;
    // The lengths are passed along with the texts. Like the other methods with a small letter,
    // this makes no check of the name.
    return node && node->updateAttribute2(name, zvStrLen(name), value, zvStrLen(value));
}

bool ClsXml::updateAttrAt_noLog(const char* tagPath, bool create, const char* name, const char* value) {
    LogNull log;
    return updateAttrAt(tagPath, create, name, value, log);
}

bool ClsXml::UpdateAttrAt(const XString& tagPath, bool create, const XString& name, const XString& value) {
    Call call(*this, "UpdateAttrAt");
    // The name is checked before the path is walked, because with create the walk may add
    // elements, and a bad name must not leave any behind.
    if (!call || !isXmlName(name.getUtf8(), m_log)) return false;
    TreeNode* node = withLegalTags(navigatePath(tagPath.getUtf8(), create, nullptr, m_log), m_tree);
    if (!node) logNoElement(tagPath);
    bool ok = node &&
              node->addAttribute2(name.getUtf8(), zvStrLen(name.getUtf8()), value.getUtf8(), zvStrLen(value.getUtf8()));
    if (!ok) logSuccessFailure(false);
    return ok;
}
