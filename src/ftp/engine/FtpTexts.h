#pragma once

#include <cstdint>

class LogBase;
class StringBuffer;

// What the engine reads out of a server's replies, and how it writes commands. None of it needs a connection.

// ---- Replies. Texts are replaced. ----

// "227 Entering Passive Mode (192,168,1,10,19,137)"
bool parsePasvReply(const StringBuffer& reply, StringBuffer& address, int& port, LogBase& log);
// "229 Entering Extended Passive Mode (|||6446|)"
bool parseEpsvReply(const StringBuffer& reply, int& port, LogBase& log);
// "257 "/a ""quoted"" path" is the current directory"
bool parsePwdReply(const StringBuffer& reply, StringBuffer& path);

struct AnnouncedSize {
    int64_t bytes = -1;  // -1: none
    bool isExact = false;
};
// "150 Opening BINARY mode data connection for name (1234 bytes)". The path is the one that was asked for.
AnnouncedSize parseIntermediateRetrReply(const StringBuffer& reply, const char* remotePath);

// Some servers have other codes for it. They are believed only where the size shows it too.
inline bool saysTransferComplete(int finalCode) { return finalCode == 226 || finalCode == 250; }

// ---- Servers that need a treatment of their own, as their greeting or their answer to SYST shows ----

enum FtpQuirk : unsigned int {
    kAnnouncesWrongSizes = 1 << 0,
    kAnnouncesWrongZero = 1 << 1,
    kAnnouncesRemainder = 1 << 2,  // after REST, where others announce the whole size
    kNoTypeAfterLogin = 1 << 3,
    kPbszOnlyAfterLogin = 1 << 4,
    kNoPbszAndProt = 1 << 5,
    kNoFeat = 1 << 6,
    kListsWithoutArgument = 1 << 7,
    kListsByDot = 1 << 8,
    kSlowToCloseData = 1 << 9,
    kWantsRelativePaths = 1 << 10,
    kMayFailWithTls12 = 1 << 11,
    kListsBareNames = 1 << 12,  // its answer to NLST has names as a pattern would match them
    // The byte 0xFF begins a Telnet command. It is a letter in the charsets that aren't UTF-8.
    kWantsEscapedFF = 1 << 13,
    kEscapesFF = 1 << 14,
    kReplacesOuterBlanks = 1 << 15,  // of a path that it creates, by '_'
};
unsigned int quirksOfGreeting(const StringBuffer& greeting);
unsigned int quirksOfSystem(const StringBuffer& systemType);

// ---- Commands ----

// For a line that holds a password: gets its first word, which is all that may be shown.
bool isSecretCommand(const char* line, StringBuffer& word);
// Logs a line, but no password.
void logCommand(const char* name, const char* line, LogBase& log);
