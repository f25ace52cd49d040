#pragma once

#include <memory>

#include "ssh/kex/SshAlgorithms.h"

class SshKeyAgreement;

// The key exchanges of one connection (RFC 4253, section 7), from the client's side. Messages in, messages and keys
// out; no lock. After a failure the connection must end.
class SshKeyExchange {
  public:
    class Link {
      public:
        virtual ~Link() = default;
        virtual void send(SshBytes payload) = 0;
        virtual bool useSendKeys(const SshKeys& keys, bool isStrict) = 0;
        virtual bool useReceiveKeys(const SshKeys& keys, bool isStrict) = 0;
    };

    // All four stay the caller's; the server's identification is there before its first message.
    SshKeyExchange(Link& link, const SshPreferences& preferences, const StringBuffer& clientVersion,
                   const StringBuffer& serverVersion);
    ~SshKeyExchange();

    // Sends our KEXINIT. The server's starts an exchange too.
    bool start(LogBase& log);
    // Whether a message of the server is for handle. Until the first keys are in force all are.
    bool claims(unsigned char type) const;
    bool handle(SshBytes payload, unsigned int sequenceNumber, LogBase& log);

    bool isRunning() const { return m_step != kIdle; }
    bool holdsBackOutput() const { return m_step != kIdle && m_step != kAwaitsNewKeys; }
    bool awaitsReply() const { return m_step == kAwaitsGroup || m_step == kAwaitsReply; }
    unsigned int numCompleted() const { return m_numCompleted; }

    const SshChoice& choice() const { return m_choice; }
    bool serverHasRsaSha256() const { return m_choice.serverHasRsaSha256; }
    // Both are empty until the server has proved that it holds the key, and never change then.
    const DataBuffer& hostKey() const { return m_hostKey; }
    const StringBuffer& hostKeyFingerprint() const { return m_fingerprint; }
    const DataBuffer& sessionId() const { return m_sessionId; }
    bool sawBadSignature() const { return m_sawBadSignature; }

  private:
    enum Step { kIdle, kAwaitsKexInit, kAwaitsGroup, kAwaitsReply, kAwaitsNewKeys };

    bool isGroupExchange() const { return m_choice.kex->kind == SshKexMethod::kGroupExchange; }
    unsigned char expectedType() const;
    bool onKexInit(SshBytes payload, unsigned int sequenceNumber, LogBase& log);
    bool requestGroup();
    bool onGroup(SshMessage::Reader& fields, LogBase& log);
    bool sendOurValue(SshBytes p, SshBytes g, LogBase& log);
    bool onReply(SshMessage::Reader& fields, LogBase& log);
    bool checkHost(SshBytes hostKey, SshBytes signature, const DataBuffer& hash, LogBase& log);
    bool hashExchange(SshBytes hostKey, SshBytes serversValue, const DataBuffer& ourValue, const DataBuffer& secret,
                      DataBuffer& hash) const;
    bool useNewKeys(const DataBuffer& secret, const DataBuffer& hash);
    bool deriveKeys(const DataBuffer& secret, const DataBuffer& hash, char firstLetter, SshKeys& keys) const;
    bool onNewKeys();

    Link& m_link;
    const SshPreferences& m_preferences;
    const StringBuffer &m_clientVersion, &m_serverVersion;

    Step m_step = kIdle;
    unsigned int m_numCompleted = 0;
    bool m_isStrict = false, m_dropsNextPacket = false, m_sawBadSignature = false;
    SshChoice m_choice;
    DataBuffer m_ourKexInit, m_serversKexInit;
    DataBuffer m_groupFields;  // what a group exchange adds to the hash
    std::unique_ptr<SshKeyAgreement> m_agreement;
    std::unique_ptr<SshKeys> m_receiveKeys;  // until the server's NEWKEYS

    DataBuffer m_sessionId, m_hostKey;
    StringBuffer m_fingerprint;
};
