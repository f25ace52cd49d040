#include <climits>
#include <cstring>
#include <utility>

#ifdef __SSE2__
#include <emmintrin.h>
#endif

#include "codec/KnownFormat.h"
#include "core/log/LogBase.h"
#include "core/platform/CpuFeatures.h"
#include "core/platform/Portable.h"
#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"
#include "json/_zvJsonDoc.h"
#include "json/_zvJsonQuotes.h"
#include "json/_zvJsonStack.h"

static bool isWhite(char c) { return static_cast<unsigned char>(c) <= ' '; }

// Builds a document's tree in one pass. Values of containers that are still open lie on a stack; when a container ends,
// they move to memory of exactly their size.
class _zvJsonParser {
  public:
    // Texts that don't fit into values move to `keep`, where there is room for all of the input. It may be the input
    // itself, or null: then they get memory of the pool.
    _zvJsonParser(_zvJsonDoc& doc, const DataBuffer& input, char* keep, const _zvJsonDoc::ParseOptions& options,
                  TextFault& fault)
        : m_doc(doc),
          m_options(options),
          m_fault(fault),
          m_text(reinterpret_cast<const char*>(input.getData2())),
          m_end(m_text + input.getSize()),
          m_roomyEnd(input.getSize() > kFewBytes ? m_end - kFewBytes : m_text),
          m_keep(keep),
          m_nextKept(keep),
          m_inPlace(keep == m_text),
          m_stack(doc.isSecure()),
          m_quotes(m_text, input.getSize()) {}

    _zvJsonDoc::ParseResult run(_zvJsonNode* target) {
#ifdef __x86_64__
        if (CpuFeatures::get().bmi2) return walkBmi2(target);
#endif
        return walkPortable(target);
    }
    unsigned int numKept() const { return static_cast<unsigned int>(m_nextKept - m_keep); }

  private:
    static constexpr ptrdiff_t kFewBytes = 32;
    struct Open;

    _zvJsonDoc::ParseResult walk(_zvJsonNode* target);
    _zvJsonDoc::ParseResult walkPortable(_zvJsonNode* target);
#ifdef __x86_64__
    __attribute__((target("bmi,bmi2"))) _zvJsonDoc::ParseResult walkBmi2(_zvJsonNode* target);
#endif
    void note(const char* p, bool isLoss = false);
    const char* skipNothing(const char* p, const char* end, bool (&separates)(char) = isWhite);
    void passOver(const char* p, const char* end);  // notes whether something is lost
    bool isNumber(const _zvJsonValue& value) const;
    const char* readGap(const char* p, bool inObject, bool isFirst);
    const char* nextColon(const char* p);
    bool store(const char* p, const char* end, bool isString, uint64_t& out);
    bool storeAny(const char* p, const char* end, bool isString, uint64_t& out);
    bool storeLowerCase(const char* p, const char* end, uint64_t& out);
    bool isVariable(const char* p) const;
    __attribute__((always_inline)) bool close(Open& open);
    // These answer where they came to, and null when the text is cut off there or memory is short.
    const char* enterDocument();
    __attribute__((always_inline)) const char* toName(const char* p, const char* end, const Open& open, bool& closes);
    __attribute__((always_inline)) const char* toElement(const char* p, const char* end, const Open& open,
                                                         bool& closes);
    __attribute__((always_inline)) const char* readName(const char* p, const char* end, Open& open);
    const char* readVariable(const char* p, const uint64_t& name, uint64_t& out);
    __attribute__((always_inline)) const char* readBareText(const char* p, const char* end, uint64_t& out);
    bool fill(_zvJsonNode* node, const uint64_t* words, size_t numWords);
    bool makeNode(const uint64_t* words, size_t numWords, bool isObject, uint64_t& out);

    _zvJsonDoc& m_doc;
    const _zvJsonDoc::ParseOptions& m_options;
    TextFault& m_fault;
    const char* m_text;
    const char* m_end;
    const char* m_roomyEnd;  // up to here a few bytes can be read at once
    char* m_keep;
    char* m_nextKept;
    bool m_inPlace;
    bool m_isMarkup = false;
    bool m_isOutOfMemory = false;
    _zvJsonStack m_stack;
    _zvJsonQuotes m_quotes;
};

