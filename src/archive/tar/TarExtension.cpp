/*
 * Gathers what the blocks in front of a tar header tell of the entry, and lays it over that
 * header. Long names come in through addLongName, pax records through parsePaxExtendedHeader,
 * which hands them to addPaxValue one by one. Both ways turn m_isEmpty off, without which complete
 * does nothing. Values stay until clear is called, and a later one replaces an earlier one of the
 * same name.
 */
#include "archive/tar/TarExtension.h"

#include <algorithm>
#include <cstring>

#include "archive/tar/TarHeader.h"
#include "core/log/LogBase.h"

void TarExtension::addLongName(const char* path, bool isLink) {
    m_isEmpty = false;
    (isLink ? m_linkpath : m_path).setString(path);
}

// Each record is its length, a blank, "name=value" and a line feed. Where the length is wrong, the line feed counts.
void TarExtension::parsePaxExtendedHeader(const char* records, unsigned int n, LogBase& log) {
    m_isEmpty = false;
    const char* const end = records + n;
    StringBuffer name, value;
    for (const char *record = records, *next; record < end; record = next) {
        auto find = [](const char* from, const char* limit, char c) {
            auto* found = static_cast<const char*>(memchr(from, c, static_cast<size_t>(limit - from)));
            return found ? found : limit;
        };
        const char* const lineEnd = find(record, end, '\n');
        const char* blank = record;
        int64_t length = 0;
        // Stopping once length reaches n keeps a long row of digits from overflowing it.
        for (; blank < lineEnd && *blank >= '0' && *blank <= '9' && length < n; ++blank)
            length = length * 10 + (*blank - '0');
        // "12 path=abc" and its line feed are 12 bytes, so record[11] has to be the line feed. A
        // right length lets a value have line feeds of its own; it must also exceed its digits,
        // which rules out 0.
        const bool isRight = length > blank - record && length <= end - record && record[length - 1] == '\n';
        const char* const valueEnd = isRight ? record + length - 1 : lineEnd;
        next = valueEnd + 1;

        // Without a blank, find answers valueEnd; min keeps the start from going beyond it.
        const char* const nameStart = std::min(find(blank, valueEnd, ' ') + 1, valueEnd);
        const char* const equals = find(nameStart, valueEnd, '=');
        if (equals == valueEnd) continue;
        name.weakClear();
        value.weakClear();
        name.appendN(nameStart, static_cast<unsigned int>(equals - nameStart));
        value.appendN(equals + 1, static_cast<unsigned int>(valueEnd - equals - 1));
        if (log.m_verboseLogging) {
            log.LogDataSb("paxName", name);
            log.LogDataSb("paxValue", value);
        }
        addPaxValue(name, value);
    }
}

void TarExtension::addPaxValue(const StringBuffer& name, const StringBuffer& value) {
    const struct {
        const char* name;
        StringBuffer* text;
        int64_t* number;
    } known[] = {{"path", &m_path, nullptr},         {"GNU.sparse.name", &m_sparseName, nullptr},
                 {"linkpath", &m_linkpath, nullptr}, {"uname", &m_uname, nullptr},
                 {"gname", &m_gname, nullptr},       {"size", nullptr, &m_size},
                 {"uid", nullptr, &m_uid},           {"gid", nullptr, &m_gid}};
    for (const auto& key : known) {
        if (!name.equals(key.name)) continue;
        if (key.text) key.text->setString(value);
        if (key.number) *key.number = value.int64Value();
    }
    if (name.beginsWith("GNU.sparse.")) m_isSparse = true;
}

void TarExtension::complete(TarHeader& header) const {
    if (m_isEmpty) return;
    auto setText = [](const StringBuffer& from, StringBuffer& to) {
        if (from.getSize() > 0) to.setString(from);
    };
    auto setNumber = [](int64_t from, unsigned int& to) {
        // Larger numbers are capped instead of wrapping round: 5000000000 becomes 4294967295.
        if (from >= 0) to = static_cast<unsigned int>(std::min<int64_t>(from, UINT32_MAX));
    };
    header.name.clear();
    header.prefix.clear();
    setText(m_path, header.fullPath);
    // Set after m_path, so that the sparse file's real name wins when both are told.
    setText(m_sparseName, header.fullPath);
    setText(m_linkpath, header.linkname);
    setText(m_uname, header.uname);
    setText(m_gname, header.gname);
    if (m_size >= 0) header.size = m_size;
    setNumber(m_uid, header.uid);
    setNumber(m_gid, header.gid);
}
