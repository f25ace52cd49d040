#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>

#include "core/strings/StringBuffer.h"

class LogBase;
class ZelvaneFileTime;
class ZelvaneHandle;
struct FileStatus;
struct stat;

// A directory for files whose names come from outside, as from an archive. Nothing is written anywhere else, whatever
// the names say: ".." is refused, and so is a link that lies in the directory and leads out of it.
//
// Names have '/' between their parts; one in front means nothing. The directories that a name needs are made.
//
// On Windows '\' stands between parts too, no link or junction is followed at all, and a part that isn't a plain name
// there is refused (WindowsNames.h).
class EnclosedDir {
  public:
    EnclosedDir() = default;
    ~EnclosedDir();
    EnclosedDir(const EnclosedDir&) = delete;
    EnclosedDir& operator=(const EnclosedDir&) = delete;

    // Comes first. Makes the directory when it is missing; the same one again costs nothing.
    bool open(const char* dir, LogBase& log);

    bool createDir(const char* name, LogBase& log);     // one that exists is a success
    bool createDirOf(const char* name, LogBase& log);   // all but the last part
    bool isFile(const char* name, LogBase& log) const;  // a link is none
    // A file that nobody may write, which a new one could still replace.
    bool isReadOnly(const char* name, LogBase& log) const;
    // Gives a file a second name; the name gets a copy where the file system allows only one.
    bool createLink(const char* name, const char* file, LogBase& log);
    // Of a file, as far as the umask allows; nobody but its owner gets to write it. Windows has nothing like either.
    void setRights(const char* name, unsigned int mode, LogBase& log);
    // Of a directory, if this object made it: others keep theirs. Its owner gets all rights, and where the mode lets
    // nobody enter, whoever may read it may enter.
    void setDirRights(const char* name, unsigned int mode, LogBase& log);
    bool setFileTime(const char* name, const ZelvaneFileTime& time, LogBase& log);
    // Of a directory. As files may still come into it, it gets the time only with finishDirTimes, or when this object
    // ends.
    void setDirTime(const char* name, const ZelvaneFileTime& time);
    void finishDirTimes();

    // Of a file, a directory or a link itself. False when nothing has the name; no directory is made.
    bool getStatus(const char* name, FileStatus& status, LogBase& log) const;

    // ---- Files. One gets its name when it is closed and known to be good; what has the name stays until then.
    // `draft` gets the temporary name beside it that is written; none where the system can do without.
    bool createDraft(const char* name, StringBuffer& draft, ZelvaneHandle& file, LogBase& log);
    bool replace(const char* draft, const char* name, LogBase& log);
    bool m_replacesEmptyDirs = false;  // others are never replaced
    StringBuffer m_source;             // the archive's path: while it is read, nothing is written into it
    enum Placing { kPlaced, kTaken, kNotPlaced };
    Placing placeIfFree(const char* draft, const char* name, LogBase& log);
    void discard(const char* draft, LogBase& log);
    // Whether a file has the name of a draft: one that is left is that of a program that was killed.
    static bool isDraft(const char* name);
    // Whether the last createDraft failed because the system denied the file. A name that isn't allowed here is not
    // that.
    bool refused() const { return m_refused; }

    // Logs why the system's last call has failed, with the whole path, and is false.
    bool fail(const char* message, const char* name, LogBase& log) const;

  private:
    enum Creation { kCreated, kNameTaken, kDenied, kFailed };
    Creation createIfFree(const char* name, ZelvaneHandle& file, LogBase& log);
    bool createUnnamed(const char* name, ZelvaneHandle& file, LogBase& log);
    static bool isFileName(const char* last);
    static void drawDraftName(const char* name, StringBuffer& draft);
    bool copyFile(ZelvaneHandle& from, const char* name, LogBase& log);

    bool m_refused = false;
    std::map<std::string, int64_t> m_dirTimes;  // in seconds
#ifdef _WIN32
    StringBuffer m_path;
    StringBuffer m_top;  // in the long form
    int m_numInUse = 0;  // files that others had open and kept so
#else
    struct Descriptor {
        Descriptor() = default;
        Descriptor(const Descriptor&) = delete;
        Descriptor& operator=(const Descriptor&) = delete;
        ~Descriptor() { take(-1); }
        void take(int other);

        int fd = -1;
    };
    static bool liesIn(int dir, int top);
    int step(int from, const char* part, bool make, LogBase& log) const;
    bool enter(const char* name, bool make, Descriptor& at, LogBase& log) const;
    bool find(const char* name, Descriptor& dir, struct stat& st, LogBase& log) const;

    void noteMade(int dir) const;
    bool rename(const char* from, const char* to) const;  // within m_dir
    unsigned int rightsOfNew();

    StringBuffer m_path;
    Descriptor m_top;
    mutable std::set<std::pair<uint64_t, uint64_t>> m_made;  // device and number
    unsigned int m_rightsOfNew = 0;                          // not known yet
    Placing nameUnnamed(const char* name, bool replaces, LogBase& log);

    StringBuffer m_nameOfDir;
    Descriptor m_dir;      // most files lie where the one before did
    Descriptor m_unnamed;  // the draft without a name; there is one at a time
#endif
};
