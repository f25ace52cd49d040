// Searching, extracting, cutting and replacing.
#include <algorithm>
#include <cstring>
#include <new>

#include "core/base/MethodCall.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/FieldPlaces.h"
#include "core/strings/parse/FieldDelimiter.h"
#include "objects/ClsStringBuilder.h"

static constexpr int kWindows1252 = 1252;  // its letters and digits make the words

// ---- Searching ----

bool ClsStringBuilder::Contains(const XString& text, bool caseSensitive) const {
    CritSecExitor lock(this);
    return caseSensitive ? m_str.containsSubstringUtf8(text.getUtf8())
                         : m_str.containsSubstringNoCaseUtf8(text.getUtf8());
}

bool ClsStringBuilder::ContainsWord(const XString& word, bool caseSensitive) const {
    CritSecExitor lock(this);
    return m_str.containsWord(word, caseSensitive, kWindows1252);
}

bool ClsStringBuilder::StartsWith(const XString& text, bool caseSensitive) const {
    CritSecExitor lock(this);
    return m_str.beginsWithUtf8(text.getUtf8(), !caseSensitive);
}

bool ClsStringBuilder::EndsWith(const XString& text, bool caseSensitive) const {
    CritSecExitor lock(this);
    return m_str.endsWithUtf8(text.getUtf8(), !caseSensitive);
}

// ---- Extracting ----

bool ClsStringBuilder::GetBefore(const XString& marker, bool remove, XString& out) {
    CritSecExitor lock(this);
    StringBuffer before;
    m_str.getUtf8Sb_rw().getBefore(marker.getUtf8(), remove, before);
    return !before.isIncomplete() && out.takeFromUtf8Sb(before);
}

bool ClsStringBuilder::GetAfterFinal(const XString& marker, bool remove, XString& out) {
    CritSecExitor lock(this);
    StringBuffer after;
    m_str.getUtf8Sb_rw().getAfterFinal(marker.getUtf8(), remove, after);
    return !after.isIncomplete() && out.takeFromUtf8Sb(after);
}

bool ClsStringBuilder::GetBetween(const XString& beginMark, const XString& endMark, XString& out) const {
    CritSecExitor lock(this);
    StringBuffer between;
    const bool found = m_str.getUtf8Sb().getBetween(beginMark.getUtf8(), endMark.getUtf8(), between);
    return out.takeFromUtf8Sb(between) && found;
}

bool ClsStringBuilder::GetAfterBetween(const XString& searchAfter, const XString& beginMark, const XString& endMark,
                                       XString& out) const {
    CritSecExitor lock(this);
    return m_str.getDelimited(searchAfter.getUtf8(), beginMark.getUtf8(), endMark.getUtf8(), out);
}

bool ClsStringBuilder::GetRange(int startIndex, int numChars, bool remove, XString& out) {
    MethodCall call(*this, "GetRange");
    out.clear();
    return remove ? m_str.extractChunk(startIndex, numChars, out) : m_str.getSubstring(startIndex, numChars, out);
}

bool ClsStringBuilder::LastNLines(int numLines, bool crlf, XString& out) const {
    CritSecExitor lock(this);
    out.clear();
    const StringBuffer& text = m_str.getUtf8Sb();
    if (numLines <= 0 || text.getSize() == 0) return true;
    const char* start = text.getString();
    const char* end = start + text.getSize();
    const char* line = end;
    while (line > start && (line[-1] != '\n' || --numLines > 0)) --line;
    if (!out.appendUtf8N(line, static_cast<unsigned int>(end - line))) return false;
    if (crlf)
        out.toCRLF();
    else
        out.toLF();
    return true;
}

// As long as the text only grows and the question stays the same, what was learnt about its fields holds.
struct ClsStringBuilder::Fields {
    FieldPlaces places;
    char delimiter[4] = {};
    bool quoted = false;
    bool escaped = false;
};

ClsStringBuilder::~ClsStringBuilder() { delete m_fields; }

// Null when memory is short.
ClsStringBuilder::Fields* ClsStringBuilder::knownFields(const StringBuffer& delimiter, bool quoted,
                                                        bool escaped) const {
    char asked[sizeof m_fields->delimiter] = {};
    memcpy(asked, delimiter.getString(), std::min<size_t>(delimiter.getSize(), sizeof asked));
    const bool isSame = m_fields && memcmp(asked, m_fields->delimiter, sizeof asked) == 0 &&
                        quoted == m_fields->quoted && escaped == m_fields->escaped;
    if (m_str.wasEdited() || !isSame) {
        delete m_fields;
        m_fields = new (std::nothrow) Fields;
        if (!m_fields) return nullptr;
        memcpy(m_fields->delimiter, asked, sizeof asked);
        m_fields->quoted = quoted;
        m_fields->escaped = escaped;
    }
    return m_fields;
}

