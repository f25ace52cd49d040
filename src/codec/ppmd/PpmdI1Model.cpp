/*
 * Supplies what sets this variant of the model apart: its start values, how symbols are added and
 * counts halved, and what happens once the heap is full. start checks the parameters and restart
 * builds the first contexts; from then on PpmdModel drives the work and comes back through the
 * overrides while it learns. outOfMemory first puts half updated contexts back in order, then
 * starts anew, cuts the tree back or freezes it. The last two walk the tree from the root by
 * recursion and rewrite successors on the way.
 */
#include "codec/ppmd/PpmdI1Model.h"

#include <algorithm>
#include <utility>

static constexpr unsigned int kBinScale = 1u << PpmdRangeCoder::kBinBits;

static const uint16_t kInitBinEsc[8] = {15581, 7999, 22975, 18675, 25761, 23228, 26162, 24657};
static const uint8_t kExpEscape[16] = {25, 14, 9, 7, 5, 5, 4, 4, 4, 3, 3, 3, 2, 2, 2, 2};

const PpmdModel::Variant PpmdI1Model::kVariant = {
    PpmdSubAllocState::kBeforeSearch,
    SuffixKinds(2, 11),
    32,    // meanRounding
    true,  // evenIsSuccess
    2,     // seeOffset
    11,    // seeFactor
    31,    // learnBelow
    115,
    32,  // gain
    115,
    24,  // create
    115,
    32,  // reduce
};

// Negative numbers from a caller arrive as huge ones and fail the range checks, but for
// restoration anything above kFrozen counts as kFrozen.
bool PpmdI1Model::start(unsigned int order, unsigned int megabytes, unsigned int restoration) {
    if (order < kMinOrder || order > kMaxOrder || megabytes == 0 || megabytes > kMaxMegabytes) return false;
    if (!m_alloc.start(megabytes)) return false;
    m_restoration = std::min<unsigned int>(restoration, kFrozen);
    m_frozen = m_restoration == kFrozen;
    restart(order);
    return true;
}

// The run length starts one below the negated order, which is capped at 12: order 6 gives -7,
// order 16 gives -13.
void PpmdI1Model::restart(unsigned int order) {
    startModel(order, -static_cast<int>(std::min(order, 12u)) - 1);
    // i runs on through qTable from row to row, so the table must not fall. A larger i takes less
    // off kBinScale: at i = 1 the first start value takes off 15581 / 2 = 7790.
    for (unsigned int row = 0, i = 0; row < 25; ++row) {
        while (kPpmdTables.qTable[i] == row) ++i;
        for (unsigned int k = 0; k < 64; ++k)
            m_binSumm[row][k] = static_cast<uint16_t>(kBinScale - kInitBinEsc[k % 8] / (i + 1));
    }
    // estimateEscape takes seeOffset + 1 = 3 off the table value to get its row, hence the 3 here.
    for (unsigned int row = 0, i = 0; row < 24; ++row) {
        while (kPpmdTables.qTable[i + 3] == row + 3) ++i;
        // Four below kPeriodBits, so adaptSee can raise the shift four times before it stops.
        constexpr uint8_t kShift = kPeriodBits - 4;
        for (PpmdSee2Context& see : m_see[row]) see = {static_cast<uint16_t>((2 * i + 5) << kShift), kShift, 7};
    }
}

// Doubling summ while the shift grows by one leaves summ >> shift as it was, but halves the weight
// of later additions. The count uses the old shift: 3 gives 24, and the shift becomes 4.
void PpmdI1Model::adaptSee(PpmdSee2Context& see) const {
    if (see.shift >= kPeriodBits) return;
    see.summ = static_cast<uint16_t>(see.summ << 1);
    see.count = static_cast<uint8_t>(3 << see.shift++);
}

// It divides by others, which may be 0 only if freq is, too. With others = 10 a freq of 2 gives 1
// and 3 gives 2; freq = 10 with others = 4 gives 1 + 15 / 4 = 4.
unsigned int PpmdI1Model::inheritedFreq(unsigned int freq, unsigned int others) const {
    if (2 * freq > others) return 1 + (freq + 2 * others - 3) / others;
    return 5 * freq > others ? 2 : 1;
}

bool PpmdI1Model::addSymbol(PpmdContext& context, const STATE& found, unsigned int numStats, unsigned int others) {
    const unsigned int known = context.numStats;
    STATE* const states = makeRoom(context);
    if (!states) return false;
    if (known > 0) {
        // With known = 2 the sum gains 1 only if numStats, from the context where the symbol was
        // found, is above 7.
        context.summFreq = static_cast<uint16_t>(context.summFreq + (3 * known + 1 < numStats));
    } else {
        STATE& only = states[0];
        only.freq = static_cast<uint8_t>(only.freq < kMaxFreq / 4 - 1 ? 2 * only.freq : kMaxFreq - 4);
        context.summFreq = static_cast<uint16_t>(only.freq + kExpEscape[m_lastEscape >> 10] + (numStats > 2));
    }

    // The new frequency follows the symbol's share where it was found. With found.freq = 3,
    // summFreq = 14, others = 30 and numStats = 4, scaled is 2 * 3 * 20 = 120 and sum is 40: rare,
    // as 120 < 240, with frequency 1 + 1 + 0 = 2.
    const unsigned int scaled = 2 * found.freq * (context.summFreq + 6u), sum = others - numStats + context.summFreq;
    const bool isRare = scaled < 6 * sum;
    const unsigned int freq =
        isRare ? 1 + (scaled > sum) + (scaled >= 4 * sum) : 4 + numExceeded(scaled, 9 * sum, 12 * sum, 15 * sum);
    append(context, {found.symbol, static_cast<uint8_t>(freq), found.successor}, isRare ? 4 : freq);
    return true;
}

