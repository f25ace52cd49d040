#pragma once

#include "core/strings/StringBuffer.h"

// Appends the elements of a signature to a text, all with one prefix. A failure shows in the text's isIncomplete.
//
//     writer.line(2).start("KeyName").open().text(name).end("KeyName");
//
// In values and texts it escapes what would be markup, and leaves references as they are: callers may have escaped.
class XmlSigWriter {
  public:
    // Without a line end there are no lines.
    XmlSigWriter(StringBuffer& out, const char* prefix, const char* lineEnd = nullptr)
        : m_out(out), m_prefix(prefix), m_lineEnd(lineEnd) {}

    XmlSigWriter& line(int level);
    XmlSigWriter& start(const char* name);  // up to the attributes
    XmlSigWriter& attribute(const char* name, const StringBuffer& value);
    XmlSigWriter& attributeIfSet(const char* name, const StringBuffer& value) {
        return value.getSize() ? attribute(name, value) : *this;
    }
    XmlSigWriter& declare(const char* prefix, const StringBuffer& uri);
    XmlSigWriter& open() { return raw(">"); }
    XmlSigWriter& end(const char* name);
    XmlSigWriter& endEmpty(const char* name, bool withEndTag) { return withEndTag ? open().end(name) : raw("/>"); }
    XmlSigWriter& text(const StringBuffer& text);
    XmlSigWriter& raw(const char* xml);
    XmlSigWriter& raw(const StringBuffer& xml) { return raw(xml.getString()); }
    XmlSigWriter& element(const char* name, const StringBuffer& xml) { return start(name).open().raw(xml).end(name); }

  private:
    void appendName(const char* name);

    StringBuffer& m_out;
    const char* m_prefix;
    const char* m_lineEnd;
};
