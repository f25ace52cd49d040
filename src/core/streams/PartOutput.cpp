#include "core/streams/PartOutput.h"

#include <cstring>
#include <mutex>
#include <set>

#include "core/files/_zvFilePath.h"
#include "core/files/FileSys.h"
#include "core/files/StandIn.h"
#include "core/log/FailWith.h"
#include "core/platform/Psdk.h"
#include "core/platform/SystemFiles.h"

static void nameBeside(const XString& path, const char* ending, XString& out) {
    constexpr unsigned int kLongestName = 255;
    StringBuffer name;
    StandIn::appendWithRoom(path, kLongestName - static_cast<unsigned int>(strlen(ending)), name);
    name.append(ending);
    out.takeFromUtf8Sb(name);
}

// What is kept beside the part.
struct InfoPath : XString {
    explicit InfoPath(const XString& path) { nameBeside(path, ".part.info", *this); }
};

void PartOutput::partOf(const XString& path, XString& part) { nameBeside(path, ".part", part); }

static bool exists(const XString& path) { return FileSys::fileExistsUtf8(path.getUtf8(), nullptr, nullptr); }

void PartOutput::keepInfo(const StringBuffer& text) const {
    if (!m_part.isEmpty())
        FileSys::writeFileUtf8(InfoPath(m_target).getUtf8(), text.getString(), text.getSize(), nullptr);
}

bool PartOutput::readInfo(const XString& path, StringBuffer& text) {
    XString part;
    partOf(path, part);
    const InfoPath info(path);
    return exists(part) && exists(info) && text.loadFromFile(info, nullptr);
}

bool PartOutput::findBegun(const XString& path, XString& begun) {
    partOf(path, begun);
    if (exists(begun)) return true;
    begun.copyFromX(path);
    return exists(path);
}

// ---- One at a time ----

static std::mutex s_claims;
static std::set<std::string>& claimed() {
    static auto* const paths = new std::set<std::string>;  // tasks may outlive what is destroyed at the end
    return *paths;
}

PartOutput::~PartOutput() {
    closeHandle();
    unclaim();
}

bool PartOutput::claim(LogBase& log) {
    unclaim();
    XString path;
    _zvFilePath::GetFullPathname(m_target, path);
    const std::lock_guard<std::mutex> lock(s_claims);
    if (!claimed().insert(path.getUtf8()).second) return failWith(log, "Another download to this file is under way.");
    m_claimed = path.getUtf8();
    return true;
}

void PartOutput::unclaim() {
    if (m_claimed.empty()) return;
    const std::lock_guard<std::mutex> lock(s_claims);
    claimed().erase(m_claimed);
    m_claimed.clear();
}

// Another process may have begun the same part anew.
bool PartOutput::isStillOurs(LogBase& log) const {
    FileStatus now;
    return !m_created.number || (Psdk::zv_stat(m_part.getUtf8(), &now) == 0 && now.isSameFileAs(m_created)) ||
           failWith(log, "Another program has downloaded to this file meanwhile.");
}

// ---- Writing ----

bool PartOutput::open(const XString& path, Start start, LogBase& log) {
    m_target.copyFromX(path);
    partOf(path, m_part);
    m_created = {};
    const bool isThere = exists(path);
    if ((!isThere || StandIn::isReplaced(path)) && !claim(log)) return false;
    if (isThere && (!StandIn::isReplaced(path) || (start == kGoOn && !exists(m_part))))
        m_part.clear();
    else if (isThere && !StandIn::mayReplace(path, StandIn::kNewFile, &log))
        return false;
    if (start == kAnew && !m_part.isEmpty()) FileSys::deleteFileX(InfoPath(path), nullptr);
    const XString& written = m_part.isEmpty() ? m_target : m_part;
    if (start == kAnew || !exists(written)) {
        return createFileUtf8_CAREFUL(written.getUtf8(), log) &&
               (m_part.isEmpty() || Psdk::zv_stat(m_part.getUtf8(), &m_created) == 0);
    }
    int code;
    ZelvaneHandle file;
    return FileSys::OpenForAppend3(file, written, code, &log) && takeFile(written, file);
}

void PartOutput::noteEarlyEnd(const XString& path) {
    XString part;
    partOf(path, part);
    if (exists(path) && StandIn::isReplaced(path) && !exists(part))
        FileSys::writeFileUtf8(part.getUtf8(), "", 0, nullptr);
}

bool PartOutput::finish(bool ok, LogBase& log) {
    const bool isInPlace = putInPlace(ok, log);
    unclaim();
    return isInPlace;
}

bool PartOutput::putInPlace(bool ok, LogBase& log) {
    // Asked while the file is open: until then no other gets its number.
    const bool isOurs = m_part.isEmpty() || isStillOurs(log);
    const bool isWritten = closeHandle(&log) && ok && !m_failed && isOurs;
    if (isWritten && m_part.isEmpty()) return true;
    if (isWritten) SystemFiles::imitate(m_target.getUtf8(), m_part.getUtf8());  // where there is an old one
    if (isWritten && FileSys::moveFileX(m_part, m_target, &log)) {
        FileSys::deleteFileX(InfoPath(m_target), nullptr);
        return true;
    }
    // Beside an old file an empty part stays: without it, the new file would be resumed behind the old one.
    bool measured = false;
    if (!m_part.isEmpty() && isOurs && !exists(m_target) && FileSys::fileSizeX_64(m_part, nullptr, measured) == 0 &&
        measured) {
        FileSys::deleteFileX(m_part, nullptr);
        FileSys::deleteFileX(InfoPath(m_target), nullptr);
    }
    return false;
}
