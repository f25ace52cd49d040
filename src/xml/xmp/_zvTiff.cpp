/*
 * Finds the XMP packets in TIFF files and rebuilds such files around changed ones. TiffReader
 * seeks in the source and decodes numbers in the byte order found in the header, so the header has
 * to be read before any directory. TiffWriter follows the chain of directories, appends each one
 * to the output with its values, picture data and sub-directories behind it, and then patches the
 * offsets that point to them. Places to be patched are kept as positions in the output, which stay
 * right while it grows. Loading and writing meet the XMP entries in the same order, which is how
 * items find their entries again.
 */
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
#include "core/strings/chars/CStrings.h"
#include "xml/xmp/_zvXmpItem.h"
#include "xml/xmp/PartLog.h"

namespace {

// Tags whose values are offsets, or that are looked at for another reason. Other tags are copied
// as plain data, so one that holds offsets has to be listed here and handled in writeEntry, or it
// would go on pointing into the old layout.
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
    kIptc = 33723,
    kExifIfd = 34665,
    kGpsIfd = 34853,
    kInteroperabilityIfd = 40965
};
enum FieldType { kByte = 1, kShort = 3, kLong = 4, kUndefined = 7 };

constexpr unsigned int kMaxPacket = 5000000;  // a larger one isn't loaded, so none is written
constexpr unsigned int kEntrySize = 12;
constexpr unsigned int kHeaderSize = 8;

// Bytes per value. Types that aren't listed, text among them, count as one byte.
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
    // For an inline value these are its own bytes read as one number, and no offset at all.
    unsigned int offset;

    // 64 bits wide, because the count comes from the file: 0x20000000 values of 8 bytes would wrap
    // to 0 in 32 bits and pass for inline.
    uint64_t size() const { return uint64_t{sizeOfType(type)} * count; }
    bool isInline() const { return size() <= 4; }
};

// What the log says when reading fails. Without a text the caller explains it.
struct ReadFailures {
    const char* seek;
    const char* allocate;
    const char* read;
};
constexpr ReadFailures kPacketFailures = {"Failed to seek to XMP offset", "Failed to allocate XMP buffer",
                                          "Failed to read XMP data."};
constexpr ReadFailures kValueFailures = {"TIFF write failure (30)", "TIFF allocate failure (31)",
                                         "TIFF read failure (29)"};
constexpr ReadFailures kStripFailures = {"TIFF write failure (14)", "TIFF write failure (14a)",
                                         "TIFF read failure (13)"};

// All input goes through readNext, which charges a single budget for the whole life of the reader.
// One reader therefore serves one pass over one file.
class TiffReader {
  public:
    enum Purpose { kLoad, kRewrite };

    // A file of 1000 bytes allows 2000 to be read. Once the size would be too tight, since
    // rewriting reads a table of byte counts twice: to use it and to copy it.
    TiffReader(_zvDataSource& source, uint64_t size, Purpose purpose, LogBase& log)
        : m_source(source), m_budget(2 * size), m_isRewriting(purpose == kRewrite), m_log(log) {}

    bool readByteOrder();  // and whether it's a TIFF file
    bool readHeader();
    bool isLittleEndian() const { return m_littleEndian; }
    unsigned int firstDirectory() const { return m_firstDirectory; }

    // Entries as they stand in the file, and the offset of the next directory, or 0.
    bool readDirectory(unsigned int offset, DataBuffer& entries, unsigned int& next);
    Entry entryAt(const DataBuffer& entries, unsigned int i) const;
    // Appends exactly so many bytes. They arrive piece by piece: files claim any size.
    bool read(unsigned int offset, uint64_t size, DataBuffer& out, const ReadFailures& failures);

  private:
    bool readNext(uint64_t size, DataBuffer& out, const char* message, const char* messageIfNoMemory = nullptr);
    bool failed(const char* message) {
        if (message) m_log.LogError(message);
        return false;
    }

