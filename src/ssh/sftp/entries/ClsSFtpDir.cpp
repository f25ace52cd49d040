#include "ssh/sftp/entries/ClsSFtpDir.h"

#include <algorithm>
#include <functional>

#include "core/base/MethodCall.h"
#include "core/platform/Psdk.h"
#include "core/strings/chars/CStrings.h"
#include "ssh/sftp/entries/ClsSFtpFile.h"

ClsSFtpDir* ClsSFtpDir::createNewCls() { return new (std::nothrow) ClsSFtpDir; }

int ClsSFtpDir::get_NumFilesAndDirs() const {
    CritSecExitor lock(this);
    return static_cast<int>(m_entries.size());
}

void ClsSFtpDir::get_OriginalPath(XString& out) const { out.setFromUtf8(m_originalPath.c_str()); }

bool ClsSFtpDir::GetFilename(int index, XString& out) {
    CritSecExitor lock(this);
    out.clear();
    return hasEntry(index) && out.setFromUtf8(m_entries[index].m_name.c_str());
}

ClsSFtpFile* ClsSFtpDir::GetFileObject(int index) {
    MethodCall call(*this, "GetFileObject");
    ClsSFtpFile* const file = hasEntry(index) ? ClsSFtpFile::createNewCls() : nullptr;
    if (file) file->loadSFtpFile(m_entries[index]);
    return call.ends(file);
}

using Entry = const _zvSFtpFile&;
using Order = std::function<bool(Entry, Entry)>;

// An entry without the time counts as new.
static Order byTime(SFtpFileAttr::WhichTime which) {
    const auto timeOf = [which, now = Psdk::getCurrentUnixTime()](Entry entry) {
        const unsigned int time = (entry.m_attrs.*which).unixTime();
        return time ? time : now;
    };
    return [timeOf](Entry a, Entry b) { return timeOf(a) < timeOf(b); };
}

static Order orderNamed(const XString& field) {
    const auto names = [&](const char* word) { return field.containsSubstringNoCaseUtf8(word); };
    if (names("lastMod")) return byTime(&SFtpFileAttr::m_mtime);
    if (names("nocase")) return [](Entry a, Entry b) { return zvTextICmp(a.m_name.c_str(), b.m_name.c_str()) < 0; };
    if (names("size")) return [](Entry a, Entry b) { return a.m_attrs.m_size < b.m_attrs.m_size; };
    if (names("lastAcc")) return byTime(&SFtpFileAttr::m_atime);
    if (names("create")) return byTime(&SFtpFileAttr::m_createTime);
    return [](Entry a, Entry b) { return a.m_name < b.m_name; };
}

void ClsSFtpDir::Sort(const XString& field, bool ascending) {
    MethodCall call(*this, "Sort");
    const Order isBefore = orderNamed(field);
    std::sort(m_entries.begin(), m_entries.end(),
              [&](Entry a, Entry b) { return ascending ? isBefore(a, b) : isBefore(b, a); });
}
