// Fetching listings, and the one that is held.

#include <cstring>

#include "core/containers/_zvStringTable.h"
#include "core/streams/OutputDataBuffer.h"
#include "core/text/NameBytes.h"
#include "ftp/engine/FtpDataConnection.h"
#include "ftp/engine/FtpMeter.h"
#include "ftp/listing/ListingParsers.h"
#include "ftp/listing/ListingXml.h"

static bool is(const char* command, const char* word) { return strcmp(command, word) == 0; }

// Each line has a name, which must be read as if it stood alone.
static bool appendLines(const StringBuffer& bytes, const char* charset, StringBuffer& text) {
    StringBuffer line;
    for (const char* rest = bytes.getString(); *rest; rest += line.getSize()) {
        const size_t length = strcspn(rest, "\n");
        line.clear();
        if (!line.appendN(rest, static_cast<unsigned int>(length + (rest[length] != 0))) ||
            !appendNameText(line, charset, text))
            return false;
    }
    return true;
}

// ---- One exchange ----

static const char* listingFailure(const FtpIo& io, bool isCompressed) {
    if (io.isAborted()) return "LIST aborted by application.";
    if (io.params.m_timedOut) return "LIST read timeout";
    if (io.params.hasAnyError()) return "LIST read fatal error";
    return isCompressed ? "Decompress directory listing failed." : "LIST output failed.";
}

// Gets it as the server has sent it.
bool _zvFtp2::readListingText(FtpDataConnection& data, const char* command, StringBuffer& raw, const FtpIo& io) {
    constexpr unsigned int kMostLogged = 65535, kMostInSessionLog = 511999, kCloseWaitMs = 1000;
    LogContextExitor context(io.log, "readFtpDataChannel", io.showsSteps());
    DataBuffer bytes;
    OutputDataBuffer output(&bytes);
    Reception reception;
    reception.mostBytes = 512 * 1024 * 1024;
    receiveData(data, output, reception, io);
    if (!reception.ended) return failWith(io.log, listingFailure(io, m_modeZActive));
    // Half a name is the name of another file. Only MLSD is sure to end the last line, too.
    if ((!reception.endIsSure || is(command, "MLSD")) && !bytes.empty() && bytes.lastByte() != '\n')
        return failWith(io.log, "The directory listing is cut off.");
    data.close(kCloseWaitMs, io);
    if (io.showsSteps()) io.log.LogDataUint32("dirListSize", bytes.getSize());

    bytes.replaceChar(0, ' ');
    if (io.log.m_verboseLogging && bytes.getSize() <= kMostLogged)
        io.log.LogDataQP2("rawListingQP", bytes.getData2(), bytes.getSize());
    if (!raw.takeFromDb(bytes)) return false;
    if (!m_keepSessionLog) return true;
    const StringBuffer charset = m_dirListingCharset.copy();
    StringBuffer note;
    note.append3("\r\n(DirListingCharset: ", charset.getString(), ")\r\nlisting size = ");
    note.appendInt64(reception.numBytes);
    note.append("\r\n");
    if (raw.getSize() > kMostInSessionLog)
        note.append("RAW DIRECTORY LISTING TOO LARGE FOR THE SESSION LOG...\r\n");
    else
        appendLines(raw, charset.getString(), note);
    logSession(note.getString());
    return true;
}

// Servers have many words for an empty directory.
static bool saysNoFiles(const FtpReply& reply) {
    return reply.code == 450 && (reply.says("no file") || reply.says("no such file") || reply.says("not found"));
}

static bool saysDenied(const FtpReply& reply) { return reply.says("denied") || reply.says("permission"); }

// `reply` gets the last one that came.
bool _zvFtp2::receiveListing(const char* command, const char* argument, StringBuffer& text, FtpReply& reply,
                             const FtpIo& io) {
    FtpDataConnection data;
    if (!m_typeIsBinary && !setTransferMode(true, true, io)) return failWith(io.log, "Failed to set transfer mode.");
    if (!checkSendPbszProtp(data.isProtected, io)) return failWith(io.log, "PBSZ/PROTP failed.");
    if (!setupDataConnection(data, "Failed to setup data connection for dir listing.", io)) return false;
    if (!sendCommandUtf8(command, argument, io))
        return failWith(io.log, "Failed to send the command to fetch the directory listing.");
    const bool connected = completeDataConnection(data, io);
    if (connected && !readFirstReply(data, io))
        return failWith(io.log, "Failed to read the 150 intermediate response.");

    reply = data.latestReply();
    if ((reply.code == 550 && !is(command, "MLSD") && !saysDenied(reply)) || saysNoFiles(reply) ||
        (reply.code == 450 && strchr(argument, '*')))
        return true;
    if (!connected) return failWith(io.log, "Failed to complete the data connection.");
    if (!data.firstReply.isPreliminary() || reply.code >= 300) {
        io.log.LogError("Control response indicated failure.");
        io.log.LogDataLong("statusCode", reply.code);
        return false;
    }
    if (!convertDataConnToSsl(data, io) || !readListingText(data, command, text, io)) return false;
    if (!readFinalReply(data, io)) return failWith(io.log, "Failed to read control channel final reply.");

    reply = data.finalReply;
    // One server says so behind a code of success.
    if ((reply.isSuccess() && !reply.says("failed to open directory")) || saysNoFiles(reply) ||
        (reply.code == 550 && (reply.says("not exist") || reply.says("cannot find"))))
        return true;
    io.log.LogError("Final reply indicates an error.");
    io.log.LogDataSb("ftpReply", reply.text);
    io.log.LogDataLong("statusCode2", reply.code);
    return false;
}

