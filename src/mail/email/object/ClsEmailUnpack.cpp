// The one call of the MHT unpacker.
#include "mail/email/object/ClsEmailCall.h"

// It gets the text of getMimeSb3. relPartPaths is m_unpackUseRelPaths; without `html` it writes the HTML file, with
// its head and body tags.
bool ClsEmail::unpackMht(const Unpacking&, DataBuffer*) {
    return failWith(m_log, "Unpacking HTML is not available yet.");
}
