#pragma once

#include <map>
#include <string>

#include "archive/tar/TarReader.h"
#include "core/files/EnclosedDir.h"
#include "core/files/WindowsNames.h"
#include "core/strings/XString.h"

class EnclosedOutput;
class PathFilter;
class ProgressEvent;

// Unpacks an archive into a directory, with the times and rights of the files but without owners.
//
// Nothing gets out of that directory: names that lead up are left out, and a symbolic link becomes an empty file,
// unless a file has its name already. A hard link becomes a second name of the file that it names; when that isn't
// there, the rest is extracted, and the whole fails.
class TarExtractor : public TarReader {
  public:
    struct Settings {
        XString charset{"utf-8"};
        XString untarFromDir{"."};
        XString source;               // the archive's path, if it is a file
        bool noAbsolutePaths = true;  // only without a directory absolute names can stay so
        bool discardPaths = false;
        bool suppressOutput = false;
        bool debugLog = false;  // a line for each entry
    };
    // All of them have to outlive the object. The event may be null.
    TarExtractor(const Settings& settings, const PathFilter& filter, ProgressEvent* event);
    ~TarExtractor() override;

    bool m_extracts;     // otherwise entries are only counted; as the settings say at first
    int m_count = 0;     // entries that weren't skipped
    int m_maxCount = 0;  // ends the reading early unless it is 0

  private:
    bool beginEntry(const TarHeader& header, _zvOutput*& sink, LogBase& log) override;
    bool endEntry(const TarHeader& header, LogBase& log) override;
    bool isComplete(LogBase& log) const override;

    bool place(const StringBuffer& name, XString& relative) const;
    void toLocal(XString& relative);
    std::string pathOf(const StringBuffer& name) const;
    std::string& originOf(const XString& relative);
    const char* noFile() const;
    void logSkipped(const char* reason, LogBase& log);
    bool openDir(LogBase& log);
    bool createDir(const TarHeader& header, const XString& path, LogBase& log);
    bool createFile(const TarHeader& header, const XString& path, _zvOutput*& sink, LogBase& log);
    bool createLink(const TarHeader& header, LogBase& log);
    bool openFile(const TarHeader& header, _zvOutput*& sink, LogBase& log);

    const Settings& m_settings;
    const PathFilter& m_filter;
    ProgressEvent* const m_event;
    EnclosedDir m_dir;
    WindowsTree m_windowsTree;
    XString m_name;                                // of the present entry, below the directory
    bool m_counts = false;                         // the entry does
    EnclosedOutput* m_file = nullptr;              // the one that is being written; owned
    std::map<std::string, std::string> m_origins;  // which entry each file is, when directories are left out
    int64_t m_numSkipped = 0;
    bool m_lacksData = false;  // of a file whose content stands with another name
};
