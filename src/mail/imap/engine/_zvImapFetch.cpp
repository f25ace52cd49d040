// FETCH of one message: its summary, all of it, all but its attachments, or one part.

#include "core/log/LogNull.h"
#include "mail/imap/engine/_zvImap.h"
#include "mail/imap/engine/ImapTexts.h"
#include "mail/imap/parse/ImapMsgSummary.h"
#include "mail/imap/parse/ImapResultSet.h"
#include "mime/entity/MimeMessage2.h"

static std::string fetchCommand(std::string_view set, bool isUid, std::string_view items) {
    return std::string(isUid ? "UID FETCH " : "FETCH ").append(set).append(" ").append(items);
}

static bool readBoundary(std::string_view topHeader, StringBuffer& boundary, LogBase& log) {
    LogNull quiet;
    MimeMessage2 entity;
    StringBuffer text(std::string(topHeader).c_str());
    if (entity.loadMimeComplete(text, quiet, false))
        entity.m_header.getSubFieldUtf8("Content-Type", "boundary", boundary);
    boundary.trim2();
    return boundary.getSize() > 0 || failWith(log, "Failed to get boundary subfield.");
}

// A multipart with a single part.
static bool combineFetchParts(const std::string& topHeader, ImapString& partHeader, ImapString& partBody,
                              DataBuffer& mime, LogBase& log) {
    StringBuffer boundary;
    DataBuffer fields, body;
    if (!readBoundary(topHeader, boundary, log) || !partHeader.moveTo(fields) || !partBody.moveTo(body)) return false;
    const auto append = [&mime](std::initializer_list<std::string_view> pieces) {
        for (const std::string_view piece : pieces) mime.append(piece.data(), static_cast<unsigned int>(piece.size()));
    };
    const std::string_view ownFields = trimmedView(viewOf(fields));
    append({topHeader, "--", boundary.getString(), "\r\n", ownFields, ownFields.empty() ? "\r\n" : "\r\n\r\n",
            viewOf(body)});
    append({mime.endsWithStr("\r\n") ? "--" : "\r\n--", boundary.getString(), "--\r\n"});
    return !mime.isIncomplete();
}

bool _zvImap::fetch(std::string_view set, bool isUid, std::string_view items, const ImapIo& io) {
    return command(fetchCommand(set, isUid, items), io);
}

bool _zvImap::fetchMsgSummary_u(ImapMessageRef message, const char* items, ImapMsgSummary& summary, const ImapIo& io) {
    if (!fetch(std::to_string(message.id), message.isUid, items, io)) return failWith(io.log, "Fetch summary failed.");
    if (!io.response.isOK(io.log)) return failWith(io.log, "Non-OK response.");
    bool hasCome = false;
    for (ImapMsgSummary& found : parseMultipleSummaries(io.response, io.log)) {
        if (!found.isAbout(message)) continue;
        hasCome = true;
        if (!found.isWhole(items)) continue;
        summary = std::move(found);
        summary.sections.clear();
        return true;
    }
    return failWith(io.log, hasCome ? "Parse summary failed."
                                    : "IMAP message not found, check the message ID to make sure it exists");
}

// `found` has all the sections then, for as long as the response stays.
bool _zvImap::fetchSections(ImapMessageRef message, const char* otherItems, std::initializer_list<std::string> sections,
                            ImapMsgSummary& found, const ImapIo& io) {
    std::string items = otherItems;
    for (const std::string& section : sections)
        items.append(items.empty() ? "" : " ")
            .append(m_peekMode || m_mailboxExamined ? "BODY.PEEK[" : "BODY[")
            .append(section + "]");
    const std::string text = fetchCommand(std::to_string(message.id), message.isUid, "(" + items + ")");
    if (!beginCommand(text, text, io)) return false;
    io.response.m_hidesLiterals = true;
    if (!getCompleteResponse(io) || !io.response.isOK(io.log)) return false;

    for (ImapMsgSummary& summary : parseMultipleSummaries(io.response, io.log)) {
        // Not every server repeats the UID. None sends a body unasked.
        bool isIt = summary.isAbout(message) || (message.isUid && !summary.hasUid);
        for (const std::string& section : sections) isIt = isIt && summary.section("BODY[" + section + "]");
        if (!isIt) continue;
        found = std::move(summary);
        return true;
    }
    return failWith(io.log, "No email received.  No email exists with the given UID or sequence number.");
}

static constexpr char kFacts[] = "FLAGS INTERNALDATE RFC822.SIZE";

bool _zvImap::fetchWholeMessages(std::string_view set, bool isUid, const TakeMessage& take, const ImapIo& io) {
    const std::string text = fetchCommand(set, isUid, "(UID FLAGS INTERNALDATE BODY.PEEK[])");
    if (!beginCommand(text, text, io)) return false;
    io.response.m_hidesLiterals = true;
    return getCompleteResponse(io, [&](int entry) {
        ImapCursor cursor(io.response, entry);
        ImapMsgSummary facts;
        DataBuffer mime;
        if (!cursor.takeUntagged(facts.seqNum, "FETCH") || !parseFetchItems(cursor, facts, io.log)) return;
        ImapString* const whole = facts.section("BODY[]");
        if (!whole || whole->isNil || !whole->moveTo(mime)) return;
        facts.totalSize = mime.getSize();  // servers take a while to look it up
        take(facts, mime);
    });
}

bool _zvImap::fetchComplete_u(ImapMessageRef message, ImapMsgSummary& structure, ImapMsgSummary& facts,
                              DataBuffer& mime, const ImapIo& io) {
    mime.clear();
    if (!m_autoDownloadAttachments && !structure.hasStructure &&
        !fetchMsgSummary_u(message, "(UID BODYSTRUCTURE)", structure, io))
        return failWith(io.log, "Failed to fetch message summary (UID BODYSTRUCTURE)");
    if (!structure.attachments.empty() && structure.parts.size() > 1) {
        if (const std::string part = structure.choosePartToFetch(); !part.empty()) {
            return fetchSections(message, kFacts, {"HEADER", part + ".MIME", part}, facts, io) &&
                   combineFetchParts(facts.header, *facts.section("BODY[" + part + ".MIME]"),
                                     *facts.section("BODY[" + part + "]"), mime, io.log);
        }
        io.log.LogError(
            "This message contains attachments but is structured in an unusual way.  The full email will be "
            "downloaded...");
        structure.logMsgParts(io.log);
    }
    if (!fetchSections(message, kFacts, {""}, facts, io)) return false;
    ImapString& whole = *facts.section("BODY[]");
    return whole.isNil ? failWith(io.log, "The server sent NIL in the place of the message.") : whole.moveTo(mime);
}

bool _zvImap::fetchAttachment_u(ImapMessageRef message, const std::string& part, DataBuffer& bytes, const ImapIo& io) {
    if (part.empty() || part.find_first_not_of("0123456789.") != part.npos)
        return failWith(io.log, "Invalid body part number.");
    ImapMsgSummary found;
    if (!fetchSections(message, "", {part}, found, io)) return false;
    ImapString& content = *found.section("BODY[" + part + "]");
    return content.isNil ? failWith(io.log, "Failed to find attachment size in response.") : content.moveTo(bytes);
}