void PpmdI1Model::rescale() {
    PpmdContext& context = *m_minContext;
    STATE* const first = m_alloc.states(context.stats);
    std::rotate(first, m_found, m_found + 1);

    // With 1 added, a frequency of 1 stays 1 and no symbol is lost. Without it, 1 becomes 0 and
    // the symbol is dropped below.
    const unsigned int adder = m_orderFall != 0 || m_frozen;
    unsigned int escFreq = context.summFreq - first->freq;
    first->freq = static_cast<uint8_t>((first->freq + 4 + adder) >> 1);
    unsigned int sum = first->freq;
    STATE* state = first;
    for (unsigned int left = context.numStats; left > 0; --left) {
        escFreq -= (++state)->freq;
        state->freq = static_cast<uint8_t>((state->freq + adder) >> 1);
        sum += state->freq;
        STATE* place = state;
        while (place != first && place[-1].freq < state->freq) --place;
        if (place != state) std::rotate(place, state, state + 1);
    }

    unsigned int gone = 0;
    // Zeros were sorted to the end, and the first frequency is at least 2, so this stops in time.
    for (; state->freq == 0; --state) ++gone;
    if (gone > 0) {
        const bool severalLeft = dropLast(gone, escFreq);
        unsigned int flags = context.flags & (severalLeft ? kAfterHigh | kRescaled : kAfterHigh);
        state = severalLeft ? m_alloc.states(context.stats) : &context.oneState();
        for (unsigned int i = 0; i <= context.numStats; ++i) flags |= highFlag(state[i].symbol);
        context.flags = static_cast<uint8_t>(flags);
        if (!severalLeft) return;
    }
    // The escape keeps half of its share, rounded up: 7 - 3 = 4.
    context.summFreq = static_cast<uint16_t>(sum + escFreq - (escFreq >> 1));
    context.flags |= kRescaled;
    // dropLast may have moved the block, and the found symbol is its first now.
    m_found = m_alloc.states(context.stats);
}

// ---- Restoration: the heap is full ----

// Recounts a context after symbols were taken from it; with a scale of 1 their frequencies are halved.
void PpmdI1Model::refresh(PpmdContext& context, unsigned int oldUnits, unsigned int scale) {
    // Two states share a unit: numStats = 4 means five symbols and (4 + 2) / 2 = 3 units.
    context.stats = m_alloc.shrink(context.stats, oldUnits, (context.numStats + 2u) / 2);
    scale |= context.summFreq >= 1u << 15;
    unsigned int flags = context.flags & (kAfterHigh + kRescaled * scale), escFreq = context.summFreq, sum = 0;
    STATE* state = m_alloc.states(context.stats);
    for (unsigned int left = context.numStats + 1u; left > 0; --left, ++state) {
        // summFreq still counts the symbols taken away, so their frequencies end up in the
        // escape's share.
        escFreq -= state->freq;
        state->freq = static_cast<uint8_t>((state->freq + scale) >> scale);
        sum += state->freq;
        flags |= highFlag(state->symbol);
    }
    context.summFreq = static_cast<uint16_t>(sum + ((escFreq + scale) >> scale));
    context.flags = static_cast<uint8_t>(flags);
}

// Keeps only one symbol.
void PpmdI1Model::makeBinary(PpmdContext& context, STATE only) {
    context.flags = static_cast<uint8_t>((context.flags & kAfterHigh) + highFlag(only.symbol));
    only.freq = static_cast<uint8_t>((only.freq + 11) >> 3);
    context.oneState() = only;
}

