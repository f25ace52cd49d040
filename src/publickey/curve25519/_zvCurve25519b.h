#pragma once

class LogBase;

// X25519 key agreement (RFC 7748), and the public key of Ed25519. Every key and secret has 32 bytes.
class _zvCurve25519b {
  public:
    // An X25519 key pair from random bytes: the private key is these with the scalar's fixed bits set.
    static bool genKeyAgreePair(const unsigned char* random32, unsigned char* public32, unsigned char* private32);
    // The Ed25519 public key of a seed, which is the private key and is also copied to copy32.
    static bool genKeyAgreePair2(const unsigned char* seed32, unsigned char* public32, unsigned char* copy32);
    // False, with zeros in out32, when the peer's key is one of the few that give every private key the same secret.
    static bool genSharedSecret(const unsigned char* private32, const unsigned char* peer32, unsigned char* out32,
                                LogBase& log);
    // The same for Ed25519 keys: the X25519 keys that have their scalar and point.
    static bool genSharedSecretOfEd25519(const unsigned char* seed32, const unsigned char* peer32, unsigned char* out32,
                                         LogBase& log);
};
