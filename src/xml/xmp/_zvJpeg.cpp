/*
 * Walks through a JPEG segment by segment to collect its XMP packets, to write it with changed
 * ones, to strip its metadata or to read its dimensions. A SegmentReader delivers one marker with
 * its segment at a time, and App1 judges from name and content what an APP1 segment is. The
 * writers copy the segments they keep as they stand; from the start of the picture data, or from a
 * segment that is cut off, they copy the rest in blocks. New packets go in just before the
 * picture, where the list of further pictures is corrected too.
 */
#include "xml/xmp/_zvJpeg.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <new>

#include "core/containers/ExtPtrArray.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/BufferedSource.h"
#include "core/strings/chars/CStrings.h"
#include "xml/text/XmlSlice.h"
#include "xml/xmp/_zvXmpItem.h"
#include "xml/xmp/PartLog.h"

namespace {

// These names stand at the start of an APP1 segment. The zero byte that ends them in the file
// isn't part of the comparison: App1 cuts it off and appendPacket writes it.
const char kXmpId[] = "http://ns.adobe.com/xap/1.0/";
const char kExtensionId[] = "http://ns.adobe.com/xmp/extension/";

enum Marker { kStartOfImage = 0xD8, kEndOfImage = 0xD9, kStartOfScan = 0xDA, kApp1 = 0xE1, kApp2 = 0xE2 };

// ---- Reading from marker to marker ----

class SegmentReader {
  public:
    // The purpose changes only what is logged, not how the file is read.
    enum Purpose { kLook, kCopy };

    SegmentReader(_zvDataSource& source, Purpose purpose, LogBase& log)
        : m_log(log), m_segmentLog(log), m_isCopying(purpose == kCopy) {
        m_source.put_DataSource(&source);
        m_source.put_BufSize(kBlock);
    }

    // Reads the next marker and its segment. False, and the reason in the log, when the file ends before.
    bool next();

    int marker() const { return m_marker; }
    // Compressed data without segment lengths follows the start of a scan, so reading by segments
    // has to stop there. The end marker counts as well, which gives new packets a place in a file
    // without a scan.
    bool isPictureNext() const { return m_marker == kStartOfScan || m_marker == kEndOfImage; }
    bool isCutOff() const { return m_isCutOff; }
    // The segment without its marker and length bytes, and empty for markers that are read without
    // one. It points into m_raw, so it is good only until the next call of next().
    XmlSlice body() const {
        const char* begin = reinterpret_cast<const char*>(m_raw.getData2());
        return {begin + m_bodyAt, begin + m_raw.getSize()};
    }
    // As it stands in the file, with the bytes that fill up before the marker.
    const DataBuffer& raw() const { return m_raw; }
    uint64_t place() const { return m_place; }  // in the file
    LogBase& nextSegmentLog() { return m_segmentLog.next(); }
    bool copyRestTo(DataBuffer& out) {
        while (read(kBlock, out)) {
        }
        // Reading stops in the same way at the end of the file and at an error; only the source
        // can tell the two apart.
        return !m_source.hasFailed();
    }

  private:
    static constexpr unsigned int kBlock = 65536;

    int nextByte() { return m_source.getChar(m_log, m_params); }
    unsigned int read(unsigned int n, DataBuffer& out);
    void explainCutOff(unsigned int size, unsigned int numReceived);
    bool failed(const char* message) {
        m_log.LogError(message);
        m_log.LogData("cause", m_hasStarted ? "The JPEG file is cut off." : "This isn't a JPEG file.");
        return false;
    }

