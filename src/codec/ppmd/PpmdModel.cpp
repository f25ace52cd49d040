/*
 * Codes symbols with a tree of contexts and learns from each one that is found. encode and decode
 * begin in the longest context and follow the suffixes to shorter ones; each miss codes an escape
 * and masks the symbols ruled out. A hit raises the counts and then either steps straight to a
 * known successor or runs updateModel, where reduceOrder and createSuccessors find or make the
 * next context. outOfMemory takes over when the heap has no room. Encoder and decoder must change
 * the model in the same way and order, or they drift apart.
 */
#include "codec/ppmd/PpmdModel.h"

#include <algorithm>
#include <cstring>
#include <utility>

static constexpr unsigned int kInterval = 1u << 7;
static constexpr unsigned int kBinScale = 1u << PpmdRangeCoder::kBinBits;

PpmdModel::PpmdModel(const Variant& variant) : m_alloc(variant.gluing), m_variant(variant), m_dummySee{0, 0, 0} {}

void PpmdModel::startModel(unsigned int order, int initRl) {
    m_alloc.reset();
    m_maxOrder = m_orderFall = order;
    // A negative start value wraps around, which sets the top bit that binaryEstimate looks at.
    m_runLength = m_initRl = static_cast<uint32_t>(initRl);
    m_prevSuccess = 0;
    m_escaped = false;

    // The root knows all 256 symbols with a frequency of 1, and 1 more for the escape makes 257.
    // Its suffix of 0 ends every walk to shorter contexts.
    PpmdContext* const root = m_alloc.context(m_alloc.allocContext());
    *root = {255, 0, 257, m_alloc.allocUnits(PpmdTables::kClasses - 1), 0};
    STATE* const states = m_alloc.states(root->stats);
    for (unsigned int i = 0; i < 256; ++i) states[i] = {static_cast<uint8_t>(i), 1, 0};
    m_minContext = m_maxContext = root;
}

// ---- Coding ----

inline uint16_t& PpmdModel::binaryEstimate() {
    const PpmdContext& context = *m_minContext;
    // The last term adds 32 as long as the run length is negative. The suffix can be read without
    // a test, since a context of one symbol is never the root.
    const unsigned int column = m_variant.suffixKinds.of[m_alloc.context(context.suffix)->numStats] + m_prevSuccess +
                                context.flags + (m_runLength >> 31) * 32;
    uint16_t& estimate = m_binSumm[kPpmdTables.qTable[context.oneState().freq - 1]][column];
    m_lastEstimate = estimate;
    return estimate;
}

// The mask is combined with frequencies by a bitwise and: 0xFF lets them through, 0 removes them,
// and no branch is needed.
inline void PpmdModel::unmaskAll() { memset(m_charMask, 0xFF, sizeof m_charMask); }

// The caller must have coded with the estimate before, as it changes here. With a mean of 100 a
// hit raises it by 128 - 100 = 28, while a miss in notBinary lowers it by 100.
inline void PpmdModel::foundBinary(STATE& state, uint16_t& estimate) {
    constexpr unsigned int kLimit = 196;
    estimate = static_cast<uint16_t>(estimate + kInterval - meanOf(estimate));
    raiseUpTo(kLimit, state);
    m_found = &state;
    m_prevSuccess = 1;
    ++m_runLength;
    nextContext();
}

inline void PpmdModel::notBinary(const STATE& state, uint16_t& estimate) {
    estimate = static_cast<uint16_t>(estimate - meanOf(estimate));
    // addSymbol picks an escape share by this when a context gets its second symbol.
    m_lastEscape = estimate;
    m_prevSuccess = 0;
    unmaskAll();
    m_charMask[state.symbol] = 0;
    // It equals numStats of a context with one symbol, so toUnmaskedContext passes over shorter
    // contexts that offer just the same one.
    m_numMasked = 0;
}

inline void PpmdModel::foundFirst(STATE& state) {
    PpmdContext& context = *m_minContext;
    const unsigned int twice = 2u * state.freq;
    // Taken before the frequency grows. With freq = 5 and summFreq = 10 it is a success only if
    // evenIsSuccess is set, as 11 > 10 but not 10 > 10.
    m_prevSuccess = twice + m_variant.evenIsSuccess > context.summFreq;
    if (m_variant.evenIsSuccess) m_runLength += m_prevSuccess;
    // rescale works on m_found and may point it elsewhere, so it must be set before and not kept
    // in a copy.
    m_found = &state;
    context.summFreq = static_cast<uint16_t>(context.summFreq + 4);
    state.freq = static_cast<uint8_t>(state.freq + 4);
    if (state.freq > kMaxFreq) rescale();
    nextContext();
}

