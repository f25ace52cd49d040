#include "http/ntlm/ClsNtlm.h"

#include <new>

#include "core/base/MethodCall.h"
#include "core/log/LogNull.h"
#include "core/platform/Psdk.h"
#include "core/time/_zvDateParser.h"
#include "crypto/ConstantTime.h"
#include "crypto/random/ZelvaneRand.h"
#include "http/ntlm/NtlmHashes.h"
#include "http/ntlm/NtlmMessage.h"
#include "zelvane/ZvSettings.h"

namespace {

constexpr unsigned int kChallengeSize = NtlmHashes::kChallengeSize;

void setFlag(uint32_t bit, bool on, uint32_t& word) { word = on ? word | bit : word & ~bit; }

bool presetOrRandom(const DataBuffer& preset, DataBuffer& out, LogBase& log) {
    return preset.empty() ? ZelvaneRand::randomBytes2(kChallengeSize, out, log) : out.append(preset);
}

bool encodeMessage(const NtlmWriter& writer, const _clsEncode& encoding, XString& out, LogBase& log) {
    const DataBuffer* const bytes = writer.finish(log);
    return bytes && encoding.encodeBinary(*bytes, out, false, log);
}

bool areEqual(const DataBuffer& a, const DataBuffer& b) {
    return a.getSize() == b.getSize() && equalInConstantTime(a.getData2(), b.getData2(), a.getSize());
}

}  // namespace

ClsNtlm::ClsNtlm() : m_oemCodePage(Psdk::getOemCodePage()), m_flags(NtlmFlag::ofLetters("ABCHMQ")) {}

ClsNtlm* ClsNtlm::createNewCls() { return new (std::nothrow) ClsNtlm; }

// ---- Settings ----

void ClsNtlm::get_Flags(XString& out) const {
    CritSecExitor lock(this);
    NtlmFlag::getFlags(m_flags, emptiedText(out));
}

void ClsNtlm::put_Flags(const XString& letters) {
    CritSecExitor lock(this);
    m_flags = NtlmFlag::ofLetters(letters.getUtf8());
}

bool ClsNtlm::SetFlag(const XString& letter, bool on) {
    MethodCall call(*this, "SetFlag");
    setFlag(NtlmFlag::bitOf(*letter.getUtf8()), on, m_flags);
    return true;
}

void ClsNtlm::get_Password(XString& out) {
    CritSecExitor lock(this);
    m_password.get(out);
}

void ClsNtlm::put_Password(const XString& password) {
    CritSecExitor lock(this);
    m_password.set(password.getUtf8());
}

void ClsNtlm::getChallenge(const DataBuffer& challenge, XString& out) const {
    CritSecExitor lock(this);
    LogNull quiet;
    out.clear();
    if (!challenge.empty()) encodeBinary(challenge, out, false, quiet);
}

void ClsNtlm::putChallenge(const XString& encoded, DataBuffer& challenge) {
    CritSecExitor lock(this);
    LogNull quiet;
    challenge.clear();
    if (encoded.isEmpty()) return;
    decodeBinary(encoded, challenge, false, quiet);
    if (!challenge.resize(kChallengeSize)) challenge.clear();
}

void ClsNtlm::prepareLogin(const XString& userName, const XString& password, const XString& domain) {
    CritSecExitor lock(this);
    put_UserName(userName);
    put_Password(password);
    put_Domain(domain);
    put_NtlmVersion(ZvSettings::m_defaultNtlmVersion);
    Psdk::getComputerName(emptiedText(m_workstation));
}

// ---- Reading ----

bool ClsNtlm::decodeType1(const XString& text, NtlmMessage& out, LogBase& log) {
    DataBuffer bytes;
    decodeBinary(text, bytes, false, log);
    return out.readType1(bytes, log);
}

bool ClsNtlm::decodeType2(const XString& text, NtlmMessage& out, LogBase& log) {
    DataBuffer bytes;
    decodeBinary(text, bytes, false, log);
    return out.readType2(bytes, log);
}

bool ClsNtlm::decodeType3(const XString& text, NtlmMessage& out, LogBase& log) {
    DataBuffer bytes;
    decodeBinary(text, bytes, false, log);
    return out.readType3(bytes, m_oemCodePage, log);
}

bool ClsNtlm::parse(const char* methodName, int type, const XString& text, XString& xml) {
    MethodCall call(*this, methodName);
    NtlmMessage message;
    const bool ok = type == 1   ? decodeType1(text, message, m_log)
                    : type == 2 ? decodeType2(text, message, m_log)
                                : decodeType3(text, message, m_log);
    xml.clear();
    if (ok) message.toXml(type, xml.getUtf8Sb_rw());
    return call.ends(ok);
}

// ---- The client ----

bool ClsNtlm::GenType1(XString& out) {
    MethodCall call(*this, "GenType1");
    const bool ok = genType1(out, m_log);
    m_log.LogDataX("msg", out);
    return call.ends(ok);
}

