#pragma once

#include "json/_zvJsonValue.h"

class LogBase;
class _zvJsonDoc;

// Finds a node below an object by a path: member names between delimiters, and indexes in brackets. "a.b[2].c"
//
// - A name between double quotes may hold delimiters and brackets; a backslash in it takes the next byte with it.
// - Of the text in brackets only the first letter counts when it is i, j or k in either case: that is an index that the
//   caller supplies. "[]", "[*]" and "[-1]" name no element, and what is no number fails.
// - Blanks before a step and behind a closing bracket are skipped, and so is a delimiter before a name.
class _zvJsonPath {
  public:
    enum Create { kNothing, kString, kArray, kObject };

    // The place of a value: an entry of an object or array.
    struct Place {
        _zvJsonValue& value() const { return node->valueAt(index); }

        _zvJsonNode* node = nullptr;
        unsigned int index = 0;
    };

    _zvJsonPath(_zvJsonDoc& doc, char delimiter, int i, int j, int k, LogBase& log)
        : m_doc(doc), m_log(log), m_delimiter(delimiter), m_i(i), m_j(j), m_k(k) {}

    // With `create`, what is missing is appended to the end of its container, whatever its index: the last member as a
    // value of that kind, the last element as an empty string, and others as the path needs them. Whatever was created
    // before a failure stays.
    bool navigate(_zvJsonNode* object, const char* path, Create create, Place& out) const;

  private:
    bool follow(const char* path, Create create, Place& out) const;
    bool memberStep(const char*& path, Create create, Place& place) const;
    bool elementStep(const char*& path, Create create, Place& place) const;
    bool readIndex(const char* text, const char* end, int& index) const;
    bool fail(const char* message, const char* message2, const char* dataName, const char* path) const;

    _zvJsonDoc& m_doc;
    LogBase& m_log;
    char m_delimiter;
    int m_i, m_j, m_k;
};
