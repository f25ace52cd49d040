#pragma once

class StringBuffer;

// Charset names and the code pages they stand for. Code pages have their Windows numbers; the numbers 1 to 99 are
// content encodings (base64, hex …), whose names are accepted too, so that one argument can name either.
class CharsetNaming {
  public:
    virtual ~CharsetNaming() {}

    // 0 when the name isn't known, or text in that charset can't be read. Case, quotes, outer white space, "_" for "-"
    // and a "bom-" or "no-bom-" in the name don't matter; the buffer keeps the normalised name. A name of less than
    // three characters is the ANSI code page, a few short aliases aside.
    static int GetCodePage(StringBuffer& name);
    static int GetCodePage_p(const char* name);
    static int codePageOfRegistered(const char* name);  // the same, sooner, but 0 for names that aren't spelled so
    static int numberOf(const char* name);              // also of a charset that has nothing but a number
    static bool CharsetValid(StringBuffer& name) { return GetCodePage(name) != 0; }
    static bool CharsetValid_p(const char* name) { return GetCodePage_p(name) != 0; }

    // The name for MIME headers. False, and an empty text, when the code page has none.
    static bool GetCharsetName(int codePage, StringBuffer& out);
    static const char* nameOf(int codePage);  // empty when it has none
    static bool GetAnsiCharset(StringBuffer& out);
};
