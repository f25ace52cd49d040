// Every "<" that could begin a tag is taken for one, wherever it stands, and none is left inside a tag. So a browser,
// whatever it takes for comments and raw text, finds no tag that hasn't been looked at here.
#include "mail/mht/ActiveContent.h"

#include <algorithm>
#include <cstdlib>

#include "mail/mht/MarkupTag.h"
#include "mail/mht/MhtText.h"

namespace {

// The next character of an attribute's value, as far as a scheme's name needs it.
unsigned int takeCharacter(std::string_view& value) {
    constexpr struct {
        std::string_view name;
        char character;
    } kNamed[] = {{"&colon;", ':'}, {"&Tab;", '\t'}, {"&NewLine;", '\n'}};
    for (const auto& named : kNamed) {
        if (value.substr(0, named.name.size()) != named.name) continue;
        value.remove_prefix(named.name.size());
        return static_cast<unsigned char>(named.character);
    }
    size_t length = 1;
    unsigned long long character = static_cast<unsigned char>(value[0]);
    if (value.size() > 2 && value.substr(0, 2) == "&#") {
        const bool isHex = (value[2] | 0x20) == 'x';
        const char* const digits = value.data() + 2 + isHex;
        char* end = nullptr;
        character = strtoull(digits, &end, isHex ? 16 : 10);
        length = std::min(value.size(), static_cast<size_t>(end - value.data()) + (*end == ';'));
    }
    value.remove_prefix(length);
    return character < 128 ? static_cast<unsigned int>(character) : 128;
}

bool isScriptUrl(std::string_view value) {
    StringBuffer scheme;
    while (!value.empty() && scheme.getSize() < strlen("javascript:")) {
        const unsigned int character = takeCharacter(value);
        if (character > ' ') scheme.appendChar(static_cast<char>(character));
    }
    return scheme.beginsWithIgnoreCase("javascript:") || scheme.beginsWithIgnoreCase("vbscript:");
}

// One that begins with "=" would become the value of the attribute before a removed one.
bool mustGo(const MarkupTag::Attribute& attribute) {
    const char* const name = attribute.name.data();
    return beginsNoCase(name, "on") || *name == '=' || beginsNoCase(name, "srcdoc") || isScriptUrl(attribute.value);
}

void appendEscaped(const char* from, const char* to, StringBuffer& out) {
    for (; from != to; ++from) *from == '<' ? out.append("&lt;") : out.appendChar(*from);
}

void appendTag(MarkupTag& tag, StringBuffer& out) {
    out.appendChar('<');
    const char* kept = tag.begin() + 1;
    for (MarkupTag::Attribute attribute; tag.nextAttribute(attribute);) {
        if (!mustGo(attribute)) continue;
        appendEscaped(kept, attribute.name.data(), out);
        kept = attribute.end;
    }
    appendEscaped(kept, tag.end(), out);
}

// What stood before and behind a removed element mustn't join to a tag.
void closeGap(StringBuffer& out) {
    const unsigned int size = out.getSize();
    if (out.lastChar() == '<' || (size >= 2 && out.charAt(size - 2) == '<' && out.lastChar() == '/'))
        out.appendChar(' ');
}

}  // namespace

bool removeActiveContent(StringBuffer& html) {
    StringBuffer out;
    CloserSearch scriptEnd("</script");
    const char* p = html.getString();
    while (const char* const next = strchr(p, '<')) {
        const bool isTag = MarkupTag::beginsAt(next);
        appendRange(p, next + !isTag, out);
        p = next + 1;
        if (!isTag) continue;
        MarkupTag tag(next);
        p = tag.end();
        if (!tag.isWhole()) {
            appendEscaped(next, p, out);
        } else if (tag.is("script")) {
            if (const char* const end = tag.isEndTag() ? nullptr : scriptEnd.behind(p)) p = end;
            closeGap(out);
        } else {
            appendTag(tag, out);
        }
    }
    if (!out.append(p) || out.isIncomplete()) return false;
    html.takeSb(out);
    return true;
}
