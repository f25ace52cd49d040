#pragma once

#include <string>
#include <unordered_map>

#include "mime/header/MimeField.h"
#include "mime/header/MimeText.h"

// The first field of each name in a long header, and how many there are. Its header tells it of every change.
class FieldIndex {
  public:
    struct Fields {
        MimeField* first = nullptr;
        int count = 0;
    };

    const Fields* find(mimetext::Text name) const {
        const auto found = m_fields.find(keyOf(name));
        return found == m_fields.end() ? nullptr : &found->second;
    }
    void add(MimeField& field, bool isFirst) {
        Fields& fields = m_fields[keyOf(field)];
        if (isFirst || fields.count == 0) fields.first = &field;
        fields.count++;
    }
    // nextOf(field) finds the next one of that name.
    template <typename NextOf>
    void remove(MimeField& field, NextOf nextOf) {
        const auto found = m_fields.find(keyOf(field));
        if (--found->second.count == 0) {
            m_fields.erase(found);
        } else if (found->second.first == &field) {
            found->second.first = nextOf(field);
        }
    }

    static std::string keyOf(mimetext::Text name) {
        std::string key(name);
        for (char& c : key) c = mimetext::lowered(c);
        return key;
    }
    static std::string keyOf(const MimeField& field) { return keyOf(mimetext::textOf(field.getNameSb())); }

  private:
    std::unordered_map<std::string, Fields> m_fields;
};
