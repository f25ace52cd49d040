#pragma once

#include <optional>
#include <string>
#include <vector>

#include "archive/LockedSettings.h"
#include "archive/PathFilter.h"
#include "archive/tar/TarExtractor.h"
#include "archive/tar/TarWriter.h"
#include "core/base/ClsBase.h"
#include "core/streams/_zvOutput.h"

class ClsBinData;
class ProgressMonitorPtr;
class _zvDataSource;
struct GzipHeader;

// TAR archives for applications, also compressed ones.
//
// What is written are the files and directories that were added before, with all that is in these. What is unpacked
// goes into the directory UntarFromDir; it gets no links, owners and permissions. In both directions patterns choose
// the files; see PathFilter.
//
// The object is also an output, into which others write an archive that they decompress: between BeginStreamingUntar
// and FinishStreamingUntar it is unpacked as it arrives. Events may be null.
class ClsTar : public ClsBase, public _zvOutput, private LockedSettings {
  public:
    static ClsTar* createNewCls();
    ~ClsTar() override;

    // ---- Writing: what the headers say ----
    void get_WriteFormat(XString& out) const;
    void put_WriteFormat(const XString& name);  // "gnu", "pax" or "ustar"; an unknown one means the first
    int get_DirMode() const { return read(m_writing.dirMode); }
    void put_DirMode(int mode) { write(m_writing.dirMode, mode); }
    int get_FileMode() const { return read(m_writing.fileMode); }
    void put_FileMode(int mode) { write(m_writing.fileMode, mode); }
    int get_ScriptFileMode() const { return read(m_writing.scriptFileMode); }
    void put_ScriptFileMode(int mode) { write(m_writing.scriptFileMode, mode); }
    int get_UserId() const { return read(m_writing.userId); }
    void put_UserId(int id) { write(m_writing.userId, id); }
    int get_GroupId() const { return read(m_writing.groupId); }
    void put_GroupId(int id) { write(m_writing.groupId, id); }
    void get_UserName(XString& out) const { read(m_writing.userName, out); }
    void put_UserName(const XString& name) { write(m_writing.userName, name); }
    void get_GroupName(XString& out) const { read(m_writing.groupName, out); }
    void put_GroupName(const XString& name) { write(m_writing.groupName, name); }
    // Goes before all names but those that AddFile2 gives.
    void get_DirPrefix(XString& out) const { read(m_dirPrefix, out); }
    void put_DirPrefix(const XString& dir);

    // ---- Writing: what goes in ----
    bool AddFile(const XString& path);
    bool AddFile2(const XString& path, const XString& pathInTar);
    bool AddDirRoot(const XString& dirPath);
    bool AddDirRoot2(const XString& pathPrefix, const XString& dirPath);
    bool ClearDirRootsAndFiles();
    int get_NumDirRoots() const;
    bool GetDirRoot(int index, XString& out);

    bool WriteTar(const XString& path, ProgressEvent* event);
    bool WriteTarGz(const XString& path, ProgressEvent* event);
    bool WriteTarBz2(const XString& path, ProgressEvent* event);
    bool CreateDeb(const XString& controlPath, const XString& dataPath, const XString& debPath);

    // ---- Patterns; two names for each of the first two ----
    void get_MustMatch(XString& out) const { read(m_filter.m_mustMatch, out); }
    void put_MustMatch(const XString& pattern) { write(m_filter.m_mustMatch, pattern); }
    void get_UntarMatchPattern(XString& out) const { get_MustMatch(out); }
    void put_UntarMatchPattern(const XString& pattern) { put_MustMatch(pattern); }
    bool get_MatchCaseSensitive() const { return read(m_filter.m_caseSensitive); }
    void put_MatchCaseSensitive(bool sensitive) { write(m_filter.m_caseSensitive, sensitive); }
    bool get_UntarCaseSensitive() const { return get_MatchCaseSensitive(); }
    void put_UntarCaseSensitive(bool sensitive) { put_MatchCaseSensitive(sensitive); }
    void get_MustNotMatch(XString& out) const { read(m_filter.m_mustNotMatch, out); }
    void put_MustNotMatch(const XString& pattern) { write(m_filter.m_mustNotMatch, pattern); }

