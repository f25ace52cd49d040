#include "mail/imap/parse/ImapResponses.h"

#include <map>

#include "core/strings/XString.h"
#include "core/text/_zvUtf.h"
#include "mail/imap/parse/ImapMsgSummary.h"
#include "mail/imap/parse/ImapResultSet.h"

namespace {

std::string asJson(const std::string& text) {
    StringBuffer escaped(text.c_str());
    escaped.jsonEscape();
    return std::string("\"") + escaped.getString() + "\"";
}

std::string element(const char* tag, std::string_view content) {
    std::string xml = std::string("<") + tag + ">";
    for (const char c : content) {
        if (c == '<') {
            xml += "&lt;";
        } else if (c == '>') {
            xml += "&gt;";
        } else if (c == '&') {
            xml += "&amp;";
        } else if (static_cast<unsigned char>(c) >= ' ' || c == '\r' || c == '\n' || c == '\t') {
            xml += c;
        }
    }
    return xml + "</" + tag + ">";
}

bool appendThreads(ImapCursor& cursor, std::string& json) {
    size_t depth = 0;
    while (cursor.peek()) {
        if (depth > 0 && cursor.take(')')) {
            json += ']';
            --depth;
            continue;
        }
        if (json.back() != '[') json += ',';
        if (cursor.take('(')) {
            json += '[';
            ++depth;
        } else if (uint32_t id = 0; depth > 0 && cursor.takeId(id)) {
            json += std::to_string(id);
        } else {
            return false;
        }
    }
    return depth == 0;
}

std::string decodedMailboxName(std::string name) {
    if (!name.empty() && name.back() == '/') name.pop_back();  // some servers list those that hold others so
    DataBuffer utf7, utf16;
    XString text;
    utf7.borrowData(name.data(), static_cast<unsigned int>(name.size()));
    if (name.find('&') == name.npos || !_zvUtf::ImapUtf7ToUtf16_xe(utf7, utf16) ||
        !text.appendUtf16N_xe(utf16.getData2(), utf16.getSize() / 2))
        return name;
    return text.getUtf8();
}

std::string quotaMember(ImapCursor& cursor) {
    std::string mailbox, root, resource;
    if (cursor.takeUntagged("QUOTAROOT") && cursor.readText(mailbox) && cursor.readText(root))
        return R"("QUOTAROOT":{"mailbox":)" + asJson(decodedMailboxName(mailbox)) + R"(,"root":)" + asJson(root) + "}";
    if (!cursor.takeUntagged("QUOTA") || !cursor.readText(root) || !cursor.take('(')) return {};
    uint64_t used = 0, most = 0;
    if (!cursor.readText(resource) || !parseNumber(cursor.readAtom(), used) || !parseNumber(cursor.readAtom(), most))
        return R"("QUOTA":{})";
    return R"("QUOTA":{"root":)" + asJson(root) + R"(,"resource":)" + asJson(resource) + R"(,"used":)" +
           std::to_string(used) + R"(,"max":)" + std::to_string(most) + "}";
}

}  // namespace

bool getSearchMessageSet(const ImapResultSet& response, ExtIntArray& ids) {
    for (int i = 0; i < response.size(); ++i) {
        ImapCursor cursor(response, i);
        if (!cursor.takeUntagged("SEARCH") && !cursor.takeUntagged("SORT")) continue;
        for (uint32_t id = 0; cursor.takeId(id) && id > 0;)
            if (!ids.append(static_cast<int>(id))) return false;
    }
    return true;
}

bool composeThreadsJson(const ImapResultSet& response, std::string& json) {
    json = R"({"threads":[)";
    for (int i = 0; i < response.size(); ++i)
        if (ImapCursor cursor(response, i); cursor.takeUntagged("THREAD") && !appendThreads(cursor, json)) return false;
    json += "]}";
    return true;
}

std::string composeQuotaJson(const ImapResultSet& response) {
    std::string members;
    for (int i = 0; i < response.size(); ++i) {
        ImapCursor cursor(response, i);
        if (const std::string member = quotaMember(cursor); !member.empty())
            members += (members.empty() ? "" : ",") + member;
    }
    return "{" + members + "}";
}