namespace {

bool isBlank(char c) {
    return static_cast<unsigned char>(c) <= ' ' && (c == ' ' || c == '\t' || c == '\n' || c == '\r');
}
bool separatesElements(char c) { return isBlank(c) || c == '|'; }
// Where an array's element should begin. Some bytes that no JSON has there count, too.
inline bool beginsNoValue(char c) {
    constexpr uint64_t kOne = 1, kNone = kOne << (',' & 63) | kOne << ('|' & 63) | kOne << ('/' & 63) |
                                         kOne << (']' & 63) | kOne << ('}' & 63);
    return kNone >> (c & 63) & 1;
}
bool endsBareText(char c) { return isBlank(c) || c == ',' || c == ']' || c == '}'; }

#ifdef __SSE2__

constexpr ptrdiff_t kStep = 16;

// One bit for each of the next bytes that may end a bare text.
inline unsigned int possibleEnds(const char* p) {
    __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(p));
    __m128i blank = _mm_set1_epi8(' ');
    __m128i controls = _mm_cmpeq_epi8(_mm_min_epu8(bytes, blank), bytes);
    __m128i brackets = _mm_cmpeq_epi8(_mm_or_si128(bytes, blank), _mm_set1_epi8('}'));
    __m128i commas = _mm_cmpeq_epi8(bytes, _mm_set1_epi8(','));
    return static_cast<unsigned int>(_mm_movemask_epi8(_mm_or_si128(_mm_or_si128(controls, brackets), commas)));
}

#else

constexpr ptrdiff_t kStep = 1;

inline unsigned int possibleEnds(const char* p) { return endsBareText(*p); }

#endif

// The end of a bare text, or that of the whole.
inline const char* bareTextEnd(const char* p, const char* end) {
    while (end - p >= kStep) {
        unsigned int found = possibleEnds(p);
        p += found ? __builtin_ctz(found) : kStep;
        if (found && endsBareText(*p)) return p;
        if (found) ++p;
    }
    while (p < end && !endsBareText(*p)) ++p;
    return p;
}

// Most bare values: decimal numbers, short whole ones, and the three words.
inline bool isUsual(const _zvJsonValue& value) {
    constexpr uint64_t kEach = 0x0101010101010101, kTrue = 0x65757274, kNull = 0x6C6C756E, kFalse = 0x65736C6166;
    if (value.isDecimal()) return true;
    if (value.kind() != _zvJsonValue::kShort || value.shortLength() == 0) return false;
    const uint64_t text = value.m_bits >> 8, length = ~(~uint64_t{0} << 8 * value.shortLength());
    const uint64_t digits = (text ^ '0' * kEach) & length;
    if (((digits + 0x76 * kEach) | digits) & 0x80 * kEach) return text == kTrue || text == kFalse || text == kNull;
    return (digits & 0xFF) || length == 0xFF;  // no zero in front
}

const char* findByte(const char* p, const char* end, char c) {
    return static_cast<const char*>(memchr(p, c, static_cast<size_t>(end - p)));
}

}  // namespace

void _zvJsonParser::note(const char* p, bool isLoss) {
    m_fault.note(static_cast<size_t>(p - m_text), isLoss);
    m_doc.m_hasLosses |= isLoss;
}

// The next byte that neither separates nor is in a comment, which configuration files have; or the end.
const char* _zvJsonParser::skipNothing(const char* p, const char* end, bool (&separates)(char)) {
    while (p < end) {
        if (separates(*p)) {
            ++p;
            continue;
        }
        const bool isLine = end - p > 1 && p[0] == '/' && p[1] == '/',
                   isBlock = end - p > 1 && p[0] == '/' && p[1] == '*';
        const void* const last = isLine    ? memchr(p, '\n', static_cast<size_t>(end - p))
                                 : isBlock ? findBytes(p, static_cast<size_t>(end - p), "*/", 2)
                                           : nullptr;
        if (isLine || last) note(p);
        if (!last) return isLine ? end : p;
        p = static_cast<const char*>(last) + (isLine ? 1 : 2);
    }
    return p;
}

