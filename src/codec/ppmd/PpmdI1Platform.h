#pragma once

class LogBase;
class _zvDataSource;
class _zvIoParams;
class _zvOutput;

// PPMd variant I, revision 1: compression method 98 of ZIP archives. The parameters are those of the archive's entry:
// what happens when the model's memory is full (0 start anew, 1 cut off, 2 freeze), the order (2 to 16), and the memory
// in megabytes (1 to 256).
//
// A stream has an end marker. Data that end before it are a failure, though the output gets what is there.
class PpmdI1Platform {
  public:
    virtual ~PpmdI1Platform() = default;

    static bool EncodeSourceToOutput(int method, int order, int sizeMb, _zvDataSource& source, _zvOutput& output,
                                     _zvIoParams& params, LogBase& log);
    static bool DecodeSourceToOutput(int method, int order, int sizeMb, _zvDataSource& source, _zvOutput& output,
                                     _zvIoParams& params, LogBase& log);
};
