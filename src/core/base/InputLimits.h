#pragma once

#include <cstdint>

// What input from strangers may cost beyond its size: small messages and files must not keep a program busy or fill its
// memory. No honest input reaches these limits. Whoever refuses something for one of them says so in the log.
namespace InputLimits {

// ---- Keys from passwords, whose cost files name themselves ----

// The rounds of one derivation. Browsers write 600,000, and careful people choose a few million.
constexpr int kPasswordRounds = 10000000;
// All rounds of a call, each as long as one of HMAC with SHA-256: some 5 seconds. Honest files have hundreds of keys.
constexpr uint64_t kPasswordRoundsOfCall = 40000000;
// OpenSSH's keys: ssh-keygen writes 16 or 24 rounds, and takes what people choose. So many need a whole call.
constexpr unsigned int kBcryptRounds = 2048;
// puttygen takes 8 MiB for a tenth of a second. Here there is room for as much memory as people choose.
constexpr uint32_t kArgonKiB = 256 << 10;
constexpr uint64_t kArgonKiBInAllPasses = 2 << 20;

// ---- Signatures ----

// Of a message, in multiplications of 1,024 bits. An honest one has a few signers, and few keys cost more than a
// thousand.
constexpr uint64_t kKeyWork = 500000;

// ---- Texts that become much larger ----

// A part of a MIME message may take a hundred times the bytes that it needs in the text. A message may have
// kMimeParts + size / kBytesOfFurtherPart.
constexpr uint64_t kMimeParts = 5000;
constexpr uint64_t kBytesOfFurtherPart = 128;
// A header may have kHeaderFields + size / kBytesOfFurtherField.
constexpr uint64_t kHeaderFields = 5000;
constexpr uint64_t kBytesOfFurtherField = 10;
// The cookies of one HTTP answer. Browsers keep 180 of a server.
constexpr int kCookies = 1000;
// What a compressed answer may become in memory when the application sets no limit:
// max(kUnpackedBytes, kUnpackedTimesItsSize * size).
constexpr uint64_t kUnpackedBytes = 256 << 20;
constexpr uint64_t kUnpackedTimesItsSize = 200;
// The numbers of a PDF's objects, and the entries of its cross-reference sections: so many, and one for each byte.
constexpr uint32_t kPdfObjects = 1000000;
// What the compressed streams of a PDF may become together, unless 20 times the file is more.
constexpr uint64_t kPdfStreams = 64 << 20;
// The bytes that the entities of an XML document may stand for in it:
// max(kXmlEntities, kXmlEntitiesTimesItsSize * size).
constexpr uint64_t kXmlEntities = 1 << 20;
constexpr uint64_t kXmlEntitiesTimesItsSize = 100;
// Deeper levels of XML and JSON aren't indented.
constexpr uint64_t kIndentedLevels = 100;
// Nor is the rest of a text with more blanks than kBlanks + kBlanksForEachByte * its other bytes.
constexpr uint64_t kBlanks = 1 << 20;
constexpr uint64_t kBlanksForEachByte = 8;

// ---- Work that grows with the square of the length ----

// Domain names have 253 characters at most.
constexpr uint32_t kDomainName = 1000;

}  // namespace InputLimits
