#include "ssh/kex/SshKeyExchange.h"

#include <utility>

#include "core/log/LogBase.h"
#include "crypto/hash/HashState.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/formats/SshKeyFormats.h"
#include "ssh/kex/SshKeyAgreement.h"
#include "ssh/kex/SshSignature.h"

using Msg = SshMessage;

SshKeyExchange::SshKeyExchange(Link& link, const SshPreferences& preferences, const StringBuffer& clientVersion,
                               const StringBuffer& serverVersion)
    : m_link(link), m_preferences(preferences), m_clientVersion(clientVersion), m_serverVersion(serverVersion) {}

SshKeyExchange::~SshKeyExchange() = default;

bool SshKeyExchange::start(LogBase& log) {
    if (!SshAlgorithms::makeKexInit(m_preferences, m_choice.hostKey, m_ourKexInit))
        return failWith(log, "Failed to make the KEXINIT message.");
    m_link.send(m_ourKexInit);
    m_step = kAwaitsKexInit;
    return true;
}

bool SshKeyExchange::claims(unsigned char type) const {
    return m_numCompleted == 0 || (type >= Msg::kKexInit && type <= Msg::kLastOfExchange);
}

unsigned char SshKeyExchange::expectedType() const {
    if (m_step == kAwaitsNewKeys) return Msg::kNewKeys;
    if (!awaitsReply()) return Msg::kKexInit;
    return m_step == kAwaitsReply && isGroupExchange() ? Msg::kKexGexReply : Msg::kKexDhReply;
}

bool SshKeyExchange::handle(SshBytes payload, unsigned int sequenceNumber, LogBase& log) {
    const unsigned char type = payload.data[0];
    // In a strict exchange nobody can slip a packet in, to delete one of the first encrypted ones unnoticed.
    if (type >= Msg::kIgnore && type <= Msg::kDebug && !m_isStrict) return true;
    if (type >= Msg::kKexDhInit && type <= Msg::kLastOfExchange && m_dropsNextPacket) {
        m_dropsNextPacket = false;
        return true;
    }
    if (type != expectedType()) {
        log.LogData("messageType", Msg::msgTypeName(type));
        return failWith(log, "Unexpected message in the key exchange.");
    }
    Msg::Reader fields({payload.data + 1, payload.size - 1});
    switch (m_step) {
        case kAwaitsGroup:
            return onGroup(fields, log);
        case kAwaitsReply:
            return onReply(fields, log);
        case kAwaitsNewKeys:
            return onNewKeys();
        default:
            return onKexInit(payload, sequenceNumber, log);
    }
}

bool SshKeyExchange::onKexInit(SshBytes payload, unsigned int sequenceNumber, LogBase& log) {
    if (m_step == kIdle && !start(log)) return false;
    m_serversKexInit.clear();
    m_groupFields.clear();
    if (!payload.appendTo(m_serversKexInit) || !SshAlgorithms::choose(m_ourKexInit, payload, m_choice, log))
        return false;
    if (m_numCompleted == 0) {
        m_isStrict = m_choice.serverIsStrict;
        if (m_isStrict && sequenceNumber != 0) return failWith(log, "Unexpected message before the key exchange.");
    }
    m_dropsNextPacket = m_choice.serverGuessedWrong;
    return isGroupExchange() ? requestGroup() : sendOurValue({}, {}, log);
}

bool SshKeyExchange::requestGroup() {
    constexpr unsigned int kLeastBits = 2048, kWantedBits = 3072, kMostBits = 8192;
    Msg::pack_uint32(kLeastBits, m_groupFields);
    if (!m_preferences.oldGroupRequest) {
        Msg::pack_uint32(kWantedBits, m_groupFields);
        Msg::pack_uint32(kMostBits, m_groupFields);
    }
    DataBuffer message;
    Msg::pack_byte(m_preferences.oldGroupRequest ? Msg::kKexDhInit : Msg::kKexGexRequest, message);
    if (!message.append(m_groupFields)) return false;
    m_link.send(message);
    m_step = kAwaitsGroup;
    return true;
}

bool SshKeyExchange::onGroup(Msg::Reader& fields, LogBase& log) {
    SshBytes p, g;
    if (!fields.parseBytes(p) || !fields.parseBytes(g)) return failWith(log, "Invalid group for the key exchange.");
    Msg::pack_db(p, m_groupFields);
    Msg::pack_db(g, m_groupFields);
    return sendOurValue(p, g, log);
}

bool SshKeyExchange::sendOurValue(SshBytes p, SshBytes g, LogBase& log) {
    m_agreement = SshKeyAgreement::begin(*m_choice.kex, p, g, log);
    DataBuffer message;
    Msg::pack_byte(isGroupExchange() ? Msg::kKexGexInit : Msg::kKexDhInit, message);
    if (!m_agreement || !message.append(m_agreement->publicField())) return false;
    m_link.send(message);
    m_step = kAwaitsReply;
    return true;
}