    LogBase& m_log;
    PartLog m_segmentLog;
    bool m_isCopying;
    _zvIoParams m_params;
    BufferedSource m_source;
    int m_marker = 0;
    bool m_hasStarted = false;  // a whole marker was there
    DataBuffer m_raw;
    uint64_t m_place = 0;
    unsigned int m_bodyAt = 0;
    bool m_isCutOff = false;
};

// Reads one step. For the bytes FF D8 FF E1 00 08 and six more, the first call gives marker D8
// with two raw bytes. The second gives E1 at place 2, with ten raw bytes of which the last six are
// the body.
bool SegmentReader::next() {
    // The length of the segment before has to be added while m_raw still holds it.
    m_place += m_raw.getSize();
    m_raw.clear();
    m_isCutOff = false;
    int byte = nextByte();
    if (byte < 0) return failed(m_isCopying ? "JPEG parse error 1b" : "JPEG parse error 1");
    unsigned int numSkipped = 0;
    // Stray bytes before a marker don't get into m_raw, so a copy leaves them out. They are
    // counted all the same, to keep m_place true to the file.
    for (; byte != 0xFF; ++numSkipped) {
        byte = nextByte();
        if (byte < 0) return failed("JPEG parse error 1c");
    }
    m_place += numSkipped;
    if (numSkipped) nextSegmentLog().LogDataUint32("skipCount", numSkipped);
    // A marker may have any number of FF bytes before it. The first one has been read above and is
    // added while m_raw is empty; each further byte is added after it is read. FF FF E1 thus
    // leaves three bytes in m_raw and E1 as the marker.
    for (m_marker = 0xFF; m_marker == 0xFF; m_raw.appendChar(static_cast<unsigned char>(m_marker))) {
        if (m_raw.empty()) m_raw.appendChar(0xFF);
        m_marker = nextByte();
        if (m_marker < 0) return failed(m_isCopying ? "JPEG parse error 3b" : "JPEG parse error 3");
    }
    m_hasStarted = true;
    m_bodyAt = m_raw.getSize();
    // No length is read for these. The start and the end of an image have none, and the header of
    // a scan is left for copyRestTo.
    if (m_marker == kStartOfImage || isPictureNext()) return true;

    if (read(2, m_raw) < 2) return failed("JPEG parse error 4");
    // The length has its high byte first and counts its own two bytes: 01 10 is 272, so 270 bytes
    // follow.
    unsigned int size = m_raw.byteAt(m_bodyAt) * 256u + m_raw.byteAt(m_bodyAt + 1);
    m_bodyAt += 2;
    // Subtracting 2 from a smaller unsigned size would wrap around to a huge number. The segment
    // is treated as empty, and reading goes on behind its length.
    if (size < 2) {
        if (!m_isCopying) nextSegmentLog().LogError("Segment size is too small.");
        return true;
    }
    unsigned int numReceived = read(size - 2, m_raw);
    // A segment that is cut off is still a result, not a failure: the caller gets the bytes that
    // are there and decides what to do with them.
    m_isCutOff = numReceived < size - 2;
    if (m_isCutOff) explainCutOff(size - 2, numReceived);
    return true;
}

void SegmentReader::explainCutOff(unsigned int size, unsigned int numReceived) {
    m_log.LogDataUint32("segDataSize", size);
    m_log.LogDataUint32("numReceived", numReceived);
    m_log.LogData("warning", "The JPEG file is cut off.");
    if (m_isCopying) {
        m_log.LogError("JPEG parse error 5b");
    } else if (m_marker == kApp1) {
        m_log.LogInfo("Skipping unterminated APP1 segment...");
    }
}

// Appends n bytes, or what there is.
unsigned int SegmentReader::read(unsigned int n, DataBuffer& out) {
    // The source may give fewer bytes than asked for, so it is asked again until n are there, it
    // has no more, or the buffer can't grow.
    unsigned int total = 0;
    while (total < n) {
        unsigned int got = 0;
        bool isEnd = false;
        char* to = reinterpret_cast<char*>(out.getAppendPtr(n - total));
        if (!to || !m_source.readSource2(to, n - total, got, isEnd, m_params, m_log) || got == 0) break;
        out.addToSize(got);
        total += got;
    }
    return total;
}

// ---- What an APP1 segment holds: a name that ends in a zero byte, and data ----

class App1 {
  public:
    App1(const XmlSlice& body, LogBase& log) {
        // The last byte isn't searched, so at least one byte of data follows any zero that is
        // found. Hence empty data always means that the segment lacks this form. The test for an
        // empty body keeps size() - 1 from wrapping around.
        const void* zero = body.empty() ? nullptr : memchr(body.begin, 0, body.size() - 1);
        if (!zero) {
            log.LogError("Did not find null-terminated namespace.");
            return;
        }
        auto* end = static_cast<const char*>(zero);
        id = {body.begin, end};
        data = {end + 1, body.end};
        if (log.m_verboseLogging) logText("namespace", id, log);
    }

