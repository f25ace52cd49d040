#pragma once

#include <cstddef>

class _zvGcmContextTables;

// The universal hash of GCM: adds whole blocks to `hash`.
void ghash(_zvGcmContextTables& key, unsigned char* hash, const unsigned char* data, size_t numBlocks);
