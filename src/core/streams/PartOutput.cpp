#include "core/streams/PartOutput.h"

#include <cstring>

#include "core/files/FileSys.h"
#include "core/files/StandIn.h"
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

bool PartOutput::open(const XString& path, Start start, LogBase& log) {
    m_target.copyFromX(path);
    partOf(path, m_part);
    const bool isThere = exists(path);
    if (isThere && (!StandIn::isReplaced(path) || (start == kGoOn && !exists(m_part))))
        m_part.clear();
    else if (isThere && !StandIn::mayReplace(path, StandIn::kNewFile, &log))
        return false;
    if (start == kAnew && !m_part.isEmpty()) FileSys::deleteFileX(InfoPath(path), nullptr);
    const XString& written = m_part.isEmpty() ? m_target : m_part;
    if (start == kAnew || !exists(written)) return createFileUtf8_CAREFUL(written.getUtf8(), log);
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
    const bool isWritten = closeHandle(&log) && ok && !m_failed;
    if (isWritten && m_part.isEmpty()) return true;
    if (isWritten) SystemFiles::imitate(m_target.getUtf8(), m_part.getUtf8());  // where there is an old one
    if (isWritten && FileSys::moveFileX(m_part, m_target, &log)) {
        FileSys::deleteFileX(InfoPath(m_target), nullptr);
        return true;
    }
    // Beside an old file an empty part stays: without it, the new file would be resumed behind the old one.
    bool measured = false;
    if (!m_part.isEmpty() && !exists(m_target) && FileSys::fileSizeX_64(m_part, nullptr, measured) == 0 && measured) {
        FileSys::deleteFileX(m_part, nullptr);
        FileSys::deleteFileX(InfoPath(m_target), nullptr);
    }
    return false;
}