inline void PpmdModel::foundLater(STATE* state) {
    m_minContext->summFreq = static_cast<uint16_t>(m_minContext->summFreq + 4);
    state->freq = static_cast<uint8_t>(state->freq + 4);
    m_found = state;
    // The state is never the first, so there is one before it. If no other frequency is above
    // kMaxFreq, one that gets there has also passed its neighbour, so the test for rescale can
    // stay inside.
    if (state->freq > state[-1].freq) {
        std::swap(state[0], state[-1]);
        m_found = --state;
        if (state->freq > kMaxFreq) rescale();
    }
    nextContext();
}

inline void PpmdModel::maskStates(const PpmdContext& context) {
    const STATE* state = m_alloc.states(context.stats);
    for (const STATE* const last = state + context.numStats; state <= last; ++state) m_charMask[state->symbol] = 0;
    m_numMasked = context.numStats;
}

// Goes to the next shorter context that knows more symbols. False when there is none.
inline bool PpmdModel::toUnmaskedContext() {
    // A shorter context knows all symbols of the longer one, so an equal numStats means that it
    // offers nothing new. Every step down counts in m_orderFall.
    do {
        if (m_minContext->suffix == 0) return false;
        ++m_orderFall;
        m_minContext = m_alloc.context(m_minContext->suffix);
    } while (m_minContext->numStats == m_numMasked);
    return true;
}

// Over the symbols that longer contexts didn't offer.
inline unsigned int PpmdModel::sumUnmasked(const STATE* state, const STATE* end) const {
    unsigned int sum = 0;
    // An odd one goes first, so that the pairs end exactly at end: five states are one and two
    // pairs.
    if ((end - state) % 2 != 0) {
        sum = state->freq & m_charMask[state->symbol];
        ++state;
    }
    for (; state != end; state += 2)
        sum += (state[0].freq & m_charMask[state[0].symbol]) + (state[1].freq & m_charMask[state[1].symbol]);
    return sum;
}

inline PpmdSee2Context& PpmdModel::estimateEscape(unsigned int& escFreq) {
    const PpmdContext& context = *m_minContext;
    const unsigned int numStats = context.numStats, offset = m_variant.seeOffset;
    // The root leaves no symbol unknown, so its escape serves only the end marker and gets the
    // fixed share of 1.
    if (numStats == 255) {
        escFreq = 1;
        return m_dummySee;
    }
    // The second test asks whether fewer symbols are new here than the suffix would add. With
    // numStats = 5, 2 masked and 9 in the suffix, 10 < 11 holds: 3 new ones here against 4 there.
    const unsigned int column = (context.summFreq > m_variant.seeFactor * (numStats + 1)) +
                                2 * (2 * numStats < m_alloc.context(context.suffix)->numStats + m_numMasked) +
                                context.flags;
    PpmdSee2Context& see = m_see[kPpmdTables.qTable[numStats + offset] - offset - 1][column];
    escFreq = see.getMean();
    return see;
}

// Only reached after an escape, so m_orderFall is above 0 and the short way of nextContext can't
// apply. Clearing m_escaped sends the next decode to the longest context again.
inline void PpmdModel::foundUnmasked(STATE& state, PpmdSee2Context& see) {
    if (--see.count == 0) adaptSee(see);
    m_found = &state;
    m_minContext->summFreq = static_cast<uint16_t>(m_minContext->summFreq + 4);
    state.freq = static_cast<uint8_t>(state.freq + 4);
    if (state.freq > kMaxFreq) rescale();
    m_runLength = m_initRl;
    m_escaped = false;
    updateModel();
    m_minContext = m_maxContext;
}

// The next ones code a symbol, or an escape when the context doesn't offer it.

