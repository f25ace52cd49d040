#include "xml/xmp/_zvTiff.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "core/buffers/DataBuffer.h"
#include "core/containers/ExtIntArray.h"
#include "core/containers/ExtPtrArray.h"
#include "core/log/LogBase.h"
#include "core/streams/_zvDataSource.h"
#include "core/streams/_zvIoParams.h"
#include "core/strings/CStrings.h"
#include "xml/xmp/_zvXmpItem.h"

namespace {

enum Tag {
    kStripOffsets = 273,
    kStripByteCounts = 279,
    kFreeOffsets = 288,
    kTileOffsets = 324,
    kTileByteCounts = 325,
    kSubIfds = 330,
    kJpegInterchangeFormat = 513,
    kJpegQTables = 519,
    kJpegDcTables = 520,
    kJpegAcTables = 521,
    kXmp = 700,
    kExifIfd = 34665,
    kGpsIfd = 34853,
    kInteroperabilityIfd = 40965
};
enum FieldType { kByte = 1, kShort = 3, kLong = 4, kUndefined = 7 };

constexpr unsigned int kEntrySize = 12;
constexpr unsigned int kHeaderSize = 8;

unsigned int sizeOfType(unsigned int type) {
    switch (type) {
        case 3:
        case 8:
            return 2;
        case 4:
        case 9:
        case 11:
        case 13:
            return 4;
        case 5:
        case 10:
        case 12:
            return 8;
        default:
            return 1;
    }
}

// ---- Reading ----

// An entry of a directory. Its value stands in the last four bytes when it fits, or else its offset does.
struct Entry {
    unsigned int tag;
    unsigned int type;
    unsigned int count;
    unsigned int offset;

    uint64_t size() const { return uint64_t{sizeOfType(type)} * count; }
    bool isInline() const { return size() <= 4; }
};

class TiffReader {
  public:
    TiffReader(_zvDataSource& source, uint64_t size, LogBase& log) : m_source(source), m_budget(2 * size), m_log(log) {}

    bool readHeader();
    bool isLittleEndian() const { return m_littleEndian; }
    unsigned int firstDirectory() const { return m_firstDirectory; }

    // Entries as they stand in the file, and the offset of the next directory, or 0.
    bool readDirectory(unsigned int offset, DataBuffer& entries, unsigned int& next);
    Entry entryAt(const DataBuffer& entries, unsigned int i) const;
    // Appends exactly so many bytes. They arrive piece by piece: files claim any size.
    bool read(unsigned int offset, uint64_t size, DataBuffer& out);

  private:
    bool failed(const char* message) {
        m_log.LogError(message);
        return false;
    }

    _zvDataSource& m_source;
    uint64_t m_budget;  // bytes that may still be read
    LogBase& m_log;
    bool m_littleEndian = true;
    unsigned int m_firstDirectory = 0;
};

bool TiffReader::readHeader() {
    DataBuffer header;
    if (!read(0, kHeaderSize, header)) return false;
    m_littleEndian = header.firstByte() == 'I';
    unsigned int pos = 2;
    unsigned short magic = 0;
    header.parseUint16(pos, m_littleEndian, magic);
    header.parseUint32(pos, m_littleEndian, m_firstDirectory);
    bool hasOrder = header.beginsWith("II", 2) || header.beginsWith("MM", 2);
    return (hasOrder && magic == 42) || failed("Invalid TIFF file.  Did not find 42.");
}

bool TiffReader::read(unsigned int offset, uint64_t size, DataBuffer& out) {
    constexpr uint64_t kBlock = 65536;
    if (size > m_budget) return failed("The parts of the TIFF file overlap, or lead back to each other.");
    m_budget -= size;
    if (!m_source.fseekAbsolute64(offset, m_log)) return failed("Failed to seek in the TIFF file.");
    while (size > 0) {
        auto piece = static_cast<unsigned int>(std::min(size, kBlock));
        char* to = reinterpret_cast<char*>(out.getAppendPtr(piece));
        unsigned int got = to ? m_source.readBytesPM(to, piece, nullptr, m_log) : 0;
        if (got == 0) return failed("The TIFF file ends too early.");
        out.addToSize(got);
        size -= got;
    }
    return true;
}

bool TiffReader::readDirectory(unsigned int offset, DataBuffer& entries, unsigned int& next) {
    DataBuffer count;
    if (!read(offset, 2, count)) return failed("Failed to read num entries in IFD");
    unsigned int size = zvGetUnaligned16(m_littleEndian, count.getData2()) * kEntrySize;
    next = 0;
    if (size == 0) return true;
    if (offset > UINT32_MAX - 2 || !read(offset + 2, size + 4, entries)) return failed("Failed to read the IFD.");
    next = zvGetUnaligned32(m_littleEndian, entries.getDataAt2(size));
    entries.shorten(4);
    return true;
}

Entry TiffReader::entryAt(const DataBuffer& entries, unsigned int i) const {
    const unsigned char* p = entries.getDataAt2(i * kEntrySize);
    return {zvGetUnaligned16(m_littleEndian, p), zvGetUnaligned16(m_littleEndian, p + 2),
            zvGetUnaligned32(m_littleEndian, p + 4), zvGetUnaligned32(m_littleEndian, p + 8)};
}

// ---- Writing ----

// Strips or tiles: where they lie, and how long they are.
struct Pieces {
    ExtIntArray offsets;
    ExtIntArray sizes;
    unsigned int newOffsetsAt = 0;
};

// Offsets are always those in the whole file, old or new. Everything new begins at an even one.
class TiffWriter {
  public:
    TiffWriter(TiffReader& reader, DataBuffer& out, const ExtPtrArray& items, LogBase& log)
        : m_reader(reader), m_out(out), m_packets(items), m_log(log) {}

