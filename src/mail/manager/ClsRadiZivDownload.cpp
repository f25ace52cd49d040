// Many messages from the POP3 server. None is deleted before it is in the result.
#include <algorithm>
#include <memory>
#include <string>
#include <vector>

#include "mail/manager/ClsRadiZivCall.h"
#include "mime/entity/MessageText.h"

using namespace mimetext;

// The messages of one call: first they are chosen, then fetched.
class ClsRadiZiv::Download {
  public:
    Download(ClsRadiZiv& manager, SocketParams& params)
        : m_manager(manager),
          m_pop3(manager.m_pop3),
          m_params(params),
          m_log(manager.m_log),
          m_hadLostMarks(m_pop3.m_hasLostMarks) {}

    bool begin() {
        return m_pop3.popStat(m_params, m_log) &&
               (m_pop3.getMailboxCount() == 0 || m_manager.loadSizesAndUidls(m_params));
    }
    void chooseAll();
    void keepRange(size_t first, size_t count);
    void keepLast(size_t count) { keepRange(m_msgNums.size() - std::min(count, m_msgNums.size()), count); }
    void keepUpToSize(int limit);
    bool chooseByUidl(const ClsStringArray& uidls);
    size_t count() const { return m_msgNums.size(); }

    ClsEmailBundle* fetchHeaders(int numBodyLines, bool filters);
    ClsEmailBundle* fetchFullEmails(bool filters, bool transfers);
    ClsStringArray* fetchFullMime(bool transfers);

  private:
    void planProgress(bool transfers);
    bool reconnect(size_t from);
    bool add(ClsEmail* email, bool filters, ClsEmailBundle& bundle);
    template <typename Result>
    Result* conclude(ClsRef<Result> result, bool isComplete, bool isEmpty, bool transfers);

    ClsRadiZiv& m_manager;
    Pop3& m_pop3;
    SocketParams& m_params;
    LogBase& m_log;
    const bool m_hadLostMarks;
    std::vector<int> m_msgNums;  // -1 for one that has gone meanwhile
    // By these the work goes on in a new session, where the numbers may be those of other messages.
    std::vector<std::string> m_uidls, m_markedUidls;
};

// ---- Choosing ----

void ClsRadiZiv::Download::chooseAll() {
    for (int i = 1; i <= m_pop3.getLastMsgNum(); i++) {
        if (!m_pop3.alreadyMarkedForDelete(i)) m_msgNums.push_back(i);
    }
}

void ClsRadiZiv::Download::keepRange(size_t first, size_t count) {
    m_msgNums.erase(m_msgNums.begin(), m_msgNums.begin() + std::min(first, m_msgNums.size()));
    m_msgNums.resize(std::min(count, m_msgNums.size()));
}

void ClsRadiZiv::Download::keepUpToSize(int limit) {
    const auto isTooLarge = [&](int msgNum) {
        if (m_pop3.lookupSize(msgNum) > limit) m_log.LogDataLong("aboveSizeLimit", msgNum);
        return m_pop3.lookupSize(msgNum) > limit;
    };
    m_msgNums.erase(std::remove_if(m_msgNums.begin(), m_msgNums.end(), isTooLarge), m_msgNums.end());
}

bool ClsRadiZiv::Download::chooseByUidl(const ClsStringArray& uidls) {
    for (int i = 0; const char* uidl = uidls.getStringUtf8(i); i++) {
        const int msgNum = m_pop3.lookupMsgNum(uidl);
        if (msgNum > 0 && !m_pop3.alreadyMarkedForDelete(msgNum)) {
            m_msgNums.push_back(msgNum);
        } else {
            m_log.LogData("UidlNotFound", uidl);
        }
    }
    return m_pop3.isUidlSupported() || failWith(m_log, "Failed to get UIDLs");
}

// ---- Fetching ----

void ClsRadiZiv::Download::planProgress(bool transfers) {
    constexpr int kUnitsBesideMessage = 300;
    int64_t total = transfers ? kUnitsPerCommand : 0;
    for (int msgNum : m_msgNums) total += int64_t{std::max(m_pop3.lookupSize(msgNum), 0)} + kUnitsBesideMessage;
    resetProgress(m_params, total, m_log);
    if (m_params.m_progressMonitor) m_params.m_progressMonitor->m_holdFinalPercent = true;
}

// Takes the e-mail over. False when it isn't in the bundle.
bool ClsRadiZiv::Download::add(ClsEmail* email, bool filters, ClsEmailBundle& bundle) {
    ClsRef<ClsEmail> owned(email);
    return (!filters || m_manager.passesFilter(*email->get_email2_careful())) && bundle.injectEmail(owned.release());
}

