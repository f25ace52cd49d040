#pragma once

#include <string>

// Keeps the library in this program on loopback and in one folder, by standing in for the system's functions that
// reach further. "loopback.test" is this machine; other hosts can't be found or reached. A change to a file elsewhere
// is refused and noted.
namespace Fence {

// Also makes the folder the current and the temporary one.
void raise(const std::string& folder);

// The last file outside that was to be changed since the last call; empty for none.
std::string takeTrespass();

}  // namespace Fence
