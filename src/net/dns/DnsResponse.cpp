#include "net/dns/DnsResponse.h"

#include <new>

#include "core/log/LogContextExitor.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/StringBuffer.h"

namespace {

struct DnsResourceRecord : ZelvaneObject {
    int m_rrType = 0;
    int m_mxPreference = 0;
    StringBuffer m_text;  // the exchanger, or the strings
};

void logRrType(int type, LogBase& log) {
    static constexpr struct {
        int type;
        const char* text;
    } kTypes[] = {
        {1, "A (host address)"},
        {2, "NS (authoritative name server)"},
        {3, "MD (mail destination (Obsolete - use MX))"},
        {4, "MF (mail forwarder (Obsolete - use MX))"},
        {5, "CNAME (canonical name for an alias)"},
        {6, "SOA (start of a zone of authority)"},
        {15, "MX (mail exchange)"},
        {16, "TXT (text strings)"},
    };
    for (const auto& known : kTypes) {
        if (known.type != type) continue;
        log.LogData("RR_Type", known.text);
        return;
    }
    log.LogDataLong("RR_Type", type);
}

// Each parse moves `pos` behind what it has read.
class MessageReader {
  public:
    MessageReader(const unsigned char* message, unsigned int size, LogBase& log)
        : m_message(message), m_size(size), m_log(log) {}

    unsigned int numberAt(unsigned int pos) const { return zvGetUnaligned16(false, m_message + pos); }

    bool parseName(unsigned int& pos, StringBuffer& name) const {
        const int error = readName(pos, name);
        if (error == 0) return true;
        m_log.LogDataLong("parseNameError", error);
        name.clear();
        return false;
    }

    bool parseQuestionRecord(unsigned int& pos) const {
        constexpr unsigned int kTypeAndClass = 4;
        StringBuffer name;
        if (!parseName(pos, name)) return false;
        pos += kTypeAndClass;
        return true;
    }

    bool parseRecord(unsigned int& pos, DnsResourceRecord& record) const {
        constexpr unsigned int kFixedPart = 10;  // type, class, time to live, length
        StringBuffer name;
        if (!parseName(pos, name) || m_size - pos < kFixedPart) return false;
        record.m_rrType = static_cast<int>(numberAt(pos));
        const unsigned int length = numberAt(pos + kFixedPart - 2);
        unsigned int data = pos + kFixedPart;
        if (length > m_size - data) return false;
        pos = data + length;
        if (m_log.m_verboseLogging) {
            logRrType(record.m_rrType, m_log);
            m_log.LogDataSb("name", name);
        }

        if (record.m_rrType == DnsResponse::kTypeMx && length > 3) {
            record.m_mxPreference = static_cast<int>(numberAt(data));
            data += 2;
            parseName(data, record.m_text);
        } else if (record.m_rrType == DnsResponse::kTypeTxt) {
            parseCharString(data, pos, record.m_text);
        }
        return true;
    }

  private:
    enum NameError { kBeyondEnd = 3, kCutPointer = 4, kNoLabel = 5, kCutLabel = 6, kTooLong = 7 };

    int readName(unsigned int& pos, StringBuffer& name) const {
        constexpr int kMostPointers = 64;
        constexpr unsigned int kLongestLabel = 63, kLongestName = 255;
        name.clear();
        int pointers = 0;
        for (unsigned int at = pos;;) {
            if (at >= m_size) return kBeyondEnd;
            const unsigned int length = m_message[at++];
            if (length == 0) {
                if (pointers == 0) pos = at;
                return 0;
            }
            if (length > kLongestLabel) {
                if (at >= m_size) return kCutPointer;
                if (pointers == 0) pos = at + 1;
                if (++pointers > kMostPointers) return kTooLong;
                at = (length & kLongestLabel) * 256 + m_message[at];
                continue;
            }
            if (at >= m_size) return kNoLabel;
            if (length >= m_size - at) return kCutLabel;
            if (name.getSize() > 0) name.appendChar('.');
            name.appendN(textAt(at), length);
            if (name.getSize() > kLongestName) return kTooLong;
            at += length;
        }
    }

    void parseCharString(unsigned int pos, unsigned int end, StringBuffer& out) const {
        while (pos < end) {
            const unsigned int length = m_message[pos++];
            if (length > end - pos) {
                m_log.LogError("Invalid DNS character string (1)");
                return;
            }
            out.appendN(textAt(pos), length);
            pos += length;
        }
    }

    const char* textAt(unsigned int pos) const { return reinterpret_cast<const char*>(m_message) + pos; }

    const unsigned char* m_message;
    unsigned int m_size;
    LogBase& m_log;
};

const DnsResourceRecord* recordAt(const ExtPtrArray& records, int i) {
    return static_cast<const DnsResourceRecord*>(records.elementAt(i));
}

}  // namespace

bool DnsResponse::loadResponse(const unsigned char* message, unsigned int size, LogBase& log) {
    constexpr unsigned int kHeaderSize = 12, kQuestionCountAt = 4, kAnswerCountAt = 6;
    LogContextExitor context(log, "ParseDnsResponse");
    clearResponse();
    if (size <= kHeaderSize) return true;

    const MessageReader reader(message, size, log);
    unsigned int pos = kHeaderSize;
    for (unsigned int left = reader.numberAt(kQuestionCountAt); left > 0; --left) {
        if (!reader.parseQuestionRecord(pos)) return false;
    }
    if (pos >= size) return true;
    for (unsigned int left = reader.numberAt(kAnswerCountAt); left > 0; --left) {
        auto* record = new (std::nothrow) DnsResourceRecord;
        if (!record || !reader.parseRecord(pos, *record) || !m_answers.appendPtr(record)) {
            delete record;
            return false;
        }
    }
    return true;
}

int DnsResponse::getAnswerRrType(int i) const {
    const DnsResourceRecord* record = recordAt(m_answers, i);
    return record ? record->m_rrType : 0;
}

bool DnsResponse::getMxInfo(int i, int& preference, StringBuffer& host) const {
    preference = 0;
    host.clear();
    if (getAnswerRrType(i) != kTypeMx) return false;
    preference = recordAt(m_answers, i)->m_mxPreference;
    return host.append(recordAt(m_answers, i)->m_text) && host.getSize() > 0;
}

bool DnsResponse::getTxtInfo(int i, StringBuffer& out) const {
    return getAnswerRrType(i) == kTypeTxt && out.append(recordAt(m_answers, i)->m_text);
}
