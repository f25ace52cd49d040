#pragma once

#include <cstddef>

class DataBuffer;
class ExtPtrArraySb;
class StringBuffer;

// Questions to raw MIME text, for those who need its exact bytes: nothing is decoded, and no field objects are made.
//
// A field begins at the start of the text or behind an LF, with its name directly before the colon, in any case. Values
// keep their folding and their final line end. Results are appended unless a comment says otherwise; a null text or
// name finds nothing.
class MimeParser {
  public:
    virtual ~MimeParser() = default;

    // The first field of the name. The search goes on into the body.
    static bool getHeaderField(const char* text, const char* name, StringBuffer& out);
    // These two stop at the first CR LF CR LF, or without one at the first LF LF. n counts from 0.
    static bool getNthHeaderField(int n, const char* text, const char* name, StringBuffer& out);
    static int getHeaderFieldCount(const char* text, const char* name);
    // The first or the last one before CR LF CR LF, with its name as written.
    static bool getFullExactHeaderField(bool first, const char* text, const char* name, StringBuffer& out);
    // Replaces `out` by "From:To:Subject". False without CR LF CR LF.
    static bool getHeaderFieldNames(const char* text, StringBuffer& out);
    static void getFieldValue(const char* field, StringBuffer& out);
    // The value of name=value within a field's value; without its quotes, or else with the white space behind it.
    static bool getSubField(const char* text, const char* name, StringBuffer& out);

    // What follows the first CR LF CR LF or LF LF. False when nothing does.
    static bool getEntireAfterHeader(const void* data, unsigned int length, DataBuffer& out);
    static void unfoldMimeHeader(StringBuffer& text);
    // Adds a new string for each field up to the empty line.
    static void splitHeaderFields(const char* text, ExtPtrArraySb& out);

    // The length of the field at the start of the text: through the first LF that no blank follows, or to the end.
    static size_t fieldLength(const char* text, size_t length);

    // ---- The canonical forms of DKIM and DomainKeys. They go by length: a zero byte hides nothing. ----
    struct Sink {
        virtual ~Sink() = default;
        virtual void take(const char* bytes, size_t n) = 0;
    };
    // Bodies go to the sink in pieces, without empty lines at their end but with one CR LF, also when they had none.
    // Only the simple form of an empty body has that.
    static void dkimSimpleBodyCanon(const char* body, size_t length, Sink& out);
    static void dkimRelaxedBodyCanon(const char* body, size_t length, Sink& out);
    static void dkimNoFwsBodyCanon(const char* body, size_t length, Sink& out);
    static bool dkimHasBody(const char* body, size_t length, bool noFws);  // more than empty lines
    // One field, without a line end.
    static void dkimRelaxedHeaderCanon2(const char* field, size_t length, StringBuffer& out);
    static void dkimNoFws(const char* text, size_t length, StringBuffer& out);
};
