#pragma once

class DataBuffer;
class LogBase;
class rsa_key;
class XString;

// RSA keys as CryptoAPI imports and exports them, and the PVK files that hold one. DER is that of PKCS #1. Outputs are
// replaced, and those with a private key are marked as secure.
namespace KeyBlob {

bool privateToDer(const DataBuffer& blob, DataBuffer& der, LogBase& log);
bool publicToDer(const DataBuffer& blob, DataBuffer& der, LogBase& log);

enum Use { kExchange, kSignature };
// False for a key that has no such form: its exponent has more than 32 bits, or its primes differ too much in length.
bool fromPrivateKey(const rsa_key& key, Use use, DataBuffer& blob);
bool fromPublicKey(const rsa_key& key, Use use, DataBuffer& blob);

// The password of a file that isn't encrypted is ignored.
bool pvkToDer(const DataBuffer& pvk, const XString& password, DataBuffer& der, LogBase& log);

}  // namespace KeyBlob
