#include "codec/zip/Implode.h"

#include <algorithm>
#include <cstring>

#include "codec/zip/BitInput.h"
#include "codec/zip/ShannonFanoTree.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"

static bool load(ShannonFanoTree& tree, BitInput& in, unsigned int maxSymbols, const char* failure, LogBase& log) {
    return tree.read(in, maxSymbols) || failWith(log, "(Implode) ReadLengths failed.") || failWith(log, failure);
}

// Repeats what came `distance` bytes ago. Before the beginning there are zeros.
static bool repeat(unsigned int distance, unsigned int length, unsigned int beginning, DataBuffer& out) {
    if (!out.getAppendPtr(length)) return false;
    unsigned char* const data = out.getData2();
    const unsigned int size = out.getSize();
    for (unsigned int at = size; at < size + length; ++at)
        data[at] = at - beginning < distance ? 0 : data[at - distance];
    out.addToSize(length);
    return true;
}

void Implode::SetCompressedData(const void* data, unsigned int n) {
    m_data = static_cast<const unsigned char*>(data);
    m_size = n;
}

bool Implode::UnImplode2(bool dict8K, bool literalTree, LogBase& log, DataBuffer& out, unsigned int enough) const {
    constexpr unsigned int kLongest = 63;  // from here on another byte is added to a length
    const unsigned int lowBits = dict8K ? 7 : 6, shortest = literalTree ? 3 : 2, beginning = out.getSize();

    BitInput in(m_data, m_size);
    ShannonFanoTree literals, lengths, distances;
    if ((literalTree && !load(literals, in, 256, "(Implode) Loading of LitTree failed.", log)) ||
        !load(lengths, in, 64, "(Implode) Loading of LengthTree failed.", log) ||
        !load(distances, in, 64, "(Implode) Loading of DistanceTree failed.", log))
        return false;

    // The last byte is filled up with zeros, which look like the beginning of a match.
    while (!in.hasEnded() && out.getSize() - beginning < enough) {
        if (in.take(1)) {
            const int literal = literalTree ? literals.decode(in) : static_cast<int>(in.take(8));
            if (in.hasEnded()) break;
            if (literal < 0) return failWith(log, "Failed to read shannon-fano tree (1)");
            if (!out.appendChar(static_cast<unsigned char>(literal))) return false;
            continue;
        }
        const unsigned int low = in.take(lowBits);
        const int high = distances.decode(in), length = lengths.decode(in);
        const unsigned int more = length == kLongest ? in.take(8) : 0;
        if (in.hasEnded()) break;
        if (high < 0) return failWith(log, "Failed to read shannon-fano tree (2)");
        if (length < 0) return failWith(log, "Failed to read shannon-fano tree (3)");
        const unsigned int distance = (static_cast<unsigned int>(high) << lowBits) + low + 1;
        if (!repeat(distance, static_cast<unsigned int>(length) + more + shortest, beginning, out)) return false;
    }
    return true;
}
