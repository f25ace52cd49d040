#include <algorithm>

#include "codec/deflate/InflateState.h"
#include "codec/SourceReader.h"
#include "core/log/LogNull.h"
#include "core/streams/_zvDataSource.h"
#include "core/streams/_zvOutput.h"
#include "crypto/ByteOrder.h"
#include "windows/sfx/SimpleArchive.h"

namespace SimpleArchive {

static std::string textOf(const DataBuffer& bytes) {
    return {reinterpret_cast<const char*>(bytes.getDataSafe4()), bytes.getSize()};
}

// Replaces out by exactly n bytes.
bool Reader::read(unsigned int n, DataBuffer& out) {
    out.clear();
    if (n == 0) return true;
    unsigned char* const room = out.getAppendPtr(n);
    SourceReader reader(m_source, 0, m_params, m_log);
    if (!room || reader.read(room, n) != n || reader.hasFailed()) return false;
    out.addToSize(n);
    return true;
}

bool Reader::readNumber(unsigned int size, uint64_t& number) {
    unsigned char bytes[sizeof number] = {};
    SourceReader reader(m_source, 0, m_params, m_log);
    const bool ok = reader.read(bytes, size) == size && !reader.hasFailed();
    number = loadLe64(bytes);
    return ok;
}

// The bytes as they were given to the writer, until the next call; null after a failure.
const DataBuffer* Reader::unsealed(const DataBuffer& stored) {
    if (!m_isEncrypted) return &stored;
    return m_cipher.decrypt(stored, m_decrypted, m_log) ? &m_decrypted : nullptr;
}

// ---- Before the entries ----

// What the headers of a Windows program say; 0 for anything else.
static uint64_t endOfProgram(const DataBuffer& start) {
    constexpr size_t kNtOffsetAt = 0x3C, kNumSectionsAt = 6, kOptionalSizeAt = 20, kOptionalAt = 24;
    constexpr size_t kSectionHeaderSize = 40, kRawSizeAt = 16, kRawOffsetAt = 20;
    const unsigned char* const bytes = start.getData2();
    if (!start.beginsWith("MZ", 2) || start.getSize() < kNtOffsetAt + sizeof(uint32_t)) return 0;
    const uint64_t ntAt = loadLe32(bytes + kNtOffsetAt);
    if (ntAt + kOptionalAt > start.getSize()) return 0;
    uint64_t at = ntAt + kOptionalAt + loadLe16(bytes + ntAt + kOptionalSizeAt), end = 0;
    for (int left = loadLe16(bytes + ntAt + kNumSectionsAt); left > 0 && at + kSectionHeaderSize <= start.getSize();
         --left, at += kSectionHeaderSize)
        end = std::max(end, uint64_t{loadLe32(bytes + at + kRawSizeAt)} + loadLe32(bytes + at + kRawOffsetAt));
    return end;
}

// Among the program's resources there may be another one like it, with its archive.
bool Reader::skipProgram() {
    constexpr unsigned int kMostHeaders = 4096;
    DataBuffer start;
    unsigned char* const room = start.getAppendPtr(kMostHeaders);
    if (!room) return false;
    start.addToSize(SourceReader(m_source, 0, m_params, m_log).read(room, kMostHeaders));
    LogNull quiet;
    return m_source.fseekAbsolute64(static_cast<long long>(endOfProgram(start)), quiet);
}

bool Reader::findMarker() {
    constexpr unsigned int kBlockSize = 65536;
    unsigned char marker[kMarkerSize];
    getBeginMarker(marker);
    SourceReader reader(m_source, 0, m_params, m_log);
    for (DataBuffer block;; block.slideTailToFront(kMarkerSize - 1)) {
        unsigned char* const room = block.getAppendPtr(kBlockSize);
        const unsigned int got = room ? reader.read(room, kBlockSize) : 0;
        if (got == 0 || reader.hasFailed()) return false;
        block.addToSize(got);
        if (const unsigned char* found = block.findBytes(marker, sizeof marker))
            return m_source.fseekRelative64(found + sizeof marker - (room + got), m_log);
    }
}

bool Reader::readHeader() {
    constexpr unsigned int kSize = 6, kFlagAt = 4, kKeyLengthAt = 5;
    if (!read(kSize, m_stored)) {
        m_log.LogData("ReadHeaderError", "Failed to get 1st 6 bytes.");
        return false;
    }
    m_isEncrypted = m_stored.byteAt(kFlagAt) != 0;
    m_keyLength = std::min(static_cast<Cipher::KeyLength>(m_stored.byteAt(kKeyLengthAt)), Cipher::k256);
    if (m_log.m_verboseLogging) {
        m_log.LogDataLong("aes", m_isEncrypted);
        if (m_isEncrypted) m_log.LogDataLong("keyLength", 128 + 64 * m_keyLength);
    }
    return true;
}

bool Reader::readArgs() {
    constexpr int kMostArgs = 200;
    for (int i = 0; i < kMostArgs; ++i) {
        uint64_t length = 0;
        if (!readNumber(sizeof(uint16_t), length)) return failWith(m_log, "Failed to read arg name len");
        if (length == 0) break;
        if (!read(length, m_stored)) return failWith(m_log, "Failed to read arg name");
        const std::string name = textOf(m_stored);
        if (!readNumber(sizeof(uint16_t), length)) return failWith(m_log, "Failed to read arg value len");
        if (!read(length, m_stored)) return failWith(m_log, "Failed to read arg value");
        const std::string& value = m_args[name] = textOf(m_stored);
        if (m_log.m_verboseLogging) m_log.LogData(name.c_str(), value.c_str());
    }
    return true;
}

bool Reader::open() {
    if (!(skipProgram() && findMarker()) && !(m_source.fseekAbsolute64(0, m_log) && findMarker()))
        return failWith(m_log, "Failed to find marker in exe.");
    return readHeader() && (readArgs() || failWith(m_log, "Failed to read internal exe args."));
}

const char* Reader::arg(const char* name) const {
    const auto found = m_args.find(name);
    return found == m_args.end() ? "" : found->second.c_str();
}

bool Reader::checkPassword(const XString& password) {
    uint64_t length = 0;
    if (!m_isEncrypted || (m_checkBlock.empty() && !(readNumber(1, length) && read(length, m_checkBlock))))
        return false;
    XBurnAfterUsing asGiven, trimmed;
    asGiven.copyFromX(password);
    trimmed.copyFromX(password);
    trimmed.trim2();
    LogNull quiet;
    // The second form is that of other writers.
    for (const char* form : {trimmed.getUtf8(), asGiven.getAnsi()}) {
        if (m_cipher.setKey(form, m_keyLength) && m_cipher.decrypt(m_checkBlock, m_decrypted, quiet) &&
            m_decrypted.equals2(kCheckText, sizeof kCheckText - 1))
            return true;
    }
    return false;
}

// ---- Entries ----

bool Reader::readName(std::string& name) {
    uint64_t length = 0;
    if (!readNumber(sizeof(uint16_t), length)) return failWith(m_log, "Failed to get filename length");
    if (!read(length, m_stored)) return failWith(m_log, "Failed to get filename");
    const DataBuffer* const plain = unsealed(m_stored);
    if (!plain || plain->containsChar(0)) return failWith(m_log, "Failed to get filename");
    name = textOf(*plain);
    return true;
}

bool Reader::readEntry(Entry& entry) {
    entry = Entry();
    uint64_t number = 0;
    if (!readNumber(sizeof kEntryMarker, number)) {
        m_log.LogError("Failed to find file marker");
        return m_source.endOfStream() && failWith(m_log, "End of stream.");
    }
    if (number != kEntryMarker) {
        m_log.LogError("File marker is invalid.");
        m_log.LogHex("marker", number);
        return false;
    }
    if (!readNumber(sizeof entry.type, number)) return failWith(m_log, "Failed to get entry type.");
    entry.type = static_cast<Entry::Type>(number);
    if (entry.type == Entry::kEnd) return true;

    if (!readName(entry.name)) return false;
    if (!readNumber(sizeof(uint64_t), number)) return failWith(m_log, "Failed to get filetime");
    entry.localTime.fromWindowsTicks(number);
    if (!readNumber(sizeof entry.attributes, number)) return failWith(m_log, "Failed to get file attributes");
    entry.attributes = number;
    return true;
}

namespace {

// Passes on what one piece can be, and no more.
class OnePiece : public _zvOutput {
  public:
    explicit OnePiece(_zvOutput& output) : m_output(output) {}
    bool _writeBytes(const char* data, unsigned int n, _zvIoParams& params, LogBase& log) override {
        if (n > m_left) return failWith(log, "Too much data.");
        m_left -= n;
        return m_output.writeBytes(data, n, params, log);
    }

