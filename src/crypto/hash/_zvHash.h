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
        idBlake2b128 = 23,  // _zvBlake2b computes these: they may have a key
        idBlake2b224 = 24,
        idBlake2b256 = 25,
        idBlake2b384 = 26,
        idBlake2b512 = 27,
        idSha224 = 28,  // for signatures that name it; the name "sha224" is SHA-1, see hashId
    };

    static bool hashName(int id, StringBuffer& out);  // "SHA-256"; "None" for what has no name
    static void hashNameNoHyphen(int id, StringBuffer& out);
    static unsigned int hashLen(int id);  // in bytes; 16 for what has no digest
    // Takes names as people and protocols write them. It never fails: an unknown name is SHA-1, and so is SHA-224.
    // A longer name that contains "sha384" is SHA3-384, which callers avoid by passing "sha384" alone.
    static int hashId(const char* name);
    static void logHashName(int id, LogBase& log);

    // False, with `out` empty, for a hash without an identifier.
    static bool hashNameToOid(const char* name, StringBuffer& out);
    static bool getPkcs1Oid(int id, Oid& out);
    static int oidToHashAlg(const StringBuffer& oid);  // 0: unknown

    // Digests in one call. An id without an algorithm here is taken as SHA-1, whose 20 bytes the array gets whatever
    // hashLen says: always pass 64 bytes. A DataBuffer gets exactly hashLen(id) more bytes, behind a shorter digest
    // zeros.
    static void doHash(const void* data, unsigned int length, int id, unsigned char* out);
    static void doHash(const void* data, unsigned int length, int id, DataBuffer& out);
    // The pieces as one message. MD4, RIPEMD and the tree hashes are taken as SHA-1 too.
    static void doHashBs(const _zvBufferSet& pieces, int id, unsigned char* out, LogBase& log);
    // Reads the source to its end, also into `copy` when there is one, and appends the digest. False, with nothing
    // appended, when a read fails, the monitor asks to stop, or no algorithm here has this id.
    static bool hashDataSource(_zvDataSource& source, int id, DataBuffer* copy, DataBuffer& out,
                               ProgressMonitor* monitor, LogBase& log);

    static const HashAlgorithm* algorithmOf(int id);  // for a running digest; null when nothing here computes it
    // The algorithm that doHashBs uses.
    static const HashAlgorithm& algorithmOfPieces(int id);
};
