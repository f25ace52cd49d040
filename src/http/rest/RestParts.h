#pragma once

#include "core/containers/ExtPtrArray.h"
#include "core/strings/XString.h"
#include "mime/header/MimeHeader.h"

class ClsStream;
class RestBody;

// One part of a multipart request: its fields, and bytes, a text or a stream.
class RestPart : public ZelvaneObject {
  public:
    explicit RestPart(int partNumber) : number(partNumber) { fields.m_control.m_httpHeader = true; }
    ~RestPart() override { clearBody(); }

    // Each replaces the body.
    bool setBytes(const DataBuffer& bytes);
    bool setText(const XString& text);
    void setStream(ClsStream& stream);
    bool appendTo(RestBody& body, LogBase& log) const;

    const int number;
    MimeHeader fields;

  private:
    void clearBody();

    DataBuffer m_bytes;
    XString m_text;
    ClsStream* m_stream = nullptr;  // one reference
};

// The parts of a multipart request, by rising number.
class RestParts {
  public:
    RestParts() { m_parts.m_ownsObjects = true; }

    RestPart* find(int number) const;
    RestPart* findOrAdd(int number);  // null when memory is short
    void clear() { m_parts.removeAllObjects(); }
    // Gives the request's fields a multipart Content-Type with a boundary. False without parts.
    bool compose(MimeHeader& requestFields, RestBody& body, LogBase& log) const;

  private:
    RestPart* partAt(int i) const { return static_cast<RestPart*>(m_parts.elementAt(i)); }
    int placeOf(int number) const;

    ExtPtrArray m_parts;
};
