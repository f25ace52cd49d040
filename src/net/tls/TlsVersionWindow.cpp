/*
 * Turns a protocol code into the range of versions that it allows, by a linear search through a
 * constant table that lasts as long as the program.
 */
#include "net/tls/TlsVersionWindow.h"

const TlsVersionWindow& TlsVersionWindow::ofProtocolCode(int code) {
    static const TlsVersionWindow kWindows[] = {
        {0, "TLS 1.0 or higher", kTls10, kTls13},   {30, "SSL 3.0 exact", kSsl30, kSsl30},
        {31, "TLS 1.0 exact", kTls10, kTls10},      {32, "TLS 1.1 exact", kTls11, kTls11},
        {33, "TLS 1.2 exact", kTls12, kTls12},      {34, "TLS 1.3 exact", kTls13, kTls13},
        {100, "TLS 1.0 or lower", kSsl30, kTls10},  {111, "TLS 1.1 or lower", kTls10, kTls11},
        {112, "TLS 1.2 or lower", kTls10, kTls12},  {330, "SSL 3.0 or higher", kSsl30, kTls13},
        {331, "TLS 1.0 or higher", kTls10, kTls13}, {332, "TLS 1.1 or higher", kTls11, kTls13},
        {333, "TLS 1.2 or higher", kTls12, kTls13}, {334, "TLS 1.3 or higher", kTls13, kTls13}};
    for (const TlsVersionWindow& window : kWindows) {
        if (window.code == code) return window;
    }
    // An unknown code gets TLS 1.0 to TLS 1.3, so the entry for 0 has to stay first.
    return kWindows[0];
}
