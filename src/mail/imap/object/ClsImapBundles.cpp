// Fetching many messages. One that fails is logged and left out; but nothing at all, after a refusal or a lost
// connection, is a failure and no empty mailbox.

#include <algorithm>
#include <iterator>
#include <memory>
#include <unordered_map>

#include "core/containers/ExtPtrArraySb.h"
#include "mail/email/object/ClsEmail.h"
#include "mail/email/object/ClsEmailBundle.h"
#include "mail/imap/object/ClsImapCall.h"
#include "mail/imap/object/ClsMessageSet.h"
#include "mail/imap/object/ImapFields.h"
#include "mime/entity/MessageText.h"
#include "objects/ClsStringArray.h"

// The messages of one call.
class ClsImap::Batch {
  public:
    Batch(ClsImap& imap, Call& call) : m_imap(imap), m_call(call) {}

    bool setRange(int first, int count);
    bool prepare(int first, int count);
    bool prepare(const ClsMessageSet& messages);
    // In the server's order and by UID, where their structures have come.
    void followStructures();
    ClsRef<ClsEmailBundle> fetchEmails();
    ClsRef<ClsStringArray> fetchMimeTexts(bool stopsAtFailure);

    bool addHeaders(const std::string& set, bool isUid, ClsEmailBundle& bundle);

    ExtIntArray m_fetched, m_failed;
    bool m_wasRefused = false;  // or the connection was lost

  private:
    bool prepareFor(const std::vector<std::string>& sets);
    bool fetchMultipleSummaries(const std::string& set, bool isUid, const char* items);
    bool wasCut(uint32_t refused);
    ImapMessageRef messageAt(int i) const {
        return {m_first ? m_first + i : static_cast<uint32_t>(m_ids.elementAt(i)), m_areUids};
    }
    ImapMsgSummary structureOf(uint32_t id) const {  // empty when it isn't known
        const auto known = m_structures.find(id);
        return known != m_structures.end() ? *known->second : ImapMsgSummary();
    }
    void fetchAtOnce(int begin, int end, const _zvImap::TakeMessage& take);
    template <class Item, class Make>
    Item fetchByItself(ImapMessageRef message, Make make);
    template <class Item, class Make, class Add>
    void forEach(bool stopsAtFailure, Make make, Add add);

    ClsImap& m_imap;
    Call& m_call;
    bool m_areUids = false;
    uint32_t m_first = 0;  // of a range; else 0, and the ids are listed
    int m_count = 0;
    ExtIntArray m_ids;
    std::vector<ImapMsgSummary> m_summaries;
    std::unordered_map<uint32_t, ImapMsgSummary*> m_structures;  // by id
};

static bool checkRange(int first, int count, LogBase& log) {
    if (first == 0)
        return failWith(log, "Invalid sequence number. IMAP sequence numbers begin at 1 (not 0).",
                        "Invalid starting sequence number.  IMAP sequence numbers begin at 1 (not 0).");
    log.LogDataLong("fetchCount", count);
    return count > 0 || failWith(log, "Invalid count", "Invalid fetchCount.");
}

// Many servers refuse a whole command when its range goes on behind the last message, and hang up after some of them.
// After such a refusal: whether that message is missing. Then the range ends at the last one from now on, and only the
// number behind it counts as failed. That leaves nothing of a range that begins there. It changes m_count under the
// loops that run over it, which have to compare with it anew.
bool ClsImap::Batch::wasCut(uint32_t refused) {
    ImapResultSet answer;
    if (!m_first || !m_call.response.hasStatus("BAD")) return false;
    m_imap.ask(m_call, "FETCH * (UID)", answer);  // which is refused, too, when the mailbox is empty
    uint32_t last = 0;
    for (const ImapMsgSummary& summary : parseMultipleSummaries(answer, m_call.log))
        last = std::max(last, summary.seqNum);
    const _zvImap& imap = m_imap.m_imap;
    if (last >= refused || (last == 0 && (imap.m_numEmailsInMailbox > 0 || !m_imap.m_mailboxSelected))) return false;
    m_call.log.LogDataUint32("lastMessage", last);
    m_count = last < m_first ? 0 : static_cast<int>(last - m_first + 1);
    return m_failed.append(static_cast<int>(m_first + m_count));
}

