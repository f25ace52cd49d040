#include "mime/entity/PartSplitter.h"

#include <algorithm>

using namespace mimetext;

// An inner boundary may begin with this one, so more text on the line makes it none. Only a closing delimiter like
// that counts, and only when nothing better follows.
PartSplitter::Delimiter PartSplitter::findDelimiter(size_t from) const {
    const Text wanted = textOf(m_dashBoundary);
    Delimiter doubtful;
    for (size_t at; (at = find(m_body, wanted, from)) != npos;) {
        from = at + wanted.size();
        if (m_where == Where::AtLineStarts && at > 0 && !isLineEnd(m_body[at - 1])) continue;
        Delimiter found;
        found.begin = at;
        found.closes = m_body.substr(from, 2) == "--";
        const size_t end = std::min(m_body.find_first_not_of(" \t", from + (found.closes ? 2 : 0)), m_body.size());
        if (end < m_body.size() && !isLineEnd(m_body[end])) {
            if (found.closes && doubtful.begin == npos) doubtful = found;
            continue;
        }
        found.endsInCrLf = m_body.substr(end, 2) == "\r\n";
        found.end = std::min(end + (found.endsInCrLf ? 2 : 1), m_body.size());
        return found;
    }
    return doubtful;
}

bool PartSplitter::start(Text boundary, Where where) {
    assign(m_dashBoundary, "--");
    append(m_dashBoundary, trimmedRight(boundary));
    m_where = where;
    m_last = findDelimiter(0);
    return m_last.begin != npos && !m_last.closes;
}

bool PartSplitter::next(Text& part) {
    if (m_last.begin == npos || m_last.closes) return false;
    const Delimiter following = findDelimiter(m_last.end);
    part = m_body.substr(0, following.begin).substr(m_last.end);
    // The line end before a delimiter belongs to it. Among bare line ends, a CR before it is the part's.
    if (following.begin != npos && !part.empty() && isLineEnd(part.back())) {
        const bool usesCrLf = m_last.endsInCrLf || following.endsInCrLf;
        part.remove_suffix(usesCrLf && endsWith(part, "\r\n") ? 2 : 1);
    }
    m_last = following;
    return true;
}
