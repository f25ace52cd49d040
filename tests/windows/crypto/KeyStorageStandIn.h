#pragma once

#include <map>
#include <string>
#include <vector>

#include "publickey/_zvPublicKey.h"

// A key storage provider that takes the place of all of them, for the certificates that name one. It computes with our
// own RSA and curves, and is a card when it has a PIN.
struct KeyStorageStandIn {
    struct Key {
        _zvPublicKey key;
        unsigned long exportPolicy = 0;
    };

    std::vector<std::wstring> providers = {L"Microsoft Software Key Storage Provider",
                                           L"Microsoft Smart Card Key Storage Provider"};
    std::map<std::wstring, Key> keys;
    std::wstring pin;
    int triesLeft = 3, pinsSeen = 0;
    bool isReset = false;  // the next signature fails, and its handle is logged out
    bool knowsPss = true;
    void* cardStore = nullptr;  // an HCERTSTORE, of which copies are handed out
    int openHandles = 0;
    unsigned long revocationError = 0;
    bool revocationAnswers = true;
    unsigned long secondSignerError = 0x8009200E;  // of every message: there is none
    std::string messageKey;                        // what CryptDecryptMessage decrypts with; it fails without one
    unsigned int onlyCipher = 0;                   // CryptoAPI's providers list no other algorithm; 0: they list all
};
extern KeyStorageStandIn ksp;