bool ClsImap::Batch::fetchMultipleSummaries(const std::string& set, bool isUid, const char* items) {
    m_summaries.clear();
    if (!m_call.heard(m_imap.m_imap.fetch(set, isUid, items, m_call.io))) return false;
    if (wasCut(m_first + m_count - 1)) {
        const std::string rest = m_count > 0 ? rangeText(static_cast<int>(m_first), m_count) : "";
        if (rest.empty() || !m_call.heard(m_imap.m_imap.fetch(rest, false, items, m_call.io))) return false;
    }
    for (ImapMsgSummary& summary : parseMultipleSummaries(m_call.response, m_call.log)) {
        if (!summary.isWhole(items)) continue;
        summary.sections.clear();
        m_summaries.push_back(std::move(summary));
    }
    return m_call.response.isOK(m_call.log) || !m_summaries.empty();
}

bool ClsImap::Batch::prepareFor(const std::vector<std::string>& sets) {
    if (!m_imap.expectSizeOf(m_call, sets, m_areUids)) return false;
    std::vector<ImapMsgSummary> all;
    for (const std::string& set : sets) {
        if (m_imap.m_imap.m_autoDownloadAttachments) break;
        if (!fetchMultipleSummaries(set, m_areUids, "(UID BODYSTRUCTURE)"))
            return failWith(m_call.log, "Failed to fetch message summary info");
        std::move(m_summaries.begin(), m_summaries.end(), std::back_inserter(all));
    }
    m_summaries = std::move(all);
    return true;
}

bool ClsImap::Batch::setRange(int first, int count) {
    if (!checkRange(first, count, m_call.log)) return false;
    m_first = static_cast<uint32_t>(first);
    m_count = static_cast<int>(std::min<uint64_t>(count, uint64_t{UINT32_MAX} - m_first + 1));
    return true;
}

bool ClsImap::Batch::prepare(int first, int count) {
    return setRange(first, count) && prepareFor({rangeText(first, count)});
}

bool ClsImap::Batch::prepare(const ClsMessageSet& messages) {
    m_areUids = messages.get_HasUids();
    if (messages.get_Count() == 0) return true;
    if (!messages.copyIds(m_ids)) return false;
    m_count = m_ids.getSize();
    return prepareFor(compactTextsOf(messages));
}

void ClsImap::Batch::followStructures() {
    const auto hasUid = [](const ImapMsgSummary& summary) { return summary.hasUid; };
    if (m_summaries.empty() || !std::all_of(m_summaries.begin(), m_summaries.end(), hasUid)) return;
    m_ids.clear();
    for (const ImapMsgSummary& summary : m_summaries) m_ids.append(static_cast<int>(summary.uid));
    m_count = m_ids.getSize();
    m_areUids = true;
}

static std::string textOf(const ExtIntArray& ids) {
    const ClsRef<ClsMessageSet> set(ClsMessageSet::createNewCls());
    if (set) set->replaceSet(ids, false);
    const std::vector<std::string> texts = set ? compactTextsOf(*set) : std::vector<std::string>();
    return texts.empty() ? "" : texts[0];  // of so few
}

// Those that are wanted whole. Only what has come is marked as seen: the server sends more than an application may wait
// for.
void ClsImap::Batch::fetchAtOnce(int begin, int end, const _zvImap::TakeMessage& take) {
    _zvImap& imap = m_imap.m_imap;
    ExtIntArray wanted, unseen;
    for (int i = begin; i < std::min(end, m_count); ++i) {
        const uint32_t id = messageAt(i).id;
        const auto known = m_structures.find(id);
        if (imap.m_autoDownloadAttachments || (known != m_structures.end() && known->second->attachments.empty()))
            wanted.append(static_cast<int>(id));
    }
    if (wanted.getSize() < 2) return;
    const auto takeAndMark = [&](ImapMsgSummary& facts, DataBuffer& mime) {
        if (!imap.m_peekMode && !imap.m_mailboxExamined && !facts.flags.isFlagSet("\\Seen")) {
            unseen.append(static_cast<int>(m_areUids ? facts.uid : facts.seqNum));
            facts.flags.m_names.emplace_back("\\Seen");
        }
        take(facts, mime);
    };
    m_call.heard(imap.fetchWholeMessages(textOf(wanted), m_areUids, takeAndMark, m_call.io));
    if (wasCut(messageAt(std::min(end, m_count) - 1).id)) return fetchAtOnce(begin, end, take);
    if (unseen.getSize() && imap.m_seemsConnected) m_imap.store(m_call, textOf(unseen), m_areUids, true, "\\Seen");
}

