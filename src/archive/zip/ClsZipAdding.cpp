#include <algorithm>

#include "archive/zip/ClsZip.h"
#include "archive/zip/ClsZipEntry.h"
#include "archive/zip/entries/ZipEntryData.h"
#include "archive/zip/entries/ZipEntryFile.h"
#include "archive/zip/ZipEvents.h"
#include "codec/deflate/InflateState.h"
#include "core/codings/_clsEncode.h"
#include "core/containers/FileMatchingSpec.h"
#include "core/files/_zvFileList2.h"
#include "core/files/_zvFilePath.h"
#include "core/files/FileSys.h"
#include "core/files/zvFileInfo.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/_zvIoParams.h"
#include "core/strings/names/FilePattern.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringArray.h"

// ---- From the disk ----

// One pattern or path, and what it finds.
class ClsZip::Adding {
  public:
    enum What { kWhatMatches, kNothingElse };  // in the second case "*" is a letter like others
    Adding(ClsZip& zip, const XString& pattern, bool saveExtraPath, ProgressEvent* event, What what = kWhatMatches);
    bool appendFilesEx3(bool recurse, bool archiveOnly = false, bool includeHidden = true, bool includeSystem = true);
    bool appendOneFileOrDir();

  private:
    enum Target { kPattern, kMissing, kOneFile, kOneDirectory, kWholeDirectory };
    void parseFilePattern(const XString& pattern, bool saveExtraPath, What what);
    Target findTarget(const XString& path, bool isDirectoryAlone) const;
    bool isExcluded(const XString& relativeName) const;
    bool isArchiveItself(const XString& path) const;
    bool add(const XString& relativeName, const XString& path, bool isDirectory, int64_t size);

    ClsZip& m_zip;
    ZipSystem& m_system;
    LogBase& m_log;
    ProgressEvent* const m_event;
    Target m_target = kPattern;
    XString m_fullPath, m_baseDir, m_inzipBase, m_namePart;
};

ClsZip::Adding::Adding(ClsZip& zip, const XString& pattern, bool saveExtraPath, ProgressEvent* event, What what)
    : m_zip(zip), m_system(*zip.m_system), m_log(zip.m_log), m_event(event) {
    parseFilePattern(XString(filePatternHere(pattern.getUtf8()).getString()), saveExtraPath, what);
    m_log.LogDataX("FilePattern", pattern);
    m_log.LogDataX("AppendFromDir", zip.m_appendFromDir);
    m_log.LogDataX("PathPrefix", m_system.pathPrefix);
    m_log.LogDataX("BaseDir", m_baseDir);
    m_log.LogDataX("InzipBase", m_inzipBase);
    m_log.LogDataX("FilenamePart", m_namePart);
    m_log.LogDataLong("IsSpecificFile", m_target == kOneFile);
}

// A path without a pattern. Of a directory, the entry alone may be meant, if it has a name, or all that is in it.
ClsZip::Adding::Target ClsZip::Adding::findTarget(const XString& path, bool isDirectoryAlone) const {
    zvFileInfo info;
    if (!info.loadFileInfoX(m_fullPath, nullptr) && !info.m_notAccessible) return kMissing;
    if (!info.m_isDirectory) return kOneFile;
    const std::string last = _zvFilePath::finalPart(path.getUtf8());
    const bool hasName = !last.empty() && last != "." && last != "..";
    return isDirectoryAlone && hasName ? kOneDirectory : kWholeDirectory;
}

void ClsZip::Adding::parseFilePattern(const XString& pattern, bool saveExtraPath, What what) {
    const bool isAbsolute = _zvFilePath::IsAbsolutePath(pattern.getUtf8());
    XString path(pattern.getUtf8());
    if (!isAbsolute) _zvFilePath::CombineDirAndFilepath(m_zip.m_appendFromDir, pattern, path);
    const bool isLiteral = _zvFilePath::getFullPathname_x(path, m_fullPath);
    if (what == kNothingElse || !pattern.containsSubstringUtf8("*"))
        m_target = findTarget(pattern, what == kNothingElse && !saveExtraPath);
    const XString prefix(Zip::withSlashes(m_system.pathPrefix.getUtf8()).c_str());
    m_baseDir.copyFromX(m_fullPath);
    m_namePart.setFromUtf8(m_target == kWholeDirectory ? "*" : _zvFilePath::finalPart(pattern.getUtf8()));
    if (m_target != kWholeDirectory) _zvFilePath::RemoveFilenamePart(m_baseDir);

    const bool keepsRelativePath = !isAbsolute && m_target != kWholeDirectory;
    if (keepsRelativePath && !m_system.discardPaths) {
        _zvFilePath::CombineDirAndFilepath(prefix, pattern, m_inzipBase);
        m_inzipBase.shortenNumUtf8Bytes(strlen(_zvFilePath::finalPart(m_inzipBase.getUtf8())));
        std::string resolved;  // an archive that names what is above it can't be unpacked
        Zip::appendResolved(m_inzipBase.getUtf8(), resolved);
        m_inzipBase.setFromUtf8(resolved.c_str());
    } else if (keepsRelativePath || !saveExtraPath) {
        m_inzipBase.copyFromX(prefix);
    } else if (!m_system.discardPaths) {
        m_inzipBase.copyFromX(m_baseDir);
        _zvFilePath::AbsoluteToRelative(m_inzipBase);
    }
    // The application may have '\\' between directories, while a name on the disk may hold one.
    if ((m_target == kOneFile || m_target == kOneDirectory) && !isLiteral)
        m_namePart.getUtf8Sb_rw().replaceCharAnsi('\\', '/');
    if (XString found; !_zvFilePath::getFullPathname_x(m_baseDir, found))
        m_inzipBase.getUtf8Sb_rw().replaceCharAnsi('\\', '/');
}

