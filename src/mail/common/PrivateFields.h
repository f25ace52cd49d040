#pragma once

#include "core/strings/StringBuffer.h"

class MimeHeader;

// Header fields whose names begin with "ZVX-" or "ZVZ-" are the library's own notes on an e-mail: where its recipients
// are listed, which message it is on the server. A sender can write them as well, so whoever brings mail in from
// outside removes them before he adds his own. Email2 and ClsEmail have members for that.

void removePrivateFields(MimeHeader& header);

// Those of them that steer sending: a file with recipients, Bcc recipients, and where bounces go. They count in the
// library's own XML form and where the application has set them, never in a message that came as MIME.
class SendingFields {
  public:
    static void removeFrom(MimeHeader& header);

    explicit SendingFields(const MimeHeader& header);  // copies them
    void restoreTo(MimeHeader& header) const;          // and removes what it has of others

  private:
    static constexpr const char* kNames[] = {"ZVX-FileDistList", "ZVX-Bcc", "ZVX-Bounce-Address"};
    StringBuffer m_values[3];
};
