#pragma once

class LogBase;
class ScoredStrings;
class StringBuffer;

// Mail exchangers and text records, from the system's resolver. False when the resolver fails, which includes an
// unknown domain; an answer without such records is true and adds nothing.
class ZelvaneResolve {
  public:
    // Adds each exchanger with its preference as the score, in the order of the answer.
    static bool mxLookup(const char* emailOrDomain, ScoredStrings& exchangers, LogBase& log);
    // The first of those with the lowest preference.
    static bool bestMxLookup(const char* emailOrDomain, StringBuffer& host, LogBase& log);
    // Replaces the text by the strings of all the name's text records, with nothing between them.
    static bool dkimLookup(const char* name, StringBuffer& text, LogBase& log);
};

bool zv_dkimLookup(const StringBuffer& name, StringBuffer& text, LogBase& log);
// What follows the first '@', or all when there is none; trimmed. False when that is empty.
bool _zvEmailAddrToDomain(const char* address, StringBuffer& domain);
