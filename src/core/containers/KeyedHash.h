#pragma once

#include <cstddef>
#include <cstdint>

// A well-mixed hash of bytes under a random key of this process: whoever chooses the data can't make it collide. It
// differs from run to run, so it never leaves the process.
uint64_t zvKeyedHash(const void* data, size_t n);
