#pragma once

#include "http/rest/RestBody.h"
#include "mime/header/MimeHeader.h"

class _zvParamSet;

// One REST request between its making and its sending. Everything is as it will go out, which is what gets signed.
struct RestRequest {
    RestRequest(const HttpOrigin& to, int idleTimeoutMs) : origin(to), body(idleTimeoutMs) {}

    // The path may have a query. Whatever a target can't hold is percent-encoded; "%" stays.
    void setTarget(const char* pathAndQuery);
    static void appendEncoded(const _zvParamSet& params, StringBuffer& query);  // with "&" behind what is there
    void appendTarget(StringBuffer& out) const;
    HttpOrigin addressee() const;                              // whom the Host field names
    void getField(const char* name, StringBuffer& out) const;  // appends; with encoded words where it is sent so

    // Sets Content-Length or Transfer-Encoding, or neither.
    void setFraming(bool prefersChunks, LogBase& log);
    // For services that take no chunks. A stream that doesn't tell its size is read into memory.
    bool forceLength(SocketParams& params, LogBase& log);
    void forbidFolding();

    const HttpOrigin& origin;
    StringBuffer verb;
    StringBuffer path;
    StringBuffer query;  // without "?"
    MimeHeader fields;
    RestBody body;
    bool isForm = false;
};
