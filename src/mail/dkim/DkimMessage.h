#pragma once

#include <map>
#include <string>
#include <vector>

#include "mime/header/MimeText.h"

class DataBuffer;
class LogBase;

// A raw message as signers and verifiers see it: its fields and its body, where they stand in the caller's bytes. It is
// read as if one more CR LF followed it.
class DkimMessage {
  public:
    using Text = mimetext::Text;
    struct Field {
        Text name;   // without blanks around it
        Text whole;  // without its last line end
        Text value() const { return whole.substr(whole.find(':') + 1); }
    };

    explicit DkimMessage(const DataBuffer& bytes);

    const std::vector<Field>& fields() const { return m_fields; }
    int count(Text name) const;
    const Field* nth(Text name, int index) const;  // from the top; or null
    bool getBody(Text& body, LogBase& log) const;  // false when no empty line ends the header
    // False when a mail program could see other fields in the header than we do, or another sender.
    bool isUnambiguous(LogBase& log) const;

    static std::string keyOf(Text name);  // in lower case, without white space
    static std::vector<std::string> namesIn(Text colonSeparated);

  private:
    Text m_header;
    Text m_body;
    bool m_hasEnd = false;
    std::vector<Field> m_fields;
};

// The name=value pairs of a signature field or of a key record.
class TagList {
  public:
    using Text = mimetext::Text;
    explicit TagList(Text text);

    bool hasRepeats() const { return m_hasRepeats; }  // the first of each name is the one that is read
    bool has(const char* name) const { return m_values.count(name) != 0; }
    Text raw(const char* name) const;  // all between "=" and ";", in the given text
    Text operator[](const char* name) const { return mimetext::trimmed(raw(name)); }

  private:
    std::map<std::string, Text> m_values;
    bool m_hasRepeats = false;
};
