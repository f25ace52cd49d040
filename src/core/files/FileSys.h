#pragma once

#include <cstdio>

class DataBuffer;
class ExtPtrArraySb;
class FileMatchingSpec;
class LogBase;
class ProgressMonitor;
class StringBuffer;
class XString;
class ZelvaneFileTime;
class ZelvaneHandle;

// Whole files and directories. Paths are UTF-8; the operations that change the disk take '\' for '/'. Where a log may
// be null, nothing is logged then.
class FileSys {
  public:
    // Why an open failed. Applications see these numbers.
    enum OpenError {
        kNotPermitted = 1,
        kNotFound = 2,
        kOther = 3,  // a refused access (EACCES), too: ask for `refused`
        kExists = 4,
        kIsDirectory = 5,
        kLinkLoop = 6,
        kTooManyOpen = 7,
        kNameTooLong = 8,
        kSystemTooManyOpen = 9,
        kNoDevice = 10,
        kNoMemory = 11,
        kNoSpace = 12,
        kNotADirectory = 13,
        kTooLarge = 14,
        kReadOnlySystem = 15,
        kInUse = 16
    };
    // From errno; refused tells that rights were missing.
    static int openErrorCode(int systemError, bool* refused = nullptr);

    // ---- Questions
    static bool fileExistsX(const XString& path, bool& unableToCheck, LogBase* log);
    static bool fileExistsUtf8(const char* path, LogBase* log, bool* unableToCheck);
    static bool IsExistingDirectory(const XString& path, bool& failed, LogBase* log);
    static unsigned int fileSizeX_32(const XString& path, bool& ok);
    static unsigned int fileSizeUtf8_32(const char* path, bool& ok);
    static long long fileSizeX_64(const XString& path, LogBase* log, bool& ok);
    static long long fileSizeUtf8_64(const char* path, LogBase* log, bool& ok);
    enum PathType {
        kUnknown = -1,
        kMissing = 0,
        kRegularFile = 1,
        kDirectory = 2,
        kSymbolicLink = 3,
        kShortcut = 4,
        kSpecial = 99
    };
    static int filePathType(const XString& path, bool noFollow, LogBase& log);
    static int getUnixPerms(const XString& path, bool& ok);  // the whole mode word
    static void getCurrentDir(XString& out);
    static bool checkOpenForRead(const XString& path, LogBase* log);
    static bool isSameFile(const char* path1, const char* path2);  // false when either is missing

    static bool GetFileLastModTimeGmt(const XString& path, ZelvaneFileTime& out, LogBase* log);
    static bool GetFileCreateTimeGmt(const XString& path, ZelvaneFileTime& out, LogBase* log);
    static bool GetFileLastAccessGmt(const XString& path, ZelvaneFileTime& out, LogBase* log);
    static unsigned int fileLastModUnix32(const XString& path, LogBase* log);  // 0 when it can't be told

    // ---- Changes
    static bool deleteFileX(const XString& path, LogBase* log);  // an empty directory, too
    static bool deleteFileUtf8(const char* path, LogBase* log);
    // For whoever gives a written file its name: false when memory was short for some of it (MemoryWatch.h).
    static bool checkWhole(LogBase* log);
    // Also to another file system. An existing target is replaced at once or not at all.
    static bool moveFileX(const XString& from, const XString& to, LogBase* log);
    static bool moveFileUtf8(const char* from, const char* to, LogBase* log);
    // A file copied onto itself stays as it is.
    static bool copyFileX(const XString& from, const XString& to, bool failIfExists, LogBase* log);
    static bool createDir(const XString& path, LogBase* log);  // a directory that exists is a success
    static bool deleteDir(const XString& path, LogBase* log);
    static bool setCurrentDir(const XString& path);
    static bool setPerm(const char* path, unsigned int mode, LogBase* log);
    // Sets the times of the last access and the last change.
    static bool setFileTimeGmt(const XString& path, const ZelvaneFileTime& t, LogBase* log);
    static bool setFileTimeGmt_3(const XString& path, const ZelvaneFileTime& create, const ZelvaneFileTime& access,
                                 const ZelvaneFileTime& modified, LogBase* log);
    static bool symlinkCreate(const XString& target, const XString& linkPath, LogBase& log);
    static bool symlinkTarget(const XString& linkPath, XString& out, LogBase& log);

    // ---- Opens. Each gives a new handle or null, or opens the caller's; a failure sets code and, when asked, refused.
    static ZelvaneHandle* openFileLinux(const XString& path, const char* mode, int& code, LogBase* log,
                                        bool* refused = nullptr);
    // Reads and writes a file that keeps its content; a missing one is created for its owner alone.
    static ZelvaneHandle* openFileLinuxRandomAccess(const XString& path, int& code, LogBase* log,
                                                    bool* refused = nullptr);
    // Creates a file that nobody else can have prepared; fails with kExists when anything has the name.
    static ZelvaneHandle* createExclusive(const XString& path, int& code, LogBase* log, int mode = 0600);
    static ZelvaneHandle* openForReadOnly(const XString& path, int& code, LogBase* log, bool* refused = nullptr);
    static ZelvaneHandle* openForWriteOnly(const XString& path, int& code, LogBase* log, bool* refused = nullptr);
    static ZelvaneHandle* openForReadWrite(const XString& path, int& code, LogBase* log, bool* refused = nullptr);
    static ZelvaneHandle* openForAppend(const XString& path, int& code, LogBase* log, bool* refused = nullptr);
    static ZelvaneHandle* openDirForRead(const XString& path, int& code, LogBase* log, bool* refused = nullptr);
    static ZelvaneHandle* openDirForReadWrite(const XString& path, int& code, LogBase* log);
    static ZelvaneHandle* getReadOnlyFileOrDirHandle(const XString& path, LogBase* log);

