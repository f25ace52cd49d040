#pragma once

#include "core/strings/XString.h"

class MimeMessage2;

// Turns an MHT document, or any message with HTML and related parts, into files: the HTML, and one for each part. The
// HTML's references are rewritten to lead to them. The caller fills the settings and calls one operation.
//
// Parts keep their sender's names, but none is written outside the parts' directory. Files that are there are replaced,
// and what has been written stays after a failure.
class MhtmlUnpack {
  public:
    virtual ~MhtmlUnpack() = default;

    XString partPrefix;  // of every part's file name
    bool writeHtmlFile = true;
    bool keepHeadAndBody = true;  // off: only the inside of the body element
    bool relPartPaths = true;     // of the paths in the log
    bool relPartUrlPaths = true;  // off: the HTML gets absolute paths
    bool rewriteHtml = true;      // off: parts go to the paths of their Content-Location, and the HTML stays as it is
    XString partsDir;             // below unpackDir, unless it is absolute
    XString htmlPartsDir;         // what stands before a part's name in the HTML
    XString htmlFilename;         // below unpackDir, unless it is absolute
    XString unpackDir;
    bool sourceIsUtf8 = false;  // 8-bit text in the message is, whatever its labels say

    // Empties `mht`. Appends the HTML to htmlOut, which may be null.
    bool unpackMhtStrUtf8(StringBuffer& mht, DataBuffer* htmlOut, LogBase& log);
    bool unpackMhtUtf8(const XString& path, LogBase& log);
    bool hasPartsDir() const { return !partsDir.isEmpty() && !partsDir.equalsUtf8("."); }

  private:
    class Run;
};