    bool hasForm() const { return !data.empty(); }
    bool isExif() const { return id.equals("Exif"); }
    // A piece of what found no room in the packet, which has its digest.
    bool isExtension() const { return id.equals(kExtensionId); }
    // The text decides and not the name, so a packet under an unusual name counts, and so does a
    // piece of an extension that has the packet's text in it.
    bool isPacket() const { return !isExif() && hasPacketText(); }
    // Wider than isPacket, for stripping: it also takes Exif, and the pieces of an extension that
    // show no packet text.
    bool isMetaData() const { return isExif() || isExtension() || id.equals(kXmpId) || hasPacketText(); }
    void explain(LogBase& log) const;  // why it is no packet

    XmlSlice id;
    XmlSlice data;  // empty when the segment has no such form

  private:
    static void logText(const char* name, const XmlSlice& text, LogBase& log) {
        constexpr size_t kShown = 100;
        log.LogDataQP2(name, text.begin, static_cast<unsigned int>(std::min(text.size(), kShown)));
    }
    bool hasPacketText() const {
        // The xpacket wrapper is optional, so an x:xmpmeta anywhere in the data is enough as well.
        const char kBegin[] = "<?xpacket ";
        return (data.size() >= strlen(kBegin) && memcmp(data.begin, kBegin, strlen(kBegin)) == 0) ||
               data.contains("x:xmpmeta");
    }
};

void App1::explain(LogBase& log) const {
    if (isExif()) {
        log.LogInfo("This segment contains Exif data, not XMP...");
    } else if (hasForm()) {
        log.LogInfo(id.equals(kXmpId) ? "XMP does not begin with xpacket." : "This may not be an XMP packet...");
        logText("startOfXmp", data, log);
    }
}

bool appendPacket(const XmlSlice& id, _zvXmpItem& item, DataBuffer& out, const char* messageIfTooLarge, LogBase& log) {
    if (!item.renderToXmpPacket(log)) return false;
    // The length counts itself, the name, the zero byte and the packet, but not the marker. With
    // the 28 characters of kXmpId that is 31 bytes besides the packet, which leaves 65504 for it.
    // Rendering has to come first, as it fills m_packet.
    uint64_t size = 2 + id.size() + 1 + uint64_t{item.m_packet.getSize()};
    if (size > 0xFFFF) return failWith(log, messageIfTooLarge);
    return out.appendChar2(0xFF, kApp1) && out.appendUint16_be(static_cast<unsigned int>(size)) &&
           out.append(id.begin, static_cast<unsigned int>(id.size())) && out.appendChar(0) && out.append(item.m_packet);
}

// Writes a packet in the place of the one that it was. That of an extension can't be another.
bool replacePacket(const App1& old, _zvXmpItem& item, DataBuffer& out, LogBase& log) {
    // The segment keeps its old name. An extension is compared only after it has been appended;
    // that does no harm, because a false here ends the whole write.
    return appendPacket(old.id, item, out, "New XMP segment is too large.  JPG segments are 64K maximum.", log) &&
           (!old.isExtension() || item.m_packet.equals2(old.data.begin, static_cast<unsigned int>(old.data.size())) ||
            failWith(log, "Extended XMP can't be changed."));
}

// ---- Further pictures in the file, behind the first, as phones write them ----

// Their list, which counts their places from itself, is kept true when the first one's header grows or shrinks.
class PictureList {
  public:
    // For each segment that is about to be written.
    void note(const SegmentReader& reader, const DataBuffer& out) {
        constexpr char kId[] = "MPF";
        const XmlSlice body = reader.body();
        // Only the first list counts. sizeof includes the zero byte of the literal, so four bytes
        // are compared.
        if (m_size > 0 || reader.marker() != kApp2 || body.size() < sizeof kId ||
            memcmp(body.begin, kId, sizeof kId) != 0)
            return;
        m_size = static_cast<unsigned int>(body.size() - sizeof kId);
        // The place that the list will have once this segment is appended, as it lies at the
        // segment's end. With 500 bytes in `out` and a segment of 100 that ends in a list of 92,
        // it is 508. An offset stays right when `out` moves its memory.
        m_at = out.getSize() + reader.raw().getSize() - m_size;
        m_shift = shiftOf(reader, out);
    }
    void correct(const SegmentReader& picture, DataBuffer& out) const;

