#include "core/streams/PartOutput.h"

#include <cstring>
#include <memory>

#include "core/files/FileSys.h"
#include "core/log/LogNull.h"
#include "core/platform/Psdk.h"
#include "core/platform/SystemFiles.h"

static constexpr int kMostParts = 10;

static bool exists(const XString& path) {
    FileStatus status;
    return Psdk::zv_stat(path.getUtf8(), &status) == 0;
}

// What is there, for reading and writing.
static bool open(const XString& path, ZelvaneHandle& file) {
    int code;
    const std::unique_ptr<ZelvaneHandle> opened(FileSys::openFileLinux(path, "r+", code, nullptr));
    if (opened) file.takeHandle(*opened);
    return opened != nullptr;
}

// The names beside a file, one after the other. Whoever writes a part has its record locked until the file is in its
// place.
struct PartOutput::Part {
    explicit Part(const XString& target) : m_target(target) {}

    // These two are false behind the last one.
    bool next() {
        StringBuffer ending;
        if (++m_number > 1) ending.append_d(".%d", m_number);
        ending.append(".part");
        nameBeside(ending.getString(), path);
        ending.append(".info");
        nameBeside(ending.getString(), record);
        return m_number <= kMostParts;
    }
    bool nextOfOurs() {
        while (next())
            if (readRecord()) return true;
        return false;
    }

    bool writeRecord(ZelvaneHandle& lock, const StringBuffer& itsSource, const char* itsVersion) const {
        StringBuffer text(kMark);
        return text.append3(itsSource.getString(), "\n", itsVersion) &&
               lock.writeFile64(text.getString(), text.getSize(), nullptr, nullptr) && lock.flushHandle(nullptr);
    }
    // False while a download writes it.
    bool claim(ZelvaneHandle& lock) const { return open(record, lock) && lock.claim(record.getUtf8()); }
    void remove() const {
        SystemFiles::remove(path.getUtf8());
        SystemFiles::remove(record.getUtf8());
    }

    XString path, record;
    StringBuffer source, version;

  private:
    static constexpr char kMark[] = "Zelvane download\n";

    void nameBeside(const char* ending, XString& out) const {
        constexpr unsigned int kLongestName = 255;
        StringBuffer name;
        StandIn::appendWithRoom(m_target, kLongestName - static_cast<unsigned int>(strlen(ending)), name);
        name.append(ending);
        out.takeFromUtf8Sb(name);
    }
    bool readRecord() {
        StringBuffer text;
        if (!exists(record) || !text.loadFromFile(record, nullptr) || !text.beginsWith(kMark)) return false;
        const char* const start = text.getString() + strlen(kMark);
        const char* const end = strchr(start, '\n');
        if (!end) return false;
        source.clear();
        source.appendN(start, static_cast<unsigned int>(end - start));
        return version.setString(end + 1);
    }

    const XString& m_target;
    int m_number = 0;
};

PartOutput::PartOutput(const XString& path, const char* source) : m_source(source), m_standIn(StandIn::kNewFile) {
    m_target.copyFromX(path);
    StandIn::followLinks(m_target);
}

PartOutput::~PartOutput() { closeHandle(); }

StringBuffer PartOutput::versionOf(int64_t size, int64_t modified) {
    StringBuffer text;
    if (size < 0) return text;
    text.appendInt64(size);
    text.append(" ");
    text.appendInt64(modified);
    return text;
}

// ---- Opening ----

int64_t PartOutput::resume(const char* version, LogBase& log) {
    m_resumes = true;
    bool isBegun = false;
    for (Part part(m_target); part.nextOfOurs(); isBegun = true) {
        ZelvaneHandle file;
        if (part.source.equals(m_source) && part.version.getSize() > 0 && (!version || part.version.equals(version)) &&
            part.claim(m_lock) && open(part.path, file)) {
            m_version.setString(part.version);
            return take(part, file) && seekToEnd(log) ? fileSizeViaHandle64(&log) : -1;
        }
    }
    ZelvaneHandle file;
    if (isBegun || !StandIn::isReplaced(m_target)) return 0;
    if (!open(m_target, file)) return -1;
    if (!file.claim(m_target.getUtf8())) return 0;  // somebody else resumes it
    return takeFile(m_target, file) && seekToEnd(log) ? fileSizeViaHandle64(&log) : -1;
}

bool PartOutput::take(const Part& part, ZelvaneHandle& file) {
    m_part.copyFromX(part.path);
    m_record.copyFromX(part.record);
    return Psdk::zv_stat(m_part.getUtf8(), &m_status) == 0 && takeFile(m_part, file);
}

bool PartOutput::begin(const StringBuffer& version, LogBase& log) {
    closeHandle();
    m_lock.closeHandle();
    m_part.clear();
    const bool isReplaced = StandIn::isReplaced(m_target);
    if (isReplaced && !StandIn::mayReplace(m_target, StandIn::kNewFile, &log)) return false;
    if ((isReplaced || !exists(m_target)) && createPart(version.getString())) return true;
    ZelvaneHandle file;
    return m_standIn.beginOpen(m_target.getUtf8(), file, &log) && takeFile(m_standIn.path(), file);
}

// Those that no download writes any more. Answers whether there were any at all.
bool PartOutput::removeParts() {
    bool any = false;
    for (Part part(m_target); part.nextOfOurs(); any = true) {
        ZelvaneHandle lock;
        if (part.claim(lock)) part.remove();
    }
    return any;
}

bool PartOutput::createPart(const char* version) {
    m_marksBeginning = removeParts() || !m_resumes;
    int code = FileSys::kExists;
    for (Part part(m_target); code == FileSys::kExists && part.next();) {
        const std::unique_ptr<ZelvaneHandle> record(FileSys::createExclusive(part.record, code, nullptr));
        if (!record || !record->claim(part.record.getUtf8())) continue;
        const std::unique_ptr<ZelvaneHandle> file(FileSys::createExclusive(part.path, code, nullptr));
        if (file && part.writeRecord(*record, m_source, version)) {
            m_lock.takeHandle(*record);
            return take(part, *file);
        }
        if (file) SystemFiles::remove(part.path.getUtf8());
        SystemFiles::remove(part.record.getUtf8());
    }
    return false;
}

void PartOutput::noteEarlyEnd() {
    LogNull quiet;
    if (Part(m_target).nextOfOurs()) return;
    if (StandIn::isReplaced(m_target) && createPart("")) finish(false, quiet);
}

// ---- The end ----

bool PartOutput::finish(bool ok, LogBase& log) {
    FileStatus now;
    if (m_part.isEmpty()) return closeHandle(&log) && ok && !m_failed && m_standIn.finish(&log);
    // Asked while the file is open: until then no other gets its number.
    flush(log);
    const bool isOurs = Psdk::zv_stat(m_part.getUtf8(), &now) == 0 && (!m_status.number || now.isSameFileAs(m_status));
    if (!isOurs) log.LogError("Another program has taken the part of this download away.");
    const bool isWhole = closeHandle(&log) && ok && !m_failed && isOurs,
               isInPlace = isWhole && FileSys::checkWhole(&log) &&
                           StandIn::putInPlace(m_part, m_target, StandIn::kNewFile, &log);
    // Beside an old file an empty part stays: without it, the new file would be resumed behind the old one.
    const bool serves = !isOurs || isWhole || now.size > 0 || (m_marksBeginning && exists(m_target));
    if (!serves) SystemFiles::remove(m_part.getUtf8());
    if (!serves || isInPlace) SystemFiles::remove(m_record.getUtf8());
    m_lock.closeHandle();
    return isInPlace;
}