// What has come is returned also after a failure, when it stays on the server too: twice is better than never.
template <typename Result>
Result* ClsRadiZiv::Download::conclude(ClsRef<Result> result, bool isComplete, bool isEmpty, bool transfers) {
    if (!isComplete) m_log.LogData("warning", "Not all messages were fetched.");
    const bool quits = transfers && m_manager.m_immediateDelete && m_pop3.inTransactionState() &&
                       (isComplete || m_pop3.hasMarkedForDelete());
    if (quits && !m_pop3.popQuit(m_params, m_log))
        m_log.LogData("warning", "The server hasn't confirmed that it deletes what was fetched.");
    return !isComplete && isEmpty ? nullptr : result.release();
}

ClsEmailBundle* ClsRadiZiv::Download::fetchHeaders(int numBodyLines, bool filters) {
    ClsRef<ClsEmailBundle> bundle(ClsEmailBundle::createNewCls());
    if (!bundle) return nullptr;
    m_manager.planCommands(static_cast<int>(count()), m_params);
    size_t done = 0;
    for (; done < count(); done++) {
        ClsEmail* email = m_pop3.fetchSingleHeader(numBodyLines, m_msgNums[done], m_params, m_log);
        if (!email) break;
        add(email, filters, *bundle);
    }
    const bool isEmpty = bundle->get_MessageCount() == 0;
    return conclude(std::move(bundle), done == count(), isEmpty, false);
}

bool ClsRadiZiv::Download::reconnect(size_t from) {
    if (m_params.m_aborted || m_uidls.empty()) return false;
    m_pop3.closePopConnection();
    if (!m_manager.ensurePopSession(m_params) || !m_manager.loadSizesAndUidls(m_params) || !m_pop3.isUidlSupported())
        return false;
    for (size_t i = from; i < count(); i++) m_msgNums[i] = m_pop3.lookupMsgNum(m_uidls[i].c_str());
    for (const std::string& uidl : m_markedUidls) {
        const int msgNum = m_pop3.lookupMsgNum(uidl.c_str());
        if (msgNum > 0 && !m_pop3.alreadyMarkedForDelete(msgNum) && !m_pop3.markForDelete(msgNum, m_params, m_log))
            return false;
    }
    const bool isAnyUnknown = std::count(m_markedUidls.begin(), m_markedUidls.end(), std::string()) > 0;
    m_pop3.m_hasLostMarks = m_hadLostMarks || isAnyUnknown;
    return true;
}

ClsEmailBundle* ClsRadiZiv::Download::fetchFullEmails(bool filters, bool transfers) {
    ClsRef<ClsEmailBundle> bundle(ClsEmailBundle::createNewCls());
    if (!bundle) return nullptr;
    planProgress(transfers);
    const auto uidlOf = [this](int msgNum) { return std::string(textOf(m_pop3.lookupUidl(msgNum))); };
    if (!m_pop3.isUidlSupported()) m_log.LogInfo("UIDL is not supported, continuing onward...");
    for (size_t i = 0; m_pop3.isUidlSupported() && i < count(); i++) m_uidls.push_back(uidlOf(m_msgNums[i]));
    for (int i = 1; i <= m_pop3.getLastMsgNum(); i++) {
        if (m_pop3.alreadyMarkedForDelete(i)) m_markedUidls.push_back(uidlOf(i));
    }
    const auto isGone = [this](size_t i) { return m_msgNums[i] < 0 || m_pop3.alreadyMarkedForDelete(m_msgNums[i]); };
    const auto fetch = [this](size_t i) {
        return m_pop3.fetchSingleFull(m_msgNums[i], m_manager.certsToUnwrapWith(), m_params, m_log);
    };
    size_t done = 0;
    for (; done < count(); done++) {
        ClsEmail* email = isGone(done) ? nullptr : fetch(done);
        if (!email && !isGone(done) && !reconnect(done)) break;
        if (!email && isGone(done)) continue;
        if (!email && !(email = fetch(done))) break;
        if (!add(email, filters, *bundle) || !transfers) continue;
        if (!m_pop3.markForDelete(m_msgNums[done], m_params, m_log)) break;
        m_markedUidls.push_back(uidlOf(m_msgNums[done]));
    }
    const bool isEmpty = bundle->get_MessageCount() == 0;
    return conclude(std::move(bundle), done == count(), isEmpty, transfers);
}

