#include "mail/mht/ReferenceMap.h"

#include <algorithm>

#include "core/codings/_zvUrlEncode.h"
#include "mail/mht/MarkupTag.h"
#include "mail/mht/MhtText.h"

namespace {

// Of what is looked up. Nothing longer is searched for its end, so hostile text costs no more than any other.
constexpr size_t kLongestId = 256, kLongestReference = 4096, kLongestSrcset = 65536;

std::string loosely(const char* reference) {
    StringBuffer text(reference);
    text.replaceAllOccurancesNoCase("&amp;", "&");
    _zvUrlEncode::urlDecodeSb(text);
    text.replaceCharAnsi('\\', '/');
    std::string key(text.getString());
    for (char& c : key) c = c >= 'A' && c <= 'Z' ? static_cast<char>(c | 0x20) : c;
    return key;
}

size_t spanWithout(const char* text, const char* stops, size_t most) {
    size_t length = 0;
    while (length < most && !strchr(stops, text[length])) ++length;
    return length;
}

// Whether the text before the sign, blanks aside, ends with the word.
bool follows(const char* sign, const char* word, const char* text) {
    while (sign != text && sign[-1] == ' ') --sign;
    const size_t length = strlen(word);
    return static_cast<size_t>(sign - text) >= length && beginsNoCase(sign - length, word);
}

// The end of a quoting, also of one as "&quot;".
bool isQuote(char c) { return c == '"' || c == '\'' || c == ';'; }

// Quotes of its own would end the attribute that a url() or a srcset may stand in.
void appendEncoded(const std::string& path, StringBuffer& out) {
    for (const char& c : path) {
        if (strchr(" ()',", c)) {
            _zvUrlEncode::urlEncodeOAuth1(&c, 1, out);
        } else {
            out.appendChar(c);
        }
    }
}

void appendPath(const std::string& path, char before, StringBuffer& out) {
    if (before == '(') return appendEncoded(path, out);
    const char* const quote = !isQuote(before) && path.find_first_of(" ()") != path.npos ? "\"" : "";
    out.append3(quote, path.c_str(), quote);
}

}  // namespace

void ReferenceMap::addPart(const StringBuffer& htmlPath) { m_parts.push_back({htmlPath.getString()}); }

void ReferenceMap::addContentId(const StringBuffer& id) {
    if (id.getSize() == 0 || id.getSize() > kLongestId) return;
    m_contentIds.emplace(id.getString(), m_parts.size() - 1);
    m_idLengths.insert(id.getSize());
}

void ReferenceMap::addReference(Closeness closeness, const char* reference) {
    if (!*reference) return;
    m_exact[closeness].emplace(reference, m_parts.size() - 1);
    m_loose[closeness].emplace(loosely(reference), m_parts.size() - 1);
}

// The longest that the text begins with, as a whole word.
ReferenceMap::Part* ReferenceMap::findContentId(const char* id, const char*& end) {
    const size_t available = spanWithout(id, "\"<>", kLongestId);
    for (const size_t length : m_idLengths) {
        // An entity or the end of a declaration may follow.
        if (length > available || (StringBuffer::isCidChar(id[length]) && id[length] != '&' && id[length] != ';'))
            continue;
        if (const auto found = m_contentIds.find({id, length}); found != m_contentIds.end()) {
            end = id + length;
            return &m_parts[found->second];
        }
    }
    return nullptr;
}

ReferenceMap::Part* ReferenceMap::findReference(const std::string& reference, bool mayBeName) {
    const std::string loose = loosely(reference.c_str());
    for (int kind = 0; kind < (mayBeName ? kNumKinds : kName); ++kind) {
        if (const auto found = m_exact[kind].find(reference); found != m_exact[kind].end())
            return &m_parts[found->second];
        if (const auto found = m_loose[kind].find(loose); found != m_loose[kind].end() && !loose.empty())
            return &m_parts[found->second];
    }
    return nullptr;
}

