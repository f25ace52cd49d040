// Encrypting and decrypting streams and files.
#include <algorithm>
#include <climits>
#include <memory>

#include "codec/FileToFile.h"
#include "core/platform/FileStatus.h"
#include "core/platform/Psdk.h"
#include "core/progress/ProgressMonitor.h"
#include "core/progress/ProgressMonitorPtr.h"
#include "core/progress/SocketParams.h"
#include "core/streams/_zvMemoryDataSource.h"
#include "crypto/cipher/_zvCrypt.h"
#include "objects/stream/ClsStream.h"
#include "pki/cms/DerFrame.h"
#include "pki/crypt/ClsCrypt2Ends.h"

static constexpr int kLeastWaitMs = 1000;  // with a time-out of 0 a loop would spin

static bool cryptSource(_zvCrypt& cipher, bool encrypt, _zvSymSettings& settings, _zvDataSource& source, _zvOutput& out,
                        _zvIoParams& params, LogBase& log) {
    constexpr long long kToItsEnd = LLONG_MAX;
    return encrypt ? cipher.encryptSourceToOutput(settings, source, kToItsEnd, out, params, log)
                   : cipher.decryptSourceToOutput(settings, source, kToItsEnd, out, params, log);
}

// ---- "pki" and PBES ----

// The source has some bytes, and can be read from its beginning again.
bool ClsCrypt2::cryptMessage(bool encrypt, _zvDataSource& source, long long size, _zvOutput& out, _zvIoParams& params) {
    if (m_cryptAlgorithm == kPki) return encryptPki(source, size, out, params);
    DataBuffer ending;
    if (!encrypt) {
        const auto n = static_cast<unsigned int>(std::min<long long>(size, _zvCrypt::kEndingSize));
        bool eof;
        if (!source.fseekAbsolute64(size - n, m_log) || !source._readSourceDb(ending, eof, params, n, 0, m_log))
            return false;
        source.rewindDataSource();
    }
    _zvSymSettings settings;
    const std::unique_ptr<_zvCrypt> cipher(newPbesCipher(encrypt ? nullptr : &ending, settings));
    return cipher && cryptSource(*cipher, encrypt, settings, source, out, params, m_log);
}

namespace {
class StreamSink : public _zvOutput {
  public:
    explicit StreamSink(ClsStream& stream) : m_stream(stream) {}
    bool _writeBytes(const char* data, unsigned int n, _zvIoParams& params, LogBase& log) override {
        return m_stream.cls_writeBytes(data, n, params, log);
    }

  private:
    ClsStream& m_stream;
};
}  // namespace

// Sizes and keys depend on what comes last. So the source waits in memory, once.
bool ClsCrypt2::pumpMessage(bool encrypt, ClsStream& stream, _zvIoParams& params) {
    const auto waitMs = static_cast<unsigned int>(std::max(stream.get_ReadTimeoutMs(), kLeastWaitMs));
    SecretBytes whole;
    XString sourceFile;
    stream.get_SourceFile(sourceFile);
    if (!sourceFile.isEmpty()) DerFrame::reserve(static_cast<uint64_t>(std::max(0LL, stream.getStreamSize())), whole);
    for (bool eof = false, abort = false; !eof;) {
        if (!stream.cls_readBytes(whole, true, waitMs, eof, params, m_log) || params.iop_wasAborted(m_log))
            return false;
        if (params.m_progressMonitor) params.m_progressMonitor->setAmountConsumed(whole.getSize(), abort, m_log);
        if (abort) return false;
    }
    StreamSink sink(stream);
    if (whole.empty()) {
        DataBuffer out;
        return !encrypt || (crypt(true, kWhole, whole, out) && sink.writeDb(out, params, m_log));
    }
    if (m_cryptAlgorithm == kPki && !encrypt) return decryptPki(whole, sink, params);
    _zvMemoryDataSource source;
    source.initializeMemSource(reinterpret_cast<const char*>(whole.getData2()), whole.getSize());
    return cryptMessage(encrypt, source, whole.getSize(), sink, params);
}

