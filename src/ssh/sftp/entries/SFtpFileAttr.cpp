#include "ssh/sftp/entries/SFtpFileAttr.h"

#include <algorithm>

#include "core/log/LogBase.h"
#include "core/time/ZelvaneSysTime.h"

namespace {

using Attr = SFtpFileAttr;
using Extensions = decltype(Attr::m_extensions);

struct Packer {
    bool field(unsigned char value) { return out.appendChar(value); }
    bool field(unsigned int value) { return out.appendUint32_be(value); }
    bool field(int64_t value) { return out.appendInt64_be(value); }
    bool field(const std::string& text) {
        return field(static_cast<unsigned int>(text.size())) &&
               out.append(text.data(), static_cast<unsigned int>(text.size()));
    }
    bool field(const Extensions& pairs) {
        return field(static_cast<unsigned int>(pairs.size())) &&
               std::all_of(pairs.begin(), pairs.end(),
                           [&](const auto& pair) { return field(pair.first) && field(pair.second); });
    }
    bool time32(const Attr::Time& time) { return field(time.unixTime()); }

    DataBuffer& out;
};

struct Unpacker {
    bool field(unsigned char& value) { return in.parseByte(value); }
    bool field(unsigned int& value) { return in.parseUint32(value); }
    bool field(int64_t& value) { return in.parseInt64(value); }
    bool field(std::string& text) {
        SshBytes bytes;
        if (!in.parseBytes(bytes)) return false;
        text.assign(bytes.chars(), bytes.size);
        return true;
    }
    bool field(Extensions& pairs) {
        constexpr unsigned int kMostPairs = 400;
        unsigned int count;
        if (!field(count)) return failWith(log, "Failed to parse extended attr count.");
        if (count > kMostPairs) return failWith(log, "invalid extended attribute count.");
        pairs.resize(count);
        for (auto& [type, data] : pairs) {
            if (!field(type)) return failWith(log, "Failed to parse extended attribute type.");
            if (!field(data)) return failWith(log, "Failed to parse extended attribute data.");
        }
        return true;
    }
    bool time32(Attr::Time& time) {
        unsigned int seconds;
        const bool ok = field(seconds);
        time.seconds = seconds;
        return ok;
    }

    SshMessage::Reader& in;
    LogBase& log;
};

// The layouts, once for both directions: Io is a Packer or an Unpacker. A part is there when its flag is set. The order
// of the fields is not that of their flags.
template <typename Io, typename Value>
bool walkLayout(Io io, int version, Value& a) {
    const auto part = [&](unsigned int flag, auto&... values) {
        return !(a.m_validFlags & flag) || (io.field(values) && ...);
    };
    const auto time = [&](unsigned int flag, auto& value) {
        return !(a.m_validFlags & flag) || (io.field(value.seconds) && part(Attr::kSubsecondTimes, value.nanoseconds));
    };
    if (!io.field(a.m_validFlags)) return false;
    if (version <= 3) {
        return part(Attr::kSize, a.m_size) && part(Attr::kUidGid, a.m_uid, a.m_gid) &&
               part(Attr::kPermissions, a.m_permissions) &&
               (!(a.m_validFlags & Attr::kAccessTime) || (io.time32(a.m_atime) && io.time32(a.m_mtime))) &&
               part(Attr::kExtended, a.m_extensions);
    }
    const bool is6 = version >= 6;
    return io.field(a.m_type) && part(Attr::kSize, a.m_size) && (!is6 || part(Attr::kAllocationSize, a.m_allocSize)) &&
           part(Attr::kOwnerGroup, a.m_owner, a.m_group) && part(Attr::kPermissions, a.m_permissions) &&
           time(Attr::kAccessTime, a.m_atime) && time(Attr::kCreateTime, a.m_createTime) &&
           time(Attr::kModifyTime, a.m_mtime) && (!is6 || time(Attr::kAttrTime, a.m_attrTime)) &&
           part(Attr::kAcl, a.m_acl) && (version == 4 || part(Attr::kBits, a.m_attribBits)) &&
           (!is6 || (part(Attr::kBits, a.m_attribBitsValid) && part(Attr::kTextHint, a.m_textHint) &&
                     part(Attr::kMimeType, a.m_mimeType) && part(Attr::kLinkCount, a.m_linkCount) &&
                     part(Attr::kUntranslatedName, a.m_untranslatedName))) &&
           part(Attr::kExtended, a.m_extensions);
}

// Unix has the type in four bits above the permissions.
Attr::Type typeOfMode(unsigned int mode) {
    switch (mode >> 12 & 0xF) {
        case 0x1:
            return Attr::kFifo;
        case 0x2:
            return Attr::kCharDevice;
        case 0x4:
            return Attr::kDirectory;
        case 0x6:
            return Attr::kBlockDevice;
        case 0x9:
            return Attr::kUnknown;
        case 0xA:
            return Attr::kSymLink;
        case 0xC:
            return Attr::kSocket;
        default:
            return Attr::kRegular;
    }
}

}  // namespace

void SFtpFileAttr::packFileAttr(int version, DataBuffer& out) const { walkLayout(Packer{out}, version, *this); }

bool SFtpFileAttr::unpackFileAttr(int version, SshMessage::Reader& fields, LogBase& log) {
    if (!walkLayout(Unpacker{fields, log}, version, *this)) return false;
    if (version == 5 && m_validFlags & kBits) m_attribBitsValid = UINT32_MAX;
    if (version > 3) return true;
    if (m_validFlags & kPermissions) m_type = typeOfMode(m_permissions);
    m_createTime = m_mtime;
    return true;
}

const char* SFtpFileAttr::typeName() const {
    static constexpr const char* kNames[] = {"regular", "regular", "directory",  "symLink",     "special",
                                             "unknown", "socket",  "charDevice", "blockDevice", "fifo"};
    return kNames[m_type <= kFifo ? m_type : 0];
}

void SFtpFileAttr::Time::getSysTimeUTC(ZelvaneSysTime& out) const { out.fromUnixTime(false, unixTime()); }
