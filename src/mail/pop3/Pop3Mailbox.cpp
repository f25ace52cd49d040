// The mailbox and its messages.
#include <algorithm>
#include <charconv>

#include "core/base/ZelvaneInt.h"
#include "core/progress/ProgressEvent.h"
#include "mail/email/object/ClsEmail.h"
#include "mail/email/tree/EmailTree.h"
#include "mail/pop3/Pop3.h"

using namespace mimetext;

namespace {

// The words of one line of the server's.
class Words {
  public:
    explicit Words(Text line) : m_rest(line) {}

    Text next() {
        m_rest = trimmedLeft(m_rest);
        const Text word = m_rest.substr(0, m_rest.find_first_of(" \t\r\n"));
        m_rest.remove_prefix(word.size());
        return word;
    }
    // -1 for what is none; `most` for what is more.
    int64_t nextNumber(int64_t most) {
        const Text word = next();
        if (word.empty() || !isDigit(word[0])) return -1;
        int64_t value = most;
        std::from_chars(word.data(), word.data() + word.size(), value);
        return std::min(value, most);
    }

  private:
    Text m_rest;
};

template <typename Take>
void forEachLine(Text text, Take take) {
    while (!text.empty()) {
        const Text line = text.substr(0, text.find('\n'));
        take(Words(line));
        text.remove_prefix(std::min(line.size() + 1, text.size()));
    }
}

StringBuffer commandFor(const char* format, int msgNum) {
    StringBuffer command;
    command.append_d(format, msgNum);
    return command;
}

constexpr int64_t kLargestSize = INT32_MAX - 1;

}  // namespace

// ---- STAT and LIST ----

bool Pop3::popStat(SocketParams& params, LogBase& log) {
    constexpr unsigned int kLongestAnswer = 300;
    StringBuffer line;
    if (!cmdOneLineResponse("STAT", line, params, log)) return failWith(log, "Failed to get STAT response");
    if (line.getSize() > kLongestAnswer) return failWith(log, "STAT response too long");
    log.LogDataSb_copyTrim("statResponse", line);
    Words words(textOf(line).substr(strlen("+OK")));
    const int64_t count = words.nextNumber(INT32_MAX), size = words.nextNumber(UINT32_MAX);
    if (count < 0 || count > kLastMsgNum || size < 0) return failWith(log, "Failed to parse STAT response");
    m_statMsgCount = static_cast<int>(count);
    m_statMailboxSize = static_cast<unsigned int>(size);
    m_lastMsgNum = m_statMsgCount + m_numMarked;
    return true;
}

void Pop3::parseListAllResponse(const DataBuffer& listing) {
    m_sizesPlusOne.clear();
    forEachLine(textOf(listing), [this](Words words) {
        const int64_t msgNum = words.nextNumber(INT32_MAX), size = words.nextNumber(kLargestSize);
        if (msgNum >= 1 && msgNum <= kLastMsgNum)
            m_sizesPlusOne.setAt(static_cast<int>(msgNum), static_cast<int>(size + 1));
    });
    m_haveSizes = true;
}

bool Pop3::listAll(SocketParams& params, LogBase& log) {
    StringBuffer line;
    DataBuffer listing;
    if (!cmdMultiLineResponse("LIST", line, params, log) || !readListing(listing, params, log)) return false;
    parseListAllResponse(listing);
    return true;
}

bool Pop3::listOne(int msgNum, SocketParams& params, LogBase& log) {
    StringBuffer line;
    if (msgNum < 1 || msgNum > kLastMsgNum || !cmdOneLineResponse(commandFor("LIST %d", msgNum), line, params, log))
        return false;
    if (line.containsSubstring("messages")) {  // some servers answer with the whole list
        DataBuffer listing;
        if (!readListing(listing, params, log)) return false;
        parseListAllResponse(listing);
        return true;
    }
    Words words(textOf(line).substr(strlen("+OK")));
    words.next();
    const int64_t size = words.nextNumber(kLargestSize);
    return size >= 0 ? m_sizesPlusOne.setAt(msgNum, static_cast<int>(size + 1))
                     : failWith(log, "Failed to parse POP3 LIST response");
}

int Pop3::lookupSizeWithPossibleRefetch(int msgNum, SocketParams& params, LogBase& log) {
    if (lookupSize(msgNum) < 0) listOne(msgNum, params, log);
    return lookupSize(msgNum);
}

// ---- UIDL ----

