#pragma once

#include "archive/LockedSettings.h"
#include "archive/zip/ZipSystem.h"
#include "core/base/MethodCall.h"
#include "core/containers/ExtPtrArrayXs.h"

class ClsBinData;
class ClsStringArray;
class ClsZipEntry;
class ExeImage;
class ProgressEvent;
class ProgressMonitor;
class SfxConfig;
class ZipExtractor;

// A ZIP archive for applications: opened, changed, written and extracted. Nothing changes on the disk before a write.
// Entry objects that it returns are the caller's, and null after a failure. Events may be null.
class ClsZip : public ClsBase, private LockedSettings {
  public:
    static ClsZip* createNewCls();
    ~ClsZip() override;
    ZipSystem* getZipSystem() { return m_system; }

    // ---- Properties ----
    bool get_CaseSensitive() const { return read(m_system->caseSensitive); }
    void put_CaseSensitive(bool on) { write(m_system->caseSensitive, on); }
    bool get_ClearArchiveAttribute() const { return read(m_system->clearArchiveAttribute); }
    void put_ClearArchiveAttribute(bool on) { write(m_system->clearArchiveAttribute, on); }
    bool get_ClearReadOnlyAttr() const { return read(m_system->clearReadOnlyAttr); }
    void put_ClearReadOnlyAttr(bool on) { write(m_system->clearReadOnlyAttr, on); }
    bool get_DiscardPaths() const { return read(m_system->discardPaths); }
    void put_DiscardPaths(bool on) { write(m_system->discardPaths, on); }
    bool get_IgnoreAccessDenied() const { return read(m_system->ignoreAccessDenied); }
    void put_IgnoreAccessDenied(bool on) { write(m_system->ignoreAccessDenied, on); }
    bool get_OverwriteExisting() const { return read(m_system->overwriteExisting); }
    void put_OverwriteExisting(bool on) { write(m_system->overwriteExisting, on); }
    bool get_TextFlag() const { return read(m_system->textFlag); }
    void put_TextFlag(bool on) { write(m_system->textFlag, on); }
    bool get_Zipx() const { return read(m_system->zipx); }
    void put_Zipx(bool on) { write(m_system->zipx, on); }
    int get_EncryptKeyLength() const { return read(m_system->keyLength); }
    void put_EncryptKeyLength(int value) {
        write(m_system->keyLength, value);
        setExeNumber("KeyLength", value);
    }
    int get_OemCodePage() const { return read(m_system->oemCodePage); }
    void put_OemCodePage(int value);
    void get_AppendFromDir(XString& out) const { read(m_appendFromDir, out); }
    void put_AppendFromDir(const XString& text) { write(m_appendFromDir, text); }
    void get_FileName(XString& out) const { read(m_fileName, out); }
    void put_FileName(const XString& text) { write(m_fileName, text); }
    void get_Comment(XString& out) const { read(m_comment, out); }
    void put_Comment(const XString& text) {
        write(m_comment, text);
        write(m_isCommentSet, true);
    }
    void get_DecryptPassword(XString& out) const { read(m_system->decryptPassword, out); }
    void put_DecryptPassword(const XString& text) { write(m_system->decryptPassword, text); }
    void get_EncryptPassword(XString& out) const { read(m_system->encryptPassword, out); }
    void put_EncryptPassword(const XString& text) { write(m_system->encryptPassword, text); }
    void get_TempDir(XString& out) const { read(m_system->tempDir, out); }
    void put_TempDir(const XString& text) { write(m_system->tempDir, text); }
    void get_PathPrefix(XString& out) const { read(m_system->pathPrefix, out); }
    void put_PathPrefix(const XString& text);
    void get_PwdProtCharset(XString& out) const { read(m_system->pwdProtCharset, out); }
    void put_PwdProtCharset(const XString& text);
    void get_ZipxDefaultAlg(XString& out) const { read(m_system->zipxDefaultAlg, out); }
    void put_ZipxDefaultAlg(const XString& text);
    int get_Encryption() const;
    void put_Encryption(int kind) {
        write(m_system->encryption, kind);
        write(m_system->isEncryptionChosen, true);
        setExeNumber("Encryption", kind != 0);
    }
    bool get_PasswordProtect() const { return read(m_system->encryption) == Zip::kTraditional; }
    void put_PasswordProtect(bool on);
    int get_NumEntries() const;
    int get_FileCount() const;
    bool get_HasZipFormatErrors() const { return false; }
    void SetPassword(const XString& password);
    void SetCompressionLevel(int level);
    void AddNoCompressExtension(const XString& extension);
    void RemoveNoCompressExtension(const XString& extension);
    bool IsNoCompressExtension(const XString& extension);

