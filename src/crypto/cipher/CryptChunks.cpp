// Long messages piece by piece, and from a source to an output. Whole units go through the cipher as they come; what is
// left over waits in the context.
#include <algorithm>

#include "core/log/LogContextExitor.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/_zvDataSource.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/_zvOutput.h"
#include "crypto/cipher/_zvCrypt.h"
#include "crypto/cipher/AppendedOutput.h"

// Encrypts and decrypts a message that arrives in pieces. The chunk calls go through
// AppendedOutput, which takes back what a failed call appended, to cryptPiece; that joins waiting
// bytes with new ones, sends whole units to cryptSegment and leaves the end, with its padding or
// tag, to the last-piece methods. Context and settings hold the state between calls, so the same
// pair must serve the pieces of one message in their order. cryptSource drives all this from a
// source, except for data that fits in one chunk, which goes to encryptAll or decryptAll.
static constexpr unsigned int kTagSize = 16;
static constexpr unsigned int kChunkSize = 64000, kSmallChunkSize = 6400;  // from sources

// With the first piece.
bool _zvCrypt::beginAuthentication(bool encrypt, _zvCryptContext& context, _zvSymSettings& settings, LogBase& log) {
    // cryptPiece and the last-piece methods both come here for the same piece, so a context that
    // has started is not set up a second time.
    if (!settings.isAeadMode() || context.m_authStarted) return true;
    if (settings.m_cipherMode == _zvSymSettings::kGcm) {
        if (!encrypt) return gcm_decrypt_setup(context, settings, log);
        return gcm_encrypt_setup(context, settings, log) || failed("gcm_encrypt_setup failed.", log);
    }
    if (!encrypt) return aead_decrypt_setup(context, settings, log) || failed("aead_decrypt_setup failed.", log);
    return aead_encrypt_setup(context, settings, log) || failed("aead_encrypt_setup failed.", log);
}

// ---- Both ways ----

bool _zvCrypt::cryptPiece(bool encrypt, _zvCryptContext& context, _zvSymSettings& settings, bool last,
                          const DataBuffer& in, DataBuffer& out, LogBase& log) {
    DataBuffer& carry = context.m_carry;
    // A last piece without bytes still has work to do when earlier ones wait in the carry or when
    // encryption has to write padding. AEAD modes go on in any case, because the tag is still to
    // be made or checked.
    const bool hasEnding = last && (!carry.empty() || (encrypt && endsWithPadding(settings)));
    if (in.empty() && !settings.isAeadMode() && !hasEnding) return true;
    if (m_cryptAlgorithm == kNone) return out.append(in);
    if (!beginAuthentication(encrypt, context, settings, log)) return false;
    // Here the carry holds back a possible tag instead of an incomplete unit, so the unit logic
    // below doesn't apply.
    if (!encrypt && settings.m_cipherMode == _zvSymSettings::kAead) {
        return decryptAeadPiece(context, settings, last, in, out, log);
    }
    if (last) {
        const auto finish = encrypt ? &_zvCrypt::encryptLastPiece : &_zvCrypt::decryptLastPiece;
        if (carry.empty()) return (this->*finish)(context, settings, in, out, log);
        // The waiting bytes come first in the message, so the new ones are put behind them and
        // both are finished as one. The carry is wiped even if that fails.
        const bool ok = carry.append(in) && (this->*finish)(context, settings, carry, out, log);
        carry.secureClear();
        return ok;
    }
    // Between calls the carry holds less than one unit. The unsigned subtractions below rely on
    // it.
    if (carry.getSize() >= m_chunkUnit) {
        return failed(encrypt ? "Internal error: Saved data larger than a single encryption block."
                              : "Internal error: Saved data larger than a single decryption block.",
                      log);
    }

    const unsigned char* data = in.getData2();
    unsigned int n = in.getSize();
    // With a unit of 16 and 10 bytes waiting, 5 more only wait as well, while 6 complete a unit.
    if (n < m_chunkUnit - carry.getSize()) {
        if (!encrypt && log.m_verboseLogging) log.LogInfo("Not enough accumulated input for a single block...");
        return carry.append(in);
    }
    if (!carry.empty()) {
        // With a unit of 16, 10 bytes waiting and 40 new ones, 6 fill up the carry, 32 of the
        // other 34 go straight through and 2 wait for the next call.
        const unsigned int missing = m_chunkUnit - carry.getSize();
        if (!carry.append(data, missing)) return false;
        const bool ok = cryptSegment(encrypt, &context, settings, carry.getData2(), carry.getSize(), out, log);
        // The rest that is appended at the end must find the carry empty.
        carry.secureClear();
        if (!ok) return false;
        data += missing;
        n -= missing;
    }
    const unsigned int rest = n % m_chunkUnit;
    return cryptSegment(encrypt, &context, settings, data, n - rest, out, log) && carry.append(data + n - rest, rest);
}

// ---- Encryption ----