bool Pop3::noteUidl(int msgNum, const StringBuffer& uidl) {
    std::unique_ptr<StringBuffer> copy(StringBuffer::createNewSB(uidl)), former(m_uidlsByMsgNum.sbAt(msgNum));
    if (former && lookupMsgNum(former->getString()) == msgNum) m_uidlMap.hashDeleteSb(*former);
    m_uidlsByMsgNum.zeroAt(msgNum);
    if (!copy || !m_uidlsByMsgNum.setAt(msgNum, copy.get())) return false;
    copy.release();
    ZelvaneInt* number = ZelvaneInt::createNewObject2(msgNum);
    return number && m_uidlMap.hashInsertSb(uidl, number);
}

bool Pop3::getAllUidls(SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "pop3_getAllUidls");
    if (m_uidlNotSupported) return failWith(log, "The POP3 server does not support UIDL.");
    StringBuffer line;
    DataBuffer listing;
    if (!cmdMultiLineResponse("UIDL", line, params, log)) {
        m_uidlNotSupported = line.beginsWithIgnoreCase("-ERR") || line.containsSubstringNoCase("not supported");
        return false;
    }
    if (!readListing(listing, params, log)) return false;
    // Marked messages are missing in the list, and keep what they have.
    for (int i = 1; i < m_uidlsByMsgNum.getSize(); i++) {
        if (alreadyMarkedForDelete(i) || !lookupUidl(i)) continue;
        m_uidlMap.hashDelete(lookupUidl(i));
        delete m_uidlsByMsgNum.sbAt(i);
        m_uidlsByMsgNum.zeroAt(i);
    }
    m_haveUidls = true;
    forEachLine(textOf(listing), [this](Words words) {
        const int64_t msgNum = words.nextNumber(INT32_MAX);
        const StringBuffer uidl = stringOf(words.next());
        if (msgNum >= 1 && msgNum <= kLastMsgNum && *uidl.getString() && !noteUidl(static_cast<int>(msgNum), uidl))
            m_haveUidls = false;
    });
    return m_haveUidls || failWith(log, "Failed to create UIDL map.");
}

bool Pop3::uidlOne(int msgNum, SocketParams& params, LogBase& log) {
    StringBuffer line;
    if (msgNum < 1 || msgNum > kLastMsgNum || !cmdOneLineResponse(commandFor("UIDL %d", msgNum), line, params, log))
        return false;
    Words words(textOf(line).substr(strlen("+OK")));
    const bool isThatMessage = words.nextNumber(INT32_MAX) == msgNum;
    const StringBuffer uidl = stringOf(words.next());
    return isThatMessage && *uidl.getString() ? noteUidl(msgNum, uidl)
                                              : failWith(log, "Failed to parse POP3 UIDL response");
}

int Pop3::lookupMsgNum(const char* uidl) const {
    const auto* number = static_cast<const ZelvaneInt*>(m_uidlMap.hashLookup(uidl));
    return number ? number->m_value : -1;
}

int Pop3::lookupMsgNumWithPossibleRefetchAll(const char* uidl, bool& refetched, SocketParams& params, LogBase& log) {
    refetched = lookupMsgNum(uidl) < 0 && getAllUidls(params, log);
    if (refetched && lookupMsgNum(uidl) < 0) {
        log.LogError("UIDL not found on POP3 server");
        log.LogData("uidl", uidl);
    }
    return lookupMsgNum(uidl);
}

// ---- Messages ----

static void unstuffDots(DataBuffer& message) {
    const Text text = textOf(message);
    char* const begin = reinterpret_cast<char*>(message.getData2());
    size_t read = 0, written = 0;
    for (size_t dot = 0; (dot = text.find('.', dot)) != npos; dot++) {
        if ((dot != 0 && text[dot - 1] != '\n') || text.substr(dot + 1, 1) != ".") continue;
        memmove(begin + written, begin + read, dot - read);
        written += dot - read;
        read = ++dot;
    }
    if (read == 0) return;
    memmove(begin + written, begin + read, text.size() - read);
    message.shorten(static_cast<unsigned int>(read - written));
}

// The whole message for a negative number of lines.
bool Pop3::retrInner2(int msgNum, int numBodyLines, DataBuffer& out, SocketParams& params, LogBase& log) {
    constexpr int kMostToReserve = 64 * 1024 * 1024, kRoomToRead = 300 * 1024;
    out.clear();
    if (!m_inTransaction) return failWith(log, "Not in transaction state.");
    if (alreadyMarkedForDelete(msgNum)) return failWith(log, "Message already marked for delete.");
    const bool isWhole = numBodyLines < 0;
    StringBuffer command = commandFor(isWhole ? "RETR %d" : "TOP %d", msgNum), line;
    if (!isWhole) command.append_d(" %d", std::max(numBodyLines, 1));
    if (!cmdMultiLineResponse(command, line, params, log)) return false;

    const int size = isWhole ? lookupSize(msgNum) : -1;
    if (size > kRoomToRead) out.ensureBuffer(std::min(size, kMostToReserve) + kRoomToRead);
    const Lines outcome = readLines(out, UINT32_MAX, params, log);
    // Some servers put no line end between HTML and the dot.
    if (outcome == Lines::Stalled && size > 0 && out.getSize() >= static_cast<unsigned int>(size) &&
        out.endsWithStr(">.\r\n")) {
        params.initFlags();
        out.shorten(3);
        out.appendStr("\r\n");
    } else if (outcome != Lines::Complete) {
        out.clear();
        return lose("Receive until matching . failed", params, log);
    }
    unstuffDots(out);
    return true;
}

