#pragma once

#include <string>

// Runs a shell command, such as a peer that judges our output, and answers its exit status; what it prints goes to
// `output`.
int runCommand(const std::string& command, std::string* output = nullptr);
