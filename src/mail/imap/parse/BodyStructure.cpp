// BODYSTRUCTURE (RFC 3501, 7.4.2), and which of its parts count as attachments.

#include <utility>

#include "core/log/FailWith.h"
#include "core/strings/StringBuffer.h"
#include "mail/imap/parse/ImapMsgSummary.h"
#include "mime/header/ParameterReader.h"

namespace {

constexpr int kMostDepth = 40;
constexpr size_t kMostParts = 100000;

bool hasEnding(const std::string& name, std::initializer_list<std::string_view> endings) {
    for (const std::string_view ending : endings)
        if (name.size() >= ending.size() &&
            sameWord(std::string_view(name).substr(name.size() - ending.size()), ending))
            return true;
    return false;
}

// What has come before a child of the same parent.
struct Before {
    bool letter = false;  // a text that is no attachment
    bool body = false;    // an enclosure that holds the letter
};

// ClsEmail finds the same ones in the whole message.
bool checkSetAttachment(const ImapMsgPart& part, const std::string& parentSubType, const Before& before) {
    if (part.is("multipart") || part.is("message")) return false;
    if (sameWord(parentSubType, "signed") && hasEnding(part.subType, {"pkcs7-signature"})) return false;
    if (sameWord(parentSubType, "mixed") &&
        (before.body || !part.is("text") || (before.letter && !part.filename.empty())))
        return true;
    if (sameWord(part.disposition, "attachment")) return true;
    if (sameWord(parentSubType, "related")) {
        if (hasEnding(part.filename, {".jpg", ".js", ".png", ".gif"})) return false;
    } else if (part.is("application") || part.is("audio") || part.is("video") || part.is("fax")) {
        return true;
    }
    return sameWord(part.disposition, "inline") && !part.filenameExact.empty();
}

// A message of a single part has no parent that tells. ClsEmail counts such an e-mail's attachments in the same way.
bool isNothingButAttachment(const ImapMsgPart& part) {
    if (part.is("multipart") || part.is("message")) return false;
    const bool isNamed = sameWord(part.encoding, "base64")
                             ? !part.filename.empty()
                             : sameWord(part.disposition, "inline") && !part.filenameExact.empty();
    return !part.is("text") || sameWord(part.disposition, "attachment") || isNamed;
}

// White space between two encoded words is no part of the name.
std::string withWordsJoined(const std::string& name) {
    StringBuffer text(name.c_str());
    if (!text.containsSubstring("?Q?") && !text.containsSubstring("?B?")) return name;
    text.replaceAllOccurances("?=  =?", "?==?");
    text.replaceAllOccurances("?= =?", "?==?");
    return text.getString();
}

class StructureReader {
  public:
    StructureReader(ImapCursor cursor, ImapMsgSummary& summary, LogBase& log)
        : m_cursor(cursor), m_summary(summary), m_log(log) {}

    bool readBody(const std::string& number, int depth) {
        if (depth > kMostDepth || m_summary.parts.size() >= kMostParts || !m_cursor.take('(')) return false;
        const size_t index = m_summary.parts.size();
        m_summary.parts.emplace_back().part = number;
        // What isn't read, at the end of each, is extension data.
        return (m_cursor.peek() == '(' ? readMultipart(index, depth) : readSinglePart(m_summary.parts[index])) &&
               m_cursor.skipRestOfList();
    }

    // Which part of the message couldn't be read, and where.
    bool fail() {
        m_log.LogData("part", m_summary.parts.empty() ? "" : m_summary.parts.back().part.c_str());
        m_cursor.logPlace(m_log);
        return failWith(m_log, "Error parsing BODYSTRUCTURE.");
    }

  private:
    bool hasMore() { return m_cursor.peek() != ')'; }
    bool skip(int numValues) {
        while (numValues-- > 0 && hasMore())
            if (!m_cursor.skipValue()) return false;
        return true;
    }
    bool read(std::string& text) { return !hasMore() || m_cursor.readText(text); }

    bool readMultipart(size_t index, int depth) {
        std::vector<ImapMsgPart>& parts = m_summary.parts;
        const std::string prefix = parts[index].part + (depth ? "." : "");
        parts[index].type = "multipart";
        std::vector<size_t> children;
        while (m_cursor.peek() == '(') {
            children.push_back(parts.size());
            if (!readBody(prefix + std::to_string(children.size()), depth + 1)) return false;
        }
        if (!read(parts[index].subType)) return false;

        Before before;
        for (const size_t child : children) {
            ImapMsgPart& part = parts[child];
            for (const char* enclosure : {"alternative", "related", "signed"})
                before.body = before.body || part.is("multipart", enclosure);
            part.isAttachment = checkSetAttachment(part, parts[index].subType, before);
            if (part.isAttachment) m_summary.attachments.push_back(part);
            before.letter = before.letter || (part.is("text") && !part.isAttachment);
        }
        return true;
    }

    bool readSinglePart(ImapMsgPart& part) {
        if (!read(part.type)) return false;
        // Some servers write a multipart without children so.
        if (part.type == "MIXED" || m_cursor.peek() == '(') {
            part.subType = std::exchange(part.type, "multipart");
            return true;
        }
        std::string name, size;
        if (!read(part.subType) || !readParameter("name", name) || !skip(2) || !read(part.encoding) || !read(size))
            return false;
        parseId(size, part.size);
        // The number of lines; before it, an attached message has its envelope and its structure. Then the MD5.
        const bool holdsMessage = part.is("message") && m_cursor.peek() == '(';
        if (!skip(holdsMessage ? 3 : part.is("text") ? 1 : 0) || !skip(1)) return false;
        if (!m_cursor.take('(')) {
            if (!read(part.disposition)) return false;
        } else if (!read(part.disposition) || !readParameter("filename", part.filenameExact) ||
                   !m_cursor.skipRestOfList()) {
            return false;
        }
        part.filename = part.filenameExact.empty() ? withWordsJoined(name) : part.filenameExact;
        return true;
    }

    // Of a list of parameters.
    bool readParameter(const char* wanted, std::string& out) {
        if (!m_cursor.take('(')) return skip(1);
        ExtendedValue extended(wanted);
        StringBuffer best;
        for (std::string key, value; !m_cursor.take(')');) {
            if (!m_cursor.readText(key) || !m_cursor.readText(value)) return false;
            if (!extended.take(key, value.c_str()) && best.getSize() == 0 && sameWord(key, wanted))
                best.setString(value.c_str());
        }
        extended.replacePlain(best, m_log);
        out = best.getString();
        return true;
    }

    ImapCursor m_cursor;
    ImapMsgSummary& m_summary;
    LogBase& m_log;
};

}  // namespace

bool parseBodyStructure(ImapCursor cursor, ImapMsgSummary& summary, LogBase& log) {
    summary.parts.clear();
    summary.attachments.clear();
    StructureReader reader(cursor, summary, log);
    if (!reader.readBody("", 0)) return reader.fail();
    ImapMsgPart& whole = summary.parts[0];
    whole.isAttachment = isNothingButAttachment(whole);
    if (!whole.isAttachment) return true;
    summary.attachments.push_back(whole);
    summary.attachments[0].part = "1";
    return true;
}
