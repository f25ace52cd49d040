#pragma once

class DataBuffer;
class LogBase;
class Oid;
class ProgressMonitor;
class StringBuffer;
class _zvBufferSet;
class _zvDataSource;
struct HashAlgorithm;

// The hash algorithms by the numbers that keys, settings, connections and stored objects name them by.
class _zvHash {
  public:
    enum Id {
        idNone = 0,
        idSha1 = 1,
        idSha384 = 2,
        idSha512 = 3,
        idMd2 = 4,
        idMd5 = 5,
        idHaval = 6,  // Haval2 computes it: it needs a number of rounds and a length
        idSha256 = 7,
        idMd4 = 8,
        idRipemd128 = 9,
        idRipemd160 = 10,
        idRipemd256 = 11,
        idRipemd320 = 12,
        idGost = 13,         // has a name only
        idSha1Cut96 = 15,    // the first 12 bytes of SHA-1
        idTlsShaMd5 = 16,    // the pair of TLS 1.0 and 1.1, which computes it itself
        idTreeHash = 17,     // see _zvSha2
        idTreeCombine = 18,  // the same of the digests of the leaves
        idSha3_224 = 19,
        idSha3_256 = 20,
        idSha3_384 = 21,
        idSha3_512 = 22,
        idBlake2b128 = 23,  // with a key by _zvBlake2b
        idBlake2b224 = 24,
        idBlake2b256 = 25,
        idBlake2b384 = 26,
        idBlake2b512 = 27,
        idSha224 = 28,
    };

    static bool hashName(int id, StringBuffer& out);  // "SHA-256"; "None" for what has no name
    static void hashNameNoHyphen(int id, StringBuffer& out);
    static unsigned int hashLen(int id);  // in bytes; 16 for what has no digest
    // The hash that a name means (CryptDefs has the names), if digests of any bytes can be made with it; an empty name
    // is SHA-1. Otherwise -1, with a sentence in the log.
    static int hashId(const char* name, LogBase& log);
    // Appends the digest. False, with a sentence in the log, for such a name, or for bytes that have none.
    static bool hashByName(const char* name, const void* data, unsigned int length, DataBuffer& out, LogBase& log);
    static void logHashName(int id, LogBase& log);

    // False, with `out` empty, for a hash without an identifier.
    static bool hashNameToOid(const char* name, StringBuffer& out);
    static bool getPkcs1Oid(int id, Oid& out);
    static int oidToHashAlg(const StringBuffer& oid);  // 0: unknown

    // Digests in one call. False for an id without an algorithm here, for which the array gets a SHA-1, and for tree
    // hashes of what isn't whole digests. The array always needs 64 bytes. A DataBuffer gets hashLen(id) more, or
    // nothing.
    static bool doHash(const void* data, unsigned int length, int id, unsigned char* out);
    static bool doHash(const void* data, unsigned int length, int id, DataBuffer& out);
    // The pieces as one message.
    static void doHashBs(const _zvBufferSet& pieces, int id, unsigned char* out);
    // Reads the source to its end, also into `copy` when there is one, and appends the digest. False, with nothing
    // appended, when a read fails, the monitor asks to stop, or no algorithm here has this id.
    static bool hashDataSource(_zvDataSource& source, int id, DataBuffer* copy, DataBuffer& out,
                               ProgressMonitor* monitor, LogBase& log);

    static const HashAlgorithm* algorithmOf(int id);  // for a running digest; null when nothing here computes it
    // The same, and SHA-1 instead of null: for ids that a protocol or a table has given.
    static const HashAlgorithm& algorithmOfPieces(int id);
};
