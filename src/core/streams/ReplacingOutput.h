#pragma once

#include "core/files/StandIn.h"
#include "core/streams/OutputFile.h"

// A new file for its owner alone, or with the rights of an old one of its name. Until all has gone well, that stays
// whole; a failure leaves it, or nothing. StandIn tells what else there is than a new file.
class ReplacingOutput : public OutputFile {
  public:
    explicit ReplacingOutput(StandIn::Kind kind = StandIn::kNewFile) : m_standIn(kind) {}
    ~ReplacingOutput() override { closeHandle(); }

    bool create(const char* path, LogBase& log) {
        ZelvaneHandle file;
        return m_standIn.beginOpen(path, file, &log) && takeFile(pathMeanwhile(), file);
    }
    const XString& pathMeanwhile() const { return m_standIn.path(); }
    // Answers whether all of the output, and the work before, went well.
    bool close(bool ok, LogBase& log) { return closeHandle(&log) && ok && !m_failed && m_standIn.finish(&log); }

  private:
    StandIn m_standIn;
};