template <class Item, class Make>
Item ClsImap::Batch::fetchByItself(ImapMessageRef message, Make make) {
    ImapMsgSummary structure = structureOf(message.id), facts;
    DataBuffer mime;
    if (!m_call.heard(m_imap.m_imap.fetchComplete_u(message, structure, facts, mime, m_call.io))) return nullptr;
    return make(message, structure, facts, mime);
}

// Most come by the hundred. What is missing then is asked for by itself, so that one that the server refuses costs no
// other. Once the connection is gone, the rest is neither fetched nor failed.
template <class Item, class Make, class Add>
void ClsImap::Batch::forEach(bool stopsAtFailure, Make make, Add add) {
    for (ImapMsgSummary& summary : m_summaries) m_structures[m_areUids ? summary.uid : summary.seqNum] = &summary;
    std::unordered_map<uint32_t, Item> come;
    const auto take = [&](const ImapMsgSummary& facts, DataBuffer& mime) {
        const ImapMessageRef message{m_areUids ? facts.uid : facts.seqNum, m_areUids};
        if (facts.isAbout(message)) come[message.id] = make(message, structureOf(message.id), facts, mime);
    };
    bool isOver = false;
    for (int i = 0; i < m_count; ++i) {
        if (i % kIdsOfACommand == 0) {
            if (isOver) break;
            come.clear();
            fetchAtOnce(i, i + kIdsOfACommand, take);
            if (i >= m_count) break;
        }
        const ImapMessageRef message = messageAt(i);
        const auto found = come.find(message.id);
        Item item = found != come.end() ? std::move(found->second) : nullptr;
        if (!item && isOver) continue;
        if (!item && m_imap.m_imap.m_seemsConnected) item = fetchByItself<Item>(message, make);
        const bool ok = item && add(std::move(item));
        if (!ok && wasCut(message.id)) break;
        (ok ? m_fetched : m_failed).append(static_cast<int>(message.id));
        if (ok) continue;
        if (!m_imap.m_imap.m_seemsConnected) m_call.log.LogError("Not connected to an IMAP server.");
        m_call.log.LogError("Failed to fetch message.");
        m_call.log.LogDataUint32("msgId", message.id);
        m_wasRefused = m_wasRefused || !m_call.response.hasStatus("OK");
        if (stopsAtFailure) break;
        isOver = !m_imap.m_imap.isImapConnected(m_call.log);
    }
    m_call.log.LogDataLong("SuccessCount", m_fetched.getSize());
}

ClsRef<ClsEmailBundle> ClsImap::Batch::fetchEmails() {
    ClsRef<ClsEmailBundle> bundle(ClsEmailBundle::createNewCls());
    if (!bundle) return nullptr;
    forEach<ClsRef<ClsEmail>>(
        false,
        [this](ImapMessageRef message, const ImapMsgSummary& structure, const ImapMsgSummary& facts, DataBuffer& mime) {
            return ClsRef<ClsEmail>(m_imap.makeEmail(m_call, message, structure, facts, mime));
        },
        [&bundle](ClsRef<ClsEmail> email) { return bundle->injectEmail(email.release()); });
    return m_fetched.getSize() == 0 && (m_wasRefused || m_first) ? nullptr : std::move(bundle);
}

ClsRef<ClsStringArray> ClsImap::Batch::fetchMimeTexts(bool stopsAtFailure) {
    ClsRef<ClsStringArray> texts(ClsStringArray::createNewCls());
    if (!texts) return nullptr;
    using Text = std::unique_ptr<StringBuffer>;
    forEach<Text>(
        stopsAtFailure,
        [](ImapMessageRef, const ImapMsgSummary&, const ImapMsgSummary&, DataBuffer& mime) {
            mime.replaceChar(0, ' ');  // a zero would end the text
            Text text(StringBuffer::createNewSB());
            return text && messageToText(mime) && text->takeFromDb(mime) ? std::move(text) : nullptr;
        },
        [&texts](Text text) { return texts->appendMime(text.release()); });
    return m_fetched.getSize() == 0 && (m_wasRefused || m_first) ? nullptr : std::move(texts);
}

// The bundle keeps them as text, until somebody looks at one.
bool ClsImap::Batch::addHeaders(const std::string& set, bool isUid, ClsEmailBundle& bundle) {
    if (!fetchMultipleSummaries(set, isUid, kHeaderItems))
        return failWith(m_call.log,
                        m_first ? "Failed to fetch sequence range of summaries" : "Failed to fetch multiple summaries");
    for (const ImapMsgSummary& summary : m_summaries) {
        ImapFields fields;
        fields.addId({summary.hasUid ? summary.uid : summary.seqNum, summary.hasUid}, m_imap.m_mailboxId);
        fields.addFlags(summary.flags);
        if (summary.totalSize > 0) fields.add("totalSize", std::to_string(summary.totalSize));
        fields.addAttachments(summary.attachments);
        const auto size = static_cast<unsigned int>(summary.header.size());
        StringBuffer* const header = StringBuffer::createNewSB_exact(summary.header.data(), size);
        if (!bundle.InjectMimeSb2(header, fields.asText(true).c_str())) return false;
    }
    return true;
}

