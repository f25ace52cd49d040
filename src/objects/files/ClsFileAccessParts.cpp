// Files cut into numbered parts and put together again, fragments between markers, and texts replaced in place.
#include <algorithm>
#include <cstring>
#include <memory>

#include "core/base/MethodCall.h"
#include "core/files/_zvFilePath.h"
#include "core/files/FileSys.h"
#include "core/files/StandIn.h"
#include "core/log/LogNull.h"
#include "core/text/_zvCharset.h"
#include "core/text/_zvUtf.h"
#include "core/text/CodePages.h"
#include "objects/ClsStringBuilder.h"
#include "objects/files/ClsFileAccess.h"

// ---- Parts ----

namespace {

// The path of a numbered part: dir/prefix7.ext
class PartNames {
  public:
    PartNames(const XString& dir, const XString& prefix, const XString& extension) : m_prefix(prefix.getUtf8()) {
        const char* text = extension.getUtf8();
        m_extension.append(*text == '.' ? text + 1 : text);
        m_prefix.trim2();
        m_extension.trim2();
        m_dir.copyFromX(dir);
    }
    // A part's path takes in no other folder than the one that is given.
    bool areValid(LogBase& log) const {
        if (_zvFilePath::finalPart(m_extension.getString()) == m_extension.getString()) return true;
        return failWith(log, "The extension can't have a slash.");
    }
    void path(unsigned int number, XString& out) const {
        StringBuffer name(m_prefix);
        name.append(number);
        name.appendChar('.');
        name.append(m_extension);
        _zvFilePath::CombineDirAndFilename(m_dir, XString(name.getString()), out);
    }

    bool exists(unsigned int number) const {
        XString partPath;
        path(number, partPath);
        return FileSys::fileExistsUtf8(partPath.getUtf8(), nullptr, nullptr);
    }

    // Counts up to the first one that is missing. 0 when they can't be joined into that file.
    unsigned int countFor(const XString& outPath, LogBase& log) const {
        XString partPath;
        for (unsigned int number = 1;; ++number) {
            path(number, partPath);
            const char* problem = nullptr;
            bool missing;
            if (!exists(number)) {
                if (number > 1 && !exists(number + 1)) return number - 1;
                problem = "A part is missing.";
            } else if (FileSys::isSameFile(outPath.getUtf8(), partPath.getUtf8())) {
                problem = "The output file would replace a part.";
            } else if (FileSys::IsExistingDirectory(partPath, missing, nullptr) ||
                       !FileSys::checkOpenForRead(partPath, nullptr)) {
                problem = "Failed to open input file.";
            }
            if (!problem) continue;
            log.LogError(problem);
            log.LogDataX("path", partPath);
            return 0;
        }
    }

  private:
    XString m_dir;
    StringBuffer m_prefix;
    StringBuffer m_extension;
};

}  // namespace

bool ClsFileAccess::splitFile(const XString& path, const XString& prefix, const XString& extension, int partSize,
                              const XString& destDir) {
    m_log.LogDataX("path", path);
    m_log.LogDataX("prefix", prefix);
    m_log.LogDataX("extension", extension);
    m_log.LogDataLong("partSize", partSize);
    if (partSize < 1) return failWith(m_log, "The part size must be positive.");
    ZelvaneHandle source;
    int code = 0;
    if (!FileSys::OpenForRead3(source, path, code, &m_log)) return failWith(m_log, "Failed to open input file.");
    const long long fileSize = source.fileSize64(&m_log);
    if (fileSize < 0) return false;
    m_log.LogDataInt64("fileSize", fileSize);
    const PartNames names(destDir, prefix, extension);
    if (!names.areValid(m_log)) return false;
    unsigned int number = 0;
    // The size doesn't count, since a pipe has none: a part is begun when its first byte has been read.
    for (DataBuffer first;;) {
        if (!FileSys::ReadBytes(source, 1, first, m_log)) return false;
        if (first.empty()) return true;
        XString partPath;
        StandIn target(StandIn::kSameFile);
        ZelvaneHandle part;
        names.path(++number, partPath);
        m_log.LogDataX("outputFile", partPath);
        if (FileSys::isSameFile(path.getUtf8(), partPath.getUtf8()))
            return failWith(m_log, "A part would replace the input file.");
        if (!target.beginOpen(partPath.getUtf8(), part, &m_log)) return failWith(m_log, "Failed to open output file.");
        const bool copied = FileSys::WriteBytes(part, first.getData2(), 1, m_log) &&
                            FileSys::copyFileData(source, part, partSize - 1, false, nullptr, &m_log) &&
                            part.flushHandle(&m_log);
        const long long written = part.ftell64(&m_log);
        if (!part.closeHandle() || !copied || !target.finish(&m_log))
            return failWith(m_log, "Failed to write output file.");
        m_log.LogDataInt64("numBytesWritten", written);
    }
}

bool ClsFileAccess::SplitFile(const XString& path, const XString& partPrefix, const XString& partExtension,
                              int partSize, const XString& destDir) {
    MethodCall call(*this, "SplitFile");
    return splitFile(path, partPrefix, partExtension, partSize, destDir);
}