// ---- Streams ----

// The result must not depend on how the source cuts its data. So one byte always waits, which gives the last piece
// something to pad, and the first piece waits for more.
bool ClsCrypt2::pumpStream(bool encrypt, ClsStream& stream, _zvIoParams& params) {
    if (needsWholeMessage()) return pumpMessage(encrypt, stream, params);
    constexpr unsigned int kSaltedHeader = 16;
    constexpr unsigned int kLongestWithoutTag = 64000;  // as in files, the AEAD tag follows only longer data
    const auto waitMs = static_cast<unsigned int>(std::max(stream.get_ReadTimeoutMs(), kLeastWaitMs));
    unsigned int mayWait = m_symSettings.m_cipherMode == _zvSymSettings::kAead ? kLongestWithoutTag : kSaltedHeader;

    SecretBytes waiting, out;
    bool first = true;
    const auto pass = [&](unsigned int n, bool last) {
        DataBuffer piece;
        piece.borrowData(waiting.getData2(), n);
        out.clear();
        m_log.pushNullLogging(!first && !last);  // or the log would grow with the stream
        const bool ok = crypt(encrypt, {first, last}, piece, out);
        m_log.popNullLogging();
        first = false;
        mayWait = 1;
        waiting.removeHead(n);
        return ok && (out.empty() || stream.cls_writeBytes(out.getData2(), out.getSize(), params, m_log));
    };

    int64_t numRead = 0;
    for (bool eof = false, abort = false; !eof;) {
        const unsigned int before = waiting.getSize();
        if (!stream.cls_readBytes(waiting, true, waitMs, eof, params, m_log) || params.iop_wasAborted(m_log))
            return false;
        numRead += waiting.getSize() - before;
        if (waiting.getSize() > mayWait && !pass(waiting.getSize() - 1, false)) return false;
        if (params.m_progressMonitor) params.m_progressMonitor->setAmountConsumed(numRead, abort, m_log);
        if (abort) return false;
    }
    // Of an empty stream come padding and a tag. Earlier versions wrote no padding, and such streams are still read.
    return (waiting.empty() && !encrypt && !m_symSettings.isAeadMode()) || pass(waiting.getSize(), true);
}

bool ClsCrypt2::cryptStream(const char* method, bool encrypt, ClsStream& stream, ProgressEvent* event) {
    MethodCall call(*this, method);
    m_log.clearLastJsonData();
    if (!stream.beginPump(m_log)) return call.ends(failWith(m_log, "Stream already running."));
    m_chunkCtx.resetContext();
    const long long size = std::max(0LL, stream.getStreamSize());
    m_log.LogDataInt64("streamSize", size);
    ProgressMonitorPtr monitor(event, m_heartbeatMs, m_percentDoneScale, size);
    SocketParams params(monitor.getPm());
    const bool ok = stream.endPump(pumpStream(encrypt, stream, params), m_log);
    if (ok) monitor.consumeRemaining(m_log);
    return call.ends(ok);
}

bool ClsCrypt2::EncryptStream(ClsStream& stream, ProgressEvent* event) {
    return cryptStream("EncryptStream", true, stream, event);
}

bool ClsCrypt2::DecryptStream(ClsStream& stream, ProgressEvent* event) {
    return cryptStream("DecryptStream", false, stream, event);
}

// ---- Files ----

// By "pki" or PBES. The output may replace the input.
bool ClsCrypt2::cryptMessageFile(bool encrypt, const char* inPath, const char* outPath, ProgressMonitor* monitor) {
    FileToFile files(StandIn::kSameFile);
    _zvIoParams params(monitor);
    if (!files.openSource(inPath, monitor, m_log) || !files.m_output.create(outPath, m_log)) return false;
    DataBuffer message;
    const bool ok =
        m_cryptAlgorithm == kPki && !encrypt
            ? message.loadFileUtf8(inPath, &m_log) && decryptPki(message, files.m_output, params)
            : cryptMessage(encrypt, files.m_source, files.m_source.getFileSize64(&m_log), files.m_output, params);
    return files.close(ok, m_log);
}