void _zvJsonParser::passOver(const char* p, const char* end) {
    if ((p = skipNothing(p, end)) != end) note(p, true);
}

// Of a bare text, whose place in the input may have another one by now.
bool _zvJsonParser::isNumber(const _zvJsonValue& value) const {
    const _zvJsonText text = m_doc.storedText(value);
    return _zvJsonDoc::isNumber(text.p, text.n);
}

// From the end of a value, or the beginning of an object or array, to the next value or name or to the end: whatever
// isn't one comma between two of them. In an object all goes until a quote or the closing brace. What a comment has is
// no member.
const char* _zvJsonParser::readGap(const char* p, bool inObject, bool isFirst) {
    bool (&separates)(char) = inObject ? isWhite : separatesElements;
    const char* comma = nullptr;
    while ((p = skipNothing(p, m_end, separates)) < m_end && *p == ',') {
        if (comma || isFirst) note(p);
        comma = p++;
    }
    if (p == m_end) return p;
    const bool closes = *p == '}' || (!inObject && *p == ']');
    if (inObject && !closes && *p != '"') {
        note(p, true);
        while (p < m_end && *p != '"' && *p != '}') ++p;
    } else if (!isFirst && closes == (comma != nullptr)) {
        note(closes ? comma : p);
    }
    return p;
}

// From something else behind a member's name to the next colon, whose value the member gets; or to the end. Callers
// have stored signing attributes like that: { "signingTime", "messageDigest": 1 }.
const char* _zvJsonParser::nextColon(const char* p) {
    const char* const next = skipNothing(p, m_end);
    const char* const colon = next < m_end && *next != ':' ? findByte(next, m_end, ':') : next;
    if (colon != next) note(next, true);
    return colon ? colon : m_end;
}

// Of a text of the input. Most are short, and copies of a fixed length cost least.
__attribute__((always_inline)) inline bool _zvJsonParser::store(const char* p, const char* end, bool isString,
                                                                uint64_t& out) {
    const ptrdiff_t n = end - p;
    if (p > m_roomyEnd) return storeAny(p, end, isString, out);
    if (n <= _zvJsonValue::kMaxShort) {
        out = _zvJsonValue::shortTextIn8(p, static_cast<unsigned int>(n), isString).m_bits;
        return true;
    }
    if (!isString) {
        _zvJsonValue number;
        if (!_zvJsonValue::decimal(p, static_cast<unsigned int>(n), number)) return storeAny(p, end, false, out);
        out = number.m_bits;
        return true;
    }
    if (n > kFewBytes || !m_keep || (m_inPlace && p - m_nextKept < kFewBytes)) return storeAny(p, end, true, out);
    memcpy(m_nextKept, p, kFewBytes);
    out = _zvJsonValue::span(numKept(), static_cast<unsigned int>(n), true).m_bits;
    m_nextKept += n;
    return true;
}

bool _zvJsonParser::storeAny(const char* p, const char* end, bool isString, uint64_t& out) {
    static constexpr unsigned int kLong = 256;  // from here on moving costs more than the gap is worth
    auto n = static_cast<unsigned int>(end - p);
    _zvJsonValue value;
    if (n <= _zvJsonValue::kMaxShort) {
        value = _zvJsonValue::shortText(p, n, isString);
    } else if (!isString && _zvJsonValue::decimal(p, n, value)) {
        // Nothing else is needed.
    } else if (m_keep && n <= _zvJsonValue::kMaxSpan) {
        if (m_inPlace && n >= kLong) {
            m_nextKept = m_keep + (p - m_text);
        } else {
            memmove(m_nextKept, p, n);
        }
        value = _zvJsonValue::span(numKept(), n, isString);
        m_nextKept += n;
    } else if (!m_doc.makeStored(p, n, isString, value)) {
        return false;
    }
    out = value.m_bits;
    return true;
}

