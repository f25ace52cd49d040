#include "http/ntlm/NtlmMessage.h"

#include "core/log/LogBase.h"
#include "core/platform/Psdk.h"
#include "http/ntlm/NtlmHashes.h"

namespace {

constexpr char kSignature[] = "NTLMSSP";
constexpr unsigned int kSecureBufferSize = 8;
constexpr uint32_t kBitsOfLetters[] = {0x1,      0x2,      0x4,       0x10,       0x20,       0x40,
                                       0x80,     0x200,    0x400,     0x800,      0x1000,     0x2000,
                                       0x8000,   0x10000,  0x20000,   0x40000,    0x80000,    0x100000,
                                       0x400000, 0x800000, 0x2000000, 0x20000000, 0x40000000, 0x80000000};

class Reader {
  public:
    Reader(const DataBuffer& bytes, int type, LogBase& log) : m_bytes(bytes), m_type(type), m_log(log) {}

    bool checkBeginning(unsigned int leastSize) const {
        if (m_bytes.getSize() < leastSize) return fail("TYPE%d message is not long enough.");
        if (!m_bytes.beginsWith(kSignature, sizeof kSignature - 1))
            return fail("Expected TYPE%d message to begin with NTLMSSP.");
        StringBuffer message;
        message.append_d("TYPE%d message type not equal to ", m_type);
        message.append(m_type);
        return wordAt(sizeof kSignature) == static_cast<uint32_t>(m_type) || failWith(m_log, message.getString());
    }

    uint32_t wordAt(unsigned int position) const {
        unsigned int word = 0;
        m_bytes.parseUint32(position, true, word);
        return word;
    }

    bool getSecBufData(unsigned int position, const char* what, DataBuffer& out) const {
        const uint32_t length = wordAt(position) & 0xFFFF, offset = wordAt(position + 4);
        if (uint64_t{offset} + length <= m_bytes.getSize()) return out.append(m_bytes.getDataAt2(offset), length);
        StringBuffer message;
        message.append3("Failed to get ", what, " from TYPE%d message.");
        return fail(message.getString());
    }

    bool getSecBufString(unsigned int position, const char* what, int codePage, XString& out) const {
        DataBuffer bytes;
        if (!getSecBufData(position, what, bytes)) return false;
        if (!bytes.empty()) out.setFromDb_cp(codePage, bytes);
        return true;
    }

  private:
    bool fail(const char* format) const {
        StringBuffer message;
        message.append_d(format, m_type);
        return failWith(m_log, message.getString());
    }

    const DataBuffer& m_bytes;
    const int m_type;
    LogBase& m_log;
};

void appendElement(const char* tag, const StringBuffer& value, StringBuffer& out) {
    out.append3("\t<", tag, ">");
    out.appendAndXmlEntityEncode(value.getString(), value.getSize());
    out.append3("</", tag, ">\r\n");
}

void appendElement(const char* tag, const XString& value, StringBuffer& out) {
    appendElement(tag, value.getUtf8Sb(), out);
}

void appendElement(const char* tag, const DataBuffer& value, StringBuffer& out) {
    StringBuffer hex;
    value.toHexString(hex);
    appendElement(tag, hex, out);
}

}  // namespace

// ---- Flags ----

uint32_t NtlmFlag::bitOf(char letter) { return letter >= 'A' && letter <= 'X' ? kBitsOfLetters[letter - 'A'] : 0; }

void NtlmFlag::getFlags(uint32_t word, StringBuffer& out) {
    out.clear();
    for (char letter = 'A'; letter <= 'X'; ++letter) {
        if (word & bitOf(letter)) out.appendChar(letter);
    }
}

uint32_t NtlmFlag::ofLetters(const char* letters) {
    uint32_t word = 0;
    while (*letters) word |= bitOf(*letters++);
    return word;
}

// ---- Reading ----

bool NtlmMessage::readType1(const DataBuffer& bytes, LogBase& log) {
    const Reader reader(bytes, 1, log);
    const int codePage = Psdk::getAnsiCodePage();
    flags = reader.wordAt(12);
    return reader.checkBeginning(32) && reader.getSecBufString(16, "domain name", codePage, domain) &&
           reader.getSecBufString(24, "workstation name", codePage, workstation);
}

bool NtlmMessage::readType2(const DataBuffer& bytes, LogBase& log) {
    if (!Reader(bytes, 2, log).checkBeginning(32)) return false;
    // Old servers end the message behind the challenge.
    DataBuffer padded(bytes);
    if (!padded.appendCharN(0, 48)) return false;
    const Reader reader(padded, 2, log);
    flags = reader.wordAt(20);
    const int codePage = flags & NtlmFlag::kUnicode ? NtlmWriter::kUtf16Le : Psdk::getAnsiCodePage();
    if (!serverChallenge.appendRange2(padded, 24, NtlmHashes::kChallengeSize) ||
        !reader.getSecBufString(12, "target name", codePage, targetName) ||
        !reader.getSecBufData(40, "target info data", targetInfo))
        return false;
    readTargetInfo();
    return true;
}

