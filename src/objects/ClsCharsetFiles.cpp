// Files: converting, checking, reading and writing.
#include <algorithm>

#include "core/base/MethodCall.h"
#include "core/files/FileSys.h"
#include "core/files/StandIn.h"
#include "core/files/ZelvaneHandle.h"
#include "core/log/LogNull.h"
#include "core/strings/XString.h"
#include "core/text/_zvUtf.h"
#include "core/text/CodePages.h"
#include "core/text/EncodingConvert.h"
#include "core/text/WholeCharacters.h"
#include "objects/ClsCharset.h"

static constexpr int kOfFile = 2;  // the kind of loss
// ISO-2022-KR goes from Korean back to ASCII with this byte. convertInPieces adds it when more
// text follows, so that the next piece can start in ASCII.
static constexpr unsigned char kShiftIn = 0x0F;

// ---- Byte-order marks ----

void ClsCharset::appendMark(DataBuffer& out) const {
    if (const _zvUtf::Mark* const mark = _zvUtf::markOf(m_to.m_codePage)) out.append(mark->bytes, mark->size);
}

// Returns how many bytes the caller has to skip, and sets codePage to the charset that the mark
// names. This happens only if the expected charset has a mark, too, with code units of the same
// size: for text expected as UTF-16 big-endian, FF FE gives 2 and turns codePage to little-endian,
// but a UTF-8 mark gives 0 and changes nothing.
unsigned int ClsCharset::takeMark(const DataBuffer& text, int& codePage) {
    const _zvUtf::Mark* const mark = _zvUtf::markAt(text.getData2(), text.getSize());
    if (!_zvUtf::markOf(codePage) || !mark || codeUnitSize(mark->codePage) != codeUnitSize(codePage)) return 0;
    codePage = mark->codePage;
    return mark->size;
}

// ---- Converting ----

bool ClsCharset::writeOutput(const XString& path, const DataBuffer& data) {
    // It may be the input, too.
    if (FileSys::writeFileX(path, data.getData2(), data.getSize(), &m_log)) return true;
    m_log.LogDataX("filename", path);
    return failWith(m_log, "Failed to write output file");
}

// Letters are lost, and nothing takes their place; or there is no table for one of the charsets.
static bool isLossy(const EncodingConvert& converter) { return converter.m_hadLoss || !converter.m_hadErrors; }

// Holds the whole file and writes only after the conversion has succeeded, so a failure before
// that leaves an existing output file alone, even when it is the input.
bool ClsCharset::convertWhole(const XString& inPath, const XString& outPath, bool withMark) {
    DataBuffer in, text, out;
    if (!in.loadFileX(inPath, m_log)) return failWith(m_log, "Failed to load input file");
    keepInput(in);
    int codePage = pageToRead(m_to.m_codePage);
    // Has to come before the conversion, because it may change codePage. The mark's bytes are
    // skipped, or they would be converted as text and follow the new mark.
    const unsigned int mark = takeMark(in, codePage);
    EncodingConvert converter;
    setUp(converter);
    converter.m_keepsZeros = true;
    const bool ok =
        converter.EncConvert(codePage, m_to.m_codePage, in.getData2() + mark, in.getSize() - mark, text, m_log);
    if (!hasAllLetters(m_to.m_codePage, ok, converter)) {
        logLoss(kOfFile, &inPath);
        // Where something took the place of the letters, the loss is only logged; the file is
        // written and the call succeeds.
        if (isLossy(converter)) return false;
    }
    if (text.isIncomplete()) return false;
    // Called before the mark is added, so the kept output is the text alone.
    keepOutput(text);
    if (withMark) appendMark(out);
    return out.append(text) && writeOutput(outPath, out);
}

// Appends exactly n bytes or fails, so a file that got shorter since its size was taken is an
// error. The size of text grows only after the read, and a failed one leaves it as it was.
static bool readMore(ZelvaneHandle& file, unsigned int n, DataBuffer& text, LogBase& log) {
    unsigned int got = 0;
    bool eof = false;
    unsigned char* const to = text.getAppendPtr(n);
    if (!to || !file.readBytesToBuf32(to, n, got, eof, &log) || got != n)
        return failWith(log, "Failed to read complete file");
    text.addToSize(n);
    return true;
}