    bool write();

  private:
    struct Directory {
        Pieces strips;
        Pieces tiles;
        ExtIntArray pointersAt;  // the new entries that point to other directories
    };

    // Appends a directory with all that belongs to it, and answers its offset, or 0 after a failure. `next` becomes the
    // offset of the old one behind it, and nextAt the place for that of the new one.
    unsigned int writeDirectory(unsigned int oldOffset, int depth, unsigned int& next, unsigned int& nextAt);
    bool choosePackets(const DataBuffer& entries, bool isLast, ExtPtrArray& chosen, unsigned int& numEntries);
    // These two fill in an entry at its place in the new directory.
    bool writeEntry(const Entry& entry, const unsigned char* raw, unsigned int at, Directory& directory);
    bool writePacket(_zvXmpItem& packet, unsigned int type, unsigned int at);
    bool readTable(const Entry& entry, const unsigned char* raw, ExtIntArray& out);
    bool movePieces(const Pieces& pieces);
    bool moveDirectories(const ExtIntArray& pointersAt, int depth);

    bool padToEven() { return m_out.getSize() % 2 == 0 || m_out.appendChar(0); }
    void put16(unsigned int at, unsigned int value) {
        zvWriteLittleEndian16(m_reader.isLittleEndian(), static_cast<unsigned short>(value), m_out.getDataAt2(at));
    }
    void put32(unsigned int at, unsigned int value) {
        zvWriteLittleEndian32(m_reader.isLittleEndian(), value, m_out.getDataAt2(at));
    }
    bool failed(const char* message) {
        m_log.LogError(message);
        return false;
    }