// These three answer where the search goes on. What they replace is written into `out`, with all since `written`, which
// moves behind it.

const char* ReferenceMap::replaceCid(const char* colon, const char* text, const char*& written, StringBuffer& out) {
    const char* const start = colon - 3;
    const char before = start == text ? ' ' : start[-1];
    const char* end = nullptr;
    Part* const part = StringBuffer::isAlphaNumeric(before) ? nullptr : findContentId(colon + 1, end);
    if (!part) return colon + 1;
    appendRange(written, start, out);
    appendPath(part->path, before, out);
    part->isReferenced = true;
    written = end;
    return end;
}

const char* ReferenceMap::replaceValue(const char* value, const char* stops, bool mayBeName, const char*& written,
                                       StringBuffer& out) {
    const char* start = value + strspn(value, " ");
    char before = value[-1];
    const char* entity = nullptr;
    if (*start == '"' || *start == '\'') {
        before = *start++;
        stops = before == '"' ? "\"" : "'";
    }
    for (const char* quote : {"&quot;", "&#39;"}) {
        if (beginsNoCase(start, quote)) entity = quote;
    }
    if (entity) {
        start += strlen(entity);
        before = ';';
    }
    std::string reference(start, spanWithout(start, stops, kLongestReference));
    if (entity) reference.resize(std::min(reference.find(entity), reference.size()));
    Part* const part = findReference(reference, mayBeName);
    if (!part) return beginsNoCase(start, "cid:") ? start : start + reference.size();
    appendRange(written, start, out);
    appendPath(part->path, before, out);
    part->isReferenced = true;
    written = start + reference.size();
    return written;
}

const char* ReferenceMap::replaceSrcset(const char* value, const char*& written, StringBuffer& out) {
    const char* start = value + strspn(value, " ");
    const char quote[] = {*start, 0};
    const bool isQuoted = *start == '"' || *start == '\'';
    const char* const stops = isQuoted ? quote : " \t\r\n>";
    start += isQuoted;
    const std::string set(start, spanWithout(start, stops, kLongestSrcset));
    const char* copied = set.c_str();
    StringBuffer rewritten;
    for (SrcsetCandidate candidate(copied); candidate.size > 0; candidate = SrcsetCandidate(candidate.next)) {
        const std::string reference(candidate.url, candidate.size);
        const char* end = nullptr;
        Part* const part = beginsNoCase(reference.c_str(), "cid:") ? findContentId(reference.c_str() + 4, end)
                                                                   : findReference(reference, true);
        if (!part) continue;
        appendRange(copied, candidate.url, rewritten);
        appendEncoded(part->path, rewritten);
        part->isReferenced = true;
        copied = candidate.url + candidate.size;
    }
    if (rewritten.getSize() == 0) return start + set.size();
    appendRange(written, start, out);
    out.append2(rewritten.getString(), copied);
    written = start + set.size();
    return written;
}

bool ReferenceMap::rewrite(StringBuffer& html) {
    if (m_parts.empty()) return true;
    StringBuffer out;
    const char* const text = html.getString();
    const char* written = text;
    for (const char* p = text; (p = strpbrk(p, "=(:"));) {
        const bool isSource = *p == '=' && (follows(p, "src", written) || follows(p, "poster", written));
        if (*p == '=' && follows(p, "srcset", written)) {
            p = replaceSrcset(p + 1, written, out);
        } else if (isSource || (*p == '=' && (follows(p, "href", written) || follows(p, "background", written)))) {
            p = replaceValue(p + 1, " \t\r\n>", isSource, written, out);
        } else if (*p == '(' && follows(p, "url", written)) {
            p = replaceValue(p + 1, ")", false, written, out);
        } else if (*p == ':' && p - written >= 3 && beginsNoCase(p - 3, "cid")) {
            p = replaceCid(p, text, written, out);
        } else {
            ++p;
        }
    }
    if (!out.append(written) || out.isIncomplete()) return false;
    html.takeSb(out);
    return true;
}
