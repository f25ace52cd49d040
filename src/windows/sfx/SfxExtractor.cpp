#include "windows/sfx/SfxExtractor.h"

#include "core/files/_zvFilePath.h"
#include "core/files/FileSys.h"
#include "core/files/ZelvaneHandle.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "core/platform/FileStatus.h"
#include "core/platform/SystemFiles.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/OutputNull.h"

using SimpleArchive::Entry;

namespace {

class OpenFile : public _zvOutput {
  public:
    explicit OpenFile(ZelvaneHandle& file) : m_file(file) {}
    bool _writeBytes(const char* data, unsigned int n, _zvIoParams&, LogBase& log) override {
        return m_file.writeFile64(data, n, nullptr, &log);
    }

  private:
    ZelvaneHandle& m_file;
};

ZelvaneFileTime utcOf(const Entry& entry) {
    ZelvaneFileTime time = entry.localTime;
    time.fromLocalFileTime();
    return time;
}

}  // namespace

// Only for names that the enclosed directory has taken.
XString SfxExtractor::fullPathOf(const std::string& name) const {
    return XString((m_fullDir.getUtf8() + ("/" + name)).c_str());
}

bool SfxExtractor::extractAll(const char* dir) {
    m_givenDir.setFromUtf8(dir);
    m_givenDir.trim2();
    const XString wanted(m_givenDir.isEmpty() ? "." : m_givenDir.getUtf8());
    _zvFilePath::GetFullPathname(wanted, m_fullDir);
    if (m_fullDir.isEmpty() || !m_dir.open(m_fullDir.getUtf8(), m_log))
        return failWith(m_log, "Failed to ensure directory exists.");

    Outcome outcome;
    do {
        XString path;
        outcome = extractSaToFile(path);
        report(outcome, path);
    } while (outcome != kEnd && outcome != kFailed);
    m_dir.finishDirTimes();
    return outcome == kEnd;
}

void SfxExtractor::report(Outcome outcome, const XString& path) {
    const auto tell = [&](const char* name, const char* event) {
        if (m_log.m_verboseLogging) m_log.LogDataX(name, path);
        if (m_monitor) m_monitor->progressInfo(event, path.getUtf8());
    };
    switch (outcome) {
        case kFailed:
            if (path.isEmpty())
                m_log.LogError("exe extract failed.");
            else
                m_log.LogDataX("failed_at", path);
            return;
        case kSkipped:
            return tell("skipped", "extractExe.Skipped");
        case kDirCreated:
            return tell("dirCreated", "extractExe.DirCreated");
        case kExtracted:
            return tell("extracted", "extractExe.Extracted");
        case kEnd:
        case kPassedOver:
            return;
    }
}

SfxExtractor::Outcome SfxExtractor::extractSaToFile(XString& path) {
    LogContextExitor context(m_log, "extractSaToFile");
    Entry entry;
    if (!m_reader.readEntry(entry)) return kFailed;
    if (entry.type == Entry::kEnd) {
        m_log.LogInfo("Found end of archive.");
        return kEnd;
    }
    if (entry.type != Entry::kDirectory && entry.type != Entry::kFile) return kPassedOver;
    entry.name.erase(0, entry.name.find_first_not_of("/\\"));
    _zvFilePath::CombineDirAndFilepath(m_givenDir, XString(entry.name.c_str()), path);
    return entry.type == Entry::kFile ? extractFile(entry, path) : extractDirectory(entry);
}

SfxExtractor::Outcome SfxExtractor::extractDirectory(const Entry& entry) {
    noteMissingDirsOf(entry.name + '/');
    if (!m_dir.createDir(entry.name.c_str(), m_log)) {
        m_log.LogError("Failed to ensure directory exists.");
        return kFailed;
    }
    m_dir.setDirTime(entry.name.c_str(), utcOf(entry));
    return kDirCreated;
}

bool SfxExtractor::writeDraft(const Entry& entry, ZelvaneHandle& file) {
    OpenFile output(file);
    const bool isWritten = m_reader.readData(output) && file.flushHandle(&m_log);
    const ZelvaneFileTime time = utcOf(entry);
    if (isWritten) file.setFileTime(time, time, time, nullptr);
    return file.closeHandle() && isWritten;
}

SfxExtractor::Outcome SfxExtractor::extractFile(const Entry& entry, const XString& path) {
    const char* const name = entry.name.c_str();
    noteMissingDirsOf(entry.name);
    if (!m_dir.createDirOf(name, m_log)) {
        m_log.LogError("Failed to ensure file can be created.");
        m_log.LogDataX("filename", path);
        return kFailed;
    }
    // The system keeps these open, and makes them again by itself.
    const bool isDispensable = path.endsWithUtf8("Thumbs.db", false);
    const auto cannotOpen = [this] {
        m_log.LogError("Failed to open file.");
        return kFailed;
    };

    StringBuffer draft;
    ZelvaneHandle file;
    if (!m_dir.createDraft(name, draft, file, m_log)) {
        if (!isDispensable || !m_dir.refused()) return cannotOpen();
        OutputNull nowhere;
        return m_reader.readData(nowhere) ? kSkipped : kFailed;
    }
    const bool isWritten = writeDraft(entry, file);
    if (!isWritten || !m_dir.replace(draft.getString(), name, m_log)) {
        m_dir.discard(draft.getString(), m_log);
        if (!isWritten) return kFailed;
        return isDispensable ? kSkipped : cannotOpen();
    }
    if (entry.attributes != Entry::kArchiveAttribute)
        SystemFiles::setAttributes(fullPathOf(entry.name).getUtf8(), entry.attributes);
    if (m_keepsTrack) m_madeFiles.push_back(entry.name);
    return kExtracted;
}

// ---- Taking it away again ----

void SfxExtractor::noteMissingDirsOf(const std::string& name) {
    if (!m_keepsTrack) return;
    LogNull quiet;
    FileStatus status;
    for (size_t end = 0; (end = name.find_first_of("/\\", end + 1)) != std::string::npos;) {
        std::string dir = name.substr(0, end);
        if (!m_dir.getStatus(dir.c_str(), status, quiet)) m_madeDirs.push_back(std::move(dir));
    }
}

// Another program has had the directory meanwhile, so each name must prove again that it leads nowhere else.
void SfxExtractor::removeExtracted() {
    LogNull quiet;
    FileStatus status;
    for (const std::string& name : m_madeFiles) {
        if (!m_dir.isFile(name.c_str(), quiet)) continue;
        SystemFiles::setAttributes(fullPathOf(name).getUtf8(), 0);
        m_dir.discard(name.c_str(), quiet);
    }
    for (auto dir = m_madeDirs.rbegin(); dir != m_madeDirs.rend(); ++dir) {
        if (m_dir.getStatus(dir->c_str(), status, quiet) && status.type == FileStatus::kDirectory)
            FileSys::deleteDir(fullPathOf(*dir), nullptr);
    }
}
