#include <memory>
#include <new>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/_zvDataSource.h"
#include "crypto/hash/_zvSha2.h"

static constexpr unsigned int kLeafSize = 1 << 20;
static constexpr unsigned int kDigestSize = 32;

static bool addLeaf(DataBuffer& leaves, const void* data, size_t n) {
    unsigned char leaf[kDigestSize];
    digestOf(kSha256, data, n, leaf);
    return leaves.append(leaf, kDigestSize);
}

bool _zvSha2::glacier_tree_hash_raw(const unsigned char* data, unsigned int length, unsigned char* out) {
    if (!out) return false;
    if (!data || length <= kLeafSize) return calcSha256_bytes(data, length, out);
    DataBuffer leaves;
    for (unsigned int n; length; data += n, length -= n) {
        n = length < kLeafSize ? length : kLeafSize;
        if (!addLeaf(leaves, data, n)) return false;
    }
    return glacier_tree_hashes_combine(leaves.getData2(), leaves.getSize(), out);
}

bool _zvSha2::glacier_tree_hashes_combine(const unsigned char* digests, unsigned int length, unsigned char* out) {
    if (!digests || !out || length == 0 || length % kDigestSize) return false;
    DataBuffer level;
    if (!level.append(digests, length)) return false;
    unsigned char* d = level.getData2();
    for (unsigned int count = length / kDigestSize; count > 1; count = (count + 1) / 2) {
        for (unsigned int i = 0; i < count / 2; ++i) {
            calcSha256_bytes(d + 2 * i * kDigestSize, 2 * kDigestSize, d + i * kDigestSize);
        }
        if (count % 2) memmove(d + count / 2 * kDigestSize, d + (count - 1) * kDigestSize, kDigestSize);
    }
    memcpy(out, d, kDigestSize);
    return true;
}

bool _zvSha2::calcGlacierTreeHashDataSource(_zvDataSource& source, unsigned char* out, ProgressMonitor* monitor,
                                            LogBase& log, DataBuffer* copy) {
    if (!out) return false;
    const std::unique_ptr<char[]> leaf(new (std::nothrow) char[kLeafSize]);
    if (!leaf) return false;
    DataBuffer leaves;
    unsigned int fill = 0;
    while (!source.endOfStream()) {
        unsigned int got = 0;
        if (!source.readSourcePM(leaf.get() + fill, kLeafSize - fill, got, monitor, log)) return false;
        if (got == 0) continue;
        if (copy && !copy->append(leaf.get() + fill, got)) return false;
        fill += got;
        if (fill == kLeafSize) {
            if (!addLeaf(leaves, leaf.get(), fill)) return false;
            fill = 0;
        }
        if (monitor && monitor->consumeProgress(got, log)) {
            return failWith(log, "SHA256 tree hash aborted by application");
        }
    }
    if (fill && !addLeaf(leaves, leaf.get(), fill)) return false;
    return glacier_tree_hashes_combine(leaves.getData2(), leaves.getSize(), out);
}