[[gnu::always_inline]] inline int PpmdModel::decodeInLongest(PpmdRangeDecoder& coder) {
    PpmdContext& context = *m_minContext;
    if (context.numStats == 0) {
        STATE& state = context.oneState();
        __builtin_prefetch(m_alloc.context(state.successor));
        uint16_t& estimate = binaryEstimate();
        // Copied first, because learning may change or move the state.
        const int symbol = state.symbol;
        if (coder.isBelow(estimate)) {
            coder.take(0, estimate);
            foundBinary(state, estimate);
            return symbol;
        }
        coder.take(estimate, kBinScale - estimate);
        notBinary(state, estimate);
        return kEscape;
    }

    __builtin_prefetch(m_alloc.context(context.suffix));
    STATE* state = m_alloc.states(context.stats);
    __builtin_prefetch(m_alloc.context(state->successor));
    const uint32_t count = coder.threshold(context.summFreq);
    if (count < state->freq) {
        const int symbol = state->symbol;
        coder.take(0, state->freq);
        foundFirst(*state);
        return symbol;
    }
    m_prevSuccess = 0;
    // left turns negative at the symbol that holds count. With frequencies 4, 3, 2 and count = 5
    // it goes 1, then -2 at the second symbol, whose range starts at 5 + 2 - 3 = 4.
    int left = static_cast<int>(count - state->freq);
    const STATE* const last = state + context.numStats;
    do {
        left -= (++state)->freq;
        if (left >= 0) continue;
        const int symbol = state->symbol;
        coder.take(count - left - state->freq, state->freq);
        foundLater(state);
        return symbol;
    } while (state != last);
    // No symbol holds count, so this is the sum of all frequencies, and the escape has what is
    // left of summFreq. With 4, 3, 2, a summFreq of 11 and count = 10, left ends at 1: the sum is
    // 9 and the escape's share 2.
    const uint32_t sum = count - left;
    coder.take(sum, context.summFreq - sum);
    unmaskAll();
    maskStates(context);
    return kEscape;
}

inline int PpmdModel::decodeInShorter(PpmdRangeDecoder& coder) {
    unsigned int escFreq;
    STATE* state = m_alloc.states(m_minContext->stats);
    const unsigned int sum = sumUnmasked(state, state + m_minContext->numStats + 1);
    PpmdSee2Context& see = estimateEscape(escFreq);
    const uint32_t count = coder.threshold(sum + escFreq);
    if (count >= sum) {
        coder.take(sum, escFreq);
        // An escape adds the whole total to summ, which raises later escape estimates of this
        // kind.
        see.summ = static_cast<uint16_t>(see.summ + sum + escFreq);
        maskStates(*m_minContext);
        return kEscape;
    }
    int left = static_cast<int>(count);
    // Needs no end test, since count is below the sum. A masked state takes off 0 and can't turn
    // left negative, so the state found is an unmasked one and its plain frequency is right.
    for (;; ++state) {
        left -= state->freq & m_charMask[state->symbol];
        if (left < 0) break;
    }
    const int symbol = state->symbol;
    coder.take(count - left - state->freq, state->freq);
    foundUnmasked(*state, see);
    return symbol;
}

// Can be called again with more bytes after kOutOfInput: m_escaped remembers that the longest
// context is done, and m_minContext how far down it got. Once the root has escaped as well, the
// end marker is reached.
int PpmdModel::decode(PpmdRangeDecoder& coder, PpmdInput& in) {
    if (!coder.normalize(in)) return kOutOfInput;
    if (!m_escaped) {
        const int symbol = decodeInLongest(coder);
        if (symbol != kEscape) return symbol;
        m_escaped = true;
        if (!coder.normalize(in)) return kOutOfInput;
    }
    while (toUnmaskedContext()) {
        const int symbol = decodeInShorter(coder);
        if (symbol != kEscape) return symbol;
        if (!coder.normalize(in)) return kOutOfInput;
    }
    return kEndMarker;
}

