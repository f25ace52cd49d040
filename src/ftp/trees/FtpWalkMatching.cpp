// The files of one directory that match a pattern.

#include <cstring>
#include <set>
#include <string>

#include "core/containers/ExtPtrArraySb.h"
#include "core/files/_zvFileList2.h"
#include "core/files/_zvFilePath.h"
#include "core/files/FileSys.h"
#include "core/strings/names/FilePattern.h"
#include "ftp/engine/FtpDownloadTarget.h"
#include "ftp/listing/ListingParsers.h"
#include "ftp/trees/FtpWalk.h"
#include "objects/files/LocalPaths.h"

namespace {

const char* lastPart(const char* remotePath) {
    const char* const slash = strrchr(remotePath, '/');
    return slash ? slash + 1 : remotePath;
}

// Most servers list "dir/*.txt" without the directory.
StringBuffer pathOf(const char* name, const char* pattern) {
    StringBuffer path;
    if (!strchr(name, '/')) path.appendN(pattern, static_cast<unsigned int>(lastPart(pattern) - pattern));
    path.append(name);
    return path;
}

// What a server's name becomes here: one with underscores, unless another file has that. It may have directories, but
// none that lead out.
bool toLocalName(const char* remoteName, std::set<std::string>& taken, StringBuffer& local) {
    const StringBuffer own = localNameOf(remoteName);
    local.setString(remoteName);
    for (const char c : {':', '"', '|', '<', '>', '?', '*'}) local.replaceCharAnsi(c, '_');
    local = localNameOf(local.getString());
    if (!local.equals(own) && !taken.insert(local.getString()).second) local = own;
    ExtPtrArraySb parts;
    parts.m_ownsObjects = true;
    if (!parts.splitAndAppend(local.getString(), "/")) return false;
    for (int i = 0; i < parts.getSize(); ++i)
        if (!isSingleEntryName(parts.strAt(i)) && !parts.sbAt(i)->equals(".")) return false;
    return isSingleEntryName(lastPart(local.getString()));
}

void parseFilePattern(const XString& pattern, XString& dir, XString& filePattern) {
    bool failed = false;
    dir.copyFromX(pattern);
    if (!pattern.containsSubstringUtf8("*") && FileSys::IsExistingDirectory(pattern, failed, nullptr)) {
        filePattern.setFromUtf8("*");
    } else {
        filePattern.setFromUtf8(_zvFilePath::finalPart(pattern.getUtf8()));
        dir.shortenNumUtf8Bytes(static_cast<int>(filePattern.getSizeUtf8()));
    }
    _zvFilePath::GetFullPathname(XString(dir.isEmpty() ? "." : dir.getUtf8()), dir);
}

}  // namespace

// Servers answer the name of a directory with what is in it, and some answer every pattern with everything. So the
// names are held against the pattern here too, wherever they have a form for that.
bool FtpWalk::listMatching(const char* pattern, FtpListing& files) {
    m_log.LogData("pattern", pattern);
    FtpListing listing;
    if (!m_ftp.takeDirListing(pattern, listing, m_io.aloud())) return false;
    XString wanted(lastPart(pattern));
    wanted.toLowerCase();
    const bool arePlain = listing.m_format == FtpListing::kUnix || listing.m_format == FtpListing::kType1 ||
                          (listing.m_format == FtpListing::kNlst && m_ftp.hasQuirk(kListsBareNames));
    const bool tests = !wanted.isEmpty() && !wanted.equalsUtf8("*.*") &&
                       (m_ftp.hasQuirk(kListsWithoutArgument) || (arePlain && !strpbrk(wanted.getUtf8(), "[{")));

    for (int i = 0; i < listing.size(); ++i) {
        const char* const name = listing.name(i);
        XString lower(lastPart(name));
        lower.toLowerCase();
        if (listing.entry(i)->isDirectory || (tests && !matchesListPattern(lower.getUtf8(), wanted.getUtf8())))
            continue;
        files.add(*listing.entry(i), {name, {}, {}, {}, {}});
    }
    m_log.LogDataLong("fileCount", files.size());
    return !files.isIncomplete();
}