    static bool OpenForRead3(ZelvaneHandle& h, const XString& path, int& code, LogBase* log, bool* refused = nullptr);
    static bool OpenForWrite3(ZelvaneHandle& h, const XString& path, int& code, LogBase* log, bool* refused = nullptr);
    static bool OpenForReadWrite3(ZelvaneHandle& h, const XString& path, int& code, LogBase* log,
                                  bool* refused = nullptr);
    static bool OpenForAppend3(ZelvaneHandle& h, const XString& path, int& code, LogBase* log, bool* refused = nullptr);
    static bool OpenDirForRead3(ZelvaneHandle& h, const XString& path, int& code, LogBase* log,
                                bool* refused = nullptr);
    // For a new content of that size. When there is no room for it, an old file stays whole, and this is false.
    static bool openForContent(ZelvaneHandle& h, const XString& path, long long size, int& code, LogBase* log);

    // ---- Whole files. A true answer means that the system has taken every byte. After a failure, a file that existed
    // is as it was, and no new one stays. What is replaced keeps its rights and links.
    static bool writeFileX(const XString& path, const void* data, unsigned int n, LogBase* log);
    static bool writeFileUtf8(const char* path, const char* data, unsigned int n, LogBase* log);
    static bool writeFileUtf8(const char* path, const DataBuffer& data, LogBase* log);
    // For secrets: a new file is its owner's alone.
    static bool writePrivateFile(const XString& path, const void* data, unsigned int n, LogBase* log);
    // Replaces the file at once or not at all, so that nobody ever reads half of it, whatever happens to this process.
    static bool writeFileWithHeaderX(const XString& path, const char* header, unsigned int headerLen, const char* data,
                                     unsigned int n, LogBase* log);
    static bool appendFileX(const XString& path, const char* data, unsigned int n, LogBase* log);
    static bool appendStringToFile(const char* path, const char* text, LogBase* log);
    // By a number of _zvHash. The monitor's total becomes the file's size.
    static bool hashFile(int hashId, const char* path, DataBuffer& digest, ProgressMonitor* monitor, LogBase& log);

    // ---- Open files
    static bool ReadBytes(ZelvaneHandle& h, unsigned int n, DataBuffer& out, LogBase& log);
    // Appends all that is left, whatever size the file claims: pipes and the files of /proc say 0.
    static bool readToEnd(ZelvaneHandle& h, DataBuffer& out, LogBase& log);
    static bool WriteBytes(ZelvaneHandle& h, const unsigned char* data, unsigned int n, LogBase& log);
    static bool writeToOpenFile(ZelvaneHandle& h, const char* data, unsigned int n, LogBase* log);
    // A source that ends early ends the copy, with success.
    static bool copyFileData(ZelvaneHandle& from, ZelvaneHandle& to, long long n, bool checkAbort,
                             ProgressMonitor* monitor, LogBase* log);
    static bool CopyToHandle(const XString& path, long long offset, long long n, ZelvaneHandle& to, bool checkAbort,
                             ProgressMonitor* monitor, LogBase* log);

    // ---- Trees and patterns
    // Links are never followed. They stay, as does what spec skips, and with them the directories above.
    static bool deleteTreeUtf8(const char* dir, FileMatchingSpec& spec, LogBase& log);
    static void deleteMatchingUtf8(const char* pathOrPattern, bool listOnly, LogBase& log);

    // ---- Names
    static void getFinalFilenamePartLinuxUtf8(const char* path, XString& out);
    static void getFinalFilenamePartLinuxSb(const char* path, StringBuffer& out);

    // Temporary files: TMPDIR, else /tmp; on Windows the user's directory for them. A name is free only at the moment
    // of the check, so who writes the file at once takes WriteTempFile or createExclusive.
    static void GetTemporaryPath(XString& out);
    static void AppendRandomStr(StringBuffer& sb);
    static bool GetTempFilename3(const XString& baseName, const XString& dir, XString& out, LogBase& log);
    static bool GetTempFilename2(const XString& baseName, XString& out, LogBase& log);
    static bool GetTempFilename3Utf8(const char* baseName, const char* dir, StringBuffer& out, LogBase& log);
    static bool GetTempFilename2Utf8(const char* baseName, StringBuffer& out, LogBase& log);
    static bool GetTemporaryFilename(const XString& dir, const XString& baseName, XString& out, LogBase& log);
    static bool WriteTempFile(const XString& dir, const XString& baseName, const char* data, unsigned int n,
                              XString& out, LogBase* log);
};

// 0, or -1 after any failure to read or write; a file is never copied onto itself. The target stays as it is when the
// source can't be read.
int linuxCopyFile(const char* from, const char* to);
int zv_utime(const char* path, unsigned int t);