bool ClsStringBuilder::GetNth(int index, const XString& delimiter, bool quoted, bool escaped, XString& out) const {
    CritSecExitor lock(this);
    const FieldDelimiter byWhat(delimiter);
    const StringBuffer& text = m_str.getUtf8Sb();
    Fields once, *known = knownFields(byWhat.character(), quoted, escaped);
    StringBuffer field;
    const bool found = text.getNthDelimited(static_cast<unsigned int>(index), byWhat.character(), quoted, escaped,
                                            (known ? known : &once)->places, field);
    return out.takeFromUtf8Sb(field) && found;
}

bool ClsStringBuilder::SetNth(int index, const XString& value, const XString& delimiter, bool quoted, bool escaped) {
    CritSecExitor lock(this);
    const FieldDelimiter byWhat(delimiter);
    Fields once, *known = knownFields(byWhat.character(), quoted, escaped);
    const bool ok = m_str.getUtf8Sb_rw().setNthDelimited(static_cast<unsigned int>(index), byWhat.character(), quoted,
                                                         escaped, (known ? known : &once)->places, value.getUtf8Sb());
    m_str.wasEdited();  // but not in front of that field
    return ok;
}

// ---- Cutting ----

bool ClsStringBuilder::RemoveBefore(const XString& marker) {
    CritSecExitor lock(this);
    return m_str.getUtf8Sb_rw().removeBefore(marker.getUtf8(), true);
}

bool ClsStringBuilder::RemoveAfterFinal(const XString& marker) {
    CritSecExitor lock(this);
    const unsigned int n = marker.getSizeUtf8();
    if (!m_str.replaceAfterFinalUtf8(marker.getUtf8(), "")) return false;
    m_str.shortenNumUtf8Bytes(static_cast<int>(n));
    return true;
}

bool ClsStringBuilder::RemoveCharsAt(int startIndex, int numChars) {
    MethodCall call(*this, "RemoveCharsAt");
    return m_str.removeChunk(startIndex, numChars);
}

bool ClsStringBuilder::Shorten(int numChars) {
    MethodCall call(*this, "Shorten");
    return m_str.shortenNumChars(numChars);
}

// ---- Replacing ----

bool ClsStringBuilder::ReplaceFirst(const XString& value, const XString& replacement) {
    CritSecExitor lock(this);
    return m_str.replaceFirstOccuranceUtf8(value.getUtf8(), replacement.getUtf8(), false);
}

bool ClsStringBuilder::ReplaceAfterFinal(const XString& marker, const XString& replacement) {
    CritSecExitor lock(this);
    return m_str.replaceAfterFinalUtf8(marker.getUtf8(), replacement.getUtf8());
}

bool ClsStringBuilder::ReplaceAllBetween(const XString& beginMark, const XString& endMark, const XString& replacement,
                                         bool replaceMarks) {
    CritSecExitor lock(this);
    return m_str.replaceAllBetweenUtf8(beginMark.getUtf8(), endMark.getUtf8(), replacement.getUtf8(), replaceMarks);
}

int ClsStringBuilder::Replace(const XString& value, const XString& replacement) {
    CritSecExitor lock(this);
    return m_str.replaceAllOccurancesUtf8(value.getUtf8(), replacement.getUtf8(), false);
}

int ClsStringBuilder::ReplaceNoCase(const XString& value, const XString& replacement) {
    CritSecExitor lock(this);
    return m_str.replaceAllOccurancesUtf8(value.getUtf8(), replacement.getUtf8(), true);
}

int ClsStringBuilder::ReplaceI(const XString& value, int replacement) {
    char text[12];
    zv_int_to_str(replacement, text);
    CritSecExitor lock(this);
    return m_str.replaceAllOccurancesUtf8(value.getUtf8(), text, false);
}

int ClsStringBuilder::ReplaceWord(const XString& word, const XString& replacement) {
    CritSecExitor lock(this);
    return m_str.replaceAllWordOccurances(word.getUtf8(), replacement.getUtf8(), kWindows1252);
}

int ClsStringBuilder::ReplaceBetween(const XString& beginMark, const XString& endMark, const XString& value,
                                     const XString& replacement) {
    CritSecExitor lock(this);
    return m_str.replaceAllOccurancesBetweenUtf8(beginMark.getUtf8(), endMark.getUtf8(), value.getUtf8(),
                                                 replacement.getUtf8());
}