bool _zvJsonParser::storeLowerCase(const char* p, const char* end, uint64_t& out) {
    XString name;
    auto n = static_cast<unsigned int>(end - p);
    if (!name.setFromUtf8N(p, static_cast<int>(n))) return false;
    name.toLowerCase();
    const StringBuffer& lower = name.getUtf8Sb();
    if (m_keep && lower.getSize() > n) return storeAny(p, end, true, out);  // there is no room for a longer name
    if (m_inPlace) {
        char* place = m_keep + (p - m_text);
        memcpy(place, lower.getString(), lower.getSize());
        return storeAny(place, place + lower.getSize(), true, out);
    }
    return storeAny(lower.getString(), lower.getString() + lower.getSize(), true, out);
}

bool _zvJsonParser::fill(_zvJsonNode* node, const uint64_t* words, size_t numWords) {
    size_t count = numWords / node->slotsPerEntry();
    if (count == 0) return true;
    if (count > INT_MAX) return false;
    auto* slots = static_cast<_zvJsonValue*>(m_doc.m_pool.allocate(numWords * sizeof *words));
    if (!slots) return false;
    memcpy(static_cast<void*>(slots), words, numWords * sizeof *words);
    _zvJsonDoc::setSlots(node, slots, static_cast<unsigned int>(count), count);
    node->m_bits |= _zvJsonNode::kHadMembers;
    return true;
}

inline bool _zvJsonParser::makeNode(const uint64_t* words, size_t numWords, bool isObject, uint64_t& out) {
    static constexpr size_t kFewWords = 16;
    _zvJsonValue value = _zvJsonDoc::makeEmpty(isObject);
    if (numWords > kFewWords) {
        _zvJsonNode* node = m_doc.nodeOf(value);
        if (!node || !fill(node, words, numWords)) return false;
    } else if (numWords) {
        // The node and its slots are two blocks of the pool that come together.
        auto* node = static_cast<_zvJsonNode*>(m_doc.m_pool.allocate(sizeof(_zvJsonNode) + numWords * sizeof *words));
        if (!node) return false;
        auto* slots = reinterpret_cast<uint64_t*>(node + 1);
        auto count = static_cast<uint32_t>(isObject ? numWords / 2 : numWords);
        *node = {
            reinterpret_cast<uintptr_t>(slots) | (isObject ? _zvJsonNode::kIsObject : 0u) | _zvJsonNode::kHadMembers,
            count, count};
        size_t i = 0;
        for (; i + 2 <= numWords; i += 2) memcpy(slots + i, words + i, 2 * sizeof *words);
        if (i < numWords) slots[i] = words[i];
        value = _zvJsonValue::pointer(value.kind(), node);
    }
    out = value.m_bits;
    return true;
}

// Templates have variables in place of values: "{{name}}" and "(name)".
bool _zvJsonParser::isVariable(const char* p) const { return *p == '(' || (*p == '{' && m_end - p > 1 && p[1] == '{'); }

// The second kind is kept. The first becomes a value that fits the member's name.
const char* _zvJsonParser::readVariable(const char* p, const uint64_t& name, uint64_t& out) {
    const char* const start = p;
    _zvJsonValue value;
    if (*p == '(') {
        while (p < m_end && *p != ')' && *p != '\n' && *p != '\r') ++p;
        if (m_end - p < 2) return nullptr;
        ++p;
        m_isOutOfMemory = !m_doc.makeName(start, static_cast<unsigned int>(p - start), value);  // it may hold quotes
        out = value.m_bits;
        return m_isOutOfMemory ? nullptr : p;
    }
    const _zvJsonValue& storedName = reinterpret_cast<const _zvJsonValue&>(name);
    StringBuffer text;
    m_doc.appendText(storedName, text);
    if (text.endsWithIgnoreCase("Id")) {
        value = _zvJsonValue::shortText("123", 3, false);
    } else {
        const _zvJsonText inside = m_doc.storedText(storedName);
        text.setString("{{");
        text.appendN(inside.p, inside.n);
        text.append("}}");
        m_isOutOfMemory = !m_doc.makeStored(text.getString(), text.getSize(), true, value);
    }
    out = value.m_bits;
    const void* const found = findBytes(p + 2, static_cast<size_t>(m_end - p - 2), "}}", 2);
    return m_isOutOfMemory ? nullptr : found ? static_cast<const char*>(found) + 2 : m_end - 1;
}