bool ClsNtlm::genType1(XString& out, LogBase& log) {
    CritSecExitor lock(this);
    out.clear();
    setFlag(NtlmFlag::kDomainSupplied, !m_domain.isEmpty(), m_flags);
    setFlag(NtlmFlag::kWorkstationSupplied, !m_workstation.isEmpty(), m_flags);
    log.LogHex("t1_flags", m_flags);

    NtlmWriter writer(1);
    writer.appendFlags(m_flags);
    // Here and below, the order of these calls is that of the fields in the message.
    const unsigned int domain = writer.reserveSecureBuffer();
    const unsigned int workstation = writer.reserveSecureBuffer();
    writer.appendVersionIf(m_flags);
    if (!m_domain.isEmpty()) writer.appendString(domain, m_domain, Psdk::getAnsiCodePage());
    if (!m_workstation.isEmpty()) writer.appendString(workstation, m_workstation, Psdk::getAnsiCodePage());
    return encodeMessage(writer, *this, out, log);
}

bool ClsNtlm::GenType3(const XString& type2, XString& out) {
    MethodCall call(*this, "GenType3");
    return call.ends(genType3(type2, out, m_log));
}

bool ClsNtlm::computeResponses(const NtlmMessage& type2, DataBuffer& lm, DataBuffer& nt, LogBase& log) {
    log.LogInfo(m_clientChallenge.empty() ? "Generating random client challenge." : "Using pre-set client challenge.");
    DataBuffer clientChallenge;
    XBurnAfterUsing password;
    if (!presetOrRandom(m_clientChallenge, clientChallenge, log)) return false;
    get_Password(password);
    log.LogDataHexDb("ClientChallenge", clientChallenge);
    log.LogDataLong("NtlmVersion", m_ntlmVersion);

    const NtlmHashes::Challenges challenges{type2.serverChallenge, clientChallenge};
    const bool isVersion1 = m_ntlmVersion == 1;
    LogContextExitor context(log, isVersion1 ? "ntlmVersion1" : "ntlmVersion2");
    if (isVersion1)
        return NtlmHashes::computeNtlmV1Response(type2.flags, password, m_oemCodePage, challenges, nt, lm, log);
    DataBuffer key, now;
    NtlmHashes::NTOWFv2(password, m_userName, m_domain, key, log);
    _zvDateParser::AppendCurrentUtcFileTime(now);
    return NtlmHashes::computeNtlmV2Response(key, challenges, now, type2.targetInfo, nt, lm);
}

bool ClsNtlm::genType3(const XString& type2Text, XString& out, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "genType3");
    NtlmMessage type2;
    const bool decoded = decodeType2(type2Text, type2, log);
    out.clear();  // not before, as it may be the input
    if (!decoded) return failWith(log, "Failed to decode TYPE2 input message.");
    log.LogDataX("TargetName", type2.targetName);
    log.LogDataX("nbComputer", type2.netBiosComputer);
    log.LogDataX("nbDomain", type2.netBiosDomain);
    log.LogDataX("dnsComputer", type2.dnsComputer);
    log.LogDataX("dnsDomain", type2.dnsDomain);
    log.LogHex("t2_flags", type2.flags);
    const uint32_t flags = type2.flags & m_flags;
    log.LogHex("t3_flags", flags);
    if (flags & NtlmFlag::kVersion) log.LogInfo("Adding version structure to TYPE3 message.");
    log.LogDataX("ntlmDomain", m_domain);
    log.LogDataX("ntlmUsername", m_userName);
    log.LogDataX("workstation", m_workstation);

    DataBuffer lmResponse, ntResponse;
    if (!computeResponses(type2, lmResponse, ntResponse, log)) return false;
    // The password can be guessed from them.
    log.LogDataSize("LmResponse", lmResponse.getSize());
    log.LogDataSize("NtResponse", ntResponse.getSize());

    NtlmWriter writer(3);
    const unsigned int lm = writer.reserveSecureBuffer();
    const unsigned int nt = writer.reserveSecureBuffer();
    const unsigned int domain = writer.reserveSecureBuffer();
    const unsigned int user = writer.reserveSecureBuffer();
    const unsigned int workstation = writer.reserveSecureBuffer();
    writer.reserveSecureBuffer();  // no session key
    writer.appendFlags(flags);
    writer.appendVersionIf(flags);
    const int codePage = flags & NtlmFlag::kUnicode ? NtlmWriter::kUtf16Le : m_oemCodePage.load();
    writer.appendString(domain, m_domain, codePage);
    writer.appendString(user, m_userName, codePage);
    writer.appendString(workstation, m_workstation, codePage);
    writer.fillSecureBuffer(lm, lmResponse);
    writer.fillSecureBuffer(nt, ntResponse);
    return encodeMessage(writer, *this, out, log);
}

// ---- The server ----

