#pragma once

#include "ssh/kex/SshAlgorithms.h"

class _zvPublicKey;

// Signatures as SSH writes them: the method's name, and a string with the value.
class SshSignature {
  public:
    // Replaces `out`. The key is private and of the method's type.
    static bool sign(const SshSignatureMethod& method, const _zvPublicKey& key, SshBytes message, DataBuffer& out,
                     LogBase& log);
    // Key and signature must be those of the method: SHA-1 is no answer to "rsa-sha2-256".
    static bool verify(const SshSignatureMethod& method, const _zvPublicKey& key, SshBytes message, SshBytes signature,
                       LogBase& log);
};
