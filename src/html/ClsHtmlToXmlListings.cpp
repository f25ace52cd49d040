// The links and forms of converted HTML.
#include <initializer_list>

#include "html/_zvHtml.h"
#include "html/ClsHtmlToXml.h"
#include "objects/ClsStringArray.h"
#include "xml/ClsXmlCall.h"

static const char* valueOf(const TreeNode& element, const char* name, const char* otherName = nullptr) {
    const char* value = element.attributeValue(name);
    if ((!value || !*value) && otherName) value = element.attributeValue(otherName);
    return value ? value : "";
}

static void makeOneLine(StringBuffer& text) {
    text.replaceCharAnsi('\r', ' ');
    text.replaceCharAnsi('\n', ' ');
    text.trimInsideSpaces();
    text.trim2();
}

static bool getLinkText(const TreeNode& link, XString& out) {
    StringBuffer text, pictures;
    for (const TreeNode* node = &link; node; node = node->nextBelow(&link)) {
        if (node->tagEquals("text") && text.appendChar(' ')) node->copyDecodeContent(text);
        if (node->tagEquals("img")) pictures.append2(" ", valueOf(*node, "alt", "ALT"));
    }
    text.append(pictures);
    if (text.isIncomplete() || pictures.isIncomplete()) return false;
    makeOneLine(text);
    return out.takeFromUtf8Sb(text) && out.toLowerCase();
}

bool ClsHtmlToXml::GetLinks(const ClsXml& tree, ClsStringArray& urls, ClsStringArray& texts) {
    const ClsXml::Call top(tree);
    urls.put_Unique(false);
    texts.put_Unique(false);
    for (const char* tag : {"a", "area"}) {
        for (const TreeNode* node = top.node(); node; node = node->nextBelow(top.node())) {
            if (!node->tagEquals(tag)) continue;
            StringBuffer url(valueOf(*node, "href", "HREF"));
            if (url.getSize() == 0) continue;
            _zvHtml::hexDecodeString(url);
            url.trim2();
            XString text;
            if (!getLinkText(*node, text) || !urls.appendUtf8(url.getString()) || !texts.Append(text)) return false;
        }
    }
    return bool(top);
}

static void listFormElement(const TreeNode& element, StringBuffer& out) {
    const auto line = [&](const char* label, const char* name) { out.append3(label, valueOf(element, name), "\n"); };
    if (element.tagEquals("form")) {
        line("--form\nName:", "name");
        line("Action:", "action");
    } else if (element.tagEquals("input")) {
        if (element.hasAttributeWithValue("type", "submit") || element.hasAttributeWithValue("type", "reset")) return;
        line("----input\nType:", "type");
        line("Name:", "name");
        line("Value:", "value");
    } else if (element.tagEquals("select")) {
        line("----select\nName:", "name");
    } else if (element.tagEquals("textarea")) {
        line("----textarea\nName:", "name");
    } else if (element.tagEquals("option")) {
        StringBuffer text;
        if (const TreeNode* first = element.getFirstChild()) first->copyDecodeContent(text);
        makeOneLine(text);
        line("------option\nValue:", "value");
        out.append3("Text:", text.getString(), "\n");
    }
}

bool ClsHtmlToXml::GetForms(const ClsXml& tree, StringBuffer& out) {
    const ClsXml::Call top(tree);
    for (const TreeNode* node = top.node(); node; node = node->nextBelow(top.node())) listFormElement(*node, out);
    return top && !out.isIncomplete();
}
