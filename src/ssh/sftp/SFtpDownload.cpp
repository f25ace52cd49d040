#include "ssh/sftp/SFtpDownload.h"

#include <algorithm>

#include "core/log/LogBase.h"
#include "core/progress/SocketParams.h"
#include "core/streams/_zvOutput.h"
#include "ssh/sftp/SFtpMeter.h"

SFtpDownload::SFtpDownload(SFtpChannel& channel, const Plan& plan, _zvOutput& sink, SFtpMeter& meter, SFtpIo io)
    : m_channel(channel), m_plan(plan), m_sink(sink), m_meter(meter), m_io(io), m_numSlots(plan.firstReads) {}

bool SFtpDownload::run() {
    for (;;) {
        askForMore();
        if (!m_channel.sendRequests(m_io)) return failWith(m_io.log, "Failed to send SSH_FXP_READ request.");
        if (m_reads.empty()) return true;
        if (!takeReplies()) {
            m_channel.discardRequests();
            return false;
        }
    }
}

// All that one read of the channel brings.
bool SFtpDownload::takeReplies() {
    do {
        SFtpChannel::Reply reply;
        if (!m_channel.readPacket(reply, m_io) || !onReply(reply) || !retireAnswered()) return false;
    } while (m_channel.hasWholePacket() && !m_reads.empty());
    return !m_io.isAborted() || failWith(m_io.log, "SFTP download aborted by application.");
}

void SFtpDownload::ask(Read& read) {
    DataBuffer& request = m_channel.beginRequest(SFtpChannel::kRead, read.id);
    SshMessage::pack_db(m_plan.handle, request);
    SshMessage::pack_int64(read.offset, request);
    SshMessage::pack_uint32(read.numBytes, request);
}

void SFtpDownload::askForMore() {
    while (!m_asksNoMore && m_reads.size() < m_numSlots) {
        const int64_t offset = m_plan.offset + m_numAsked;
        const int64_t left = std::min(m_plan.readsToEnd ? INT64_MAX : m_plan.numBytes - m_numAsked, INT64_MAX - offset);
        if (left <= 0) return;
        Read& read = m_reads.emplace_back();
        read.offset = offset;
        read.numBytes = static_cast<unsigned int>(std::min<int64_t>(left, m_plan.readSize));
        m_numAsked += read.numBytes;
        ask(read);
    }
}

bool SFtpDownload::onReply(const SFtpChannel::Reply& reply) {
    const auto isAnswered = [&](const Read& read) { return read.id == reply.id && read.state == Read::kAsked; };
    const auto read = std::find_if(m_reads.begin(), m_reads.end(), isAnswered);
    if (read == m_reads.end()) return true;
    if (reply.type == SFtpChannel::kData) return onData(*read, reply.fields);
    if (reply.type != SFtpChannel::kStatus) return reply.isUnexpected("Unexpected FXP message.", m_io.log);
    read->status = reply.status();
    read->state = read->status.code == SFtpChannel::kEof ? Read::kEndsFile : Read::kRefused;
    m_asksNoMore = true;
    return true;
}

bool SFtpDownload::onData(Read& read, SshBytes bytes) {
    SshMessage::Reader fields(bytes);
    SshBytes data;
    bool endsFile = false;
    if (!fields.parseBytes(data) || (fields.parseBool(endsFile) && !fields.atEnd()))
        return failWith(m_io.log, "Inconsistent FX_DATA message");
    if (data.size > read.numBytes) return failWith(m_io.log, "The server has sent more bytes than were asked for.");
    if (data.size == 0 && !endsFile) return failWith(m_io.log, "The server has answered a read with no bytes.");
    const bool isItsTurn = &read == &m_reads.front();
    const bool isKept = isItsTurn ? write(data) : data.appendTo(read.held);
    if (!isKept) return false;

    if (data.size == m_plan.readSize && m_numSlots < m_plan.mostReads) ++m_numSlots;
    read.offset += data.size;
    read.numBytes -= data.size;
    if (endsFile) {
        m_asksNoMore = true;
        read.state = Read::kEndsFile;
    } else if (read.numBytes == 0 || !m_plan.offsetsCount) {
        read.state = Read::kAnswered;
    } else {
        ask(read);  // for the rest
    }
    return true;
}

bool SFtpDownload::retireAnswered() {
    for (; !m_reads.empty(); m_reads.pop_front()) {
        Read& read = m_reads.front();
        if (!write(read.held)) return false;
        read.held.clear();
        if (read.state == Read::kAsked) return true;
        if (read.state == Read::kAnswered) continue;

        m_channel.m_lastStatus = read.status;
        // Some servers refuse a read beyond the end, instead of answering EOF.
        m_metEnd = read.state == Read::kEndsFile || (m_plan.numBytes > 0 && m_numWritten >= m_plan.numBytes);
        if (!m_metEnd) read.status.logTo("SSH_FXP_READ", m_io.log);
        m_reads.clear();
        return m_metEnd;
    }
    return true;
}

bool SFtpDownload::write(SshBytes bytes) {
    if (bytes.size == 0) return true;
    if (!m_sink.writeUBytes(bytes.data, bytes.size, m_io.params, m_io.log))
        return failWith(m_io.log, "The entire FXP_DATA message was not emitted to the output.");
    m_numWritten += bytes.size;
    m_meter.add(bytes.size);
    return true;
}