    // ---- Opening ----
    bool NewZip(const XString& path);
    void CloseZip();
    bool OpenZip(const XString& path, ProgressEvent* event);
    bool OpenFromMemory(const DataBuffer& data) { return openBytes("OpenFromMemory", data); }
    bool OpenFromByteData(const DataBuffer& data) { return openBytes("OpenFromByteData", data); }
    bool OpenBd(ClsBinData& data);
    bool AppendZip(const XString& path);
    bool VerifyPassword();
    bool IsPasswordProtected(const XString& path);

    // ---- Finding entries ----
    ClsZipEntry* FirstEntry();
    ClsZipEntry* FirstMatchingEntry(const XString& pattern);
    ClsZipEntry* GetEntryByID(unsigned int id);
    ClsZipEntry* GetEntryByIndex(int index);
    ClsZipEntry* GetEntryByName(const XString& name);
    bool GetDirectoryAsXML(XString& out);

    // ---- Adding and removing ----
    bool AppendFiles(const XString& pattern, bool recurse, ProgressEvent* event);
    bool AppendFilesEx(const XString& pattern, bool recurse, bool saveExtraPath, bool archiveOnly, bool includeHidden,
                       bool includeSystem, ProgressEvent* event);
    bool AppendMultiple(ClsStringArray& patterns, bool recurse, ProgressEvent* event);
    bool AppendOneFileOrDir(const XString& path, bool saveExtraPath, ProgressEvent* event);
    void SetExclusions(ClsStringArray& patterns);
    ClsStringArray* GetExclusions();
    void ExcludeDir(const XString& name);
    ClsZipEntry* AppendData(const XString& name, const DataBuffer& data);
    ClsZipEntry* AppendBd(const XString& name, ClsBinData& data);
    ClsZipEntry* AppendString(const XString& name, const XString& text);
    ClsZipEntry* AppendString2(const XString& name, const XString& text, const XString& charset);
    ClsZipEntry* AppendDataEncoded(const XString& name, const XString& encoding, const XString& encoded);
    ClsZipEntry* AppendCompressed(const XString& name, const DataBuffer& deflated);
    ClsZipEntry* AppendHex(const XString& name, const XString& deflated);
    ClsZipEntry* AppendBase64(const XString& name, const XString& deflated);
    ClsZipEntry* AppendNew(const XString& name);
    ClsZipEntry* InsertNew(const XString& name, int index);  // at the end, whatever the index
    ClsZipEntry* AppendNewDir(const XString& name);
    bool DeleteEntry(ClsZipEntry& entry);

    // ---- Writing ----
    bool WriteZip(ProgressEvent* event);
    bool WriteZipAndClose(ProgressEvent* event);
    bool WriteToMemory(DataBuffer& out, ProgressEvent* event);
    bool WriteBd(ClsBinData& out, ProgressEvent* event);
    bool QuickAppend(const XString& path, ProgressEvent* event);

