#pragma once

#include "core/strings/StringBuffer.h"
#include "ssh/transport/SshMessage.h"

struct HashAlgorithm;

// The algorithms that we offer, and the choice among them.

struct SshKexMethod {
    enum Kind { kX25519, kEcdh, kFixedGroup, kGroupExchange };
    const char* name;
    Kind kind;
    const HashAlgorithm* hash;
    const char* curve;  // of kEcdh
    int group;          // of kFixedGroup
};

// A kind of signature, of hosts and of users.
struct SshSignatureMethod {
    const char* name;
    const char* keyName;
    int hashId;  // none for Ed25519
};

struct SshCipher {
    const char* name;
    unsigned int keySize;
    bool isGcm;  // otherwise the counter mode; all are AES
};

struct SshMac {
    const char* name;
    const HashAlgorithm* hash;
    bool followsCipher;
};

struct SshCompression {
    enum Start { kNever, kAtOnce, kAfterLogin };
    const char* name;
    Start begins;
};

// Of one direction.
struct SshSuite {
    const SshCipher* cipher = nullptr;
    const SshMac* mac = nullptr;  // none with GCM
    const SshCompression* compression = nullptr;
};

struct SshKeys {
    SshKeys() { iv.m_secure = key.m_secure = macKey.m_secure = true; }
    SshSuite suite;
    DataBuffer iv, key, macKey;
};

struct SshPreferences {
    bool compression = false;
    bool prefersDss = false;
    bool avoidsRsaSha2 = false;  // for host keys
    bool oldGroupRequest = false;
    StringBuffer forcedCipher;  // empty: any
};

// What two KEXINIT messages have agreed on.
struct SshChoice {
    void logTo(LogBase& log) const;

    const SshKexMethod* kex = nullptr;
    const SshSignatureMethod* hostKey = nullptr;
    SshSuite out, in;
    bool serverIsStrict = false;
    bool serverHasRsaSha256 = false;
    bool serverGuessedWrong = false;  // its next packet is to be dropped
};

class SshAlgorithms {
  public:
    // False for a forced cipher that we don't have.
    static bool check(const SshPreferences& preferences, LogBase& log);

    // Our KEXINIT, which replaces `out`. A later exchange names the host key algorithm of the first, and offers no
    // other.
    static bool makeKexInit(const SshPreferences& preferences, const SshSignatureMethod* hostKey, DataBuffer& out);
    // Of each kind the first of ours that the server lists.
    static bool choose(SshBytes ourKexInit, SshBytes serversKexInit, SshChoice& choice, LogBase& log);

    static const SshSignatureMethod* findSignatureMethod(const char* name);
};
