#pragma once

#include <atomic>

#include "core/base/ClsBase.h"
#include "core/strings/StringBuffer.h"
#include "pki/smartcard/Pcsc.h"

class ClsBinData;
class ClsStringTable;
class ExtPtrArraySb;
class ProgressEvent;
struct CardType;

// Card readers and their cards, through the system's PC/SC service: one context, and in it at most one connected card.
//
// - The object gives both back when it goes.
// - Members that take a log serve the rest of the library. The public ones take the lock too.
// - GetStatusChangeCancel alone takes no lock, so that another thread can end a wait.
class ClsSCard : public ClsBase {
  public:
    ~ClsSCard() override;
    static ClsSCard* createNewCls();

    void get_ActiveProtocol(XString& out) { getText(m_activeProtocol, out); }
    void get_CardAtr(XString& out) { getText(m_cardAtr, out); }
    void get_ConnectedReader(XString& out) { getText(m_connectedReader, out); }
    void get_ReaderStatus(XString& out) { getText(m_readerStatus, out); }
    void get_ScardError(XString& out) { getText(m_scardError, out); }
    void get_Context(XString& out) { getText("", out); }
    void get_PcscLibPath(XString& out) { getText(m_pcscLibPath, out); }
    void put_PcscLibPath(const XString& path);

    // ---- The service and its readers ----
    bool EstablishContext(const XString& scope);
    bool ReleaseContext();
    bool ListReaders(ClsStringTable& out);
    bool ListReaderGroups(ClsStringTable& out);
    bool GetStatusChange(int maxWaitMs, ClsStringTable& readers, ClsJsonObject& out, ProgressEvent* progress);
    bool GetStatusChangeCancel();
    bool FindSmartcards(ClsJsonObject& out);

    bool establishContext(const char* scope, LogBase& log);
    bool releaseContext(LogBase& log);
    bool findSmartcards(ClsJsonObject& out, bool statesOnly, LogBase& log);

    // ---- The card ----
    bool Connect(const XString& reader, const XString& shareMode, const XString& protocol);
    bool Reconnect(const XString& shareMode, const XString& protocol, const XString& action);
    bool Disconnect(const XString& disposition);
    bool BeginTransaction();
    bool EndTransaction(const XString& disposition);
    bool CheckStatus();
    bool Transmit(const XString& protocol, ClsBinData& apdu, ClsBinData& out, int maxNumBytes);
    bool TransmitHex(const XString& protocol, const XString& hex, ClsBinData& out, int maxNumBytes);
    bool SendControl(unsigned int code, ClsBinData& data, ClsBinData& out);
    bool SendControlHex(unsigned int code, const XString& hex, ClsBinData& out);
    bool GetAttrib(const XString& name, ClsBinData& out);
    bool GetAttribStr(const XString& name, XString& out);
    unsigned int GetAttribUint(const XString& name);  // 0xFFFFFFFF on failure

    bool connectToCardInReader(const char* reader, const char* shareMode, const char* protocol, LogBase& log);
    bool disconnectFromReader(const char* disposition, LogBase& log);
    static bool lookupCardInfoByAtr(const char* atr, CardType& type, LogBase& log);  // only on Windows
    pcsc::Handle contextHandle() const { return m_context; }
    pcsc::Handle cardHandle() const { return m_card; }

  private:
    enum Report { kCodeOnly, kExplained };

    template <typename Operation>
    bool runMethod(const char* name, Operation operation) {
        CritSecExitor lock(this);
        LogContextExitor context(*this, name);
        m_scardError.clear();
        const bool ok = operation();
        logSuccessFailure(ok);
        return ok;
    }
    // Calls a function of the loaded library, keeps its code, and logs a failure.
    template <typename Function, typename... Arguments>
    bool call(Function pcsc::Functions::*member, Report report, LogBase& log, Arguments... arguments) {
        const Function& function = pcsc::loaded()->*member;
        m_lastCode = 0;
        if (!function.call) return noFunc(function.name, log);
        return check(static_cast<uint32_t>(function.call(arguments...)), report, log);
    }
    static bool noFunc(const char* name, LogBase& log);
    bool check(uint32_t code, Report report, LogBase& log);
    bool verifyScardContext(LogBase& log) const;
    bool verifyCard(LogBase& log) const;
    void getText(const StringBuffer& text, XString& out) const;

    bool listReaders(ExtPtrArraySb& out, LogBase& log);
    bool takeNames(const char* list, ExtPtrArraySb& out, LogBase& log);
    bool connectToOnlyReader(const char* wanted, pcsc::Dword shareMode, pcsc::Dword protocols, LogBase& log);
    bool checkStatus(LogBase& log);
    void forgetCard();
    bool transmit(const XString& protocol, const DataBuffer& apdu, DataBuffer& out, int maxNumBytes, LogBase& log);
    bool sendControl(unsigned int code, const DataBuffer& data, DataBuffer& out, LogBase& log);
    bool getScardAttribute(const char* name, DataBuffer& out, LogBase& log);
    bool getAttribStr(const char* name, StringBuffer& out, LogBase& log);
    static void writeSystemDrivers(const char* atr, ClsJsonObject& out, LogBase& log);
    void describeCard(const char* reader, ClsJsonObject& cards, ClsJsonObject& out, LogBase& log);

    std::atomic<pcsc::Handle> m_context{0};
    std::atomic<bool> m_waiting{false};
    pcsc::Handle m_card = 0;
    uint32_t m_lastCode = 0;
    StringBuffer m_activeProtocol, m_connectedReader, m_readerStatus, m_cardAtr, m_scardError, m_pcscLibPath;
};
