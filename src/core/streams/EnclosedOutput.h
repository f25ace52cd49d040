#pragma once

#include "core/files/EnclosedDir.h"
#include "core/streams/OutputFile.h"

// For those who copy the trees of a server: no honest one is deeper, and one with a loop of links ends here.
constexpr int kMostTreeLevels = 256;

// Whether a name from a listing stands for one entry of a directory here: it isn't empty, "." or "..", and has no
// separator and no control character.
bool isSingleEntryName(const char* name);

// One file of an EnclosedDir, written as a draft: what has its name stays until all of it is there, and nothing is
// left of it otherwise. The directory must outlive it.
class EnclosedOutput {
  public:
    EnclosedOutput(EnclosedDir& dir, const char* name) : m_dir(dir), m_name(name) {}
    ~EnclosedOutput();
    EnclosedOutput(const EnclosedOutput&) = delete;
    EnclosedOutput& operator=(const EnclosedOutput&) = delete;

    _zvOutput* create(LogBase& log);               // null after a failure
    _zvOutput* createForDownload(LogBase& log);    // also when what has the name is read-only
    bool wasRefused() const { return m_refused; }  // that failure was one of rights
    // Answers whether the file is complete and has its name.
    bool close(bool complete, LogBase& log);
    bool writeAll(const DataBuffer& content, LogBase& log);  // all of it in one call

  private:
    EnclosedDir& m_dir;
    StringBuffer m_name;
    StringBuffer m_draft;
    OutputFile* m_file = nullptr;  // owned
    bool m_refused = false;
};