    _zvDataSource& m_source;
    uint64_t m_budget;  // bytes that may still be read
    // Only chooses between messages; the reading itself is the same.
    bool m_isRewriting;
    LogBase& m_log;
    bool m_littleEndian = true;
    unsigned int m_firstDirectory = 0;
};

// Reads four bytes from where the source stands, without a seek. The first two calls append to the
// same buffer, which then holds both letters.
bool TiffReader::readByteOrder() {
    DataBuffer order, number;
    if (!readNext(1, order, "Failed to input 1st byte of TIFF file") ||
        !readNext(1, order, "Failed to input 2nd byte of TIFF file") ||
        !readNext(2, number, "Failed to input 2nd word of TIFF file")) {
        return false;
    }
    // Has to be set before the number is decoded: 2A 00 behind II and 00 2A behind MM both give
    // 42.
    m_littleEndian = order.firstByte() == 'I';
    bool hasOrder = order.beginsWith("II", 2) || order.beginsWith("MM", 2);
    bool isTiff = hasOrder && zvGetUnaligned16(m_littleEndian, number.getData2()) == 42;
    return isTiff || failed("Invalid TIFF file.  Did not find 42.");
}

// Goes on right behind the four bytes that readByteOrder took, so the two reads can't be swapped
// or separated by a seek.
bool TiffReader::readHeader() {
    DataBuffer offset;
    if (!readByteOrder() || !readNext(4, offset, "Failed to input 1st IFD offset")) return false;
    m_firstDirectory = zvGetUnaligned32(m_littleEndian, offset.getData2());
    return true;
}

bool TiffReader::read(unsigned int offset, uint64_t size, DataBuffer& out, const ReadFailures& failures) {
    if (!m_source.fseekAbsolute64(offset, m_log)) return failed(failures.seek);
    return readNext(size, out, failures.read, failures.allocate);
}

// Asks for 64 KB at a time, so memory grows with what arrives and not with what the file claims: a
// strip said to have 4 GB in a file of 1 MB fails once the source runs dry. A size of 0 succeeds
// without reading. After a failure `out` keeps the bytes that did arrive, and readDirectory relies
// on that.
bool TiffReader::readNext(uint64_t size, DataBuffer& out, const char* message, const char* messageIfNoMemory) {
    constexpr uint64_t kBlock = 65536;
    for (uint64_t rest = size; rest > 0;) {
        auto piece = static_cast<unsigned int>(std::min(rest, kBlock));
        char* to = reinterpret_cast<char*>(out.getAppendPtr(piece));
        if (!to) return failed(messageIfNoMemory);
        // Can be fewer bytes than asked for, so only these are counted, and the loop runs until
        // nothing is left.
        unsigned int got = m_source.readBytesPM(to, piece, nullptr, m_log);
        // Compared before the subtraction below, which would otherwise wrap the unsigned budget to
        // a huge one.
        if (got > m_budget) return failed("The parts of the TIFF file overlap, or lead back to each other.");
        if (got == 0) {
            m_log.LogDataInt64("numBytesRead", static_cast<int64_t>(size - rest));
            m_log.LogData("cause", "The TIFF file is cut off or damaged.");
            return failed(message);
        }
        out.addToSize(got);
        m_budget -= got;
        rest -= got;
    }
    return true;
}

// Where in a directory the file ends.
static const char* missingField(unsigned int numRead, unsigned int sizeOfEntries) {
    // Two entries take 24 bytes. If 17 arrived, 17 % 12 = 5 lies in bytes 4 to 7 of the second
    // entry, which is its count. With 24 to 27 only the link behind the entries is incomplete.
    if (numRead >= sizeOfEntries) return "Failed to input next IFD offset";
    unsigned int at = numRead % kEntrySize;
    return at < 2   ? "Failed to read tag in IFD"
           : at < 4 ? "Failed to field type in IFD"
           : at < 8 ? "Failed to count in IFD"
                    : "Failed to offset in IFD";
}

