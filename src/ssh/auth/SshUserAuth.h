#pragma once

#include "core/base/ZelvaneCritSec.h"
#include "core/strings/StringBuffer.h"
#include "ssh/transport/SshMessage.h"

class _zvPublicKey;
class SocketParams;
class SshTransport;

// The login of one connection (RFC 4252 and 4256). Texts are UTF-8. A refusal is false and keeps the connection; so
// does a partial success, after which the next call goes on. One call runs at a time.
class SshUserAuth {
  public:
    explicit SshUserAuth(SshTransport& transport) : m_transport(transport) {}

    bool byPassword(const char* login, const char* password, bool& changeRequested, SocketParams& params, LogBase& log);
    // With a password too, in whichever order the server demands.
    bool byKey(const char* login, const char* passwordOrNull, const _zvPublicKey& key, SocketParams& params,
               LogBase& log);
    bool startKeyboard(const char* login, XString& xml, SocketParams& params, LogBase& log);
    bool continueKeyboard(const XString& response, XString& xml, SocketParams& params, LogBase& log);

    // The methods that can continue, with commas: those of the last refusal, if there was one, and by asking.
    bool getLastMethods(StringBuffer& out) const;
    bool askMethods(const char* login, StringBuffer& out, SocketParams& params, LogBase& log);

  private:
    enum Result { kSuccess, kPartialSuccess, kRefused, kMoreWanted, kNoAnswer };
    static constexpr int kNoQuestion = -1;

    bool requestService(SocketParams& params, LogBase& log);
    Result ask(const DataBuffer& request, SocketParams& params, LogBase& log);
    Result noteRefusal(SshMessage::Reader& fields, LogBase& log);
    bool canContinue(const char* method) const;
    bool endsWith(Result result, LogBase& log) const;
    Result tryPassword(const char* login, const char* password, SocketParams& params, LogBase& log);
    Result tryKey(const char* login, const _zvPublicKey& key, SocketParams& params, LogBase& log);
    bool converse(DataBuffer& request, XString& xml, SocketParams& params, LogBase& log);
    bool describeQuestion(StringBuffer& xml);
    bool packAnswers(const XString& response, DataBuffer& out, LogBase& log) const;

    SshTransport& m_transport;
    ZelvaneCritSec m_lock;
    bool m_hasService = false, m_wasRefused = false;
    StringBuffer m_methods;
    DataBuffer m_reply;
    int m_numPrompts = kNoQuestion;  // of the question that waits for its answers
};