bool composeStatusXml(const ImapResultSet& response, std::string& xml) {
    constexpr const char* kCounters[] = {"messages", "recent", "uidnext", "uidvalidity", "unseen"};
    std::map<size_t, uint64_t> values;
    for (int i = 0; i < response.size() && values.empty(); ++i) {
        ImapCursor cursor(response, i);
        if (!cursor.takeUntagged("STATUS")) continue;
        // The last list, since some servers don't quote the name.
        ImapCursor list("");
        while (cursor.peek()) {
            if (cursor.peek() == '(') list = cursor;
            if (!cursor.skipValue() && !cursor.take(')')) return false;
        }
        if (!list.take('(')) return false;
        for (std::string_view name; !(name = list.readAtom()).empty();) {
            uint64_t value = 0;
            const bool isNumber = parseNumber(list.readAtom(), value);
            for (size_t k = 0; k < std::size(kCounters); ++k)
                if (isNumber && sameWord(name, kCounters[k])) values[k] = value;
        }
    }
    xml = "<status";
    for (const auto& [k, value] : values) xml += std::string(" ") + kCounters[k] + "=\"" + std::to_string(value) + "\"";
    xml += " />";
    return true;
}

bool parseAddIdleResponseLine(const ImapResultSet& response, int entry, std::string& xml, LogBase& log) {
    ImapCursor cursor(response, entry);
    uint32_t number = 0;
    if (!cursor.take('*') || !cursor.takeId(number)) return false;
    for (const char* word : {"expunge", "exists", "recent"}) {
        if (!cursor.takeWord(word)) continue;
        xml += element(word, std::to_string(number));
        return true;
    }
    if (!cursor.takeWord("FETCH")) {
        xml += element("raw", response.entry(entry));
        return true;
    }
    ImapMsgSummary summary;
    if (!parseFetchItems(cursor, summary, log) || !summary.hasFlags) return false;
    xml += "<flags seqnum=\"" + std::to_string(number) +
           (summary.hasUid ? "\" uid=\"" + std::to_string(summary.uid) : "") + "\">";
    for (const std::string& flag : summary.flags.m_names) xml += element("flag", flag);
    xml += "</flags>";
    return true;
}

std::string_view findResponseCode(const ImapResultSet& response, std::string_view name) {
    for (int i = 0; i < response.size(); ++i) {
        const std::string_view line = response.entry(i);
        const size_t open = line.find('['), close = line.find(']');
        if ((!isUntaggedStatus(line) && !response.isTagged(line)) || close == line.npos || close < open) continue;
        const std::string_view code = line.substr(open + 1, close - open - 1);
        if (code.size() > name.size() && code[name.size()] == ' ' && sameWord(code.substr(0, name.size()), name))
            return code.substr(name.size() + 1);
    }
    return {};
}

uint32_t lastExistsCount(const ImapResultSet& response) {
    uint32_t count = 0;
    for (int i = 0; i < response.size(); ++i) ImapCursor(response, i).takeUntagged(count, "EXISTS");
    return count;
}

void processListResult(const ImapResultSet& response, std::vector<ImapMailbox>& mailboxes, std::string& separator) {
    constexpr size_t kMostFlags = 100;
    for (int i = 0; i < response.size(); ++i) {
        ImapCursor cursor(response, i);
        if (!cursor.takeUntagged("LIST") && !cursor.takeUntagged("LSUB")) continue;
        ImapMailbox& mailbox = mailboxes.emplace_back();
        if (cursor.take('(')) {
            for (std::string_view flag;
                 mailbox.flags.m_names.size() < kMostFlags && !(flag = cursor.readAtom()).empty();)
                mailbox.flags.setFlag(flag);
            cursor.skipRestOfList();
        }
        if (std::string delimiter; cursor.readText(delimiter) && delimiter.size() == 1 && delimiter != "\\")
            separator = delimiter;
        if (ImapString name; cursor.readString(name)) mailbox.name = decodedMailboxName(std::string(name.view()));
    }
}