// `entries` has to come in empty, because the link is looked up at a position counted from its
// start. The offset is passed by value, so a caller may give the same variable for it and for
// `next`.
bool TiffReader::readDirectory(unsigned int offset, DataBuffer& entries, unsigned int& next) {
    const char* seekFailure = offset == m_firstDirectory ? "Failed to seek to 1st IFD offset"
                              : m_isRewriting            ? "Failed to seek to next source IFD offset."
                                                         : "Failed to seek to next IFD offset";
    const char* countFailure =
        m_isRewriting ? "Failed to read num entries in IFD." : "Failed to read num entries in IFD";
    DataBuffer count;
    if (!read(offset, 2, count, {seekFailure, nullptr, countFailure})) return false;
    unsigned int size = zvGetUnaligned16(m_littleEndian, count.getData2()) * kEntrySize;
    next = 0;
    // An empty directory ends the chain: its link isn't read, and `next` stays 0.
    if (size == 0) return true;
    // Entries and link are read together and without a message, since only the length of what
    // arrived tells which field is missing.
    if (!readNext(size + 4, entries, nullptr)) return failed(missingField(entries.getSize(), size));
    next = zvGetUnaligned32(m_littleEndian, entries.getDataAt2(size));
    entries.shorten(4);
    return true;
}

// `i` has to be below the number of whole entries; nothing here checks it.
Entry TiffReader::entryAt(const DataBuffer& entries, unsigned int i) const {
    const unsigned char* p = entries.getDataAt2(i * kEntrySize);
    return {zvGetUnaligned16(m_littleEndian, p), zvGetUnaligned16(m_littleEndian, p + 2),
            zvGetUnaligned32(m_littleEndian, p + 4), zvGetUnaligned32(m_littleEndian, p + 8)};
}

// ---- Writing ----

constexpr char kNoPadding[] = "TIFF write failure (28)";

// Strips or tiles: where they lie, and how long they are.
struct Pieces {
    // Both lists run in parallel but are filled from two separate entries, so they can be compared
    // only after the whole directory has been gone through.
    ExtIntArray offsets;
    ExtIntArray sizes;
    // Where the first new offset goes: into the entry itself for a single piece, or into a table
    // outside the directory.
    unsigned int newOffsetsAt = 0;
};

// Offsets are always those in the whole file, old or new. Everything new begins at an even one.
class TiffWriter {
  public:
    TiffWriter(TiffReader& reader, DataBuffer& out, const ExtPtrArray& items, LogBase& log)
        : m_reader(reader), m_out(out), m_packets(items), m_log(log), m_entryLog(log) {}

    bool write();

  private:
    struct Directory {
        Pieces strips;
        Pieces tiles;
        ExtIntArray pointersAt;  // the new entries that point to other directories
    };

    // Appends a directory with all that belongs to it. `offset` is that of the old one and becomes that of the new one;
    // `next` becomes the offset of the old one behind it, and nextAt the place for that of the new one.
    bool writeDirectory(unsigned int& offset, int depth, unsigned int& next, unsigned int& nextAt);
    bool choosePackets(const DataBuffer& entries, bool isLast, ExtPtrArray& chosen, unsigned int& numEntries);
    // These two fill in an entry at its place in the new directory.
    bool writeEntry(const Entry& entry, const unsigned char* raw, unsigned int at, Directory& directory);
    bool writePacket(_zvXmpItem& packet, unsigned int type, unsigned int at, bool isNew);
    bool readTable(const Entry& entry, const unsigned char* raw, ExtIntArray& out);
    bool movePieces(const Pieces& pieces);
    bool moveDirectories(const ExtIntArray& pointersAt, int depth);

