#pragma once

#include "core/strings/StringBuffer.h"

// The one rule for names in settings: of algorithms, modes, formats and versions. Case doesn't count, nor do blanks and
// the marks between the parts, so "AES-256 CBC" is "aes256/cbc". Whoever reads a name takes out the parts that he
// knows, and looks up the rest. What he doesn't find there says something else than he would do.
class Spelling {
  public:
    struct Word {
        const char* text;
        int value;
    };

    explicit Spelling(const char* name);

    bool take(const char* part);  // false if it isn't there; in small letters, without marks
    bool isEmpty() const { return m_rest.getSize() == 0; }
    bool is(const char* word) const;
    template <int count>
    int find(const Word (&words)[count], int otherwise) const {
        for (const Word& word : words) {
            if (is(word.text)) return word.value;
        }
        return otherwise;
    }

  private:
    StringBuffer m_rest;
};
