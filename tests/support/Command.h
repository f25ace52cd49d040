#pragma once

#include <string>

// Runs a shell command, such as a peer that judges our output, and answers its exit status; what it prints goes to
// `output`.
int runCommand(const std::string& command, std::string* output = nullptr);

// Newer versions of OpenSSH lack it.
inline bool openSshKnowsDsa() { return runCommand("ssh -Q key | grep -q ssh-dss") == 0; }
