/*
 * Checks the two paths before it creates the output, so that a refused call leaves whatever stands
 * at outPath untouched, and closes both ends when the work between them is done.
 */
#include "codec/FileToFile.h"

#include "core/files/FileSys.h"
#include "core/log/LogBase.h"
#include "core/progress/ProgressMonitor.h"
#include "core/strings/XString.h"

bool FileToFile::open(const char* inPath, const char* outPath, ProgressMonitor* monitor, LogBase& log) {
    if (FileSys::isSameFile(inPath, outPath)) return failWith(log, "The input file and the output file are the same.");
    // A directory can be opened, but not read.
    bool failed;
    if (FileSys::IsExistingDirectory(XString(inPath), failed, &log)) return failWith(log, "The input is a directory.");
    return openSource(inPath, monitor, log) && m_output.create(outPath, log);
}

bool FileToFile::openSource(const char* inPath, ProgressMonitor* monitor, LogBase& log) {
    if (!m_source.openDataSourceFileUtf8(inPath, log)) return false;
    if (monitor) {
        // The monitor gets its total before m_consumeProgress is set; without a monitor the flag
        // is left alone.
        monitor->progressReset(m_source.getFileSize64(&log), log);
        m_source.m_consumeProgress = true;
    }
    return true;
}

bool FileToFile::close(bool ok, LogBase& log) {
    m_source.closeFileDataSource();
    return m_output.close(ok, log);
}
