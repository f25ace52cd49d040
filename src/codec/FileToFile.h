#pragma once

#include "core/streams/_zvFileDataSource.h"
#include "core/streams/ReplacingOutput.h"

class ProgressMonitor;

// The two ends of a call that makes one file from another. A file is never made from itself, whatever names it goes by,
// since that would destroy it.
class FileToFile {
  public:
    explicit FileToFile(StandIn::Kind output = StandIn::kNewFile) : m_output(output) {}

    // The output replaces a file of its name, if all goes well. The monitor, if any, measures the input's size.
    bool open(const char* inPath, const char* outPath, ProgressMonitor* monitor, LogBase& log);
    // The input alone, for when the output takes care of itself.
    bool openSource(const char* inPath, ProgressMonitor* monitor, LogBase& log);
    // Ends the output and answers whether all of it, and the work before, went well.
    bool close(bool ok, LogBase& log);

    _zvFileDataSource m_source;
    ReplacingOutput m_output;
};
