#pragma once

#include "core/base/ClsBase.h"
#include "core/strings/XString.h"

class ClsBinData;
class ClsDateTime;
class ClsStream;
class ClsStringBuilder;
class ProgressEvent;
class ProgressMonitor;
class ZelvaneSysTime;
class ZipSystem;

// An application's handle of an entry in a ZIP object. It finds the entry anew in every call; when that is gone,
// numbers are 0, setting does nothing and methods fail. Events may be null.
class ClsZipEntry : public ClsBase {
  public:
    static ClsZipEntry* createNewCls();  // of no archive
    // Null when there is no entry at the index. The caller holds the system's lock.
    static ClsZipEntry* createNewZipEntry(ZipSystem& system, unsigned int index);
    ~ClsZipEntry() override;

    // ---- Properties ----
    int get_EntryID() const;
    int get_EntryType() const;
    void get_FileName(XString& out) const;
    void put_FileName(const XString& name);
    void get_FileNameHex(XString& out) const;
    void get_Comment(XString& out) const;
    void put_Comment(const XString& comment);
    int64_t get_UncompressedLength64() const;
    unsigned int get_UncompressedLength() const;
    void get_UncompressedLengthStr(XString& out) const;
    int64_t get_CompressedLength64() const;
    unsigned int get_CompressedLength() const;
    void get_CompressedLengthStr(XString& out) const;
    int get_CompressionLevel() const;
    void put_CompressionLevel(int level);
    int get_CompressionMethod() const;
    void put_CompressionMethod(int method);
    int get_Crc() const;
    bool get_IsDirectory() const;
    bool get_IsAesEncrypted() const { return get_EncryptionKeyLen() != 0; }
    int get_EncryptionKeyLen() const;
    bool get_TextFlag() const;
    void put_TextFlag(bool on);
    void get_FileDateTime(ZelvaneSysTime& out) const;  // local time
    void put_FileDateTime(const ZelvaneSysTime& time);
    void get_FileDateTimeStr(XString& out) const;
    void put_FileDateTimeStr(const XString& text);
    ClsDateTime* GetDt();
    void SetDt(ClsDateTime& time);

    ClsZipEntry* NextEntry() { return NextMatchingEntry(XString("*")); }
    ClsZipEntry* NextMatchingEntry(const XString& pattern);

    // ---- The content ----
    bool Inflate(DataBuffer& out, ProgressEvent* event);
    bool UnzipToBd(ClsBinData& out, ProgressEvent* event);
    bool UnzipToString(int lineEnds, const XString& charset, XString& out, ProgressEvent* event);
    bool UnzipToSb(int lineEnds, const XString& charset, ClsStringBuilder& out, ProgressEvent* event);
    bool UnzipToStream(ClsStream& stream, ProgressEvent* event);
    bool Extract(const XString& dir, ProgressEvent* event);
    bool ExtractInto(const XString& dir, ProgressEvent* event);
    bool ReplaceData(const DataBuffer& data);
    bool ReplaceString(const XString& text, const XString& charset);
    bool AppendData(const DataBuffer& data, ProgressEvent* event);
    bool AppendString(const XString& text, const XString& charset, ProgressEvent* event);

    // ---- The bytes as an opened archive stores them ----
    bool Copy(DataBuffer& out);
    bool CopyToBase64(XString& out);
    bool CopyToHex(XString& out);

    // ---- For the ZIP object ----
    static constexpr char kGone[] = "The entry is no longer in its archive, or that is closed.";
    unsigned int id() const { return m_id; }
    bool extract(const XString& dir, bool discardPaths, ProgressMonitor& monitor, LogBase& log);
    static bool toBytes(const XString& text, const char* charset, DataBuffer& out, LogBase& log);

  private:
    class Found;
    class Call;
    ClsZipEntry(ZipSystem* system, unsigned int id, unsigned int index);

    ZipSystem* const m_system;  // one counted reference, or null
    const unsigned int m_id;
    mutable unsigned int m_index;  // where the entry was last; the system's lock guards it
};
