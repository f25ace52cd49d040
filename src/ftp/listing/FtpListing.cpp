/*
 * Keeps a listing in two growing buffers: fixed-size records in one, and in the other their texts,
 * each ended by a zero. A record holds offsets rather than pointers, so it stays right when the
 * text buffer grows or is handed to another listing. Lookups by name go through a hash that is
 * filled on demand up to m_numHashed, so whatever renumbers the entries has to empty it and reset
 * that count.
 */
#include "ftp/listing/FtpListing.h"

#include <algorithm>
#include <cstring>

#include "core/strings/XString.h"
#include "core/text/Accents.h"
#include "core/text/NameBytes.h"

static bool isAscii(std::string_view text) {
    return std::none_of(text.begin(), text.end(), [](char c) { return c & '\x80'; });
}

const FtpListing::Record* FtpListing::record(int index) const {
    return index >= 0 && index < size() ? reinterpret_cast<const Record*>(m_records.getData2()) + index : nullptr;
}

const char* FtpListing::text(int index, Field field) const {
    const Record* const found = record(index);
    return found ? reinterpret_cast<const char*>(m_texts.getData2()) + found->offsets[field] : nullptr;
}

StringBuffer FtpListing::read(std::string_view bytes) const {
    StringBuffer given, text;
    given.appendN(bytes.data(), static_cast<unsigned int>(bytes.size()));
    if (m_charset.getSize() == 0) return given;
    appendPathText(given, m_charset.getString(), text);
    return text;
}

void FtpListing::add(const FtpEntry& entry, const Texts& texts) {
    // Same order as enum Field, because one index serves for both in the loop.
    const std::string_view fields[] = {texts.name, texts.permType, texts.permissions, texts.owner, texts.group};
    Record added{entry, {}};
    for (int i = 0; i < kNumFields; ++i) {
        // With "a.txt" as the first name and no permType, the offsets run 0, 6, 7: each text takes
        // its length and the zero.
        added.offsets[i] = m_texts.getSize();
        if (isAscii(fields[i]))
            m_texts.append(fields[i].data(), static_cast<unsigned int>(fields[i].size()));
        else
            m_texts.append(read(fields[i]));
        m_texts.appendChar(0);
        // The record comes last, so an entry whose texts ran out of memory is not counted by
        // size().
        if (m_texts.isIncomplete()) return;
    }
    m_records.append(&added, sizeof added);
}

void FtpListing::settleType(int index, bool isDirectory) {
    if (!record(index)) return;
    FtpEntry& settled = reinterpret_cast<Record*>(m_records.getData2())[index].entry;
    settled.isDirectory = isDirectory;
    settled.typeKnown = true;
}

void FtpListing::clear() {
    m_records.clearWithDeallocate();
    m_texts.clearWithDeallocate();
    m_dirHash.hashClear();
    m_numHashed = 0;
    m_format = kUnix;
    m_charset.clear();
}

void FtpListing::take(FtpListing& other) {
    clear();
    m_records.takeData(other.m_records);
    m_texts.takeData(other.m_texts);
    m_format = other.m_format;
    other.clear();
}

// The texts of dropped entries stay in m_texts, which keeps the remaining offsets valid. The hash
// has to go, as its indexes are the old ones.
void FtpListing::keepOnly(const _zvHashMap& names) {
    DataBuffer kept;
    for (int i = 0; i < size(); ++i)
        if (names.hashContains(name(i))) kept.append(record(i), sizeof(Record));
    m_records.takeData(kept);
    m_dirHash.hashClear();
    m_numHashed = 0;
}

bool FtpListing::contains(const char* wanted) const {
    for (int i = 0; i < size(); ++i)
        if (strcmp(name(i), wanted) == 0) return true;
    return false;
}

static StringBuffer looselyWritten(const char* name) {
    XString text(comparableName(name).getString());
    text.toLowerCase();
    return text.getUtf8Sb();
}

void FtpListing::addToDirHash(int index) {
    StringBuffer number;
    number.append(index);
    m_dirHash.hashInsertString(name(index), number.getString());
    const StringBuffer loose = looselyWritten(name(index));
    // Of "Readme" at 0 and "README" at 1, the loose key leads to 0, since a key already present is
    // left alone.
    if (!m_dirHash.hashContains(loose.getString())) m_dirHash.hashInsertString(loose.getString(), number.getString());
}

int FtpListing::dirHashLookup(const char* wanted) {
    while (m_numHashed < size()) addToDirHash(m_numHashed++);
    StringBuffer number;
    if (m_dirHash.hashLookupString(wanted, number)) return number.intValue();
    return m_dirHash.hashLookupString(looselyWritten(wanted).getString(), number) ? number.intValue() : -1;
}

int FtpListing::findFilenameUtf8(const char* wanted, bool directory) {
    const auto fits = [&](int index) {
        return entry(index)->isDirectory == directory && strcmp(name(index), wanted) == 0;
    };
    const int hit = dirHashLookup(wanted);
    // No hit means that not even the loose form is there. A hit of the wrong kind or spelling
    // needs the scan, as the hash gives one index per key.
    if (hit < 0 || fits(hit)) return hit;
    int similar = -1;
    const StringBuffer comparable = comparableName(wanted);
    for (int index = 0; index < size(); ++index) {
        // An exact match further down still beats a similar one found earlier.
        if (fits(index)) return index;
        if (similar < 0 && entry(index)->isDirectory == directory && comparableName(name(index)).equals(comparable))
            similar = index;
    }
    return similar;
}
