#pragma once

// The two kinds of file in a smart card's directory "mscp".

#include "core/buffers/DataBuffer.h"
#include "core/strings/StringBuffer.h"

class LogBase;

// A key container has room for one key of each use.
enum class KeyUse { kExchange, kSignature };

// The file "cmapfile": a record for each key container. Indexes must be below size().
class ContainerMap {
  public:
    static constexpr int kMaxRecords = 256;

    int size() const;
    bool growTo(int numRecords);

    bool isValid(int index) const { return record(index)[kFlags] & kValid; }
    bool isDefault(int index) const { return record(index)[kFlags] & kDefault; }
    StringBuffer guid(int index) const;
    int keyBits(int index, KeyUse use) const;

    void setGuid(int index, const char* ascii);
    void setKey(int index, KeyUse use, unsigned int bits);  // makes the record valid
    void makeDefault(int index);
    void erase(int index);

    DataBuffer m_bytes;

  private:
    static constexpr unsigned int kRecordSize = 86, kGuidUnits = 40, kFlags = 80, kValid = 1, kDefault = 2;
    static unsigned int bitsAt(KeyUse use) { return use == KeyUse::kSignature ? 82 : 84; }

    const unsigned char* record(int index) const { return m_bytes.getData2() + index * kRecordSize; }
    unsigned char* record(int index) { return m_bytes.getData2() + index * kRecordSize; }
};

// The certificate of a key: DER, or mostly that compressed. Outputs are replaced.
namespace CardCertFile {

StringBuffer name(int containerIndex, KeyUse use);  // "kxc0a"
bool pack(const DataBuffer& der, DataBuffer& file, LogBase& log);
bool unpack(const DataBuffer& file, DataBuffer& der, LogBase& log);

}  // namespace CardCertFile