ClsStringArray* ClsRadiZiv::Download::fetchFullMime(bool transfers) {
    ClsRef<ClsStringArray> texts(ClsStringArray::createNewCls());
    if (!texts) return nullptr;
    planProgress(transfers);
    size_t done = 0;
    for (; done < count(); done++) {
        const int msgNum = m_msgNums[done];
        if (m_pop3.alreadyMarkedForDelete(msgNum)) continue;  // it was named twice
        DataBuffer mime;
        if (!m_pop3.fetchSingleMime(msgNum, mime, m_params, m_log)) break;
        if (!messageToText(mime)) break;
        const bool isWhole = !contains(textOf(mime), '\0');
        if (!isWhole)
            m_log.LogData("warning", "A message has a zero byte, which no text can hold. It stays on the server.");
        std::unique_ptr<StringBuffer> text(StringBuffer::createNewSB());
        if (!text || !(mime.empty() || text->takeFromDb(mime)) || !texts->appendMime(text.release())) break;
        if (transfers && isWhole && !m_pop3.markForDelete(msgNum, m_params, m_log)) break;
    }
    const bool isEmpty = texts->get_Count() == 0;
    return conclude(std::move(texts), done == count(), isEmpty, transfers && m_pop3.hasMarkedForDelete());
}

// ---- The object's members ----

ClsEmailBundle* ClsRadiZiv::GetHeaders(int numBodyLines, int startIndex, int endIndex, ProgressEvent* event) {
    return popCall("GetHeaders", event, kNoBundle, [&](SocketParams& params) {
        Download download(*this, params);
        if (!download.begin()) return kNoBundle;
        download.chooseAll();
        const int first = std::max(0, std::min(startIndex, static_cast<int>(download.count()) - 1));
        download.keepRange(first, static_cast<size_t>(std::max(endIndex, first) - first) + 1);
        return download.fetchHeaders(numBodyLines, true);
    });
}

ClsEmailBundle* ClsRadiZiv::GetAllHeaders(int numBodyLines, ProgressEvent* event) {
    return popCall("GetAllHeaders", event, kNoBundle, [&](SocketParams& params) {
        Download download(*this, params);
        if (!download.begin()) return kNoBundle;
        download.chooseAll();
        if (m_maxCount > 0) download.keepRange(0, m_maxCount);
        return download.fetchHeaders(numBodyLines, true);
    });
}

ClsEmailBundle* ClsRadiZiv::fetchAll(const char* method, bool transfers, ProgressEvent* event) {
    return popCall(method, event, kNoBundle, [&](SocketParams& params) {
        Download download(*this, params);
        if (!download.begin()) return kNoBundle;
        download.chooseAll();
        m_log.LogDataLong("numMessages", m_pop3.getMailboxCount());
        if (m_filter.getSize()) m_log.LogDataSb("filter", m_filter);
        if (m_maxCount > 0) download.keepLast(m_maxCount);
        if (m_sizeLimit > 0) download.keepUpToSize(m_sizeLimit);
        return download.fetchFullEmails(true, transfers);
    });
}

ClsEmailBundle* ClsRadiZiv::CopyMail(ProgressEvent* event) { return fetchAll("CopyMail", false, event); }
ClsEmailBundle* ClsRadiZiv::TransferMail(ProgressEvent* event) { return fetchAll("TransferMail", true, event); }

ClsEmailBundle* ClsRadiZiv::FetchMultipleHeaders(ClsStringArray& uidls, int numBodyLines, ProgressEvent* event) {
    return popCall("FetchMultipleHeaders", event, kNoBundle, [&](SocketParams& params) {
        Download download(*this, params);
        return download.begin() && download.chooseByUidl(uidls) ? download.fetchHeaders(numBodyLines, false) : nullptr;
    });
}

ClsEmailBundle* ClsRadiZiv::FetchMultiple(ClsStringArray& uidls, ProgressEvent* event) {
    return popCall("FetchMultiple", event, kNoBundle, [&](SocketParams& params) {
        Download download(*this, params);
        return download.begin() && download.chooseByUidl(uidls) ? download.fetchFullEmails(false, false) : nullptr;
    });
}

ClsStringArray* ClsRadiZiv::fetchMultipleMime(const char* method, const ClsStringArray& uidls, bool transfers,
                                              ProgressEvent* event) {
    return popCall(method, event, kNoStrings, [&](SocketParams& params) {
        Download download(*this, params);
        return download.begin() && download.chooseByUidl(uidls) ? download.fetchFullMime(transfers) : nullptr;
    });
}

ClsStringArray* ClsRadiZiv::FetchMultipleMime(ClsStringArray& uidls, ProgressEvent* event) {
    return fetchMultipleMime("FetchMultipleMime", uidls, false, event);
}
ClsStringArray* ClsRadiZiv::TransferMultipleMime(ClsStringArray& uidls, ProgressEvent* event) {
    return fetchMultipleMime("TransferMultipleMime", uidls, true, event);
}
