/*
 * Drives smart card readers through the PC/SC service, whose library is loaded when a context is
 * established. The calls have an order: EstablishContext, then the reader lists or Connect, then
 * status and transactions on the connected card, then Disconnect and ReleaseContext. Two handles
 * carry the state, m_context and m_card, and zero means there is none. verifyScardContext and
 * verifyCard turn away work that comes too early, and check records a result as a code and a text.
 */
#include "pki/smartcard/ClsSCard.h"

#include <algorithm>
#include <initializer_list>
#include <iterator>
#include <new>

#include "core/containers/ExtPtrArraySb.h"
#include "core/log/LogNull.h"
#include "core/strings/XString.h"
#include "objects/ClsStringTable.h"

using namespace pcsc;

namespace {

struct Word {
    const char* text;
    Dword value;
};

// Letter case doesn't matter and the first match wins. A word outside the list gives the fallback
// without an error, so shareModeOf turns "shared", an empty text and a misspelt word alike into
// kShareShared.
Dword valueOf(const StringBuffer& word, std::initializer_list<Word> words, Dword otherwise) {
    for (const Word& known : words)
        if (word.equalsIgnoreCase(known.text)) return known.value;
    return otherwise;
}

// "leave" has no entry, because the lookups fall back to kLeave. The order matters to actionIn,
// which takes the first entry it finds anywhere in the text.
const std::initializer_list<Word> kDispositions = {{"reset", kReset}, {"unpower", kUnpower}, {"eject", kEject}};

Dword shareModeOf(const StringBuffer& word) {
    return valueOf(word, {{"exclusive", kShareExclusive}, {"direct", kShareDirect}}, kShareShared);
}

Dword protocolsOf(const StringBuffer& word) {
    return valueOf(word, {{"T0", kT0}, {"T1", kT1}, {"raw", kRaw}, {"0", 0}}, kT0 | kT1);
}

Dword actionIn(const StringBuffer& text) {
    for (const Word& known : kDispositions)
        if (text.containsSubstringNoCase(known.text)) return known.value;
    return kLeave;
}

StringBuffer trimmed(const char* text) {
    StringBuffer word(text);
    word.trim2();
    return word;
}

const char* protocolName(Dword protocol) {
    if (protocol == kT0) return "T0";
    if (protocol == kT1) return "T1";
    return protocol == kRaw ? "raw" : "undefined";
}

// Windows counts the states from 1, the others give each a bit from 2 on.
StringBuffer statusText(Dword state) {
    // The order of the words is the order of the state values. Outside Windows, i = 1 gives 2 << 1
    // = 4, "present", and i = 5 gives 64, "specific". A word needs an exact match: a state of 4 +
    // 16 + 32 = 52 has several bits set and comes out as the hex of its low 16 bits.
    constexpr const char* kWords[] = {"absent", "present", "swallowed", "powered", "negotiable", "specific"};
    for (Dword i = 0; i < std::size(kWords); ++i) {
#ifdef _WIN32
        const Dword value = i + 1;
#else
        const Dword value = Dword{2} << i;
#endif
        if (state == value) return kWords[i];
    }
    StringBuffer hex;
    hex.appendHex(state & 0xFFFF, true, 4);
    return hex;
}

bool copyNames(const ExtPtrArraySb& names, ClsStringTable& out, LogBase& log) {
    out.Clear();
    for (int i = 0; i < names.getSize(); i++)
        if (!out.appendUtf8(names.strAt(i), log)) return false;
    return true;
}

}  // namespace

ClsSCard::~ClsSCard() {
    // The card goes before the context, since disconnecting needs both handles. Results and
    // messages are dropped, as a destructor has nobody to report them to.
    LogNull quiet;
    if (m_card) disconnectFromReader("leave", quiet);
    if (m_context) releaseContext(quiet);
}

ClsSCard* ClsSCard::createNewCls() { return new (std::nothrow) ClsSCard; }

void ClsSCard::getText(const StringBuffer& text, XString& out) const {
    CritSecExitor lock(this);
    out.setFromUtf8(text.getString());
}

