#include "ftp/listing/FtpListing.h"

#include <cstring>

#include "core/strings/XString.h"

const FtpListing::Record* FtpListing::record(int index) const {
    return index >= 0 && index < size() ? reinterpret_cast<const Record*>(m_records.getData2()) + index : nullptr;
}

const char* FtpListing::text(int index, Field field) const {
    const Record* const found = record(index);
    return found ? reinterpret_cast<const char*>(m_texts.getData2()) + found->offsets[field] : nullptr;
}

void FtpListing::add(const FtpEntry& entry, const Texts& texts) {
    const std::string_view fields[] = {texts.name, texts.permType, texts.permissions, texts.owner, texts.group};
    Record added{entry, {}};
    for (int i = 0; i < kNumFields; ++i) {
        added.offsets[i] = m_texts.getSize();
        if (!m_texts.append(fields[i].data(), static_cast<unsigned int>(fields[i].size())) || !m_texts.appendChar(0))
            return;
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
}

void FtpListing::take(FtpListing& other) {
    clear();
    m_records.takeData(other.m_records);
    m_texts.takeData(other.m_texts);
    m_format = other.m_format;
    other.clear();
}

void FtpListing::addToDirHash(int index) {
    StringBuffer number;
    number.append(index);
    m_dirHash.hashInsertString(name(index), number.getString());
    XString lower(name(index));
    lower.toLowerCase();
    if (!m_dirHash.hashContains(lower.getUtf8())) m_dirHash.hashInsertString(lower.getUtf8(), number.getString());
}

int FtpListing::dirHashLookup(const char* wanted) {
    while (m_numHashed < size()) addToDirHash(m_numHashed++);
    StringBuffer number;
    if (m_dirHash.hashLookupString(wanted, number)) return number.intValue();
    XString lower(wanted);
    lower.toLowerCase();
    return m_dirHash.hashLookupString(lower.getUtf8(), number) ? number.intValue() : -1;
}

int FtpListing::findFilenameUtf8(const char* wanted) {
    const auto fits = [&](int index) { return !entry(index)->isDirectory && strcmp(name(index), wanted) == 0; };
    const int hit = dirHashLookup(wanted);
    if (hit < 0 || fits(hit)) return hit;
    for (int index = 0; index < size(); ++index)
        if (fits(index)) return index;
    return -1;
}