bool Pop3::fetchSingleMime(int msgNum, DataBuffer& out, SocketParams& params, LogBase& log) {
    if (retrInner2(msgNum, -1, out, params, log)) return true;
    log.LogDataLong("FailedMsgNum", msgNum);
    return false;
}

static void fireEmailReceived(const Email2& email, SocketParams& params) {
    ProgressEvent* event = params.m_progressMonitor ? params.m_progressMonitor->getProgEvent_CAREFUL() : nullptr;
    if (!event) return;
    StringBuffer subject, address, name, returnPath, date, uidl;
    email.getSubjectUtf8(subject);
    email.getFromAddrUtf8(address);
    email.getFromNameUtf8(name);
    email.getHeaderFieldUtf8("Return-Path", returnPath);
    email.getHeaderFieldUtf8("Date", date);
    email.getUidlUtf8(uidl);
    event->pevEmailReceived(subject.getString(), address.getString(), name.getString(), returnPath.getString(),
                            date.getString(), uidl.getString(),
                            static_cast<int>(std::min<unsigned int>(email.getEmailSize(), INT32_MAX)));
}

ClsEmail* Pop3::fetchEmail(int msgNum, int numBodyLines, SystemCerts* unwrapWith, SocketParams& params, LogBase& log) {
    if (m_inTransaction && !lookupUidl(msgNum) && get_NeedsUidls() && !alreadyMarkedForDelete(msgNum))
        uidlOne(msgNum, params, log);
    DataBuffer mime;
    LogNull none;  // for what has no end, as it was asked for
    Email2* email =
        !retrInner2(msgNum, numBodyLines, mime, params, log) ? nullptr : onFreshCommon([&](_zvEmailCommon& common) {
            return Email2::createFromPop3(common, mime, unwrapWith, numBodyLines < 0 ? log : none);
        });
    if (!email) {
        log.LogError("Failed to fetch POP3 email");
        log.LogDataLong("FailedMsgNum", msgNum);
        return nullptr;
    }
    email->removePrivateFields();
    email->setIdOnServer(msgNum);
    // By one of the sender's, DeleteEmail would delete the message that he names.
    if (lookupUidl(msgNum)) {
        email->setHeaderField("X-UIDL", lookupUidl(msgNum));
    } else {
        email->removeHeaderField("X-UIDL");
    }
    if (numBodyLines >= 0) {
        email->setHeaderField(Email2::kHeaderOnlyField, "true");
        if (lookupSize(msgNum) > 0) email->setHeaderField("ZVZ-Size", commandFor("%d", lookupSize(msgNum)).getString());
    } else {
        email->checkFixAltRelatedNesting(log);
        email->checkFixRelMixNesting(log);
    }
    fireEmailReceived(*email, params);
    return ClsEmail::createNewClsEm(email);
}

ClsEmail* Pop3::fetchSingleFull(int msgNum, SystemCerts* unwrapWith, SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "fetchSingleFull");
    return fetchEmail(msgNum, -1, unwrapWith, params, log);
}

ClsEmail* Pop3::fetchSingleHeader(int numBodyLines, int msgNum, SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "fetchSingleHeader");
    const PercentPause pause(params);
    return fetchEmail(msgNum, std::max(numBodyLines, 0), nullptr, params, log);
}

bool Pop3::markForDelete(int msgNum, SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "markForDelete");
    log.LogDataLong("msgNum", msgNum);
    if (msgNum < 1 || msgNum > kLastMsgNum) return failWith(log, "There is no message with that number.");
    if (alreadyMarkedForDelete(msgNum)) return failWith(log, "Message already marked for delete");
    StringBuffer line;
    const bool ok = cmdOneLineResponse(commandFor("DELE %d", msgNum), line, params, log) && m_isMarked.setAt(msgNum, 1);
    m_numMarked += ok;
    log.LogInfo(ok ? "message successfully marked for delete"
                   : "message may not have been successfully marked for delete");
    return ok;
}
