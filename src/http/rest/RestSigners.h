#pragma once

class ClsAuthAws;
class ClsAuthAzureStorage;
class ClsOAuth1;
class LogBase;
class SocketParams;
class StringBuffer;
struct RestRequest;

// The signatures that cover a REST request. Each brings the request into the form that it signs, and appends the value
// of the Authorization field. The caller holds the lock of the settings.

// Corrects the region and the service of the settings by the host.
bool signForAws(ClsAuthAws& settings, RestRequest& request, StringBuffer& value, SocketParams& params, LogBase& log);
bool signForAzureStorage(const ClsAuthAzureStorage& settings, RestRequest& request, StringBuffer& value,
                         SocketParams& params, LogBase& log);
// With inQuery there is no value.
bool signByOAuth1(ClsOAuth1& settings, bool inQuery, RestRequest& request, StringBuffer& value, LogBase& log);
