#pragma once

class Certificate;
class ClsBase;
class ClsCert;
class DataBuffer;
class LogBase;
class ProgressEvent;
class StringBuffer;
class SystemCerts;
class SystemCertsHolder;

// Requests to a time-stamp authority, and its replies (RFC 3161). Outputs are replaced.
class TimeStampProtocol {
  public:
    // What a reply can come to, besides the statuses from 2 up with which the authority refuses.
    enum Result { kGranted = 0, kGrantedWithMods = 1, kMalformed = -1, kNotVerified = -2 };

    // The hash goes by the names of _zvHash, and must have an identifier. A blank policy is left out.
    static bool createTimestampRequest(const char* hashAlg, const char* hashValueBase64, const char* policyOid,
                                       bool addNonce, bool reqTsaCert, DataBuffer& out, LogBase& log);

    // The status, which also goes to "timestampReply.pkiStatus" in the last-JSON data, or a negative Result. `token` is
    // filled whether it verifies or not; a reply that is a bare token leaves it empty, and answers its version.
    // - With an `authority`, that one must have signed, or somebody whom he has certified for time stamps. Without one,
    //   anybody may have.
    // - With the `request`, the token must have its imprint and its nonce.
    static int verifyTimestampReply(const DataBuffer& reply, Certificate* authority, SystemCerts& repository,
                                    DataBuffer& token, LogBase& log, const DataBuffer* request = nullptr);
    // The same for objects. `cert` may be null or empty; otherwise its repository is merged into the holder's.
    static int verifyTimestampReply(const DataBuffer& reply, ClsCert* cert, SystemCertsHolder& certsHolder,
                                    DataBuffer& token, LogBase& log, const DataBuffer* request = nullptr);

    // ---- Over HTTP ----
    struct Post {
        const StringBuffer& url;
        const StringBuffer* login;  // with the password, for this request alone; null for none
        const StringBuffer* password;
        ClsBase* http;  // the ClsHttp to use; null for one of its own
        ProgressEvent* progress;
    };
    // Adds the certificates that the HTTP object knows to the repository, for the reply's signer to be found there.
    static bool post(const Post& how, const DataBuffer& request, DataBuffer& reply, SystemCerts& repository,
                     LogBase& log);
};