bool _zvCrypt::encryptChunk(_zvCryptContext& context, _zvSymSettings& settings, bool last, const DataBuffer& in,
                            DataBuffer& out, LogBase& log) {
    AppendedOutput result(in, out);
    return result.settle(cryptPiece(true, context, settings, last, result.input(), out, log));
}

// Unlike encryptChunk with `last` set, this doesn't look at the carry, so `in` must be all that
// remains of the message.
bool _zvCrypt::encryptFinalChunk(_zvCryptContext& context, _zvSymSettings& settings, const DataBuffer& in,
                                 DataBuffer& out, LogBase& log) {
    AppendedOutput result(in, out);
    return result.settle(encryptLastPiece(context, settings, result.input(), out, log));
}

bool _zvCrypt::encryptLastPiece(_zvCryptContext& context, _zvSymSettings& settings, const DataBuffer& in,
                                DataBuffer& out, LogBase& log) {
    if (in.empty() && !settings.isAeadMode() && !endsWithPadding(settings)) return true;
    if (m_cryptAlgorithm == kNone) return out.append(in);
    if (!beginAuthentication(true, context, settings, log)) return false;
    if (!encryptMessage(context, settings, in, out, log)) return false;
    // GCM leaves its tag in the settings for the caller. The mode kAead makes it the last bytes of
    // the output, where decryptAeadPiece looks for it.
    if (settings.m_cipherMode == _zvSymSettings::kGcm) {
        return gcm_encrypt_finalize(context, settings) || failed("gcm_encrypt_finalize failed.", log);
    }
    if (settings.m_cipherMode == _zvSymSettings::kAead) {
        if (!aead_encrypt_finalize(context, settings, log)) return failed("aead_encrypt_finalize failed.", log);
        return out.append(settings.m_authTag);
    }
    return true;
}

// ---- Decryption ----

bool _zvCrypt::decryptChunk(_zvCryptContext& context, _zvSymSettings& settings, bool last, const DataBuffer& in,
                            DataBuffer& out, LogBase& log) {
    LogContextExitor logContext(log, "decryptChunk", log.m_verboseLogging);
    AppendedOutput result(in, out);
    return result.settle(cryptPiece(false, context, settings, last, result.input(), out, log));
}

// Takes waiting bytes into account only in the mode kAead, through decryptAeadPiece; in other
// modes `in` must be all that remains.
bool _zvCrypt::decryptFinalChunk(_zvCryptContext& context, _zvSymSettings& settings, const DataBuffer& in,
                                 DataBuffer& out, LogBase& log) {
    AppendedOutput result(in, out);
    return result.settle(decryptLastPiece(context, settings, result.input(), out, log));
}

bool _zvCrypt::decryptLastPiece(_zvCryptContext& context, _zvSymSettings& settings, const DataBuffer& in,
                                DataBuffer& out, LogBase& log) {
    LogContextExitor logContext(log, "decryptFinalChunk", log.m_verboseLogging);
    if (in.empty()) {
        if (log.m_verboseLogging) log.LogInfo("Zero input bytes for final chunk.");
        if (!settings.isAeadMode()) return true;
    }
    if (m_cryptAlgorithm == kNone) return out.append(in);
    if (!beginAuthentication(false, context, settings, log)) return false;
    if (settings.m_cipherMode == _zvSymSettings::kAead) return decryptAeadPiece(context, settings, true, in, out, log);
    if (!decryptMessage(context, settings, in, out, log)) return false;
    // The tag covers the whole message, so false here also speaks against the plaintext that
    // earlier pieces gave out; settle takes back only what this call appended.
    return settings.m_cipherMode != _zvSymSettings::kGcm || gcm_decrypt_finalize(context, settings, log);
}

// The last bytes of the stream are the tag, so as many are always held back.
bool _zvCrypt::decryptAeadPiece(_zvCryptContext& context, _zvSymSettings& settings, bool last, const DataBuffer& in,
                                DataBuffer& out, LogBase& log) {
    DataBuffer& carry = context.m_carry;
    // With 16 bytes waiting and 100 new ones, 100 are released: 16 from the carry and 84 of the
    // new ones, so the last 16 wait. With 10 new ones, 10 come from the carry, and its other 6 and
    // the 10 wait. The sum is taken in 64 bits so that it can't overflow.
    const uint64_t total = uint64_t{carry.getSize()} + in.getSize(), release = total > kTagSize ? total - kTagSize : 0;
    const unsigned int fromCarry = static_cast<unsigned int>(std::min<uint64_t>(release, carry.getSize()));
    const unsigned int fromIn = static_cast<unsigned int>(release - fromCarry);
    if (!decryptSegment(&context, settings, carry.getData2(), fromCarry, out, log)) return false;
    carry.removeHead(fromCarry);
    if (!decryptSegment(&context, settings, in.getData2(), fromIn, out, log)) return false;
    if (!carry.append(in.getData2() + fromIn, in.getSize() - fromIn)) return false;
    if (!last) return true;

    // What is left in the carry is now the end of the stream, the tag. It replaces an older one in
    // the settings, because append alone would add to it.
    settings.m_authTag.clear();
    settings.m_authTag.append(carry);
    carry.secureClear();
    return aead_decrypt_finalize(context, settings, log) || failed("aead_decrypt_finalize failed.", log);
}

