#include "ssh/sftp/SFtpUpload.h"

#include <algorithm>

#include "core/log/LogBase.h"
#include "core/progress/SocketParams.h"
#include "core/streams/_zvDataSource.h"
#include "crypto/ByteOrder.h"
#include "ssh/sftp/SFtpMeter.h"

static constexpr unsigned int kLargestWrite = 261120;  // OpenSSH's server exits at a larger one
static constexpr unsigned int kLengthSize = 4;

SFtpUpload::SFtpUpload(SFtpChannel& channel, const Plan& plan, _zvDataSource& source, SFtpMeter& meter, SFtpIo io)
    : m_channel(channel),
      m_plan(plan),
      m_source(source),
      m_meter(meter),
      m_io(io),
      m_chunkSize(std::min(plan.chunkSize, kLargestWrite)) {}

bool SFtpUpload::run() {
    while (!m_sourceHasEnded) {
        if (!gatherWrites()) {
            m_channel.discardRequests();
            if (m_io.isAborted()) return failWith(m_io.log, "SFTP upload aborted by application (1)");
            return failWith(m_io.log, "Failed to get next chunk from data source.");
        }
        if (!m_channel.sendRequests(m_io)) return failWith(m_io.log, "Failed to send packet in SFTP file upload.");
        if (!getWriteStatusReplies(m_sourceHasEnded ? 0 : m_plan.mostWrites - 1)) return false;
    }
    return true;
}

bool SFtpUpload::gatherWrites() {
    constexpr unsigned int kWorthSending = 200000;
    do {
        if (!gatherWrite()) return false;
    } while (!m_sourceHasEnded && m_writes.size() < m_plan.mostWrites && m_channel.numGathered() < kWorthSending);
    return !m_io.isAborted();
}

// The source is read straight into the packet.
bool SFtpUpload::gatherWrite() {
    m_sourceHasEnded = m_source.endOfStream();
    if (m_sourceHasEnded) return true;
    Write write{};
    DataBuffer& request = m_channel.beginRequest(SFtpChannel::kWrite, write.id);
    SshMessage::pack_db(m_plan.handle, request);
    SshMessage::pack_int64(static_cast<int64_t>(static_cast<uint64_t>(m_plan.offset) + m_numSent), request);
    unsigned char* const room = request.getAppendPtr(kLengthSize + m_chunkSize);
    if (!room) return false;
    char* const chunk = reinterpret_cast<char*>(room + kLengthSize);
    bool eof = false;
    if (!m_source.readSource(chunk, m_chunkSize, write.numBytes, eof, m_io.params, 0, m_io.log)) return false;
    m_sourceHasEnded = write.numBytes == 0;
    if (m_sourceHasEnded) {
        m_channel.cancelRequest();
        return true;
    }
    storeBe32(room, write.numBytes);
    request.addToSize(kLengthSize + write.numBytes);
    m_writes.push_back(write);
    m_numSent += write.numBytes;
    m_meter.add(write.numBytes);
    return true;
}

bool SFtpUpload::getWriteStatusReplies(size_t mostLeft) {
    while (m_writes.size() > mostLeft || (!m_writes.empty() && m_channel.hasWholePacket())) {
        SFtpChannel::Reply reply;
        if (!m_channel.readPacket(reply, m_io)) {
            m_io.log.LogError("Failed to read packet (write status response) in SFTP file upload");
            if (m_io.params.m_fatalError)
                m_io.log.LogInfo(
                    "Try setting the SFtp.UploadChunkSize property to a small value such as 4096 or 2048.");
            return false;
        }
        const auto write =
            std::find_if(m_writes.begin(), m_writes.end(), [&](const Write& each) { return each.id == reply.id; });
        if (write == m_writes.end()) continue;
        if (reply.type != SFtpChannel::kStatus) return reply.isUnexpected("Unexpected response.", m_io.log);
        m_channel.m_lastStatus = reply.status();
        if (m_channel.m_lastStatus.code != SFtpChannel::kOk) {
            m_channel.m_lastStatus.logTo("SSH_FXP_WRITE", m_io.log);
            return false;
        }
        write->isConfirmed = true;
        for (; !m_writes.empty() && m_writes.front().isConfirmed; m_writes.pop_front())
            m_numConfirmed += m_writes.front().numBytes;
    }
    return true;
}