bool _zvFtp2::parseListing(const char* command, const char* argument, const char* pattern, const StringBuffer& text,
                           const FtpIo& io) {
    const ListingOptions options{pattern, *argument == 0, Psdk::getCurrentUnixTime(), io.quiet};
    m_listing.readIn(m_dirListingCharset.copy().getString());
    if (is(command, "NLST")) return parseNlstEntries(text, options, m_listing, io.log);
    // One server answers MLSD with its usual listing.
    if (is(command, "MLSD") && !text.containsSubstring("IC Control#")) return parseMlsdEntries(text, m_listing, io.log);
    const bool ok = populateDirEntries(text, options, m_listing, io.log);
    if (m_listing.size() > 0) m_listingFormat = m_listing.m_format;
    return ok;
}

static void addKeys(const _zvStringTable& keys, _zvHashMap& map) {
    for (unsigned int i = 0; i < keys.numStrings(); ++i) {
        StringBuffer key;
        keys.getStringUtf8(i, key);
        map.hashAddKey(key.getString());
    }
}

void _zvFtp2::keepListedDownloads() {
    _zvStringTable listed;
    for (int i = 0; i < m_listing.size(); ++i)
        if (m_downloadedNames.hashContains(m_listing.name(i))) listed.appendStrToTable(false, m_listing.name(i));
    m_downloadedNames.hashClear();
    addKeys(listed, m_downloadedNames);
}

bool _zvFtp2::fetchDirListing2(const char* command, const char* argument, const char* pattern, StringBuffer* textOnly,
                               FtpReply& reply, const FtpIo& io) {
    LogContextExitor context(io.log, "fetchDirListing2", io.showsSteps());
    const UncountedTraffic uncounted(io.monitor());
    m_dirCacheFresh = false;
    m_lastAsked = -1;
    m_lastIsGone = m_hasRenamed = m_hasTaken = m_hasDownloaded = m_skipsNewFiles = m_mayCountAgain = false;
    m_listing.clear();
    m_changedNames.hashClear();
    m_listingDir.clear();
    StringBuffer text;
    if (!receiveListing(command, argument, text, reply, io)) return false;
    if (textOnly) {
        textOnly->clear();
        return appendLines(text, m_dirListingCharset.copy().getString(), *textOnly);
    }
    const bool ok = parseListing(command, argument, pattern, text, io);
    if (ok) {
        rememberNames();
        keepListedDownloads();
    } else {
        m_listing.clear();
    }
    m_dirCacheFresh = ok;
    return ok;
}

// A server that knows no patterns says that there is no such file. Then all names are held against it here.
static bool mayIgnorePatterns(const FtpReply& reply, const char* pattern) {
    return reply.code == 550 && strpbrk(pattern, "*?") && !strpbrk(pattern, "/\\[{");
}

bool _zvFtp2::listByPattern(const char* given, StringBuffer* textOnly, const FtpIo& io) {
    LogContextExitor context(io.log, "fetchDirListing", io.showsSteps());
    if (!checkConnected(io.log)) return false;
    if (io.showsSteps()) io.log.LogData("pattern", given);
    StringBuffer pattern(given);
    pattern.replaceAllOccurances("**", "*");
    pattern.trim2();
    if (pattern.beginsWith("/"))
        io.log.LogInfo("Hint: It may be necessary to omit the leading / character in the pattern...");

    const bool isWhole = isWholeListing(pattern.getString());
    const char* argument = isWhole ? "" : pattern.getString();
    if (hasQuirk(kListsByDot) && pattern.equals("*")) argument = ".";
    if (hasQuirk(kListsWithoutArgument)) argument = "";
    FtpReply reply;
    const bool triesMlsd = isWhole && !textOnly && m_supportsMlsd && m_allowMlsd;
    if (triesMlsd && fetchDirListing2("MLSD", argument, pattern.getString(), nullptr, reply, io)) return true;
    if (triesMlsd && reply.code / 100 != 5) return false;
    const char* const command = chooseListCommand();
    if (!fetchDirListing2(command, argument, pattern.getString(), textOnly, reply, io)) return false;
    if (triesMlsd) m_allowMlsd = false;

    if (!mayIgnorePatterns(reply, argument)) return true;
    if (!fetchDirListing2(command, "", pattern.getString(), textOnly, reply, io)) return false;
    const bool areNames = is(command, "NLST");
    if (textOnly) return keepMatchingLines(areNames, {pattern.getString(), true}, *textOnly);
    if (!areNames && m_listing.m_format != FtpListing::kUnix) m_listing.clear();  // only those can be filtered
    return true;
}

