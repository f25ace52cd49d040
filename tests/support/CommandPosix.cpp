#include <sys/wait.h>

#include <cstdio>

#include "support/Command.h"

int runCommand(const std::string& command, std::string* output) {
    FILE* pipe = popen((command + " 2>&1").c_str(), "r");
    if (!pipe) return -1;
    std::string printed;
    char buffer[4096];
    for (size_t n; (n = fread(buffer, 1, sizeof buffer, pipe)) > 0;) printed.append(buffer, n);
    int status = pclose(pipe);
    if (output) *output = printed;
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}
