#pragma once

#include <memory>

#include "net/tls/TlsWire.h"

class rsa_key;

// Our half of one key agreement, made anew for every handshake. Making one gives null when it fails.
class TlsKeyShare {
  public:
    static std::unique_ptr<TlsKeyShare> onGroup(unsigned int group, LogBase& log);
    // In the group that a server sent, which `alert` judges.
    static std::unique_ptr<TlsKeyShare> inPeersDhGroup(TlsBytes p, TlsBytes g, unsigned int leastBits, TlsAlert& alert,
                                                       LogBase& log);
    // In a group of our server, kFfdhe2048 or kModp2048, whose numbers are appended.
    static std::unique_ptr<TlsKeyShare> inOwnDhGroup(unsigned int group, DataBuffer& p, DataBuffer& g, LogBase& log);

    virtual ~TlsKeyShare() = default;

    const DataBuffer& publicValue() const { return m_publicValue; }
    // Appends the shared secret. False for a value that is malformed, off the curve, or one that gives the secret away.
    virtual bool agree(TlsBytes peersValue, DataBuffer& secret, LogBase& log) = 0;

  protected:
    DataBuffer m_publicValue;
};

// ---- RSA key transport. The pre-master secret is appended; it begins with the version of the ClientHello. ----

bool encryptPreMasterSecret(const rsa_key& key, unsigned int helloVersion, DataBuffer& secret, DataBuffer& encrypted,
                            LogBase& log);
// Whatever is wrong with the block, the result is a random secret, in the same time and without a word: the client
// learns of it only at its Finished. False only when there are no random bytes.
bool decryptPreMasterSecret(const rsa_key& key, unsigned int helloVersion, TlsBytes encrypted, DataBuffer& secret);
