#pragma once

#include <deque>
#include <string>

// In the place of the system's security packages, while it lives: it has them all but those of `missing`. A step
// answers the next of `statuses`, and its token is what it was given in parentheses, behind the package's name.
struct ScriptedPackage {
    explicit ScriptedPackage(std::deque<int> statuses);
    ~ScriptedPackage();  // expects that all handles were freed

    static constexpr int kDone = 0, kGoOn = 0x90312, kCompleteAndGoOn = 0x90314;
    static constexpr int kInvalidToken = static_cast<int>(0x80090308), kDenied = static_cast<int>(0x8009030C);

    std::deque<int> statuses;
    std::string missing;
    std::string user;  // "domain\user:password" as last acquired, or "logged on"
    std::string target, package;
    int openHandles = 0;
};
