#pragma once

#include "core/strings/StringBuffer.h"

// A text whose memory is wiped when it goes, and which no log shows. What is assigned from it is a plain text again.
struct SecretText : StringBuffer {
    explicit SecretText(const char* start = "") {
        setSecureBuf(true);
        append(start);
    }
};
