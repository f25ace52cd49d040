#include <climits>

#ifdef __SSE2__
#include <emmintrin.h>
#endif

#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"
#include "json/_zvJsonDoc.h"
#include "json/_zvJsonStack.h"

// Builds a document's tree in one pass. Values of containers that are still open lie on a stack; when a container ends,
// they move to memory of exactly their size.
class _zvJsonParser {
  public:
    _zvJsonParser(_zvJsonDoc& doc, char* text, unsigned int n, bool spans, const _zvJsonDoc::ParseOptions& options)
        : m_doc(doc), m_options(options), m_text(text), m_end(text + n), m_spans(spans) {}

    _zvJsonDoc::ParseResult run(_zvJsonNode* target);

  private:
    bool store(const char* p, const char* end, bool isString, uint64_t& out);
    bool storeName(char* p, char* end, uint64_t& out);
    char* readVariable(char* p, const uint64_t& name, uint64_t& out);
    bool fill(_zvJsonNode* node, const uint64_t* words, size_t numWords);
    bool makeNode(const uint64_t* words, size_t numWords, bool isObject, uint64_t& out);

    _zvJsonDoc& m_doc;
    const _zvJsonDoc::ParseOptions& m_options;
    char* m_text;
    char* m_end;
    bool m_spans;
    _zvJsonStack m_stack;
};

namespace {

bool isBlank(char c) { return c == ' ' || c == '\t' || c == '\n' || c == '\r'; }

// What ends a bare text.
struct EndOfBareText {
    constexpr EndOfBareText() {
        for (const char* c = " \t\n\r,]}"; *c; ++c) is[static_cast<unsigned char>(*c)] = true;
    }
    bool is[256] = {};
};
constexpr EndOfBareText kEnd;

// The quote that ends a text, or null. A backslash takes the next byte with it.
char* closingQuote(char* p, char* end) {
#ifdef __SSE2__
    const __m128i quote = _mm_set1_epi8('"');
    const __m128i backslash = _mm_set1_epi8('\\');
    while (end - p >= 16) {
        __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(p));
        int found = _mm_movemask_epi8(_mm_or_si128(_mm_cmpeq_epi8(bytes, quote), _mm_cmpeq_epi8(bytes, backslash)));
        if (found == 0) {
            p += 16;
            continue;
        }
        p += __builtin_ctz(static_cast<unsigned int>(found));
        if (*p == '"') return p;
        p += 2;
    }
#endif
    while (p < end) {
        if (*p == '"') return p;
        p += *p == '\\' ? 2 : 1;
    }
    return nullptr;
}

char* findByte(char* p, char* end, char c) { return static_cast<char*>(memchr(p, c, static_cast<size_t>(end - p))); }

}  // namespace

bool _zvJsonParser::store(const char* p, const char* end, bool isString, uint64_t& out) {
    auto n = static_cast<unsigned int>(end - p);
    _zvJsonValue value;
    if (n <= _zvJsonValue::kMaxShort) {
        value = _zvJsonValue::shortText(p, n, isString);
    } else if (m_spans && n <= _zvJsonValue::kMaxSpan) {
        value = _zvJsonValue::span(static_cast<unsigned int>(p - m_text), n, isString);
    } else if (!m_doc.makeStored(p, n, isString, value)) {
        return false;
    }
    out = value.m_bits;
    return true;
}

bool _zvJsonParser::storeName(char* p, char* end, uint64_t& out) {
    if (!m_options.lowerCaseNames) return store(p, end, true, out);
    XString name;
    auto n = static_cast<unsigned int>(end - p);
    if (!name.setFromUtf8N(p, static_cast<int>(n))) return false;
    name.toLowerCase();
    const StringBuffer& lower = name.getUtf8Sb();
    // Documents that keep their text have no room for a longer name.
    if (m_spans && lower.getSize() > n) return store(p, end, true, out);
    if (!m_spans) return store(lower.getString(), lower.getString() + lower.getSize(), true, out);
    memcpy(p, lower.getString(), lower.getSize());
    return store(p, p + lower.getSize(), true, out);
}

bool _zvJsonParser::fill(_zvJsonNode* node, const uint64_t* words, size_t numWords) {
    size_t count = numWords / node->slotsPerEntry();
    if (count == 0) return true;
    if (count > INT_MAX) return false;
    auto* slots = static_cast<_zvJsonValue*>(m_doc.m_pool.allocate(numWords * sizeof *words));
    if (!slots) return false;
    memcpy(static_cast<void*>(slots), words, numWords * sizeof *words);
    m_doc.setSlots(node, slots, static_cast<unsigned int>(count));
    node->m_bits |= _zvJsonNode::kHadMembers;
    return true;
}

bool _zvJsonParser::makeNode(const uint64_t* words, size_t numWords, bool isObject, uint64_t& out) {
    _zvJsonValue value = _zvJsonDoc::makeEmpty(isObject);
    if (numWords) {
        _zvJsonNode* node = m_doc.nodeOf(value);
        if (!node || !fill(node, words, numWords)) return false;
    }
    out = value.m_bits;
    return true;
}

// A template's variable in place of a value: "{{" and whatever follows until "}}". It becomes a value that fits the
// member's name.
char* _zvJsonParser::readVariable(char* p, const uint64_t& name, uint64_t& out) {
    const _zvJsonValue& storedName = reinterpret_cast<const _zvJsonValue&>(name);
    StringBuffer value;
    m_doc.appendText(storedName, value);
    if (value.endsWithIgnoreCase("Id")) {
        out = _zvJsonValue::shortText("123", 3, false).m_bits;
    } else {
        _zvJsonText text = m_doc.storedText(storedName);
        value.setString("{{");
        value.appendN(text.p, text.n);
        value.append("}}");
        _zvJsonValue stored;
        if (!m_doc.makeStored(value.getString(), value.getSize(), true, stored)) return nullptr;
        out = stored.m_bits;
    }
    for (p += 2; m_end - p >= 2; ++p) {
        if (p[0] == '}' && p[1] == '}') return p + 2;
    }
    return m_end - 1;
}

