/*
 * Writes a JSON tree to the end of a string, compact or with line breaks and indentation, on
 * request without empty members or with variables replaced. Emitter::run walks the tree without
 * recursion, with the outer containers on a stack; plain values go through emitText, or in the
 * plain compact layout through emitRow, many at a time. They share one Writer, whose put and fill
 * check nothing, so a reserve has to come first. The string learns its new size when the Writer
 * grows or is destroyed, and emit takes back what was added when anything fails.
 */
#include "core/containers/_zvHashMap.h"
#include "core/strings/Indentation.h"
#include "core/strings/StringBuffer.h"
#include "json/_zvJsonDoc.h"
#include "json/_zvJsonStack.h"

namespace {

// Appends to a string through a pointer of its own, so that a piece costs little more than its copy.
class Writer {
  public:
    explicit Writer(StringBuffer& out) : m_out(out) {}
    ~Writer() { flush(); }

    bool reserve(size_t n) { return n <= static_cast<size_t>(m_end - m_next) || grow(n); }
    // These need room.
    void put(char c) { *m_next++ = c; }
    void put(const char* p, size_t n) {
        memcpy(m_next, p, n);
        m_next += n;
    }
    void putDecimal(const _zvJsonValue& value) { m_next += value.writeDecimal(m_next); }
    uint64_t size() const { return m_out.getSize() + static_cast<uint64_t>(m_next - m_start); }
    // Where to write and how much room there is, for whoever keeps the pointer himself and then says where he came.
    char* position() const { return m_next; }
    size_t room() const { return static_cast<size_t>(m_end - m_next); }
    void moveTo(char* next) { m_next = next; }
    void fill(char c, size_t n) {
        memset(m_next, c, n);
        m_next += n;
    }

  private:
    void flush() { m_out.addToSize(static_cast<unsigned int>(m_next - m_start)); }
    // Asks for as much again as the string already holds, so that repeated growth stays rare: with
    // 1000 bytes there and n = 100 the room is 1100. Close to the 32-bit limit it settles for n
    // alone, and it fails when not even that fits.
    bool grow(size_t n) {
        flush();
        // The bytes are counted by now. With the old pointers a failure below would let the
        // destructor count them a second time.
        m_start = m_next = m_end = nullptr;
        size_t room = n + m_out.getSize();
        static constexpr size_t kMinRoom = 60;  // still fits into a new string without an allocation
        if (room < kMinRoom) room = kMinRoom;
        if (room + m_out.getSize() > UINT32_MAX - 1) room = n;
        if (n + m_out.getSize() > UINT32_MAX - 1) return false;
        m_start = m_next = m_out.getAppendPtr(static_cast<unsigned int>(room));
        if (!m_start) return false;
        m_end = m_start + room;
        return true;
    }

    StringBuffer& m_out;
    char* m_start = nullptr;
    char* m_next = nullptr;
    char* m_end = nullptr;
};

class Emitter {
  public:
    Emitter(const _zvJsonDoc& doc, const _zvJsonEmitParams& params, StringBuffer& out)
        : m_doc(doc), m_params(params), m_sizeBefore(out.getSize()), m_writer(out) {}

    bool run(const _zvJsonNode* node, size_t expectedSize);

  private:
    void emitRow(const _zvJsonNode* node, unsigned int& next, bool& first);
    bool emitText(const _zvJsonValue& value);
    bool emitSubstituted(const _zvJsonValue& value);
    bool substitute(const _zvJsonValue& value, StringBuffer& out) const;
    bool isOmitted(const _zvJsonValue& value) const;
    // Two spaces a level. Beyond kIndentedLevels lines begin at the margin, so deep nesting can't
    // multiply the size of the output.
    size_t indentation() const { return m_depth <= InputLimits::kIndentedLevels ? m_depth * 2 : 0; }
    void startLine() {
        if (m_params.m_compact) return;
        if (m_params.m_crlf) m_writer.put('\r');
        m_writer.put('\n');
        m_writer.fill(' ', m_indentation.take(indentation(), m_writer.size() - m_sizeBefore));
    }
    // Has to cover what startLine writes: CR, LF and the indentation, so 8 bytes for three
    // indented levels. It depends on m_depth and must be asked after that has changed.
    size_t lineRoom() const { return m_params.m_compact ? 0 : 2 + indentation(); }