    // ---- Extracting. A number is that of the files, or -1. ----
    int Unzip(const XString& dir, ProgressEvent* event) { return UnzipCommon("Unzip", dir, kAll, nullptr, event); }
    int UnzipInto(const XString& dir, ProgressEvent* event) {
        return UnzipCommon("UnzipInto", dir, kFlat, nullptr, event);
    }
    int UnzipNewer(const XString& dir, ProgressEvent* event) {
        return UnzipCommon("UnzipNewer", dir, kNewer, nullptr, event);
    }
    int UnzipMatching(const XString& dir, const XString& pattern, bool, ProgressEvent* event) {
        return UnzipCommon("UnzipMatching", dir, kAll, &pattern, event);
    }
    int UnzipMatchingInto(const XString& dir, const XString& pattern, bool, ProgressEvent* event) {
        return UnzipCommon("UnzipMatchingInto", dir, kFlat, &pattern, event);
    }
    bool Extract(const XString& dir, ProgressEvent* event) {
        return UnzipCommon("Extract", dir, kAll, nullptr, event) >= 0;
    }
    bool ExtractInto(const XString& dir, ProgressEvent* event) {
        return UnzipCommon("ExtractInto", dir, kFlat, nullptr, event) >= 0;
    }
    bool ExtractNewer(const XString& dir, ProgressEvent* event) {
        return UnzipCommon("ExtractNewer", dir, kNewer, nullptr, event) >= 0;
    }
    bool ExtractMatching(const XString& dir, const XString& pattern, ProgressEvent* event) {
        return UnzipCommon("ExtractMatching", dir, kAll, &pattern, event) >= 0;
    }
    bool ExtractOne(ClsZipEntry& entry, const XString& dir, ProgressEvent* event);

#ifdef _WIN32
    // ---- Self-extracting programs, in windows/zip. Their properties are keys of an SfxConfig. ----
    void get_AutoRun(XString& out) const { getExeText("SetupExe", out); }
    void put_AutoRun(const XString& text) { setExeText("SetupExe", text); }
    void get_AutoRunParams(XString& out) const { getExeText("SetupExeArgs", out); }
    void put_AutoRunParams(const XString& text) { setExeText("SetupExeArgs", text); }
    void get_ExeDefaultDir(XString& out) const { getExeText("DefaultDir", out); }
    void put_ExeDefaultDir(const XString& text) { setExeText("DefaultDir", text); }
    void get_ExeIconFile(XString& out) const { getExeText("IconFile", out); }
    void put_ExeIconFile(const XString& text) { setExeText("IconFile", text); }
    void get_ExeTitle(XString& out) const { getExeText("MainTitle", out); }
    void put_ExeTitle(const XString& text) { setExeText("MainTitle", text); }
    void get_ExeUnzipCaption(XString& out) const { getExeText("MainCaption", out); }
    void put_ExeUnzipCaption(const XString& text) { setExeText("MainCaption", text); }
    void get_ExeUnzipDir(XString& out) const { getExeText("UnzipDir", out); }
    void put_ExeUnzipDir(const XString& text) { setExeText("UnzipDir", text); }
    bool get_AutoTemp() const { return isExeSwitchOn("AutoTemp"); }
    void put_AutoTemp(bool on) { setExeNumber("AutoTemp", on); }
    bool get_ExeFinishNotifier() const { return isExeSwitchOn("ShowFin"); }
    void put_ExeFinishNotifier(bool on) { setExeNumber("ShowFin", on); }
    bool get_ExeNoInterface() const { return !isExeSwitchOn("ShowMain"); }
    void put_ExeNoInterface(bool on) { setExeNumber("ShowMain", !on); }
    bool get_ExeSilentProgress() const { return !isExeSwitchOn("ShowProgress"); }
    void put_ExeSilentProgress(bool on) { setExeNumber("ShowProgress", !on); }
    bool get_ExeWaitForSetup() const { return isExeSwitchOn("WaitForSetup"); }
    void put_ExeWaitForSetup(bool on) { setExeNumber("WaitForSetup", on); }
    void get_ExeXmlConfig(XString& out) const;
    void put_ExeXmlConfig(const XString& xml);
    bool GetExeConfigParam(const XString& key, XString& out) const { return getExeText(key.getUtf8(), out); }
    void SetExeConfigParam(const XString& key, const XString& text) { setExeText(key.getUtf8(), text); }

    bool WriteExe(const XString& path, ProgressEvent* event);
    bool WriteExe2(const XString& exePath, const XString& outPath, bool encrypt, int keyLength, const XString& password,
                   ProgressEvent* event);
    bool WriteExeToMemory(DataBuffer& out, ProgressEvent* event);
    bool ExtractExe(const XString& exePath, const XString& dir, ProgressEvent* event);

