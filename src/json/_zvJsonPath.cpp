/*
 * Walks a path step by step from a root object down to one entry, and can append what is missing
 * on the way. navigate sets the start and logs the whole path after a failure; follow loops and
 * lets the kind of the current node choose between memberStep and elementStep. Both steps move the
 * path onward and set place.index, while follow alone moves place.node down into the child. Right
 * after that move the index still belongs to the parent, so the next step has to set it before the
 * value is read again.
 */
#include "json/_zvJsonPath.h"

#include <cstring>

#include "core/log/LogBase.h"
#include "core/strings/StringBuffer.h"
#include "json/_zvJsonDoc.h"

// Lowercase letters and bytes from 0x80 up lie above '[', so the first comparison settles them;
// the cast keeps the high bytes from being negative where char is signed. A space does not end a
// name: "first name.x" starts with the member "first name".
static bool endsBareName(char c) {
    const auto byte = static_cast<unsigned char>(c);
    return byte <= '[' && (byte == 0 || byte == '[' || byte == '\t' || byte == '\n' || byte == '\r');
}

static const char* skipBlanks(const char* p) { return p + strspn(p, " \t\r\n"); }

// Returns false in every case, so that a caller can log and give up in one statement.
bool _zvJsonPath::fail(const char* message, const char* message2, const char* dataName, const char* path) const {
    m_log.LogError(message);
    if (message2) m_log.LogError(message2);
    m_log.LogData(dataName, path);
    return false;
}

// False for what is no index: it must not count as 0, and change that element. Of a word the first letter counts:
// callers write "[index]", too.
bool _zvJsonPath::readIndex(const char* text, const char* end, int& index) const {
    switch (*text) {
        case 'i':
        case 'I':
            index = m_i;
            return true;
        case 'j':
        case 'J':
            index = m_j;
            return true;
        case 'k':
        case 'K':
            index = m_k;
            return true;
        case ']':
        case '*':
            index = -1;
            return true;
        default:
            return zvReadIndex(text, end, index);
    }
}

// From the object at `place` to one of its members; `path` moves behind the name.
bool _zvJsonPath::memberStep(const char*& path, Create create, Place& place) const {
    const char* step = path = skipBlanks(path);
    // The test for the terminator matters if the delimiter is itself zero: the path would then
    // move past its end.
    if (*path && *path == m_delimiter) ++path;
    if (!*path) return fail("The JSON path names no member.", nullptr, "jsonPath2", step);

    const char* name = path;
    const char* end;
    if (*name == '"') {
        // The byte behind a backslash is stepped over, so an escaped quote does not end the name.
        // A backslash right before the terminator fails, since the loop would otherwise run out of
        // the text.
        for (end = ++name; *end && *end != '"'; ++end) {
            if (*end == '\\' && !*++end) return fail("JSON path syntax error..", nullptr, "jsonPath2", step);
        }
        // Without a closing quote, end stands on the terminator, and the path has to stay there.
        path = *end ? end + 1 : end;
    } else {
        for (end = name; !endsBareName(*end) && *end != m_delimiter;) ++end;
        path = end;
    }

    // The name still lies within the path, backslashes included and without a terminator of its
    // own, so the log below needs a copy.
    auto n = static_cast<unsigned int>(end - name);
    int found = m_doc.find(place.node, name, n);
    if (found < 0 && create == kNothing) {
        StringBuffer text;
        text.appendN(name, n);
        m_log.LogError("JSON member not found.");
        m_log.LogData("memberName", text.getString());
        m_log.LogData("jsonPath2", step);
        return false;
    }
    if (found < 0) {
        // What follows the name decides the kind. With kString and "a.b[0]" in an empty object,
        // "a" stops before '.' and becomes an object, "b" stops before '[' and becomes an array,
        // and only a name at the end of the path gets the kind asked for.
        Create kind = !*path ? create : *path == '[' ? kArray : kObject;
        _zvJsonValue stored;
        _zvJsonValue value =
            kind == kString ? _zvJsonValue::shortText("", 0, true) : _zvJsonDoc::makeEmpty(kind == kObject);
        if (!m_doc.makeName(name, n, stored) || !m_doc.insertMember(place.node, -1, stored, value)) return false;
        found = static_cast<int>(place.node->m_count) - 1;
    }
    place.index = static_cast<unsigned int>(found);
    return true;
}

