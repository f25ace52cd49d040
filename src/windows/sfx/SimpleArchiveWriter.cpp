#include <algorithm>

#include "codec/deflate/ZelvaneDeflate.h"
#include "core/log/LogBase.h"
#include "core/streams/_zvOutput.h"
#include "windows/sfx/SimpleArchive.h"

namespace SimpleArchive {

bool Writer::setEncryption(int keyLengthBits, const char* password) {
    XBurnAfterUsing trimmed;
    trimmed.setFromUtf8(password);
    trimmed.trim2();
    m_isEncrypted = true;
    m_keyLength = keyLengthBits <= 128 ? Cipher::k128 : Cipher::k192;
    if (keyLengthBits >= 256) m_keyLength = Cipher::k256;
    return !trimmed.isEmpty() && m_cipher.setKey(trimmed.getUtf8(), m_keyLength);
}

bool Writer::write(const DataBuffer& bytes) {
    _zvIoParams params;
    return !bytes.isIncomplete() && m_output.writeDb(bytes, params, m_log);
}

bool Writer::appendSized(const DataBuffer& bytes, DataBuffer& out) {
    if (bytes.getSize() > UINT16_MAX) return failWith(m_log, "A name or the configuration has more than 65535 bytes.");
    return out.appendUint16_le(bytes.getSize()) && out.append(bytes);
}

// The bytes as they are stored, until the next call; null after a failure.
const DataBuffer* Writer::sealed(const DataBuffer& plain) {
    if (!m_isEncrypted) return &plain;
    return m_cipher.encrypt(plain, m_encrypted, m_log) ? &m_encrypted : nullptr;
}

// ---- Before the entries ----

bool Writer::writeHeader() {
    unsigned char marker[kMarkerSize];
    getBeginMarker(marker);
    DataBuffer header;
    header.append(marker, sizeof marker);
    header.appendUint32_le(kVersion);
    header.appendChar2(m_isEncrypted, m_keyLength);
    return write(header);
}

bool Writer::writeArg(const char* name, const char* value) {
    DataBuffer argument;
    for (const char* text : {name, value}) {
        DataBuffer bytes;
        if (!bytes.appendStr(text) || !appendSized(bytes, argument)) return false;
    }
    return write(argument);
}

bool Writer::writeArgsEnd() {
    DataBuffer end, text;
    end.appendUint16_le(0);
    if (!m_isEncrypted) return write(end);
    const DataBuffer* const block = text.appendStr(kCheckText) ? sealed(text) : nullptr;
    return block && end.appendChar(block->getSize()) && end.append(*block) && write(end);
}

// ---- Entries ----

bool Writer::writeEntryHeader(Entry::Type type, const Entry& entry) {
    if (entry.name.empty()) return failWith(m_log, "Zip entry has null filename.");
    DataBuffer header, name;
    header.appendUint32_le(kEntryMarker);
    header.appendChar(type);
    const DataBuffer* const stored = name.appendStr(entry.name.c_str()) ? sealed(name) : nullptr;
    if (!stored || !appendSized(*stored, header)) return false;
    header.appendUint32_le(entry.localTime.getLowDateTime());
    header.appendUint32_le(entry.localTime.getHighDateTime());
    header.appendUint32_le(entry.attributes);
    return write(header);
}

bool Writer::isCompressible(const char* name) {
    const XString text(name);
    for (const char* extension : {".zip", ".gz", ".gif", ".jpg"})
        if (text.endsWithUtf8(extension, true)) return false;
    return true;
}

// A piece that shrinks by no more than a tenth is stored, and so is the rest of its file.
bool Writer::writeChunk(const DataBuffer& piece, bool& isCompressible) {
    constexpr int kLevel = 6;
    if (isCompressible) {
        m_deflated.clear();
        if (!ZelvaneDeflate::deflateDb(false, piece, m_deflated, kLevel, nullptr, m_log)) return false;
        isCompressible = 10 * m_deflated.getSize() < 9 * piece.getSize();
    }
    const DataBuffer* const stored = sealed(isCompressible ? m_deflated : piece);
    return stored &&
           m_output.writeLittleEndianUInt32PM(stored->getSize() | (isCompressible ? 0 : kStoredChunk), nullptr,
                                              m_log) &&
           write(*stored);
}

// Cuts what it is given into pieces. The first ones are small, so that little is lost on a file that doesn't shrink.
class Writer::Chunker : public _zvOutput {
  public:
    Chunker(Writer& writer, bool isCompressible) : m_writer(writer), m_isCompressible(isCompressible) {
        m_consumeProgress = true;
        m_writer.m_piece.clear();
    }

    bool _writeBytes(const char* data, unsigned int n, _zvIoParams&, LogBase&) override {
        constexpr unsigned int kSmallPiece = 90000, kNumSmallPieces = 4;
        DataBuffer& piece = m_writer.m_piece;
        while (n > 0) {
            const unsigned int full = m_isCompressible && m_numPieces < kNumSmallPieces ? kSmallPiece : kLargestPiece;
            const unsigned int taken = std::min(n, full - piece.getSize());
            if (!piece.append(data, taken) || (piece.getSize() == full && !flush())) return false;
            data += taken;
            n -= taken;
        }
        return true;
    }

    bool flush() {
        ++m_numPieces;
        const bool ok = m_writer.m_piece.empty() || m_writer.writeChunk(m_writer.m_piece, m_isCompressible);
        m_writer.m_piece.clear();
        return ok;
    }

  private:
    Writer& m_writer;
    bool m_isCompressible;
    uint64_t m_numPieces = 0;
};

bool Writer::appendFile(const Entry& entry, bool isCompressible, const Content& content) {
    Chunker chunker(*this, isCompressible);
    return writeEntryHeader(Entry::kFile, entry) && content(chunker) && !chunker.m_failed && chunker.flush() &&
           m_output.writeLittleEndianUInt32PM(0, nullptr, m_log);
}

bool Writer::writeEndMarker() {
    DataBuffer end;
    end.appendUint32_le(kEntryMarker);
    end.appendChar(Entry::kEnd);
    return write(end);
}

}  // namespace SimpleArchive