// Mirrors decodeInLongest step by step. A symbol of -1 matches no state and so always ends in an
// escape.
[[gnu::always_inline]] inline bool PpmdModel::encodeInLongest(int symbol, PpmdRangeEncoder& coder) {
    PpmdContext& context = *m_minContext;
    if (context.numStats == 0) {
        STATE& state = context.oneState();
        __builtin_prefetch(m_alloc.context(state.successor));
        uint16_t& estimate = binaryEstimate();
        if (state.symbol == symbol) {
            coder.encodeBin(0, estimate);
            foundBinary(state, estimate);
            return true;
        }
        coder.encodeBin(estimate, kBinScale - estimate);
        notBinary(state, estimate);
        return false;
    }

    __builtin_prefetch(m_alloc.context(context.suffix));
    STATE* state = m_alloc.states(context.stats);
    if (state->symbol == symbol) {
        // Coded before the state learns, since the decoder knows only the old counts at this
        // point.
        coder.encode(0, state->freq, context.summFreq);
        foundFirst(*state);
        return true;
    }
    m_prevSuccess = 0;
    uint32_t low = state->freq;
    const STATE* const last = state + context.numStats;
    do {
        if ((++state)->symbol == symbol) {
            coder.encode(low, state->freq, context.summFreq);
            foundLater(state);
            return true;
        }
        low += state->freq;
    } while (state != last);
    coder.encode(low, context.summFreq - low, context.summFreq);
    unmaskAll();
    maskStates(context);
    return false;
}

inline bool PpmdModel::encodeInShorter(int symbol, PpmdRangeEncoder& coder) {
    unsigned int escFreq, sum = 0;
    PpmdSee2Context& see = estimateEscape(escFreq);
    STATE* state = m_alloc.states(m_minContext->stats);
    const STATE* const end = state + m_minContext->numStats + 1;
    for (; state != end; ++state) {
        if (state->symbol != symbol) {
            sum += state->freq & m_charMask[state->symbol];
            continue;
        }
        // sumUnmasked counts from the found state on. With 6 before it, a frequency of 2, 3 behind
        // it and an escape of 4, the range is 6 to 8 of 15. The symbol itself can't be masked, or
        // a longer context would have coded it.
        coder.encode(sum, state->freq, sum + sumUnmasked(state, end) + escFreq);
        foundUnmasked(*state, see);
        return true;
    }
    coder.encode(sum, escFreq, sum + escFreq);
    see.summ = static_cast<uint16_t>(see.summ + sum + escFreq);
    maskStates(*m_minContext);
    return false;
}

bool PpmdModel::encode(int symbol, PpmdRangeEncoder& coder, BufferedOutput& out, _zvIoParams& params, LogBase& log) {
    bool coded = encodeInLongest(symbol, coder);
    coder.normalize(out, params, log);
    // For the end marker this runs through the root's escape and stops when no shorter context is
    // left.
    while (!coded && !out.hasFailed() && toUnmaskedContext()) {
        coded = encodeInShorter(symbol, coder);
        coder.normalize(out, params, log);
    }
    return !out.hasFailed();
}

// ---- Learning ----

inline void PpmdModel::nextContext() {
    // The symbol was found in the longest context and its successor exists already, so there is
    // nothing to make and updateModel can be left out.
    if (m_orderFall == 0 && m_alloc.isContext(m_found->successor)) {
        m_minContext = m_maxContext = m_alloc.context(m_found->successor);
        return;
    }
    updateModel();
    m_minContext = m_maxContext;
}

// Makes the contexts that lead on from the symbol found, one for each of the shorter contexts that led into the text.
PpmdContext* PpmdModel::createSuccessors(bool skip, STATE* state, PpmdContext* context) {
    STATE* waiting[kMaxOrder + 1];
    unsigned int count = 0;
    // A place in the text. States with the same successor still wait for a context; one that
    // differs leads to a context that exists and becomes the suffix of the shortest new one.
    const uint32_t upBranch = m_found->successor;
    const unsigned int symbol = m_found->symbol;
    // With skip the caller links m_found itself from the result.
    if (!skip) waiting[count++] = m_found;
    // A state handed in has gained already in learnInSuffix; it serves the first round only.
    for (; context->suffix != 0; state = nullptr) {
        context = m_alloc.context(context->suffix);
        if (!state && context->numStats) {
            state = stateOf(m_alloc.states(context->stats), symbol);
            const bool gains = state->freq < m_variant.createBelow;
            state->freq = static_cast<uint8_t>(state->freq + gains);
            context->summFreq = static_cast<uint16_t>(context->summFreq + gains);
        } else if (!state) {
            state = &context->oneState();
            if (m_alloc.context(context->suffix)->numStats == 0) raiseUpTo(m_variant.createBinaryBelow, *state);
        }
        if (state->successor != upBranch) {
            context = m_alloc.context(state->successor);
            break;
        }
        waiting[count++] = state;
    }
    if (count == 0) return context;

    // The new contexts know one symbol, the one that followed in the text, and lead to the place
    // behind it.
    STATE next = {m_alloc.textAt(upBranch), 0, upBranch + 1};
    if (context->numStats == 0) {
        next.freq = context->oneState().freq;
    } else {
        // With a frequency of 6, summFreq = 20 and numStats = 3, freq is 5 and the others are 20 -
        // 3 - 5 = 12, for which PpmdI1Model gives 2.
        const unsigned int freq = stateOf(m_alloc.states(context->stats), next.symbol)->freq - 1u;
        next.freq = static_cast<uint8_t>(inheritedFreq(freq, context->summFreq - context->numStats - freq));
    }
    const auto flags = static_cast<uint8_t>((symbol >= 0x40 ? kAfterHigh : 0) + highFlag(next.symbol));
    // From the shortest to the longest, since each needs the one before as its suffix. When the
    // heap runs out midway, those already linked stay usable.
    while (count > 0) {
        const uint32_t ref = m_alloc.allocContext();
        if (ref == 0) return nullptr;
        PpmdContext* const longer = m_alloc.context(ref);
        longer->numStats = 0;
        longer->flags = flags;
        longer->oneState() = next;
        longer->suffix = m_alloc.ref(context);
        waiting[--count]->successor = ref;
        context = longer;
    }
    return context;
}