void ClsSCard::put_PcscLibPath(const XString& path) {
    CritSecExitor lock(this);
    m_pcscLibPath = trimmed(path.getUtf8());
}

// ---- Failures ----

bool ClsSCard::noFunc(const char* name, LogBase& log) {
    log.LogError("Function not found in pcsc-lite.so");
    log.LogData("functionName", name);
    return false;
}

bool ClsSCard::check(uint32_t code, Report report, LogBase& log) {
    const ReturnCode* known = findReturnCode(code);
    // Code and text are set on success as well, so they describe the latest code checked and not
    // the latest failure. A code outside the table is shown by its low 16 bits in hex. kCodeOnly
    // holds back just the explanation; the code is still logged.
    m_lastCode = code;
    m_scardError.setString(known ? known->name : "");
    if (!known) m_scardError.appendHex(code & 0xFFFF, false, 4);
    if (code == 0) return true;
    log.LogHex("PcscErrorCode", code);
    if (report == kExplained && known && known->message) log.LogError(known->message);
    return false;
}

bool ClsSCard::verifyScardContext(LogBase& log) const {
    if (!loaded()) return failWith(log, "The DLL/.so is not loaded.");
    return m_context || failWith(log, "Context not yet established.");
}

bool ClsSCard::verifyCard(LogBase& log) const {
    return m_card ? verifyScardContext(log) : failWith(log, "Not yet connected to a smart card reader.");
}

// ---- The context ----

bool ClsSCard::establishContext(const char* scope, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "establishContext");
    if (m_context)
        return failWith(log,
                        "Context already established.  Must call ReleaseContext before etablishing a new context.");
    log.LogDataSb("pcscLibPath", m_pcscLibPath);
    if (!load(m_pcscLibPath.getString(), log)) return false;
    // A local takes the handle, so a failed call leaves m_context at zero and the next attempt
    // isn't refused.
    Handle handle = 0;
    // Any other word, "user" included, gives 0.
    const Dword value = valueOf(trimmed(scope), {{"terminal", 1}, {"system", 2}}, 0);
    if (!call(&Functions::establishContext, kExplained, log, value, nullptr, nullptr, &handle)) return false;
    m_context = handle;
    return true;
}

bool ClsSCard::releaseContext(LogBase& log) {
    CritSecExitor lock(this);
    if (!verifyScardContext(log) || !call(&Functions::releaseContext, kCodeOnly, log, m_context.load())) return false;
    // Reached only when the service has released the context, so after a failure the handles stay
    // and the release can be tried again. A card handle ends with its context, hence forgetCard.
    m_context = 0;
    forgetCard();
    return true;
}

bool ClsSCard::EstablishContext(const XString& scope) {
    return runMethod("EstablishContext", [&] {
        put_VerboseLogging(true);  // it stays on afterwards, as callers may rely on it
        return establishContext(scope.getUtf8(), m_log);
    });
}

bool ClsSCard::ReleaseContext() {
    return runMethod("ReleaseContext", [&] { return releaseContext(m_log); });
}

// ---- Readers ----

// The list is the service's: names with terminators, up to an empty one.
bool ClsSCard::takeNames(const char* list, ExtPtrArraySb& out, LogBase& log) {
    out.m_ownsObjects = true;
    if (!list) return true;
    bool ok = true;
    // For "AB", zero, "C", zero, zero the pointer moves by 3 to "C", then by 2 to the empty name
    // that ends the list.
    for (const char* name = list; *name && ok; name += strlen(name) + 1) ok = out.appendString(name);
    // The service's memory is given back even when an append failed; only then is that failure
    // returned.
    if (call(&Functions::freeMemory, kCodeOnly, log, m_context.load(), list)) return ok;
    return failWith(log, "Failed to SCardFreeMemory");
}

