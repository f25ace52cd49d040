#include "net/options/_clsHttpProxyClient.h"

void _clsHttpProxyClient::adoptSystemProxy(bool, LogBase&) {}
