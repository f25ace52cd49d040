#pragma once

#include <vector>

class LogBase;
class ZelvaneX509;

struct PathFault {
    const char* what = nullptr;  // the end of a sentence about the certificate; null when all is in order
    const ZelvaneX509* cert = nullptr;
};

// What the authorities of a path allow, by RFC 5280, section 6.1: how many others stand below them, and which names are
// certified there, of hosts, addresses, e-mail, URLs and directories. The path begins with the lowest certificate and
// ends with the root. Its signatures are not looked at. A server's common name counts as that of a host.
PathFault findPathFault(const std::vector<const ZelvaneX509*>& path, bool isOfServer, LogBase& log);
