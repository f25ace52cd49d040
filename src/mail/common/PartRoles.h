#pragma once

#include <functional>
#include <vector>

#include "mime/header/MimeText.h"

// What the parts of a message are for: the same for a message in memory and for its structure on a server.

struct PartFacts {
    const void* part;     // whose facts these are
    mimetext::Text type;  // in lower case
    mimetext::Text disposition;
    mimetext::Text name;      // of the type
    mimetext::Text filename;  // of the disposition, or else that name
    bool isBase64 = false;
    bool isStoredMessage = false;  // by its Content-Class
    std::vector<PartFacts> parts = {};
};

struct PartRole {
    enum Kind { kOther, kAttachment, kRelatedItem };  // another is a text, an enclosure, an attached message, …
    Kind kind;
    const char* reason;
};

bool isMixedType(mimetext::Text type);  // also one that nobody knows
PartRole judgePart(const PartFacts& part, bool underMixed);
bool isStrictAttachment(const PartFacts& part);  // wherever it stands

// Calls `take` for each part that isn't just an enclosure, in their order.
using TakeRole = std::function<void(const PartFacts&, const PartRole&)>;
void judgeParts(const PartFacts& message, const TakeRole& take);
