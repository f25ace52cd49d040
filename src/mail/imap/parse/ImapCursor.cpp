/*
 * Splits one entry of an IMAP response into atoms, quoted strings, literals and lists. The cursor
 * is a view that shrinks from the front, so the text it was made from must outlive it. The take
 * methods that need several steps try them on a copy and assign it back on success, which lets a
 * caller test one form after another. Literals are not read from the text but looked up in the
 * result set by position.
 */
#include "mail/imap/parse/ImapCursor.h"

#include <algorithm>

#include "core/log/LogBase.h"
#include "core/strings/chars/CStrings.h"
#include "mail/imap/parse/ImapResultSet.h"

// The null character counts as white space, so that a '\0' from peek() can only mean the end.
static bool isSpace(char c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n' || c == 0; }

// For a line of nothing but line ends, npos + 1 wraps to 0 and the result is empty.
std::string_view withoutLineEnd(std::string_view line) { return line.substr(0, line.find_last_not_of("\r\n") + 1); }

bool sameWord(std::string_view a, std::string_view b) {
    return a.size() == b.size() && (a.empty() || zvStrNICmp(a.data(), b.data(), a.size()) == 0);
}

bool parseNumber(std::string_view digits, uint64_t& number) {
    // 18 digits always fit into 64 bits, so the loop needs no overflow check. Leading zeros count
    // towards the limit.
    constexpr size_t kMostDigits = 18;
    if (digits.empty() || digits.size() > kMostDigits) return false;
    uint64_t value = 0;
    for (const char digit : digits) {
        if (digit < '0' || digit > '9') return false;
        value = value * 10 + static_cast<uint64_t>(digit - '0');
    }
    number = value;
    return true;
}

bool parseId(std::string_view digits, uint32_t& id) {
    uint64_t number = 0;
    if (!parseNumber(digits, number) || number > UINT32_MAX) return false;
    id = static_cast<uint32_t>(number);
    return true;
}

bool ImapString::moveTo(DataBuffer& out) {
    out.clear();
    if (literal) out.takeData(*literal);
    // NIL succeeds and leaves out empty, rather than holding the letters "NIL".
    return literal || isNil || out.append(text.data(), static_cast<unsigned int>(text.size()));
}

ImapCursor::ImapCursor(const ImapResultSet& response, int entry)
    : m_rest(response.entry(entry)), m_response(&response) {}

char ImapCursor::peek() {
    while (!m_rest.empty() && isSpace(m_rest[0])) m_rest.remove_prefix(1);
    return m_rest.empty() ? '\0' : m_rest[0];
}

bool ImapCursor::take(char c) {
    if (peek() != c) return false;
    m_rest.remove_prefix(1);
    return true;
}

bool ImapCursor::takeWord(std::string_view word) {
    ImapCursor ahead = *this;
    // The whole atom is compared, so "OK" doesn't match "OKAY".
    if (!sameWord(ahead.readAtom(), word)) return false;
    *this = ahead;
    return true;
}

bool ImapCursor::takeId(uint32_t& id) {
    ImapCursor ahead = *this;
    if (!parseId(ahead.readAtom(), id)) return false;
    *this = ahead;
    return true;
}

bool ImapCursor::takeUntagged(std::string_view word) {
    ImapCursor ahead = *this;
    if (!ahead.take('*') || !ahead.takeWord(word)) return false;
    *this = ahead;
    return true;
}

bool ImapCursor::takeUntagged(uint32_t& number, std::string_view word) {
    ImapCursor ahead = *this;
    uint32_t found = 0;
    if (!ahead.take('*') || !ahead.takeId(found) || !ahead.takeWord(word)) return false;
    // Written only once the word has matched too, so a failed try leaves the caller's number
    // alone.
    number = found;
    *this = ahead;
    return true;
}

std::string_view ImapCursor::readUpTo(size_t end) {
    // An end beyond the text, npos included, takes all that is left.
    const std::string_view taken = m_rest.substr(0, end);
    m_rest.remove_prefix(taken.size());
    return taken;
}

std::string_view ImapCursor::readAtom() {
    peek();
    size_t end = 0;
    while (end < m_rest.size() && !isSpace(m_rest[end]) && m_rest[end] != '(' && m_rest[end] != ')') ++end;
    return readUpTo(end);
}

std::string_view ImapCursor::readItemName() {
    peek();
    const std::string_view start = m_rest, name = readAtom();
    if (name.find('[') == name.npos) return name;
    m_rest = start;
    // readAtom stops at the blank in "BODY[HEADER.FIELDS (To)]<0>", so the name is read again from
    // its start up to the bracket. Without a "]", npos + 1 is 0 and nothing is read here.
    readUpTo(start.find(']') + 1);
    if (!m_rest.empty() && m_rest[0] == '<') readUpTo(m_rest.find('>') + 1);
    return start.substr(0, start.size() - m_rest.size());  // not every server has a blank behind it
}

bool ImapCursor::readQuoted(std::string* out) {
    // Starts at 1 because the opening quote is still at 0. A backslash is dropped and the
    // character behind it kept, even a quote. Without a closing quote the cursor doesn't move,
    // though out may already hold some of the text.
    for (size_t i = 1; i < m_rest.size(); ++i) {
        if (m_rest[i] == '"') return !readUpTo(i + 1).empty();
        if (m_rest[i] == '\\' && ++i == m_rest.size()) break;
        if (out) out->push_back(m_rest[i]);
    }
    return false;
}

DataBuffer* ImapCursor::readLiteral() {
    // For "{5}", CR, LF this finds the LF. The number itself isn't used: the position right behind
    // the line end is what the result set finds the literal by. A cursor made from a bare line has
    // no result set and fails here.
    const size_t lineEnd = m_rest.find_first_not_of("0123456789}\r", 1);
    if (!m_response || lineEnd == m_rest.npos || m_rest[lineEnd] != '\n') return nullptr;
    readUpTo(lineEnd + 1);
    return m_response->literalAt(m_rest.data());
}

bool ImapCursor::readString(ImapString& out) {
    out = {};
    if (peek() == '"') return readQuoted(&out.text);
    if (peek() == '{') {
        out.literal = readLiteral();
        return out.literal != nullptr;
    }
    out.text = readAtom();
    // Only an atom can be NIL; the quoted string "NIL" is ordinary text.
    out.isNil = sameWord(out.text, "NIL");
    // An atom is empty before a parenthesis or at the end, which is a failure, whereas an empty
    // quoted string is a valid value.
    return !out.text.empty();
}

bool ImapCursor::readText(std::string& out) {
    ImapString value;
    if (!readString(value)) return false;
    out = value.isNil ? std::string() : std::string(value.view());
    return true;
}

bool ImapCursor::skipString() {
    if (peek() == '"') return readQuoted(nullptr);
    if (peek() == '{') return readLiteral() != nullptr;
    return !readAtom().empty();
}

bool ImapCursor::skipValue() { return take('(') ? skipRestOfList() : skipString(); }

bool ImapCursor::skipRestOfList() {
    // The caller has already taken the opening parenthesis, hence depth 1. Strings are skipped
    // whole, so a parenthesis within quotes doesn't count. With "a (b) c) d" left, depth goes 2,
    // 1, 0 and the cursor stops behind the last parenthesis. If the text ends too soon, skipString
    // fails and ends the loop.
    for (size_t depth = 1; depth > 0;) {
        if (take('('))
            ++depth;
        else if (take(')'))
            --depth;
        else if (!skipString())
            return false;
    }
    return true;
}

void ImapCursor::logPlace(LogBase& log) const {
    constexpr size_t kMostShown = 200;
    const std::string_view rest = withoutLineEnd(m_rest);
    log.LogData("stoppedBefore", rest.empty() ? "(end)" : std::string(rest.substr(0, kMostShown)).c_str());
}
