#pragma once

#include "core/base/ZelvaneCritSec.h"
#include "core/containers/_zvHashMap.h"
#include "core/containers/ExtIntArray.h"
#include "core/containers/ExtPtrArray.h"
#include "core/containers/ExtPtrArraySb.h"

class DataBuffer;
class XString;

// Records named chunks of bytes, such as what a socket sent and received, and shows them as text. Threads may share it.
class DataLog : public ZelvaneCritSec {
  public:
    DataLog();

    // The bytes from `start` on; nothing when there are none. Without a name a chunk is "unnamed".
    void append(const char* name, const DataBuffer& data) { append1(name, data, 0); }
    void append1(const char* name, const DataBuffer& data, unsigned int start);
    void append2(const char* name, const unsigned char* bytes, unsigned int length, unsigned int start);
    void clear();

    // All chunks, each with its name. The format is "hex", or else the escaped form.
    void toString(const char* format, XString& out) const;

    // These append to `out`. The first has only visible ASCII characters, in lines of about that width, and can be read
    // back, apart from its line breaks; the second keeps blanks and line ends as they are.
    static void toEscapedString(const DataBuffer& data, XString& out, int lineWidth);
    static void toEscapedString2(const DataBuffer& data, XString& out);
    static void toHex(const DataBuffer& data, XString& out, int lineWidth);
    static void fromEscapedString(const XString& text, DataBuffer& out);

  private:
    int idOf(const char* name);

    _zvHashMap m_ids;       // of ZelvaneInt: a name's place in m_names
    ExtPtrArraySb m_names;  // they outlive the chunks
    ExtIntArray m_chunkNames;
    ExtPtrArray m_chunks;  // of DataBuffer, each with its name's id at the same place above
};
