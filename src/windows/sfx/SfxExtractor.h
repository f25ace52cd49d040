#pragma once

#include <vector>

#include "core/files/EnclosedDir.h"
#include "windows/sfx/SimpleArchive.h"

// Puts the entries of a self-extracting program's archive into a directory, and nowhere else. A file that exists is
// replaced only by a complete one.
class SfxExtractor {
  public:
    // The reader is open, and has been given the password. The monitor, which may be null, is told of each entry.
    SfxExtractor(SimpleArchive::Reader& reader, ProgressMonitor* monitor, LogBase& log)
        : m_reader(reader), m_monitor(monitor), m_log(log) {}

    // An empty directory is the current one. The first entry that fails ends it; those before it stay.
    bool extractAll(const char* dir);

    // Asked for before extractAll. Then removeExtracted takes away the files, and the directories that were made for
    // them and hold nothing else.
    void keepTrack() { m_keepsTrack = true; }
    void removeExtracted();

  private:
    enum Outcome { kFailed, kEnd, kExtracted, kDirCreated, kSkipped, kPassedOver };

    Outcome extractSaToFile(XString& path);
    Outcome extractDirectory(const SimpleArchive::Entry& entry);
    Outcome extractFile(const SimpleArchive::Entry& entry, const XString& path);
    bool writeDraft(const SimpleArchive::Entry& entry, ZelvaneHandle& file);
    void noteMissingDirsOf(const std::string& name);
    void report(Outcome outcome, const XString& path);
    XString fullPathOf(const std::string& name) const;

    SimpleArchive::Reader& m_reader;
    ProgressMonitor* const m_monitor;
    LogBase& m_log;
    EnclosedDir m_dir;
    XString m_givenDir, m_fullDir;
    bool m_keepsTrack = false;
    std::vector<std::string> m_madeFiles, m_madeDirs;
};