    bool padToEven(const char* messageIfNoMemory) {
        return m_out.getSize() % 2 == 0 || m_out.appendChar(0) || failed(messageIfNoMemory);
    }
    // Overwrites bytes that must already be in the output; it never makes it longer.
    void put16(unsigned int at, unsigned int value) {
        zvWriteLittleEndian16(m_reader.isLittleEndian(), static_cast<unsigned short>(value), m_out.getDataAt2(at));
    }
    void put32(unsigned int at, unsigned int value) {
        zvWriteLittleEndian32(m_reader.isLittleEndian(), value, m_out.getDataAt2(at));
    }
    bool failed(const char* message) { return failWith(m_log, message); }

    TiffReader& m_reader;
    DataBuffer& m_out;
    // One dealer for the whole file, so that each directory goes on where the one before it
    // stopped.
    XmpDealer m_packets;
    LogBase& m_log;
    PartLog m_entryLog;
};

bool TiffWriter::write() {
    m_out.clear();
    if (!m_out.appendCharN(0, kHeaderSize)) return failed("Failed to write byte-order to TIFF file");
    // Both bytes of the mark are alike, so it comes out right in either order. Keeping the order
    // of the source lets values be copied without converting them.
    put16(0, m_reader.isLittleEndian() ? 0x4949 : 0x4D4D);
    put16(2, 42);
    // The first link stands in the header at 4. A link can be filled in only when the directory it
    // leads to has its new place, so each turn patches the one left by the turn before. The last
    // one keeps the 0 it was made with.
    unsigned int linkAt = 4;
    unsigned int offset = m_reader.firstDirectory();
    do {
        unsigned int next = 0, nextAt = 0;
        if (!writeDirectory(offset, 0, next, nextAt)) return false;
        put32(linkAt, offset);
        linkAt = nextAt;
        offset = next;
    } while (offset);
    return true;
}

// The new layout is the number of entries, the entries and the link, then the values, the strips,
// the tiles and at last the sub-directories, each of which repeats this layout one level deeper.
bool TiffWriter::writeDirectory(unsigned int& offset, int depth, unsigned int& next, unsigned int& nextAt) {
    const bool isMain = depth == 0;
    constexpr int kMaxDepth = 2;  // the picture's directory, Exif, interoperability
    DataBuffer entries;
    // The depth is checked before reading, so sub-directories that lead back to themselves end
    // here. A loop in the main chain is stopped by the reader's budget instead.
    if (depth > kMaxDepth || !m_reader.readDirectory(offset, entries, next)) {
        return !isMain && failed("Failed to read EXIF IFD entries.");
    }
    const unsigned int numOld = entries.getSize() / kEntrySize;
    unsigned int numNew = numOld;
    ExtPtrArray packets;
    if (isMain && !choosePackets(entries, next == 0, packets, numNew)) return false;
    // The number of entries is stored in 16 bits. A main directory can become empty when its XMP
    // entries were all it had.
    if ((isMain && numNew == 0) || numNew > 0xFFFF) return failed("A TIFF directory has 1 to 65535 entries.");
    if (!padToEven(isMain ? "TIFF write failure (36)" : "TIFF write failure (36a)")) return false;

    offset = m_out.getSize();
    const char* const noRoom = "TIFF write failure (24)";
    // Room for the whole directory is made before any value is appended, as values go behind it.
    // With 3 entries and a start at 8, the entries stand at 10, 22 and 34, the link at 46, and
    // values begin at 50.
    if (!m_out.appendCharN(0, 2 + numNew * kEntrySize + 4)) return failed(noRoom);
    if (!padToEven(noRoom)) return false;
    put16(offset, numNew);
    unsigned int at = offset + 2;
    Directory directory;
    int numPackets = 0;
    for (unsigned int i = 0; i < numOld; ++i) {
        const Entry entry = m_reader.entryAt(entries, i);
        // XMP in a sub-directory is copied like any other entry. loadTiff doesn't look there
        // either, so counting it here would shift the items against their entries.
        bool isPacket = isMain && entry.tag == kXmp;
        auto* packet = isPacket ? static_cast<_zvXmpItem*>(packets.elementAt(numPackets++)) : nullptr;
        if (isPacket) m_entryLog.next().LogInfo(packet ? "Writing XMP IFD entry." : "Skipping XMP IFD entry.");
        // `at` doesn't move for a dropped entry, so the next one closes the gap. choosePackets has
        // already left it out of the number of entries.
        if (isPacket && !packet) continue;
        bool ok = packet ? writePacket(*packet, entry.type == kUndefined ? kUndefined : kByte, at, false)
                         : writeEntry(entry, entries.getDataAt2(i * kEntrySize), at, directory);
        if (!ok) return false;
        at += kEntrySize;
    }
    // What is left in the list has no old entry, and goes behind the copied ones.
    for (; numPackets < packets.getSize(); at += kEntrySize) {
        if (!writePacket(*static_cast<_zvXmpItem*>(packets.elementAt(numPackets++)), kByte, at, true)) return false;
    }
    // As many entries as were counted have been written, so `at` has reached the four zero bytes
    // kept for the link.
    nextAt = at;
    // Has to wait for all entries, because offsets and byte counts come from different ones, in
    // whichever order they stand.
    return movePieces(directory.strips) && movePieces(directory.tiles) && moveDirectories(directory.pointersAt, depth);
}