bool ClsNtlm::GenType2(const XString& type1, XString& out) {
    MethodCall call(*this, "GenType2");
    return call.ends(genType2(type1, out, m_log));
}

// Nothing, when there are no names.
bool ClsNtlm::addTargetInfo(DataBuffer& out, LogBase& log) const {
    const auto add = [&](NtlmMessage::TargetInfoId id, const XString& name) {
        DataBuffer units;
        if (name.isEmpty() || !name.getUtf16_le(false, units)) return;
        out.appendUint16_le(id);
        out.appendUint16_le(units.getSize());
        out.append(units);
    };
    add(NtlmMessage::kNetBiosDomain, m_netBiosDomainName);
    add(NtlmMessage::kNetBiosComputer, m_netBiosComputerName);
    add(NtlmMessage::kDnsDomain, m_dnsDomainName);
    add(NtlmMessage::kDnsComputer, m_dnsComputerName);
    if (out.empty()) return true;
    if (m_netBiosDomainName.isEmpty() || m_netBiosComputerName.isEmpty())
        return failWith(log, "NetBiosComputerName and NetBiosDomainName must be specified.");
    return out.appendUint32_le(NtlmMessage::kEnd);
}

bool ClsNtlm::genType2(const XString& type1Text, XString& out, LogBase& log) {
    NtlmMessage type1;
    const bool decoded = decodeType1(type1Text, type1, log);
    out.clear();  // not before, as it may be the input
    if (!decoded) return failWith(log, "Invalid Type1 NTLM input message.");
    if (type1.flags & NtlmFlag::kRequestTarget && m_targetName.isEmpty())
        return failWith(log, "Negotiate message requires that a target name be supplied.");
    DataBuffer challenge, info;
    if (!presetOrRandom(m_serverChallenge, challenge, log)) return false;

    NtlmWriter writer(2);
    const unsigned int targetName = writer.reserveSecureBuffer();
    writer.appendFlags(m_flags);
    writer.append(challenge);
    writer.reserveSecureBuffer();  // reserved
    const unsigned int targetInfo = writer.reserveSecureBuffer();
    writer.appendVersionIf(m_flags);
    if (!m_targetName.isEmpty()) {
        const bool isUnicode = m_flags & NtlmFlag::kUnicode;
        writer.appendString(targetName, m_targetName, isUnicode ? NtlmWriter::kUtf16Le : Psdk::getAnsiCodePage());
        if (!isUnicode) m_flags |= NtlmFlag::kOem;  // this message's flags are written already: the next one has it
    }
    if (!addTargetInfo(info, log)) return false;
    if (!info.empty()) writer.fillSecureBuffer(targetInfo, info);
    return encodeMessage(writer, *this, out, log);
}

bool ClsNtlm::LoadType3(const XString& type3) {
    MethodCall call(*this, "LoadType3");
    return call.ends(loadType3(type3, m_log));
}

bool ClsNtlm::loadType3(const XString& text, LogBase& log) {
    NtlmMessage message;
    if (!decodeType3(text, message, log)) return false;
    StringBuffer letters;
    NtlmFlag::getFlags(message.flags, letters);
    m_flags = NtlmFlag::ofLetters(letters.getString());
    m_domain.copyFromX(message.domain);
    m_userName.copyFromX(message.user);
    m_workstation.copyFromX(message.workstation);
    log.LogDataSb("flags", letters);
    log.LogDataX("domain", m_domain);
    log.LogDataX("username", m_userName);
    log.LogDataX("workstation", m_workstation);
    if (message.lmResponse.getSize() < kChallengeSize) return failWith(log, "LM Challenge Response not large enough.");
    m_clientChallenge.copyData(message.lmResponse.getData2(), kChallengeSize);
    // Without session security these bytes are a part of the proof.
    if (message.flags & NtlmFlag::kSessionSecurity) log.LogDataHexDb("clientChallenge", m_clientChallenge);
    return true;
}

bool ClsNtlm::CompareType3(const XString& first, const XString& second) {
    MethodCall call(*this, "CompareType3");
    return call.ends(compareType3(first, second, m_log));
}

bool ClsNtlm::compareType3(const XString& first, const XString& second, LogBase& log) {
    const auto extractType3Hashes = [&](const char* contextName, const XString& text, NtlmMessage& out) {
        LogContextExitor context(log, contextName);
        return decodeType3(text, out, log);
    };
    NtlmMessage a, b;
    if (!extractType3Hashes("extractType3Hashes_1", first, a) || !extractType3Hashes("extractType3Hashes_2", second, b))
        return failWith(log, "Failed to extract LM and NT responses.");
    const bool sameLm = areEqual(a.lmResponse, b.lmResponse), sameNt = areEqual(a.ntResponse, b.ntResponse);
    if (!sameLm || !sameNt || a.ntResponse.empty()) return failWith(log, "LM and/or NT responses do not match.");
    log.LogInfo("LM and NT responses match.");
    return true;
}
