#pragma once

#include "core/base/ClsBase.h"
#include "core/strings/XString.h"
#include "ssh/sftp/entries/_zvSFtpFile.h"

class ClsDateTime;

// One entry of a remote directory. It never changes once the application has it, so its members take no lock. What the
// server hasn't told is 0, false or empty.
class ClsSFtpFile : public ClsBase {
  public:
    static ClsSFtpFile* createNewCls();
    void loadSFtpFile(const _zvSFtpFile& entry) { m_entry = entry; }

    void get_Filename(XString& out) const { out.setFromUtf8(m_entry.m_name.c_str()); }
    int64_t get_Size64() const { return attrs().m_size; }
    int get_Size32() const { return attrs().m_size >> 32 ? -1 : static_cast<int>(attrs().m_size); }
    void get_SizeStr(XString& out) const;
    int get_Permissions() const { return static_cast<int>(attrs().m_permissions); }
    int get_Uid() const { return static_cast<int>(attrs().m_uid); }
    int get_Gid() const { return static_cast<int>(attrs().m_gid); }
    void get_Owner(XString& out) const { out.setFromUtf8(attrs().m_owner.c_str()); }
    void get_Group(XString& out) const { out.setFromUtf8(attrs().m_group.c_str()); }

    void get_FileType(XString& out) const { out.setFromUtf8(attrs().typeName()); }
    bool get_IsRegular() const { return attrs().m_type == Attr::kRegular; }
    bool get_IsDirectory() const { return attrs().m_type == Attr::kDirectory; }
    bool get_IsSymLink() const { return attrs().m_type == Attr::kSymLink; }

    // ---- From protocol version 5 on ----
    bool get_IsReadOnly() const { return hasBit(Attr::kReadOnly); }
    bool get_IsSystem() const { return hasBit(Attr::kSystem); }
    bool get_IsHidden() const { return hasBit(Attr::kHidden); }
    bool get_IsCaseInsensitive() const { return hasBit(Attr::kCaseInsensitive); }
    bool get_IsArchive() const { return hasBit(Attr::kArchive); }
    bool get_IsEncrypted() const { return hasBit(Attr::kEncrypted); }
    bool get_IsCompressed() const { return hasBit(Attr::kCompressed); }
    bool get_IsSparse() const { return hasBit(Attr::kSparse); }
    bool get_IsAppendOnly() const { return hasBit(Attr::kAppendOnly); }
    bool get_IsImmutable() const { return hasBit(Attr::kImmutable); }
    bool get_IsSync() const { return hasBit(Attr::kSync); }

    // ---- In local time; one that is missing is the current one. Objects are the caller's. ----
    void get_LastAccessTime(ZelvaneSysTime& out) const { getTime(attrs().m_atime, out); }
    void get_LastAccessTimeStr(XString& out) const { getTimeText(attrs().m_atime, out); }
    ClsDateTime* GetLastAccessDt() const { return newDateTime(attrs().m_atime); }
    void get_CreateTime(ZelvaneSysTime& out) const { getTime(attrs().m_createTime, out); }
    void get_CreateTimeStr(XString& out) const { getTimeText(attrs().m_createTime, out); }
    ClsDateTime* GetCreateDt() const { return newDateTime(attrs().m_createTime); }
    void get_LastModifiedTime(ZelvaneSysTime& out) const { getTime(attrs().m_mtime, out); }
    void get_LastModifiedTimeStr(XString& out) const { getTimeText(attrs().m_mtime, out); }
    ClsDateTime* GetLastModifiedDt() const { return newDateTime(attrs().m_mtime); }

  private:
    static constexpr int kClassId = 20;
    using Attr = SFtpFileAttr;

    ClsSFtpFile() { m_clsType = kClassId; }
    const Attr& attrs() const { return m_entry.m_attrs; }
    bool hasBit(Attr::Bit bit) const { return attrs().m_attribBits & bit; }
    static void getTime(const Attr::Time& time, ZelvaneSysTime& out);
    static void getTimeText(const Attr::Time& time, XString& out);
    static ClsDateTime* newDateTime(const Attr::Time& time);

    _zvSFtpFile m_entry;
};
