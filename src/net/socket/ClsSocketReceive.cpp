#include <algorithm>

#include "core/base/BusyFlag.h"
#include "core/codings/_clsEncode.h"
#include "core/files/FileSys.h"
#include "net/socket/ClsSocketCall.h"
#include "net/socket/SocketReader.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"

unsigned int ClsSocket::receivePacketSize() const {
    return static_cast<unsigned int>(m_settings.receivePacketSize > 0 ? m_settings.receivePacketSize
                                                                      : Settings().receivePacketSize);
}

SocketReader ClsSocket::readerOf(Socket2& connection, SocketParams& params, LogBase& log) {
    return {connection, {receivePacketSize(), readIdleMs(), m_stringCharset, sessionLog()}, params, log};
}

// What all receiving members share. The core gets a SocketReader.
template <typename Core>
bool ClsSocket::receive(Call& call, AfterFailure afterFailure, Core core) {
    const BusyFlag reading(m_readInProgress);
    if (!reading) {
        m_receiveFailReason = kBusy;
        return call.fail("Another thread is already reading this socket.");
    }
    const ClsRef<Socket2> held = connection();
    if (!checkReady(kReading, held, m_receiveFailReason, call.log)) return call.finish(false);

    SocketReader reader = readerOf(*held, call.params, call.log);
    const bool ok = core(reader);
    if (call.params.m_tlsRenegotiated) m_tlsSessionInfo.clearSessionInfo();
    if (ok) {
        call.complete();
    } else if (reader.hadBadArgument()) {
        m_receiveFailReason = kBadArgument;
    } else {
        m_receiveFailReason = failReasonOf(call.params, kOtherFailure);
        const bool isClosed = call.params.m_connectionClosed;
        // What the peer sent last is still to be received, perhaps by another member.
        m_peerHasClosed = afterFailure == kDropIfDead && isClosed && held->getRumAlreadyBufferedSize() > 0;
        if (afterFailure == kDropIfDead && !m_peerHasClosed) checkDeleteDisconnected(isClosed, call.log);
    }
    return call.finish(ok);
}

static unsigned char toByte(int value) { return static_cast<unsigned char>(std::clamp(value, 0, 255)); }

// ---- What has come ----

bool ClsSocket::ReceiveBytes(DataBuffer& out, ProgressEvent* event) {
    Call call(*this, "ReceiveBytes", event, Call::kTransfer);
    out.clear();
    return call->receive(call, kKeepConnection, [&](SocketReader& reader) { return reader.receiveAvailable(out); });
}

bool ClsSocket::ReceiveBd(ClsBinData& out, ProgressEvent* event) {
    Call call(*this, "ReceiveBd", event, Call::kTransfer);
    return call->receive(call, kKeepConnection,
                         [&](SocketReader& reader) { return reader.receiveAvailable(out.m_data); });
}

bool ClsSocket::ReceiveBytesToFile(const XString& path, ProgressEvent* event) {
    Call call(*this, "ReceiveBytesToFile", event, Call::kTransfer);
    return call->receive(call, kKeepConnection, [&](SocketReader& reader) {
        DataBuffer bytes;
        if (!reader.receiveAvailable(bytes)) return false;
        if (FileSys::appendFileX(path, reinterpret_cast<const char*>(bytes.getData2()), bytes.getSize(), &call.log))
            return true;
        reader.putBack(bytes);
        return false;
    });
}

bool ClsSocket::ReceiveBytesENC(const XString& encoding, XString& out, ProgressEvent* event) {
    Call call(*this, "ReceiveBytesENC", event, Call::kTransfer);
    out.clear();
    return call->receive(call, kKeepConnection, [&](SocketReader& reader) {
        DataBuffer bytes;
        return reader.receiveAvailable(bytes) && _clsEncode(encoding).encodeBinary(bytes, out, false, call.log);
    });
}

// ---- A count of bytes, or up to a byte ----

bool ClsSocket::receiveBytesN(const char* method, unsigned int n, DataBuffer& out, XString* encoded,
                              const XString* encoding, ProgressEvent* event) {
    Call call(*this, method, event, Call::kTransfer);
    if (n == 0) {
        call.log.LogError("The application requested 0 bytes.");
        call->m_receiveFailReason = kNoFailure;
        return call.finish(true);
    }
    call.expect(n);
    return call->receive(call, kKeepConnection, [&](SocketReader& reader) {
        if (!encoded) return reader.receiveN(n, out);
        return reader.receiveAllOrNone(n, out) && _clsEncode(*encoding).encodeBinary(out, *encoded, false, call.log);
    });
}

bool ClsSocket::ReceiveBytesN(unsigned int n, DataBuffer& out, ProgressEvent* event) {
    return receiveBytesN("ReceiveBytesN", n, out, nullptr, nullptr, event);
}

bool ClsSocket::ReceiveBdN(unsigned int n, ClsBinData& out, ProgressEvent* event) {
    return receiveBytesN("ReceiveBdN", n, out.m_data, nullptr, nullptr, event);
}

bool ClsSocket::ReceiveNBytesENC(unsigned int n, const XString& encoding, XString& out, ProgressEvent* event) {
    DataBuffer bytes;
    out.clear();
    return receiveBytesN("ReceiveNBytesENC", n, bytes, &out, &encoding, event);
}

