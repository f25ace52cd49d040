#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "ssh/transport/SshMessage.h"

class ZelvaneSysTime;

// The attributes of a file as SFTP sends them, in the layouts of versions 3 to 6. A plain value.
struct SFtpFileAttr {
    // Which fields are there. One that the version doesn't have adds nothing to a block.
    enum Flag : unsigned int {
        kSize = 0x1,
        kUidGid = 0x2,
        kPermissions = 0x4,
        kAccessTime = 0x8,  // in version 3 with the time of the last change
        kCreateTime = 0x10,
        kModifyTime = 0x20,
        kAcl = 0x40,
        kOwnerGroup = 0x80,
        kSubsecondTimes = 0x100,
        kBits = 0x200,
        kAllocationSize = 0x400,
        kTextHint = 0x800,
        kMimeType = 0x1000,
        kLinkCount = 0x2000,
        kUntranslatedName = 0x4000,
        kAttrTime = 0x8000,
        kExtended = 0x80000000,
    };
    enum Type : unsigned char {
        kNoType,
        kRegular,
        kDirectory,
        kSymLink,
        kSpecial,
        kUnknown,
        kSocket,
        kCharDevice,
        kBlockDevice,
        kFifo
    };
    enum Bit : unsigned int {
        kReadOnly = 0x1,
        kSystem = 0x2,
        kHidden = 0x4,
        kCaseInsensitive = 0x8,
        kArchive = 0x10,
        kEncrypted = 0x20,
        kCompressed = 0x40,
        kSparse = 0x80,
        kAppendOnly = 0x100,
        kImmutable = 0x200,
        kSync = 0x400,
    };

    struct Time {
        // Of the seconds only the low 32 bits count, which last until 2106. 0: not told.
        unsigned int unixTime() const { return static_cast<unsigned int>(seconds); }
        void getSysTimeUTC(ZelvaneSysTime& out) const;

        int64_t seconds = 0;
        unsigned int nanoseconds = 0;
    };
    using WhichTime = Time SFtpFileAttr::*;

    void packFileAttr(int version, DataBuffer& out) const;
    // Into a new value. Version 3 has its type from the permissions, and its time of creation is that of the last
    // change.
    bool unpackFileAttr(int version, SshMessage::Reader& fields, LogBase& log);

    bool hasSize() const { return m_validFlags & kSize && m_size >= 0; }
    const char* typeName() const;

    unsigned int m_validFlags = 0;
    unsigned char m_type = kNoType;
    unsigned char m_textHint = 0;
    int64_t m_size = 0, m_allocSize = 0;
    unsigned int m_uid = 0, m_gid = 0;  // version 3 has numbers, the others names
    std::string m_owner, m_group;
    unsigned int m_permissions = 0, m_linkCount = 0;
    Time m_atime, m_createTime, m_mtime, m_attrTime;
    unsigned int m_attribBits = 0, m_attribBitsValid = 0;
    std::string m_acl, m_mimeType, m_untranslatedName;
    std::vector<std::pair<std::string, std::string>> m_extensions;
};
