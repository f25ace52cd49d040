#include "archive/zip/entries/ZipEntryReader.h"

#include <algorithm>

#include "archive/zip/crypt/ZipCiphers.h"
#include "archive/zip/ZipSettings.h"
#include "codec/deflate/InflateState.h"
#include "codec/ppmd/PpmdI1Platform.h"
#include "codec/ZelvaneBzip2.h"
#include "codec/zip/Implode.h"
#include "codec/zip/Lzma.h"
#include "codec/zip/Unshrink.h"
#include "core/log/LogBase.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/MemDataObjSource.h"
#include "core/streams/OutputDataBuffer.h"
#include "core/streams/OutputNull.h"
#include "crypto/ConstantTime.h"

using namespace Zip;

namespace {

// Passes on as many bytes as the record allows, and sums them up.
class ZipCheckedOutput : public _zvOutput {
  public:
    ZipCheckedOutput(_zvOutput& target, uint64_t size) : m_target(target), m_missing(size) {}

    bool _writeBytes(const char* data, unsigned int n, _zvIoParams& params, LogBase& log) override {
        if (n > m_missing) return failWith(log, "The entry is larger than its record says.");
        m_missing -= n;
        m_crc.moreData(data, n);
        return m_target.writeBytes(data, n, params, log);
    }
    unsigned char* _roomInPlace(unsigned int least, unsigned int wanted, unsigned int& room, LogBase& log) override {
        return m_target.roomInPlace(least, wanted, room, log);
    }
    bool isComplete() const { return m_missing == 0; }
    uint32_t crc() const { return m_crc.endStream(); }

  private:
    _zvOutput& m_target;
    uint64_t m_missing;
    ZipCRC m_crc;
};

// Stored bytes, decrypted with a cipher of the caller's.
struct DecryptedSource : MemDataObjSource {
    DecryptedSource(MemoryData& bytes, uint64_t offset, uint64_t size, DataTransform& cipher) {
        setSource64(bytes, offset, size);
        setDecoder(&cipher);
    }
    ~DecryptedSource() override { dropDecoder(); }
};

bool unsupported(int method, LogBase& log) {
    log.LogError("Unsupported compression method.");
    log.LogDataLong("_cMethod", method);
    if (method == 10) log.LogInfo("10 - PKWARE Data Compression Library Imploding (old IBM TERSE)");
    if (method == 18) log.LogInfo("18 - File is compressed using IBM TERSE (new)");
    if (method == 19) log.LogInfo("19 - IBM LZ77 z Architecture (PFS)");
    if (method == 96) log.LogInfo("96 - JPG Compression");
    if (method == 97) log.LogInfo("97 - WavPack compressed data");
    return false;
}

}  // namespace

bool ZipEntryReader::locate() {
    ZipArchive::LocalHeader local;
    if (!m_archive.loadLocalFileHeader(m_info, local, m_log)) return false;
    m_offset = local.dataOffset;
    const bool isUnknown =
        (m_info.record.flags & kStrongEncryption) || (m_info.record.method == kAesMethod && !m_info.isAes());
    return !isUnknown || failWith(m_log, "The entry is encrypted in a way that is not supported.");
}

bool ZipEntryReader::read(const ZipSettings& settings, _zvOutput& output, _zvIoParams& params) {
    if (!locate()) return false;
    if (m_info.record.compressedSize == 0)
        return m_info.record.size == 0 || failWith(m_log, "The entry's data are missing.");
    if (!m_info.isAes() && !m_info.isTraditional()) {
        MemDataObjSource source;
        source.setSource64(m_archive.bytes(), m_offset, m_info.record.compressedSize);
        return decodeChecked(source, output, params);
    }
    const std::vector<DataBuffer> passwords = settings.getPasswordsForReading(m_info.isAes());
    for (auto password = passwords.begin(); password != passwords.end(); ++password) {
        // Where two forms of the password pass the check bytes, a trial decides.
        const auto passes = [&](const DataBuffer& form) { return decrypt(form, nullptr, params) == kDone; };
        OutputNull trial;
        if (std::any_of(password + 1, passwords.end(), passes) && decrypt(*password, &trial, params) != kDone) continue;
        const Result result = decrypt(*password, &output, params);
        if (result == kWrongPassword) continue;
        // One wrong password in 256 passes the old way's check.
        if (result == kFailed && !m_info.isAes() && !output.m_failed)
            m_log.LogError("The entry is damaged, or the password is wrong.");
        return result == kDone;
    }
    if (settings.decryptPassword.isEmpty())
        return failWith(m_log, "The entry is encrypted, and no password for decryption is set.");
    return failWith(m_log, m_info.isAes() ? "Invalid password for WinZip AES decryption"
                                          : "Password for password-protected entry is invalid.");
}

bool ZipEntryReader::verifyPassword(const ZipSettings& settings) {
    _zvIoParams params;
    const std::vector<DataBuffer> passwords = settings.getPasswordsForReading(m_info.isAes());
    const auto fits = [&](const DataBuffer& form) { return decrypt(form, nullptr, params) == kDone; };
    return locate() && (std::any_of(passwords.begin(), passwords.end(), fits) ||
                        failWith(m_log, "DecryptPassword doesn't fit the first encrypted entry."));
}

// ---- Decrypting ----

ZipEntryReader::Result ZipEntryReader::decrypt(const DataBuffer& password, _zvOutput* output, _zvIoParams& params) {
    return m_info.isAes() ? decryptAes(password, output, params) : decryptTraditional(password, output, params);
}

