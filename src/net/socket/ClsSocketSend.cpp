#include "core/base/BusyFlag.h"
#include "core/codings/_clsEncode.h"
#include "core/log/DataLog.h"
#include "core/strings/FileText.h"
#include "core/text/AnsiText.h"
#include "net/socket/ClsSocketCall.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"

// What all sending members share. The core gets the connection, and answers a FailReason.
template <typename Core>
bool ClsSocket::send(Call& call, Core core) {
    const BusyFlag sending(m_sendInProgress);
    if (!sending) {
        m_sendFailReason = kBusy;
        return call.fail("Another thread is already writing this socket.");
    }
    const ClsRef<Socket2> held = connection();
    if (!checkReady(kSending, held, m_sendFailReason, call.log)) return call.finish(false);
    m_sendFailReason = core(*held);
    if (m_sendFailReason == kNoFailure) {
        call.complete();
    } else if (call.params.hasAnyError()) {
        checkDeleteDisconnected(false, call.log);
    }
    return call.finish(m_sendFailReason == kNoFailure);
}

int ClsSocket::clsSockSendBytes(Call& call, Socket2& connection, const char* tag, const unsigned char* data,
                                unsigned int n) {
    if (n == 0) {
        call.log.LogError("Size of data to send is zero.");
        return kBadArgument;
    }
    if (DataLog* const kept = sessionLog()) kept->append2(tag, data, n, 0);
    call.expect(n);
    const auto chunkSize = static_cast<unsigned int>(m_settings.sendPacketSize);
    const bool ok = connection.s2_sendManyBytes(data, n, chunkSize, sendIdleMs(), call.log, call.params);
    if (!ok || call.log.m_verboseLogging) call.log.LogDataUint32("numBytes", n);
    return ok ? kNoFailure : failReasonOf(call.params, kOtherFailure);
}

bool ClsSocket::SendBytes(const DataBuffer& bytes, ProgressEvent* event) {
    Call call(*this, "SendBytes", event, Call::kTransfer);
    return call->send(call, [&](Socket2& connection) {
        return call->clsSockSendBytes(call, connection, "SendBytes", bytes.getData2(), bytes.getSize());
    });
}

bool ClsSocket::SendBd(const ClsBinData& data, unsigned int offset, unsigned int n, ProgressEvent* event) {
    Call call(*this, "SendBd", event, Call::kTransfer);
    n = data.m_data.calcSegmentSize(offset, n);
    if (n == 0) call.log.LogError("Nothing to send.");
    return call->send(call, [&](Socket2& connection) {
        return call->clsSockSendBytes(call, connection, "SendBytes", data.m_data.getDataAt2(offset), n);
    });
}

bool ClsSocket::SendBytesENC(const XString& encoded, const XString& encoding, ProgressEvent* event) {
    Call call(*this, "SendBytesENC", event, Call::kTransfer);
    return call->send(call, [&](Socket2& connection) -> int {
        DataBuffer bytes;
        if (_clsEncode(encoding).decodeBinary(encoded, bytes, false, call.log))
            return call->clsSockSendBytes(call, connection, "SendBytes", bytes.getData2(), bytes.getSize());
        call.log.LogError("Failed to decode input string.");
        return kUndecodable;
    });
}

// In "ansi", which stands there until somebody names a charset, no letter is lost.
bool ClsSocket::toBytes(const XString& text, DataBuffer& out, LogBase& log) const {
    return m_stringCharset.equalsIgnoreCaseUsAscii("ansi")
               ? toAnsi(text.getUtf8Sb(), out)
               : textForFile(text, m_stringCharset.getUtf8(), false, out, &log);
}

bool ClsSocket::sendStringX(const char* method, const XString& text, ProgressEvent* event) {
    Call call(*this, method, event, Call::kTransfer);
    return call->send(call, [&](Socket2& connection) -> int {
        DataBuffer bytes;
        bytes.m_secure = text.getSecureX();
        if (call.log.m_verboseLogging) call.log.LogDataX("charset", call->m_stringCharset);
        if (!call->toBytes(text, bytes, call.log)) return kUndecodable;
        return call->clsSockSendBytes(call, connection, "SendString", bytes.getData2(), bytes.getSize());
    });
}

bool ClsSocket::SendString(const XString& text, ProgressEvent* event) { return sendStringX("SendString", text, event); }

bool ClsSocket::SendSb(const ClsStringBuilder& text, ProgressEvent* event) {
    return sendStringX("SendSb", text.m_str, event);
}

// ---- Numbers ----

bool ClsSocket::sendNumber(const char* method, int value, unsigned int size, bool bigEndian, ProgressEvent* event) {
    Call call(*this, method, event, Call::kTransfer);
    return call->send(call, [&](Socket2& connection) -> int {
        unsigned char bytes[4];
        for (unsigned int i = 0; i < size; ++i)
            bytes[bigEndian ? size - 1 - i : i] = static_cast<unsigned char>(static_cast<unsigned int>(value) >> 8 * i);
        if (DataLog* const kept = call->sessionLog()) kept->append2(method, bytes, size, 0);
        call.expect(size);
        if (connection.s2_sendFewBytes(bytes, size, call->sendIdleMs(), call.log, call.params)) return kNoFailure;
        return failReasonOf(call.params, kOtherFailure);
    });
}

bool ClsSocket::SendByte(int value, ProgressEvent* event) { return sendNumber("SendByte", value, 1, true, event); }

bool ClsSocket::SendInt16(int value, bool bigEndian, ProgressEvent* event) {
    return sendNumber("SendInt16", value, 2, bigEndian, event);
}

bool ClsSocket::SendInt32(int value, bool bigEndian, ProgressEvent* event) {
    return sendNumber("SendInt32", value, 4, bigEndian, event);
}

bool ClsSocket::SendCount(int count, ProgressEvent* event) {
    return sendNumber("SendCount", count, 4, !get_BigEndian(), event);
}