    TiffReader& m_reader;
    DataBuffer& m_out;
    XmpDealer m_packets;
    LogBase& m_log;
};

bool TiffWriter::write() {
    m_out.clear();
    if (!m_out.appendCharN(0, kHeaderSize)) return false;
    put16(0, m_reader.isLittleEndian() ? 0x4949 : 0x4D4D);
    put16(2, 42);
    unsigned int linkAt = 4;
    unsigned int oldOffset = m_reader.firstDirectory();
    do {
        unsigned int next = 0, nextAt = 0;
        unsigned int offset = writeDirectory(oldOffset, 0, next, nextAt);
        if (offset == 0) return false;
        put32(linkAt, offset);
        linkAt = nextAt;
        oldOffset = next;
    } while (oldOffset);
    return true;
}

unsigned int TiffWriter::writeDirectory(unsigned int oldOffset, int depth, unsigned int& next, unsigned int& nextAt) {
    constexpr int kMaxDepth = 2;  // the picture's directory, Exif, interoperability
    DataBuffer entries;
    if (depth > kMaxDepth || !m_reader.readDirectory(oldOffset, entries, next)) return 0;
    const unsigned int numOld = entries.getSize() / kEntrySize;
    unsigned int numNew = numOld;
    ExtPtrArray packets;
    bool isMain = depth == 0;
    if (isMain && !choosePackets(entries, next == 0, packets, numNew)) return 0;
    if ((isMain && numNew == 0) || numNew > 0xFFFF || !padToEven()) return 0;

    const unsigned int offset = m_out.getSize();
    if (!m_out.appendCharN(0, 2 + numNew * kEntrySize + 4) || !padToEven()) return 0;
    put16(offset, numNew);
    unsigned int at = offset + 2;
    Directory directory;
    int numPackets = 0;
    for (unsigned int i = 0; i < numOld; ++i) {
        const Entry entry = m_reader.entryAt(entries, i);
        bool isPacket = isMain && entry.tag == kXmp;
        auto* packet = isPacket ? static_cast<_zvXmpItem*>(packets.elementAt(numPackets++)) : nullptr;
        if (isPacket && !packet) continue;
        bool ok = packet ? writePacket(*packet, entry.type == kUndefined ? kUndefined : kByte, at)
                         : writeEntry(entry, entries.getDataAt2(i * kEntrySize), at, directory);
        if (!ok) return 0;
        at += kEntrySize;
    }
    for (; numPackets < packets.getSize(); at += kEntrySize) {
        if (!writePacket(*static_cast<_zvXmpItem*>(packets.elementAt(numPackets++)), kByte, at)) return 0;
    }
    nextAt = at;
    bool ok =
        movePieces(directory.strips) && movePieces(directory.tiles) && moveDirectories(directory.pointersAt, depth);
    return ok ? offset : 0;
}

// One for each XMP entry, or null where the entry goes; and behind them those that get a new entry.
bool TiffWriter::choosePackets(const DataBuffer& entries, bool isLast, ExtPtrArray& chosen, unsigned int& numEntries) {
    for (unsigned int i = 0; i < entries.getSize() / kEntrySize; ++i) {
        if (m_reader.entryAt(entries, i).tag != kXmp) continue;
        _zvXmpItem* packet = m_packets.nextOld();
        if (!packet && !m_packets.hasOld()) packet = m_packets.nextNew();
        if (!packet) --numEntries;
        if (!chosen.appendPtr(packet)) return false;
    }
    while (_zvXmpItem* packet = isLast ? m_packets.nextNew() : nullptr) {
        ++numEntries;
        if (!chosen.appendPtr(packet)) return false;
    }
    return true;
}

bool TiffWriter::writePacket(_zvXmpItem& packet, unsigned int type, unsigned int at) {
    if (!packet.renderToXmpPacket(m_log)) return false;
    put16(at, kXmp);
    put16(at + 2, type);
    put32(at + 4, packet.m_packet.getSize());
    put32(at + 8, m_out.getSize());
    return m_out.append(packet.m_packet) && padToEven();
}

bool TiffWriter::writeEntry(const Entry& entry, const unsigned char* raw, unsigned int at, Directory& directory) {
    memcpy(m_out.getDataAt2(at), raw, kEntrySize);
    switch (entry.tag) {
        case kFreeOffsets:
        case kSubIfds:
        case kJpegInterchangeFormat:
        case kJpegQTables:
        case kJpegDcTables:
        case kJpegAcTables:
            m_log.LogDataUint32("tag", entry.tag);
            return failed("The TIFF file has data that cannot be moved.");
        case kExifIfd:
        case kGpsIfd:
        case kInteroperabilityIfd:
            return directory.pointersAt.append(static_cast<int>(at));
        case kStripByteCounts:
        case kTileByteCounts: {
            Pieces& pieces = entry.tag == kStripByteCounts ? directory.strips : directory.tiles;
            if (!readTable(entry, raw, pieces.sizes)) return false;
            break;
        }
        case kStripOffsets:
        case kTileOffsets: {
            Pieces& pieces = entry.tag == kStripOffsets ? directory.strips : directory.tiles;
            if (!readTable(entry, raw, pieces.offsets)) return false;
            put16(at + 2, kLong);
            pieces.newOffsetsAt = at + 8;
            if (entry.count == 1) return true;
            pieces.newOffsetsAt = m_out.getSize();
            put32(at + 8, m_out.getSize());
            return m_out.appendCharN(0, 4 * static_cast<unsigned int>(pieces.offsets.getSize()));
        }
        default:
            break;
    }
    if (entry.isInline()) return true;
    put32(at + 8, m_out.getSize());
    return m_reader.read(entry.offset, entry.size(), m_out) && padToEven();
}

bool TiffWriter::readTable(const Entry& entry, const unsigned char* raw, ExtIntArray& out) {
    if (entry.type != kShort && entry.type != kLong) return failed("The TIFF file has a strange table of strips.");
    DataBuffer table;
    if (entry.isInline()) {
        table.append(raw + 8, static_cast<unsigned int>(entry.size()));
    } else if (!m_reader.read(entry.offset, entry.size(), table)) {
        return false;
    }
    const unsigned int width = sizeOfType(entry.type);
    out.clear();
    out.setExtendSize(static_cast<int>(table.getSize() / width));
    const bool littleEndian = m_reader.isLittleEndian();
    for (unsigned int i = 0; i < table.getSize(); i += width) {
        const unsigned char* p = table.getDataAt2(i);
        unsigned int value = width == 2 ? zvGetUnaligned16(littleEndian, p) : zvGetUnaligned32(littleEndian, p);
        if (!out.append(static_cast<int>(value))) return false;
    }
    return true;
}

// A tile that was left out has no size, and keeps its offset 0.
bool TiffWriter::movePieces(const Pieces& pieces) {
    if (pieces.offsets.getSize() != pieces.sizes.getSize()) return failed("TIFF strip counts do not match!");
    for (int i = 0; i < pieces.offsets.getSize(); ++i) {
        auto offset = static_cast<unsigned int>(pieces.offsets.elementAt(i));
        auto size = static_cast<unsigned int>(pieces.sizes.elementAt(i));
        if (!padToEven()) return false;
        put32(pieces.newOffsetsAt + 4 * static_cast<unsigned int>(i), size ? m_out.getSize() : offset);
        if (size && !m_reader.read(offset, size, m_out)) return false;
    }
    return true;
}

bool TiffWriter::moveDirectories(const ExtIntArray& pointersAt, int depth) {
    for (int i = 0; i < pointersAt.getSize(); ++i) {
        unsigned int at = static_cast<unsigned int>(pointersAt.elementAt(i)) + 8;
        unsigned int oldOffset = zvGetUnaligned32(m_reader.isLittleEndian(), m_out.getDataAt2(at));
        unsigned int next = 0, nextAt = 0;
        unsigned int offset = writeDirectory(oldOffset, depth + 1, next, nextAt);
        if (offset == 0) return false;
        put32(at, offset);
    }
    return true;
}

}  // namespace

