#pragma once

#include <set>
#include <string>
#include <unordered_set>

#include "archive/zip/entries/ZipEntryBase.h"
#include "core/files/EnclosedDir.h"
#include "core/streams/_zvIoParams.h"

class XString;
struct FileStatus;

// Writes entries as files below a directory, and nowhere else. A file that is there stays until the new one has passed
// all checks.
class ZipExtractor {
  public:
    struct Options {
        bool discardPaths = false, overwrite = true, ignoreAccessDenied = false;
    };
    enum Result { kFailed, kFile, kDirectory, kLeftOut };

    ZipExtractor(ZipSystem& system, const XString& dir, const Options& options, ProgressMonitor& monitor, LogBase& log);

    Result extract(ZipEntryBase& entry);
    bool existsOnDisk(const ZipEntryBase& entry);
    bool isNewer(const ZipEntryBase& entry);  // than its file, if there is one; new entries always are

  private:
    bool place(const ZipEntryBase& entry, std::string& name) const;
    bool getStatus(const ZipEntryBase& entry, FileStatus& status);
    Result extractFile(ZipEntryBase& entry, const std::string& name);
    Result notCreated(const ZipEntryBase& entry, const std::string& name);
    Result failedFile(const std::string& name);
    Result failedDir(const std::string& name);
    Result failed(const char* tag, const std::string& name);
    void setTime(const ZipEntryBase& entry, const char* name);
    void hideIfHidden(const ZipEntryBase& entry, const std::string& name) const;
    long long secondsOf(const ZipEntryInfo& info);

    ZipSystem& m_system;
    StringBuffer m_path;
    const Options m_options;
    _zvIoParams m_params;
    LogBase& m_log;
    EnclosedDir m_dir;
    bool m_hasNoDir = false;  // to extract to
    std::set<std::string> m_failedDirs;
    std::unordered_set<std::string> m_files;  // that were written
    uint32_t m_lastDosTime = 0;
    long long m_lastSeconds = -1;  // files of one archive often have the same time
};