bool ClsSCard::listReaders(ExtPtrArraySb& out, LogBase& log) {
    LogContextExitor context(log, "listReaders");
    char* list = nullptr;
    // This length asks the service to allocate the list itself, which is why the address of a
    // pointer is passed and takeNames has to free the memory.
    Dword length = kAutoAllocate;
    return verifyScardContext(log) &&
           call(&Functions::listReaders, kExplained, log, m_context.load(), nullptr, &list, &length) &&
           takeNames(list, out, log);
}

bool ClsSCard::ListReaders(ClsStringTable& out) {
    return runMethod("ListReaders", [&] {
        ExtPtrArraySb names;
        const bool ok = listReaders(names, m_log);
        // copyNames stands before ok, so the caller's table is cleared even when the listing
        // failed and keeps no names from an earlier call.
        return copyNames(names, out, m_log) && ok;
    });
}

bool ClsSCard::ListReaderGroups(ClsStringTable& out) {
    return runMethod("ListReaderGroups", [&] {
        ExtPtrArraySb names;
        char* list = nullptr;
        Dword length = kAutoAllocate;
        const bool ok = verifyScardContext(m_log) &&
                        call(&Functions::listReaderGroups, kCodeOnly, m_log, m_context.load(), &list, &length) &&
                        takeNames(list, names, m_log);
        return copyNames(names, out, m_log) && ok;
    });
}

// ---- The connection ----

void ClsSCard::forgetCard() {
    m_card = 0;
    for (StringBuffer* text : {&m_connectedReader, &m_activeProtocol, &m_readerStatus, &m_cardAtr}) text->clear();
}

bool ClsSCard::checkStatus(LogBase& log) {
    LogContextExitor context(log, "checkStatus");
    char name[401] = {};
    Byte atr[kMaxAtr];
    // The name length is one less than the buffer, which starts zeroed, so even a name of 400
    // bytes is followed by a terminator.
    Dword nameLength = sizeof name - 1, atrLength = sizeof atr, state = 0, protocol = 0;
    if (!verifyCard(log) ||
        !call(&Functions::status, kCodeOnly, log, m_card, name, &nameLength, &state, &protocol, atr, &atrLength))
        return false;
    m_activeProtocol.setString(protocolName(protocol));
    m_connectedReader.setString(name);
    m_readerStatus = statusText(state);
    m_cardAtr.clear();
    // The length is capped at the buffer's size in case a larger one is reported. An ATR of no
    // bytes is no failure, whatever the append returns for it.
    return m_cardAtr.appendHexDataNoWS(atr, static_cast<unsigned int>(std::min(atrLength, kMaxAtr)), false) ||
           !atrLength;
}

// Among several readers none is guessed: a PIN or an erase command would go to another card.
bool ClsSCard::connectToOnlyReader(const char* wanted, Dword shareMode, Dword protocols, LogBase& log) {
    StringBuffer message;
    message.append3("There is no smartcard reader or USB token named ", wanted, " connected to this system.");
    log.LogError(message.getString());
    log.LogError("Let's see what readers are connected to this system...");
    ExtPtrArraySb readers;
    listReaders(readers, log);
    if (readers.getSize() == 0) {
        log.LogError(
            "There are no readers connected to this system (or this system has no recognized smartcard readers or USB "
            "tokens).");
    } else {
        XString names;
        readers.toDelimitedString("\n", names);
        log.LogDataX("connectedReaders", names);
    }
    // Listing the readers may have replaced the last code and its text, so the unknown reader
    // error is put back. As that code isn't zero, check returns false.
    if (readers.getSize() != 1) return check(kUnknownReader, kCodeOnly, log);
    log.LogData("connectingToReader", readers.strAt(0));
    Dword active = 0;
    return call(&Functions::connect, kExplained, log, m_context.load(), readers.strAt(0), shareMode, protocols, &m_card,
                &active);
}

