#pragma once

#include <cstddef>
#include <functional>

// Runs the work in a thread whose stack can be searched afterwards: for secrets that it left there.
void runOnOwnStack(const std::function<void()>& work);

// Whether any eight bytes of the secret are there.
bool isOnOwnStack(const void* secret, size_t n);
