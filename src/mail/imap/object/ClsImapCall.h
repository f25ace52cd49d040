#pragma once

// For the sources of ClsImap only.

#include <string>
#include <vector>

#include "core/base/ClsRef.h"
#include "core/base/CritSecExitor.h"
#include "core/log/LogContextExitor.h"
#include "core/progress/ProgressMonitorPtr.h"
#include "core/progress/SocketParams.h"
#include "mail/imap/engine/ImapTexts.h"
#include "mail/imap/object/ClsImap.h"
#include "mail/imap/parse/ImapMsgSummary.h"
#include "mail/imap/parse/ImapResultSet.h"

// The frame of a public method: the object's lock, the log's context, and what the engine is handed.
class ClsImap::Call {
    ClsImap& m_object;
    CritSecExitor m_lock;
    LogContextExitor m_context;
    ProgressMonitorPtr m_monitor;

    static LogContextExitor openContext(ClsImap& object, const char* method, bool keepsLog);

  public:
    // With `keepsLog`, what earlier calls have logged stays.
    Call(ClsImap& object, const char* method, ProgressEvent* event = nullptr, bool keepsLog = false)
        : m_object(object),
          m_lock(&object),
          m_context(openContext(object, method, keepsLog)),
          m_monitor(event, object.m_heartbeatMs, object.m_percentDoneScale, 0),
          params(m_monitor.getPm()),
          log(object.m_log),
          io{params, log, response} {}

    // ---- What a method needs. Each says in the log what is missing. ----
    bool ensureAuthenticatedState();
    bool ensureSelectedState();
    bool isValid(ImapMessageRef message) const {
        return message.isUid || message.id != 0 ||
               failWith(log, "Invalid sequence number. IMAP sequence numbers begin at 1 (not 0).");
    }

    ImapMessageRef logged(int id, bool isUid) const {
        log.LogDataUint32("msgId", static_cast<uint32_t>(id));
        log.LogDataBool("bUid", isUid);
        return {static_cast<uint32_t>(id), isUid};
    }

    // ---- After each use of the engine, with its result. They keep the response for the application. ----
    bool heard(bool wentThrough);
    bool accepted(bool wentThrough, const char* logName);  // and its status is OK
    bool run(std::string_view command, const char* logName) {
        return accepted(m_object.m_imap.command(command, io), logName);
    }
    bool hadNoWarning();  // an untagged NO: some of the messages were left as they are
    bool isWritable();    // servers say OK to changes of a mailbox that is open for reading only, and ignore them
    void explainLastResponse(const char* logName);

    // ---- The percentage ----
    bool isWatched() const { return params.m_progressMonitor != nullptr; }
    void expect(int64_t total) {
        if (!params.spAbortCheck(log)) m_monitor.progressReset(total, log);  // which would forget a request to stop
    }

    bool finish(bool ok) {
        if (ok) m_monitor.consumeRemaining(log);
        m_object.logSuccessFailure(ok);
        return ok;
    }
    template <class Object>
    Object* finish(ClsRef<Object> result, bool ok = true) {
        return finish(ok && result) ? result.release() : nullptr;
    }

    SocketParams params;
    LogBase& log;
    ImapResultSet response;
    const ImapIo io;
};

inline constexpr char kHeaderItems[] = "(UID FLAGS RFC822.SIZE BODYSTRUCTURE BODY.PEEK[HEADER])";

inline std::string withUid(bool isUid, const char* command) { return std::string(isUid ? "UID " : "") + command; }

// The set in its order, in as many pieces as it takes to keep each command line below 8,000 bytes; none for an empty
// set.
std::vector<std::string> compactTextsOf(const ClsMessageSet& messages);
// So many fit into one piece in any case.
inline constexpr int kIdsOfACommand = 500;
// "5", or "5:7" for three.
std::string rangeText(int first, int count);
