#pragma once

#include <cstddef>

class _zvGcmContextTables;

// The universal hash of GCM: adds whole blocks to `hash`.
void ghash(_zvGcmContextTables& key, unsigned char* hash, const unsigned char* data, size_t numBlocks);

// The variant for ARMv8 processors with the carry-less multiplication.
void ghashArm(_zvGcmContextTables& key, unsigned char* hash, const unsigned char* data, size_t numBlocks);
