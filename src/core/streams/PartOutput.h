#pragma once

#include <string>

#include "core/platform/FileStatus.h"
#include "core/streams/OutputFile.h"

// The file of a download that can be resumed. Until it is whole, it lies beside its place as "name.part", and what has
// the name stays; a failure leaves both, but no part without a byte where nothing has the name. What is no regular
// file, such as a device, is written itself. Only one at a time writes a file: another one can't be opened.
class PartOutput : public OutputFile {
  public:
    enum Start {
        kAnew,
        kGoOn  // behind what a failure has left, or else behind the file itself; a missing one begins anew
    };

    ~PartOutput() override;

    bool open(const XString& path, Start start, LogBase& log);
    // Answers whether all that was written, and the work before, went well, and the file now has its name.
    bool finish(bool ok, LogBase& log);

    // Keeps a text beside the part until that is whole or begun anew, in "name.part.info": which version it is of.
    // Without a part, nothing is kept.
    void keepInfo(const StringBuffer& text) const;
    static bool readInfo(const XString& path, StringBuffer& text);

    static void partOf(const XString& path, XString& part);
    // For a download that ended before its file was open: an empty part, so that the next one isn't resumed behind an
    // older file.
    static void noteEarlyEnd(const XString& path);
    // The file that kGoOn would go on with. False when there is none.
    static bool findBegun(const XString& path, XString& begun);

  private:
    bool claim(LogBase& log);
    void unclaim();
    bool putInPlace(bool ok, LogBase& log);
    bool isStillOurs(LogBase& log) const;

    XString m_target, m_part;  // the latter is empty when the target itself is written
    std::string m_claimed;     // the target, for the whole process
    FileStatus m_created;      // the part, when it was begun
};