static bool appendDigest(HashState& state, DataBuffer& out) {
    Digest digest;
    state.finish(digest);
    return out.append(digest, state.algorithm().digestSize);
}

bool SshKeyExchange::hashExchange(SshBytes hostKey, SshBytes serversValue, const DataBuffer& ourValue,
                                  const DataBuffer& secret, DataBuffer& hash) const {
    DataBuffer known;
    Msg::pack_sb(m_clientVersion, known);
    Msg::pack_sb(m_serverVersion, known);
    Msg::pack_db(m_ourKexInit, known);
    Msg::pack_db(m_serversKexInit, known);
    Msg::pack_db(hostKey, known);
    known.append(m_groupFields);
    known.append(ourValue);
    Msg::pack_db(serversValue, known);
    if (known.isIncomplete()) return false;
    HashState state(*m_choice.kex->hash);
    state.add(known.getData2(), known.getSize());
    state.add(secret.getData2(), secret.getSize());
    return appendDigest(state, hash);
}

bool SshKeyExchange::onReply(Msg::Reader& fields, LogBase& log) {
    SshBytes hostKey, serversValue, signature;
    if (!fields.parseBytes(hostKey) || !fields.parseBytes(serversValue) || !fields.parseBytes(signature))
        return failWith(log, "Invalid reply in the key exchange.");
    const std::unique_ptr<SshKeyAgreement> agreement = std::move(m_agreement);
    DataBuffer secret, hash;
    secret.m_secure = true;
    if (!agreement->agree(serversValue, secret, log)) return false;
    if (!hashExchange(hostKey, serversValue, agreement->publicField(), secret, hash)) return false;
    if (!checkHost(hostKey, signature, hash, log)) return false;
    if (m_sessionId.empty() && !m_sessionId.append(hash)) return false;
    return useNewKeys(secret, hash);
}

// We send with them from now on, and receive with them once the server's NEWKEYS has come.
bool SshKeyExchange::useNewKeys(const DataBuffer& secret, const DataBuffer& hash) {
    SshKeys sendKeys;
    m_receiveKeys.reset(new (std::nothrow) SshKeys);
    if (!m_receiveKeys) return false;
    sendKeys.suite = m_choice.out;
    m_receiveKeys->suite = m_choice.in;
    if (!deriveKeys(secret, hash, 'A', sendKeys) || !deriveKeys(secret, hash, 'B', *m_receiveKeys)) return false;
    const unsigned char newKeys = Msg::kNewKeys;
    m_link.send({&newKeys, 1});
    m_step = kAwaitsNewKeys;
    return m_link.useSendKeys(sendKeys, m_isStrict);
}

bool SshKeyExchange::checkHost(SshBytes hostKey, SshBytes signature, const DataBuffer& hash, LogBase& log) {
    if (!m_hostKey.empty() && !m_hostKey.equals2(hostKey.data, hostKey.size))
        return failWith(log, "The server has presented another host key than at first.");
    DataBuffer blob;
    _zvPublicKey key;
    if (!hostKey.appendTo(blob) || !SshKeyFormats::loadPublicBlob(blob, key, log)) return false;
    m_sawBadSignature = !SshSignature::verify(*m_choice.hostKey, key, hash, signature, log);
    if (m_sawBadSignature) return failWith(log, "The signature of the host key is not valid.");
    return !m_hostKey.empty() || (m_hostKey.append(blob) && SshKeyFormats::fingerprint(key, m_fingerprint, log));
}

// Each direction has a letter for its IV, its key and its MAC's key: 'A', 'C' and 'E' to the server, 'B', 'D' and 'F'
// from it.
bool SshKeyExchange::deriveKeys(const DataBuffer& secret, const DataBuffer& hash, char firstLetter,
                                SshKeys& keys) const {
    constexpr unsigned int kGcmIvSize = 12, kCounterSize = 16;
    HashState common(*m_choice.kex->hash);
    common.add(secret.getData2(), secret.getSize());
    common.add(hash.getData2(), hash.getSize());
    const auto derive = [&](char letter, unsigned int size, DataBuffer& out) {
        while (out.getSize() < size) {
            HashState state(common);
            if (out.empty()) state.add(&letter, 1);
            const DataBuffer& last = out.empty() ? m_sessionId : out;
            state.add(last.getData2(), last.getSize());
            if (!appendDigest(state, out)) return false;
        }
        return out.resize(size);
    };
    const SshSuite& suite = keys.suite;
    return derive(firstLetter, suite.cipher->isGcm ? kGcmIvSize : kCounterSize, keys.iv) &&
           derive(firstLetter + 2, suite.cipher->keySize, keys.key) &&
           (!suite.mac || derive(firstLetter + 4, suite.mac->hash->digestSize, keys.macKey));
}

bool SshKeyExchange::onNewKeys() {
    const std::unique_ptr<SshKeys> keys = std::move(m_receiveKeys);
    if (!m_link.useReceiveKeys(*keys, m_isStrict)) return false;
    m_step = kIdle;
    ++m_numCompleted;
    return true;
}
