#pragma once

#include <cstdint>

class DataBuffer;
class LogBase;
class StringBuffer;
class dsa_key;

// DSA (FIPS 186-4): making and checking keys, signing and verifying hashes. Hashes longer than q are cut to its length.
// Private values and nonces show in no step and no memory access.
class _zvDsa {
  public:
    // ---- Keys. Texts are hexadecimal; groupBytes is the length of a new private value. ----
    static bool make_dsa_key(unsigned int modulusBits, unsigned int qBytes, unsigned int groupBytes, dsa_key& key,
                             LogBase& log);
    // A new private value for given parameters: in DER, SEQUENCE { p, q, g }, or as numbers. The parameters aren't
    // checked.
    static bool make_key_from_params(const DataBuffer& der, unsigned int groupBytes, dsa_key& key, LogBase& log);
    static bool make_key_from_pqg(unsigned int groupBytes, const char* p, const char* q, const char* g, dsa_key& key,
                                  LogBase& log);
    // From all numbers, with the check below.
    static bool set_key_hex(unsigned int groupBytes, const char* p, const char* q, const char* g, const char* x,
                            dsa_key& key, LogBase& log);
    static bool set_pubkey_hex(unsigned int groupBytes, const char* p, const char* q, const char* g, const char* y,
                               dsa_key& key, LogBase& log);
    // Whether p, q and g make a group. True at once for a public key.
    static bool verify_key(const dsa_key& key, LogBase& log);
    // Whether a calculation with p and q of so many bits would take seconds: nobody has such keys, but peers could send
    // them.
    static bool isTooLarge(uint64_t pBits, uint64_t qBits);
    // y = g^x mod p
    static bool computePublic(dsa_key& key, LogBase& log);

    // ---- Signatures: DER, or r ‖ s, each as long as q and at least 20 bytes. They are appended. ----
    static bool sign_hash(const unsigned char* hash, unsigned int n, const dsa_key& key, DataBuffer& sig, LogBase& log);
    static bool sign_hash_for_ssh(const unsigned char* hash, unsigned int n, const dsa_key& key, DataBuffer& sig,
                                  LogBase& log);
    // False for what is no signature; a wrong one is true with valid false.
    static bool verify_hash(const unsigned char* sig, unsigned int n, const unsigned char* hash, unsigned int hashLen,
                            const dsa_key& key, bool& valid, LogBase& log);
    // r ‖ s, or an SSH signature with its name.
    static bool dssVerifySig(const dsa_key& key, const unsigned char* sig, unsigned int n, const unsigned char* hash,
                             unsigned int hashLen, bool& valid, LogBase& log);

    // DSAKeyValue; replaces `out`.
    static bool keyToXml(const dsa_key& key, bool publicOnly, StringBuffer& out);
};
