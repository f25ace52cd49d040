#pragma once

#include <cstdint>
#include <string>
#include <vector>

class FileMatchingSpec;
class LogBase;
class StringBuffer;
class XString;

// Which files the mode of a tree synchronisation copies, by SCP or SFTP. Uploads and downloads number their modes
// differently.
struct SyncRule {
    struct File {
        int64_t size = 0;
        int64_t modified = 0;  // seconds since 1970
    };
    enum Reason { kSkip, kAll, kMissing, kSizeDiffers, kNewer };

    static SyncRule forUpload(int mode, LogBase& log);  // an unknown mode counts as 1
    static bool forDownload(int mode, SyncRule& rule, LogBase& log);

    // `target` is null when the file is missing there.
    Reason decide(const File& source, const File* target) const;

    bool all = false, missing = false, newer = false, otherSize = false;
};

struct LocalEntry {
    std::string name;  // its text, as for a remote file (objects/files/LocalPaths.h)
    bool isDirectory = false;
    SyncRule::File facts;
};

// What an upload takes from one local directory, by name. Links are left out.
bool listLocalEntries(const XString& dir, const FileMatchingSpec& patterns, bool withDirs,
                      std::vector<LocalEntry>& entries, LogBase& log);

// Adds a line to the text of a SyncedFiles property.
void appendSyncedPath(const char* path, StringBuffer& lines);