bool ClsZip::Adding::isExcluded(const XString& relativeName) const {
    StringBuffer name(relativeName.getUtf8());
    name.replaceCharUtf8('\\', '/');
    return std::any_of(m_zip.m_exclusions.begin(), m_zip.m_exclusions.end(), [&](const std::string& pattern) {
        return matchesFilePattern(name.getString(), pattern.c_str(), false);
    });
}

// An archive that is kept in the directory that it packs would grow by its old copy each time.
bool ClsZip::Adding::isArchiveItself(const XString& path) const {
    const char *const found = path.getUtf8(), *const archive = m_zip.m_fileName.getUtf8();
    if (strcasecmp(_zvFilePath::finalPart(found), _zvFilePath::finalPart(archive)) != 0 ||
        !FileSys::isSameFile(found, archive))
        return false;
    m_log.LogDataX("leftOutTheArchiveItself", path);
    return true;
}

// False when the application wants no more.
bool ClsZip::Adding::add(const XString& relativeName, const XString& path, bool isDirectory, int64_t size) {
    bool skip = false, abort = false;
    raiseEvent(m_event, [&](ProgressEvent& e) {
        if (isDirectory)
            e.pevZipDirToBeAdded(path.getUtf8(), skip);
        else
            e.pevZipToBeAdded(path.getUtf8(), size, skip);
    });
    if (skip) return true;
    XString name;
    _zvFilePath::CombineDirAndFilepath(m_inzipBase, relativeName, name);
    m_system.insertZipEntry2(std::make_unique<ZipEntryFile>(m_system, name.getUtf8(), path.getUtf8(), isDirectory));
    if (isDirectory) return true;
    raiseEvent(m_event, [&](ProgressEvent& e) { e.pevZipFileAdded(path.getUtf8(), size, abort); });
    if (!abort) raiseInfo(m_event, "fileAdded", path.getUtf8());
    return !abort;
}

bool ClsZip::Adding::appendOneFileOrDir() {
    if (m_target == kMissing) {
        m_log.LogError("File or directory not found.");
        m_log.LogDataX("failedPath", m_fullPath);
        return false;
    }
    if (m_target == kOneFile) {
        zvFileInfo info;  // whether a file may be read matters when the archive is written
        if (!info.loadFileInfoX(m_fullPath, &m_log) && !info.m_notAccessible) return false;
        add(m_namePart, m_fullPath, false, info.m_size);
        return true;
    }
    m_log.LogInfo("Appending directory...");
    std::string name = m_inzipBase.getUtf8();
    if (!name.empty() && name.back() != '/') name += '/';
    if (m_target == kOneDirectory) name += m_namePart.getUtf8();
    // An entry without a name would make every write fail.
    if (name.empty()) name = _zvFilePath::finalPart(m_fullPath.getUtf8());
    m_system.insertZipEntry2(std::make_unique<ZipEntryFile>(m_system, name.c_str(), m_fullPath.getUtf8(), true));
    return true;
}

