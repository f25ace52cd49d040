// The states of readers, and the cards in them, as JSON.
#include <algorithm>
#include <vector>

#include "core/base/ClsRef.h"
#include "core/containers/ExtPtrArraySb.h"
#include "core/files/FileSys.h"
#include "json/ClsJsonObject.h"
#include "objects/ClsStringTable.h"
#include "pki/smartcard/ClsSCard.h"
#include "pki/token/ClsPkcs11.h"

using namespace pcsc;

namespace {

constexpr char kNoStates[] = "First call to get current states failed.";

// While it lives, another thread may cancel.
class Waiting {
  public:
    explicit Waiting(std::atomic<bool>& flag) : m_flag(flag) { m_flag = true; }
    ~Waiting() { m_flag = false; }

  private:
    std::atomic<bool>& m_flag;
};

// The records point into the list.
std::vector<ReaderState> recordsFor(const ExtPtrArraySb& readers) {
    std::vector<ReaderState> records(readers.getSize());
    for (int i = 0; i < readers.getSize(); i++) records[i].reader = readers.strAt(i);
    return records;
}

StringBuffer stateWords(Dword state) {
    static const struct {
        Dword bit;
        const char* word;
    } kWords[] = {{0x1, "ignore"},  {0x4, "unknown"},      {0x8, "unavailable"},
                  {0x10, "empty"},  {kPresent, "present"}, {kExclusive, "exclusive"},
                  {0x100, "inuse"}, {kMute, "mute"},       {0x40, "atrMatch"}};
    StringBuffer words;
    for (const auto& known : kWords)
        if (state & known.bit) words.append2(words.getSize() ? "," : "", known.word);
    return words.getSize() ? words : StringBuffer("unaware");
}

void writeChanges(const std::vector<ReaderState>& records, ClsJsonObject& out, LogBase& log) {
    const auto changed = [](const ReaderState& record) { return (record.eventState & kChanged) != 0; };
    out.updateInt("numChanged", static_cast<int>(std::count_if(records.begin(), records.end(), changed)), log);
    int index = 0;
    for (const ReaderState& record : records) {
        log.LogDataLong("index", index);
        log.LogData("reader", record.reader);
        log.LogHex("state", static_cast<unsigned int>(record.eventState));
        out.put_I(index++);
        out.updateString("reader[i].name", record.reader, log);
        out.updateBool("reader[i].changed", changed(record), log);
        out.updateString("reader[i].state", stateWords(record.eventState).getString(), log);
        if (record.atrLength == 0) continue;
        StringBuffer atr;
        atr.appendHexDataNoWS(record.atr, static_cast<unsigned int>(std::min(record.atrLength, kMaxAtr)), false);
        out.updateString("reader[i].atr", atr.getString(), log);
    }
}

void writeDrivers(ClsJsonObject& cards, const StringBuffer& atr, ClsJsonObject& out, LogBase& log) {
    StringBuffer name;
    bool readOnly;
    ExtPtrArraySb paths;
    if (!ClsPkcs11::CardDataLookupAtr(cards, atr.getString(), name, readOnly, paths, log)) return;
    for (int i = 0; i < paths.getSize(); i++) {
        out.updateString("reader[i].card.pkcs11_driver.possible[]", paths.strAt(i), log);
        if (FileSys::fileExistsUtf8(paths.strAt(i), nullptr, nullptr))
            out.updateString("reader[i].card.pkcs11_driver.exists[]", paths.strAt(i), log);
    }
}

}  // namespace

