#pragma once

class LogBase;
class SystemCerts;
class TlsCertificates;
class _zvStringTable;

// Whether the first of a peer's certificates leads to a root that we trust, through the others or through those that
// the repository knows (which may be null). Certificates off that path don't matter. It says nothing about names: see
// certMatchesHost.
bool validateServerCerts(const TlsCertificates& certs, SystemCerts* repository, LogBase& log);
// The root's subject, with its tags, must also be one of the names.
bool validateClientCerts(const TlsCertificates& certs, SystemCerts* repository, const _zvStringTable& acceptableCaDns,
                         LogBase& log);
