#include "mail/imap/parse/ImapMsgSummary.h"

#include <algorithm>
#include <unordered_map>

#include "core/log/LogContextExitor.h"
#include "mail/imap/parse/ImapResultSet.h"

bool ImapMsgPart::is(std::string_view wantedType, std::string_view wantedSubType) const {
    return sameWord(type, wantedType) && (wantedSubType.empty() || sameWord(subType, wantedSubType));
}

bool ImapMsgPart::liesIn(const std::string& otherPart) const {
    return part.compare(0, otherPart.size(), otherPart) == 0 &&
           (part.size() == otherPart.size() || part[otherPart.size()] == '.');
}

ImapString* ImapMsgSummary::section(std::string_view name) {
    for (auto& [ownName, value] : sections)
        if (sameWord(ownName, name)) return &value;
    return nullptr;
}

const ImapMsgPart* ImapMsgSummary::findMsgPart(std::string_view part) const {
    const auto found =
        std::find_if(parts.begin(), parts.end(), [part](const ImapMsgPart& own) { return own.part == part; });
    return found == parts.end() ? nullptr : &*found;
}

std::string ImapMsgSummary::choosePartToFetch() const {
    if (structureIsBroken || parts.size() < 2) return {};
    if (!parts[0].is("multipart", "mixed") && !(parts[0].is("multipart", "alternative") && parts[1].is("text")))
        return {};
    const std::string& first = parts[1].part;
    // An attached message is no attachment, so that it would be in no list.
    const auto wouldBeLost = [&first](const ImapMsgPart& p) {
        return !p.is("multipart") && !p.isAttachment && !p.liesIn(first);
    };
    return std::any_of(parts.begin(), parts.end(), wouldBeLost) ? std::string() : first;
}

void ImapMsgSummary::logMsgParts(LogBase& log) const {
    LogContextExitor context(log, "ImapMsgParts");
    for (const ImapMsgPart& p : parts) log.LogInfo((p.type + "/" + p.subType + " (" + p.part + ")").c_str());
}

static bool parseFlags(ImapCursor& cursor, ImapFlags& flags) {
    constexpr size_t kMostFlags = 10000;
    flags.clearImapFlags();
    if (!cursor.take('(')) return cursor.skipValue();
    for (std::string name; flags.m_names.size() < kMostFlags && cursor.peek() != ')' && cursor.readText(name);)
        flags.m_names.push_back(name);
    return cursor.skipRestOfList();
}

static bool parseItem(std::string_view name, ImapCursor& cursor, ImapMsgSummary& summary, LogBase& log) {
    constexpr size_t kMostSections = 16;
    if (sameWord(name, "UID")) {
        summary.hasUid = cursor.takeId(summary.uid);
        return summary.hasUid;
    }
    if (sameWord(name, "FLAGS")) {
        summary.hasFlags = parseFlags(cursor, summary.flags);
        return summary.hasFlags;
    }
    if (sameWord(name, "INTERNALDATE")) return cursor.readText(summary.internalDate);
    if (sameWord(name, "RFC822.SIZE")) return parseNumber(cursor.readAtom(), summary.totalSize);
    if (sameWord(name, "BODYSTRUCTURE")) {
        summary.hasStructure = true;
        summary.structureIsBroken = !parseBodyStructure(cursor, summary, log);
        return cursor.skipValue();
    }
    if (sameWord(name, "RFC822")) name = "BODY[]";
    if (!sameWord(name.substr(0, 5), "BODY[") || summary.sections.size() >= kMostSections) return cursor.skipValue();

    ImapString value;
    const bool isNumbered = name[5] >= '0' && name[5] <= '9';
    // One server leaves out the value of an empty part.
    if (!(isNumbered && cursor.peek() == ')') && !cursor.readString(value)) return false;
    if (sameWord(name, "BODY[HEADER]") && !value.isNil) {
        // Behind an empty line nobody would look for the fields.
        summary.header = value.view();
        summary.header.erase(0, summary.header.find_first_not_of("\r\n"));
    }
    summary.sections.emplace_back(name.substr(0, name.find(']') + 1), std::move(value));
    return true;
}

bool parseFetchItems(ImapCursor& cursor, ImapMsgSummary& summary, LogBase& log) {
    if (!cursor.take('(')) return failWith(log, "Failed to find first open paren in IMAP FETCH response.");
    while (!cursor.take(')')) {
        const std::string_view name = cursor.readItemName();
        // One server has a NIL too many behind the last item.
        if (!name.empty() && (sameWord(name, "NIL") || parseItem(name, cursor, summary, log))) continue;
        log.LogData("parseItem", std::string(name).c_str());
        cursor.logPlace(log);
        return failWith(log, "Unexpected end of IMAP response");
    }
    return true;
}

std::vector<ImapMsgSummary> parseMultipleSummaries(const ImapResultSet& response, LogBase& log) {
    std::vector<ImapMsgSummary> summaries;
    std::unordered_map<uint32_t, size_t> bySeqNum;  // a server may say it in several entries
    for (int i = 0; i < response.size(); ++i) {
        ImapCursor cursor(response, i);
        uint32_t seqNum = 0;
        if (cursor.takeUntagged(seqNum, "EXPUNGE") && !bySeqNum.empty()) bySeqNum = {};  // the numbers have moved
        if (!cursor.takeUntagged(seqNum, "FETCH")) continue;
        const auto [known, isNew] = bySeqNum.try_emplace(seqNum, summaries.size());
        if (isNew) summaries.emplace_back().seqNum = seqNum;
        parseFetchItems(cursor, summaries[known->second], log);
    }
    return summaries;
}
