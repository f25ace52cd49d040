#pragma once

class MimeHeader;
class StringBuffer;

// Header fields whose names begin with "ZVX-" or "ZVZ-" are the library's own notes on an e-mail: where its recipients
// are listed, which message it is on the server. A sender can write them as well, so whoever brings mail in from
// outside removes them before he adds his own. Email2 and ClsEmail have members for that.

bool removePrivateFields(MimeHeader& header);  // true when there were any
// For a header that is kept as text and loaded later. Text without such fields stays as it is; otherwise it is written
// anew, with an empty line at its end.
void removePrivateFields(StringBuffer& headerText);
