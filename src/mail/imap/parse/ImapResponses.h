#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "mail/imap/parse/ImapFlags.h"

class ExtIntArray;
class ImapResultSet;
class LogBase;

// What the responses other than those to FETCH say.

// Appends the ids of SEARCH and SORT, in their order.
bool getSearchMessageSet(const ImapResultSet& response, ExtIntArray& ids);
// {"threads":[[2],[3,6,[4,23]]]}; false when the response is malformed.
bool composeThreadsJson(const ImapResultSet& response, std::string& json);
// {"QUOTAROOT":{"mailbox":…,"root":…},"QUOTA":{"root":…,"resource":…,"used":…,"max":…}}
std::string composeQuotaJson(const ImapResultSet& response);
// <status messages="12" … />; false when the response is malformed.
bool composeStatusXml(const ImapResultSet& response, std::string& xml);
// Appends the element for one notice during IDLE; false for an entry that is none.
bool parseAddIdleResponseLine(const ImapResultSet& response, int entry, std::string& xml, LogBase& log);

// What follows the name in a response code such as "[UIDNEXT 40]"; empty when there is none.
std::string_view findResponseCode(const ImapResultSet& response, std::string_view name);
uint32_t lastExistsCount(const ImapResultSet& response);

struct ImapMailbox {
    std::string name;  // in UTF-8
    ImapFlags flags;
};
// Appends those of LIST and LSUB. The separator becomes the last one that they name.
void processListResult(const ImapResultSet& response, std::vector<ImapMailbox>& mailboxes, std::string& separator);
