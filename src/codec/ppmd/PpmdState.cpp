/*
 * Supplies the constants, starting estimates and update rules by which this variant learns;
 * PpmdModel drives the coding and calls the overrides here. start gets the heap and restart then
 * sets up the model. A full heap leads to restart too, which drops the half-done update with all
 * else. Encoder and decoder must round alike, so each division, clamp and cast here shapes the
 * compressed data.
 */
#include "codec/ppmd/PpmdState.h"

#include <algorithm>
#include <cstring>

static constexpr unsigned int kOrder = 4, kMegabytes = 10;

// The escape's share when a binary context gets its second symbol: the surer the estimate last
// used, the smaller the share.
static constexpr uint8_t kExpEscape[16] = {51, 43, 18, 12, 11, 9, 8, 7, 6, 5, 4, 3, 3, 2, 2, 2};

namespace {

// What binary contexts of each kind start with. Each bit of the kind chooses one of two summands.
struct FirstEstimates {
    uint16_t of[25][64] = {};

    constexpr FirstEstimates() {
        constexpr int kEscCoef[12] = {16, -10, 1, 51, 14, 89, 23, 35, 64, 26, -42, 43};
        for (unsigned int row = 0, above = 0; row < 25; ++row) {
            while (kPpmdTables.qTable[above] <= row) ++above;
            for (int kind = 0; kind < 64; ++kind) {
                int sum = 0;
                for (int bit = 0; bit < 6; ++bit) sum += kEscCoef[2 * bit + (kind >> bit & 1)];
                // The sum must be positive, as the division by above + 1 is unsigned. Kind 0 adds
                // up to 76; in row 0 above is 1, which makes 16384 - 9728 / 2 = 11520.
                sum = std::clamp(sum, 32, 224);
                of[row][kind] = static_cast<uint16_t>((1 << PpmdRangeCoder::kBinBits) - 128 * sum / (above + 1));
            }
        }
    }
};
constexpr FirstEstimates kFirstEstimates;

}  // namespace

static_assert(kFirstEstimates.of[0][0] == 11520 && kFirstEstimates.of[24][63] == 16252, "part of the format");

const PpmdModel::Variant PpmdState::kVariant = {
    PpmdSubAllocState::kAfterSearch,
    SuffixKinds(3, 29),
    16,     // meanRounding
    false,  // evenIsSuccess
    3,      // seeOffset
    10,     // seeFactor
    256,    // learnBelow
    124,
    11,  // gain
    124,
    11,  // create
    121,
    11,  // reduce
};

bool PpmdState::start() {
    if (!m_alloc.start(kMegabytes)) return false;
    restart();
    return true;
}

void PpmdState::restart() {
    startModel(kOrder, -static_cast<int>(kOrder));
    memcpy(m_binSumm, kFirstEstimates.of, sizeof m_binSumm);
    for (unsigned int row = 0; row < 23; ++row) {
        // The sum is 8 times the mean, to suit a shift of 3: row 2 starts with 168, a mean of 21.
        for (PpmdSee2Context& see : m_see[row]) see = {static_cast<uint16_t>(8 * (8 * row + 5)), 3, 7};
    }
}

void PpmdState::outOfMemory(const PpmdContext*, uint32_t) { restart(); }

// Follows the estimate more closely the smaller it is.
void PpmdState::adaptSee(PpmdSee2Context& see) const {
    const unsigned int mean = see.summ >> see.shift;
    // Means up to 40 want a shift of 7, up to 280 one of 6, up to 1020 one of 5, larger ones 4. A
    // call moves one step at most and scales the sum along, so the mean hardly changes.
    const unsigned int wanted = kPeriodBits - numExceeded(mean, 40u, 280u, 1020u);
    if (wanted < see.shift) {
        see.summ = static_cast<uint16_t>(see.summ >> 1);
        --see.shift;
    } else if (wanted > see.shift) {
        see.summ = static_cast<uint16_t>(see.summ << 1);
        ++see.shift;
    }
    see.count = static_cast<uint8_t>(6 << see.shift);
}

