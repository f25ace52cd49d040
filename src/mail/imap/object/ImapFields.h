#pragma once

#include <string>
#include <utility>
#include <vector>

#include "mail/imap/parse/ImapMsgSummary.h"

class ClsEmail;

// What the server knows of a message travels in the header of the e-mail that is fetched, in fields whose names begin
// with "zvx-imap-". Names here are without that beginning.
//
//     uid, isUid                   the id, and "YES" when it is no sequence number
//     mailbox                      the one that it counts for, as ClsImap knows it
//     internaldate, totalSize
//     seen, answered, deleted, flagged, draft       "YES" or "NO"
//     flags                        all of them
//     numAttach                    and for each, from 1: attach-nm-1, attach-sz-1, attach-pt-1, attach-enc-1
class ImapFields {
  public:
    void add(const std::string& name, std::string value);  // without its control characters
    void addId(ImapMessageRef message, const StringBuffer& mailbox);
    void addFlags(const ImapFlags& flags);
    void addAttachments(const std::vector<ImapMsgPart>& attachments);

    void writeTo(ClsEmail& email, LogBase& log) const;  // in the place of those that it has
    // For an e-mail that has just come. Fetched headers have the empty fields too, such as that of no flags.
    std::string asText(bool withEmpty) const;

    // ---- Reading. An e-mail may come from a file, so that nothing is taken on trust. ----
    static std::string read(const ClsEmail& email, const std::string& name);  // empty when it is missing
    static std::string readOfAttachment(const ClsEmail& email, const char* what, int index);
    static void writeNameOfAttachment(ClsEmail& email, int index, const char* name, LogBase& log);
    static bool readId(const ClsEmail& email, ImapMessageRef& message, LogBase& log);

  private:
    std::vector<std::pair<std::string, std::string>> m_fields;
};
