#pragma once

#include "mime/MimeTest.h"
#include "peers/ScriptedServer.h"

// The greeting, and an answer to each line of the client's. "|" ends a line, and "@" is the last tag.
inline ScriptedServer::Script imapScript(const std::vector<std::string>& texts) {
    return [texts](Conversation& c) {
        std::string tag;
        for (size_t i = 0; i < texts.size(); ++i) {
            if (const std::string line = i ? c.readLine() : ""; line.find(' ') == 4) tag = line.substr(0, 4);
            c.send(replacedAll(lines(texts[i]), "@", tag));
        }
    };
}

inline ScriptedServer::Script afterSelect(std::vector<std::string> texts) {
    texts.insert(texts.begin(), {"* OK [CAPABILITY x] hi|", "@ OK in|", "* 2 EXISTS|@ OK|"});
    return imapScript(texts);
}