// One for each XMP entry, or null where the entry goes; and behind them those that get a new entry.
bool TiffWriter::choosePackets(const DataBuffer& entries, bool isLast, ExtPtrArray& chosen, unsigned int& numEntries) {
    for (unsigned int i = 0; i < entries.getSize() / kEntrySize; ++i) {
        if (m_reader.entryAt(entries, i).tag != kXmp) continue;
        _zvXmpItem* packet = m_packets.nextOld();
        // A new packet may take a freed entry only when no kept old one follows. With two old
        // packets, the first removed and the second kept, the first entry is dropped and a new
        // packet comes at the end; with the second removed instead, the new one takes its entry.
        if (!packet && !m_packets.hasOld()) packet = m_packets.nextNew();
        if (!packet) {
            m_entryLog.next().LogInfo("This IFD will be skipped because the XMP no longer exists.");
            --numEntries;
        }
        // A null is stored as well, since writeDirectory counts through this list in step with the
        // XMP entries.
        if (!chosen.appendPtr(packet)) return false;
    }
    while (_zvXmpItem* packet = isLast ? m_packets.nextNew() : nullptr) {
        ++numEntries;
        if (!chosen.appendPtr(packet)) return false;
    }
    return true;
}

bool TiffWriter::writePacket(_zvXmpItem& packet, unsigned int type, unsigned int at, bool isNew) {
    // Brings the bytes up to date with the XML first, because size and limit depend on them.
    if (!packet.renderToXmpPacket(m_log)) return false;
    if (packet.m_packet.getSize() > kMaxPacket) return failed("XMP is too large for a TIFF file.");
    put16(at, kXmp);
    put16(at + 2, type);
    // The two types used for packets have one byte per value, so the count equals the size.
    put32(at + 4, packet.m_packet.getSize());
    // Taken before the append, when the end of the output is where the packet will begin. It's
    // even, because whatever was added before was padded.
    put32(at + 8, m_out.getSize());
    if (!m_out.append(packet.m_packet)) return failed(isNew ? "TIFF write failure (27)" : "TIFF write failure (32)");
    return padToEven(isNew ? "TIFF write failure (26)" : kNoPadding);
}

