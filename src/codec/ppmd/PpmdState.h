#pragma once

#include "codec/ppmd/PpmdModel.h"

// Variant J, as the compressor's "ppmd" has it: with a table of its own, contexts of up to four symbols and a heap of
// 10 MB, and starting anew when that is full. No other program reads its data.
class PpmdState final : public PpmdModel {
  public:
    PpmdState() : PpmdModel(kVariant) {}
    bool start();  // keeps the heap of the last run

  private:
    static const Variant kVariant;
    void outOfMemory(const PpmdContext* updated, uint32_t successor) override;
    void rescale() override;
    bool addSymbol(PpmdContext& context, const STATE& found, unsigned int numStats, unsigned int others) override;
    unsigned int inheritedFreq(unsigned int freq, unsigned int others) const override;
    void adaptSee(PpmdSee2Context& see) const override;
    void restart();
};