  private:
    _zvOutput& m_output;
    unsigned int m_left = kLargestPiece;
};

bool inflatePiece(const DataBuffer& deflated, _zvOutput& output, _zvIoParams& params, LogBase& log) {
    InflateState decoder(InflateDecoder::kRaw);
    OnePiece piece(output);
    unsigned int left = 0;
    return decoder.inflateBlock(deflated.getData2(), deflated.getSize(), left, piece, params, log) &&
           (decoder.isFinished() || failWith(log, "The compressed data are cut off."));
}

}  // namespace

bool Reader::readData(_zvOutput& output) {
    for (;;) {
        uint64_t header = 0;
        if (!readNumber(sizeof kStoredChunk, header)) return failWith(m_log, "Failed to read compressed size.");
        if (header == 0) return true;
        const uint64_t length = header & ~kStoredChunk;
        if (length > kLargestChunk) return failWith(m_log, "Too much data.");
        if (!read(length, m_stored)) return failWith(m_log, "Failed to read compressed data.");
        const DataBuffer* const chunk = unsealed(m_stored);
        if (!chunk) return failWith(m_log, "Failed to decrypt data.");
        const bool isWritten = header & kStoredChunk ? output.writeDb(*chunk, m_params, m_log)
                                                     : inflatePiece(*chunk, output, m_params, m_log);
        if (!isWritten) return false;
    }
}

}  // namespace SimpleArchive