bool ClsFileAccess::reassemble(const XString& partsDir, const XString& prefix, const XString& extension,
                               const XString& outPath) {
    m_log.LogDataX("srcDirPath", partsDir);
    m_log.LogDataX("prefix", prefix);
    m_log.LogDataX("splitExtension", extension);
    m_log.LogDataX("outFilePath", outPath);
    const PartNames names(partsDir, prefix, extension);
    const unsigned int count = names.areValid(m_log) ? names.countFor(outPath, m_log) : 0;
    StandIn target(StandIn::kSameFile);
    ZelvaneHandle whole;
    if (count == 0 || !target.beginOpen(outPath.getUtf8(), whole, &m_log)) return false;
    for (unsigned int number = 1; number <= count; ++number) {
        XString partPath;
        names.path(number, partPath);
        if (!FileSys::CopyToHandle(partPath, 0, INT64_MAX, whole, false, nullptr, &m_log)) return false;
    }
    return whole.flushHandle(&m_log) && whole.closeHandle() && target.finish(&m_log);
}

bool ClsFileAccess::ReassembleFile(const XString& partsDir, const XString& partPrefix, const XString& partExtension,
                                   const XString& outPath) {
    MethodCall call(*this, "ReassembleFile");
    return reassemble(partsDir, partPrefix, partExtension, outPath);
}

bool ClsFileAccess::GenBlockId(int index, int length, const XString& encoding, XString& out) {
    MethodCall call(*this, "GenBlockId");
    out.clear();
    StringBuffer digits, text;
    digits.append(index);
    DataBuffer id;
    const auto wanted = static_cast<unsigned int>(std::max(length, 0));
    const bool fits = digits.getSize() <= wanted;
    if (!fits) m_log.LogError("The number is longer than the text that is to hold it.");
    if (fits && id.appendCharN('0', wanted - digits.getSize()) && id.append(digits) &&
        id.encodeDB(encoding.getUtf8(), text, m_log)) {
        return out.takeFromUtf8Sb(text);
    }
    m_log.LogDataLong("index", index);
    m_log.LogDataLong("length", length);
    m_log.LogDataX("encoding", encoding);
    return call.ends(false);
}

// ---- Text in the bytes of a charset ----

namespace {

constexpr unsigned int kAbsent = UINT32_MAX;

// Finds whole characters only: in UTF-16 the second half of one and the first of the next may look like a third.
unsigned int findText(const DataBuffer& text, unsigned int from, const DataBuffer& wanted, unsigned int unit) {
    for (bool found = true;; ++from) {
        from = text.findBytesIdx(wanted.getData2(), wanted.getSize(), found, from);
        if (!found) return kAbsent;
        if (from % unit == 0) return from;
    }
}

// The markers of a fragment as they stand in the file.
class FragmentMarkers {
  public:
    // Null, or what is wrong.
    const char* set(const XString& begin, const XString& end, const XString& charsetName) {
        if (begin.isEmpty() || end.isEmpty()) return "beginMarker and/or endMarker is empty.";
        _zvCharset charset;
        charset.setByName(charsetName.getUtf8());
        m_unit = codeUnitSize(charset.getCodePage());
        XString stem;
        stem.copyFromX(begin);
        if (begin.beginsWithUtf8("<", false) && begin.endsWithUtf8(">", false)) {
            stem.shortenNumUtf8Bytes(1);
            XString(">\t\r\n ").getConverted(charset, m_tagEnds);
        }
        if (!stem.getConverted(charset, m_begin)) return "Failed to convert beginMarker to desired charset.";
        if (!end.getConverted(charset, m_end)) return "Failed to convert endMarker to desired charset.";
        return nullptr;
    }

    unsigned int findBegin(const DataBuffer& text) const {
        for (unsigned int at = 0;; at += m_unit) {
            at = findText(text, at, m_begin, m_unit);
            if (at == kAbsent || m_tagEnds.empty()) return at;
            const unsigned int next = at + m_begin.getSize();
            if (next + m_unit > text.getSize()) return kAbsent;
            DataBuffer character;
            character.append(text.getDataAt2(next), m_unit);
            if (findText(m_tagEnds, 0, character, m_unit) != kAbsent) return at;
        }
    }
    unsigned int findEnd(const DataBuffer& text, unsigned int from) const {
        return findText(text, from, m_end, m_unit);
    }
    // Where the next search starts when the text has no marker but may go on.
    unsigned int beginOfRest(const DataBuffer& text) const { return restOf(text, m_begin.getSize() + m_unit); }
    unsigned int endOfRest(const DataBuffer& text) const { return std::max(m_unit, restOf(text, m_end.getSize())); }

    unsigned int unit() const { return m_unit; }
    unsigned int endSize() const { return m_end.getSize(); }

  private:
    unsigned int restOf(const DataBuffer& text, unsigned int markerSize) const {
        const unsigned int size = text.getSize();
        return size < markerSize ? 0 : (size - markerSize + 1) / m_unit * m_unit;
    }