void NtlmMessage::readTargetInfo() {
    XString* const names[] = {nullptr, &netBiosComputer, &netBiosDomain, &dnsComputer, &dnsDomain};
    unsigned int at = 0;
    unsigned short id, length;
    while (targetInfo.parseUint16(at, true, id) && id != kEnd && targetInfo.parseUint16(at, true, length) &&
           length <= targetInfo.getSize() - at) {
        if (id <= kDnsDomain) {
            names[id]->clear();
            names[id]->appendUtf16N_le(targetInfo.getData2() + at, length / 2u);
        }
        at += length;
    }
}

// The log's texts stay as programs know them, "Reponse" included.
bool NtlmMessage::readType3(const DataBuffer& bytes, int oemCodePage, LogBase& log) {
    const Reader reader(bytes, 3, log);
    flags = reader.wordAt(60);
    const int codePage = flags & NtlmFlag::kUnicode ? NtlmWriter::kUtf16Le : oemCodePage;
    DataBuffer sessionKey;
    return reader.checkBeginning(64) && reader.getSecBufData(12, "LM Challenge Reponse", lmResponse) &&
           reader.getSecBufData(20, "NT Challenge Reponse", ntResponse) &&
           reader.getSecBufString(28, "Domain Name", codePage, domain) &&
           reader.getSecBufString(36, "Username", codePage, user) &&
           reader.getSecBufString(44, "Workstation name", codePage, workstation) &&
           reader.getSecBufData(52, "encrypted random session key", sessionKey);
}

// Readers rely on the spelling of the root.
void NtlmMessage::toXml(int type, StringBuffer& out) const {
    StringBuffer word, letters;
    word.appendHex(flags, true, 8);
    NtlmFlag::getFlags(flags, letters);
    out.append_d("<?xml version=\"1.0\" encoding=\"utf-8\" ?>\r\n<ntmlType%d>\r\n", type);
    appendElement("flags", word, out);
    appendElement("flagChars", letters, out);
    if (type == 2) {
        appendElement("targetName", targetName, out);
        appendElement("netBiosComputerName", netBiosComputer, out);
        appendElement("netBiosDomainName", netBiosDomain, out);
        appendElement("dnsComputerName", dnsComputer, out);
        appendElement("dnsDomainName", dnsDomain, out);
        appendElement("serverChallenge", serverChallenge, out);
        appendElement("targetInfo", targetInfo, out);
    } else {
        appendElement("domain", domain, out);
        if (type == 3) appendElement("username", user, out);
        appendElement("workstation", workstation, out);
    }
    if (type == 3) {
        appendElement("lmChallengeResponse", lmResponse, out);
        appendElement("ntChallengeResponse", ntResponse, out);
    }
    out.append_d("</ntmlType%d>\r\n", type);
}

// ---- Writing ----

NtlmWriter::NtlmWriter(int type) {
    m_bytes.append(kSignature, sizeof kSignature);
    m_bytes.appendUint32_le(static_cast<unsigned int>(type));
}

unsigned int NtlmWriter::reserveSecureBuffer() {
    const unsigned int position = m_bytes.getSize();
    m_bytes.appendCharN(0, kSecureBufferSize);
    return position;
}

void NtlmWriter::fillSecureBuffer(unsigned int position, const DataBuffer& payload) {
    m_tooLong |= payload.getSize() > 0xFFFF;
    DataBuffer entry;
    entry.appendUint16_le(payload.getSize());
    entry.appendUint16_le(payload.getSize());
    entry.appendUint32_le(m_bytes.getSize());
    if (entry.isIncomplete() || payload.isIncomplete()) m_bytes.fail();
    if (m_bytes.isIncomplete()) return;
    memcpy(m_bytes.getData2() + position, entry.getData2(), kSecureBufferSize);
    m_bytes.append(payload);
}

void NtlmWriter::appendString(unsigned int position, const XString& text, int codePage) {
    DataBuffer bytes;
    text.getConverted_cp(codePage, bytes);
    fillSecureBuffer(position, bytes);
}

const DataBuffer* NtlmWriter::finish(LogBase& log) const {
    if (m_tooLong) log.LogError("A field of the NTLM message is longer than 65535 bytes.");
    return m_tooLong || m_bytes.isIncomplete() ? nullptr : &m_bytes;
}
