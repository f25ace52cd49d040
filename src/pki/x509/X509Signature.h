#pragma once

class _zvPublicKey;
class BerSlice;
class LogBase;

// The signature of what is signed as certificates are: SEQUENCE { signed part, AlgorithmIdentifier, BIT STRING, … }.
// OCSP replies, revocation lists and certification requests have the same shape. RSA (PKCS #1 v1.5 and PSS), DSA and
// ECDSA.
bool verifyX509Signature(const BerSlice& signedObject, const _zvPublicKey& key, LogBase& log);
