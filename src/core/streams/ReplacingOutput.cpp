/*
 * Deletes the file at the interim path, but only a regular one, so devices and pipes stay.
 */
#include "core/streams/ReplacingOutput.h"

#include "core/files/FileSys.h"
#include "core/platform/FileStatus.h"
#include "core/platform/Psdk.h"

void ReplacingOutput::remove(LogBase& log) {
    FileStatus written;
    if (Psdk::zv_stat(pathMeanwhile().getUtf8(), &written) == 0 && written.type == FileStatus::kFile)
        FileSys::deleteFileX(pathMeanwhile(), &log);
}
