#pragma once

class ClsHttp;
class ClsJsonObject;
class DataBuffer;
class LogBase;
class ProgressEvent;

// Has the HTTP object make the OCSP request that the JSON describes, and post it. `reply` gets the body of the answer,
// also of one with an error status; nothing in it is checked.
bool fetchOcspReply(ClsHttp& http, const char* url, ClsJsonObject& request, DataBuffer& reply, LogBase& log,
                    ProgressEvent* progress);
