/*
 * Produces streams in two old zip formats, shrinking and imploding. Both write through a bit
 * buffer that fills each byte from its lowest bit. Shrinking is LZW with codes that grow from 9
 * bits and a table that is partly cleared when full. Imploding replaces repeats by a distance and
 * a length and codes these, and on request the literals, with fixed trees that are described at
 * the head of the stream.
 */
#include "codec/zip/OldMethods.h"

#include <algorithm>
#include <map>
#include <vector>

namespace {

class Bits {
  public:
    void put(unsigned int value, int n) {
        for (int i = 0; i < n; ++i) {
            if (m_count++ % 8 == 0) m_bytes += '\0';
            // The count has already gone up, hence the minus one. In an empty buffer put(5, 3)
            // gives the byte 05, and put(1, 1) after it sets bit 3 and makes 0D.
            m_bytes.back() |= static_cast<char>((value >> i & 1) << (m_count - 1) % 8);
        }
    }
    const std::string& bytes() const { return m_bytes; }

  private:
    std::string m_bytes;
    size_t m_count = 0;
};

// ---- Shrinking ----

class Shrinker {
  public:
    // The current code stands for the longest known string that ends here. For "aaa" the code 97
    // is written and "aa" entered as 257; the next byte then completes "aa", and 257 is written at
    // the end.
    std::string run(const std::string& data) {
        if (data.empty()) return "";
        unsigned int current = static_cast<unsigned char>(data[0]);
        for (size_t i = 1; i < data.size(); ++i) {
            const auto byte = static_cast<unsigned char>(data[i]);
            const auto longer = m_strings.find({current, byte});
            if (longer != m_strings.end()) {
                current = longer->second;
                continue;
            }
            put(current);
            enter({current, byte});
            current = byte;
        }
        put(current);
        return m_out.bytes();
    }

  private:
    using String = std::pair<unsigned int, unsigned char>;  // a prefix and one more byte

    static constexpr unsigned int kCodes = 8192;

    void put(unsigned int code) {
        // The command goes out in the old width, since the reader learns of the change only from
        // it. Code 512 is the first that needs ten bits. The width never shrinks again, not even
        // after a clearing.
        while (code >> m_width != 0) {
            command(1);
            ++m_width;
        }
        m_out.put(code, m_width);
    }
    // Code 256 announces a command, which is why strings get codes from 257 on.
    void command(unsigned int number) {
        m_out.put(256, m_width);
        m_out.put(number, m_width);
    }
    void enter(const String& string) {
        while (m_next < kCodes && m_used[m_next]) ++m_next;
        if (m_next == kCodes) {
            command(2);
            freeLeaves();
        }
        m_strings[string] = m_next;
        m_used[m_next++] = true;
    }
    void freeLeaves() {
        // Prefixes are marked before anything is erased, so only strings that nothing extends now
        // are dropped. If 258 extends 257 and nothing extends 258, then 258 goes and 257 stays,
        // though it has become a leaf.
        std::vector<bool> isPrefix(kCodes);
        for (const auto& s : m_strings) isPrefix[s.first.first] = true;
        for (auto s = m_strings.begin(); s != m_strings.end();) {
            if (isPrefix[s->second]) {
                ++s;
                continue;
            }
            m_used[s->second] = false;
            s = m_strings.erase(s);
        }
        // Numbering resumes at the lowest free code, and enter steps over those still in use.
        for (m_next = 257; m_used[m_next];) ++m_next;
    }

    Bits m_out;
    int m_width = 9;
    std::map<String, unsigned int> m_strings;
    std::vector<bool> m_used = std::vector<bool>(kCodes);
    unsigned int m_next = 257;
};

// ---- Imploding ----

struct Tree {
    std::vector<int> lengths;
    std::vector<unsigned int> codes;  // the first bit highest

