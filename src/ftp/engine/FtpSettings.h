#pragma once

#include <atomic>
#include <cstdint>

#include "core/strings/_tsStringBuffer.h"

// A text that one thread may set while another works with a copy.
class SharedText : public _tsStringBuffer {
  public:
    explicit SharedText(const char* text = "") { setString(text); }
    StringBuffer copy() const {
        StringBuffer text;
        const_cast<SharedText*>(this)->toSb(text);  // only its lock changes
        return text;
    }
};

// The properties that the FTP engine works by. The application may change them while a transfer runs in the
// background. Some are changed by the engine too, when it learns what a server needs.
struct FtpSettings {
    // ---- The control connection ----
    SharedText m_hostname;
    std::atomic<int> m_port{21};
    std::atomic<bool> m_ssl{false};
    std::atomic<bool> m_authTls{false};
    std::atomic<bool> m_authSsl{false};
    std::atomic<int> m_idleTimeoutMs{60000};
    std::atomic<bool> m_autoSyst{true};
    std::atomic<bool> m_autoFeat{true};
    std::atomic<bool> m_autoOptsUtf8{true};
    std::atomic<bool> m_keepSessionLog{false};
    SharedText m_commandCharset{"ansi"};
    SharedText m_chosenCharset;  // what the application has set for commands; each connection begins with it

    // ---- Data connections ----
    std::atomic<bool> m_passive{true};
    std::atomic<bool> m_passiveUseHostAddr{true};
    std::atomic<bool> m_useEpsv{false};
    std::atomic<bool> m_useEpsvSetByApp{false};
    std::atomic<bool> m_autoSetUseEpsv{false};
    std::atomic<int> m_activePortRangeStart{0};
    std::atomic<int> m_activePortRangeEnd{0};
    SharedText m_forcePortIpAddress;
    std::atomic<bool> m_bindToForcePortIp{false};
    std::atomic<bool> m_persistDataListenSocket{false};
    SharedText m_dataProtection{"control"};
    std::atomic<bool> m_tls12Workaround{false};
    std::atomic<int> m_receiveTimeoutMs{60000};
    std::atomic<int> m_sendBufferSize{65536};

    // ---- Transfers ----
    std::atomic<bool> m_binaryMode{true};
    std::atomic<int> m_crlfMode{0};
    std::atomic<bool> m_largeFileMeasures{false};
    std::atomic<bool> m_autoXcrc{false};
    std::atomic<int64_t> m_progressMonSize{0};
    // These hold for the next one only.
    std::atomic<bool> m_restartNext{false};
    std::atomic<int64_t> m_nextDownloadStartLoc{-1};
    std::atomic<unsigned int> m_allocateSize{0};

    // ---- Listings ----
    SharedText m_listPattern{"*"};
    SharedText m_dirListingCharset{"ansi"};
    std::atomic<bool> m_allowMlsd{true};
    std::atomic<bool> m_preferNlst{false};
};
