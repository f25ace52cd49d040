#pragma once

// Ed25519 signatures (RFC 8032, the pure form). A private key is its 32-byte seed; a signature has 64 bytes.
class _zvSignEd25519 {
  public:
    static void publicKey(const unsigned char* private32, unsigned char* public32);

    // The public key is computed again, not taken from the caller: signing one message under two of them would reveal
    // the private key.
    static bool ed25519_sign_2(unsigned char* sig64, const unsigned char* msg, unsigned int n,
                               const unsigned char* private32, const unsigned char* public32);

    // True when the signature is valid.
    static bool ed25519_verify_signature(const unsigned char* sig64, const unsigned char* msg, unsigned int n,
                                         const unsigned char* public32);
    static bool ed25519_sign_open(const unsigned char* sig64, const unsigned char* msg, unsigned int n,
                                  const unsigned char* public32) {
        return ed25519_verify_signature(sig64, msg, n, public32);
    }
};