int FtpWalk::deleteMatching(const char* pattern) {
    FtpListing files;
    if (!listMatching(pattern, files)) return -1;
    for (int i = 0; i < files.size(); ++i) {
        if (goesOn() && m_ftp.deleteFileUtf8(pathOf(files.name(i), pattern).getString(), m_io)) continue;
        m_log.LogError("Not all files deleted");
        return -1;
    }
    return files.size();
}

bool FtpWalk::getMatch(const StringBuffer& path, const FtpEntry& entry, EnclosedDir& root,
                       const StringBuffer& localName) {
    FtpEnclosedTarget target(root, localName.getString());
    FtpDownload download{path.getString(), target};
    download.resetsProgress = false;
    if (entry.isExact()) download.sizeHint = entry.size;
    if (!m_ftp.downloadToOutput(download, m_io)) {
        passOver("Failed to download file", path.getString());
        return false;
    }
    tellDone(m_event, &ProgressEvent::pevFtpEndDownload, path.getString(), download.bytesReceived);
    return true;
}

int FtpWalk::getMatching(const char* pattern, const XString& localDir) {
    m_log.LogDataX("localDir", localDir);
    const XString place(localDir.isEmpty() ? "." : localDir.getUtf8());
    EnclosedDir root;
    FtpListing files;
    if (bool failed = false;
        !FileSys::IsExistingDirectory(place, failed, &m_log) || !root.open(place.getUtf8(), m_log)) {
        m_log.LogError("The local directory does not exist.");
        return -1;
    }
    if (!listMatching(pattern, files)) return -1;
    uint64_t total = 0;
    for (int i = 0; i < files.size(); ++i) total += static_cast<uint64_t>(files.entry(i)->size);
    m_log.LogDataInt64("totalByteCount", static_cast<int64_t>(total));
    expectBytes(static_cast<int64_t>(total));

    std::set<std::string> taken;
    for (int i = 0; i < files.size(); ++i) taken.insert(localNameOf(files.name(i)).getString());
    LocalNamesOfTree tree;
    int count = 0;
    bool ok = goesOn();
    for (int i = 0; ok && i < files.size(); ++i) {
        const StringBuffer path = pathOf(files.name(i), pattern);
        StringBuffer localName;
        if (!toLocalName(files.name(i), taken, localName)) {
            passOver("This name cannot be used for a local file.", path.getString());
        } else if (!skips(&ProgressEvent::pevFtpBeginDownload, path)) {
            const StringBuffer text = textOfLocalName(localName.getString());
            ok = getMatch(path, *files.entry(i), root, tree.nameFor(text.getString()));
            ++count;
        }
        ok = ok && goesOn();
    }
    if (!ok || !m_isComplete) {
        m_log.LogError("Not all files transferred");
        return -1;
    }
    reportCompletion();
    return count;
}

int FtpWalk::putMatching(const XString& pattern) {
    XString dir, filePattern;
    parseFilePattern(XString(filePatternHere(pattern.getUtf8()).getString()), dir, filePattern);
    ExtPtrArraySb files;
    files.m_ownsObjects = true;
    if (filePattern.isEmpty() || !_zvFileList2::getFilesInDirectory(dir, filePattern, m_spec, files, m_log)) {
        m_log.LogError("Failed to add files, directory may not exist.");
        m_log.LogDataX("sourceFiles", pattern);
        return -1;
    }
    int64_t total = 0;
    for (int i = 0; i < files.getSize(); ++i) {
        bool measured = false;
        const int64_t size = FileSys::fileSizeUtf8_64(files.strAt(i), nullptr, measured);
        if (measured) total += size;
    }
    m_log.LogDataLong("fileCount", files.getSize());
    m_log.LogDataInt64("totalByteCount", total);
    expectBytes(total);

    int count = 0;
    bool isWhole = true;
    for (int i = 0; i < files.getSize(); ++i) {
        if (skips(&ProgressEvent::pevFtpBeginUpload, *files.sbAt(i))) continue;
        const StringBuffer remoteName = textOfLocalName(_zvFilePath::finalPart(files.strAt(i)));
        const Outcome outcome = goesOn() ? uploadFile(files.strAt(i), remoteName.getString()) : kFailed;
        if (outcome == kDone) ++count;
        if (outcome == kMissed || outcome == kFailed) isWhole = false;
        if (outcome == kFailed) break;
    }
    if (!isWhole) {
        m_log.LogError("Not all files transferred");
        return -1;
    }
    reportCompletion();
    return count;
}