// Bytes that end in the middle of a character stay in text and lead the next piece. If a
// three-byte UTF-8 letter begins with the last of 128000 bytes, 127999 are converted and one
// waits. The codePage found at the start holds for all pieces.
bool ClsCharset::convertInPieces(ZelvaneHandle& in, ZelvaneHandle& out, const XString& inPath) {
    constexpr unsigned int kPiece = 128000;
    LogNull noLog;
    EncodingConvert converter;
    setUp(converter);
    converter.m_keepsZeros = true;
    DataBuffer text, converted;
    int codePage = pageToRead(m_to.m_codePage);
    long long left = in.fileSize64(&m_log);
    bool isStart = true, lossy = false;
    for (unsigned int step = kPiece; left > 0;) {
        const auto n = static_cast<unsigned int>(std::min<long long>(step, left));
        if (!readMore(in, n, text, m_log)) return false;
        left -= n;
        if (isStart) {
            text.removeHead(takeMark(text, codePage));
            // The converter copies PDF files, but knows them by their start alone.
            if (text.beginsWith("%PDF-1", 6)) codePage = m_to.m_codePage;
            // The test above has settled it for the whole file. A later piece that happened to
            // begin with these bytes would be copied unconverted otherwise.
            converter.m_copyPdf = false;
            isStart = false;
        }

        // At the end of the file nothing more can complete a character, so the rest is converted
        // as it is.
        const unsigned int ready =
            left > 0 ? wholeCharacters(text.getData2(), text.getSize(), codePage) : text.getSize();
        // Without one whole character, the next read is twice as large: 256000, then 512000. The
        // limit before doubling keeps the product within 32 bits.
        step = ready ? kPiece : std::min(step, UINT32_MAX / 4) * 2;
        if (ready == 0) continue;
        converted.clear();
        const bool ok = converter.EncConvert(codePage, m_to.m_codePage, text.getData2(), ready, converted, noLog);
        if (!hasAllLetters(m_to.m_codePage, ok, converter)) {
            if (!lossy) logLoss(kOfFile, &inPath);
            lossy = true;
            if (isLossy(converter)) return false;
        }
        if (converted.isIncomplete()) return false;
        text.removeHead(ready);
        // The next piece doesn't know that this one ended among Korean characters.
        if (left > 0 && m_to.m_codePage == kIso2022Kr && codePage != kIso2022Kr) converted.appendChar(kShiftIn);
        if (!out.writeFile64(converted.getData2(), converted.getSize(), nullptr, &m_log))
            return failWith(m_log, "Failed to write output file");
    }
    return true;
}

bool ClsCharset::convertLarge(const XString& inPath, const XString& outPath, bool withMark) {
    m_log.LogInfo("Streaming file...");
    StandIn target(StandIn::kSameFile);  // the output may be the input, too
    ZelvaneHandle in, out;
    int code = 0;
    if (!FileSys::OpenForRead3(in, inPath, code, &m_log)) return failWith(m_log, "Failed to open input file");
    if (!target.beginOpen(outPath.getUtf8(), out, &m_log)) return failWith(m_log, "Failed to create output file");
    DataBuffer mark;
    if (withMark) appendMark(mark);
    return out.writeFile64(mark.getData2(), mark.getSize(), nullptr, &m_log) && convertInPieces(in, out, inPath) &&
           out.closeHandle() && target.finish(&m_log);
}

bool ClsCharset::convertFile(const XString& inPath, const XString& outPath, bool withMark) {
    constexpr long long kMaxInMemory = 9999999;
    m_log.LogDataLong("FromCodePage", m_from.m_codePage);
    m_log.LogDataLong("ToCodePage", m_to.m_codePage);
    bool ok = false;
    const long long size = knowsCharsets() ? FileSys::fileSizeX_64(inPath, &m_log, ok) : 0;
    if (ok) {
        m_log.LogDataInt64("FileSize", size);
        // Paths for which emptiesInput says yes go to convertWhole at any size, since it has read
        // all of the input before it opens the output. Otherwise 9999999 bytes are still converted
        // in memory, and 10000000 in pieces.
        const bool inPieces = size > kMaxInMemory && !StandIn::emptiesInput(inPath.getUtf8(), outPath.getUtf8());
        ok = inPieces ? convertLarge(inPath, outPath, withMark) : convertWhole(inPath, outPath, withMark);
    } else if (m_from.isKnown() && m_to.isKnown()) {
        // Not logged for an unknown charset, because the size wasn't asked for then.
        m_log.LogError("Failed to get file size.");
    }
    logSuccessFailure(ok);
    return ok;
}

bool ClsCharset::ConvertFile(const XString& inPath, const XString& outPath) {
    MethodCall call(*this, "ConvertFile");
    return convertFile(inPath, outPath, true);
}

bool ClsCharset::ConvertFileNoPreamble(const XString& inPath, const XString& outPath) {
    MethodCall call(*this, "ConvertFileNoPreamble");
    return convertFile(inPath, outPath, false);
}

// ---- Checking, reading and writing ----

bool ClsCharset::VerifyFile(const XString& charset, const XString& path) {
    MethodCall call(*this, "VerifyFile");
    const int codePage = CharsetToCodePage(charset);
    DataBuffer data;
    // An unknown name is found before the file is touched; conforms never gets code page 0.
    const char* problem = codePage == 0 ? "Invalid charset name" : nullptr;
    if (!problem) {
        if (!data.loadFileX(path, m_log)) return false;
        keepInput(data);
        if (!conforms(codePage, data)) problem = "Data does not conform to charset";
    }
    if (!problem) return true;
    m_log.LogError(problem);
    m_log.LogDataX("charset", charset);
    return false;
}

bool ClsCharset::ReadFile(const XString& path, DataBuffer& out) {
    MethodCall call(*this, "ReadFile");
    if (out.loadFileX(path, m_log)) return true;
    return failWith(m_log, "Failed to read file");
}

bool ClsCharset::WriteFile(const XString& path, const DataBuffer& data) {
    MethodCall call(*this, "WriteFile");
    return data.saveToFileUtf8(path.getUtf8(), &m_log);
}

// Goes by the charset given here; m_from and m_to play no part, nor do they in WriteStringToFile.
bool ClsCharset::ReadFileToString(const XString& path, const XString& charset, XString& out) {
    MethodCall call(*this, "ReadFileToString");
    return call.ends(out.readFile(path.getUtf8(), charset.getUtf8(), &m_log));
}

bool ClsCharset::WriteStringToFile(const XString& text, const XString& path, const XString& charset) {
    MethodCall call(*this, "WriteStringToFile");
    m_log.LogDataX("path", path);
    m_log.LogDataX("charset", charset);
    return call.ends(text.writeToFile(path, charset, &m_log));
}
