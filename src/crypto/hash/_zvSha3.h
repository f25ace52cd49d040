/*
 * Offers the four SHA-3 lengths as static calls that pass a fixed algorithm record to the shared
 * digest functions. Each length has the same three forms, for bytes, pieces and a source, so a
 * change to one form belongs in all four groups. No state outlives a call.
 */
#pragma once

#include "crypto/hash/HashState.h"

// SHA-3 (FIPS 202) in one call: the digest of memory, of pieces in order, or of a source read to its end (also into
// `copy` when there is one). False, with `out` untouched, when a read fails or the monitor asks to stop.
class _zvSha3 {
  public:
    // The digest has 28 bytes.
    static bool calcSha3_224_bytes(const unsigned char* data, unsigned int length, unsigned char* out) {
        return digestOf(kSha3_224, data, length, out);
    }
    // The cuts between pieces don't count: "ab" and "c" give the digest of "abc".
    static bool calcSha3_224_bufferSet(const _zvBufferSet& pieces, unsigned char* out) {
        return digestOf(kSha3_224, pieces, out);
    }
    // Goes through digestOfWholeSource, not digestOfSource, which would leave the digest of a
    // partial read in `out`. `out` stands second here but last in the shared function.
    static bool calcSha3_224DataSource(_zvDataSource& source, unsigned char* out, ProgressMonitor* monitor,
                                       LogBase& log, DataBuffer* copy) {
        return digestOfWholeSource(kSha3_224, source, monitor, log, copy, out);
    }

    // The digest has 32 bytes, as many as SHA-256, but the two differ for the same data, so the
    // callers must agree on the algorithm and not just the length.
    static bool calcSha3_256_bytes(const unsigned char* data, unsigned int length, unsigned char* out) {
        return digestOf(kSha3_256, data, length, out);
    }
    static bool calcSha3_256_bufferSet(const _zvBufferSet& pieces, unsigned char* out) {
        return digestOf(kSha3_256, pieces, out);
    }
    static bool calcSha3_256DataSource(_zvDataSource& source, unsigned char* out, ProgressMonitor* monitor,
                                       LogBase& log, DataBuffer* copy) {
        return digestOfWholeSource(kSha3_256, source, monitor, log, copy, out);
    }

    // The digest has 48 bytes.
    static bool calcSha3_384_bytes(const unsigned char* data, unsigned int length, unsigned char* out) {
        return digestOf(kSha3_384, data, length, out);
    }
    static bool calcSha3_384_bufferSet(const _zvBufferSet& pieces, unsigned char* out) {
        return digestOf(kSha3_384, pieces, out);
    }
    static bool calcSha3_384DataSource(_zvDataSource& source, unsigned char* out, ProgressMonitor* monitor,
                                       LogBase& log, DataBuffer* copy) {
        return digestOfWholeSource(kSha3_384, source, monitor, log, copy, out);
    }

    // The digest has 64 bytes, the longest of the four.
    static bool calcSha3_512_bytes(const unsigned char* data, unsigned int length, unsigned char* out) {
        return digestOf(kSha3_512, data, length, out);
    }
    static bool calcSha3_512_bufferSet(const _zvBufferSet& pieces, unsigned char* out) {
        return digestOf(kSha3_512, pieces, out);
    }
    static bool calcSha3_512DataSource(_zvDataSource& source, unsigned char* out, ProgressMonitor* monitor,
                                       LogBase& log, DataBuffer* copy) {
        return digestOfWholeSource(kSha3_512, source, monitor, log, copy, out);
    }
};
