#pragma once

#include "core/buffers/StoredPassword.h"
#include "core/codings/_clsEncode.h"
#include "http/auth/_clsAuth.h"

struct NtlmMessage;

// The three messages of an NTLM login (MS-NLMP), for the client and for the server, as text in the EncodingMode. It
// keeps no state of a handshake, and sends no session key and no MIC. Methods replace their outputs.
class ClsNtlm : public _clsAuth, public _clsEncode {
  public:
    ClsNtlm();
    static ClsNtlm* createNewCls();
    void dotNetDispose() override { CritSecExitor lock(this); }

    // ---- Both sides ----
    void get_Flags(XString& out) const;  // a letter from A to X for each
    void put_Flags(const XString& letters);
    bool SetFlag(const XString& letter, bool on);
    int get_OemCodePage() const { return m_oemCodePage; }
    void put_OemCodePage(int codePage) { m_oemCodePage = codePage; }
    bool ParseType1(const XString& message, XString& xml) { return parse("ParseType1", 1, message, xml); }
    bool ParseType2(const XString& message, XString& xml) { return parse("ParseType2", 2, message, xml); }
    bool ParseType3(const XString& message, XString& xml) { return parse("ParseType3", 3, message, xml); }

    // ---- The client ----
    void get_UserName(XString& out) const { copyText(m_userName, out); }
    void put_UserName(const XString& name) { copyText(name, m_userName); }
    void get_Password(XString& out);
    void put_Password(const XString& password);
    void get_Domain(XString& out) const { copyText(m_domain, out); }
    void put_Domain(const XString& name) { copyText(name, m_domain); }
    void get_Workstation(XString& out) const { copyText(m_workstation, out); }
    void put_Workstation(const XString& name) { copyText(name, m_workstation); }
    int get_NtlmVersion() const { return m_ntlmVersion; }
    void put_NtlmVersion(int version) { m_ntlmVersion = version == 2 ? 2 : 1; }
    void get_ClientChallenge(XString& out) const { getChallenge(m_clientChallenge, out); }  // empty: a random one
    void put_ClientChallenge(const XString& encoded) { putChallenge(encoded, m_clientChallenge); }
    bool GenType1(XString& out);
    bool GenType3(const XString& type2, XString& out);

    // ---- The server ----
    void get_TargetName(XString& out) const { copyText(m_targetName, out); }
    void put_TargetName(const XString& name) { copyText(name, m_targetName); }
    void get_NetBiosComputerName(XString& out) const { copyText(m_netBiosComputerName, out); }
    void put_NetBiosComputerName(const XString& name) { copyText(name, m_netBiosComputerName); }
    void get_NetBiosDomainName(XString& out) const { copyText(m_netBiosDomainName, out); }
    void put_NetBiosDomainName(const XString& name) { copyText(name, m_netBiosDomainName); }
    void get_DnsComputerName(XString& out) const { copyText(m_dnsComputerName, out); }
    void put_DnsComputerName(const XString& name) { copyText(name, m_dnsComputerName); }
    void get_DnsDomainName(XString& out) const { copyText(m_dnsDomainName, out); }
    void put_DnsDomainName(const XString& name) { copyText(name, m_dnsDomainName); }
    void get_ServerChallenge(XString& out) const { getChallenge(m_serverChallenge, out); }  // empty: a random one
    void put_ServerChallenge(const XString& encoded) { putChallenge(encoded, m_serverChallenge); }
    bool GenType2(const XString& type1, XString& out);
    bool LoadType3(const XString& type3);
    bool CompareType3(const XString& first, const XString& second);

    // ---- For the protocols, each of which has an object of its own for one handshake ----
    // Also takes this computer's name, and the process's NTLM version.
    void prepareLogin(const XString& userName, const XString& password, const XString& domain);
    bool genType1(XString& out, LogBase& log);
    bool genType3(const XString& type2, XString& out, LogBase& log);

  private:
    void getChallenge(const DataBuffer& challenge, XString& out) const;
    void putChallenge(const XString& encoded, DataBuffer& challenge);
    bool genType2(const XString& type1, XString& out, LogBase& log);
    bool addTargetInfo(DataBuffer& out, LogBase& log) const;
    bool computeResponses(const NtlmMessage& type2, DataBuffer& lm, DataBuffer& nt, LogBase& log);
    bool decodeType1(const XString& text, NtlmMessage& out, LogBase& log);
    bool decodeType2(const XString& text, NtlmMessage& out, LogBase& log);
    bool decodeType3(const XString& text, NtlmMessage& out, LogBase& log);
    bool parse(const char* methodName, int type, const XString& text, XString& xml);
    bool loadType3(const XString& text, LogBase& log);
    bool compareType3(const XString& first, const XString& second, LogBase& log);

    StoredPassword m_password;
    std::atomic<int> m_ntlmVersion{1};  // callers that set none have servers for it
    std::atomic<int> m_oemCodePage;
    uint32_t m_flags;
    XString m_domain;
    XString m_workstation;
    XString m_userName;
    XString m_targetName;
    XString m_netBiosComputerName;
    XString m_netBiosDomainName;
    XString m_dnsComputerName;
    XString m_dnsDomainName;
    DataBuffer m_serverChallenge;
    DataBuffer m_clientChallenge;
};
