#include "mail/imap/parse/ImapResultSet.h"

#include <algorithm>

#include "core/log/LogBase.h"
#include "mail/imap/parse/ImapCursor.h"

void ImapResultSet::begin(const char* tag) {
    m_tag.setString(tag);
    m_text.clear();
    m_starts.clear();
    m_literals.removeAllObjects();
    m_literalPlaces.clear();
    m_hidesLiterals = false;
}

bool ImapResultSet::appendLine(const DataBuffer& line) {
    constexpr uint64_t kMostText = 1024 * 1024 * 1024;
    return uint64_t{m_text.getSize()} + line.getSize() <= kMostText && m_text.append(line);
}

DataBuffer* ImapResultSet::addLiteral() {
    DataBuffer* const literal = DataBuffer::createNewObject();
    if (literal && m_literals.appendPtr(literal))
        return m_literalPlaces.append(static_cast<int>(m_text.getSize())) ? literal : nullptr;
    delete literal;
    return nullptr;
}

std::string_view ImapResultSet::entry(int index) const {
    if (index < 0 || index >= size()) return {};
    const int start = m_starts.elementAt(index);
    const int end = index + 1 < size() ? m_starts.elementAt(index + 1) : static_cast<int>(m_text.getSize());
    return viewOf(m_text).substr(static_cast<size_t>(start), static_cast<size_t>(end - start));
}

DataBuffer* ImapResultSet::literalAt(const char* position) const {
    const int *const places = m_literalPlaces.getMemoryPtr_careful(), *const end = places + m_literalPlaces.getSize();
    const auto place = static_cast<int>(position - viewOf(m_text).data());
    const int* const found = std::lower_bound(places, end, place);
    if (found == end || *found != place) return nullptr;
    return static_cast<DataBuffer*>(m_literals.elementAt(static_cast<int>(found - places)));
}

bool ImapResultSet::toDataBuffer(DataBuffer& out) const {
    unsigned int done = 0;
    for (int i = 0; !m_hidesLiterals && i < m_literalPlaces.getSize(); ++i) {
        const auto place = static_cast<unsigned int>(m_literalPlaces.elementAt(i));
        if (!out.append(m_text.getData2() + done, place - done) ||
            !out.append(*static_cast<DataBuffer*>(m_literals.elementAt(i))))
            return false;
        done = place;
    }
    return out.append(m_text.getDataAt2(done), m_text.getSize() - done);
}

bool ImapResultSet::isTagged(std::string_view line) const {
    const size_t length = m_tag.getSize();
    return length > 0 && line.size() > length && line[length] == ' ' && line.substr(0, length) == m_tag.getString();
}

std::string_view ImapResultSet::statusLine() const {
    return isTagged(entry(size() - 1)) ? entry(size() - 1) : std::string_view();
}

bool ImapResultSet::hasStatus(const char* word) const {
    ImapCursor cursor(statusLine());
    return cursor.takeWord(m_tag.getString()) && cursor.takeWord(word);
}

bool ImapResultSet::isOK(LogBase& log) const {
    const bool ok = hasStatus("OK");
    const std::string response(withoutLineEnd(statusLine()));
    if (!ok || log.m_verboseLogging) log.LogData("serverResponse", response.c_str());
    if (!ok && !response.empty())
        log.LogData("cause", ("The server has answered:" + response.substr(m_tag.getSize())).c_str());
    return ok;
}

bool ImapResultSet::hasUntaggedNO() const {
    for (int i = 0; i < size(); ++i)
        if (entry(i).substr(0, 5) == "* NO ") return true;
    return false;
}

int64_t announcedLiteralSize(std::string_view line) {
    constexpr std::string_view kEnd = "}\r\n";
    if (line.size() <= kEnd.size() || line.substr(line.size() - kEnd.size()) != kEnd) return -1;
    line.remove_suffix(kEnd.size());
    const size_t brace = line.find_last_not_of("0123456789");
    if (brace == line.npos || line[brace] != '{' || brace + 1 == line.size()) return -1;
    uint64_t size = 0;
    return parseNumber(line.substr(brace + 1), size) ? static_cast<int64_t>(size) : INT64_MAX;
}

bool isUntaggedStatus(std::string_view line) {
    ImapCursor cursor(line);
    if (!cursor.take('*')) return false;
    for (const char* word : {"OK", "NO", "BAD", "BYE", "PREAUTH"})
        if (cursor.takeWord(word)) return true;
    return false;
}
