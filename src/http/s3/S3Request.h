#pragma once

#include "core/strings/XString.h"

class DataBuffer;

// What one S3 operation asks for. Names and queries are encoded here once, for the URL and for both signatures.
struct S3Request {
    S3Request(const char* verbText, const StringBuffer& subResourcesText) : verb(verbText) {
        setSubResources(subResourcesText.getString());
    }

    // False for a name that could choose another host.
    static bool checkBucketName(const StringBuffer& name, LogBase& log);
    bool setBucket(const XString& name, LogBase& log);
    bool setObject(const XString& bucketName, const XString& objectName, LogBase& log);
    // It is a name, no path of a URL: its "%" is encoded too. Slashes in front don't count.
    static bool appendName(const XString& objectName, StringBuffer& path);
    void setSubResources(const char* text);
    bool isOfBucket() const { return path.equals("/"); }  // and not of an object in it
    bool isUpload() const { return body != nullptr; }

    const char* verb;
    StringBuffer bucket;        // empty: the service itself
    StringBuffer path{"/"};     // with the object's name
    StringBuffer subResources;  // what Version 2 signs of the query
    StringBuffer query;
    const DataBuffer* body = nullptr;
    StringBuffer contentType;
    StringBuffer digest;  // of a body that isn't in memory: MD5 in Base64 for Version 2, else SHA-256 in hex
    bool needsMd5 = false;
};
