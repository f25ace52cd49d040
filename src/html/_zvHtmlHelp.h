#pragma once

class DataBuffer;
class LogBase;
class StringBuffer;

// Text operations on HTML. Stateless.
class _zvHtmlHelp {
  public:
    virtual ~_zvHtmlHelp() = default;

    // Replaces `out` by the text in a code page, with its numeric character references decoded; what isn't a whole
    // reference to a character stays, and so do the named ones.
    static void DecodeEntities(const StringBuffer& utf8Text, DataBuffer& out, int codePage, LogBase& log);
};
