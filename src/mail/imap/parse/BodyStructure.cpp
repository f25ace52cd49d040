// BODYSTRUCTURE (RFC 3501, 7.4.2), and which of its parts count as attachments.

#include <algorithm>
#include <deque>
#include <utility>

#include "core/log/LogBase.h"
#include "core/strings/StringBuffer.h"
#include "mail/common/PartRoles.h"
#include "mail/imap/parse/ImapMsgSummary.h"
#include "mime/header/ParameterReader.h"

namespace {

constexpr int kMostDepth = 40;
constexpr size_t kMostParts = 100000;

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
        m_children.emplace_back();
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

    void findAttachments() {
        // An encrypted or opaquely signed letter: what it has attached shows when it is opened.
        const ImapMsgPart& whole = m_summary.parts[0];
        const bool isSecured = whole.is("application", "pkcs7-mime") || whole.is("application", "x-pkcs7-mime");
        if (isSecured && (whole.filename.empty() || sameWord(whole.filename, "smime.p7m"))) return;
        judgeParts(factsOf(0, true), [this](const PartFacts& facts, const PartRole& role) {
            if (role.kind != PartRole::kAttachment) return;
            // factsOf has set facts.part to an element of the vector.
            const auto index = static_cast<const ImapMsgPart*>(facts.part) - m_summary.parts.data();
            ImapMsgPart& part = m_summary.parts[index];
            part.isAttachment = true;
            m_summary.attachments.push_back(part);
            if (part.part.empty()) m_summary.attachments.back().part = "1";
        });
    }

  private:
    // ClsEmail opens the layers of S/MIME, but for those in a mixed message.
    PartFacts factsOf(size_t index, bool opensLayers) {
        const ImapMsgPart& part = m_summary.parts[index];
        const std::vector<size_t>& children = m_children[index];
        const bool isLayer = opensLayers && part.is("multipart", "signed") && children.size() == 2 &&
                             m_summary.parts[children[1]].subType.find("pkcs7-signature") != std::string::npos;
        if (isLayer) return factsOf(children[0], true);
        // Of a type without a subtype some servers tell nothing. A letter's is "text".
        const bool isFile = index && part.subType.empty() && !part.is("text");
        std::string& type = m_types.emplace_back(isFile ? "file" : part.type + "/" + part.subType);
        std::transform(type.begin(), type.end(), type.begin(), mimetext::lowered);
        PartFacts facts{&part, type, part.disposition, part.name, part.filename, sameWord(part.encoding, "base64")};
        const bool isMixed = isMixedType(type);
        for (const size_t child : children) facts.parts.push_back(factsOf(child, opensLayers && !isMixed));
        return facts;
    }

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
        while (m_cursor.peek() == '(') {
            m_children[index].push_back(parts.size());
            if (!readBody(prefix + std::to_string(m_children[index].size()), depth + 1)) return false;
        }
        return read(parts[index].subType);
    }

    bool readSinglePart(ImapMsgPart& part) {
        if (!read(part.type)) return false;
        // Some servers write a multipart without children so.
        if (part.type == "MIXED" || m_cursor.peek() == '(') {
            part.subType = std::exchange(part.type, "multipart");
            return true;
        }
        std::string size, filename;
        if (!read(part.subType) || !readParameter("name", part.name) || !skip(2) || !read(part.encoding) || !read(size))
            return false;
        parseId(size, part.size);
        int numUnused = 1;                                                 // the MD5
        if (part.is("text")) numUnused++;                                  // the number of lines
        if (part.is("message") && m_cursor.peek() == '(') numUnused += 3;  // the same, envelope and structure
        if (!skip(numUnused)) return false;
        if (!m_cursor.take('(')) {
            if (!read(part.disposition)) return false;
        } else if (!read(part.disposition) || !readParameter("filename", filename) || !m_cursor.skipRestOfList()) {
            return false;
        }
        part.filename = filename.empty() ? withWordsJoined(part.name) : filename;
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
    std::vector<std::vector<size_t>> m_children;  // of each part
    std::deque<std::string> m_types;              // which the facts refer to
};

}  // namespace

bool parseBodyStructure(ImapCursor cursor, ImapMsgSummary& summary, LogBase& log) {
    summary.parts.clear();
    summary.attachments.clear();
    StructureReader reader(cursor, summary, log);
    if (!reader.readBody("", 0)) return reader.fail();
    reader.findAttachments();
    return true;
}
