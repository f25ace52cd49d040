#pragma once

class _zvAwsS3;
class LogBase;
class StringBuffer;

// A request that anybody may send for some time.
struct PresignedRequest {
    const char* verb;
    bool https;
    const char* host;
    const char* path;  // of which "%" stays; slashes in front don't count
    int numSeconds;
    const char* sessionToken = "";  // of temporary keys
};

// Appends its URL, with Signature Version 4 in the query. The clock isn't corrected.
bool appendPresignedUrl(const PresignedRequest& request, _zvAwsS3& signer, StringBuffer& out, LogBase& log);