    const _zvJsonDoc& m_doc;
    const _zvJsonEmitParams& m_params;
    const uint64_t m_sizeBefore;
    Writer m_writer;
    Indentation m_indentation;
    size_t m_depth = 0;
};

constexpr size_t kFewBytes = 32;

// An object that had members and lost them is not meant: with line breaks, its closing brace gets
// a line of its own.
bool neverHadMembers(const _zvJsonNode* object) { return !(object->m_bits & _zvJsonNode::kHadMembers); }

bool Emitter::run(const _zvJsonNode* node, size_t expectedSize) {
    static const _zvJsonNode kEmptyArray{0, 0, 0};
    static constexpr size_t kPunctuation = 16;  // around one value

    if (!m_writer.reserve(expectedSize + kPunctuation)) return false;
    if (node->isObject() && neverHadMembers(node)) {
        m_writer.put("{}", 2);
        return true;
    }
    // emitRow knows nothing of line breaks, omitted members or variables, so any of these sends
    // every entry through the general steps of the loop.
    const bool hasRows = m_params.m_compact && !m_params.m_omitEmpty && !m_params.m_vars;
    _zvJsonStack open;  // containers that were entered, each with the next entry to write
    unsigned int next = 0;
    bool first = true;
    m_writer.put(node->isObject() ? '{' : '[');
    ++m_depth;
    for (;;) {
        // This stops before a container or when room gets short. The steps below then write that
        // one entry with a reserve of their own, and the next round comes back here.
        if (hasRows) emitRow(node, next, first);
        if (next == node->m_count) {
            --m_depth;
            // The depth is the outer one already, which puts the bracket under the line that
            // opened it. For the outermost container this room also serves the final line break.
            if (!m_writer.reserve(lineRoom() + kPunctuation)) return false;
            startLine();
            m_writer.put(node->isObject() ? '}' : ']');
            if (open.m_size == 0) break;
            // The reverse order of push: the position lies above the node.
            next = static_cast<unsigned int>(open.pop());
            node = static_cast<const _zvJsonNode*>(open.popPointer());
            first = false;
            continue;
        }
        const _zvJsonValue& value = node->valueAt(next);
        // Skipped before a comma is written, so `first` still tells whether anything stands in
        // front.
        if (node->isObject() && isOmitted(value)) {
            ++next;
            continue;
        }
        _zvJsonText name = node->isObject() ? m_doc.storedText(node->nameAt(next)) : _zvJsonText{nullptr, 0};
        ++next;
        // Enough for the comma, the quotes, the colon and an opening bracket or {} behind them.
        // Plain values reserve their own room.
        if (!m_writer.reserve(lineRoom() + name.n + kPunctuation)) return false;
        if (!first) m_writer.put(',');
        first = false;
        startLine();
        if (name.p) {
            m_writer.put('"');
            m_writer.put(name.p, name.n);
            m_writer.put("\": ", m_params.m_compact ? 2 : 3);
        }
        if (!value.isContainer()) {
            if (!emitText(value)) return false;
            continue;
        }
        const _zvJsonNode* inner = value.node();
        if (value.kind() == _zvJsonValue::kObject && (!inner || neverHadMembers(inner))) {
            m_writer.put("{}", 2);
            continue;
        }
        // `next` is already past this container, so the walk goes on with the following entry once
        // it is closed.
        if (!open.push(node, next)) return false;
        // Only an array comes here without a node; an object without one was written as {} above.
        node = inner ? inner : &kEmptyArray;
        next = 0;
        first = true;
        m_writer.put(node->isObject() ? '{' : '[');
        ++m_depth;
    }
    if (!m_params.m_compact) m_writer.put(m_params.m_crlf ? "\r\n" : "\n", m_params.m_crlf ? 2 : 1);
    return true;
}

// Most texts are short, and copies of a fixed length cost least. There is room for one.
static inline char* putText(const _zvJsonDoc& doc, const _zvJsonValue& value, char* out) {
    // A short text lies in the value itself, above the lowest byte. Eight bytes are copied
    // whatever its length: for true the pointer moves by 4, and what follows overwrites the rest.
    if (value.kind() == _zvJsonValue::kShort) {
        const uint64_t text = value.m_bits >> 8;
        memcpy(out, &text, sizeof text);
        return out + value.shortLength();
    }
    const _zvJsonText text = doc.storedText(value);
    // Even for a text of 9 bytes this reads 32, which must still lie within the kept text. Near
    // its end the exact copy below is taken.
    if (text.n <= kFewBytes && value.isSpan() && doc.keptEnd() - text.p >= ptrdiff_t{kFewBytes}) {
        memcpy(out, text.p, kFewBytes);
        return out + text.n;
    }
    memcpy(out, text.p, text.n);
    return out + text.n;
}

// The next entries up to a container, as long as there is much room: the usual case, without what other layouts need.
void Emitter::emitRow(const _zvJsonNode* node, unsigned int& next, bool& first) {
    static constexpr size_t kSpare = 16 + kDecimalRoom;  // for what stands around the texts, and a longer copy
    // A copy of fixed length may write kFewBytes for a much shorter text, and has to end within
    // the room checked for the entry.
    static_assert(kSpare >= 16 + kFewBytes, "");
    const bool isObject = node->isObject();
    const unsigned int count = node->m_count;
    const _zvJsonValue* slots = node->slots();
    char* out = m_writer.position();
    char* const end = out + m_writer.room();
    unsigned int i = next;
    bool isFirst = first;
    for (; i < count; ++i) {
        // An object has two slots an entry, first the name and then the value: the value of entry
        // 3 is in slot 7.
        const _zvJsonValue value = isObject ? slots[2 * size_t{i} + 1] : slots[i];
        if (value.isContainer()) break;
        if (isObject && value.kind() == _zvJsonValue::kNone) continue;
        const _zvJsonValue name = isObject ? slots[2 * size_t{i}] : _zvJsonValue{_zvJsonValue::kNone};
        const size_t needed = m_doc.storedLength(name) + m_doc.storedLength(value) + kSpare;
        if (static_cast<size_t>(end - out) < needed) break;
        if (!isFirst) *out++ = ',';
        isFirst = false;
        if (isObject) {
            *out++ = '"';
            out = putText(m_doc, name, out);
            *out++ = '"';
            *out++ = ':';
        }
        if (value.isDecimal()) {
            out += value.writeDecimal(out);
        } else if (value.isString()) {
            *out++ = '"';
            out = putText(m_doc, value, out);
            *out++ = '"';
        } else {
            out = putText(m_doc, value, out);
        }
    }
    // Until here the Writer knows nothing of the row. With `next` and `first` handed back, run can
    // carry on in the middle of the container.
    m_writer.moveTo(out);
    next = i;
    first = isFirst;
}

bool Emitter::emitText(const _zvJsonValue& value) {
    if (m_params.m_vars && value.isString()) return emitSubstituted(value);
    if (value.isDecimal()) {
        if (!m_writer.reserve(kDecimalRoom)) return false;
        m_writer.putDecimal(value);
        return true;
    }
    _zvJsonText text = m_doc.storedText(value);
    if (!m_writer.reserve(size_t{text.n} + 2)) return false;
    bool quoted = value.isString();
    if (quoted) m_writer.put('"');
    m_writer.put(text.p, text.n);
    if (quoted) m_writer.put('"');
    return true;
}

// ---- Variables ----

bool Emitter::substitute(const _zvJsonValue& value, StringBuffer& out) const {
    static constexpr int kJsonEscaped = 22;
    _zvJsonText text = m_doc.storedText(value);
    // Set before the text is copied, not after.
    if (m_doc.isSecure()) out.setSecureBuf(true);
    if (!out.appendN(text.p, text.n)) return false;
    out.variableSubstitute(*m_params.m_vars, kJsonEscaped);
    return true;
}

bool Emitter::emitSubstituted(const _zvJsonValue& value) {
    StringBuffer text;
    if (!substitute(value, text) || !m_writer.reserve(size_t{text.getSize()} + 2)) return false;
    _zvJsonText stored = m_doc.storedText(value);
    // With {$i.n} stored and 42 as the result, 42 goes out bare; a result like tru gets quotes.
    bool typed =
        stored.n > 4 && (!memcmp(stored.p, "{$i.", 4) || !memcmp(stored.p, "{$b.", 4)) && stored.p[stored.n - 1] == '}';
    // Only what is a value by itself goes without quotes: the text may come from anywhere.
    bool bare = typed && _zvJsonDoc::isBareValue(text.getString(), text.getSize());
    if (!bare) m_writer.put('"');
    m_writer.put(text.getString(), text.getSize());
    if (!bare) m_writer.put('"');
    return true;
}

// Members whose text was cut off before the value are never written.
bool Emitter::isOmitted(const _zvJsonValue& value) const {
    if (value.kind() == _zvJsonValue::kNone) return true;
    if (!m_params.m_omitEmpty) return false;
    // This looks at the stored count only: a container whose members would all be omitted is still
    // written.
    if (value.isContainer()) return !value.node() || value.node()->m_count == 0;
    if (!value.isString()) return false;
    if (!m_params.m_vars) return m_doc.storedText(value).n == 0;
    StringBuffer text;
    // A failed substitution counts as not empty, so that the member isn't dropped silently.
    return substitute(value, text) && text.getSize() == 0;
}

}  // namespace

bool _zvJsonDoc::emit(const _zvJsonNode* node, const _zvJsonEmitParams& params, StringBuffer& out) const {
    static constexpr unsigned int kLarge = 4096;
    // Only the root has a size to go by, that of its input. For other nodes the Writer starts
    // small and grows.
    unsigned int expected = node == &m_root ? m_parsedSize : 0;
    unsigned int before = out.getSize();
    if (isSecure()) out.setSecureBuf(true);
    bool ok;
    {
        // The block ends the Emitter and its Writer, without which out.getSize() would be too
        // small below.
        Emitter emitter(*this, params, out);
        ok = emitter.run(node, expected);
    }
    if (!ok) out.rollback(before);
    // The document may have shrunk since it was parsed: with 10000 bytes expected and 4000 in the
    // string, the excess is given back.
    if (expected > kLarge && out.getSize() < expected / 2) out.minimizeMemoryUsage();
    return ok;
}