// Finds the longest context that already leads on from the symbol found. The others lead into the text from now on.
PpmdContext* PpmdModel::reduceOrder(STATE* state, PpmdContext* context) {
    STATE* passed[kMaxOrder + 1];
    unsigned int count = 0;
    const PpmdContext* const first = context;
    // addText has run before, so this is the place behind the symbol found.
    const uint32_t upBranch = m_alloc.m_text;
    const unsigned int symbol = m_found->symbol;
    m_found->successor = upBranch;
    passed[count++] = m_found;
    ++m_orderFall;
    bool atRoot = false;
    for (;; state = nullptr) {
        atRoot = context->suffix == 0;
        if (atRoot) break;
        context = m_alloc.context(context->suffix);
        if (!state && context->numStats) {
            state = stateOf(m_alloc.states(context->stats), symbol);
            const unsigned int gain = state->freq < m_variant.reduceBelow ? 2 : 0;
            state->freq = static_cast<uint8_t>(state->freq + gain);
            context->summFreq = static_cast<uint16_t>(context->summFreq + gain);
        } else if (!state) {
            state = &context->oneState();
            raiseUpTo(m_variant.reduceBinaryBelow, *state);
        }
        // A successor of 0 means that nothing followed here yet.
        if (state->successor != 0) break;
        state->successor = upBranch;
        passed[count++] = state;
        ++m_orderFall;
    }

    // A frozen model keeps no text, so all states passed lead to the context found instead. The 1
    // in m_orderFall makes the decrement in updateModel arrive at 0.
    if (m_frozen) {
        if (!atRoot) context = m_alloc.context(state->successor);
        while (count > 0) passed[--count]->successor = m_alloc.ref(context);
        m_alloc.m_text = 1;
        m_orderFall = 1;
        return context;
    }
    if (atRoot) return context;

    // This state leads into the text still. createSuccessors works on m_found, so that is
    // exchanged for the call and put back afterwards.
    if (state->successor <= upBranch) {
        STATE* const found = m_found;
        m_found = state;
        const PpmdContext* const longer = createSuccessors(false, nullptr, context);
        state->successor = longer ? m_alloc.ref(longer) : 0;
        m_found = found;
    }
    // Only the longest context had to be passed, so it can lead straight to the context, and the
    // text gives back its last byte.
    if (m_orderFall == 1 && first == m_maxContext) {
        m_found->successor = state->successor;
        --m_alloc.m_text;
    }
    return state->successor ? m_alloc.context(state->successor) : nullptr;
}

bool PpmdModel::dropLast(unsigned int n, unsigned int& escFreq) {
    PpmdContext& context = *m_minContext;
    const unsigned int oldUnits = (context.numStats + 2u) / 2;
    // Each dropped symbol adds 1 to the escape, which also keeps the division below from dividing
    // by 0.
    escFreq += n;
    context.numStats = static_cast<uint8_t>(context.numStats - n);
    if (context.numStats > 0) {
        context.stats = m_alloc.shrink(context.stats, oldUnits, (context.numStats + 2u) / 2);
        return true;
    }
    STATE only = *m_alloc.states(context.stats);
    // Twice the frequency over the escape's share, rounded up: 10 and 6 give 25 / 6 = 4, unless
    // the cap is lower.
    only.freq = static_cast<uint8_t>(std::min((2 * only.freq + escFreq - 1) / escFreq, kMaxFreq / 3));
    m_alloc.free(context.stats, PpmdSubAllocState::classOf(oldUnits));
    context.oneState() = only;
    // The old m_found pointed into the block just freed.
    m_found = &context.oneState();
    return false;
}

