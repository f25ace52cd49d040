#pragma once

#include "core/containers/KeyedHash.h"
#include "json/_zvJsonDoc.h"
#include "json/_zvJsonRecords.h"
#include "xml/XmlText.h"

// Finds the first record of an array whose text matches a pattern, or the array's size. textOf(record, out) appends the
// text, and is false when there is none.
//
// Many searches for whole texts at the same path pass each record of a long array once. When the
// path isn't one plain name, or holds the delimiter (0: always), they begin anew after every change.
template <typename TextOf>
class RecordSearch {
  public:
    RecordSearch(_zvJsonDoc& doc, const char* path, char delimiter, const char* pattern, bool caseSensitive,
                 TextOf textOf)
        : m_doc(doc),
          m_path(path),
          m_delimiter(delimiter),
          m_pattern(pattern),
          m_caseSensitive(caseSensitive),
          m_textOf(textOf) {}

    unsigned int first(const _zvJsonNode* array) {
        constexpr unsigned int kManyRecords = 32;
        if (array->m_count < kManyRecords || strchr(m_pattern, '*')) return walk(array);
        _zvJsonRecords* records = m_doc.records(array, m_path, m_delimiter, m_caseSensitive);
        if (!records) return walk(array);
        const uint64_t wanted = hashOf(m_pattern);
        if (const auto* found = records->first.find(wanted))
            return static_cast<unsigned int>(found->first - array->slots());
        while (records->numPassed < array->m_count) {
            _zvJsonValue& record = array->valueAt(records->numPassed);
            const bool hasText = read(record);
            const uint64_t hash = hasText ? hashOf(m_text.getString()) : 0;
            if (hasText && !records->first.add(hash, &record, records->first.kAtEnd)) {
                m_doc.forgetRecords();
                return walk(array);
            }
            records->hasNested |= hasText && (m_text.charAt(0) == '[' || m_text.charAt(0) == '{');
            ++records->numPassed;
            if (hasText && hash == wanted) return records->numPassed - 1;
        }
        return array->m_count;
    }

  private:
    bool read(_zvJsonValue& record) {
        m_text.weakClear();
        return m_textOf(record, m_text);
    }

    unsigned int walk(const _zvJsonNode* array) {
        unsigned int i = 0;
        while (i < array->m_count && !(read(array->valueAt(i)) && m_text.matches(m_pattern, m_caseSensitive))) ++i;
        return i;
    }

    uint64_t hashOf(const char* text) {
        if (m_caseSensitive) return zvKeyedHash(text, strlen(text));
        m_folded.setSecureBuf(m_doc.isSecure());
        m_folded.setString(text);
        xmlToLower(m_folded.pCharAt(0), m_folded.getSize());
        return zvKeyedHash(m_folded.getString(), m_folded.getSize());
    }

    _zvJsonDoc& m_doc;
    const char* m_path;
    char m_delimiter;
    const char* m_pattern;
    bool m_caseSensitive;
    TextOf m_textOf;
    StringBuffer m_text;
    StringBuffer m_folded;
};
