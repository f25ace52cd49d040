/*
 * Loads a message from a string and shows it as short text, so that tests can compare whole trees:
 * outlineOf nests types and decoded bodies, while mimeOf writes the message out again.
 */
#pragma once

#include "core/log/LogNull.h"
#include "mime/entity/MimeMessage2.h"
#include "mime/MimeTest.h"

// type(part, part) or type[body]
inline std::string outlineOf(const MimeMessage2& entity) {
    std::string text = entity.getContentType();
    if (entity.getNumParts() == 0) return text + "[" + stringOf(entity.getMimeBodyDb()) + "]";
    for (int i = 0; i < entity.getNumParts(); i++) text += (i ? ", " : "(") + outlineOf(*entity.getPart(i));
    return text + ")";
}

inline std::string mimeOf(const MimeMessage2& entity) {
    LogNull log;
    DataBuffer out;
    EXPECT_TRUE(entity.getMimeTextDb(out, false, log));
    return stringOf(out);
}

struct Entity : MimeMessage2 {
    enum Load { kBytes, kText, kUnicode };
    explicit Entity(const std::string& mime = "", Load how = kBytes) {
        // Unicode input is text, too, so kBytes alone clears the text flag.
        loaded = loadMimeComplete2(mime.data(), mime.size(), how != kBytes, log, how == kUnicode);
    }
    // The result "(none)" tells a missing field from an empty one.
    std::string field(const char* name) {
        StringBuffer value;
        return getHeaderFieldUtf8(name, value, log) ? value.getString() : "(none)";
    }
    LogNull log;
    bool loaded;
};
