#pragma once

#include "core/base/ClsBase.h"
#include "core/files/ZelvaneHandle.h"
#include "core/strings/XString.h"

class ClsBinData;
class ClsDateTime;
class ClsStringBuilder;

// One open file, and helpers for files and directories that are given by their paths.
//
// The object holds a single file: an open closes the one before. Members that need it fail while none is open.
// Charsets and encodings are given by name; no text gets a byte-order mark unless it is asked for.
class ClsFileAccess : public ClsBase {
  public:
    static ClsFileAccess* createNewCls();

    // ---- The held file ----
    bool get_EndOfFile() const;     // the last read found fewer bytes than it was to read
    int get_FileOpenError() const;  // of the last open: a FileSys::OpenError, or 0
    void get_FileOpenErrorMsg(XString& out) const;
    bool get_LockFileOnOpen() const;  // has an effect on Windows only
    void put_LockFileOnOpen(bool lock);

    bool OpenForRead(const XString& path);
    bool OpenForWrite(const XString& path);      // creates or empties the file
    bool OpenForReadWrite(const XString& path);  // creates a missing one, for its owner alone
    bool OpenForAppend(const XString& path);     // every write goes to the end
    bool FileOpen(const XString& path, unsigned int access, unsigned int shareMode, unsigned int disposition,
                  unsigned int attributes);  // exists on Windows only
    void FileClose();

    // A negative number reads what is left.
    bool FileRead(int maxBytes, DataBuffer& out);
    bool FileReadBd(int maxBytes, ClsBinData& out);  // appends
    // True when the system has taken every byte.
    bool FileWrite(const DataBuffer& bytes);
    bool FileWrite2(const DataBuffer& bytes) { return FileWrite(bytes); }
    bool FileWriteBd(const ClsBinData& data, int offset, int numBytes);  // numBytes 0: to the end
    bool AppendBd(const ClsBinData& data);
    bool AppendAnsi(const XString& text);
    bool AppendText(const XString& text, const XString& charset);
    bool AppendSb(const ClsStringBuilder& text, const XString& charset);
    bool AppendUtf8BOM();
    bool AppendUnicodeBOM();                // of UTF-16LE
    bool FileSeek(int offset, int origin);  // from the start, or with origin 1 from here, with 2 from the end
    bool Truncate();                        // ends the file here

    // The file as numbered blocks, of which the last may be short.
    int GetNumBlocks(int blockSize);  // -1 on failure
    bool ReadBlock(int index, int blockSize, DataBuffer& out);
    bool ReadBlockBd(int index, int blockSize, ClsBinData& out);  // replaces

    // Appends the next piece of the file from a begin marker to an end marker, both included, and answers 1; 0 when
    // there is none, -1 on failure. A marker like <name> also finds the tag with attributes.
    int ReadNextFragment(bool startAtBeginning, const XString& beginMarker, const XString& endMarker,
                         const XString& charset, ClsStringBuilder& out);

    // ---- Whole files ----
    bool ReadEntireFile(const XString& path, DataBuffer& out);
    bool WriteEntireFile(const XString& path, const DataBuffer& bytes);
    bool ReadEntireTextFile(const XString& path, const XString& charset, XString& out);
    bool WriteEntireTextFile(const XString& path, const XString& text, const XString& charset, bool includePreamble);
    bool ReadBinaryToEncoded(const XString& path, const XString& encoding, XString& out);
    bool FileContentsEqual(const XString& path1, const XString& path2);
    // Answers the number of replacements, -1 on failure. A byte-order mark goes before the charset.
    int ReplaceStrings(const XString& path, const XString& charset, const XString& existing,
                       const XString& replacement);
    // Parts are named prefix1.ext, prefix2.ext and so on. Those that an earlier split left behind the last one stay,
    // and ReassembleFile would join them, too.
    bool SplitFile(const XString& path, const XString& partPrefix, const XString& partExtension, int partSize,
                   const XString& destDir);
    bool ReassembleFile(const XString& partsDir, const XString& partPrefix, const XString& partExtension,
                        const XString& outPath);
    // The index with leading zeros, length digits in all, encoded.
    bool GenBlockId(int index, int length, const XString& encoding, XString& out);

    // ---- Files and directories by path ----
    bool FileCopy(const XString& from, const XString& to, bool failIfExists);
    bool FileRename(const XString& from, const XString& to);
    bool FileDelete(const XString& path);
    bool FileExists(const XString& path);                          // directories count
    int FileExists3(const XString& path);                          // 1 or 0; -1 when it can't be told
    int FileSize(const XString& path, bool* succeeded = nullptr);  // the low 32 bits; 0 when it can't be told, as below
    long long FileSize64(const XString& path, bool* succeeded = nullptr);
    bool FileSizeStr(const XString& path, XString& out);
    int FileType(const XString& path);  // a FileSys::PathType, of what a link leads to
    bool SymlinkCreate(const XString& target, const XString& linkPath);
    bool SymlinkTarget(const XString& linkPath, XString& out);
    // 0 last change, 1 last access, 2 creation. In UTC; the caller's; null on failure.
    ClsDateTime* GetFileTime(const XString& path, int which);
    ClsDateTime* GetLastModified(const XString& path);
    bool SetFileTimes(const XString& path, const ClsDateTime& create, const ClsDateTime& lastAccess,
                      const ClsDateTime& lastModified);
    bool SetLastModified(const XString& path, const ClsDateTime& date);
    bool GetTempFilename(const XString& dir, const XString& prefix, XString& out);

    void get_CurrentDir(XString& out) const;  // of the process
    bool SetCurrentDir(const XString& path);
    bool DirCreate(const XString& path);  // one level
    bool DirDelete(const XString& path);  // an empty one
    bool DirEnsureExists(const XString& path);
    bool DirAutoCreate(const XString& filePath);  // the directories in which the file lies
    bool TreeDelete(const XString& path);

    // ---- Parts of a path; always true ----
    bool GetFileName(const XString& path, XString& out);
    bool GetDirectoryName(const XString& path, XString& out);
    bool GetExtension(const XString& path, XString& out);  // with its dot; the whole name when it has none
    bool GetFileNameWithoutExtension(const XString& path, XString& out);

  private:
    using Open = bool (*)(ZelvaneHandle& h, const XString& path, int& code, LogBase* log, bool* refused);
    bool openFile(const char* method, const XString& path, Open open);
    bool openUnshared(const XString& path, Open open);
    bool endOpening(bool ok);
    void forgetFile();
    bool readHeld(unsigned int n, DataBuffer& out);
    bool writeHeld(const void* data, unsigned int n);
    bool appendText(const XString& text, const char* charset);
    // False, with the reason in the log, when nothing of the text can be written.
    bool convert(const XString& text, const char* charset, bool withMark, DataBuffer& bytes);
    bool readBlock(int index, int blockSize, DataBuffer& out);
    int findFragment(const XString& beginMarker, const XString& endMarker, const XString& charset, DataBuffer& out);
    int replaceStrings(const XString& path, const XString& charset, const XString& existing,
                       const XString& replacement);
    bool splitFile(const XString& path, const XString& prefix, const XString& extension, int partSize,
                   const XString& destDir);
    bool reassemble(const XString& partsDir, const XString& prefix, const XString& extension, const XString& outPath);
    ClsDateTime* fileTime(const char* method, const XString& path, int which);

    ZelvaneHandle m_file;
    bool m_endOfFile = false;
    bool m_lockFileOnOpen = false;
    int m_openError = 0;
    XString m_openErrorMsg;
    long long m_fragmentPos = 0;  // where the next search for a fragment starts
};
