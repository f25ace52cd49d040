/*
 * Replaces the quoted runs of a header value by numbered placeholders and puts them back later.
 * The text a="x;y"; b becomes a=<[[0]]>; b, with x;y as run 0, so that it can be split at ";" in
 * between. A new text replaces the earlier runs, so pieces have to be expanded before the next
 * setString.
 */
#include "core/strings/parse/ParamString.h"

#include <cstring>

#include "core/strings/chars/CStrings.h"

namespace {

constexpr size_t kMaxLength = 100000000;
constexpr char kOpen[] = "<[[";
constexpr char kClose[] = "]]>";

}  // namespace

void ParamString::setString(const char* s, bool backslashEscapes) {
    const size_t length = s ? strlen(s) : 0;
    if (length == 0 || length > kMaxLength) return;
    StringBuffer source;  // s may be the text itself
    if (!source.append(s)) return;
    m_text.clear();
    m_runs.removeAllObjects();

    StringBuffer run;
    bool inRun = false;
    for (const char* p = source.getString(); *p; p++) {
        if (!inRun) {
            inRun = *p == '"';
            if (inRun) {
                m_text.append(kOpen);
            } else {
                m_text.appendChar(*p);
            }
        } else if (*p == '"' || *p == '\r' || *p == '\n') {
            closeRun(run);
            inRun = false;
        } else if (*p == '\\' && backslashEscapes) {
            if (!p[1]) return;
            // Only \" loses its backslash; before another character it stays, so \d remains two
            // characters.
            if (p[1] != '"') run.appendChar('\\');
            run.appendChar(*++p);
        } else {
            run.appendChar(*p);
        }
    }
    if (inRun) closeRun(run);
}

void ParamString::closeRun(StringBuffer& run) {
    // Has to come before the run is added: the size up to then is the index that the run will get.
    m_text.append(m_runs.getSize());
    m_text.append(kClose);
    m_runs.appendString(run.getString());
    run.weakClear();
}

// One pass that never looks at what it has put in: a run may hold the placeholder of another.
void ParamString::expand(StringBuffer& text, bool requote) const {
    StringBuffer expanded;
    const char* p = text.getString();
    while (const char* open = strstr(p, kOpen)) {
        const char* digits = open + sizeof kOpen - 1;
        const size_t numDigits = strspn(digits, "0123456789");
        // At most nine digits, so that the number fits an int, and no leading zeros, as closeRun
        // writes none: <[[07]]> is plain text.
        const char* run =
            numDigits && numDigits < 10 && (*digits != '0' || numDigits == 1) ? getParam(zvIntValue(digits)) : nullptr;
        if (!run || strncmp(digits + numDigits, kClose, sizeof kClose - 1) != 0) {
            // Moves on by the "<" only, as a real placeholder may begin inside what was refused.
            expanded.appendN(p, static_cast<unsigned int>(open + 1 - p));
            p = open + 1;
            continue;
        }
        expanded.appendN(p, static_cast<unsigned int>(open - p));
        if (requote) expanded.appendChar('"');
        expanded.append(run);
        if (requote) expanded.appendChar('"');
        p = digits + numDigits + sizeof kClose - 1;
    }
    if (p == text.getString()) return;
    expanded.append(p);
    text.takeSb(expanded);
}
