/*
 * Walks through the members of a gzip source, unpacking them one behind the other into one output,
 * and unpacks tar archives compressed with gzip. A caller that hands in no output gets a file
 * named by the header, opened when the first member is found and kept for those after it. m_header
 * holds the header read last. The input path has to be in m_lastInputPath beforehand, since the
 * output's name may be made from it and is compared with it.
 */
#include "archive/tar/ClsTar.h"
#include "codec/BufferToBuffer.h"
#include "codec/gzip/ClsGzip.h"
#include "codec/gzip/GzipReader.h"
#include "core/base/_clsOwner.h"
#include "core/base/MethodCall.h"
#include "core/files/_zvFilePath.h"
#include "core/files/DirAutoCreate.h"
#include "core/files/FileSys.h"
#include "core/progress/ProgressMonitorPtr.h"
#include "core/streams/_zvFileDataSource.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/ReplacingOutput.h"

// One gzip member after the other.

static constexpr unsigned int kTimeoutMs = 30000;

static void logHeader(const GzipHeader& header, LogBase& log) {
    if (!header.filename.isEmpty()) log.LogDataX("Filename", header.filename);
    if (!header.comment.isEmpty()) log.LogDataX("Comment", header.comment);
    if (header.m_hasCrc) log.LogHex("storedCrc", header.m_crc);
}

// A name in the header never chooses a directory.
bool ClsGzip::createNamedOutput(ReplacingOutput& output, LogBase& log) {
    XString path;
    _zvFilePath::GetFinalFilenamePart(m_header.filename, path);
    if (path.isEmpty()) {
        path.copyFromX(m_lastInputPath);
        StringBuffer& text = path.getUtf8Sb_rw();
        // With no name in the header, "/in/data.txt.gz" becomes "/in/data.txt", beside the input.
        // A path with another ending becomes ungzip.dat, which is then also put into m_header as
        // the filename.
        if (text.endsWith(".gz") || text.endsWith(".GZ")) {
            text.shorten(3);
        } else {
            path.setFromUtf8("ungzip.dat");
            m_header.filename.copyFromX(path);
        }
    }
    m_lastOutputPath.copyFromX(path);
    // A name that leads back to the input is refused, or the output would take the place of the
    // file that is being read.
    const bool isInput = FileSys::isSameFile(path.getUtf8(), m_lastInputPath.getUtf8());
    return (!isInput && output.create(path.getUtf8(), log)) || failWith(log, "Failed to open output file.");
}

bool ClsGzip::unGzip(_zvDataSource& source, _zvOutput* output, unsigned int& mtime, bool headerOnly,
                     _zvIoParams& params, LogBase& log) {
    GzipReader reader(source, kTimeoutMs, params, log);
    ReplacingOutput ownOutput;
    bool anyRead = false;
    GzipReader::Search search;
    while ((search = reader.findHeader(m_header)) == GzipReader::kFound) {
        logHeader(m_header, log);
        if (!headerOnly && !output) {
            if (!createNamedOutput(ownOutput, log)) return false;
            // Set once, so that the next members go on in this file instead of opening one each.
            output = &ownOutput;
        }
        // Leaving here keeps search at kFound, so the comparison with kEnd below turns a bad body
        // into a failure.
        if (!headerOnly && !reader.readBody(*output)) break;
        anyRead = true;
        if (headerOnly) break;
    }
    mtime = anyRead ? m_header.mtime : 0;
    if (anyRead)
        m_lastMod.fromUnixTime32(mtime);
    else
        m_lastMod.getCurrentGmt();
    return ownOutput.close(headerOnly ? anyRead : search == GzipReader::kEnd, log);
}

// ---- Archives ----

bool ClsGzip::UnTarGz(const XString& path, const XString& untarDir, bool noAbsolutePaths, ProgressEvent* event) {
    MethodCall call(*this, "UnTarGz");
    m_log.LogDataX("filename", path);
    m_log.LogDataX("untarDir", untarDir);
    m_log.LogDataBool("noAbsolute", noAbsolutePaths);
    m_lastInputPath.copyFromX(path);
    return call.ends(unTarGz(path, untarDir, noAbsolutePaths, event));
}

bool ClsGzip::unTarGz(const XString& path, const XString& untarDir, bool noAbsolutePaths, ProgressEvent* event) {
    _zvFileDataSource source;
    if (!source.openDataSourceFile(path, m_log)) return failWith(m_log, "Failed to open file");
    if (!DirAutoCreate::ensureDirUtf8(untarDir.getUtf8(), m_log)) {
        m_log.LogError("Failed to set or create directory to untar root");
        m_log.LogDataX("untarRoot", untarDir);
        return false;
    }
    ClsTar* const tar = ClsTar::createNewCls();
    _clsOwner owner;
    owner.m_object = tar;
    if (!tar) return false;
    tar->put_UntarFromDir(untarDir);
    tar->put_NoAbsolutePaths(noAbsolutePaths);

    // The total is the size of the compressed file, so progress counts bytes read from it, not
    // bytes unpacked. The source has to be open by now to tell its size.
    ProgressMonitorPtr monitor(event, m_heartbeatMs, m_percentDoneScale, source.getFileSize64(&m_log));
    source.m_consumeProgress = true;
    _zvIoParams params(monitor.getPm());
    if (!tar->unTarGz(source, m_header, params, m_log))
        return failWith(m_log, "Untar failed, possible corrupt .gz file.");
    monitor.consumeRemaining(m_log);
    return true;
}