bool ClsSCard::GetStatusChange(int maxWaitMs, ClsStringTable& readers, ClsJsonObject& out, ProgressEvent*) {
    constexpr Dword kDefaultWaitMs = 30000, kFirstLookMs = 2000;
    return runMethod("GetStatusChange", [&] {
        m_log.LogDataLong("timeoutMs", maxWaitMs);
        const Waiting waiting(m_waiting);
        out.clear(m_log);
        if (!verifyScardContext(m_log)) return false;
        ExtPtrArraySb names;
        names.m_ownsObjects = true;
        for (StringBuffer name; readers.getStringUtf8(names.getSize(), name); name.clear())
            if (!names.appendString(name.getString())) return false;
        if (names.getSize() == 0) return failWith(m_log, "Input string table of reader names is empty.");

        std::vector<ReaderState> records = recordsFor(names);
        const auto wait = [&](Dword ms) {
            return call(&Functions::getStatusChange, kExplained, m_log, m_context.load(), ms, records.data(),
                        Dword(records.size()));
        };
        Dword waitMs = Dword(maxWaitMs);
        if (maxWaitMs < 0) waitMs = kDefaultWaitMs;
        if (maxWaitMs == 0) waitMs = kInfinite;
        if (!wait(std::min(waitMs, kFirstLookMs))) return failWith(m_log, kNoStates);
        for (ReaderState& record : records) record.currentState = record.eventState;
        if (!wait(waitMs)) return false;
        writeChanges(records, out, m_log);
        return true;
    });
}

bool ClsSCard::GetStatusChangeCancel() {
    const Handle context = m_context;
    return m_waiting && context && loaded()->cancel.call && loaded()->cancel.call(context) == 0;
}

void ClsSCard::describeCard(const char* reader, ClsJsonObject& cards, ClsJsonObject& out, LogBase& log) {
    const bool wasConnected = m_card != 0;  // that connection is the application's, and stays
    if (!connectToCardInReader(reader, "shared", "no_preference", log)) {
        if (m_card && !wasConnected) disconnectFromReader("leave", log);
        out.updateString("reader[i].error", "Failed to connect to reader.", log);
        return;
    }
    StringBuffer text, atr;
    if (getAttribStr("VENDOR_NAME", text, log)) out.updateString("reader[i].vendorName", text.getString(), log);
    if (getAttribStr("VENDOR_IFD_SERIAL_NO", text, log))
        out.updateString("reader[i].serialNumber", text.getString(), log);
    if (getAttribStr("DEVICE_SYSTEM_NAME", text, log)) out.updateString("reader[i].systemName", text.getString(), log);
    if (!getAttribStr("ATR_STRING", atr, log) || atr.getSize() == 0)
        atr = m_cardAtr;  // some readers have no attributes
    out.updateString("reader[i].card.atr", atr.getString(), log);
    writeSystemDrivers(atr.getString(), out, log);
    if (disconnectFromReader("leave", log))
        writeDrivers(cards, atr, out, log);
    else
        out.updateString("reader[i].error", "Failed to disconnect from reader.", log);
}

bool ClsSCard::findSmartcards(ClsJsonObject& out, bool statesOnly, LogBase& log) {
    constexpr Dword kLookMs = 5000;
    CritSecExitor lock(this);
    LogContextExitor context(log, "findSmartcards");
    out.clear(log);
    ExtPtrArraySb readers;
    if ((!m_context && !establishContext("user", log)) || !listReaders(readers, log)) return false;
    if (readers.getSize() == 0) return failWith(log, "There are no connected smart card readers.");
    const ClsRef<ClsJsonObject> cards(ClsJsonObject::createNewCls());
    if (!cards || !ClsPkcs11::GetCardDataJson(*cards, log)) return false;

    const Waiting waiting(m_waiting);
    std::vector<ReaderState> records = recordsFor(readers);
    if (!call(&Functions::getStatusChange, kExplained, log, m_context.load(), kLookMs, records.data(),
              Dword(records.size())))
        return failWith(log, kNoStates);
    int index = 0;
    for (const ReaderState& record : records) {
        out.put_I(index++);
        out.updateString("reader[i].name", record.reader, log);
        out.updateString("reader[i].state", stateWords(record.eventState).getString(), log);
        if (statesOnly || (record.eventState & (kPresent | kExclusive)) != kPresent) continue;
        if (record.eventState & kMute) log.LogInfo("Connecting to card in mute state...");
        describeCard(record.reader, *cards, out, log);
    }
    return true;
}

bool ClsSCard::FindSmartcards(ClsJsonObject& out) {
    return runMethod("FindSmartcards", [&] { return findSmartcards(out, false, m_log); });
}