// The update got as far as `updated`: the longer contexts lose the symbol again. Then room is made.
void PpmdI1Model::outOfMemory(const PpmdContext* updated, uint32_t successor) {
    m_alloc.m_text = 0;
    PpmdContext* context = m_maxContext;
    for (; context != updated; context = m_alloc.context(context->suffix)) {
        // numStats is lowered already, so + 3 gives the old units: from 4 down to 3, (3 + 3) / 2 =
        // (4 + 2) / 2 = 3.
        if (--context->numStats > 0) {
            refresh(*context, (context->numStats + 3u) / 2, 0);
            continue;
        }
        // Kept because makeBinary writes to the context, while the block is freed only after its
        // symbol was copied.
        const uint32_t block = context->stats;
        makeBinary(*context, *m_alloc.states(block));
        m_alloc.freeUnit(block);
    }
    for (; context != m_minContext; context = m_alloc.context(context->suffix)) {
        if (context->numStats == 0) {
            context->oneState().freq = static_cast<uint8_t>((context->oneState().freq + 1) / 2);
            continue;
        }
        context->summFreq = static_cast<uint16_t>(context->summFreq + 4);
        if (context->summFreq > 128 + 4 * context->numStats) refresh(*context, (context->numStats + 2u) / 2, 1);
    }

    if (m_frozen && successor != 0) {
        m_maxContext = m_alloc.context(successor);
        m_alloc.putOffGluing(m_alloc.freeBlocks(1) % 2 == 0);
        return;
    }
    const bool littleToGain = m_restoration == kCutOff && m_alloc.usedMemory() < m_alloc.size() / 2;
    if (m_restoration == kRestart || m_frozen || littleToGain) {
        restart(m_maxOrder);
        return;
    }
    while (m_maxContext->suffix != 0) m_maxContext = m_alloc.context(m_maxContext->suffix);
    if (m_restoration == kFreeze) {
        removeBinContexts(*m_maxContext, 0);
        m_restoration = kFrozen;
        m_frozen = true;
    } else {
        // A symbol whose longer context vanishes in one pass leads nowhere in the next and goes
        // then, so repeated passes take off layer after layer.
        do {
            cutOff(*m_maxContext, 0);
            m_alloc.expandText();
        } while (m_alloc.usedMemory() > 3 * (m_alloc.size() / 4));
    }
    m_alloc.glueSoon();
    // The root is the longest context now, as after startModel.
    m_orderFall = m_maxOrder;
}

// Gives up the contexts that lead no further, and all that lead into the text. Answers the context, or 0 when it is
// gone. Nests as deep as the order.
uint32_t PpmdI1Model::cutOff(PpmdContext& context, unsigned int order) {
    constexpr unsigned int kAlwaysKept = 9;
    const uint32_t self = m_alloc.ref(&context);
    auto cutSuccessor = [&](STATE& state) {
        const bool keep = m_alloc.isContext(state.successor) && order < m_maxOrder;
        state.successor = keep ? cutOff(*m_alloc.context(state.successor), order + 1) : 0;
    };
    if (context.numStats == 0) {
        STATE& only = context.oneState();
        const bool leadsOn = m_alloc.isContext(only.successor);
        cutSuccessor(only);
        if (leadsOn && (only.successor != 0 || order <= kAlwaysKept)) return self;
        m_alloc.freeUnit(self);
        return 0;
    }

    const unsigned int oldUnits = (context.numStats + 2u) / 2;
    context.stats = m_alloc.moveUp(context.stats, oldUnits);
    STATE* const states = m_alloc.states(context.stats);
    int last = context.numStats;
    // Going down from the end, the state swapped in from last has been cut already. With four
    // symbols of which index 1 leads nowhere, 1 and 3 change places and last becomes 2.
    for (int i = last; i >= 0; --i) {
        const bool leadsOn = m_alloc.isContext(states[i].successor);
        cutSuccessor(states[i]);
        if (!leadsOn) std::swap(states[i], states[last--]);
    }
    // The root keeps all its symbols, even those just moved to the back.
    if (last == context.numStats || order == 0) return self;
    if (last > 0) {
        context.numStats = static_cast<uint8_t>(last);
        refresh(context, oldUnits, context.summFreq > 16 * last);
        return self;
    }
    const uint32_t block = context.stats;
    // One symbol is left when last is 0, and none when it is -1.
    if (last == 0) {
        context.numStats = 0;
        makeBinary(context, states[0]);
        m_alloc.free(block, PpmdSubAllocState::classOf(oldUnits));
        return self;
    }
    m_alloc.free(block, PpmdSubAllocState::classOf(oldUnits));
    m_alloc.freeUnit(self);
    return 0;
}

// As cutOff, for contexts of a single symbol that nothing longer needs.
uint32_t PpmdI1Model::removeBinContexts(PpmdContext& context, unsigned int order) {
    auto cutSuccessor = [&](STATE& state) {
        const bool keep = m_alloc.isContext(state.successor) && order < m_maxOrder;
        state.successor = keep ? removeBinContexts(*m_alloc.context(state.successor), order + 1) : 0;
    };
    const uint32_t self = m_alloc.ref(&context);
    if (context.numStats != 0) {
        STATE* const states = m_alloc.states(context.stats);
        for (int i = context.numStats; i >= 0; --i) cutSuccessor(states[i]);
        return self;
    }
    cutSuccessor(context.oneState());
    // The shorter context may be gone already.
    const PpmdContext& suffix = *m_alloc.context(context.suffix);
    // It stays if it still leads on, or if its suffix offers several symbols; flags of 0xFF stand
    // for a suffix that was given up before it.
    if (context.oneState().successor != 0 || (suffix.numStats != 0 && suffix.flags != 0xFF)) return self;
    m_alloc.free(self, 0);
    return 0;
}