    unsigned int m_unit = 1;
    DataBuffer m_begin;  // of a tag: without its last character
    DataBuffer m_end;
    DataBuffer m_tagEnds;  // the characters that may stand there; none when the marker is no tag
};

}  // namespace

int ClsFileAccess::findFragment(const XString& beginMarker, const XString& endMarker, const XString& charset,
                                DataBuffer& out) {
    FragmentMarkers markers;
    if (const char* problem = markers.set(beginMarker, endMarker, charset)) {
        m_log.LogError(problem);
        return -1;
    }
    if (!m_file.setFilePointerAbsolute(m_fragmentPos, &m_log)) {
        m_log.LogError("Unable to set file pointer to scanning start point.");
        m_log.LogDataInt64("position", m_fragmentPos);
        return -1;
    }
    // Fragments are mostly short and follow each other: little is read at first, and what was too much stays in the
    // file's buffer.
    constexpr unsigned int kFirstPiece = 4096, kMaxPiece = 1 << 20;
    long long pos = m_fragmentPos;  // of the first byte in `out`
    bool hasBegun = false;
    unsigned int searched = 0;  // no end marker begins before that
    m_endOfFile = false;
    for (unsigned int piece = kFirstPiece; !m_endOfFile; piece = std::min(piece * 2, kMaxPiece)) {
        if (!readHeld(piece, out)) {
            m_log.LogError("Failed to read next chunk.");
            return -1;
        }
        if (!hasBegun) {
            const unsigned int begin = markers.findBegin(out);
            hasBegun = begin != kAbsent;
            const unsigned int passed = hasBegun ? begin : markers.beginOfRest(out);
            out.removeHead(passed);
            pos += passed;
            if (!hasBegun) continue;
            searched = markers.unit();  // the two may overlap
        }
        const unsigned int end = markers.findEnd(out, searched);
        if (end != kAbsent) {
            out.shorten(out.getSize() - end - markers.endSize());
            m_fragmentPos = pos + out.getSize();
            return 1;
        }
        searched = markers.endOfRest(out);
    }
    m_log.LogInfo(hasBegun ? "Found begin marker, but hit EOF before finding the end marker."
                           : "Did not find the next begin marker.");
    return 0;
}

int ClsFileAccess::ReadNextFragment(bool startAtBeginning, const XString& beginMarker, const XString& endMarker,
                                    const XString& charset, ClsStringBuilder& out) {
    MethodCall call(*this, "ReadNextFragment");
    if (startAtBeginning) m_fragmentPos = 0;
    if (m_log.m_verboseLogging) {
        m_log.LogDataBool("startAtBeginning", startAtBeginning);
        m_log.LogDataX("beginMarker", beginMarker);
        m_log.LogDataX("endMarker", endMarker);
        m_log.LogDataX("charset", charset);
        m_log.LogDataInt64("startingFileOffset", m_fragmentPos);
    }
    DataBuffer fragment;
    const int found = findFragment(beginMarker, endMarker, charset, fragment);
    if (found == 1) out.m_str.appendFromEncodingDb(fragment, charset.getUtf8(), &m_log);
    return found;
}

int ClsFileAccess::replaceStrings(const XString& path, const XString& charsetName, const XString& existing,
                                  const XString& replacement) {
    DataBuffer text, from, to, changed;
    if (!text.loadFileX(path, m_log)) return -1;
    _zvCharset charset;
    charset.setByName(charsetName.getUtf8());
    if (const _zvUtf::Mark* const mark = _zvUtf::markAt(text.getData2(), text.getSize()))
        charset.setByCodePage(mark->codePage);
    const char* problem = nullptr;
    if (existing.isEmpty()) m_log.LogError("The text to replace is empty.");
    if (!existing.getConverted(charset, from))
        problem = "Unable to get str1 in specified charset.";
    else if (from.empty())
        problem = "str1 is empty.";
    else if (!replacement.getConverted(charset, to))
        problem = "Unable to get str2 in specified charset.";
    if (problem) {
        m_log.LogError(problem);
        return -1;
    }
    const unsigned int unit = codeUnitSize(charset.getCodePage());
    int count = 0;
    unsigned int start = 0;
    for (unsigned int at; (at = findText(text, start, from, unit)) != kAbsent; start = at + from.getSize()) {
        if (!changed.append(text.getDataAt2(start), at - start) || !changed.append(to)) return -1;
        ++count;
    }
    m_log.LogDataLong("n", count);
    if (count == 0) return 0;
    const bool ok = changed.append(text.getDataAt2(start), text.getSize() - start) &&
                    FileSys::writeFileX(path, changed.getData2(), changed.getSize(), &m_log);
    return ok ? count : -1;
}

int ClsFileAccess::ReplaceStrings(const XString& path, const XString& charset, const XString& existing,
                                  const XString& replacement) {
    MethodCall call(*this, "ReplaceStrings");
    return replaceStrings(path, charset, existing, replacement);
}
