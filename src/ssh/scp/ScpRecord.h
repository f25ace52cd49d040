#pragma once

#include <cstdint>

#include "ssh/transport/SshMessage.h"

// One line of the SCP protocol, from a server that isn't trusted.
struct ScpRecord {
    enum Kind { kFile, kDirectory, kEndOfDirectory, kTimes, kError, kFatalError, kNoMore };

    // The line is without its end. False for what is no record. Times stay for the record that they belong to.
    bool parse(SshBytes line);

    Kind kind = kNoMore;
    int64_t size = 0;
    bool hasTime = false;
    int64_t modified = 0;
    DataBuffer name;  // unchecked, in the server's charset; of an error, its text
};
