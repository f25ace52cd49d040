#pragma once

// The numbers of SOCKS 4, and of SOCKS 5 (RFC 1928 and 1929).
namespace socks {

constexpr unsigned char kConnect = 1;
constexpr unsigned char kGranted4 = 90, kRejected4 = 91;
constexpr unsigned char kNoLogin = 0, kGssapi = 1, kPassword = 2, kNoMethod = 255;
constexpr unsigned char kLoginVersion = 1;
constexpr unsigned char kIpv4 = 1, kName = 3, kIpv6 = 4;
constexpr unsigned char kSucceeded = 0, kGeneralFailure = 1, kHostUnreachable = 4, kRefused = 5, kNotSupported = 7;
constexpr unsigned int kLongestText = 255;

}  // namespace socks