    // ---- Archives among the resources of a program ----
    bool AddEmbedded(const XString& exePath, const XString& name, const XString& zipPath);
    bool ReplaceEmbedded(const XString& exePath, const XString& name, const XString& zipPath);
    bool RemoveEmbedded(const XString& exePath, const XString& name);
    bool OpenEmbedded(const XString& exePath, const XString& name);
    bool OpenMyEmbedded(const XString& name);
#endif

    // ---- For other objects, which hold the ZipSystem's lock ----
    bool newZip(const XString& path, LogBase& log);
    bool openZip(const XString& path, bool keepEntries, LogBase& log);
    bool openFromMemory(const void* data, unsigned int n, LogBase& log);
    bool appendData2(const XString& name, const void* data, unsigned int n, LogBase& log);
    bool writeZip(ProgressEvent* event, LogBase& log);
    bool writeToMemory(DataBuffer& out, ProgressEvent* event, LogBase& log);

  private:
    // The frame of a public method, with the lock that the entries have, too.
    class Call : public MethodCall {
      public:
        Call(ClsZip& zip, const char* name) : MethodCall(zip, name), m_zip(zip), m_systemLock(zip.m_system) {}
        ClsZipEntry* entryAt(unsigned int index);
        ClsZipEntry* addedEntry(bool ok) { return entryAt(m_zip.m_system->numZipEntries() - (ok ? 1 : 0)); }

      private:
        ClsZip& m_zip;
        CritSecExitor m_systemLock;
    };
    class Adding;
    class Writing;
    enum Extraction { kAll, kFlat, kNewer };

    explicit ClsZip(ZipSystem* system);

    bool openBytes(const char* method, const DataBuffer& data);
    bool openFromMemData(std::unique_ptr<ZipArchive> archive, LogBase& log);
    void forgetReadComment();
    bool takeData(const XString& name, DataBuffer& data, LogBase& log);
    bool appendText(const XString& name, const XString& text, const char* charset);
    bool appendCompressed(const XString& name, const DataBuffer& deflated);
    int UnzipCommon(const char* method, const XString& dir, Extraction how, const XString* pattern,
                    ProgressEvent* event);
    bool selectForUnzip(ZipExtractor& extractor, bool onlyNewer, const XString* pattern, ProgressMonitor& monitor,
                        ProgressEvent* event, std::vector<ZipEntryBase*>& selected);
    int unzipSelected(ZipExtractor& extractor, const std::vector<ZipEntryBase*>& selected, ProgressMonitor& monitor,
                      ProgressEvent* event);

#ifdef _WIN32
    struct ExeEncryption;
    SfxConfig& sfxConfig() const;
    bool getExeText(const char* key, XString& out) const;
    void setExeText(const char* key, const XString& text);
    bool isExeSwitchOn(const char* key) const;
    void setExeNumber(const char* key, int value);
    bool writeExeToOutput(_zvOutput& output, ProgressEvent* event);
    bool writeExeToOutput2(DataBuffer& image, _zvOutput& output, const ExeEncryption& encryption, ProgressEvent* event);
    bool extractExe(const XString& exePath, const XString& dir, ProgressEvent* event);
    bool openResource(const ExeImage& exe, const XString& name, const char* notFound);
    mutable std::shared_ptr<SfxConfig> m_sfxConfig;
#else
    void setExeNumber(const char*, int) {}
#endif

    ZipSystem* const m_system;  // one counted reference; its lock guards what follows, too
    XString m_fileName{"unnamed.zip"}, m_appendFromDir{"."}, m_comment;
    XString m_unread;             // the path of a file that the system didn't let OpenZip read, until the next one
    std::string m_storedComment;  // as it was read
    bool m_isCommentSet = false;  // by the application
    bool m_sawZip64 = false;
    std::vector<std::string> m_exclusions;
    ExtPtrArrayXs m_excludedDirs;
};