ZipEntryReader::Result ZipEntryReader::decryptTraditional(const DataBuffer& password, _zvOutput* output,
                                                          _zvIoParams& params) {
    const ZVZ_DirectoryEntry2& record = m_info.record;
    ZipTraditionalCipher cipher(password);
    DataBuffer header;
    if (record.compressedSize < cipher.kHeaderSize || !m_archive.read(m_offset, cipher.kHeaderSize, header, m_log)) {
        m_log.LogError("Compressed data size too small for password-protected.");
        return kFailed;
    }
    if (!cipher.checkPassword(header.getData2(), record.flags & kHasDescriptor ? record.time >> 8 : record.crc >> 24,
                              m_log))
        return kWrongPassword;
    DecryptedSource source(m_archive.bytes(), m_offset + cipher.kHeaderSize, record.compressedSize - cipher.kHeaderSize,
                           cipher);
    return !output || decodeChecked(source, *output, params) ? kDone : kFailed;
}

ZipEntryReader::Result ZipEntryReader::decryptAes(const DataBuffer& password, _zvOutput* output, _zvIoParams& params) {
    ZipAesCipher cipher(m_info.keyBits);
    DataBuffer header, stored;
    const uint64_t overhead = cipher.headerSize() + cipher.kCodeSize;
    if (m_info.record.compressedSize < overhead || !m_archive.read(m_offset, cipher.headerSize(), header, m_log)) {
        m_log.LogError("Compressed data size too small for WZ AES.");
        return kFailed;
    }
    if (!cipher.checkPassword(password, header.getData2(), m_log)) return kWrongPassword;
    if (!output) return kDone;
    const uint64_t start = m_offset + cipher.headerSize(), size = m_info.record.compressedSize - overhead;
    DecryptedSource source(m_archive.bytes(), start, size, cipher);
    if (!decodeChecked(source, *output, params)) return kFailed;

    // The code covers what the decoder had no use for, too.
    DecryptedSource rest(m_archive.bytes(), start + cipher.numDecoded(), size - std::min(size, cipher.numDecoded()),
                         cipher);
    OutputNull nowhere;
    long long copied;
    if (!rest.copyToOutput(nowhere, copied, params, 0, m_log) ||
        !m_archive.read(start + size, cipher.kCodeSize, stored, m_log)) {
        m_log.LogError("Failed to read WZ AES MAC.");
        return kFailed;
    }
    unsigned char code[ZipAesCipher::kCodeSize];
    cipher.finish(code);
    if (equalInConstantTime(code, stored.getData2(), sizeof code)) return kDone;
    failWith(m_log, "WZ AES authentication code mismatch.",
             "The entry is damaged, or the password is wrong: the WZ AES authentication code differs.");
    return kFailed;
}

// ---- Decompressing ----

bool ZipEntryReader::decodeChecked(_zvDataSource& source, _zvOutput& output, _zvIoParams& params) {
    ZipCheckedOutput checked(output, m_info.record.size);
    if ((!source.endOfStream() && !decode(source, checked, params)) || checked.m_failed) return false;
    if (!checked.isComplete()) return failWith(m_log, "The entry is smaller than its record says.");
    return !m_info.hasCrc || checked.crc() == m_info.record.crc || failWith(m_log, "The entry's CRC is wrong.");
}

bool ZipEntryReader::decode(_zvDataSource& source, _zvOutput& output, _zvIoParams& params) {
    char start[4];
    long long copied;
    switch (m_info.actualMethod) {
        case kStored:
            return source.copyToOutput(output, copied, params, 0, m_log);
        case kDeflated:
        case kDeflated64: {
            InflateState decoder(m_info.actualMethod == kDeflated ? InflateDecoder::kRaw : InflateDecoder::kDeflate64);
            return decoder.inflateSource(source, output, params, 0, m_log);
        }
        case kPpmd: {
            if (source.readBytes(start, 2, params, 0, m_log) != 2)
                return failWith(m_log, "Failed to get 1st two bytes of PPMD compressed data.");
            const int word = number(start, 2), restoration = word >> 12, order = (word & 15) + 1,
                      megabytes = (word >> 4 & 255) + 1;
            return PpmdI1Platform::DecodeSourceToOutput(restoration, order, megabytes, source, output, params, m_log);
        }
        case kLzma:
            if (source.readBytes(start, 4, params, 0, m_log) != 4)
                return failWith(m_log, "Failed to read initial 4 bytes of LZMA entry.");
            return LzmaDecodeSrcOut(output, source, m_info.record.size, params, m_log);
        case kBzip2:
            return ZelvaneBzip2::DecompressStream(source, output, m_log, params.m_progressMonitor);
        case kImploded:
        case kShrunk:
            return decodeOldMethod(source, output, params);
    }
    return unsupported(m_info.actualMethod, m_log);
}

// Nothing marks the end of these data, so the last bits may decode to something or fail: size and CRC decide.
bool ZipEntryReader::decodeOldMethod(_zvDataSource& source, _zvOutput& output, _zvIoParams& params) {
    DataBuffer packed, plain;
    OutputDataBuffer collect(&packed);
    long long copied;
    if (!source.copyToOutput(collect, copied, params, 0, m_log)) return false;
    const unsigned int size = std::min<uint64_t>(m_info.record.size, kAllOnes32);
    if (m_info.actualMethod == kShrunk) {
        Unshrink::unshrink(packed.getData2(), packed.getSize(), plain, size);
    } else {
        Implode decoder;
        decoder.SetCompressedData(packed.getData2(), packed.getSize());
        decoder.UnImplode2(m_info.record.flags & kLargeWindow, m_info.record.flags & kLiteralTree, m_log, plain, size);
    }
    return output.writeUBytes(plain.getData2(), std::min(plain.getSize(), size), params, m_log);
}
