// Commands to the card, and control codes and attributes of its reader.
#include <algorithm>

#include "core/buffers/DataBuffer.h"
#include "core/strings/XString.h"
#include "objects/ClsBinData.h"
#include "pki/smartcard/ClsSCard.h"

using namespace pcsc;

namespace {

constexpr unsigned int kMaxResponse = 65548;  // of an extended APDU
constexpr unsigned int kMaxControlResponse = 512;

const struct {
    Dword id;
    const char* name;
} kAttributes[] = {
#include "pki/smartcard/AttributeNames.inc"
};

Dword attributeIn(const StringBuffer& name) {
    for (const auto& known : kAttributes)
        if (name.containsSubstringNoCase(known.name)) return known.id;
    return 0;
}

// Replaces `out` by what `fill` writes into a buffer of `room` bytes.
template <typename Fill>
bool receive(DataBuffer& out, unsigned int room, LogBase& log, Fill fill) {
    Byte* const buffer = out.getAppendPtr(room);
    if (!buffer) {
        log.LogError("Failed to allocate max receive len bytes.");
        log.LogDataUint32("maxRecvLen", room);
        return false;
    }
    Dword length = room;
    if (!fill(buffer, length)) return false;
    if (length > room) return failWith(log, "The response is longer than its buffer.");
    out.addToSize(static_cast<unsigned int>(length));
    return true;
}

// A command may hold a PIN, and may be in the object that gets the response.
struct Command : DataBuffer {
    explicit Command(const ClsBinData& bytes) {
        m_secure = true;
        CritSecExitor lock(&bytes);
        append(bytes.m_data);
    }
    explicit Command(const XString& hex) {
        m_secure = true;
        appendEncoded(hex.getUtf8(), "hex");
    }
};

bool readInteger(const DataBuffer& bytes, unsigned int& out, LogBase& log) {
    const unsigned int size = bytes.getSize();
    if (size != 1 && size != 2 && size != 4 && size != 8) {
        log.LogError("Response size is not an expected integer size.");
        log.LogDataUint32("responseSize", size);
        log.LogDataHexDb("responseData", bytes);
        return false;
    }
    uint64_t value = 0;
    for (unsigned int i = size; i-- > 0;) value = value << 8 | bytes.byteAt(i);
    if (value > UINT32_MAX) return failWith(log, "64-bit integer too large for 32-bit unsigned return value.");
    out = static_cast<unsigned int>(value);
    return true;
}

}  // namespace

bool ClsSCard::transmit(const XString& protocol, const DataBuffer& apdu, DataBuffer& out, int maxNumBytes,
                        LogBase& log) {
    LogContextExitor context(log, "transmit");
    out.clear();
    if (apdu.empty()) return failWith(log, "Input APDU is empty.");
    if (maxNumBytes <= 0) {
        log.LogError("Invalid max recv len.");
        log.LogDataLong("maxRecvLen", maxNumBytes);
        return false;
    }
    if (!verifyCard(log)) return false;
    const StringBuffer& word = protocol.getUtf8Sb();
    IoRequest header{kT0, sizeof header};
    if (word.equalsIgnoreCase("T1")) header.protocol = kT1;
    if (word.equalsIgnoreCase("raw")) header.protocol = kRaw;
    return receive(out, std::min<unsigned int>(maxNumBytes, kMaxResponse), log, [&](Byte* buffer, Dword& length) {
        return call(&Functions::transmit, kExplained, log, m_card, &header, apdu.getData2(), apdu.getSize(), nullptr,
                    buffer, &length);
    });
}

bool ClsSCard::Transmit(const XString& protocol, ClsBinData& apdu, ClsBinData& out, int maxNumBytes) {
    return runMethod("Transmit", [&] { return transmit(protocol, Command(apdu), out.m_data, maxNumBytes, m_log); });
}

bool ClsSCard::TransmitHex(const XString& protocol, const XString& hex, ClsBinData& out, int maxNumBytes) {
    return runMethod("TransmitHex", [&] { return transmit(protocol, Command(hex), out.m_data, maxNumBytes, m_log); });
}

bool ClsSCard::sendControl(unsigned int code, const DataBuffer& data, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "sendControl");
    out.clear();
    return verifyCard(log) && receive(out, kMaxControlResponse, log, [&](Byte* buffer, Dword& length) {
               length = 0;
               return call(&Functions::control, kExplained, log, m_card, code, data.empty() ? nullptr : data.getData2(),
                           data.getSize(), buffer, kMaxControlResponse, &length);
           });
}

bool ClsSCard::SendControl(unsigned int code, ClsBinData& data, ClsBinData& out) {
    return runMethod("SendControl", [&] { return sendControl(code, Command(data), out.m_data, m_log); });
}

bool ClsSCard::SendControlHex(unsigned int code, const XString& hex, ClsBinData& out) {
    return runMethod("SendControlHex", [&] { return sendControl(code, Command(hex), out.m_data, m_log); });
}

bool ClsSCard::getScardAttribute(const char* name, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "getScardAttribute");
    out.clear();
    if (!verifyCard(log)) return false;
    const Dword id = attributeIn(name);
    const auto read = [&](Byte* buffer, Dword& length) {
        return call(&Functions::getAttrib, kExplained, log, m_card, id, buffer, &length);
    };
    Dword size = 0;
    if (!id)
        log.LogError("Unrecognized attribute name");
    else if (read(nullptr, size) &&
             (size == 0 || receive(out, static_cast<unsigned int>(std::min<Dword>(size, kMaxResponse)), log, read)))
        return true;
    log.LogData("attributeName", name);
    return false;
}

bool ClsSCard::getAttribStr(const char* name, StringBuffer& out, LogBase& log) {
    out.clear();
    DataBuffer bytes;
    if (!getScardAttribute(name, bytes, log)) return false;
    const StringBuffer word(name);
    if (!word.containsSubstringNoCase("ATR_STRING") && !word.containsSubstringNoCase("SERIAL"))
        return out.append(bytes);
    out.appendHexDataNoWS(bytes.getData2(), bytes.getSize(), false);
    return true;
}

bool ClsSCard::GetAttrib(const XString& name, ClsBinData& out) {
    return runMethod("GetAttrib", [&] { return getScardAttribute(name.getUtf8(), out.m_data, m_log); });
}

bool ClsSCard::GetAttribStr(const XString& name, XString& out) {
    return runMethod("GetAttribStr", [&] {
        DataBuffer bytes;
        const bool ok = getScardAttribute(name.getUtf8(), bytes, m_log);
        out.clear();
        return ok && out.getUtf8Sb_rw().append(bytes);
    });
}

unsigned int ClsSCard::GetAttribUint(const XString& name) {
    unsigned int value = UINT32_MAX;
    runMethod("GetAttribInt", [&] {
        DataBuffer bytes;
        return getScardAttribute(name.getUtf8(), bytes, m_log) && readInteger(bytes, value, m_log);
    });
    return value;
}