bool ClsZip::Adding::appendFilesEx3(bool recurse, bool archiveOnly, bool includeHidden, bool includeSystem) {
    if (m_target == kMissing || m_target == kOneFile) return appendOneFileOrDir();
    _zvFileList2 list;
    list.setBaseDir(m_baseDir);
    list.setPattern(m_namePart);
    list.put_Recurse(recurse);
    list.put_ArchiveOnly(archiveOnly);
    list.put_IncludeHidden(includeHidden);
    list.put_IncludeSystem(includeSystem);
    list.put_IgnoreAccessDenied(m_system.ignoreAccessDenied);
    FileMatchingSpec all;
    if (!list.addFiles(all, m_zip.m_excludedDirs, m_log)) return failWith(m_log, "Failed to add files.");
    const unsigned int before = m_system.numZipEntries();
    for (list.reset(); list.hasMoreFiles(); list.advanceFileListPosition()) {
        XString name, path;
        list.getRelativeFilenameUtf8(name);
        list.getFullFilenameUtf8(path);
        if (isExcluded(name) || isArchiveItself(path)) continue;
        if (list.isDirectory() && (m_system.discardPaths || list.isDirExcluded(m_zip.m_excludedDirs, path))) continue;
        const XString inZip(m_system.discardPaths ? _zvFilePath::finalPart(name.getUtf8()) : name.getUtf8());
        if (add(inZip, path, list.isDirectory(), m_event && !list.isDirectory() ? list.getFileSize64() : 0)) continue;
        m_log.LogError("Aborted by application callback.");
        break;
    }
    const unsigned int numAdded = m_system.numZipEntries() - before;
    m_log.LogDataLong("numAdded", numAdded);
    if (numAdded == 0) {
        StringBuffer warning("Nothing was added from ");
        warning.append(m_fullPath.getUtf8());
        m_log.LogDataSb("warning", warning);
    }
    return true;
}

template <class Add>
static bool withAddEvents(ProgressEvent* event, Add add) {
    raiseStage(event, &ProgressEvent::pevZipAddFilesBegin, "addFilesBegin");
    const bool ok = add();
    raiseStage(event, &ProgressEvent::pevZipAddFilesEnd, "addFilesEnd");
    return ok;
}

bool ClsZip::AppendFiles(const XString& pattern, bool recurse, ProgressEvent* event) {
    Call call(*this, "AppendFiles");
    return call.ends(
        withAddEvents(event, [&] { return Adding(*this, pattern, false, event).appendFilesEx3(recurse); }));
}

bool ClsZip::AppendFilesEx(const XString& pattern, bool recurse, bool saveExtraPath, bool archiveOnly,
                           bool includeHidden, bool includeSystem, ProgressEvent* event) {
    Call call(*this, "AppendFilesEx");
    return call.ends(withAddEvents(event, [&] {
        return Adding(*this, pattern, saveExtraPath, event)
            .appendFilesEx3(recurse, archiveOnly, includeHidden, includeSystem);
    }));
}

bool ClsZip::AppendMultiple(ClsStringArray& patterns, bool recurse, ProgressEvent* event) {
    Call call(*this, "AppendMultiple");
    return call.ends(withAddEvents(event, [&] {
        const unsigned int before = m_system->numZipEntries();
        bool ok = true;
        for (int i = 0; i < patterns.get_Count(); ++i)
            ok &= Adding(*this, XString(patterns.getStringUtf8(i)), false, event).appendFilesEx3(recurse);
        m_log.LogDataLong("totalNumFilesAdded", m_system->numZipEntries() - before);
        return ok;
    }));
}

bool ClsZip::AppendOneFileOrDir(const XString& path, bool saveExtraPath, ProgressEvent* event) {
    Call call(*this, "AppendOneFileOrDir");
    XString given(filePatternHere(path.getUtf8()).getString());
    while (given.getSizeUtf8() > 1 && given.endsWithUtf8("/", true)) given.shortenNumUtf8Bytes(1);
    return call.ends(Adding(*this, given, saveExtraPath, event, Adding::kNothingElse).appendOneFileOrDir());
}

void ClsZip::SetExclusions(ClsStringArray& patterns) {
    Call call(*this, "SetExclusions");
    m_exclusions.clear();
    for (int i = 0; i < patterns.get_Count(); ++i) {
        StringBuffer pattern(patterns.getStringUtf8(i));
        pattern.replaceCharUtf8('\\', '/');
        m_log.LogDataSb("exclusion", pattern);
        m_exclusions.push_back(pattern.getString());
    }
}

ClsStringArray* ClsZip::GetExclusions() {
    Call call(*this, "GetExclusions");
    m_log.LogDataLong("numExclusions", m_exclusions.size());
    ClsStringArray* const patterns = ClsStringArray::createNewCls();
    for (size_t i = 0; patterns && i < m_exclusions.size(); ++i) patterns->appendUtf8(m_exclusions[i].c_str());
    return patterns;
}

void ClsZip::ExcludeDir(const XString& name) {
    Call call(*this, "ExcludeDir");
    StringBuffer path(name.getUtf8());
    path.trim2();
    path.replaceCharUtf8('\\', '/');
    XString* const last = XString(_zvFilePath::finalPart(path.getString())).cloneX();
    if (last && !m_excludedDirs.appendPtr(last)) delete last;
}

// ---- From memory ----

bool ClsZip::takeData(const XString& name, DataBuffer& data, LogBase& log) {
    if (name.isEmpty()) return failWith(log, "No filename was provided");
    m_system->insertZipEntry2(std::make_unique<ZipEntryData>(*m_system, name.getUtf8(), data));
    return true;
}

