#pragma once

#include "codec/ppmd/PpmdContext.h"
#include "codec/ppmd/PpmdRangeCoder.h"
#include "codec/ppmd/PpmdSubAllocState.h"

// Predicts each byte from those before it, and codes it in as few bits as the prediction was good: prediction by
// partial matching, of which two variants exist. A symbol is looked for in the longest context that is known; if it
// isn't there, an escape is coded and a shorter one tried.
//
// The model of an encoder and that of its decoder go through the same states, so that every constant and every rounding
// belongs to the format.
class PpmdModel {
  public:
    // What decode answers besides a byte. Out of input, it goes on where it stopped once there is more.
    static constexpr int kEndMarker = -1, kOutOfInput = -2;

    int decode(PpmdRangeDecoder& coder, PpmdInput& in);
    // A byte, or kEndMarker. False when the output fails.
    bool encode(int symbol, PpmdRangeEncoder& coder, BufferedOutput& out, _zvIoParams& params, LogBase& log);

  protected:
    using STATE = PpmdContext::STATE;

    static constexpr unsigned int kMaxOrder = 16;
    static constexpr unsigned int kMaxFreq = 124;
    static constexpr unsigned int kPeriodBits = 7;  // over which estimates adapt

    // Flags of a context.
    static constexpr unsigned int kRescaled = 0x04;
    static constexpr unsigned int kHighSymbols = 0x08;  // it knows symbols from 0x40 on, such as letters
    static constexpr unsigned int kAfterHigh = 0x10;    // its own last symbol is one
    static unsigned int highFlag(unsigned int symbol) { return symbol >= 0x40 ? kHighSymbols : 0; }

    // The kind of a shorter context, by its number of symbols less one.
    struct SuffixKinds {
        uint8_t of[256] = {};
        constexpr SuffixKinds(unsigned int several, unsigned int many) {
            for (unsigned int i = 1; i < 256; ++i) {
                of[i] = 2;
                if (i >= several) of[i] = 4;
                if (i >= many) of[i] = 6;
            }
        }
    };

    // The constants in which the variants differ.
    struct Variant {
        PpmdSubAllocState::Gluing gluing;
        SuffixKinds suffixKinds;
        unsigned int meanRounding;  // of the estimates in binary contexts
        bool evenIsSuccess;         // a first symbol with half of the frequencies counts as well predicted
        unsigned int seeOffset;     // of the number of symbols, before it is quantised
        unsigned int seeFactor;     // the mean frequency that separates two kinds of contexts
        unsigned int learnBelow;    // only rarer symbols gain in the next shorter context, too
        // Up to which frequencies symbols and those of binary contexts gain there, ...
        unsigned int gainBelow, gainBinaryBelow;
        // ... while successors are created, and while a known successor is looked for.
        unsigned int createBelow, createBinaryBelow, reduceBelow, reduceBinaryBelow;
    };

    explicit PpmdModel(const Variant& variant);
    ~PpmdModel() = default;
    void startModel(unsigned int order, int initRl);
    static PpmdContext::STATE* stateOf(STATE* state, unsigned int symbol) {
        while (state->symbol != symbol) ++state;
        return state;
    }
    // Without a branch, as the next: these are called for nearly every symbol, and nobody can foresee the answer.
    static void raiseUpTo(unsigned int limit, STATE& state) {
        state.freq = static_cast<uint8_t>(state.freq + (state.freq < limit));
    }
    template <class... Limits>
    static unsigned int numExceeded(unsigned int value, Limits... limits) {
        return (0u + ... + (value > limits));
    }

    // ---- What they do alike ----
    // The context's symbols, with a place behind the last one; null when the heap is full.
    STATE* makeRoom(PpmdContext& context);
    void append(PpmdContext& context, const STATE& state, unsigned int gain);
    // Takes symbols that have become too rare from the end of the context where the symbol was found. False when that
    // left a single one and so made the context binary.
    bool dropLast(unsigned int n, unsigned int& escFreq);