// ---- From a source to an output ----

// Reads until the buffer holds `wanted` bytes, `left` is used up or the source ends.
static bool fill(_zvDataSource& source, DataBuffer& buffer, unsigned int wanted, long long& left, _zvIoParams& ioParams,
                 LogBase& log) {
    while (buffer.getSize() < wanted && left > 0 && !source.endOfStream()) {
        const unsigned int room = wanted - buffer.getSize();
        const unsigned int n = left < room ? static_cast<unsigned int>(left) : room;
        unsigned char* to = buffer.getAppendPtr(n);
        unsigned int got = 0;
        bool ended = false;
        if (!to || !source.readSource(reinterpret_cast<char*>(to), n, got, ended, ioParams, 0, log)) return false;
        // A source that stays open and empty must not keep the call alive by itself.
        if (got == 0 && ioParams.m_progressMonitor && ioParams.m_progressMonitor->abortCheck(log)) return false;
        // The bytes were read behind the buffer's contents and count only from here on. `left`
        // belongs to the caller, so the limit holds across calls.
        buffer.addToSize(got);
        left -= got;
    }
    return true;
}

bool _zvCrypt::cryptSource(bool encrypt, _zvSymSettings& settings, _zvDataSource& source, long long count,
                           _zvOutput& out, _zvIoParams& ioParams, LogBase& log) {
    DataBuffer in, result;
    in.m_secure = result.m_secure = true;
    unsigned int chunkSize = kChunkSize;
    if (!in.ensureBuffer(kChunkSize + 64)) {
        chunkSize = kSmallChunkSize;
        if (!in.ensureBuffer(kSmallChunkSize + 64)) return failed("Unable to allocate input buffer.", log);
    }

    _zvCryptContext context;
    context.loadInitialIv(m_blockSize, settings);
    for (bool first = true;; first = false) {
        // One byte more than a chunk tells whether another chunk follows.
        if (!fill(source, in, chunkSize + 1, count, ioParams, log)) {
            return failed("Failed to read next chunk from data source", log);
        }
        // 64,000 bytes in the source make one last chunk. With 64,001 the first chunk isn't the
        // last, and the extra byte moves to the front for the next pass, so a later chunk is never
        // empty.
        const bool last = in.getSize() <= chunkSize;
        const unsigned int n = last ? in.getSize() : chunkSize;
        DataBuffer chunk;
        // The chunk points into `in`, which must therefore stay unchanged until the chunk is done;
        // removeHead comes last.
        chunk.borrowData(in.getData2(), n);
        result.clear();
        // In the mode "aead" no tag follows short data, while one follows longer data: stored files are like that.
        if (first && last) {
            // An empty source succeeds without writing a thing, not even padding.
            if (n == 0 && !settings.isAeadMode()) return true;
            const bool ok =
                encrypt ? encryptAll(settings, chunk, result, log) : decryptAll(settings, chunk, result, log);
            return ok && (result.empty() || out.writeDb(result, ioParams, log));
        }
        // The context is set up only once it is known that more than one chunk comes, since
        // encryptAll and decryptAll don't take it.
        if (first && !_initCrypt(encrypt, settings, &context, log)) return false;
        if (encrypt) {
            if (!encryptChunk(context, settings, last, chunk, result, log)) {
                return failed("Failed to encrypt data source to output...", log);
            }
        } else if (!decryptChunk(context, settings, last, chunk, result, log)) {
            return failed("Failed to decrypt data source to output...", log);
        }
        // Each result is written before the next chunk is read. When decrypting with a tag,
        // plaintext is thus out before the last chunk is checked, and only a return of true
        // vouches for it.
        if (!result.empty() && !out.writeDb(result, ioParams, log)) return false;
        if (last) return true;
        in.removeHead(n);
    }
}

bool _zvCrypt::encryptSourceToOutput(_zvSymSettings& settings, _zvDataSource& source, long long count, _zvOutput& out,
                                     _zvIoParams& ioParams, LogBase& log) {
    LogContextExitor logContext(log, "encryptSourceToOutput");
    return cryptSource(true, settings, source, count, out, ioParams, log);
}

bool _zvCrypt::decryptSourceToOutput(_zvSymSettings& settings, _zvDataSource& source, long long count, _zvOutput& out,
                                     _zvIoParams& ioParams, LogBase& log) {
    LogContextExitor logContext(log, "decryptSourceToOutput");
    return cryptSource(false, settings, source, count, out, ioParams, log);
}