bool TiffWriter::writeEntry(const Entry& entry, const unsigned char* raw, unsigned int at, Directory& directory) {
    // The entry is copied whole, and below only the fields that change are patched.
    memcpy(m_out.getDataAt2(at), raw, kEntrySize);
    switch (entry.tag) {
        case kFreeOffsets:
        case kSubIfds:
        case kJpegInterchangeFormat:
        case kJpegQTables:
        case kJpegDcTables:
        case kJpegAcTables:
            // These values lead to further data by offsets that aren't followed here. Copied as
            // they are, they would point to the wrong bytes once everything has moved.
            m_log.LogDataUint32("tag", entry.tag);
            return failed("The TIFF file has data that cannot be moved.");
        case kExifIfd:
        case kGpsIfd:
        case kInteroperabilityIfd:
            // The entry still holds the old offset, and moveDirectories reads it back from there.
            return directory.pointersAt.append(static_cast<int>(at));
        case kStripByteCounts:
        case kTileByteCounts: {
            Pieces& pieces = entry.tag == kStripByteCounts ? directory.strips : directory.tiles;
            // Read for movePieces only. Sizes don't change, so the entry itself is then copied
            // below like any other.
            if (!readTable(entry, raw, pieces.sizes)) return false;
            break;
        }
        case kStripOffsets:
        case kTileOffsets: {
            Pieces& pieces = entry.tag == kStripOffsets ? directory.strips : directory.tiles;
            if (!readTable(entry, raw, pieces.offsets)) return false;
            // A new offset may not fit into 16 bits even where the old one did. Two short offsets
            // stood inside the entry with 4 bytes; as longs they take 8, and get a table outside.
            put16(at + 2, kLong);
            pieces.newOffsetsAt = at + 8;
            if (entry.count == 1) return true;
            pieces.newOffsetsAt = m_out.getSize();
            put32(at + 8, m_out.getSize());
            // Holds zeros until movePieces fills it. Its length is a multiple of 4, so no padding
            // is needed.
            return m_out.appendCharN(0, 4 * static_cast<unsigned int>(pieces.offsets.getSize())) ||
                   failed("TIFF write failure (10)");
        }
        default:
            break;
    }
    if (entry.isInline()) return true;
    put32(at + 8, m_out.getSize());
    // The value goes straight from the source to the end of the output, just where the entry was
    // made to point.
    return m_reader.read(entry.offset, entry.size(), m_out, kValueFailures) && padToEven(kNoPadding);
}

bool TiffWriter::readTable(const Entry& entry, const unsigned char* raw, ExtIntArray& out) {
    if (entry.type != kShort && entry.type != kLong) return failed("The TIFF file has a strange table of strips.");
    DataBuffer table;
    if (entry.isInline()) {
        // Taken from the raw bytes and not from entry.offset, which has already been decoded as
        // one 32-bit number and would put two shorts in an order that depends on the file.
        table.append(raw + 8, static_cast<unsigned int>(entry.size()));
    } else if (!m_reader.read(entry.offset, entry.size(), table, kValueFailures)) {
        return false;
    }
    const unsigned int width = sizeOfType(entry.type);
    out.clear();
    out.setExtendSize(static_cast<int>(table.getSize() / width));
    const bool littleEndian = m_reader.isLittleEndian();
    for (unsigned int i = 0; i < table.getSize(); i += width) {
        const unsigned char* p = table.getDataAt2(i);
        unsigned int value = width == 2 ? zvGetUnaligned16(littleEndian, p) : zvGetUnaligned32(littleEndian, p);
        // Kept as int for the list. movePieces casts back, so offsets from 2 GB on survive.
        if (!out.append(static_cast<int>(value))) return false;
    }
    return true;
}

// A tile that was left out has no size, and keeps its offset 0.
bool TiffWriter::movePieces(const Pieces& pieces) {
    // A directory without strips, or without tiles, has two empty lists here and passes.
    if (pieces.offsets.getSize() != pieces.sizes.getSize()) return failed("TIFF strip counts do not match!");
    for (int i = 0; i < pieces.offsets.getSize(); ++i) {
        auto offset = static_cast<unsigned int>(pieces.offsets.elementAt(i));
        auto size = static_cast<unsigned int>(pieces.sizes.elementAt(i));
        if (!padToEven("TIFF write failure (12)")) return false;
        // The offset is noted before the data is appended. With the output at 100 and strips of 5
        // and 7 bytes, the first goes to 100, a zero byte follows at 105, and the second goes to
        // 106.
        put32(pieces.newOffsetsAt + 4 * static_cast<unsigned int>(i), size ? m_out.getSize() : offset);
        if (size && !m_reader.read(offset, size, m_out, kStripFailures)) return false;
    }
    return true;
}