bool ClsZip::appendData2(const XString& name, const void* data, unsigned int n, LogBase& log) {
    DataBuffer copy;
    return (n == 0 || copy.append(data, n)) && takeData(name, copy, log);
}

ClsZipEntry* ClsZip::AppendData(const XString& name, const DataBuffer& data) {
    Call call(*this, "AppendData");
    return call.addedEntry(appendData2(name, data.getData2(), data.getSize(), m_log));
}

ClsZipEntry* ClsZip::AppendBd(const XString& name, ClsBinData& data) {
    Call call(*this, "AppendBd");
    return call.addedEntry(appendData2(name, data.m_data.getData2(), data.m_data.getSize(), m_log));
}

bool ClsZip::appendText(const XString& name, const XString& text, const char* charset) {
    DataBuffer data;
    return ClsZipEntry::toBytes(text, charset, data, m_log) && takeData(name, data, m_log);
}

ClsZipEntry* ClsZip::AppendString(const XString& name, const XString& text) {
    Call call(*this, "AppendString");
    return call.addedEntry(appendText(name, text, "utf-8"));
}

ClsZipEntry* ClsZip::AppendString2(const XString& name, const XString& text, const XString& charset) {
    Call call(*this, "AppendString2");
    return call.addedEntry(appendText(name, text, charset.getUtf8()));
}

ClsZipEntry* ClsZip::AppendDataEncoded(const XString& name, const XString& encoding, const XString& encoded) {
    Call call(*this, "AppendDataEncoded");
    m_log.LogDataX("filename", name);
    m_log.LogDataX("encoding", encoding);
    DataBuffer data;
    return call.addedEntry(_clsEncode(encoding).decodeBinary(encoded, data, false, m_log)
                               ? takeData(name, data, m_log)
                               : failWith(m_log, "Failed to decode input data."));
}

bool ClsZip::appendCompressed(const XString& name, const DataBuffer& deflated) {
    InflateState decoder(InflateDecoder::kRaw);
    DataBuffer data;
    _zvIoParams params;
    unsigned int left;
    if (!deflated.empty() &&
        !(decoder.inflateMemory(deflated.getData2(), deflated.getSize(), left, data, params, m_log) &&
          decoder.isFinished()))
        return failWith(m_log, "The data are no whole deflate stream.");
    return takeData(name, data, m_log);
}

ClsZipEntry* ClsZip::AppendCompressed(const XString& name, const DataBuffer& deflated) {
    Call call(*this, "AppendCompressed");
    return call.addedEntry(appendCompressed(name, deflated));
}

ClsZipEntry* ClsZip::AppendHex(const XString& name, const XString& deflated) {
    Call call(*this, "AppendHex");
    DataBuffer data;
    if (!deflated.getUtf8Sb().decode("hex", data, m_log) || (data.empty() && !deflated.isEmpty()))
        return call.addedEntry(failWith(m_log, "Hex data is invalid"));
    return call.addedEntry(appendCompressed(name, data));
}

ClsZipEntry* ClsZip::AppendBase64(const XString& name, const XString& deflated) {
    Call call(*this, "AppendBase64");
    DataBuffer data;
    if (!deflated.getUtf8Sb().decode("base64", data, m_log))
        return call.addedEntry(failWith(m_log, "Base64 data is invalid"));
    return call.addedEntry(data.empty() ? failWith(m_log, "Base64 data size is 0") : appendCompressed(name, data));
}

ClsZipEntry* ClsZip::AppendNew(const XString& name) {
    Call call(*this, "AppendNew");
    DataBuffer nothing;
    m_system->insertZipEntry2(std::make_unique<ZipEntryData>(*m_system, name.getUtf8(), nothing));
    return call.addedEntry(true);
}

ClsZipEntry* ClsZip::InsertNew(const XString& name, int) {
    Call call(*this, "InsertNew");
    return call.addedEntry(name.isEmpty() ? failWith(m_log, "The name is empty.")
                                          : appendData2(name, nullptr, 0, m_log));
}

ClsZipEntry* ClsZip::AppendNewDir(const XString& name) {
    Call call(*this, "AppendNewDir");
    m_system->insertZipEntry2(std::make_unique<ZipEntryFile>(*m_system, name.getUtf8()));
    return call.addedEntry(true);
}

bool ClsZip::DeleteEntry(ClsZipEntry& entry) {
    Call call(*this, "DeleteEntry");
    m_log.LogDataUint32("entryId", entry.id());
    const bool ok = m_system->removeZipEntry2(entry.id(), 0, m_log);
    m_log.LogInfo(ok ? "Deleted entry." : "Nothing deleted.");
    return call.ends(ok);
}
