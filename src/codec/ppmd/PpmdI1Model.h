#pragma once

#include "codec/ppmd/PpmdModel.h"

// Variant I, revision 1, as published.
class PpmdI1Model final : public PpmdModel {
  public:
    static constexpr unsigned int kMinOrder = 2, kMaxMegabytes = 256;

    // What happens when the heap is full. A model that cuts off gives up the contexts that lead no further; one that
    // freezes uses those that it has from then on.
    enum Restoration : unsigned int { kRestart, kCutOff, kFreeze, kFrozen };

    PpmdI1Model() : PpmdModel(kVariant) {}
    bool start(unsigned int order, unsigned int megabytes, unsigned int restoration);

  private:
    static const Variant kVariant;
    void outOfMemory(const PpmdContext* updated, uint32_t successor) override;
    void rescale() override;
    bool addSymbol(PpmdContext& context, const STATE& found, unsigned int numStats, unsigned int others) override;
    unsigned int inheritedFreq(unsigned int freq, unsigned int others) const override;
    void adaptSee(PpmdSee2Context& see) const override;

    void restart(unsigned int order);
    void refresh(PpmdContext& context, unsigned int oldUnits, unsigned int scale);
    void makeBinary(PpmdContext& context, STATE only);
    uint32_t cutOff(PpmdContext& context, unsigned int order);
    uint32_t removeBinContexts(PpmdContext& context, unsigned int order);

    unsigned int m_restoration = kRestart;
};
