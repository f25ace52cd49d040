#pragma once

#include "core/strings/XString.h"
#include "ssh/scp/ScpRecord.h"
#include "ssh/transport/SshTransport.h"

class _zvDataSource;
class _zvOutput;

// One remote scp command on a channel of its own, which is released with the object.
class ScpSession {
  public:
    struct Settings {
        SshTransportRef transport;
        int idleTimeoutMs = 0;
        StringBuffer charset;  // of names
        StringBuffer environment;
    };
    // After kRefused the session can go on with another file.
    enum Outcome { kDone, kRefused, kBroken };

    ScpSession(const Settings& settings, SocketParams& params, LogBase& log);
    ~ScpSession();
    ScpSession(const ScpSession&) = delete;
    ScpSession& operator=(const ScpSession&) = delete;

    // The path reaches the command as one word, whatever it holds.
    bool startDownload(const char* options, const XString& path);
    bool startUpload(const char* options, const XString& path);
    // Passes the result on. After a failure it logs what the command has printed, and its exit status.
    bool finish(bool ok);

    // ---- Downloading ----
    // Any record but one of times. Errors are logged; a fatal one is false.
    bool readRecord(ScpRecord& record);
    bool decodeName(const ScpRecord& record, XString& name) const;  // false for one with a zero byte
    bool accept();
    bool skip();  // a file, or a directory with all in it
    // Accepts a file, and takes its bytes.
    Outcome receiveFile(int64_t size, _zvOutput& out);

    // ---- Uploading ----
    bool sendTime(int64_t modified);  // of what follows
    Outcome sendFile(unsigned int mode, int64_t size, const XString& name, _zvDataSource& source);
    Outcome enterDirectory(unsigned int mode, const XString& name);
    bool leaveDirectory();

  private:
    bool start(const char* options, const char* direction, const XString& path);
    bool packCommand(const char* options, const char* direction, const XString& path, DataBuffer& out) const;
    bool sendEnvironment();
    SshReadParams readParams() const;

    bool send(SshBytes bytes);
    bool receiveMore();
    bool readLine(SshBytes& line);
    Outcome readAnswer();
    Outcome sendRecord(const char* head, const XString* name);
    Outcome sendEntry(char letter, unsigned int mode, int64_t size, const XString& name);
    bool sendContent(int64_t size, _zvDataSource& source);
    void logEnd();

    const Settings& m_settings;
    SocketParams& m_params;
    LogBase& m_log;
    int m_channelNum = -1;
    SshByteQueue m_input;
    bool m_atEnd = false;
    DataBuffer m_block;
};