// A rare symbol gains in the next shorter context, too. Answers its state there, or null when that wasn't looked for.
inline PpmdModel::STATE* PpmdModel::learnInSuffix(const STATE& found) {
    if (found.freq >= m_variant.learnBelow || m_minContext->suffix == 0) return nullptr;
    PpmdContext& suffix = *m_alloc.context(m_minContext->suffix);
    if (suffix.numStats == 0) {
        raiseUpTo(m_variant.gainBinaryBelow, suffix.oneState());
        return &suffix.oneState();
    }
    STATE* const first = m_alloc.states(suffix.stats);
    STATE* state = stateOf(first, found.symbol);
    // An equal frequency is enough to move ahead, as the symbol is about to gain.
    if (state != first && state->freq >= state[-1].freq) {
        std::swap(state[0], state[-1]);
        --state;
    }
    if (state->freq < m_variant.gainBelow) {
        // A symbol still below 32 in the longer context gains 2 here, others 1.
        const unsigned int gain = found.freq < 32 ? 2 : 1;
        state->freq = static_cast<uint8_t>(state->freq + gain);
        suffix.summFreq = static_cast<uint16_t>(suffix.summFreq + gain);
    }
    return state;
}

// After a symbol was found: the contexts that fit what came before, from the longest down to the one where it was
// found, learn it, and the model goes on to the longest context that ends with it.
void PpmdModel::updateModel() {
    PpmdContext& shortest = *m_minContext;
    // A copy, because reduceOrder overwrites the successor in m_found, while the choices below
    // depend on the old one.
    const STATE found = *m_found;
    STATE* const inSuffix = learnInSuffix(found);

    // Found in the longest context, but leading into the text: only the next contexts are missing,
    // and no context has to learn the symbol.
    if (m_orderFall == 0 && found.successor != 0) {
        PpmdContext* const next = createSuccessors(true, inSuffix, m_minContext);
        m_found->successor = next ? m_alloc.ref(next) : 0;
        if (next) {
            m_maxContext = next;
        } else {
            outOfMemory(m_maxContext, found.successor);
        }
        return;
    }

    const bool textFits = m_alloc.addText(found.symbol);
    // Contexts that learn the symbol lead to the place behind it in the text, unless the next
    // context turns out to be long enough to be linked directly.
    STATE added = {found.symbol, found.freq, m_alloc.m_text};
    if (!textFits) {
        outOfMemory(m_maxContext, found.successor);
        return;
    }
    PpmdContext* next;
    if (found.successor == 0) {
        next = reduceOrder(inSuffix, m_minContext);
    } else if (m_alloc.isContext(found.successor)) {
        next = m_alloc.context(found.successor);
    } else {
        next = createSuccessors(false, inSuffix, m_minContext);
    }
    if (!next) {
        outOfMemory(m_maxContext, 0);
        return;
    }
    const uint32_t nextRef = m_alloc.ref(next);
    if (--m_orderFall == 0) {
        added.successor = nextRef;
        // The added states lead to next and not into the text, so the byte just written is given
        // back.
        if (m_maxContext != m_minContext) --m_alloc.m_text;
    } else if (m_frozen) {
        added.successor = nextRef;
        m_alloc.m_text = 0;
        m_orderFall = 0;
    }

    // Read once before the loop, since each longer context judges the symbol by the counts of the
    // context where it was found.
    const unsigned int numStats = shortest.numStats, others = shortest.rawSum() - found.freq;
    for (PpmdContext* context = m_maxContext; context != m_minContext; context = m_alloc.context(context->suffix)) {
        if (addSymbol(*context, added, numStats, others)) continue;
        // Tells how far the loop got: the contexts before this one have the symbol and must lose
        // it again.
        outOfMemory(context, nextRef);
        return;
    }
    // Set last, because the loop and outOfMemory need the old longest context.
    m_maxContext = next;
}
