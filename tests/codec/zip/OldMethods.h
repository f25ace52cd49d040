#pragma once

#include <string>

// Writes the compression methods of old archives, of which programs nowadays only read.
std::string shrink(const std::string& data);
// With the two flags of the archive's entry.
std::string implode(const std::string& data, bool dict8K, bool literalTree);
