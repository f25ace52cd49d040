#pragma once

#include "net/tls/TlsWire.h"

class _zvPublicKey;
class _zvStringTable;
struct TlsSignatureScheme;

// A server's wish for a client certificate.
class TlsCertificateRequest {
  public:
    // Adds the names of the acceptable authorities to the table. All that the server says goes into the log's last-JSON
    // data, below tls.certificateRequest.
    TlsAlert parse(TlsBytes body, unsigned int version, _zvStringTable& caNames, LogBase& log);
    // For an RSA or ECDSA key in TLS 1.2; null when the server takes none that it can make.
    const TlsSignatureScheme* chooseCertVerifyHash(const _zvPublicKey& key, LogBase& log) const;

    // The body of our server's, which takes RSA keys only.
    static void write(TlsWriter& writer, unsigned int version, const _zvStringTable& caNames, LogBase& log);
    static bool weTakeScheme(unsigned int code);

    DataBuffer m_context;  // of TLS 1.3, which the answer repeats

  private:
    TlsAlert parse12(TlsReader& reader, unsigned int version, _zvStringTable& caNames, LogBase& log);
    TlsAlert parse13(TlsReader& reader, _zvStringTable& caNames, LogBase& log);

    DataBuffer m_schemes;
};
