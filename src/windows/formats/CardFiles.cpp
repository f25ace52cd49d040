#include "windows/formats/CardFiles.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "codec/deflate/ZelvaneDeflate.h"
#include "core/log/LogBase.h"
#include "core/strings/XString.h"

int ContainerMap::size() const { return std::min<unsigned int>(m_bytes.getSize() / kRecordSize, kMaxRecords); }

bool ContainerMap::growTo(int numRecords) {
    if (numRecords <= size()) return true;
    m_bytes.shorten(m_bytes.getSize() % kRecordSize);
    return m_bytes.appendCharN(0, (numRecords - size()) * kRecordSize);
}

StringBuffer ContainerMap::guid(int index) const {
    const unsigned char* text = record(index);
    unsigned int units = 0;
    while (units < kGuidUnits && (text[2 * units] || text[2 * units + 1])) ++units;
    XString guid;
    guid.appendUtf16N_le(text, units);
    return guid.getUtf8Sb();
}

int ContainerMap::keyBits(int index, KeyUse use) const {
    const unsigned char* bits = record(index) + bitsAt(use);
    return bits[0] | bits[1] << 8;
}

void ContainerMap::setGuid(int index, const char* ascii) {
    memset(record(index), 0, 2 * kGuidUnits);
    for (unsigned int i = 0; i < kGuidUnits && ascii[i]; ++i) record(index)[2 * i] = ascii[i];
}

void ContainerMap::setKey(int index, KeyUse use, unsigned int bits) {
    unsigned char* bytes = record(index);
    bytes[kFlags] |= kValid;
    bytes[kFlags + 1] = 0;
    bytes[bitsAt(use)] = static_cast<unsigned char>(bits);
    bytes[bitsAt(use) + 1] = static_cast<unsigned char>(bits >> 8);
}

void ContainerMap::makeDefault(int index) {
    for (int i = 0; i < size(); ++i) record(i)[kFlags] &= ~kDefault;
    record(index)[kFlags] |= kDefault;
}

void ContainerMap::erase(int index) { memset(record(index), 0, kRecordSize); }

namespace CardCertFile {

constexpr unsigned int kCompressed = 1, kHeaderSize = 4, kSmallestFile = 128, kLargestCert = 0xFFFF;

StringBuffer name(int containerIndex, KeyUse use) {
    char text[8];
    snprintf(text, sizeof text, use == KeyUse::kSignature ? "ksc%02x" : "kxc%02x", containerIndex & 0xFF);
    return StringBuffer(text);
}

bool pack(const DataBuffer& der, DataBuffer& file, LogBase& log) {
    constexpr int kLevel = 6;
    file.clear();
    if (der.getSize() > kLargestCert) return failWith(log, "The certificate is too large for a smart card.");
    return (file.appendUint16_le(kCompressed) && file.appendUint16_le(der.getSize()) &&
            ZelvaneDeflate::deflateDb(true, der, file, kLevel, nullptr, log)) ||
           failWith(log, "Failed to compress the certificate.");
}

bool unpack(const DataBuffer& file, DataBuffer& der, LogBase& log) {
    der.clear();
    if (file.getSize() < kSmallestFile) return false;
    const unsigned char* bytes = file.getData2();
    if (bytes[0] != kCompressed || bytes[1] != 0) return der.append(file);

    // In small pieces, so that what is too large is noticed early.
    constexpr unsigned int kPiece = 64;
    ZelvaneDeflate zlib;
    bool ok = zlib.beginDecompress2(true, bytes + kHeaderSize, kPiece, der, log, nullptr);
    for (unsigned int at = kHeaderSize + kPiece; ok && at < file.getSize() && der.getSize() <= kLargestCert;
         at += kPiece)
        ok = zlib.moreDecompress2(bytes + at, std::min(kPiece, file.getSize() - at), der, log, nullptr);
    return (ok && der.getSize() <= kLargestCert && !zlib.awaitsInput()) ||
           failWith(log, "Failed to zlib inflate the certificate data.");
}

}  // namespace CardCertFile