bool ClsSocket::receiveUntilByte(const char* method, int last, DataBuffer& out, ProgressEvent* event) {
    Call call(*this, method, event, Call::kTransfer);
    return call->receive(call, kKeepConnection,
                         [&](SocketReader& reader) { return reader.receiveUntilByte(toByte(last), out); });
}

bool ClsSocket::ReceiveUntilByte(int last, DataBuffer& out, ProgressEvent* event) {
    return receiveUntilByte("ReceiveUntilByte", last, out, event);
}

bool ClsSocket::ReceiveUntilByteBd(int last, ClsBinData& out, ProgressEvent* event) {
    return receiveUntilByte("ReceiveUntilByteBd", last, out.m_data, event);
}

// ---- Numbers ----

static bool receiveNumber(SocketReader& reader, unsigned int size, bool bigEndian, unsigned int& value) {
    DataBuffer bytes;
    if (!reader.receiveAllOrNone(size, bytes)) return false;
    value = 0;
    for (unsigned int i = 0; i < size; ++i) value = value << 8 | bytes.byteAt(bigEndian ? i : size - 1 - i);
    return true;
}

bool ClsSocket::receiveInt(const char* method, unsigned int size, bool bigEndian, bool isUnsigned,
                           ProgressEvent* event) {
    Call call(*this, method, event, Call::kTransfer);
    return call->receive(call, kKeepConnection, [&](SocketReader& reader) {
        unsigned int value = 0;
        if (!receiveNumber(reader, size, bigEndian, value)) return failWith(call.log, "Failed to receive bytes.");
        const unsigned int signBit = 1u << (8 * size - 1);
        call->m_receivedInt = static_cast<int>(isUnsigned ? value : (value ^ signBit) - signBit);
        return true;
    });
}

bool ClsSocket::ReceiveByte(bool isUnsigned, ProgressEvent* event) {
    return receiveInt("ReceiveByte", 1, true, isUnsigned, event);
}

bool ClsSocket::ReceiveInt16(bool bigEndian, bool isUnsigned, ProgressEvent* event) {
    return receiveInt("ReceiveInt16", 2, bigEndian, isUnsigned, event);
}

bool ClsSocket::ReceiveInt32(bool bigEndian, ProgressEvent* event) {
    return receiveInt("ReceiveInt32", 4, bigEndian, false, event);
}

int ClsSocket::ReceiveCount(ProgressEvent* event, bool* succeeded) {
    Call call(*this, "ReceiveCount", event, Call::kTransfer);
    unsigned int count = 0;
    const bool ok = call->receive(call, kKeepConnection, [&](SocketReader& reader) {
        if (receiveNumber(reader, 4, !call->m_settings.bigEndian, count)) return count != UINT32_MAX;
        return failWith(call.log, "Failed to receive 4 bytes for count");
    });
    if (succeeded) *succeeded = ok;
    return ok ? static_cast<int>(count) : -1;
}

// ---- Text ----

bool ClsSocket::ReceiveString(XString& out, ProgressEvent* event) {
    Call call(*this, "ReceiveString", event, Call::kTransfer);
    out.weakClear();
    return call->receive(call, kDropIfDead, [&](SocketReader& reader) { return reader.receiveString(out); });
}

bool ClsSocket::ReceiveSb(ClsStringBuilder& out, ProgressEvent* event) {
    Call call(*this, "ReceiveSb", event, Call::kTransfer);
    return call->receive(call, kDropIfDead, [&](SocketReader& reader) { return reader.receiveString(out.m_str); });
}

bool ClsSocket::ReceiveStringMaxN(int maxBytes, XString& out, ProgressEvent* event) {
    Call call(*this, "ReceiveStringMaxN", event, Call::kTransfer);
    out.weakClear();
    if (maxBytes == 0) {
        call->m_receiveFailReason = kBadArgument;
        return call.fail("maxBytes is 0");
    }
    return call->receive(call, kKeepConnection, [&](SocketReader& reader) {
        return reader.receiveStringMaxN(static_cast<unsigned int>(maxBytes), out);
    });
}

bool ClsSocket::ReceiveStringUntilByte(int last, XString& out, ProgressEvent* event) {
    Call call(*this, "ReceiveStringUntilByte", event, Call::kTransfer);
    return call->receive(call, kKeepConnection,
                         [&](SocketReader& reader) { return reader.receiveStringUntilByte(toByte(last), out); });
}

bool ClsSocket::ReceiveToCRLF(XString& out, ProgressEvent* event) {
    Call call(*this, "ReceiveToCRLF", event, Call::kTransfer);
    out.weakClear();
    return call->receive(call, kDropIfDead, [&](SocketReader& reader) { return reader.receiveToCRLF(out); });
}

bool ClsSocket::ReceiveUntilMatch(const XString& match, XString& out, ProgressEvent* event) {
    Call call(*this, "ReceiveUntilMatch", event, Call::kTransfer);
    out.weakClear();
    const bool ok =
        call->receive(call, kDropIfDead, [&](SocketReader& reader) { return reader.receiveUntilMatch(match, out); });
    // Callers know this member to give 3 without a connection.
    if (call->m_receiveFailReason == kNotConnected) call->m_receiveFailReason = kOtherFailure;
    return ok;
}
