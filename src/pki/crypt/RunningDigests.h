#pragma once

class _zvBlake2b;
class DataBuffer;
class HashState;
class LogBase;

// The digests of an object whose data comes in pieces: one for each family of algorithms, made on first use. A digest
// ends as it began, also when another member of its family has been chosen since.
class RunningDigests {
  public:
    struct Choice {
        int hashId;  // of _zvHash
        int havalRounds, havalBits;
        const DataBuffer& blake2bKey;

        bool isBlake2b() const;
    };

    RunningDigests() = default;
    ~RunningDigests();
    RunningDigests(const RunningDigests&) = delete;
    RunningDigests& operator=(const RunningDigests&) = delete;

    void discard(const Choice& choice);
    // Both begin a digest when none is running, and are false for algorithms that can't work in pieces.
    bool add(const Choice& choice, const DataBuffer& data, LogBase& log);
    bool finish(const Choice& choice, DataBuffer& out, LogBase& log);  // appends

  private:
    static constexpr int kNumSlots = 20;

    HashState* m_states[kNumSlots] = {};  // owned; by the id of one of the family
    _zvBlake2b* m_blake2b = nullptr;      // owned
};
