#pragma once

#include <memory>

#include "ssh/kex/SshAlgorithms.h"

// Our half of one Diffie-Hellman exchange, on a curve or in a group. The private value goes with the object.
class SshKeyAgreement {
  public:
    // Null after a failure. A group exchange begins once the server has named its group, in two mpints.
    static std::unique_ptr<SshKeyAgreement> begin(const SshKexMethod& method, SshBytes p, SshBytes g, LogBase& log);
    virtual ~SshKeyAgreement() = default;

    // With its length in front, as it is sent and hashed.
    const DataBuffer& publicField() const { return m_publicField; }
    // Appends the shared secret as an mpint. False for a value that no honest server sends.
    bool agree(SshBytes serversValue, DataBuffer& secret, LogBase& log);

  protected:
    // Appends it in big-endian bytes.
    virtual bool findSecret(SshBytes serversValue, DataBuffer& secret, LogBase& log) = 0;

    DataBuffer m_publicField;
};