// Behind the bracket that begins the document; null when there is none.
const char* _zvJsonParser::enterDocument() {
    const bool hasMark = m_end - m_text >= 3 && !memcmp(m_text, "\xef\xbb\xbf", 3);
    const char* const begin = m_text + (hasMark ? 3 : 0);
    if (begin < m_end && *begin == '{' && !m_options.isArray) return begin + 1;
    const char* const first = skipNothing(begin, m_end);
    if (first == m_end) return nullptr;
    if (m_options.isArray) return *first == '[' ? first + 1 : nullptr;
    m_isMarkup = *first == '<';
    // A page has braces, too, in its styles and scripts.
    if (m_isMarkup && isHtmlPage(first, static_cast<size_t>(m_end - first))) return nullptr;
    const char* const brace = findByte(first, m_end, '{');
    if (!brace) return nullptr;
    passOver(first, brace);
    return brace + 1;
}

// The containers that are still open. The values of each lie behind its own place, which says meanwhile where the
// container around it has its place, and in bit 0 whether this one is an object. An object has two words a member.
struct _zvJsonParser::Open {
    static constexpr size_t kRoom = 4;  // for what comes in one round

    explicit Open(_zvJsonStack& stack) : stack(stack) { update(); }
    bool makeRoom() {
        stack.m_size = static_cast<size_t>(top - words);
        if (!stack.reserve(kRoom)) return false;
        update();
        return true;
    }
    void update() {
        words = stack.m_words;
        limit = words + stack.m_capacity - kRoom;
        top = words + stack.m_size;
    }
    void enter(uint64_t* place, bool isObject) {
        *place = current << 1 | (isObject ? 1 : 0);
        current = static_cast<size_t>(place - words);
        inObject = isObject;
        top = place + 1;
    }
    bool hasValues() const { return top != words + current + 1; }

    _zvJsonStack& stack;
    uint64_t *words, *limit, *top;
    size_t current = 0;  // the place of the innermost one
    bool inObject = true;
};

// The innermost container becomes a value. False when memory is short.
inline bool _zvJsonParser::close(Open& open) {
    uint64_t* const place = open.words + open.current;
    open.current = *place >> 1;
    if (!makeNode(place + 1, static_cast<size_t>(open.top - place - 1), open.inObject, *place)) return false;
    open.top = place + 1;
    open.inObject = open.words[open.current] & 1;
    return true;
}

// From the end of a value, or the beginning of an object, to the next name or the brace that closes the object.
inline const char* _zvJsonParser::toName(const char* p, const char* end, const Open& open, bool& closes) {
    if (p < m_roomyEnd && *p == ',' && p[1] == '"') return p + 1;  // as it is mostly
    const char* const gap = p;
    const bool isParted = p < end && *p == ',';
    if (isParted) ++p;
    while (p < end && isWhite(*p)) ++p;
    if (p >= end) return end;
    closes = *p == '}' && !isParted;
    if (closes || (*p == '"' && (isParted || !open.hasValues()))) return p;
    p = readGap(gap, true, !open.hasValues());
    closes = p < end && *p == '}';
    return p;
}

// The same in an array.
inline const char* _zvJsonParser::toElement(const char* p, const char* end, const Open& open, bool& closes) {
    const char* const gap = p;
    const bool isParted = p < end && *p == ',';
    if (isParted) ++p;
    while (p < end && isBlank(*p)) ++p;
    if (p >= end) return end;
    closes = *p == ']' && !isParted;
    if (closes || (!beginsNoValue(*p) && (isParted || !open.hasValues()))) return p;
    p = readGap(gap, false, !open.hasValues());
    closes = p < end && (*p == ']' || *p == '}');
    if (closes && *p == '}') note(p);
    return p;
}