// More than half of the others' frequencies gives 3 to 7, less gives 1 or 2: 10 against 8 gives 26
// / 8 + 1 = 4. The others must not be 0.
unsigned int PpmdState::inheritedFreq(unsigned int freq, unsigned int others) const {
    if (2 * freq > others) return std::min((freq + 2 * others) / others + 1, 7u);
    return 12 * freq > others ? 2 : 1;
}

bool PpmdState::addSymbol(PpmdContext& context, const STATE& found, unsigned int numStats, unsigned int others) {
    constexpr unsigned int kMostInBinary = kMaxFreq / 3;
    const unsigned int known = context.numStats;
    STATE* const states = makeRoom(context);
    if (!states) return false;
    if (known > 0) {
        context.summFreq = static_cast<uint16_t>(context.summFreq + kPpmdTables.qTable[numStats + 4] / 8);
    } else {
        STATE& only = states[0];
        only.freq = static_cast<uint8_t>(only.freq > kMostInBinary ? kMaxFreq - 15 : 2 * only.freq - 1);
        context.summFreq =
            static_cast<uint16_t>(only.freq + (numStats > 1) + kExpEscape[kPpmdTables.qTable[m_lastEstimate >> 8]]);
    }

    // With a found frequency of 5, summFreq 20 and others 10, scaled is 240 and sum 30: above 6 *
    // 30 but not above 8 * 30, so the symbol starts with 4.
    const unsigned int scaled = 2 * found.freq * (context.summFreq + 4u), sum = others + context.summFreq;
    const bool isRare = scaled <= 6 * sum;
    const unsigned int freq =
        isRare ? 1 + numExceeded(scaled, sum, 3 * sum) : 4 + numExceeded(scaled, 8 * sum, 10 * sum, 13 * sum);
    append(context, {found.symbol, static_cast<uint8_t>(freq), found.successor}, isRare ? 4 : freq);
    return true;
}

void PpmdState::rescale() {
    PpmdContext& context = *m_minContext;
    STATE* const first = m_alloc.states(context.stats);
    std::rotate(first, m_found, m_found + 1);

    // Rounding up keeps symbols of frequency 1 alive; without the adder they fall to 0 and are
    // dropped below.
    const unsigned int adder = m_orderFall != 0;
    const unsigned int oldSum = context.summFreq, oldFreq = first->freq;
    const bool wasRescaled = context.flags & kRescaled;
    unsigned int flags = context.flags & (kAfterHigh | kRescaled), escFreq = oldSum - oldFreq;
    first->freq = static_cast<uint8_t>((oldFreq + adder) / 2);
    unsigned int sum = first->freq;
    STATE* state = first;
    for (unsigned int left = context.numStats; left > 0; --left) {
        escFreq -= (++state)->freq;
        state->freq = static_cast<uint8_t>((state->freq + adder) / 2);
        if (state->freq == 0) continue;
        sum += state->freq;
        flags |= highFlag(state->symbol);
        // Insertion keeps the states sorted by falling frequency, equal ones in their old order,
        // and moves those with 0 towards the end.
        STATE* place = state;
        while (place != first && place[-1].freq < state->freq) --place;
        std::rotate(place, state, state + 1);
    }

    // Those that came to nothing stand at the end now.
    unsigned int gone = 0;
    for (; state->freq == 0; --state) ++gone;
    if (gone > 0 && !dropLast(gone, escFreq)) {
        context.flags = static_cast<uint8_t>(flags & (kAfterHigh | kHighSymbols));
        return;
    }

    m_found = m_alloc.states(context.stats);
    sum += (escFreq + 1) / 2;
    unsigned int gain = 2;
    if (m_orderFall != 0 || !wasRescaled) {
        const unsigned int known = oldSum - escFreq, others = known - oldFreq;
        // Gives the symbol back its share among the known frequencies, rounded up. With 120 of 150
        // and an escape of 20, halving leaves 60 in a sum of 85; the gain is 1229 / 30 = 40, and
        // 100 of 125 is again four fifths.
        gain = std::clamp((others - 1 - known * m_found->freq + sum * oldFreq) / others, 2u, 44u);
    }
    m_found->freq = static_cast<uint8_t>(m_found->freq + gain);
    context.summFreq = static_cast<uint16_t>(sum + gain);
    context.flags = static_cast<uint8_t>(flags | kRescaled);
}