// ---- What callers ask for ----

bool _zvFtp2::fetchDirListing(const char* pattern, const FtpIo& io) { return listByPattern(pattern, nullptr, io); }

bool _zvFtp2::checkDirCache(const FtpIo& io) {
    if (m_dirCacheFresh) return true;
    return m_skipsNewFiles ? fetchWithoutNewcomers(io) : fetchDirListing(m_listPattern.copy().getString(), io);
}

void _zvFtp2::renewForCount(LogBase& log) {
    const int end = m_listing.size() - 1;
    const bool isOnTheWay = m_numAsked <= 1 && m_lastAsked >= 0 && m_lastAsked < end;
    const bool endsLoop = m_numAsked == 1 && m_lastAsked == end && end > 0 && !lastHasMoved();
    const bool isCountedAgain = m_mayCountAgain && m_lastAsked < 0 && end >= 0;
    m_numAsked = 0;
    m_mayCountAgain = false;
    if (isOnTheWay || endsLoop || isCountedAgain) return;
    m_lastAsked = -1;
    m_lastIsGone = false;
    if ((renews() || end < 0 || (m_askedForAnEnd && hasOnlyFolders())) && isConnected(log)) renewForLoop();
}

bool _zvFtp2::renewForEntry(int index, bool isName, LogBase& log) {
    if (!m_dirCacheFresh) return false;
    const int end = m_listing.size() - 1;
    const bool isGone = lastHasMoved() && index == m_lastAsked && (isName || m_numAsked == 0);
    const bool beginsAgain =
        index == 0 && renews() && (m_lastAsked > end || (m_numAsked == 0 && m_lastAsked > (m_goesUp ? 0 : 1)));
    if ((end >= 0 && !isGone && !beginsAgain) || !isConnected(log)) return false;
    renewForLoop();
    return isGone;
}

void _zvFtp2::renewForLoop() {
    m_skipsNewFiles = m_dirCacheFresh.exchange(false) && m_hasDownloaded && !m_hasTaken && !m_hasRenamed;
}

void _zvFtp2::noteAsked(int index) {
    if (index == m_lastAsked) return;
    m_numAsked = index == 0 && m_lastAsked > 0 ? 2 : m_numAsked + 1;
    m_goesUp = m_lastAsked >= 0 && index > m_lastAsked;
    m_lastAsked = index;
    m_lastIsGone = false;
    m_askedForAnEnd = index == 0 || index == m_listing.size() - 1;
}

bool _zvFtp2::hasOnlyFolders() const {
    int i = 0;
    while (i < m_listing.size() && m_listing.entry(i)->isDirectory) ++i;
    return i == m_listing.size();
}

bool _zvFtp2::fetchBehindMove(const FtpIo& io) {
    const StringBuffer name(m_listing.name(m_lastAsked));
    const bool hasRenamed = m_hasRenamed;
    _zvStringTable changed;
    m_changedNames.keysToStringTable(changed);
    FtpListing held;
    held.take(m_listing);
    if (!fetchDirListing(m_listPattern.copy().getString(), io)) return false;
    if (!m_listing.contains(name.getString())) return true;

    m_listing.take(held);
    m_hasRenamed = hasRenamed;
    m_hasTaken = true;
    addKeys(changed, m_changedNames);
    return true;
}

// Our own uploads are none.
bool _zvFtp2::fetchWithoutNewcomers(const FtpIo& io) {
    _zvStringTable changed;
    m_changedNames.keysToStringTable(changed);
    _zvHashMap known;
    addKeys(changed, known);
    for (int i = 0; i < m_listing.size(); ++i) known.hashAddKey(m_listing.name(i));
    if (!fetchDirListing(m_listPattern.copy().getString(), io)) return false;
    m_listing.keepOnly(known);
    m_mayCountAgain = true;
    return true;
}

// Whether a listing by this pattern is also one by m_listPattern.
bool _zvFtp2::answersFor(const char* pattern) const {
    const StringBuffer own = m_listPattern.copy();
    return own.equals(pattern) || (isWholeListing(own.getString()) && isWholeListing(pattern));
}