    // ---- Reading ----
    void get_Charset(XString& out) const { read(m_reading.charset, out); }
    void put_Charset(const XString& name) { write(m_reading.charset, name); }
    void get_UntarFromDir(XString& out) const { read(m_reading.untarFromDir, out); }
    void put_UntarFromDir(const XString& dir) { write(m_reading.untarFromDir, dir); }
    bool get_NoAbsolutePaths() const { return read(m_reading.noAbsolutePaths); }
    void put_NoAbsolutePaths(bool on) { write(m_reading.noAbsolutePaths, on); }
    bool get_UntarDiscardPaths() const { return read(m_reading.discardPaths); }
    void put_UntarDiscardPaths(bool on) { write(m_reading.discardPaths, on); }
    bool get_UntarDebugLog() const { return read(m_reading.debugLog); }
    void put_UntarDebugLog(bool on) { write(m_reading.debugLog, on); }
    bool get_SuppressOutput() const { return read(m_reading.suppressOutput); }
    void put_SuppressOutput(bool on) { write(m_reading.suppressOutput, on); }
    int get_UntarMaxCount() const { return read(m_untarMaxCount); }
    void put_UntarMaxCount(int count) { write(m_untarMaxCount, count); }
    bool get_CaptureXmlListing() const { return read(m_captureXmlListing); }
    void put_CaptureXmlListing(bool on) { write(m_captureXmlListing, on); }
    void get_XmlListing(XString& out) const;
    void put_XmlListing(const XString& xml);

    // The number of entries, or -1. These want the mark at the end of an archive, which the compressed ones may lack.
    int Untar(const XString& path, ProgressEvent* event);
    int UntarFromMemory(const DataBuffer& data, ProgressEvent* event);
    bool VerifyTar(const XString& path, ProgressEvent* event);
    bool UntarGz(const XString& path, ProgressEvent* event);
    bool UntarBz2(const XString& path, ProgressEvent* event);
    bool UntarZ(const XString& path, ProgressEvent* event);
    // These append the content of the first entry that matches.
    bool UntarFirstMatchingToMemory(const DataBuffer& data, const XString& pattern, DataBuffer& out);
    bool UntarFirstMatchingToBd(const XString& path, const XString& pattern, ClsBinData& out);
    bool ListXml(const XString& path, XString& out, ProgressEvent* event);

    // ---- For other objects, without lock and context ----
    bool BeginStreamingUntar(LogBase& log);
    bool _writeBytes(const char* data, unsigned int n, _zvIoParams& params, LogBase& log) override;
    bool FinishStreamingUntar(LogBase& log);
    // All three steps for a .Z stream. The complaint is logged when that is damaged.
    bool untarLzw(_zvDataSource& source, const char* complaint, _zvIoParams& params, LogBase& log);
    // All of it for a gzip file, whose header is told.
    bool unTarGz(_zvDataSource& source, GzipHeader& header, _zvIoParams& params, LogBase& log);

  private:
    ClsTar();

    // A file, or a directory with all that is in it.
    struct Source {
        std::string path;
        std::optional<std::string> name;  // in the archive; of a directory, what is put in front of the names
    };
    enum Packing { kPlain, kGzip, kBzip2 };
    class Writing;

    bool addDirRoot(const XString& dirPath, const XString& pathPrefix);
    bool writeArchive(const char* methodName, Packing packing, const XString& path, ProgressEvent* event);

    void beginListing(TarReader& reader);
    int untar(_zvDataSource& source, bool extract, ProgressMonitorPtr& monitor, ProgressEvent* event);
    int untarFile(const XString& path, bool extract, ProgressEvent* event);
    bool untarFirstMatching(_zvDataSource& source, const XString& pattern, DataBuffer& out);
    using Unpacker = bool (*)(ClsTar&, _zvDataSource&, _zvIoParams&, LogBase&);
    bool untarCompressed(const char* methodName, Unpacker unpack, const XString& path, ProgressEvent* event);
    bool inflateMembers(_zvDataSource& source, GzipHeader& header, _zvIoParams& params, LogBase& log);

    TarWriter::Settings m_writing;
    XString m_dirPrefix;
    std::vector<Source> m_files, m_dirRoots;
    PathFilter m_filter;
    TarExtractor::Settings m_reading;
    int m_untarMaxCount = 0;
    bool m_captureXmlListing = false;
    StringBuffer m_xmlListing;
    TarExtractor* m_stream = nullptr;  // while an archive streams in; owned
};