// From the array at `place` to one of its elements; `path` moves behind the bracket and the blanks after it.
bool _zvJsonPath::elementStep(const char*& path, Create create, Place& place) const {
    const char* step = path;
    const char* close = strchr(path, ']');
    if (!close) return fail("Did not find closing ']' in JSON path.", nullptr, "jsonPath", step);
    int index;
    if (!readIndex(path + 1, close, index)) return fail("That is no array index.", nullptr, "jsonPath", step);
    path = skipBlanks(close + 1);
    if (index >= 0 && static_cast<unsigned int>(index) < place.node->m_count) {
        place.index = static_cast<unsigned int>(index);
        return true;
    }
    // An index of -1 comes here just like one past the end. With create, "[7]" on an array of two
    // elements appends one element, which gets index 2.
    if (create == kNothing) {
        m_log.LogError("JSON array index out-of-bounds");
        m_log.LogDataLong("index", index);
        m_log.LogData("jsonPath", step);
        return false;
    }
    _zvJsonValue value = _zvJsonValue::shortText("", 0, true);
    if (*path) {
        // Tested before the insertion, so that a character that cannot continue the path adds no
        // element.
        if (*path != m_delimiter && *path != '[') {
            return fail("invalid path during auto-create (2)", nullptr, "jsonPath", step);
        }
        value = _zvJsonDoc::makeEmpty(*path == m_delimiter);
    }
    if (!m_doc.insertElement(place.node, -1, value)) return failWith(m_log, "Failed to auto-create array value. (1)");
    place.index = place.node->m_count - 1;
    return true;
}

bool _zvJsonPath::navigate(_zvJsonNode* object, const char* path, Create create, Place& out) const {
    if (!object || !path) return false;
    // During the walk this is the cursor. After a failure it holds the last place reached, not a
    // result.
    out = {object, 0};
    if (follow(path, create, out)) return true;
    m_log.LogData("failedPath", path);
    return false;
}

// Each round takes one step: "a.b[2].c" needs four. The loop ends before it enters the last value,
// so the result is the entry in its container and not the content.
bool _zvJsonPath::follow(const char* path, Create create, Place& out) const {
    for (;;) {
        bool atMember = out.node->isObject();
        const char* step = path;
        if (!(atMember ? memberStep(path, create, out) : elementStep(path, create, out))) return false;
        if (!*path) {
            // A value of kind kNone fails only when reading; with create it is accepted as it is.
            if (create != kNothing || out.value().kind() != _zvJsonValue::kNone) return true;
            return fail("The JSON that was loaded ended within this member.", nullptr, "jsonPath2", step);
        }

        _zvJsonValue& value = out.value();
        bool wantsMember = *path == m_delimiter;
        bool fits =
            wantsMember ? value.kind() == _zvJsonValue::kObject : *path == '[' && value.kind() == _zvJsonValue::kArray;
        // The branches differ only in what they log, by the kind of the last step and by what the
        // path wants next.
        if (!fits) {
            if (atMember && wantsMember) {
                return fail("Value expected to be an object.", "JSON path syntax error..", "jsonPath2", step);
            }
            if (atMember && *path == '[') {
                return fail("Value expected to be an array.", "JSON path syntax error..", "jsonPath2", step);
            }
            if (atMember) return fail("Expected a '.' or '[' char.", "JSON path syntax error (2).", "jsonPath2", step);
            if (*path == '[' && value.kind() != _zvJsonValue::kObject) {
                return fail("Not an array value", nullptr, "jsonPath", path);
            }
            if (wantsMember) m_log.LogError("JSON path error: expected an object.");
            if (*path == '[') m_log.LogError("JSON path error: expected an array.");
            return fail("Expected a '.' or '[' char.", "JSON path syntax error (1).", "jsonPath2", step);
        }
        out.node = m_doc.nodeOf(value);
        if (!out.node) return false;
        // A '[' stays, because elementStep reads from one byte behind it. memberStep skips one
        // more delimiter, so "a..b" finds the same as "a.b".
        if (wantsMember) ++path;
    }
}