bool ClsCrypt2::cryptFileInMemory(bool encrypt, const char* inPath, ReplacingOutput& output, const char* outPath,
                                  ProgressMonitor* monitor) {
    SecretBytes in, out;
    _zvIoParams params(monitor);
    return in.loadFileUtf8(inPath, &m_log) && crypt(encrypt, kWhole, in, out) && output.create(outPath, m_log) &&
           output.close(output.writeDb(out, params, m_log), m_log);
}

bool ClsCrypt2::cryptFileInPieces(bool encrypt, const char* inPath, const char* outPath, ProgressMonitor* monitor) {
    // Decryption goes on without a key: files have been written under one of zeros.
    if (!checkCipherAndMode(encrypt) || (encrypt && !checkSecretKey())) return false;
    const std::unique_ptr<_zvCrypt> cipher(_zvCrypt::createNewCrypt(m_cryptAlgorithm));
    if (!cipher) return failWith(m_log, "Cannot use the current encryption method.");
    FileToFile files;
    if (!files.open(inPath, outPath, monitor, m_log)) return false;
    m_log.LogDataInt64("inFileSize", files.m_source.getFileSize64(&m_log));
    _zvIoParams params(monitor);
    return files.close(cryptSource(*cipher, encrypt, m_symSettings, files.m_source, files.m_output, params, m_log),
                       m_log);
}

bool ClsCrypt2::zvEncDecFile(bool encrypt, const char* inPath, const char* outPath, ProgressMonitor* monitor) {
    LogContextExitor context(m_log, "zvEncDecFile");
    m_log.LogBracketed("inputFile", inPath);
    m_log.LogBracketed("outputFile", outPath);
    m_log.LogDataSb("encryptionMethod", m_cryptAlgorithmName);
    FileStatus status;
    const bool isFile = Psdk::zv_stat(inPath, &status) == 0 && status.type == FileStatus::kFile;
    const bool isEmptyFile = isFile && status.size == 0;  // a device has no size either, and may never end
    if (needsWholeMessage()) {
        if (isFile && !isEmptyFile && !StandIn::emptiesInput(inPath, outPath))
            return cryptMessageFile(encrypt, inPath, outPath, monitor);
        ReplacingOutput output(StandIn::kSameFile);
        return cryptFileInMemory(encrypt, inPath, output, outPath, monitor);
    }
    if (!encrypt || !isEmptyFile) return cryptFileInPieces(encrypt, inPath, outPath, monitor);
    ReplacingOutput output(StandIn::kNewFile);
    return cryptFileInMemory(true, inPath, output, outPath, monitor);
}

bool ClsCrypt2::cryptFile(const char* method, bool encrypt, const XString& inPath, const XString& outPath,
                          ProgressEvent* event) {
    MethodCall call(*this, method);
    m_log.clearLastJsonData();
    ProgressMonitorPtr monitor(event, m_heartbeatMs, m_percentDoneScale, 0);
    const bool ok = zvEncDecFile(encrypt, inPath.getUtf8(), outPath.getUtf8(), monitor.getPm());
    if (ok) monitor.consumeRemaining(m_log);
    return call.ends(ok);
}

bool ClsCrypt2::ZvEncryptFile(const XString& inPath, const XString& outPath, ProgressEvent* event) {
    return cryptFile("ZvEncryptFile", true, inPath, outPath, event);
}

bool ClsCrypt2::ZvDecryptFile(const XString& inPath, const XString& outPath, ProgressEvent* event) {
    return cryptFile("ZvDecryptFile", false, inPath, outPath, event);
}