  private:
    // Its last 32 bits are all that counts.
    static unsigned int shiftOf(const SegmentReader& reader, const DataBuffer& out) {
        // How far `out` is ahead of the file. If it is 100 bytes shorter, the difference wraps
        // around, and adding it to a 32-bit number takes away 100.
        return static_cast<unsigned int>(out.getSize() - reader.place());
    }

    unsigned int m_at = 0;
    unsigned int m_size = 0;
    unsigned int m_shift = 0;
};

// Follows the list's TIFF-like layout: a header with the byte order, the place of a directory at
// byte 4, and fields of 12 bytes behind a two-byte count. Places count from the start of the list.
// The numbers come from the file, so they are added in 64 bits and tested against m_size before
// use.
void PictureList::correct(const SegmentReader& picture, DataBuffer& out) const {
    constexpr unsigned int kPictures = 0xB002, kFieldSize = 12, kPictureSize = 16;
    // Covers the case of no list at all, as well as one too short for its header.
    if (m_size < 8) return;
    unsigned char* const list = out.getDataAt2(m_at);
    const bool isLittleEndian = *list == 'I';
    const auto number = [&](uint64_t at) { return at + 4 <= m_size ? zvGetUnaligned32(isLittleEndian, list + at) : 0; };
    const auto add = [&](uint64_t at, unsigned int n) {
        zvWriteLittleEndian32(isLittleEndian, number(at) + n, list + at);
    };
    const unsigned int shift = shiftOf(picture, out);
    uint64_t field = uint64_t{number(4)} + 2;
    while (field + kFieldSize <= m_size && zvGetUnaligned16(isLittleEndian, list + field) != kPictures)
        field += kFieldSize;
    const uint64_t begin = number(field + 8), end = begin + number(field + 4);
    if (field + kFieldSize > m_size || end > m_size) return;
    // An entry with place 0 is the first picture, whose size changes by the whole shift. The
    // places of the others count from the list, which has itself moved by m_shift. If 30 bytes
    // were gained before the list and 100 in all, the size grows by 100 and the places by 70.
    for (uint64_t at = begin; at + kPictureSize <= end; at += kPictureSize) {
        number(at + 8) == 0 ? add(at + 4, shift) : add(at + 8, shift - m_shift);  // the first one's size, else a place
    }
}

}  // namespace

// ---- The four jobs ----

bool _zvJpeg::loadJpeg(_zvDataSource& source, ExtPtrArray& items, LogBase& log) {
    // True with no items is a JPEG without XMP. False means that the file ended before the
    // picture, or that an item couldn't be stored. A segment that is cut off ends the search
    // without failure.
    SegmentReader reader(source, SegmentReader::kLook, log);
    while (reader.next()) {
        if (reader.isPictureNext() || reader.isCutOff()) return true;
        if (reader.marker() == kStartOfImage) reader.nextSegmentLog().LogInfo("M_SOI.");
        if (reader.marker() != kApp1) continue;
        LogBase& segmentLog = reader.nextSegmentLog();
        segmentLog.LogInfo("Checking APP1 segment for XMP...");
        const App1 segment(reader.body(), segmentLog);
        if (!segment.isPacket()) {
            segment.explain(segmentLog);
            continue;
        }
        const auto size = static_cast<unsigned int>(segment.data.size());
        auto* item = new (std::nothrow) _zvXmpItem;
        // The segment's data lies in the reader's buffer, which the next step clears, so the item
        // needs a copy.
        if (!item || !item->m_packet.ensureBuffer(size) || !item->m_packet.append(segment.data.begin, size) ||
            !items.appendObject(item)) {
            delete item;
            return false;
        }
        item->m_inImage = true;
    }
    return false;
}

