#pragma once

#include "asn1/Asn1.h"
#include "asn1/BerHeader.h"

class AsnItem;
class ExtPtrArray;

// Receives the elements of DER in their order. Each answers false when memory is short.
class DerTarget {
  public:
    virtual ~DerTarget() = default;
    virtual bool add(AsnItem& item) = 0;             // a primitive one, which points into the data
    virtual bool open(const BerHeader& header) = 0;  // a constructed one: its parts follow, then close()
    virtual bool close() = 0;
};

// Reads DER, and BER, for a target. Damage ends the reading, and isn't a failure: the target has what came before it.
class DerReader {
  public:
    DerReader(DerTarget& target, bool failOnBadHeader, LogBase& log)
        : m_target(target), m_failOnBadHeader(failOnBadHeader), m_log(log) {}

    // Consecutive elements, with firstOnly up to the first constructed one. `consumed` tells how far it came. False
    // when elements nest too deeply, when memory is short and, with failOnBadHeader, when a header is broken.
    bool decode_sequence_flexi(const unsigned char* data, unsigned int length, bool firstOnly, unsigned int& consumed) {
        return readLevel(data, length, 1, firstOnly, consumed);
    }

  private:
    enum Outcome { kGoOn, kDamaged, kFailed };

    bool readLevel(const unsigned char* data, unsigned int length, int depth, bool firstOnly, unsigned int& consumed);
    Outcome readPrimitive(const BerHeader& header, const unsigned char* data, unsigned int left);
    Outcome readConstructed(const BerHeader& header, const unsigned char* data, unsigned int left, int depth,
                            unsigned int& used);

    DerTarget& m_target;
    const bool m_failOnBadHeader;
    LogBase& m_log;
    bool m_abort = false;                 // a length runs past the end: nothing behind it can be trusted
    bool m_reportedPrimitiveSet = false;  // once is enough
};

// Makes trees of items.
class DerItemBuilder : public DerTarget {
  public:
    // The items may keep pointing into the data, or get copies of it. `items` becomes their owner.
    DerItemBuilder(ExtPtrArray& items, bool borrow) : m_items(items), m_borrow(borrow) {}

    bool add(AsnItem& item) override;
    bool open(const BerHeader& header) override;
    bool close() override;
    bool isOpen() const { return m_depth > 0; }

  private:
    bool append(AsnItem* item);

    ExtPtrArray& m_items;
    const bool m_borrow;
    AsnItem* m_open[Asn1::kMostLevels];  // the constructed items around the next one
    int m_depth = 0;
};