// From a name's quote to the member's value; null when the text ends before, or memory is short.
inline const char* _zvJsonParser::readName(const char* p, const char* end, Open& open) {
    const char* const name = p + 1;
    p = m_quotes.closing(name);
    if (!p) return nullptr;
    if (!(m_options.lowerCaseNames ? storeLowerCase(name, p, *open.top) : store(name, p, true, *open.top))) {
        m_isOutOfMemory = true;
        return nullptr;
    }
    open.top[1] = _zvJsonValue::kNone;
    open.top += 2;
    ++p;
    if (p < end && *p != ':') p = nextColon(p);
    for (++p; p < end && isBlank(*p);) ++p;
    if (p < end && *p == '/') p = skipNothing(p, end, isBlank);
    return p < end ? p : nullptr;
}

// A number or a word.
inline const char* _zvJsonParser::readBareText(const char* p, const char* end, uint64_t& out) {
    const char* const behind = bareTextEnd(p, end);
    // The text is cut off: 1 stays, and "tru" goes.
    if (behind == end && !_zvJsonDoc::isBareValue(p, static_cast<unsigned int>(end - p))) return nullptr;
    m_isOutOfMemory = !store(p, behind, false, out);
    if (m_isOutOfMemory) return nullptr;
    if (!isUsual({out}) && !isNumber({out})) note(p);
    return behind;
}

__attribute__((always_inline)) inline _zvJsonDoc::ParseResult _zvJsonParser::walk(_zvJsonNode* target) {
    const char* p = enterDocument();
    if (!p) return m_options.isArray ? _zvJsonDoc::kNoArray : _zvJsonDoc::kNoObject;
    const char* const end = m_end;
    const bool hasVariables = m_options.postmanVariables;
    Open open(m_stack);
    open.enter(open.top, true);
    if (m_options.isArray) {
        *open.top++ = _zvJsonDoc::nameOfArray().m_bits;
        open.enter(open.top, false);
    }
    const size_t outermost = open.current;
    if (p < end && *p == ',') p = readGap(p, open.inObject, true);
    unsigned int depth = 0;
    bool isWhole = false;

    for (;;) {
        if (open.top > open.limit && !open.makeRoom()) return _zvJsonDoc::kNoMemory;
        bool closes = false;
        p = open.inObject ? toName(p, end, open, closes) : toElement(p, end, open, closes);
        if (p >= end) break;
        if (closes) {
            ++p;
            isWhole = open.current == outermost;
            if (isWhole) break;
            --depth;
            if (!close(open)) return _zvJsonDoc::kNoMemory;
            continue;
        }
        if (open.inObject) {
            p = readName(p, end, open);
            if (!p) break;
        }
        uint64_t* const place = open.inObject ? open.top - 1 : open.top;
        if (*p == '"') {
            const char* const text = p + 1;
            p = m_quotes.closing(text);
            if (!p) break;
            if (!store(text, p, true, *place)) return _zvJsonDoc::kNoMemory;
            ++p;
        } else if (hasVariables && open.inObject && isVariable(p)) {
            p = readVariable(p, place[-1], *place);
        } else if ((*p | 0x20) == '{') {  // or a bracket
            if (++depth > _zvJsonDoc::kMaxDepth) break;
            open.enter(place, *p++ == '{');
            if (p < end && *p == ',') p = readGap(p, open.inObject, true);
            continue;
        } else {
            p = readBareText(p, end, *place);
        }
        if (!p) break;
        open.top = place + 1;
    }
    if (m_isOutOfMemory) return _zvJsonDoc::kNoMemory;
    if (isWhole) {
        passOver(p, end);
    } else {
        note(end, true);
    }

    while (open.current != 0) {
        if (!close(open)) return _zvJsonDoc::kNoMemory;
    }
    if (m_isMarkup && !open.hasValues()) return _zvJsonDoc::kNoObject;
    if (!fill(target, open.words + 1, static_cast<size_t>(open.top - open.words - 1))) return _zvJsonDoc::kNoMemory;
    if (depth <= _zvJsonDoc::kMaxDepth) return _zvJsonDoc::kParsed;
    m_doc.removeAll(target);
    return _zvJsonDoc::kTooDeep;
}