bool ClsSCard::connectToCardInReader(const char* reader, const char* shareMode, const char* protocol, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "connectToCardInReader");
    if (m_card) return failWith(log, "Already connected to a card.  Must first disconnect.");
    log.LogData("reader", reader);
    log.LogData("shareMode", shareMode);
    log.LogData("preferredProtocol", protocol);
    if (!verifyScardContext(log)) return false;

    const Dword mode = shareModeOf(shareMode), protocols = protocolsOf(protocol);
    Dword active = 0;
    if (call(&Functions::connect, kExplained, log, m_context.load(), reader, mode, protocols, &m_card, &active))
        return checkStatus(log);
    if (m_lastCode == kRemovedCard) {
        log.LogError(
            "Try disconnecting the smart card reader or USB token and then reconnect (i.e. unplug the USB reader and "
            "then plug back in).");
    }
    if (m_card) {  // some drivers fail with a handle that a reset revives
        LogContextExitor recovery(log, "reconnectToCard");
        // m_card was passed by address, so a failed connect can still have filled it in. The
        // recovery asks for shared access, T0 or T1 and a reset, whatever mode and protocol the
        // caller wanted.
        return call(&Functions::reconnect, kExplained, log, m_card, kShareShared, kT0 | kT1, kReset, &active) &&
               checkStatus(log);
    }
    // Only an unknown reader name leads on to the search for another reader; other failures end
    // here.
    if (m_lastCode != kUnknownReader) return false;
    if (connectToOnlyReader(reader, mode, protocols, log)) return checkStatus(log);
    // A handle left by the failed attempt would make the next Connect stop at "Already connected".
    m_card = 0;
    return false;
}

bool ClsSCard::disconnectFromReader(const char* disposition, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "disconnectFromReader");
    if (!verifyCard(log)) return false;
    log.LogData("disposition", disposition);
    if (!call(&Functions::disconnect, kCodeOnly, log, m_card, valueOf(disposition, kDispositions, kLeave)))
        return false;
    // Comes after the service has agreed, so a refused disconnect keeps the handle and the call
    // can be repeated.
    forgetCard();
    return true;
}

bool ClsSCard::Connect(const XString& reader, const XString& shareMode, const XString& protocol) {
    return runMethod("Connect", [&] {
        return connectToCardInReader(reader.getUtf8(), shareMode.getUtf8(), protocol.getUtf8(), m_log);
    });
}

bool ClsSCard::Reconnect(const XString& shareMode, const XString& protocol, const XString& action) {
    return runMethod("Reconnect", [&] {
        LogContextExitor context(m_log, "scard_reconnect");
        if (!m_card) return failWith(m_log, "Not yet connected to a card.");
        m_log.LogDataX("shareMode", shareMode);
        m_log.LogDataX("preferredProtocol", protocol);
        m_log.LogDataX("action", action);
        Dword active = 0;
        // The handle stays the same while mode and protocol may change, so checkStatus has to
        // refresh the stored texts. The action may be a phrase: "Reset the card" gives kReset.
        return call(&Functions::reconnect, kExplained, m_log, m_card, shareModeOf(trimmed(shareMode.getUtf8())),
                    protocolsOf(trimmed(protocol.getUtf8())), actionIn(action.getUtf8Sb()), &active) &&
               checkStatus(m_log);
    });
}

bool ClsSCard::Disconnect(const XString& disposition) {
    return runMethod("Disconnect", [&] { return disconnectFromReader(disposition.getUtf8(), m_log); });
}

bool ClsSCard::CheckStatus() {
    return runMethod("CheckStatus", [&] { return checkStatus(m_log); });
}

bool ClsSCard::BeginTransaction() {
    return runMethod("BeginTransaction", [&] {
        return verifyCard(m_log) && call(&Functions::beginTransaction, kExplained, m_log, m_card);
    });
}

bool ClsSCard::EndTransaction(const XString& disposition) {
    return runMethod("EndTransaction", [&] {
        // m_card is left as it is, so the connection outlasts the transaction whatever the
        // disposition does to the card.
        return verifyCard(m_log) && call(&Functions::endTransaction, kExplained, m_log, m_card,
                                         valueOf(disposition.getUtf8Sb(), kDispositions, kLeave));
    });
}
