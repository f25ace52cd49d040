#pragma once

// Keys as a card module takes and gives them: RSA in the blobs of CryptoAPI, curves in those of CNG.

#include "windows/formats/CardFiles.h"

class _zvPublicKey;

// Replaces `blob`, and marks it as secret.
bool encodeToMsPrivateKeyBlob(const _zvPublicKey& key, KeyUse use, DataBuffer& blob, LogBase& log);
bool decodeMsPublicKeyBlob(const DataBuffer& blob, _zvPublicKey& key, LogBase& log);