bool TiffWriter::moveDirectories(const ExtIntArray& pointersAt, int depth) {
    for (int i = 0; i < pointersAt.getSize(); ++i) {
        unsigned int at = static_cast<unsigned int>(pointersAt.elementAt(i)) + 8;
        // Still the old offset, copied with the entry. writeDirectory reads from it and replaces
        // it by the new one.
        unsigned int offset = zvGetUnaligned32(m_reader.isLittleEndian(), m_out.getDataAt2(at));
        // Required by the call but not used: a sub-directory is taken alone, and its new link
        // stays 0.
        unsigned int next = 0, nextAt = 0;
        if (!writeDirectory(offset, depth + 1, next, nextAt)) return failed("Failed to write EXIF IFD.");
        put32(at, offset);
    }
    return true;
}

}  // namespace

// ---- The jobs ----

bool _zvTiff::isTiffSrc(_zvDataSource& source, LogBase& log) {
    // A budget of 16 bytes is ample for the four that are read. The source is left behind them,
    // and a mismatch is logged as an error.
    return TiffReader(source, kHeaderSize, TiffReader::kLoad, log).readByteOrder();
}

bool _zvTiff::loadTiff(_zvDataSource& source, uint64_t size, ExtPtrArray& items, LogBase& log) {
    TiffReader reader(source, size, TiffReader::kLoad, log);
    if (!reader.readHeader()) return false;
    PartLog entryLog(log);
    for (unsigned int offset = reader.firstDirectory(); offset;) {
        DataBuffer entries;
        // `offset` becomes that of the next directory, or 0, which ends the loop.
        if (!reader.readDirectory(offset, entries, offset)) return false;
        for (unsigned int i = 0; i < entries.getSize() / kEntrySize; ++i) {
            const Entry entry = reader.entryAt(entries, i);
            if (entry.tag == kIptc && log.m_verboseLogging) entryLog.next().LogInfo("The TIFF file has IPTC data.");
            if (entry.tag != kXmp) continue;
            // Checked before anything is allocated. The count is taken as bytes, whatever type the
            // entry has.
            if (entry.count > kMaxPacket) return failWith(log, "Invalid XMP byte count");
            auto* item = new (std::nothrow) _zvXmpItem;
            if (!item || !reader.read(entry.offset, entry.count, item->m_packet, kPacketFailures) ||
                !items.appendObject(item)) {
                // Until it's in the list the item belongs to this function. Items appended earlier
                // stay in the list even though the result is false.
                delete item;
                return false;
            }
            // Tells the dealer that the packet has an entry in the file; without it, writing would
            // treat it as new.
            item->m_inImage = true;
        }
    }
    return true;
}

// The source is read until the end while `out` is cleared at the start, so the source must not
// read from `out`. After a failure `out` may hold an unfinished file.
bool _zvTiff::writeTiff(_zvDataSource& source, uint64_t size, DataBuffer& out, const ExtPtrArray& items, LogBase& log) {
    log.LogDataLong("numXmpItems", items.getSize());
    PartLog itemLog(log);
    for (int i = 0; i < items.getSize(); ++i) {
        const auto* item = static_cast<_zvXmpItem*>(items.elementAt(i));
        LogBase& about = itemLog.next();
        about.LogDataUint32("xmpItemSize", item->m_packet.getSize());
        about.LogDataBool("xmpItemRemoved", item->m_removed);
    }
    TiffReader reader(source, size, TiffReader::kRewrite, log);
    // The header has to come first, since the writer asks the reader for byte order and first
    // directory.
    return reader.readHeader() && TiffWriter(reader, out, items, log).write();
}