// ---- Whole messages ----

ClsEmailBundle* ClsImap::fetchChunk_u(Call& call, int first, int count, ClsMessageSet* failed, ClsMessageSet* fetched) {
    Batch batch(*this, call);
    if (!batch.prepare(first, count)) return call.finish(ClsRef<ClsEmailBundle>());
    ClsRef<ClsEmailBundle> bundle = batch.fetchEmails();
    if (failed) failed->replaceSet(batch.m_failed, false);
    if (fetched) fetched->replaceSet(batch.m_fetched, false);
    return call.finish(std::move(bundle));
}

ClsEmailBundle* ClsImap::FetchSequence(int first, int count, ProgressEvent* event) {
    Call call(*this, "FetchSequence", event);
    return fetchChunk_u(call, first, count, nullptr, nullptr);
}

ClsEmailBundle* ClsImap::FetchChunk(int first, int count, ClsMessageSet& failed, ClsMessageSet& fetched,
                                    ProgressEvent* event) {
    Call call(*this, "FetchChunk", event);
    return fetchChunk_u(call, first, count, &failed, &fetched);
}

ClsStringArray* ClsImap::FetchSequenceAsMime(int first, int count, ProgressEvent* event) {
    Call call(*this, "FetchSequenceAsMime", event);
    Batch batch(*this, call);
    return call.finish(batch.prepare(first, count) ? batch.fetchMimeTexts(true) : nullptr);
}

ClsEmailBundle* ClsImap::FetchBundle(ClsMessageSet& messages, ProgressEvent* event) {
    Call call(*this, "FetchBundle", event);
    Batch batch(*this, call);
    if (!batch.prepare(messages)) return call.finish(ClsRef<ClsEmailBundle>());
    batch.followStructures();
    return call.finish(batch.fetchEmails());
}

ClsStringArray* ClsImap::FetchBundleAsMime(ClsMessageSet& messages, ProgressEvent* event) {
    Call call(*this, "FetchBundleAsMime", event);
    Batch batch(*this, call);
    return call.finish(batch.prepare(messages) ? batch.fetchMimeTexts(false) : nullptr);
}

// ---- Headers ----

// A guess at the bytes, for the percentage.
static int64_t sizeOfHeaders(int64_t count) { return 2830 * count + 2000; }

ClsEmailBundle* ClsImap::FetchSequenceHeaders(int first, int count, ProgressEvent* event) {
    Call call(*this, "FetchSequenceHeaders", event);
    ClsRef<ClsEmailBundle> bundle(ClsEmailBundle::createNewCls());
    Batch batch(*this, call);
    if (!bundle || !batch.setRange(first, count)) return call.finish(std::move(bundle), false);
    const int64_t numFromFirst = int64_t{m_imap.m_numEmailsInMailbox} - static_cast<uint32_t>(first) + 1;
    call.expect(sizeOfHeaders(std::clamp<int64_t>(numFromFirst, 1, count)));
    const bool ok = batch.addHeaders(rangeText(first, count), false, *bundle);
    return call.finish(std::move(bundle), ok);
}

ClsEmailBundle* ClsImap::FetchHeaders(ClsMessageSet& messages, ProgressEvent* event) {
    Call call(*this, "FetchHeaders", event);
    ClsRef<ClsEmailBundle> bundle(ClsEmailBundle::createNewCls());
    ExtPtrArraySb pieces;
    pieces.m_ownsObjects = true;
    if (!bundle || !messages.ToStrings(kIdsOfACommand, pieces)) return call.finish(std::move(bundle), false);
    call.log.LogDataLong("messageCount", messages.get_Count());
    call.expect(sizeOfHeaders(messages.get_Count()));
    Batch batch(*this, call);
    bool ok = true;
    for (int i = 0; ok && i < pieces.getSize(); ++i)
        ok = batch.addHeaders(pieces.strAt(i), messages.get_HasUids(), *bundle);
    const bool hasAny = bundle->get_MessageCount() > 0;
    return call.finish(std::move(bundle), ok || hasAny);
}
