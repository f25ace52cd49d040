#pragma once

#include "core/files/StandIn.h"
#include "core/platform/FileStatus.h"
#include "core/streams/OutputFile.h"

// The file of a download that can be resumed. Until it is whole, it lies beside its place as "name.part", and what has
// the name stays; a failure leaves both, but no part without a byte where nothing has the name.
//
// "name.part.info" tells the part's source and version. A part without it is somebody else's and stays as it is: ours
// is "name.2.part" then, and so on. Each download has its own, also in another process.
//
// Where there can be no part, StandIn tells what is written: a device, or the file itself where its directory takes no
// new ones.
class PartOutput : public OutputFile {
  public:
    // The source is a line without secrets. Nothing changes before one of the next three.
    PartOutput(const XString& path, const char* source);
    ~PartOutput() override;

    // Goes on with the first part of that source and version (null: of any that is known) or, where no download has
    // left anything, with the file itself. Answers its size: 0 when there is nothing to go on with, -1 after a failure.
    int64_t resume(const char* version, LogBase& log);
    const StringBuffer& version() const { return m_version; }  // of what it goes on with; empty when nobody knows

    // Anew. Without a version nobody goes on with it.
    bool begin(const StringBuffer& version, LogBase& log);

    // Answers whether all that was written, and the work before, went well, and the file now has its name.
    bool finish(bool ok, LogBase& log);

    // For a download that ended before it could begin: an empty part, so that the next one isn't resumed behind an
    // older file.
    void noteEarlyEnd();

    // Of a protocol that tells no more of a file; -1 is an unknown size, 0 an unknown time.
    static StringBuffer versionOf(int64_t size, int64_t modified);

  private:
    struct Part;
    bool createPart(const char* version);
    bool removeParts();
    bool take(const Part& part, ZelvaneHandle& file);

    XString m_target, m_part, m_record;  // the latter two are empty when there is no part
    ZelvaneHandle m_lock;                // the record
    StringBuffer m_source, m_version;
    FileStatus m_status;  // of the part, when it was opened
    StandIn m_standIn;
    bool m_resumes = false;
    bool m_marksBeginning = true;  // even without a byte
};