_zvJsonDoc::ParseResult _zvJsonParser::run(_zvJsonNode* target) {
    char* const end = m_end;
    char* p = findByte(m_text, end, '{');
    if (!p) return _zvJsonDoc::kNoObject;
    ++p;

    // A container's values lie behind a word that says where the one around it begins, and in bit 0 whether this one is
    // an object. An object has two words a member.
    uint64_t* words = m_stack.m_words;
    uint64_t* limit = words + m_stack.m_capacity;
    uint64_t* top = words;
    size_t current = 0;
    bool inObject = true;
    *top++ = 1;

    for (;;) {
        if (limit - top < 4) {
            m_stack.m_size = static_cast<size_t>(top - words);
            if (!m_stack.reserve(4)) return _zvJsonDoc::kNoMemory;
            words = m_stack.m_words;
            limit = words + m_stack.m_capacity;
            top = words + m_stack.m_size;
        }

        bool closes = false;
        if (inObject) {
            while (p < end && *p != '"' && *p != '}') ++p;
            if (p < end && *p == '"') {
                char* name = ++p;
                p = closingQuote(p, end);
                if (!p) break;
                if (!storeName(name, p, *top)) return _zvJsonDoc::kNoMemory;
                top[1] = 0;
                top += 2;
                ++p;
                if (p < end && *p != ':') p = findByte(p, end, ':');
                if (!p) break;
                ++p;
                while (p < end && isBlank(*p)) ++p;
            } else {
                closes = true;
            }
        } else {
            while (p < end && (isBlank(*p) || *p == ',' || *p == '|')) ++p;
            closes = p < end && (*p == ']' || *p == '}');
        }
        if (p >= end) break;

        if (closes) {
            ++p;
            uint64_t* first = words + current + 1;
            auto numWords = static_cast<size_t>(top - first);
            if (current == 0) return fill(target, first, numWords) ? _zvJsonDoc::kParsed : _zvJsonDoc::kNoMemory;
            top = words + current;
            current = *top >> 1;
            if (!makeNode(first, numWords, inObject, top[-1])) return _zvJsonDoc::kNoMemory;
            inObject = words[current] & 1;
            continue;
        }

        uint64_t* place = inObject ? top - 1 : top;
        char* start = p;
        bool stored = true;
        if (*p == '"') {
            p = closingQuote(p + 1, end);
            if (!p) break;
            stored = store(start + 1, p, true, *place);
            ++p;
        } else if (m_options.postmanVariables && inObject && *p == '{' && end - p > 1 && p[1] == '{') {
            p = readVariable(p, top[-2], *place);
            stored = p != nullptr;
        } else if (*p == '{' || *p == '[') {
            top = place + 1;
            inObject = *p++ == '{';
            *top = current << 1 | (inObject ? 1 : 0);
            current = static_cast<size_t>(top - words);
            ++top;
            continue;
        } else if (m_options.postmanVariables && inObject && *p == '(') {
            while (p < end && *p != ')' && *p != '\n' && *p != '\r') ++p;
            if (end - p < 2) break;
            stored = store(start, ++p, true, *place);
        } else {
            while (p < end && !kEnd.is[static_cast<unsigned char>(*p)]) ++p;
            if (p == end) break;
            stored = store(start, p, false, *place);
        }
        if (!stored) return _zvJsonDoc::kNoMemory;
        top = place + 1;
    }

    // The text has ended too early: what is still open ends here.
    while (current != 0) {
        uint64_t* first = words + current + 1;
        auto numWords = static_cast<size_t>(top - first);
        top = words + current;
        current = *top >> 1;
        if (!makeNode(first, numWords, *top & 1, top[-1])) return _zvJsonDoc::kNoMemory;
    }
    return fill(target, words + 1, static_cast<size_t>(top - words - 1)) ? _zvJsonDoc::kParsed : _zvJsonDoc::kNoMemory;
}

_zvJsonDoc::ParseResult _zvJsonDoc::parse(DataBuffer& text, bool takeText, _zvJsonNode* target,
                                          const ParseOptions& options) {
    if (text.getSize() == 0) return kNoObject;
    bool keepsText = target == &m_root;
    if (keepsText && takeText) {
        m_text.takeData(text);
    } else if (keepsText) {
        m_text.copy(text);
        if (m_text.getSize() != text.getSize()) return kNoMemory;
    }
    DataBuffer& source = keepsText ? m_text : text;
    _zvJsonParser parser(*this, reinterpret_cast<char*>(source.getData2()), source.getSize(), keepsText, options);
    return parser.run(target);
}

bool _zvJsonDoc::parseValue(const StringBuffer& text, bool object, _zvJsonValue& out) {
    DataBuffer bytes;
    bool ok = object || bytes.appendStr("{\"a\":");
    ok = ok && bytes.append(text) && (object || bytes.appendChar('}'));
    _zvJsonValue parsed = makeEmpty(true);
    _zvJsonNode* node = nodeOf(parsed);
    if (!ok || !node) return false;
    ok = parse(bytes, false, node, ParseOptions()) == kParsed;
    if (ok && object) {
        out = parsed;
        return true;
    }
    ok = ok && node->m_count && node->valueAt(0).kind() == _zvJsonValue::kArray;
    if (ok) {
        out = node->valueAt(0);
        node->valueAt(0) = _zvJsonValue{_zvJsonValue::kNone};
    }
    release(parsed);
    return ok;
}