bool _zvFtp2::getDirectoryAsTextUtf8(const char* pattern, StringBuffer& text, const FtpIo& io) {
    return listByPattern(pattern, &text, io);
}

bool _zvFtp2::getDirectoryAsXml(const char* pattern, StringBuffer& xml, const FtpIo& io) {
    if (!fetchDirListing(pattern, io) || !settleTypes(io)) return false;
    if (!answersFor(pattern)) m_dirCacheFresh = false;
    appendRemoteDirXml(m_listing, xml);
    return !xml.isIncomplete();
}

bool _zvFtp2::nlstXml(const char* pattern, StringBuffer& xml, const FtpIo& io) {
    FtpReply reply;
    if (!checkConnected(io.log) || !fetchDirListing2("NLST", pattern, pattern, nullptr, reply, io)) return false;
    if (mayIgnorePatterns(reply, pattern) && !fetchDirListing2("NLST", "", pattern, nullptr, reply, io)) return false;
    if (!m_preferNlst || !answersFor(pattern)) m_dirCacheFresh = false;
    appendNlstXml(m_listing, xml);
    return !xml.isIncomplete();
}

bool _zvFtp2::handOver(FtpListing& out, bool isFetched, const FtpIo& io) {
    const bool ok = isFetched && settleTypes(io);
    out.take(m_listing);
    m_dirCacheFresh = false;
    return ok;
}

bool _zvFtp2::takeDirListing(const char* pattern, FtpListing& out, const FtpIo& io) {
    return handOver(out, fetchDirListing(pattern, io), io);
}

bool _zvFtp2::takeWholeDir(FtpListing& out, const FtpIo& io) { return handOver(out, fetchWholeDir(io), io); }

// Like "ls", some servers show names that begin with a dot only for the option "-a", and the directory itself with
// them. Others take the option for a name.
bool _zvFtp2::fetchWholeDir(const FtpIo& io) {
    const auto showsItself = [this] { return m_listing.dirHashLookup(".") >= 0; };
    const auto fetchAll = [&] {
        FtpReply reply;
        return checkConnected(io.log) && fetchDirListing2("LIST", "-a", "*", nullptr, reply, io);
    };
    if (m_listOptionA == kUnderstood) return fetchAll();
    if (!fetchDirListing("*", io)) return false;
    if (m_listOptionA == kUnknown || m_listing.m_format != FtpListing::kUnix || (m_supportsMlsd && m_allowMlsd) ||
        m_preferNlst || hasQuirk(kListsWithoutArgument) || showsItself())
        return true;

    FtpListing shown;
    shown.take(m_listing);
    const MutedLog muted(io.log, true);
    const bool isUnderstood = fetchAll() && showsItself();
    m_listOptionA = isUnderstood ? kUnderstood : kUnknown;
    if (!isUnderstood) m_listing.take(shown);
    return !io.params.hasAnyError();
}

void _zvFtp2::setListPattern(const char* pattern) {
    if (m_listPattern.equals(pattern)) return;
    StringBuffer trimmed(pattern);
    trimmed.trim2();
    m_listPattern.setString(trimmed);
    m_dirCacheFresh = false;
}

void _zvFtp2::testParse(const char* text, LogBase& log) {
    m_listing.clear();
    StringBuffer lines(text);
    lines.toLF();
    const StringBuffer pattern = m_listPattern.copy();
    const ListingOptions options{pattern.getString(), false, Psdk::getCurrentUnixTime(), false, true};
    m_dirCacheFresh = populateDirEntries(lines, options, m_listing, log);
    m_listingFormat = m_listing.m_format;
}

// ---- Probes ----

bool _zvFtp2::settleType(int index, const FtpIo& io) {
    const FtpEntry* const entry = m_listing.entry(index);
    if (!entry || entry->typeKnown) return true;
    const StringBuffer name(m_listing.name(index));
    bool isDirectory = isDotName(name.getString());
    if (!isDirectory && !name.containsAnyOf("\r\n")) {
        if (m_listingDir.getSize() == 0 && !pwd(m_listingDir, io)) return false;
        const bool wasFresh = m_dirCacheFresh.exchange(false);
        FtpReply reply;
        if (!exchange("CWD", name.getString(), reply, io)) return false;
        isDirectory = reply.isSuccess();
        if (isDirectory && !returnToDir(StringBuffer(m_listingDir), io)) return false;
        m_dirCacheFresh = wasFresh;
    }
    m_listing.settleType(index, isDirectory);
    return true;
}

bool _zvFtp2::settleTypes(const FtpIo& io) {
    for (int i = 0; i < m_listing.size(); ++i)
        if (!settleType(i, io.quietly())) return false;
    return true;
}