// ---- The jobs ----

bool _zvTiff::isTiffSrc(_zvDataSource& source, LogBase& log) {
    return TiffReader(source, kHeaderSize, log).readHeader();
}

bool _zvTiff::loadTiff(_zvDataSource& source, uint64_t size, ExtPtrArray& items, LogBase& log) {
    constexpr unsigned int kMaxPacket = 5000000;
    TiffReader reader(source, size, log);
    if (!reader.readHeader()) return false;
    for (unsigned int offset = reader.firstDirectory(); offset;) {
        DataBuffer entries;
        if (!reader.readDirectory(offset, entries, offset)) return false;
        for (unsigned int i = 0; i < entries.getSize() / kEntrySize; ++i) {
            const Entry entry = reader.entryAt(entries, i);
            if (entry.tag != kXmp) continue;
            if (entry.count > kMaxPacket) {
                log.LogError("Invalid XMP byte count");
                return false;
            }
            auto* item = new (std::nothrow) _zvXmpItem;
            if (!item || !reader.read(entry.offset, entry.count, item->m_packet) || !items.appendObject(item)) {
                log.LogError("Failed to read XMP data.");
                delete item;
                return false;
            }
            item->m_inImage = true;
        }
    }
    return true;
}

bool _zvTiff::writeTiff(_zvDataSource& source, uint64_t size, DataBuffer& out, const ExtPtrArray& items, LogBase& log) {
    TiffReader reader(source, size, log);
    return reader.readHeader() && TiffWriter(reader, out, items, log).write();
}
