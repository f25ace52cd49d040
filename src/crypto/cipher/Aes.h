#pragma once

// An expanded AES key, as the standard writes it down. All variants of the code share it.
struct AesKey {
    alignas(64) unsigned char encryption[15][16];
    alignas(64) unsigned char decryption[15][16];  // of the equivalent inverse cipher
    int rounds;
};