_zvJsonDoc::ParseResult _zvJsonParser::walkPortable(_zvJsonNode* target) { return walk(target); }
#ifdef __x86_64__
_zvJsonDoc::ParseResult _zvJsonParser::walkBmi2(_zvJsonNode* target) { return walk(target); }
#endif

// Gives back the memory behind a text that turned out shorter than its buffer: pages where there are many, else by a
// copy to a smaller block.
static void giveBack(DataBuffer& text) {
    static constexpr unsigned int kSmall = 256, kLarge = 1 << 20;
    unsigned int spare = text.getBufSize() - text.getSize();
    if (spare <= kSmall || spare <= text.getSize() / 4) return;
    if (spare < kLarge || text.m_secure) {
        text.minimizeMemoryUsage();
        return;
    }
    discardPages(text.getData2() + text.getSize(), spare);
}

_zvJsonDoc::ParseResult _zvJsonDoc::parse(DataBuffer& text, bool takeText, _zvJsonNode* target,
                                          const ParseOptions& options, TextFault* fault) {
    TextFault unread;
    if (!fault) fault = &unread;
    if (text.getSize() == 0) return options.isArray ? kNoArray : kNoObject;
    forgetRecords();
    if (text.containsChar(0)) {  // whoever emits the document as a C string would lose what follows
        DataBuffer escaped;
        escaped.m_secure = text.m_secure;
        escaped.borrowData(text.getData2(), text.getSize());
        return escaped.replaceAllOccurances("", 1, "\\u0000", 6) ? parse(escaped, true, target, options, fault)
                                                                 : kNoMemory;
    }
    if (text.m_secure) setSecure();
    if (target != &m_root) {  // other nodes refer to the document's text
        _zvJsonParser parser(*this, text, nullptr, options, *fault);
        return parser.run(target);
    }
    m_parsedSize = text.getSize();
    bool taken = takeText && !text.isBorrowed();
    if (taken) {
        m_text.takeData(text);
    } else if (!m_text.ensureBuffer(text.getSize())) {
        return kNoMemory;
    }
    _zvJsonParser parser(*this, taken ? m_text : text, reinterpret_cast<char*>(m_text.getData2()), options, *fault);
    ParseResult result = parser.run(target);
    m_text.setDataSize_CAUTION(parser.numKept());
    giveBack(m_text);
    return result;
}

bool _zvJsonDoc::parseValue(const StringBuffer& text, bool object, _zvJsonValue& out) {
    DataBuffer bytes;
    bytes.m_secure = text.getSecureBuf();
    bytes.borrowData(text.getString(), text.getSize());
    ParseOptions options;
    options.isArray = !object;
    _zvJsonValue parsed = makeEmpty(true);
    _zvJsonNode* node = nodeOf(parsed);
    if (!node) return false;
    const bool ok = parse(bytes, false, node, options) == kParsed;
    if (ok && object) {
        out = parsed;
        return true;
    }
    if (ok) out = std::exchange(node->valueAt(0), {_zvJsonValue::kNone});
    release(parsed);
    return ok;
}

void _zvJsonDoc::logProblems(ParseResult result, const TextFault& fault, const DataBuffer& text, LogBase& log) {
    const auto* const begin = reinterpret_cast<const char*>(text.getData2());
    if (result == kNoObject) {
        log.LogError("No top JSON object.");
        if (text.getSize()) logKnownFormat(begin, text.getSize(), log);
    }
    if (result == kNoArray) {
        log.LogError("Unable to get array at index 0.");
        log.LogData("cause", "The text is no JSON array.");
    }
    if (result == kTooDeep) log.LogError("The JSON is nested too deeply.");
    if (result == kParsed) fault.warn("JSON", {begin, text.getSize()}, log);
}