// An incomplete segment is the last one: then `out` has what there is of it.
bool _zvJpeg::writeJpeg(_zvDataSource& source, DataBuffer& out, const ExtPtrArray& items, LogBase& log) {
    out.clear();
    SegmentReader reader(source, SegmentReader::kCopy, log);
    XmpDealer packets(items);
    PictureList pictures;
    bool dropsExtension = false;
    while (reader.next()) {
        if (reader.isCutOff() && packets.numNew() > 0) {
            log.LogData("cause", "The JPEG file is cut off, so there is no place for new XMP.");
            return false;
        }
        if (reader.isPictureNext()) {
            log.LogDataLong("numXmpsRemainingToWrite", packets.numNew());
            while (_zvXmpItem* item = packets.nextNew()) {
                if (!appendPacket(kXmpId, *item, out, "XMP is too large for a JPG segment.", log)) return false;
            }
            // Has to follow the new packets, because the shift is measured from the size that
            // `out` has now.
            pictures.correct(reader, out);
        }
        if (reader.marker() == kApp1 && !reader.isCutOff()) {
            LogBase& segmentLog = reader.nextSegmentLog();
            const App1 segment(reader.body(), segmentLog);
            // The same test as in loadJpeg, so the packets met here come in the order in which the
            // items were collected.
            if (segment.isPacket()) {
                _zvXmpItem* const item = packets.nextOld();
                if (item && !replacePacket(segment, *item, out, log)) return false;
                // No item means that the packet is to go, and nothing is written for it. Further
                // pieces of an extension may show no packet text and so fail isPacket; the flag
                // makes those behind a dropped piece go as well.
                dropsExtension |= !item && segment.isExtension();
                continue;
            }
            if (dropsExtension && segment.isExtension()) continue;
            if (segment.hasForm() && segmentLog.m_verboseLogging) segmentLog.LogInfo("Not an XMP packet.");
        }
        // Comes before the append, since note works out the list's place from the size of `out`
        // without this segment.
        pictures.note(reader, out);
        if (!out.append(reader.raw())) return false;
        if (reader.isPictureNext() || reader.isCutOff()) return reader.copyRestTo(out);
    }
    return false;
}

// Drops whole APP1 segments that hold metadata and keeps all others as they are. A segment that is
// cut off is copied with the rest, since its content can't be judged.
bool _zvJpeg::writeJpegWithoutMetaData(_zvDataSource& source, DataBuffer& out, LogBase& log) {
    out.clear();
    SegmentReader reader(source, SegmentReader::kCopy, log);
    while (reader.next()) {
        bool isWholeApp1 = reader.marker() == kApp1 && !reader.isCutOff();
        if (isWholeApp1 && App1(reader.body(), reader.nextSegmentLog()).isMetaData()) continue;
        if (!out.append(reader.raw())) return false;
        if (reader.isPictureNext() || reader.isCutOff()) return reader.copyRestTo(out);
    }
    return false;
}

// Frame headers have the codes C0 to CF, but for those of three tables among them.
static bool isFrameHeader(int marker) {
    return marker >= 0xC0 && marker <= 0xCF && marker != 0xC4 && marker != 0xC8 && marker != 0xCC;
}

// True with four zeros means that the picture began, or a segment was cut off, before a frame
// header came.
bool _zvJpeg::getJpegInfo(_zvDataSource& source, unsigned int& width, unsigned int& height,
                          unsigned int& bitsPerComponent, unsigned int& numComponents, LogBase& log) {
    constexpr size_t kHeaderSize = 6;
    width = height = bitsPerComponent = numComponents = 0;
    SegmentReader reader(source, SegmentReader::kLook, log);
    while (reader.next()) {
        if (isFrameHeader(reader.marker())) {
            if (reader.body().size() < kHeaderSize) return failWith(log, "Unable to get JPEG info");
            auto* header = reinterpret_cast<const unsigned char*>(reader.body().begin);
            // Height stands before width, each with its high byte first. The bytes 08 04 38 07 80
            // 03 give 8 bits, height 4 * 256 + 56 = 1080, width 7 * 256 + 128 = 1920 and 3
            // components.
            bitsPerComponent = header[0];
            height = header[1] * 256u + header[2];
            width = header[3] * 256u + header[4];
            numComponents = header[5];
            return true;
        }
        // Tested after the frame header, so that one that is cut off still serves if its first six
        // bytes are there.
        if (reader.isPictureNext() || reader.isCutOff()) return true;
    }
    return false;
}
