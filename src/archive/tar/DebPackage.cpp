/*
 * Puts a Debian binary package together, which is an ar archive of three members: the format's
 * version, the control archive and the data archive, in the order that the format prescribes.
 * createDebPackage opens and measures both inputs before it creates the output, so that a bad
 * input is noticed first. It then writes the ar signature and calls writeMember for the three in
 * turn. The first failure passes over the rest and is told to output.close.
 */
#include "archive/tar/DebPackage.h"

#include <cinttypes>
#include <cstdio>
#include <cstring>
#include <ctime>

#include "core/files/FileSys.h"
#include "core/log/LogBase.h"
#include "core/streams/_zvFileDataSource.h"
#include "core/streams/_zvMemoryDataSource.h"
#include "core/streams/ReplacingOutput.h"
#include "core/streams/SizedFile.h"
#include "core/strings/XString.h"

// One member of the ar archive that a package is.
static bool writeMember(const char* name, _zvDataSource& source, int64_t size, time_t now, OutputFile& output,
                        LogBase& log) {
    constexpr int64_t kLimit = 10000000000;  // what ten digits can't tell
    constexpr unsigned int kHeaderSize = 60;
    // One byte more than is written, for the zero that snprintf puts at the end.
    char header[kHeaderSize + 1];
    if (size < 0 || size >= kLimit) return false;
    // The widths make up the 60 bytes: 16 for the name, 12 for the time, 6 each for owner and
    // group, 8 for the mode, 10 for the size and 2 for the end mark.
    snprintf(header, sizeof header, "%-16s%-12" PRId64 "0     0     100644  %-10" PRId64 "`\n", name,
             static_cast<int64_t>(now), size);
    // Members begin at even offsets: one of 5 bytes gets a line feed behind it, which its header
    // doesn't count.
    return output.writeBytesPM(header, kHeaderSize, nullptr, log) &&
           source.copyNToOutputPM(output, size, nullptr, log) &&
           (size % 2 == 0 || output.writeBytesPM("\n", 1, nullptr, log));
}

static bool openInput(const XString& path, _zvFileDataSource& file, SizedFile& content, LogBase& log) {
    if (bool missing; FileSys::IsExistingDirectory(path, missing, &log)) {
        log.LogError("The input is a directory.");
        log.LogDataX("path", path);
        return false;
    }
    return file.openDataSourceFile(path, log) && content.measure(file, log);
}

bool createDebPackage(const XString& controlPath, const XString& dataPath, const XString& debPath, LogBase& log) {
    if (FileSys::isSameFile(debPath.getUtf8(), controlPath.getUtf8()) ||
        FileSys::isSameFile(debPath.getUtf8(), dataPath.getUtf8()))
        return failWith(log, "The input file and the output file are the same.");
    _zvFileDataSource controlFile, dataFile;
    SizedFile control, data;
    ReplacingOutput output(StandIn::kSameFile);
    if (!openInput(controlPath, controlFile, control, log) || !openInput(dataPath, dataFile, data, log) ||
        !output.create(debPath.getUtf8(), log))
        return false;

    static const char kVersion[] = "2.0\n";
    _zvMemoryDataSource version;
    version.initializeMemSource(kVersion, sizeof kVersion - 1);
    // Whatever doesn't end in ".xz" is named as gzip; the content isn't looked at.
    const bool isControlXz = controlPath.endsWithUtf8(".xz", false);
    const bool isDataXz = dataPath.endsWithUtf8(".xz", false);
    const time_t now = time(nullptr);
    const bool ok = output.writeStringPM("!<arch>\n", nullptr, log) &&
                    writeMember("debian-binary", version, sizeof kVersion - 1, now, output, log) &&
                    writeMember(isControlXz ? "control.tar.xz" : "control.tar.gz", control.source(), control.size(),
                                now, output, log) &&
                    writeMember(isDataXz ? "data.tar.xz" : "data.tar.gz", data.source(), data.size(), now, output, log);
    return output.close(ok, log);
}
