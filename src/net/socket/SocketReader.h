#pragma once

#include "core/strings/XString.h"
#include "net/connection/Socket2.h"

class DataLog;

// One receive of the socket object, in each of the forms that applications ask for. All serve the connection's
// read-ahead buffer first and leave there what they don't hand out. Outputs are appended to; texts end at the first
// NUL. The reason of a failure is in the params.
class SocketReader {
  public:
    struct Settings {
        unsigned int packetSize;  // the most of one read, where the count isn't known
        unsigned int idleMs;
        const XString& charset;
        DataLog* sessionLog;  // may be null
    };

    SocketReader(Socket2& connection, const Settings& settings, SocketParams& params, LogBase& log)
        : m_connection(connection),
          m_buffer(*connection.rumGetBuffer()),
          m_settings(settings),
          m_params(params),
          m_log(log) {}

    // After a failure of these, `out` has what came.
    bool receiveAvailable(DataBuffer& out);
    bool receiveN(unsigned int n, DataBuffer& out);
    bool receiveUntilByte(unsigned char last, DataBuffer& out);

    // After a failure of these, what came is still to be received.
    bool receiveAllOrNone(unsigned int n, DataBuffer& out);  // `out` is empty before
    bool receiveString(XString& out);                        // these two: whole characters only
    bool receiveStringMaxN(unsigned int most, XString& out);
    bool receiveStringUntilByte(unsigned char last, XString& out);  // without that byte
    bool receiveUntilMatch(const XString& match, XString& out);
    bool receiveToCRLF(XString& out);

    // Reads what has arrived into the buffer, without waiting. False when there is nothing to receive.
    bool prefetch();
    void putBack(DataBuffer& bytes) { m_connection.putBackRumBuffered(bytes); }
    bool hadBadArgument() const { return m_badArgument; }

  private:
    bool fill(unsigned int most, unsigned int waitMs);
    bool fillUntil(const void* match, unsigned int matchSize, unsigned int unitSize, unsigned int& end);
    bool take(unsigned int n, const char* tag, DataBuffer& out);
    bool takeText(unsigned int n, unsigned int dropped, const char* tag, XString& out);
    bool takeThrough(const void* match, unsigned int matchSize, unsigned int unitSize, XString& out);
    bool decode(const unsigned char* bytes, unsigned int n, XString& out);
    void countBuffered(unsigned int n);
    bool failToRead();  // and tells why
    bool badArgument(const char* text);
    bool isUtf8() const { return m_settings.charset.getUtf8Sb().equalsIgnoreCase("utf-8"); }
    bool isAnsi() const { return m_settings.charset.getUtf8Sb().equalsIgnoreCase("ansi"); }
    int codePage() const;
    unsigned int wholeText(unsigned int n) const;

    Socket2& m_connection;
    DataBufferView& m_buffer;
    const Settings m_settings;
    SocketParams& m_params;
    LogBase& m_log;
    bool m_badArgument = false;
};