    // A quarter of the symbols get shorter codes, half of them longer ones.
    explicit Tree(unsigned int symbols) : lengths(symbols), codes(symbols) {
        // This is the length if all symbols had equal codes. With 64 symbols, 16 get 5 bits, 16
        // get 6 and 32 get 7; 16/32 + 16/64 + 32/128 = 1, so the code is complete.
        const int even = symbols == 256 ? 8 : 6;
        std::vector<unsigned int> order;
        for (unsigned int i = 0; i < symbols; ++i) {
            const unsigned int quarter = 4 * i / symbols;
            lengths[i] = quarter == 1 ? even - 1 : quarter == 2 ? even : even + 1;
            order.push_back(i);
        }
        std::stable_sort(order.begin(), order.end(), [&](int a, int b) { return lengths[a] < lengths[b]; });
        unsigned int code = 0, step = 0;
        int last = 0;
        // Codes are given from the longest to the shortest, last symbol first, and kept
        // left-aligned in 16 bits. With 64 symbols, 63 gets 0 and 62 gets 1 in 7 bits, up to 31
        // for symbol 0. The old step is added before it changes, so symbol 47 starts at 16384 >>
        // 10 = 16 in 6 bits.
        for (size_t i = symbols; i-- > 0;) {
            const int length = lengths[order[i]];
            code += step;
            if (length != last) step = 1u << (16 - (last = length));
            codes[order[i]] = code >> (16 - length);
        }
    }
    // Each run of 16 symbols has one length, because the quarters are multiples of 16. For 64
    // symbols this writes a 3 and then four bytes, the first F6: length 7 less one below, run 16
    // less one above.
    void describe(Bits& out) const {
        constexpr unsigned int kRun = 16;
        out.put(static_cast<unsigned int>(lengths.size()) / kRun - 1, 8);
        for (size_t i = 0; i < lengths.size(); i += kRun) {
            out.put(lengths[i] - 1, 4);
            out.put(kRun - 1, 4);
        }
    }
    // Bits puts low bits first but a code must start with its highest, so it goes out one bit at a
    // time.
    void put(unsigned int symbol, Bits& out) const {
        for (int bit = lengths[symbol] - 1; bit >= 0; --bit) out.put(codes[symbol] >> bit & 1, 1);
    }
};

}  // namespace

std::string shrink(const std::string& data) { return Shrinker().run(data); }

std::string implode(const std::string& data, bool dict8K, bool literalTree) {
    const int lowBits = dict8K ? 7 : 6;
    const size_t shortest = literalTree ? 3 : 2, window = 64u << lowBits;
    const Tree literals(256), lengths(64), distances(64);
    Bits out;
    if (literalTree) literals.describe(out);
    lengths.describe(out);
    distances.describe(out);

    // Where each pair of bytes came last, from 1 on.
    std::vector<size_t> lastSeen(65536);
    // Needs a byte behind i; callers check that first.
    auto pairAt = [&](size_t i) {
        return static_cast<unsigned char>(data[i]) << 8 | static_cast<unsigned char>(data[i + 1]);
    };
    for (size_t at = 0; at < data.size();) {
        size_t length = 0, distance = 0;
        const size_t seen = at + 1 < data.size() ? lastSeen[pairAt(at)] : 0;
        if (seen != 0 && at + 1 - seen <= window) {
            // Positions are stored plus one so that 0 can mean never seen. In "abab" the pair at 2
            // was stored as 1, which gives 2 + 1 - 1 = 2.
            distance = at + 1 - seen;
            // The match may run into the bytes it is producing, so a run of one byte is copied
            // from distance 1. The limit is the most that code 63 and its extra byte can express.
            while (length < shortest + 63 + 255 && at + length < data.size() &&
                   data[at + length] == data[at + length - distance])
                ++length;
        }
        if (length < shortest) {
            length = 1;
            out.put(1, 1);
            const auto byte = static_cast<unsigned char>(data[at]);
            if (literalTree) {
                literals.put(byte, out);
            } else {
                out.put(byte, 8);
            }
        } else {
            out.put(0, 1);
            // The low bits go out plainly and the upper six through the tree. With the 4K window,
            // distance 200 is written as 199 = 3 * 64 + 7: a plain 7, then symbol 3.
            out.put(static_cast<unsigned int>(distance - 1), lowBits);
            distances.put(static_cast<unsigned int>(distance - 1) >> lowBits, out);
            const auto code = static_cast<unsigned int>(std::min<size_t>(length - shortest, 63));
            lengths.put(code, out);
            // Code 63 has an extra byte after it, even if that is 0. Length 100 with a shortest of
            // 2 gives 63 and then 35.
            if (code == 63) out.put(static_cast<unsigned int>(length - shortest - 63), 8);
        }
        // Pairs inside a match are recorded too, so later matches can begin there. This comes
        // after the lookup, or a pair would find itself at distance 0.
        for (; length > 0; --length, ++at) {
            if (at + 1 < data.size()) lastSeen[pairAt(at)] = at + 1;
        }
    }
    return out.bytes();
}
