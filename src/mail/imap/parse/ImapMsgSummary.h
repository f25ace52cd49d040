#pragma once

#include <vector>

#include "mail/imap/parse/ImapCursor.h"
#include "mail/imap/parse/ImapFlags.h"

class LogBase;

// How a command names a message.
struct ImapMessageRef {
    uint32_t id;
    bool isUid;
};

// One entity of a message, as BODYSTRUCTURE describes it. Texts are as the server sent them.
struct ImapMsgPart {
    bool is(std::string_view wantedType, std::string_view wantedSubType = {}) const;
    bool liesIn(const std::string& otherPart) const;  // or is it

    std::string part;  // such as "2" or "1.2"; empty for the message itself
    std::string type, subType, disposition, encoding;
    std::string name;      // of the content type
    std::string filename;  // of the disposition, or else that
    uint32_t size = 0;     // still encoded
    bool isAttachment = false;
};

// What a FETCH response says of one message. Its literals stay the response's.
class ImapMsgSummary {
  public:
    bool isAbout(ImapMessageRef message) const {
        return message.isUid ? hasUid && uid == message.id : seqNum == message.id;
    }
    ImapString* section(std::string_view name);  // such as "BODY[1.MIME]"; null when it didn't come
    // Whether the structure has come, and the header if it is among the items that were asked for.
    bool isWhole(std::string_view items) {
        return hasStructure && (items.find("[HEADER]") == items.npos || section("BODY[HEADER]"));
    }

    const ImapMsgPart* findMsgPart(std::string_view part) const;
    // The part that holds the text, where the message can be put together of its header and that part, and nothing
    // but attachments is missing then. Else empty.
    std::string choosePartToFetch() const;
    void logMsgParts(LogBase& log) const;

    uint32_t seqNum = 0, uid = 0;
    uint64_t totalSize = 0;
    bool hasUid = false, hasFlags = false;
    bool hasStructure = false, structureIsBroken = false;  // a broken one leaves what was read of it
    ImapFlags flags;
    std::string internalDate;
    std::string header;                    // of BODY[HEADER], which is in the sections too
    std::vector<ImapMsgPart> parts;        // each multipart before its children; not those of an attached message
    std::vector<ImapMsgPart> attachments;  // the same as in the whole message
    std::vector<std::pair<std::string, ImapString>> sections;
};

// Adds what an entry of the form "* 12 FETCH (…)" says, from its parenthesis on, in whatever order.
bool parseFetchItems(ImapCursor& cursor, ImapMsgSummary& summary, LogBase& log);
// One for each message that the response mentions, asked for or not.
std::vector<ImapMsgSummary> parseMultipleSummaries(const ImapResultSet& response, LogBase& log);
bool parseBodyStructure(ImapCursor cursor, ImapMsgSummary& summary, LogBase& log);