    // ---- What the variants do in their own ways ----
    // The heap is full: the update of the longer contexts got as far as `updated`.
    virtual void outOfMemory(const PpmdContext* updated, uint32_t successor) = 0;
    // Halves the frequencies of the context where the symbol was found, and puts that symbol first.
    virtual void rescale() = 0;
    // Lets a longer context learn what followed it; false when the heap is full. `others` stands for the frequencies of
    // the other symbols where this one was found.
    virtual bool addSymbol(PpmdContext& context, const STATE& found, unsigned int numStats, unsigned int others) = 0;
    // The frequency that a symbol starts with in a new context, from the one that it has in a shorter context.
    virtual unsigned int inheritedFreq(unsigned int freq, unsigned int others) const = 0;
    virtual void adaptSee(PpmdSee2Context& see) const = 0;

    PpmdSubAllocState m_alloc;
    PpmdContext* m_minContext = nullptr;  // where the symbol is looked for, and was found
    PpmdContext* m_maxContext = nullptr;  // the longest that fits what came before
    STATE* m_found = nullptr;
    unsigned int m_maxOrder = 0, m_orderFall = 0;  // the second tells by how much the longest context falls short
    bool m_frozen = false;                         // learns no new contexts
    unsigned int m_lastEstimate = 0;               // the one last used in a binary context, as it was before
    unsigned int m_lastEscape = 0;                 // the one last used for an escape from there, as it is since
    uint16_t m_binSumm[25][64];
    PpmdSee2Context m_see[24][32];

  private:
    static constexpr int kEscape = -3;  // the symbol isn't in the context

    uint16_t& binaryEstimate();
    unsigned int meanOf(unsigned int estimate) const { return (estimate + m_variant.meanRounding) >> kPeriodBits; }
    void foundBinary(STATE& state, uint16_t& estimate);
    void notBinary(const STATE& state, uint16_t& estimate);
    void foundFirst(STATE& state);
    void foundLater(STATE* state);
    void unmaskAll();
    void maskStates(const PpmdContext& context);
    bool toUnmaskedContext();
    unsigned int sumUnmasked(const STATE* state, const STATE* end) const;
    PpmdSee2Context& estimateEscape(unsigned int& escFreq);
    void foundUnmasked(STATE& state, PpmdSee2Context& see);
    int decodeInLongest(PpmdRangeDecoder& coder);
    int decodeInShorter(PpmdRangeDecoder& coder);
    bool encodeInLongest(int symbol, PpmdRangeEncoder& coder);
    bool encodeInShorter(int symbol, PpmdRangeEncoder& coder);

    void nextContext();
    STATE* learnInSuffix(const STATE& found);
    void updateModel();
    PpmdContext* createSuccessors(bool skip, STATE* state, PpmdContext* context);
    PpmdContext* reduceOrder(STATE* state, PpmdContext* context);

    const Variant& m_variant;
    uint32_t m_runLength = 0, m_initRl = 0;  // negative from 2^31 on, where gigabytes of the same lead, too
    unsigned int m_prevSuccess = 0;
    bool m_escaped = false;  // the symbol under way wasn't in the longest context
    unsigned int m_numMasked = 0;
    uint8_t m_charMask[256];     // 0 for symbols that a longer context has offered in vain, else all ones
    PpmdSee2Context m_dummySee;  // of contexts with all 256 symbols
};

inline PpmdModel::STATE* PpmdModel::makeRoom(PpmdContext& context) {
    const unsigned int known = context.numStats;
    if (known % 2 == 0 && known > 0) return m_alloc.states(context.stats);
    const uint32_t block = known > 0 ? m_alloc.grow(context.stats, (known + 1) / 2) : m_alloc.allocUnits(0);
    if (block == 0) return nullptr;
    STATE* const states = m_alloc.states(block);
    if (known == 0) states[0] = context.oneState();
    context.stats = block;
    return states;
}

inline void PpmdModel::append(PpmdContext& context, const STATE& state, unsigned int gain) {
    context.summFreq = static_cast<uint16_t>(context.summFreq + gain);
    context.flags = static_cast<uint8_t>(context.flags | highFlag(state.symbol));
    m_alloc.states(context.stats)[++context.numStats] = state;
}
